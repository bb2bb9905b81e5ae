// Kernels of the low-precision products: what the engine's drivers call through `kernel_info`, and the whole product by name.

#include "blas/kernels.hpp"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/engine/call_counts.hpp"
#include "platform/kernels/blas/engine/operands.hpp"
#include "platform/kernels/blas/low_precision/word_products.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

template <class T>
using a_element = typename elements<T>::a;
template <class T>
using b_element = typename elements<T>::b;
template <class T>
using c_element = typename elements<T>::c;
template <class T>
inline constexpr bool is_integer_product = std::is_same_v<c_element<T>, std::int32_t>;

// The type in which sums of such products are exact.
template <class T>
using wide_element = std::conditional_t<std::is_same_v<T, s16s16s32>, double, float>;

// B's offset is signed like A's, whatever B's elements are. Bfloat16 products have none.
template <class T>
int offset_at(const void* address) {
  // A null address means an offset of 0. Otherwise one element is read in A's type, so with signed
  // bytes there a stored 0xFF counts as -1, for B too.
  if constexpr (is_integer_product<T>) return address ? *static_cast<const a_element<T>*>(address) : 0;
  return 0;
}

// Describes C as the target of a whole product, with the offsets that come with its view. `run`
// corrects `depth` and `partial` afterwards when A comes packed.
template <class T>
narrow_result<c_element<T>> result_in(const blas_matrix& c, index_t depth, float alpha, float beta, std::int32_t offset_code) {
  return {.rows = c.rows,
          .columns = c.cols,
          .depth = depth,
          .alpha = alpha,
          .beta = beta,
          .c = first_of<c_element<T>>(c),
          .ldc = c.ld,
          .co = reinterpret_cast<const std::int32_t*>(c.offsets),
          .co_kind = offset_code,
          .partial = false};
}

// Starts from `result_in`, then replaces the offsets of C's view by the separate `co` argument and
// marks the result as partial.
template <class T>
narrow_result<c_element<T>> part_of_result(const blas_matrix& c, index_t depth, float alpha, float beta, const void* co,
                                           std::int32_t offset_code) {
  narrow_result<c_element<T>> result = result_in<T>(c, depth, alpha, beta, offset_code);
  result.co = static_cast<const std::int32_t*>(co);
  result.partial = true;
  return result;
}

// A part of the product, added to C as the caller wants it. Where C has room for doubles, integer sums go there as they are.
template <class T, class Multiply>
void multiply_part(const blas_matrix& c, index_t depth, float alpha, float beta, const void* co, std::int32_t offset_code,
                   const Multiply& to) {
  if constexpr (is_integer_product<T>) {
    // The element size alone tells the two kinds of C apart: 8 bytes are doubles, 4 are 32-bit
    // integers. Doubles get the sums with an alpha of 1 and no offsets, so neither `alpha` nor
    // `co` has an effect here, while `beta` still does. `to` must accept both result types, hence
    // the generic lambdas of the callers.
    if (c.element_size == sizeof(double))
      return to(narrow_result<double>{c.rows, c.cols, depth, 1, beta, first_of<double>(c), c.ld, nullptr, offset_none, true});
  }
  to(part_of_result<T>(c, depth, alpha, beta, co, offset_code));
}

template <class T>
void multiply_ordinary(const narrow_factor<a_element<T>>& a, const narrow_factor<b_element<T>>& b,
                       const narrow_result<c_element<T>>& to) {
  // A refusal comes before anything is written to C, so the second way can still apply beta to
  // untouched elements.
  if (multiply_with_dots<T>(a, b, to)) return;
  multiply_narrow<wide_element<T>>(a, b, to);
}

template <class T>
void scale(const blas_matrix* view, const float* beta, std::int32_t offset_code) {
  count_call(slot_scale);
  // With a depth of 0 there is nothing to add, so the factors need no storage, just a leading
  // dimension of at least 1. What remains of the product is beta and the offsets of C.
  const narrow_factor<wide_element<T>> nothing{{nullptr, std::max<index_t>(view->rows, 1), 'N'}, 0};
  multiply_narrow<wide_element<T>>(nothing, nothing, result_in<T>(*view, 0, 1, *beta, offset_code));
}

template <class S>
void pack(bool transposed, const blas_matrix& source, const blas_matrix& packed) {
  copy_converted(transposed, packed.rows, packed.cols, first_of<S>(source), source.ld, panel_at<S>(packed), panel_ld(packed),
                 [](S x) { return x; });
}

// Alpha waits for the product: the panels hold the elements as they are.
template <class T>
void pack_a(const blas_matrix* source, const blas_matrix* packed, const float*, const index_t*, const void*) {
  count_call(slot_pack_a);
  // Both panels end up with the depth running down their columns. An A stored as 3 by 5 with 'N'
  // is therefore transposed into a 5 by 3 panel, while a transposed A already lies that way and is
  // copied straight.
  pack<a_element<T>>(letter_of(*source) == 'N', *source, *packed);
}
template <class T>
void pack_b(const blas_matrix* source, const blas_matrix* packed, const float*, const index_t*, const void*) {
  count_call(slot_pack_b);
  // The opposite test to A's: the depth runs down the columns of op(B) already, so only a B that
  // isn't 'N' is turned.
  pack<b_element<T>>(letter_of(*source) != 'N', *source, *packed);
}

template <class T>
void multiply(const float* alpha, const blas_matrix* a, const blas_matrix* b, const float* beta, const blas_matrix* c,
              const void* co, const std::int32_t* offset_code) {
  count_call(slot_multiply);
  const narrow_factor<a_element<T>> from_a{packed_a_factor<a_element<T>>(*a), offset_at<T>(a->offsets)};
  const narrow_factor<b_element<T>> from_b{packed_b_factor<b_element<T>>(*b), offset_at<T>(b->offsets)};
  multiply_part<T>(*c, a->rows, *alpha, *beta, co, *offset_code,
                   [&](const auto& result) { multiply_narrow<wide_element<T>>(from_a, from_b, result); });
}

// Operands packed for later lie in strips of words, where the processor has dot products for them.
template <class T>
void pack_words_of_a(const blas_matrix* source, const blas_matrix* packed, const float*, const index_t*, const void*) {
  count_call(slot_pack_a);
  pack_lanes<T>(factor_of<a_element<T>>(*source), lane_kind::row, source->rows, source->cols, panel_at<word>(*packed));
}
template <class T>
void pack_words_of_b(const blas_matrix* source, const blas_matrix* packed, const float*, const index_t*, const void*) {
  count_call(slot_pack_b);
  pack_lanes<T>(factor_of<b_element<T>>(*source), lane_kind::column, source->cols, source->rows, panel_at<word>(*packed));
}

template <class T>
word_factor packed_words(const blas_matrix& packed, lane_kind kind) {
  // The distance between strips is derived from the panel's leading dimension, which therefore has
  // to round up to as many words as the depth that was packed. With four numbers to a word, 10
  // numbers take 3 words.
  return factor_in<T>(panel_at<word>(packed), kind, panel_ld(packed), offset_at<T>(packed.offsets));
}

template <class T>
void multiply_packed_words(const float* alpha, const blas_matrix* a, const blas_matrix* b, const float* beta,
                           const blas_matrix* c, const void* co, const std::int32_t* offset_code) {
  count_call(slot_multiply);
  multiply_part<T>(*c, a->rows, *alpha, *beta, co, *offset_code, [&](const auto& result) {
    multiply_words<T>(packed_words<T>(*a, lane_kind::row), packed_words<T>(*b, lane_kind::column), result);
  });
}

// With a buffer, op(A) is what lies packed there; the view beside it may cover only a part of it.
template <class T>
void run(const gemm_params<T>& params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c,
         const buffer_info* buffer) {
  using wide = wide_element<T>;
  const int ao = offset_at<T>(params.ao);
  const narrow_factor<b_element<T>> from_b{factor_of<b_element<T>>(b), offset_at<T>(params.bo)};
  auto result = result_in<T>(c, a.cols, params.alpha, params.beta, params.offset_code);
  if (!buffer) return multiply_ordinary<T>({factor_of<a_element<T>>(a), ao}, from_b, result);
  // The depth taken from `a.cols` is replaced by what is really packed: with 300 rows in the panel
  // and a view of 100 columns, the sums run over 300. B isn't taken from the buffer but read where
  // it lies.
  result.depth = buffer->packed_a.rows;
  result.partial = true;
  multiply_narrow<wide>(narrow_factor<a_element<T>>{packed_a_factor<a_element<T>>(buffer->packed_a), ao}, from_b, result);
}

template <class T>
void entry(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c,
           const buffer_info* buffer, const kernel_info<T>*) {
  count_call(slot_entry);
  run(*params, *a, *b, *c, buffer);
}

template <class T>
void whole(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b, const blas_matrix* c) {
  count_call(slot_whole);
  run(*params, *a, *b, *c, nullptr);
}

template <class T>
void initialize_kernel_info(const gemm_params<T>*, const blas_matrix*, const blas_matrix*, const blas_matrix*,
                            const kernel_map* map, kernel_info<T>* info) {
  // Copied before `info` is cleared, so that a map lying inside `info` isn't wiped before it is
  // read.
  const kernel_map chosen = *map;
  *info = {};
  info->pack_a = pack_a<T>;
  info->pack_b = pack_b<T>;
  info->scale = scale<T>;
  info->multiply = multiply<T>;
  info->entry = entry<T>;
  info->whole = whole<T>;
  info->map = chosen;
  // Strips of words and plain panels are different layouts, so both packers and the multiplication
  // have to change together. Without dot products, or in another mode, the plain set above stays.
  if (chosen.mode != pack_for_later || !has_dots<T>()) return;
  info->pack_a = pack_words_of_a<T>;
  info->pack_b = pack_words_of_b<T>;
  info->multiply = multiply_packed_words<T>;
  // Strips are found by whole multiples of their width, and the depth is stored in whole words, so
  // the map's steps take the strips' sizes.
  info->map.mr = info->map.m_block = info->map.m_unroll = word_strip_rows;
  info->map.nr = info->map.n_unroll = word_strip_columns;
  info->map.k_unroll = numbers_in_word<T>;
}

template <class T>
void gemm_by_name(const char* transa, const char* transb, const char* offsetc, const index_t* m, const index_t* n,
                  const index_t* k, const float* alpha, const a_element<T>* a, const index_t* lda, const void* ao,
                  const b_element<T>* b, const index_t* ldb, const void* bo, const float* beta, c_element<T>* c,
                  const index_t* ldc, const c_element<T>* co, int, int, int) {
  // An empty C needs no work. A `k` of 0 isn't caught here, because C must still be multiplied by
  // beta.
  if (*m < 1 || *n < 1) return;
  multiply_ordinary<T>(
      {{a, *lda, *transa}, offset_at<T>(ao)}, {{b, *ldb, *transb}, offset_at<T>(bo)},
      {*m, *n, *k, *alpha, *beta, c, *ldc, reinterpret_cast<const std::int32_t*>(co), offset_code(offsetc), false});
}

#define K(name, T, family)                                                              \
  NUQ_KERNEL(nuq_blas_gemm_##name##_initialize_kernel_info, initialize_kernel_info<T>), \
      NUQ_KERNEL(nuq_blas_xgemm_##name, gemm_by_name<T>),
const kernel_rows rows = {NUQ_LOW(, , )};
#undef K

}  // namespace
}  // namespace nuq
