// The operations as callers know them: checks, what a semiring means for the descriptor, and the way to the driver.

#include <utility>

#include "graph/semirings.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

// A caller's descriptor stays as it is: other calls may be using it.
using descriptor_words = nuq_graph_descriptor;

// Works on a copy, which starts from default words if no descriptor is given. An operand whose
// values the semiring doesn't read is marked as structure only, on top of what the caller asked
// for.
descriptor_words with_structure_flags(const nuq_graph_descriptor* given, const semiring& s) {
  descriptor_words words = given ? *given : descriptor_words{};
  if (s.first_unread) words.input0 |= structure_only;
  if (s.second_unread) words.input1 |= structure_only;
  return words;
}

// The matrix stands for its transpose as long as this lives.
class transposed_for_now {
 public:
  // A null matrix is left alone, so callers can declare the object in any case and decide by its
  // argument whether anything is turned.
  explicit transposed_for_now(nuq_graph_matrix* matrix) : matrix_(matrix) { turn(); }
  ~transposed_for_now() { turn(); }
  // A copy would turn the matrix once more when it's destroyed and leave it transposed.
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
  // Without entries there are no values that could have the wrong type.
  if (a.nnz == 0) return true;
  return (a.csr_val && a.csr_val_type == type) || (a.csc_val && a.csc_val_type == type);
}

nuq_graph_status check_accumulator(const nuq_graph_vector& y, uint32_t accumulator, const semiring& s,
                                   const nuq_graph_vector& x) {
  if (accumulator == NUQ_GRAPH_REPLACE) return NUQ_GRAPH_SUCCESS;
  // Accumulating works only with the semiring's own accumulator and into a dense vector that
  // exists already. It must not share its values with x, which the product would overwrite while
  // still reading them.
  const bool joins = accumulator == s.accumulator && y.length > 0 && y.format == 0 && y.values != x.values;
  return joins ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_UNSUPPORTED;
}

// Where the matrix's values aren't read it may do without.
bool types_fit(const nuq_graph_matrix& a, const nuq_graph_vector& x, const semiring& s,
               const nuq_graph_descriptor* descriptor) {
  if (s.any_matrix_type || (descriptor && descriptor->input0 & structure_only)) return true;
  // One half with values of x's type is enough. If the semiring doesn't read the matrix's values,
  // having none in either half will do as well.
  return has_values_of(a, x.value_type) || (s.first_unread && !a.csr_val && !a.csc_val);
}

nuq_graph_status check_mxv(const nuq_graph_vector& y, const nuq_graph_vector* mask, uint32_t accumulator, const semiring& s,
                           const nuq_graph_matrix& a, const nuq_graph_vector& x, const nuq_graph_descriptor* descriptor) {
  if (x.length == 0 || a.nrows == 0) return NUQ_GRAPH_INVALID;
  // Lengths are compared with the matrix as the product will see it: for 2 rows and 3 columns x
  // needs 3 values and y has 2, and transposed it's the other way round. A y of length 0 is still
  // to be made, so neither its length nor its type is checked.
  const bool turned = descriptor && descriptor->input0 & transposed;
  if (x.length != (turned ? a.nrows : a.ncols)) return NUQ_GRAPH_INVALID;
  if (y.length > 0 && y.length != (turned ? a.ncols : a.nrows)) return NUQ_GRAPH_INVALID;
  // A mask of length 0 counts as none. A real one is accepted only together with a sparse x.
  if (mask && mask->length != 0 && x.format == 0) return NUQ_GRAPH_UNSUPPORTED;
  if (const nuq_graph_status status = check_accumulator(y, accumulator, s, x); status != NUQ_GRAPH_SUCCESS) return status;
  if (y.length > 0 && y.value_type != s.value_type) return NUQ_GRAPH_UNSUPPORTED;
  return types_fit(a, x, s, descriptor) ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_UNSUPPORTED;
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
  const auto s = find_semiring(semiring);
  if (!s.mxm) return NUQ_GRAPH_UNSUPPORTED;
  // The driver gets the address of this local copy, which is valid until the call returns.
  descriptor_words words = with_structure_flags(descriptor, s);
  return s.mxm(c, mask, accumulator, a, b, &words, reserved1, reserved2);
}

nuq_graph_status nuq_graph_mxv_internal(nuq_graph_vector_t y, nuq_graph_vector_t mask, uint32_t accumulator, uint32_t semiring,
                                        nuq_graph_matrix_t a, nuq_graph_vector_t x, nuq_graph_descriptor_t descriptor,
                                        uint32_t reserved1, uint32_t reserved2) {
  if (!y || !a || !x) return NUQ_GRAPH_NULL;
  const auto s = find_semiring(semiring);
  // The check reads the transposed flag itself, so it has to run while the matrix still has its
  // own dimensions.
  const nuq_graph_status status = check_mxv(*y, mask, accumulator, s, *a, *x, descriptor);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  vector_product* const product = x->format == 0 ? s.dense : s.sparse;
  if (!product) return NUQ_GRAPH_UNSUPPORTED;
  descriptor_words words = with_structure_flags(descriptor, s);
  // The result of the product is computed before this object is destroyed, so the matrix is turned
  // back only after the driver is done, whether that succeeded or not.
  const transposed_for_now turned(words.input0 & transposed ? a : nullptr);
  // The matrix is turned already; with the flag left in place it would be taken as transposed a
  // second time.
  words.input0 &= ~transposed;
  return product(y, mask, accumulator, a, x, &words, reserved1, reserved2);
}

nuq_graph_status nuq_graph_vxm_internal(nuq_graph_vector_t y, nuq_graph_vector_t mask, uint32_t accumulator, uint32_t semiring,
                                        nuq_graph_vector_t x, nuq_graph_matrix_t a, nuq_graph_descriptor_t descriptor,
                                        uint32_t reserved1, uint32_t reserved2) {
  if (!x || !a || !y) return NUQ_GRAPH_NULL;
  descriptor_words words = descriptor ? *descriptor : descriptor_words{};
  // A vector times a matrix is the transposed matrix times the vector, so the operands change
  // places and their descriptor words with them. If the caller wanted the matrix transposed, mxv
  // turns it again, which gives back the original, as it should.
  std::swap(words.input0, words.input1);
  const transposed_for_now turned(a);
  const auto s = find_semiring(semiring);
  // With its operands exchanged, a semiring may need a counterpart that multiplies the other way
  // round. One that is its own counterpart keeps the caller's code.
  const uint32_t exchanged = s.in_vxm == s.itself ? semiring : s.in_vxm;
  return nuq_graph_mxv_internal(y, mask, accumulator, exchanged, a, x, &words, reserved1, reserved2);
}

nuq_graph_status nuq_graph_transpose_internal(nuq_graph_matrix_t c, nuq_graph_matrix_t mask, uint32_t accumulator,
                                              nuq_graph_matrix_t a, nuq_graph_descriptor_t descriptor) {
  if (!c || !a) return NUQ_GRAPH_NULL;
  if (a->nrows == 0) return NUQ_GRAPH_INVALID;
  // Transposing works in place only: c and a must be the same record, without a mask or an
  // accumulator.
  if ((mask && mask->nrows != 0) || accumulator != NUQ_GRAPH_REPLACE || c != a) return NUQ_GRAPH_UNSUPPORTED;
  const bool structure = descriptor && (descriptor->output | descriptor->input0) & structure_only;
  const bool has_rows = usable(half(*a, csr), a->nnz, structure);
  if (!has_rows && !usable(half(*a, csc), a->nnz, structure)) return NUQ_GRAPH_INVALID;
  // The half that is missing is made from the usable one, rows being preferred. Swapping the
  // halves then makes the record the transpose: the columns made for a 2 by 3 matrix serve as the
  // 3 rows of the result. After a failure nothing is swapped.
  const nuq_graph_status status = nuq_graph_create_transposed_format_thr(a, has_rows ? 0 : 1, has_wide_rows(*a), structure);
  if (status != NUQ_GRAPH_SUCCESS) return status;
  return nuq_graph_swap_with_transpose_thr(a);
}

nuq_graph_status nuq_graph_optimize_mxm_internal(nuq_graph_matrix_t a) {
  return a ? nuq_graph_optimize_mxm_thr(a) : NUQ_GRAPH_NULL;
}

nuq_graph_status nuq_graph_optimize_mxv_internal(nuq_graph_matrix_t a) {
  return a ? nuq_graph_optimize_mxv_thr(a) : NUQ_GRAPH_NULL;
}
