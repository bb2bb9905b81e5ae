// Chooses the shape of a kernel from the sizes, the transpositions and the instruction set alone. The thresholds were found by
// measuring; they are not derived from anything.

#include <algorithm>

#include "blas/jit/strategy.h"

namespace nuq::jit {
namespace {

// choose_form picks one of these and build turns it into a strategy. All but dot start from
// notdot_strategy; transposed and flat hand it the request with m and n exchanged.
enum class form { direct, transposed, dot, gather, shuffle, flat };

// Sizes as the thresholds count them: rows in real numbers, columns and depth in elements.
struct request {
  // ldc is counted like m, doubled for complex elements, so the two can be compared directly.
  long long m, n, k, ldc;
  ::vecisa isa;
  bool is_double, is_complex;

  bool avx() const { return isa == vecisa_avx; }
  bool avx2() const { return isa == vecisa_avx2; }
  bool avx512() const { return isa == vecisa_avx512; }
  long long vector_bytes() const { return isa < vecisa_avx512 ? 32 : 64; }
  long long lanes() const { return vector_bytes() / (is_double ? 8 : 4); }
  // Elements in a vector, where lanes counts real numbers: with AVX-512 a cfloat vector has 16
  // lanes and a vl of 8.
  long long vl() const { return is_complex ? lanes() / 2 : lanes(); }
  // Rows 0 to 2 are single precision with AVX, AVX2 and AVX-512, rows 3 to 5 the same in double
  // precision. AVX2 with doubles gives 4.
  int row() const { return (avx512() ? 2 : avx2() ? 1 : 0) + (is_double ? 3 : 0); }
};

bool between(long long low, long long x, long long high) { return low <= x && x <= high; }

// Indexed by request::row().
constexpr signed char padded_n[] = {3, 4, 3, 2, 4, 3}, padded_k[] = {4, 2, 0, 4, 4, 0};
// Bounds that n and k must exceed, for at least one vector of rows when C has no room for padding.
constexpr signed char exact_n[] = {3, 4, 3, 4, 2, 3}, exact_k[] = {4, 4, 2, 5, 4, 2};
// The other tables are indexed by rows below one vector.
constexpr signed char padded_nk_avx512[] = {0, 0, 0, 10, 0, 12, 12, 8, 0, 14, 20, 9, 20, 10, 9, 6};
constexpr signed char padded_n_avx512[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 0, 1, 0, 0, 0};
// The first index is request::row(), the second the rows in real numbers. Sixteen entries hold the
// longest case, AVX-512 in single precision; entries left out are zero.
constexpr signed char small_k[6][16] = {
    {0, 0, 0, 3, 0, 8, 8, 2}, {0, 0, 0, 4, 0, 5, 4, 1}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 2, 0, 2}, {0, 0, 0, 7}, {0, 0, 0, 5},
    {0, 0, 0, 0, 0, 2, 2}};
constexpr signed char small_n[6][16] = {{0, 0, 0, 0, 0, 3, 3}, {0, 0, 0, 1, 0, 1, 1}, {0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 3, 0, 3},
                                        {0, 0, 0, 2},          {0, 0, 0, 1},          {0, 0, 0, 0, 0, 3, 3}};
// Positive: bound of n * k; negative: bound of n + k.
constexpr signed char small_nk[2][16] = {{0, 0, 0, 25, 0, 36, 36, -9, 0, 36, 36, -10, 36, -11, -10, -7},
                                         {0, 0, 0, 25, 0, 36, 36, 20}};
// Indexed by n, which dot_strategy has already limited to 12. Zero, for n up to 6, means no
// blocking of rows.
constexpr signed char dot_block_avx2[] = {0, 0, 0, 0, 0, 0, 0, 3, 3, 2, 2, 2, 2};
// Greatest k, by rows up to 8, at which a shuffled A is still preloaded with AVX. Here -1 admits
// no depth and 0 admits every depth.
constexpr signed char preload_k_float[] = {0, -1, 8, 64, 8, 64, 64, 16, -1},
                      preload_k_double[] = {0, -1, 8, 64, 8, 32, 32, 32, 0};

void put_n_outermost(nuq_blas_jit_gemm_strategy& s) { s.loop_order[0] = loop_n, s.loop_order[1] = loop_m; }
void put_m_outermost(nuq_blas_jit_gemm_strategy& s) { s.loop_order[0] = loop_m, s.loop_order[1] = loop_n; }

// The result becomes k_block, with 0 for no blocking. With AVX, k = 65 gives 4 up to 12 vectors of
// rows and 2 beyond.
long long unroll_k(const request& r) {
  if (r.avx512()) return r.k <= 16 && r.m > r.lanes() && r.n < 16 ? 0 : 2;
  if (r.avx2()) return r.k <= 16 ? 0 : r.is_double && (r.m < 64 || r.k < 64) ? 2 : 4;
  if (r.avx()) return r.k <= 64 ? 0 : r.m > 12 * r.lanes() ? 2 : 4;
  return 0;
}

// Defaults that the form's own function then overrides. m_block is in elements: two vectors are 16
// rows for AVX2 floats, three are 24 for AVX-512 doubles.
nuq_blas_jit_gemm_strategy base_strategy(const request& r) {
  nuq_blas_jit_gemm_strategy s;
  s.vecisa = r.isa;
  s.vbytes = r.vector_bytes();
  s.vl = r.vl();
  s.m_block = (r.isa < vecisa_avx512 ? 2 : 3) * s.vl;
  s.k_block = unroll_k(r);
  s.a_access = access_vectors;
  s.a_shuffle = 4;
  s.C_copies = 0;
  s.broadcast_operand = s.preload_mask = r.isa >= vecisa_avx512;
  s.alpha_on_load = r.k > r.n;
  return s;
}

// What to do with the rows left over after whole vectors; notdot_strategy copies both flags into
// the strategy.
struct tail_choice {
  bool mask, preload_c;
};

// The column of C has room for the rows of a whole vector.
tail_choice padded_tail(const request& r) {
  const int row = r.row();
  const long long m = r.m, n = r.n, k = r.k;
  const bool preload_c = r.avx2() && (n > 12 || m > 16);
  if (m >= r.lanes()) {
    // With AVX-512 doubles, 27 rows are masked from n = 3 on, but 11 rows only from n = 4, as the
    // table's bound is 3.
    const int least_n = r.avx512() && r.is_double && m > 24 ? 2 : padded_n[row];
    return {n > least_n && k > padded_k[row], preload_c};
  }
  const bool five_or_six = m == 5 || m == 6;
  // Fewer rows than one vector. Both AVX2 rows of the tables take the default, where m == 7 can
  // only be single precision because four doubles already fill a vector.
  switch (row) {
    // Five or six rows ask for more: n = 2 with k = 4 passes the product test, yet isn't masked
    // because n must exceed 2.
    case 0: return {n * k > 7 && k > 1 && (!five_or_six || (n > 2 && k > 2)), preload_c};
    case 2: return {n * k > padded_nk_avx512[m] && n > padded_n_avx512[m], preload_c};
    case 3: return {k > 2 && n > 1 && n * k > 10, preload_c};
    case 5: return {n * k > 16 && (!five_or_six || n > 1), preload_c};
    default: return {m == 7 ? n * k > 8 : n > 1 && (k > 5 || (n > 6 && k > 2)), preload_c};
  }
}

// Used when ldc is too small for the padded rows. Below one vector of rows, C is preloaded exactly
// when the tail is masked; from one vector on, only AVX2 with n above 12 preloads it.
tail_choice exact_tail(const request& r) {
  const int row = r.row();
  const long long m = r.m, n = r.n, k = r.k;
  if (m >= r.lanes()) {
    long long least_k = exact_k[row];
    // For AVX2 floats this lowers the bound from 4 to 2, so with 24 columns k = 3 is enough
    // instead of 5.
    if ((r.avx512() && r.is_double && n >= 16) || (r.avx2() && !r.is_double && n >= 24)) least_k = 2;
    const bool mask = n > exact_n[row] && k > least_k;
    if (r.avx512()) return {mask && (r.is_double || n * k > 22), false};
    return {mask, r.avx2() && n > 12};
  }
  long long least_k = small_k[row][m], least_n = small_n[row][m];
  // Few columns raise the depth that a mask needs, overriding the table. Each branch handles one
  // row of it, and the bounds stay exclusive.
  if (row == 0) {
    if (m == 3 && n < 4) least_k = 11;
    if ((m == 5 || m == 6) && n <= 8) least_k = 16;
    if (m == 7 && n > 64) least_k = 4;
  } else if (row == 1) {
    if (m <= 6 && n < 6) least_k = 11;
    // least_n is 0 for seven rows, so the bound is 9 and k must be at least 10.
    if (m == 7 && n < 8) least_k = 9 - least_n;
  } else if (row == 3) {
    if (n < 6) least_k = 15;
  } else if (row == 4) {
    // Three AVX2 doubles need k of 49 when n = 3, 11 when n = 5, and only the table's 6 from n = 6
    // on.
    if (n < 6) least_k = n < 4 ? 48 : 10;
  }
  bool mask = k > least_k && n > least_n;
  if (r.avx512()) {
    const int least = small_nk[r.is_double][m];
    // In single precision 3 rows read 25, so n * k must exceed 25; 7 rows read -9, so n + k must
    // exceed 9. A zero entry takes the second test, which positive sizes pass.
    mask = mask && (least > 0 ? n * k > least : n + k > -least);
  }
  return {mask, mask};
}

// Shared start of every form but dot. Few columns turn off row blocking and put n outermost;
// complex columns count twice, so 7 of them reach the AVX-512 limit of 14. The masking decision is
// made only if needs_mask accepts the remainder of m.
nuq_blas_jit_gemm_strategy notdot_strategy(const request& r) {
  nuq_blas_jit_gemm_strategy s = base_strategy(r);
  const long long real_n = r.is_complex ? 2 * r.n : r.n;
  if (real_n <= (r.avx512() ? 14 : 6)) {
    s.m_block = 0;
    put_n_outermost(s);
  } else if (r.avx512() && r.k <= 6) {
    s.m_block = 4 * s.vl;
  }
  if (!needs_mask(r.m % r.lanes())) return s;
  // A short column is rounded to a power of two, not to a full vector: with 8 lanes, 3 rows need
  // an ldc of 4 and 11 rows need 16.
  const long long padded = round_up(r.m, std::min(next_pow2(r.m), r.lanes()));
  const tail_choice tail = r.ldc >= padded ? padded_tail(r) : exact_tail(r);
  s.mask_m_tail = tail.mask;
  s.preload_c = tail.preload_c;
  return s;
}

// op(A) isn't transposed, op(B) is. `m` is the caller's count, not doubled.
bool transposed_beats_direct(const request& r, long long m) {
  // Both m and vl count elements here. With AVX2 doubles, vl is 4 and m = 6, n = 8, k = 12 passes:
  // 12 reaches least_k, n and k exceed m, the limit is 8, and 6 isn't a multiple of 4. With m = 8
  // it fails.
  const long long vl = r.vl();
  const bool single_avx2 = r.avx2() && !r.is_double;
  const long long least_k = r.avx() ? (r.is_double ? 8 : 4) : r.avx2() ? (r.is_double ? 12 : 8) : r.is_double ? 12 : 4;
  const long long depth = single_avx2 ? r.k + r.k / 2 : r.k;
  const long long limit = r.k >= 48 && !r.avx512() && !single_avx2 ? 4 * vl : 2 * vl;
  return !(r.n < 2 * vl && r.k < least_k) && r.n > m && limit > m && depth > m && m % vl != 0;
}

// Called for a transposed A and an untransposed B, whose stored columns both run along k, so inner
// products can read whole vectors from each. The answer depends mainly on how far k exceeds m and
// n.
bool dot_beats_others(const request& r) {
  const long long m = r.m, n = r.n, k = r.k;
  // Deep and narrow: vectors along m would be few or short.
  if (k >= 32 && std::min(m, n) <= std::min(k / 5, 12LL)) return true;
  const bool big = k >= 32 || m >= 6;
  if (m == 1) return r.avx512() ? k >= 32 : r.avx2() ? k > 7 && (r.is_double || big) : k > 3 && (n > 4 || k > 7);
  if (n == 1) {
    if (r.avx512()) return k >= 8 && big;
    if (r.avx2()) return r.is_double ? k > 2 && (k > 10 || m > 5) : k > 7 && big;
    return m > 7;
  }
  if (m == 8 && n > 16 && k < (r.is_double ? 128 : 64)) return false;
  // Depths that aren't multiples of 8 are counted as the power of two below, because their
  // remainder gains little: k = 24 stays 24, but k = 30 counts as 16.
  const long long depth = k % 8 == 0 ? k : prev_pow2(k);
  const auto below = [&](long long m_limit, long long n_limit) { return m < m_limit && n < n_limit; };
  // Exclusive bound for m and n. Depth 24 gives 6, so at most 5 by 5; depth 16 gives 3, and
  // anything lower gives 0, which no size passes.
  const long long quarter = depth == 16 ? 3 : depth < 17 ? 0 : depth / 4;
  if (r.avx512()) return below(quarter, quarter);
  if (r.avx2()) {
    if (depth < 32) return (depth == 8 || depth >= 16) && below(4, 3);
    // At depth 48 a sixth is 8, so the bound continues from the fixed 8 without a jump.
    return depth < 48 ? below(8, 8) : below(depth / 6, depth / 6);
  }
  // Multiples of 4 from 16 on win at any m and n that get this far. Otherwise k = 18 gives a bound
  // of 4 for both.
  if (r.is_double) return (k % 4 == 0 && k >= 16) || (k >= 10 && below(k / 4, k / 4));
  if (k % 8 == 0) return below(k / 2, k / 2);
  return depth == 16 ? below(2, 2) : below(quarter, quarter);
}

// For a transposed A that the earlier tests left over. Gathering suits a shallow product with many
// columns; AVX has no gather instructions and so ends at shuffle.
form gather_or_shuffle(const request& r) {
  const long long m = r.m, n = r.n, k = r.k;
  if (r.avx512() && m >= 8 && k < (r.is_complex ? 4 : 8) && n >= (m > 15 ? 6 : 10)) return form::gather;
  if (r.avx2() && !(r.is_double && r.is_complex) && !between(4, m, 7) && k < 4 && (n > 6 || k == 3)) return form::gather;
  return form::shuffle;
}

// Both operands are transposed.
bool transposed_beats_others(const request& r) {
  const long long m = r.m, n = r.n, k = r.k, lanes = r.lanes(), vl = r.vl();
  if (m < lanes && r.is_double && r.avx()) return m == 2 ? k >= 3 && n >= 5 && n != 8 : n >= 2 && k > 1;
  if (m < lanes && r.is_double && r.avx2()) return k > 1 && (n > 3 || m > 2);
  if (m < lanes) {
    if (m < 4) return k > 2 && n * k > 63 && (n > 1 || (!r.is_double && !r.avx()));
    if (!needs_mask(m)) return n > (r.avx() ? 6 : 4) && k >= 3 && n * k > 127;
    return n >= 4 && k >= 4 && n * k > 31;
  }
  if (r.avx512()) return (k > 9 && n > 3 && n <= vl && m > lanes) || k >= 3 * vl;
  if (r.avx2() && r.is_double) return k >= 32 || (k > 15 && lanes < m && m < 3 * lanes) || (vl < n && n <= 2 * vl);
  if (r.avx2()) return between(4, n, 8) ? k > 9 : (between(9, m, 11) && k >= 12) || (k >= 64 && m % lanes != 0);
  if (r.is_double) return k > 9 && n != 5;
  return m >= 2 * lanes ? n > vl && k > 47 : m > lanes && k > 9;
}

// So few rows leave most of each vector empty. With C transposed it is B that is read as vectors, regrouped on the way.
bool is_flat(const request& r, bool transb) { return !r.is_complex && !transb && r.m <= 3 && r.n >= 4 && r.k >= 8; }

// The first test that holds wins, so flat goes ahead of transposed. `m` is passed beside `r`
// because transposed_beats_direct compares it with vl in elements.
form choose_form(const request& r, long long m, bool transa, bool transb) {
  if (!transa && is_flat(r, transb)) return form::flat;
  if (!transa) return transb && transposed_beats_direct(r, m) ? form::transposed : form::direct;
  if (transb && transposed_beats_others(r)) return form::transposed;
  if (!transb && !r.is_complex && dot_beats_others(r)) return form::dot;
  return gather_or_shuffle(r);
}

// Usually bounds the rows times the larger of n and k: 64 by 64 by 64 doubles give 4096 and are
// small, 65 rows aren't. With both operands transposed, AVX2 and AVX-512 bound each size by
// itself.
bool is_small(const request& r, bool transa, bool transb) {
  long long limit = r.is_double ? 4096 : 8192;
  if (transa && transb && !r.avx()) {
    const long long side = r.is_double ? (r.avx512() ? 256 : 128) : (r.avx512() ? 512 : 256);
    return r.n <= side && r.k <= (r.avx512() ? 512 : side) && r.m <= 256;
  }
  if (transa && !transb && (r.avx512() || (r.avx() && !r.is_double))) limit = 16384;
  return r.m * std::max(r.n, r.k) <= limit;
}

// Holding A in registers, or loading it ahead, pays. `r` has the rows and columns as the kernel will see them.
void preload_contiguous_a(const request& r, nuq_blas_jit_gemm_strategy& s) {
  const long long m = r.m, n = r.n, k = r.k, lanes = r.lanes();
  bool preload = false;
  if (r.avx512() && r.is_double) {
    preload = (k > s.vl && (n > 16 || m <= 4 * lanes) && m > 15) || (m <= 8 && k <= 16 && n * k <= 1024) ||
              (between(9, m, 16) && k <= 8 && n > 15);
  } else if (r.avx512()) {
    preload = m > 2;
  } else if (r.avx2()) {
    preload = (k < 3 && n > 7) || (k == 1 && r.is_double);
  } else if (r.avx()) {
    // The condition picks between two tests: k <= 4 with enough rows and columns for small m or k,
    // and n > 6 alone for the rest.
    preload = m < 8 * lanes || k < 9 ? k <= 4 && m >= lanes && n > (r.is_double ? 4 : 2) : n > 6;
  }
  s.preload_a = s.lookahead_a = preload;
  // Withdraws only the holding in registers; lookahead_a keeps the value set above.
  if (r.avx512() && r.is_double && k > 8 && m > 8 && (m > 15 || needs_mask(m - 8))) s.preload_a = false;
}

nuq_blas_jit_gemm_strategy direct_strategy(const request& r) {
  nuq_blas_jit_gemm_strategy s = notdot_strategy(r);
  preload_contiguous_a(r, s);
  return s;
}

// Decides as notdot_strategy would for C', with the caller's columns as rows. It then turns on
// lookahead_a if n is outermost, and preload_a otherwise.
nuq_blas_jit_gemm_strategy transposed_strategy(const request& r, bool transa) {
  request exchanged = r;
  std::swap(exchanged.m, exchanged.n);
  nuq_blas_jit_gemm_strategy s = notdot_strategy(exchanged);
  preload_contiguous_a(exchanged, s);
  s.transposed_form = true;
  s.c_access = access_transposed;
  // The vectors run along the caller's columns, so the tail comes from n, not m.
  if (transa && needs_mask(r.n % s.vl)) s.mask_m_tail = true;
  (s.loop_order[0] == loop_n ? s.lookahead_a : s.preload_a) = true;
  return s;
}

// Three rows of 40 columns are treated as 40 rows of 3 columns. With so few columns,
// notdot_strategy leaves the rows unblocked and n outermost.
nuq_blas_jit_gemm_strategy flat_strategy(const request& r) {
  request exchanged = r;
  std::swap(exchanged.m, exchanged.n);
  nuq_blas_jit_gemm_strategy s = notdot_strategy(exchanged);
  s.transposed_form = true;
  s.a_access = s.c_access = access_transposed;
  s.k_block = 4;
  return s;
}

// In the dot form vectors run along k, so it is the remainder of k that mask_m_tail refers to
// there.
bool mask_dot_tail(const request& r) {
  const long long m = r.m, n = r.n, k = r.k;
  if (!needs_mask(k % r.lanes())) return false;
  if (r.avx512()) return n >= 3 || (n == 2 && m >= 16);
  if (r.avx2()) return k <= 4 * r.vl() && m < n;
  return r.avx() && k <= 32 && (n != 6 || m <= 16) && (r.is_double ? m >= 5 && n > 4 : n > 2);
}

nuq_blas_jit_gemm_strategy dot_strategy(const request& r) {
  const long long m = r.m, n = r.n;
  nuq_blas_jit_gemm_strategy s = base_strategy(r);
  if (r.avx512()) {
    s.m_block = m < 7 || n < 5 ? 0 : 4;
    if (m >= 7 && n < 5) put_n_outermost(s);
  } else if (r.avx2()) {
    // Eight rows give 3 for n = 8, but 0 for n = 5, which then puts n outermost.
    s.m_block = n >= 13 ? (m == 6 ? 2 : 3) : m > 5 ? dot_block_avx2[n] : 3;
    if (s.m_block == 0) put_n_outermost(s);
  } else if (r.avx()) {
    s.m_block = n < 7 && m > 3 ? 0 : 2;
    if (s.m_block == 0) put_n_outermost(s);
  }
  // Applies to all instruction sets and only ever moves n outward, so it can't undo the choices
  // above.
  if (7 < m && m < n) put_n_outermost(s);
  // Four whole vectors of k a step, 32 elements for AVX2 floats.
  s.k_block = 4 * s.vl;
  s.dot_form = true;
  s.a_access = access_elements;
  s.mask_m_tail = mask_dot_tail(r);
  return s;
}

// Starts from notdot_strategy but sets its own blocks, tail and handling of A for AVX-512 and
// AVX2, the two sets that gather_or_shuffle sends here.
nuq_blas_jit_gemm_strategy gather_strategy(const request& r) {
  const long long m = r.m, n = r.n, k = r.k, lanes = r.lanes(), vl = r.vl();
  const bool odd_tail = needs_mask(m % lanes);
  nuq_blas_jit_gemm_strategy s = notdot_strategy(r);
  if (r.avx512()) {
    s.m_block = m < 4 * lanes ? 3 * vl : k <= 16 ? 0 : r.is_double ? vl : 4 * vl;
    if (odd_tail) s.mask_m_tail = m > lanes && n > (r.is_double ? 4 : 10);
    if (!r.is_double) {
      // Complex columns count double, so the least n is halved: 12 rows in real numbers ask for n
      // of 10, or 5 if complex.
      const long long least_n = (m > 10 ? 10 : 16) / (r.is_complex ? 2 : 1);
      s.pack_a = n >= 16 && std::max(m, k) > 15;
      s.preload_a = !(n < least_n || m < 8 || (m > 15 && !r.is_complex));
    } else if (m < 6) {
      s.pack_a = k >= (m == 2 || m == 3 ? 8 : 2);
    }
    if (r.is_double) s.preload_a = (n >= (r.is_complex ? 8 : 16) && m > 5) || k > 16;
  } else if (r.avx2()) {
    s.m_block = (r.is_double ? 3 : 2) * vl;
    if (odd_tail && r.is_double) s.mask_m_tail = false;
    s.pack_a = !(m < 5 || (m < 2 * lanes && n < 2 * vl));
    const bool narrow = (m < 3 || m == 4) && n > 23;
    if (r.is_double)
      s.preload_a = m < 5 && n > 15 && k < 5;
    else
      s.preload_a = narrow ? k < 5 : k == 1 && m <= 16 && n <= 16;
  }
  // Packing and preloading exclude each other here, and preloading wins.
  if (s.preload_a) s.pack_a = false;
  s.lookahead_a = s.preload_a;
  s.a_access = access_gather32;
  // notdot_strategy may have put n outermost when it dropped the blocking; with a block set again,
  // the order has to follow.
  if (s.m_block != 0) put_m_outermost(s);
  return s;
}

bool mask_shuffled_tail(const request& r, bool mask) {
  const long long m = r.m, n = r.n, k = r.k;
  // Seven rows are decided afresh, whatever `mask` says: n = 5 needs k = 10, since (5 - 4) * 10
  // exceeds 9.
  if (r.avx512()) return m == 7 ? n >= 5 && (n - 4) * k > 9 : mask && (n > 6 || m < 48);
  if (r.avx2()) return (m == 7 ? n < 24 && k > 2 : mask) && m <= (r.is_double ? 24 : 48);
  return r.avx() ? mask && m <= (r.is_double ? 64 : 32) : mask;
}

bool pack_shuffled_a(const request& r, bool mask) {
  const long long m = r.m, n = r.n, k = r.k;
  if (r.avx512() && r.is_double) return n > 12 && m > 12;
  if (r.avx512()) return (n >= 4 && m > 16 && (n >= 6 || k <= 24)) || (n >= 12 && m >= 8 && m != 11);
  if (r.avx2() && r.is_double) return n >= (m == 2 || m == 4 || m == 7 ? 10 : 6);
  // Three rows are packed from n = 6 if k = 2, and from n = 4 if k = 3. Seven masked rows also
  // need k above 31.
  if (r.avx2()) return n >= (between(4, m, 6) ? 10 : k < 3 ? 6 : 4) && (m != 7 || !mask || k > 31);
  if (!r.avx()) return false;
  return r.is_double ? m >= 5 && n >= 7 && (k >= 3 || n >= 56) : m > 7 && n > 6;
}

bool preload_shuffled_a(const request& r) {
  const long long m = r.m, n = r.n, k = r.k;
  if (r.avx512()) {
    if ((m < 3 || m == 4) && k <= 32 && n < (r.is_double ? 48 : 24)) return true;
    return r.is_double ? between(8, n, 15) && k > 1 : (n >= 4 && k <= 23 && m > 31) || (between(6, n, 15) && m > 16);
  }
  if (r.avx2()) return r.is_double ? k < 6 && n < 6 && n != 2 && m > 7 : m >= 8 && (n == 5 || n == 6);
  if (!r.avx()) return false;
  if (n == 3 || n == 4) return !(m < 7 && k < 5) && (!r.is_double || m < 9 || !between(5, k, 9));
  if (n < 7 || m > 8) return false;
  const int deepest = r.is_double ? preload_k_double[m] : preload_k_float[m];
  return deepest == 0 || k <= deepest;
}

nuq_blas_jit_gemm_strategy shuffle_strategy(const request& r) {
  nuq_blas_jit_gemm_strategy s = notdot_strategy(r);
  // Must precede the packing decision, which reads the revised mask.
  if (needs_mask(r.m % r.lanes())) s.mask_m_tail = mask_shuffled_tail(r, s.mask_m_tail);
  s.pack_a = pack_shuffled_a(r, s.mask_m_tail);
  s.preload_a = s.lookahead_a = preload_shuffled_a(r);
  s.a_access = access_transposed;
  if (s.m_block != 0) put_m_outermost(s);
  return s;
}

nuq_blas_jit_gemm_strategy build(form chosen, const request& r, bool transa) {
  switch (chosen) {
    case form::transposed: return transposed_strategy(r, transa);
    case form::dot: return dot_strategy(r);
    case form::gather: return gather_strategy(r);
    case form::shuffle: return shuffle_strategy(r);
    case form::flat: return flat_strategy(r);
    default: return direct_strategy(r);
  }
}

}  // namespace
}  // namespace nuq::jit

// Entry point: counts the sizes in the units of request, reports in `small` whether the product is
// small, builds the strategy of the chosen form and then removes settings that don't go together.
// Of lda only the value 1 matters, and the two unnamed parameters have no influence.
nuq_blas_jit_gemm_strategy nuq_blas_auto_gemm_strategy(long long m, long long n, long long k, bool transa, bool transb,
                                                       long long lda, long long, long long ldc, vecisa vecisa, bool is_double,
                                                       bool is_complex, bool, bool& small) {
  const int parts = is_complex ? 2 : 1;
  // A single row without gaps lies along k, like a transposed operand.
  if (m == 1 && lda == 1 && !transb && !is_complex) transa = true;
  const nuq::jit::request r{parts * m, n, k, parts * ldc, vecisa, is_double, is_complex};
  small = nuq::jit::is_small(r, transa, transb);
  nuq_blas_jit_gemm_strategy s = nuq::jit::build(nuq::jit::choose_form(r, m, transa, transb), r, transa);
  if (!s.mask_m_tail) s.preload_mask = false;
  if (!s.gathers_a()) {
    // The dot and transposed forms are exempt because their tails lie along k and n.
    if (s.mask_m_tail && !s.dot_form && !s.transposed_form) s.preload_a = false;
    if (s.m_block == 0) s.preload_a = false;
  }
  // Has to come last, since the steps above may still withdraw preload_a. A block of A that is
  // held or packed serves all columns, which needs the rows outermost even where a form chose n.
  if (s.preload_a || s.pack_a) nuq::jit::put_m_outermost(s);
  return s;
}
