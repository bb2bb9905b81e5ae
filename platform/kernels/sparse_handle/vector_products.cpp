// Products of a vector with any matrix that a descriptor makes of the stored lines.

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/products.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/products/form_of.hpp"

namespace nuq {
namespace {

using sparse::band;
using sparse::usage;

// Where entries add to lines other than their own, the output is a cleared copy, and beta is left to those who merge the
// copies.
template <class Rows, class T>
void multiply(const Rows& a, const usage& how, range rows, T alpha, const T* x, T beta, T* y) {
  const sparse::operands<T> o{how, rows.end(), alpha, x, 0, how.mirrored ? T{1} : beta, y, 0};
  sparse::multiply<sparse::runs::column, false>(a, o, rows, {0, 1});
}

template <class T, class I, bool lines_are_columns>
int compressed_mv(I first, I last, I base, const I* starts, const I* ends, const I* indices, const T* values, const T* x, T* y,
                  int operation, sparse_matrix_descriptor descriptor, T alpha, T beta) {
  const sparse::csr_rows<T, I> lines{values, indices, starts, ends, base, base};
  multiply(lines, sparse::usage_of(form_of(operation, descriptor, lines_are_columns)), {first, last - first}, alpha, x, beta,
           y);
  return NUQ_SPARSE_SUCCESS;
}

// Rows of which only some blocks count, but those with all elements.
template <class T, class I>
struct whole_blocks : sparse::bsr_rows<T, I> {
  band counted;

  whole_blocks with(const some_lines<I>& some) const { return {sparse::bsr_rows<T, I>::with(some), counted}; }
  template <class Body>
  [[gnu::always_inline]] index_t for_each(index_t i, const Body& body) const {
    const index_t block_row = i / this->lb;
    return sparse::bsr_rows<T, I>::for_each(i, [&](index_t column, T value) {
      if (counted.holds(block_row, column / this->lb)) body(column, value);
    });
  }
};

// A triangle of blocks, or the blocks on the diagonal. A unit diagonal is an identity in place of those.
template <class T, class I>
void multiply_blocks(const sparse::bsr_rows<T, I>& rows, form f, range lines, T alpha, const T* x, T beta, T* y) {
  const band counted =
      f.kind == 'd' ? (f.unit ? band{sparse::farthest, 0} : sparse::only_diagonal) : sparse::triangle(f.upper, !f.unit);
  f.kind = 'g';
  const usage how = sparse::usage_of(f);
  multiply(whole_blocks<T, I>{rows, counted}, how, lines, alpha, x, beta, y);
  if (f.unit)
    for (index_t i = lines.start; i < lines.end(); ++i) y[i] += times(alpha, x[i]);
}

template <class T, class I>
int bsr_mv_any(I first, I last, I base, const I* starts, const I* ends, const I* columns, const T* values, const T* x, T* y,
               int operation, sparse_matrix_descriptor descriptor, I block_layout, I block_size, T alpha, T beta) {
  const sparse::bsr_rows<T, I> rows{values, columns, starts, ends, block_size, block_layout == 0, base, base};
  const index_t order = block_size;
  const range lines{first * order, (last - first) * order};
  form f = form_of(operation, descriptor, false);
  if (descriptor.type == NUQ_SPARSE_BLOCK_TRIANGULAR) {
    multiply_blocks(rows, f, lines, alpha, x, beta, y);
  } else if (descriptor.type == NUQ_SPARSE_BLOCK_DIAGONAL) {
    // Transposed blocks add to any element of their own rows, which nobody else writes.
    if (operation != NUQ_SPARSE_AS_IS) {
      sparse::dense<T, false>{y + lines.start, 0}.scale(beta, lines.length, 0, 1);
      f.operation = operation == NUQ_SPARSE_CONJUGATED ? 'c' : 't';
    }
    multiply_blocks(rows, f, lines, alpha, x, beta, y);
  } else {
    multiply(rows, sparse::usage_of(f), lines, alpha, x, beta, y);
  }
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_VECTOR_PRODUCTS(p, T, w, I)                                           \
  NUQ_KERNEL(nuq_sparse_##p##_csr_mv_def_ker_##w, compressed_mv<T, I, false>),    \
      NUQ_KERNEL(nuq_sparse_##p##_csc_mv_def_ker_##w, compressed_mv<T, I, true>), \
      NUQ_KERNEL(nuq_sparse_##p##_bsr_mv_def_ker_##w, bsr_mv_any<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_VECTOR_PRODUCTS)};

}  // namespace
}  // namespace nuq
