// Symmetric Gauss-Seidel steps over a matrix as the caller gave it, of which perhaps one triangle is stored.

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "platform/kernels/sparse/solves.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/products/form_of.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// A stored entry (r, c) stands for itself, and for (c, r) where only one triangle is stored. The first kind is gathered when
// its row's turn comes; the second is taken out of the other row as soon as its unknown is known.
template <class T, class I>
class sweep {
 public:
  sweep(index_t rows, I base, const T* values, const I* starts, const I* ends, const I* columns,
        const sparse_matrix_descriptor& of)
      : rows_(rows), a_{values, columns, starts, ends, base, base} {
    const bool whole = of.type == NUQ_SPARSE_GENERAL || of.fill == NUQ_SPARSE_FULL;
    unit_ = of.type != NUQ_SPARSE_GENERAL && of.diagonal == NUQ_SPARSE_UNIT;
    const sparse::usage how = sparse::usage_of(whole ? form{} : form_of(NUQ_SPARSE_AS_IS, of, false));
    counted_ = how.counted;
    mirrored_ = how.mirrored;
    mirrored_sign_ = how.conjugate_mirrored ? real_of<T>{-1} : real_of<T>{1};
  }

  // x := alpha * x, then one sweep forward and one back. `rest` and `above` have room for a vector each.
  void step(T alpha, const T* b, T* x, T* rest, T* above) const {
    for (index_t i = 0; i < rows_; ++i) x[i] = alpha == T{} ? T{} : alpha == T{1} ? x[i] : times(alpha, x[i]);
    std::copy_n(b, rows_, rest);
    std::fill_n(above, rows_, T{});
    if (alpha != T{})
      for (index_t i = 0; i < rows_; ++i) {
        for_each(i, [&](index_t j, T value) {
          if (j > i) above[i] += times(value, x[j]);
        });
        for_each_mirrored(i, [&](index_t j, T value) {
          if (j < i) above[j] += times(value, x[i]);
        });
      }
    for (index_t i = 0; i < rows_; ++i) {
      const sparse::divisor<T> by(gather(i, x, rest[i], [i](index_t j) { return j < i; }));
      x[i] = by(rest[i] - above[i]);
      for_each_mirrored(i, [&](index_t j, T value) {
        if (j > i) rest[j] -= times(value, x[i]);
      });
    }
    for (index_t i = rows_ - 1; i >= 0; --i) {
      const sparse::divisor<T> by(gather(i, x, rest[i], [i](index_t j) { return j > i; }));
      x[i] = by(rest[i]);
      for_each_mirrored(i, [&](index_t j, T value) {
        if (j < i) rest[j] -= times(value, x[i]);
      });
    }
  }

  void multiply(const T* x, T* y) const {
    std::fill_n(y, rows_, T{});
    for (index_t i = 0; i < rows_; ++i) {
      T minus_others{};
      const T diagonal = gather(i, x, minus_others, [i](index_t j) { return j != i; });
      y[i] += times(diagonal, x[i]) - minus_others;
      for_each_mirrored(i, [&](index_t j, T value) { y[j] += times(value, x[i]); });
    }
  }

 private:
  template <class Body>
  void for_each(index_t i, const Body& body) const {
    a_.for_each(i, [&](index_t j, T value) {
      if (counted_.holds(i, j)) body(j, value);
    });
  }
  template <class Body>
  void for_each_mirrored(index_t i, const Body& body) const {
    if (mirrored_)
      for_each(i, [&](index_t j, T value) {
        if (j != i) body(j, sparse::with_imaginary_sign(value, mirrored_sign_));
      });
  }
  // Takes the entries that `counts` names out of `rest`; the answer is the diagonal.
  template <class Counts>
  T gather(index_t i, const T* x, T& rest, const Counts& counts) const {
    T diagonal{}, sum{};
    for_each(i, [&](index_t j, T value) {
      if (j == i)
        diagonal += value;
      else if (counts(j))
        sum += times(value, x[j]);
    });
    rest -= sum;
    return unit_ ? T{1} : diagonal;
  }

  index_t rows_;
  sparse::csr_rows<T, I> a_;
  sparse::band counted_;
  bool unit_, mirrored_;
  real_of<T> mirrored_sign_;
};

template <class T, class I>
int symgs_mv(I rows, I base, const T* values, const I* starts, const I* ends, const I* columns, const T* b, T* x, T* y,
             sparse_matrix_descriptor of, T alpha) {
  const work_array<T> rest = make_work<T>(rows), above = make_work<T>(rows);
  if (!rest || !above) return NUQ_SPARSE_NO_MEMORY;
  const sweep<T, I> a(rows, base, values, starts, ends, columns, of);
  a.step(alpha, b, x, rest.get(), above.get());
  if (y) a.multiply(x, y);
  return NUQ_SPARSE_SUCCESS;
}
template <class T, class I>
int symgs(I rows, I base, const T* values, const I* starts, const I* ends, const I* columns, const T* b, T* x,
          sparse_matrix_descriptor of, T alpha) {
  return symgs_mv<T, I>(rows, base, values, starts, ends, columns, b, x, nullptr, of, alpha);
}

#define NUQ_WHOLE_SWEEPS(p, T, w, I)                                \
  NUQ_KERNEL(nuq_sparse_##p##_csr__g_n_symgs_def_##w, symgs<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_csr__g_n_symgs_mv_def_##w, symgs_mv<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_WHOLE_SWEEPS)};

}  // namespace
}  // namespace nuq
