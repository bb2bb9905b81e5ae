// Which way a product of two matrices is computed, and how it gets into C: only when it is complete.

#include "graph/drivers.hpp"
#include "graph/masks.hpp"
#include "graph/product/product.hpp"

namespace nuq::graph {
namespace {

using std::uint32_t;

// A missing descriptor means the same as one with all its words zero.
nuq_graph_descriptor words_of(const nuq_graph_descriptor* given) { return given ? *given : nuq_graph_descriptor{}; }

// A mask without a pattern is applied to the whole product.
nuq_graph_status multiply_then_mask(result_type type, nuq_graph_matrix& c, nuq_graph_matrix& mask, nuq_graph_matrix& a,
                                    nuq_graph_matrix& b, nuq_graph_descriptor& words) {
  // All checks of the mask come before the product, so a mask that can't be applied costs no
  // computing.
  nuq_graph_status status = nuq_graph_is_supported_apply_matrix_mask_thr(&a, &mask, 0, &words);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  if (mask.csr_val_type != type.code) return NUQ_GRAPH_UNSUPPORTED;
  if (!sizes_fit(a, input_use(words.input0), b, input_use(words.input1), &mask)) return NUQ_GRAPH_INVALID;
  // The product is computed without the mask, and the mask is then applied to it in place. This
  // makes the whole pattern first, even if the mask leaves little of it.
  status = multiply_rows(type, c, nullptr, a, b, words);
  return status == NUQ_GRAPH_SUCCESS ? nuq_graph_apply_matrix_mask_thr(&c, &mask, 0, &words, 0) : status;
}

// The product is built in a local matrix and reaches C only at the end. On any failure of the
// computation C is as it was before the call.
nuq_graph_status multiply(result_type type, nuq_graph_matrix& c, nuq_graph_matrix* mask, nuq_graph_matrix& a,
                          nuq_graph_matrix& b, const nuq_graph_descriptor* descriptor) {
  nuq_graph_descriptor words = words_of(descriptor);
  nuq_graph_matrix result{};  // C may be an input or the mask
  // A mask with a negative number of rows counts as no mask. One with values but neither row
  // pointers nor column indices takes the way of its own, since the masked product needs a pattern
  // and refuses it.
  const bool masked = mask && mask->nrows >= 0, values_only = masked && !mask->csr_ptr && !mask->csr_idx && mask->csr_val;
  const nuq_graph_status status = !masked       ? multiply_rows(type, result, nullptr, a, b, words)
                                  : values_only ? multiply_then_mask(type, result, *mask, a, b, words)
                                                : multiply_masked(type, result, mask, a, b, words);
  if (status != NUQ_GRAPH_SUCCESS) {
    // Gives back whatever the unfinished result holds, and C isn't touched.
    nuq_graph_matrix_set_to_default_thr(&result, 0);
    return status;
  }
  // C may be cleared only now: if it is also an input or the mask, its arrays were needed until
  // the product was complete. The copy is shallow, so C goes on with the result's own arrays, and
  // the result must not be destroyed after it.
  nuq_graph_matrix_set_to_default_thr(&c, 0);
  return nuq_graph_matrix_shallow_copy_internals_thr(&c, &result);
}

}  // namespace
}  // namespace nuq::graph

using namespace nuq::graph;

// Three entry points for each result type. The first chooses the way, goes through a temporary
// result and demands that both reserved words are 0. The other two force the way by the mask's
// entries or by rows and write into C directly, without the temporary that lets C be an input. The
// number after the mask is ignored in all three.
#define NUQ_PRODUCTS(name)                                                                                            \
  nuq_graph_status nuq_graph_mxm_plus_times_##name##_dispatch_thr(                                                    \
      nuq_graph_matrix_t c, nuq_graph_matrix_t mask, uint32_t, nuq_graph_matrix_t a, nuq_graph_matrix_t b,            \
      nuq_graph_descriptor_t descriptor, uint32_t reserved1, uint32_t reserved2) {                                    \
    if (reserved1 || reserved2) return NUQ_GRAPH_UNSUPPORTED;                                                         \
    return multiply(name##_result, *c, mask, *a, *b, descriptor);                                                     \
  }                                                                                                                   \
  nuq_graph_status nuq_graph_mxm_plus_times_##name##_dot_thr(nuq_graph_matrix_t c, nuq_graph_matrix_t mask, uint32_t, \
                                                             nuq_graph_matrix_t a, nuq_graph_matrix_t b,              \
                                                             nuq_graph_descriptor_t descriptor) {                     \
    return multiply_masked(name##_result, *c, mask, *a, *b, words_of(descriptor));                                    \
  }                                                                                                                   \
  nuq_graph_status nuq_graph_mxm_plus_times_##name##_gus_thr(nuq_graph_matrix_t c, nuq_graph_matrix_t mask, uint32_t, \
                                                             nuq_graph_matrix_t a, nuq_graph_matrix_t b,              \
                                                             nuq_graph_descriptor_t descriptor) {                     \
    return multiply_rows(name##_result, *c, mask, *a, *b, words_of(descriptor));                                      \
  }
NUQ_PRODUCTS(fp32)
NUQ_PRODUCTS(int32)
NUQ_PRODUCTS(int64)
