/* The names of the classic sparse kernels. dcsr0nslnc__mvout_par is
 *   d     element type          ns  A itself, symmetric                     c      dense matrices by rows
 *   csr0  storage, index base   ln  lower triangle, diagonal as stored      mvout  operation
 *   par   a range of the work (seq: the whole)
 * The operand is n (A), t (transposed), c (transposed and conjugated) or s (conjugated); its kind g (general), s, h
 * (Hermitian), a (antisymmetric), t (triangular) or d (diagonal); the diagonal n or u (ones); dense matrices c or f (by
 * columns). An underscore stands for a letter without meaning.
 *
 * NUQ_BASES(codes, row, storage, operation, family) makes row(name, type, family) for every code in a list below, for every
 * element type, with base 0 and dense matrices by rows, and with base 1 and dense matrices by columns. */
#define NUQ_BASES(codes, row, storage, ...) \
  NUQ_TYPES(codes, row, storage##0, c, __VA_ARGS__) NUQ_TYPES(codes, row, storage##1, f, __VA_ARGS__)
#define NUQ_BASES_AND_LAYOUTS(codes, row, storage, ...) \
  NUQ_BASES(codes, row, storage, __VA_ARGS__)           \
  NUQ_TYPES(codes, row, storage##0, f, __VA_ARGS__) NUQ_TYPES(codes, row, storage##1, c, __VA_ARGS__)
#define NUQ_TYPES(codes, row, ...)                                                                 \
  codes(row, s, float, __VA_ARGS__) codes(row, d, double, __VA_ARGS__)                             \
  codes(row, c, std::complex<float>, __VA_ARGS__) codes(row, z, std::complex<double>, __VA_ARGS__) \
  codes##_CZ(row, c, std::complex<float>, __VA_ARGS__) codes##_CZ(row, z, std::complex<double>, __VA_ARGS__)

#define NUQ_CODE(code, row, t, type, storage, layout, operation, family) \
  row(t##storage##code##layout##__##operation, type, family)
#define NUQ_UPLO(kind, ...) NUQ_CODE(kind##l_, __VA_ARGS__) NUQ_CODE(kind##u_, __VA_ARGS__)
#define NUQ_UPLO_DIAG(kind, ...)                                  \
  NUQ_CODE(kind##ln, __VA_ARGS__) NUQ_CODE(kind##lu, __VA_ARGS__) \
  NUQ_CODE(kind##un, __VA_ARGS__) NUQ_CODE(kind##uu, __VA_ARGS__)

/* Lists of codes; _CZ has what the complex types have besides. */
#define NUQ_GENERAL(...) NUQ_CODE(ng__, __VA_ARGS__)
#define NUQ_GENERAL_CZ(...)
#define NUQ_UNIT(...) NUQ_CODE(nd_u, __VA_ARGS__)
#define NUQ_UNIT_CZ(...)
#define NUQ_DIAGONAL(...) NUQ_CODE(nd_n, __VA_ARGS__)
#define NUQ_DIAGONAL_CZ(...) NUQ_CODE(cd_n, __VA_ARGS__)

#define NUQ_CSR(...)                                                                   \
  NUQ_UPLO(na, __VA_ARGS__) NUQ_CODE(ng__, __VA_ARGS__) NUQ_UPLO_DIAG(ns, __VA_ARGS__) \
  NUQ_UPLO_DIAG(nt, __VA_ARGS__) NUQ_CODE(tg__, __VA_ARGS__)
#define NUQ_CSR_CZ(...)                                                                \
  NUQ_UPLO(ca, __VA_ARGS__) NUQ_CODE(cg__, __VA_ARGS__) NUQ_UPLO_DIAG(cs, __VA_ARGS__) \
  NUQ_UPLO_DIAG(nh, __VA_ARGS__) NUQ_CODE(sg__, __VA_ARGS__) NUQ_UPLO_DIAG(st, __VA_ARGS__) NUQ_UPLO_DIAG(th, __VA_ARGS__)
#define NUQ_CSR_TRANSPOSED(...) NUQ_UPLO_DIAG(tt, __VA_ARGS__)
#define NUQ_CSR_TRANSPOSED_CZ(...) NUQ_UPLO_DIAG(ct, __VA_ARGS__)
#define NUQ_CSR_SOLVE(...) NUQ_UPLO_DIAG(nt, __VA_ARGS__) NUQ_UPLO_DIAG(tt, __VA_ARGS__)
#define NUQ_CSR_SOLVE_CZ(...) NUQ_UPLO_DIAG(ct, __VA_ARGS__) NUQ_UPLO_DIAG(st, __VA_ARGS__)

/* COO has no transposed kernels: callers exchange rows and columns. */
#define NUQ_COO(...) \
  NUQ_UPLO(na, __VA_ARGS__) NUQ_CODE(ng__, __VA_ARGS__) NUQ_UPLO_DIAG(ns, __VA_ARGS__) NUQ_UPLO_DIAG(nt, __VA_ARGS__)
#define NUQ_COO_CZ(...)                                                                \
  NUQ_UPLO_DIAG(nh, __VA_ARGS__) NUQ_UPLO(sa, __VA_ARGS__) NUQ_CODE(sg__, __VA_ARGS__) \
  NUQ_UPLO_DIAG(ss, __VA_ARGS__) NUQ_UPLO_DIAG(st, __VA_ARGS__)
#define NUQ_COO_DIAGONAL(...) NUQ_CODE(nd_n, __VA_ARGS__)
#define NUQ_COO_DIAGONAL_CZ(...) NUQ_CODE(sd_n, __VA_ARGS__)
#define NUQ_COO_SOLVE(...) NUQ_UPLO_DIAG(nt, __VA_ARGS__)
#define NUQ_COO_SOLVE_CZ(...) NUQ_UPLO_DIAG(st, __VA_ARGS__)
#define NUQ_COO_SOLVE_MANY(...) NUQ_UPLO_DIAG(nt, __VA_ARGS__) NUQ_UPLO_DIAG(st, __VA_ARGS__)
#define NUQ_COO_SOLVE_MANY_CZ(...)

#define NUQ_DIA(...)                                                                   \
  NUQ_UPLO(na, __VA_ARGS__) NUQ_CODE(ng__, __VA_ARGS__) NUQ_UPLO_DIAG(ns, __VA_ARGS__) \
  NUQ_UPLO_DIAG(nt, __VA_ARGS__) NUQ_CODE(tg__, __VA_ARGS__) NUQ_UPLO_DIAG(tt, __VA_ARGS__)
#define NUQ_DIA_CZ(...)                                                                \
  NUQ_UPLO(ca, __VA_ARGS__) NUQ_CODE(cg__, __VA_ARGS__) NUQ_UPLO_DIAG(cs, __VA_ARGS__) \
  NUQ_UPLO_DIAG(ct, __VA_ARGS__) NUQ_UPLO_DIAG(nh, __VA_ARGS__) NUQ_UPLO_DIAG(th, __VA_ARGS__)
#define NUQ_DIA_TRANSPOSED_ANTISYMMETRIC(...) NUQ_UPLO(ta, __VA_ARGS__)
#define NUQ_DIA_TRANSPOSED_ANTISYMMETRIC_CZ(...)
#define NUQ_DIA_SOLVE(...) NUQ_UPLO_DIAG(nt, __VA_ARGS__) NUQ_UPLO_DIAG(tt, __VA_ARGS__)
#define NUQ_DIA_SOLVE_CZ(...) NUQ_UPLO_DIAG(ct, __VA_ARGS__)

#define NUQ_BSR_SYMMETRIC(...) NUQ_CODE(nsln, __VA_ARGS__) NUQ_CODE(nsun, __VA_ARGS__)
#define NUQ_BSR_SYMMETRIC_CZ(...)
