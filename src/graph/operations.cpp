// The operations as callers know them: checks, what a semiring means for the descriptor, and the way to the driver.

#include <algorithm>
#include <iterator>
#include <utility>

#include "graph/drivers.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

// A caller's descriptor stays as it is: other calls may be using it.
using descriptor_words = nuq_graph_descriptor;

struct semiring {
  uint32_t code;
  bool first_unread, second_unread;
  matrix_product* mxm;
  vector_product *dense, *sparse;
};

const semiring semirings[] = {
    {NUQ_GRAPH_PLUS_TIMES_FP32, false, false, nuq_graph_mxm_plus_times_fp32_dispatch_thr, nuq_graph_mxv_plus_times_fp32_thr,
     nuq_graph_mxspv_plus_times_fp32_thr},
    {NUQ_GRAPH_PLUS_TIMES_INT32, false, false, nuq_graph_mxm_plus_times_int32_dispatch_thr, nuq_graph_mxv_plus_times_int32_thr,
     nuq_graph_mxspv_plus_times_int32_thr},
    {NUQ_GRAPH_PLUS_TIMES_INT64, false, false, nuq_graph_mxm_plus_times_int64_dispatch_thr, nullptr, nullptr},
    {NUQ_GRAPH_PLUS_FIRST_FP32, false, true, nuq_graph_mxm_plus_times_fp32_dispatch_thr, nullptr, nullptr},
    {NUQ_GRAPH_PLUS_SECOND_FP32, true, false, nuq_graph_mxm_plus_times_fp32_dispatch_thr, nuq_graph_mxv_plus_times_fp32_thr,
     nullptr},
    {NUQ_GRAPH_MIN_PLUS_INT32, false, false, nullptr, nuq_graph_mxv_min_plus_int32_thr, nuq_graph_mxspv_min_plus_int32_thr},
    {NUQ_GRAPH_ANY_SECOND_FP32, true, false, nullptr, nuq_graph_mxv_any_times_fp32_thr, nuq_graph_mxspv_any_times_fp32_thr},
    {NUQ_GRAPH_ANY_SECOND_INT32, true, false, nullptr, nuq_graph_mxv_any_times_int32_thr, nuq_graph_mxspv_any_times_int32_thr},
    {NUQ_GRAPH_ANY_PAIR_BOOL, true, true, nullptr, nullptr, nuq_graph_mxspv_any_pair_bool_thr},
    {NUQ_GRAPH_PLUS_PAIR_INT32, true, true, nuq_graph_mxm_plus_times_int32_dispatch_thr, nullptr, nullptr},
    {NUQ_GRAPH_PLUS_PAIR_INT64, true, true, nuq_graph_mxm_plus_times_int64_dispatch_thr, nullptr, nullptr},
    {NUQ_GRAPH_MIN_SECOND_INT32, true, false, nullptr, nuq_graph_mxv_min_plus_int32_thr, nullptr},
};

// Null: no operation knows the code.
const semiring* find_semiring(uint32_t code) {
  const semiring* const found =
      std::find_if(std::begin(semirings), std::end(semirings), [&](const semiring& s) { return s.code == code; });
  return found == std::end(semirings) ? nullptr : found;
}

descriptor_words with_structure_flags(const nuq_graph_descriptor* given, const semiring& s) {
  descriptor_words words = given ? *given : descriptor_words{};
  if (s.first_unread) words.input0 |= structure_only;
  if (s.second_unread) words.input1 |= structure_only;
  return words;
}

// The matrix stands for its transpose as long as this lives.
class transposed_for_now {
 public:
  explicit transposed_for_now(nuq_graph_matrix* matrix) : matrix_(matrix) { turn(); }
  ~transposed_for_now() { turn(); }
  transposed_for_now(const transposed_for_now&) = delete;
  transposed_for_now& operator=(const transposed_for_now&) = delete;

 private:
  void turn() {
    if (matrix_) nuq_graph_swap_with_transpose_thr(matrix_);
  }
  nuq_graph_matrix* matrix_;
};

// The type of a half without values says nothing.
bool has_values_of(const nuq_graph_matrix& a, uint32_t type) {
  if (!a.csr_val && !a.csc_val) return a.nnz == 0;
  return (a.csr_val && a.csr_val_type == type) || (a.csc_val && a.csc_val_type == type);
}

nuq_graph_status check_accumulator(const nuq_graph_vector& y, uint32_t accumulator, uint32_t code, const nuq_graph_vector& x) {
  if (accumulator == NUQ_GRAPH_REPLACE) return NUQ_GRAPH_SUCCESS;
  const bool adds = code == NUQ_GRAPH_PLUS_SECOND_FP32;
  const bool keeps_less = code == NUQ_GRAPH_MIN_PLUS_INT32 || code == NUQ_GRAPH_MIN_SECOND_INT32;
  if (y.length == 0 || y.values == x.values || y.format != 0) return NUQ_GRAPH_UNSUPPORTED;
  if (accumulator == NUQ_GRAPH_ADD && !adds) return NUQ_GRAPH_UNSUPPORTED;
  if (accumulator == NUQ_GRAPH_KEEP_LESS && !keeps_less) return NUQ_GRAPH_UNSUPPORTED;
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status check_mxv(const nuq_graph_vector& y, const nuq_graph_vector* mask, uint32_t accumulator, uint32_t code,
                           const nuq_graph_matrix& a, const nuq_graph_vector& x, const nuq_graph_descriptor* descriptor) {
  if (x.length == 0 || a.nrows == 0) return NUQ_GRAPH_INVALID;
  const bool turned = descriptor && descriptor->input0 & transposed;
  if (x.length != (turned ? a.nrows : a.ncols)) return NUQ_GRAPH_INVALID;
  if (y.length > 0 && y.length != (turned ? a.ncols : a.nrows)) return NUQ_GRAPH_INVALID;
  if (mask && mask->length != 0 && x.format == 0) return NUQ_GRAPH_UNSUPPORTED;
  if (const nuq_graph_status status = check_accumulator(y, accumulator, code, x); status != NUQ_GRAPH_SUCCESS) return status;
  if (y.length > 0 && y.value_type != nuq_graph_compute_semiring_data_type_thr(code)) return NUQ_GRAPH_UNSUPPORTED;
  const bool any_type = (descriptor && descriptor->input0 & structure_only) || code == NUQ_GRAPH_PLUS_SECOND_FP32 ||
                        code == NUQ_GRAPH_ANY_SECOND_INT32 || code == NUQ_GRAPH_MIN_SECOND_INT32;
  return any_type || has_values_of(a, x.value_type) ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_UNSUPPORTED;
}

// In x A the matrix is the second input, in the product that computes it the first one.
uint32_t with_inputs_exchanged(uint32_t code) {
  switch (code) {
    case NUQ_GRAPH_PLUS_FIRST_FP32: return NUQ_GRAPH_PLUS_SECOND_FP32;
    case NUQ_GRAPH_ANY_FIRST_FP32: return NUQ_GRAPH_ANY_SECOND_FP32;
    case NUQ_GRAPH_ANY_FIRST_INT32: return NUQ_GRAPH_ANY_SECOND_INT32;
    case NUQ_GRAPH_MIN_FIRST_INT32: return NUQ_GRAPH_MIN_SECOND_INT32;
    default: return code;
  }
}

}  // namespace
}  // namespace nuq::graph

using namespace nuq::graph;

nuq_graph_status nuq_graph_mxm_internal(nuq_graph_matrix_t c, nuq_graph_matrix_t mask, uint32_t accumulator, uint32_t semiring,
                                        nuq_graph_matrix_t a, nuq_graph_matrix_t b, nuq_graph_descriptor_t descriptor,
                                        uint32_t reserved1, uint32_t reserved2) {
  if (!c || !a || !b) return NUQ_GRAPH_NULL;
  if (accumulator != NUQ_GRAPH_REPLACE) return NUQ_GRAPH_UNSUPPORTED;
  if (a->nrows < 0 || b->nrows < 0) return NUQ_GRAPH_INVALID;
  const auto* const s = find_semiring(semiring);
  if (!s || !s->mxm) return NUQ_GRAPH_UNSUPPORTED;
  descriptor_words words = with_structure_flags(descriptor, *s);
  return s->mxm(c, mask, accumulator, a, b, &words, reserved1, reserved2);
}

nuq_graph_status nuq_graph_mxv_internal(nuq_graph_vector_t y, nuq_graph_vector_t mask, uint32_t accumulator, uint32_t semiring,
                                        nuq_graph_matrix_t a, nuq_graph_vector_t x, nuq_graph_descriptor_t descriptor,
                                        uint32_t reserved1, uint32_t reserved2) {
  if (!y || !a || !x) return NUQ_GRAPH_NULL;
  const nuq_graph_status status = check_mxv(*y, mask, accumulator, semiring, *a, *x, descriptor);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  const auto* const s = find_semiring(semiring);
  vector_product* const product = !s ? nullptr : x->format == 0 ? s->dense : s->sparse;
  if (!product) return NUQ_GRAPH_UNSUPPORTED;
  descriptor_words words = with_structure_flags(descriptor, *s);
  const transposed_for_now turned(words.input0 & transposed ? a : nullptr);
  words.input0 &= ~transposed;
  return product(y, mask, accumulator, a, x, &words, reserved1, reserved2);
}

nuq_graph_status nuq_graph_vxm_internal(nuq_graph_vector_t y, nuq_graph_vector_t mask, uint32_t accumulator, uint32_t semiring,
                                        nuq_graph_vector_t x, nuq_graph_matrix_t a, nuq_graph_descriptor_t descriptor,
                                        uint32_t reserved1, uint32_t reserved2) {
  if (!x || !a || !y) return NUQ_GRAPH_NULL;
  descriptor_words words = descriptor ? *descriptor : descriptor_words{};
  std::swap(words.input0, words.input1);
  const transposed_for_now turned(a);
  return nuq_graph_mxv_internal(y, mask, accumulator, with_inputs_exchanged(semiring), a, x, &words, reserved1, reserved2);
}

nuq_graph_status nuq_graph_transpose_internal(nuq_graph_matrix_t c, nuq_graph_matrix_t mask, uint32_t accumulator,
                                              nuq_graph_matrix_t a, nuq_graph_descriptor_t descriptor) {
  if (!c || !a) return NUQ_GRAPH_NULL;
  if (a->nrows == 0) return NUQ_GRAPH_INVALID;
  if ((mask && mask->nrows != 0) || accumulator != NUQ_GRAPH_REPLACE || c != a) return NUQ_GRAPH_UNSUPPORTED;
  const uint32_t structure = descriptor && (descriptor->output | descriptor->input0) & structure_only;
  const bool has_rows = usable(half(*a, csr), a->nnz);
  if (!has_rows && !usable(half(*a, csc), a->nnz)) return NUQ_GRAPH_INVALID;
  const nuq_graph_status status = nuq_graph_create_transposed_format_thr(a, has_rows ? 0 : 1, 0, structure);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  return nuq_graph_swap_with_transpose_thr(a);
}

nuq_graph_status nuq_graph_optimize_mxm_internal(nuq_graph_matrix_t a) {
  return a ? nuq_graph_optimize_mxm_thr(a) : NUQ_GRAPH_NULL;
}

nuq_graph_status nuq_graph_optimize_mxv_internal(nuq_graph_matrix_t a) {
  return a ? nuq_graph_optimize_mxv_thr(a) : NUQ_GRAPH_NULL;
}
