// What the engine's drivers call through `kernel_info` in the floating-point types.

#include "blas/kernels.hpp"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/engine/call_counts.hpp"
#include "platform/kernels/blas/engine/operands.hpp"
#include "platform/kernels/blas/strips/product.hpp"
#include "platform/kernels/blas/strips/triangle.hpp"
#include "platform/kernels/blas/strips/triangle_of_c.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Scales C in place. The view is taken as column-major, whatever its flags say.
template <class T>
void scale(const blas_matrix* view, const T* beta, std::int32_t) {
  count_call(slot_scale);
  scale_matrix(view->rows, view->cols, *beta, first_of<T>(*view), view->ld);
}

// Rows of op(A) become columns of the panel.
template <class T>
void pack_a(const blas_matrix* source, const blas_matrix* packed, const T* alpha, const index_t*, const void*) {
  count_call(slot_pack_a);
  const factor<T> a = factor_of<T>(*source);
  // The panel is the transpose of op(A), so the letter is turned round: a stored A needs T, A'
  // needs a plain copy, and the conjugate transpose needs conjugation without transposition.
  const char letter = a.trans == 'C' ? 'R' : a.trans == 'T' ? 'N' : 'T';
  // copy_matrix wants the target's size, hence the swap: an op(A) of 6 rows and 200 columns fills
  // a panel 200 deep with 6 columns.
  copy_matrix(letter, source->cols, source->rows, *alpha, a.base, a.ld, panel_at<T>(*packed), panel_ld(*packed));
}

// The columns of op(B) are the panel's columns too, so the letter and the sizes pass unchanged.
template <class T>
void pack_b(const blas_matrix* source, const blas_matrix* packed, const T* alpha, const index_t*, const void*) {
  count_call(slot_pack_b);
  const factor<T> b = factor_of<T>(*source);
  copy_matrix(b.trans, source->rows, source->cols, *alpha, b.base, b.ld, panel_at<T>(*packed), panel_ld(*packed));
}

// A strip takes the room of `width` panel columns, so it starts where its first column would start
// in the plain layout. With width 8 and a leading dimension of 256, strips are 2048 elements
// apart.
template <class T>
strips<T> strips_of(const blas_matrix& packed, index_t width) {
  return {panel_at<T>(packed), width * panel_ld(packed), width};
}

// Takes the place of pack_a, and counts in the same slot, where initialize_kernel_info has chosen
// strips. Each strip holds strip_rows rows of op(A), the height of a tile of C.
template <class T>
void pack_strips_of_a(const blas_matrix* source, const blas_matrix* packed, const T* alpha, const index_t*, const void*) {
  count_call(slot_pack_a);
  const strips<T> to = strips_of<T>(*packed, strip_rows<T>);
  pack_strips(rows_of_a(factor_of<T>(*source), source->rows, source->cols), *alpha, strip_rows<T>, panel_at<T>(*packed),
              to.distance);
}

// The strips here are strip_columns wide, the width of a tile of C. The extent across the strips
// is passed first and the depth second, so columns come before rows, the reverse of the call for
// A.
template <class T>
void pack_strips_of_b(const blas_matrix* source, const blas_matrix* packed, const T* alpha, const index_t*, const void*) {
  count_call(slot_pack_b);
  const strips<T> to = strips_of<T>(*packed, strip_columns<T>);
  pack_strips(columns_of_b(factor_of<T>(*source), source->cols, source->rows), *alpha, strip_columns<T>, panel_at<T>(*packed),
              to.distance);
}

// Both operands must have been packed by the strip packers above. The depth of the product is the
// number of rows of A's panel.
template <class T>
void multiply_strips_of_both(const T* one, const blas_matrix* a, const blas_matrix* b, const T* beta, const blas_matrix* c,
                             const void*, const std::int32_t*) {
  count_call(slot_multiply);
  multiply_strips(strip_product<T>{c->rows, c->cols, a->rows, *one, strips_of<T>(*a, strip_rows<T>),
                                   strips_of<T>(*b, strip_columns<T>), *beta, first_of<T>(*c), c->ld});
}

// Stores ones on the diagonal of a packed triangle, because the multiplication reads the diagonal
// from the panel. Column j has its diagonal at depth j + offset.
template <class T>
void unit_diagonal(const blas_matrix* packed, index_t offset) {
  count_call(slot_unit_diagonal);
  // Columns whose diagonal lies outside the panel are left out. Six columns, four rows and offset
  // -2 give columns 2 to 5, at depths 0 to 3; eight columns, ten rows and offset 3 stop after
  // column 6.
  const index_t first = std::max<index_t>(-offset, 0), end = std::min(packed->cols, packed->rows - offset);
  for (index_t column = first; column < end; ++column) *panel_at<T>(*packed, column + offset, column) = T{1};
}

// C := one * A * B + beta * C by the ordinary product. A's panel is read with the letter T, which
// undoes the transposition of pack_a.
template <class T>
void multiply(const T* one, const blas_matrix* a, const blas_matrix* b, const T* beta, const blas_matrix* c, const void*,
              const std::int32_t*) {
  count_call(slot_multiply);
  const product<T> packed{a->rows, *one, packed_a_factor<T>(*a), packed_b_factor<T>(*b), *beta, first_of<T>(*c), c->ld};
  packed.rectangle(0, 0, c->rows, c->cols);
}

// C := A * B, one of which holds a block of a triangular matrix and, beside the triangle, whatever else was stored there. The
// other may be a copy of rows of C that earlier calls have finished since: so only the triangle is multiplied. The triangle's
// row or column i reaches from depth 0 to i + offset when it `grows`, else from there to the end.
template <class T, bool triangle_is_a, bool grows>
void multiply_triangle(const T* one, const blas_matrix* a, const blas_matrix* b, const T*, const blas_matrix* c,
                       index_t offset) {
  count_call(slot_triangle);
  const index_t m = c->rows, n = c->cols, order = triangle_is_a ? m : n;
  // The triangle itself takes the depths from offset to offset + order - 1, and the rest is the
  // full rectangle before or behind it. With offset 5, order 10 and a panel 40 deep, the rest is
  // depths 0 to 4 when it grows, else 15 to 39.
  const index_t rest = grows ? 0 : offset + order, rest_depth = grows ? offset : a->rows - rest;
  T* target = first_of<T>(*c);
  const T* diagonal = panel_at<T>(triangle_is_a ? *a : *b, offset);
  const index_t ld = panel_ld(triangle_is_a ? *a : *b);
  // xtrmm works in place, so C first receives the part of the other factor beside the triangle.
  // C's old contents are lost, and the beta of the signature is ignored. A general A lies
  // transposed in its panel and is turned back here.
  if constexpr (triangle_is_a)
    copy_matrix('N', m, n, T{1}, panel_at<T>(*b, offset), panel_ld(*b), target, c->ld);
  else
    copy_matrix('T', m, n, T{1}, panel_at<T>(*a, offset), panel_ld(*a), target, c->ld);
  // The letter for the triangle describes the panel, where a growing column reaches down to its
  // diagonal and so is upper. The diagonal is passed as stored: for a unit triangle, unit_diagonal
  // has to run first.
  xtrmm(triangle_is_a ? "L" : "R", grows ? "U" : "L", triangle_is_a ? "T" : "N", "N", &m, &n, one, diagonal, &ld, target,
        &c->ld);
  // The rectangle is added after the triangle's product, with a factor of one for C. Added
  // earlier, it would be multiplied by the triangle as well.
  if (rest_depth > 0)
    gemm('T', 'N', m, n, rest_depth, *one, panel_at<T>(*a, rest), panel_ld(*a), panel_at<T>(*b, rest), panel_ld(*b), T{1},
         target, c->ld);
}

// The counterpart of unit_diagonal for a triangle packed by pack_strips_of_a, with the same bounds
// for the columns.
template <class T>
void unit_diagonal_in_strips(const blas_matrix* packed, index_t offset) {
  count_call(slot_unit_diagonal);
  const index_t start = std::max<index_t>(-offset, 0), end = std::min(packed->cols, packed->rows - offset);
  for (index_t i = start; i < end; ++i) {
    // Within a strip the elements of one depth lie side by side, so the place is lane + depth *
    // strip_rows behind the strip's start. With strips of 8, i = 10 and offset 0, that is element
    // 2 + 10 * 8 = 82 of the strip that starts at column 8.
    const index_t lane = i % strip_rows<T>;
    panel_at<T>(*packed, lane + (i + offset) * strip_rows<T>, i - lane)[0] = 1;
  }
}

// Here the triangle is always A, on the left. The zero in the place of beta means that C is
// overwritten, as in multiply_triangle.
template <class T, bool grows>
void multiply_triangle_in_strips(const T* one, const blas_matrix* a, const blas_matrix* b, const T*, const blas_matrix* c,
                                 index_t offset) {
  count_call(slot_triangle);
  const strip_product<T> p{
      c->rows, c->cols,         a->rows, *one, strips_of<T>(*a, strip_rows<T>), strips_of<T>(*b, strip_columns<T>),
      T{},     first_of<T>(*c), c->ld};
  multiply_triangle_of_strips(p, offset, grows);
}

// Tells product_of whether the result has a real diagonal. op_hemm isn't among them, since its
// result is a general matrix and run sends it elsewhere.
constexpr bool is_hermitian(std::int32_t operation) {
  return operation == op_herk || operation == op_her2k || operation == op_her2k_square;
}

// Reads the unpacked operands. The flags of A tell which of its triangles is stored.
template <class T>
void symmetric_product(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c) {
  const char side = params.side_code == 0 ? 'L' : 'R', uplo = a.flags & flag_lower ? 'L' : 'U';
  const T *from_a = first_of<T>(a), *from_b = first_of<T>(b);
  T* target = first_of<T>(c);
  // For real types a Hermitian matrix is a symmetric one, so op_hemm falls through to xsymm.
  if constexpr (is_complex<T>) {
    if (params.operation == op_hemm)
      return xhemm(&side, &uplo, &c.rows, &c.cols, &params.alpha, from_a, &a.ld, from_b, &b.ld, &params.beta, target, &c.ld);
  }
  xsymm(&side, &uplo, &c.rows, &c.cols, &params.alpha, from_a, &a.ld, from_b, &b.ld, &params.beta, target, &c.ld);
}

// The result replaces B, and no view of C is needed. The triangle's letter describes A as stored;
// the transposition is passed beside it.
template <class T>
void triangular_in_place(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b) {
  const char side = params.side_code == 0 ? 'L' : 'R', uplo = a.flags & flag_lower ? 'L' : 'U';
  const char trans = letter_of(a), diag = params.diag_code == 0 ? 'U' : 'N';
  const T* triangular = first_of<T>(a);
  if (params.operation == op_trmm)
    xtrmm(&side, &uplo, &trans, &diag, &b.rows, &b.cols, &params.alpha, triangular, &a.ld, first_of<T>(b), &b.ld);
  else
    xtrsm(&side, &uplo, &trans, &diag, &b.rows, &b.cols, &params.alpha, triangular, &a.ld, first_of<T>(b), &b.ld);
}

// With a buffer, op(A) is what lies packed there, alpha applied; the view beside it may cover only a part of it.
template <class T>
product<T> product_of(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
                      const buffer_info* buffer) {
  const factor<T> from_a = buffer ? packed_a_factor<T>(buffer->packed_a) : factor_of<T>(a);
  const index_t depth = buffer ? buffer->packed_a.rows : a.cols;
  const T alpha = buffer ? T{1} : params.alpha;
  return {depth, alpha, from_a, factor_of<T>(b), params.beta, first_of<T>(c), c.ld, is_hermitian(params.operation)};
}

// The record's own triangle; any code but that of the lower one means the upper.
template <class T>
triangle wanted_triangle(const gemm_params<T>& params) {
  return params.uplo_code == 1 ? triangle::lower : triangle::upper;
}

// C comes as a pointer because op_trmm and op_trsm never look at it; the other operations
// dereference it.
template <class T>
void run(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix* c,
         const buffer_info* buffer) {
  switch (params.operation) {
    case op_general: return product_of(params, a, b, *c, buffer).rectangle(0, 0, c->rows, c->cols);
    case op_symm:
    case op_hemm: return symmetric_product(params, a, b, *c);
    case op_trmm:
    case op_trsm: return triangular_in_place(params, a, b);
    // What remains are updates of which one triangle is wanted: C is square, and its order is its
    // number of rows.
    default: return product_of(params, a, b, *c, buffer).triangle_at(wanted_triangle(params), 0, 0, c->rows);
  }
}

template <class T>
void entry(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c,
           const buffer_info* buffer, const kernel_info<T>* info) {
  count_call(slot_entry);
  // `info` is looked at only when there is a buffer. A buffer packed in columns goes through run
  // as well, where product_of reads it as an ordinary transposed matrix.
  if (!buffer || info->map.panels != panels_in_strips) return run(*params, *a, *b, c, buffer);
  const blas_matrix& packed = buffer->packed_a;
  // Alpha is one because packing has applied it already. B is read where the caller stored it.
  multiply_strips_of_a(c->rows, c->cols, packed.rows, T{1}, strips_of<T>(packed, strip_rows<T>), factor_of<T>(*b), params->beta,
                       first_of<T>(*c), c->ld);
}

// The whole problem in one call, without a buffer: alpha is applied in the product itself.
template <class T>
void whole(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c) {
  count_call(slot_whole);
  run(*params, *a, *b, c, nullptr);
}

// The triangle of an update with one factor, which the second operand gives unpacked. The library has a routine for it, a
// quarter faster than products of which a triangle is wanted.
template <class T>
void rank_k_triangle(const gemm_params<T>& params, const factor<T>& b, index_t column, index_t order, index_t depth, T* c,
                     index_t ldc) {
  const char uplo = wanted_triangle(params) == triangle::lower ? 'L' : 'U';
  // op(B) is the second factor of C. When it is transposed, the stored matrix has a row for each
  // row of C and the update is A * A'; otherwise it has a column for each, and the update is A' *
  // A.
  const bool as_stored = b.trans != 'N';
  const T* first = b.at_column(column);
  if constexpr (is_complex<T>) {
    // A Hermitian update takes real factors, so the real parts are passed.
    const real_of<T> alpha = params.alpha.real(), beta = params.beta.real();
    if (params.operation == op_herk)
      return xherk(&uplo, as_stored ? "N" : "C", &order, &depth, &alpha, first, &b.ld, &beta, c, &ldc);
  }
  xsyrk(&uplo, as_stored ? "N" : "T", &order, &depth, &params.alpha, first, &b.ld, &params.beta, c, &ldc);
}

// Updates the part of C's triangle that this block covers; `offset` places the block against the
// diagonal. Both ways return zero.
template <class T>
int rank_k(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c, index_t offset,
           const buffer_info* buffer, const kernel_info<T>* info) {
  count_call(slot_rank_k);
  const product<T> p = product_of(*params, *a, *b, *c, buffer);
  const triangle part = wanted_triangle(*params);
  if (buffer && info->map.panels == panels_in_strips) {
    // B is read unpacked here, and the triangle travels with the call so that the strips' product
    // knows which elements of C to store.
    multiply_strips_of_a(c->rows, c->cols, p.depth, p.alpha, strips_of<T>(buffer->packed_a, strip_rows<T>), p.b, p.beta, p.c,
                         p.ldc, triangle_in_strips{part, offset, p.real_diagonal});
    return 0;
  }
  // Updates with two different factors can't use rank_k_triangle, which derives both sides from
  // op(B) alone.
  const bool one_factor = params->operation == op_syrk || params->operation == op_herk;
  // Each block handed to the callback is a square on the diagonal. With one factor its rows and
  // columns come from the same part of the matrix, so `column` is enough to find the operand.
  // rank_k_triangle takes params.alpha and not p.alpha: it reads the unpacked B, to which alpha
  // hasn't been applied.
  p.part_of_triangle(part, c->rows, c->cols, offset, [&](index_t row, index_t column, index_t order) {
    if (one_factor)
      rank_k_triangle(*params, p.b, column, order, p.depth, p.c + row + column * p.ldc, p.ldc);
    else
      p.triangle_at(part, row, column, order);
  });
  return 0;
}

// Tells whether op(A), not the stored A, is lower: stored lower and not transposed, or stored
// upper and transposed.
constexpr bool is_lower(const blas_matrix& a) { return !(a.flags & flag_upper) == ((a.flags & flag_notrans) != 0); }

// On the left, row i of a lower op(A) reaches from the start to its diagonal, so it grows. On the
// right the columns count: those of a lower op(A) begin at the diagonal, and those of an upper one
// grow.
template <class T>
auto triangle_multiplier(const gemm_params<T>& params, const blas_matrix& a) {
  const bool lower = is_lower(a);
  if (params.side_code == 0) return lower ? multiply_triangle<T, true, true> : multiply_triangle<T, true, false>;
  return lower ? multiply_triangle<T, false, false> : multiply_triangle<T, false, true>;
}

// Fills the record that the drivers call through. The plain column kernels are set first, and
// strips replace them further down where they can be used.
template <class T>
void initialize_kernel_info(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix*, const blas_matrix*,
                            const kernel_map* map, kernel_info<T>* info) {
  // The copy has to come before the record is cleared: a map inside that record would be wiped
  // with it.
  const kernel_map chosen = *map;  // as a rule the record's own
  *info = {};
  info->scale = scale<T>;
  info->pack_a = pack_a<T>;
  info->pack_b = pack_b<T>;
  info->unit_diagonal = unit_diagonal<T>;
  info->multiply = multiply<T>;
  info->multiply_triangle = triangle_multiplier(*params, *a);
  info->entry = entry<T>;
  info->whole = whole<T>;
  info->rank_k = rank_k<T>;
  info->map = chosen;
  // On the left the columns of B are independent, so nr shrinks; on the right its rows are, so mr
  // does. 64 / sizeof(T) is 16 rows in float and 4 in double complex.
  if (params->operation == op_trmm || params->operation == op_trsm) {
    // Each thread's part of B is a problem of its own, which needs no whole strips: finer parts keep more threads busy.
    if (params->side_code == 0)
      info->map.nr = 4;
    else
      info->map.mr = 64 / sizeof(T);
  }
  // These cases keep the column layout, as do processors without strips.
  const bool triangle_on_the_right = params->operation == op_trmm && params->side_code != 0;
  if (triangle_on_the_right || params->operation == op_trsm || !has_strips()) return;
  // From here on the fields change together. entry and rank_k decide by map.panels how to read a
  // buffer, so a packer of one layout beside a multiplier of the other would give wrong products.
  info->map.panels = panels_in_strips;
  // Parts cut at multiples of these units begin at the start of a strip, which the address
  // arithmetic of the panels relies on.
  info->map.m_unroll = strip_rows<T>;
  info->map.n_unroll = strip_columns<T>;
  info->pack_a = pack_strips_of_a<T>;
  info->pack_b = pack_strips_of_b<T>;
  info->multiply = multiply_strips_of_both<T>;
  info->unit_diagonal = unit_diagonal_in_strips<T>;
  // The triangle is on the left in this branch, so a lower op(A) is the growing one.
  if (params->operation == op_trmm)
    info->multiply_triangle = is_lower(*a) ? multiply_triangle_in_strips<T, true> : multiply_triangle_in_strips<T, false>;
}

#define K(name, T, family) NUQ_KERNEL(nuq_blas_##name##_initialize_kernel_info, initialize_kernel_info<T>),
const kernel_rows rows = {NUQ_SDCZ(, gemm, )};
#undef K

}  // namespace
}  // namespace nuq
