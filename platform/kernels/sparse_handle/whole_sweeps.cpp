// Symmetric Gauss-Seidel steps over a matrix as the caller gave it, of which perhaps one triangle is stored.

#include "platform/kernels/registry.hpp"
#include "platform/kernels/sparse/divisor.hpp"
#include "platform/kernels/sparse/in_registers/side_by_side.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "platform/kernels/sparse/rows.hpp"
#include "sparse_blas/solve_in_slices.hpp"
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
    some_are_long_ = a_.lines({0, rows}).may_be_long();
    counted_ = how.counted;
    mirrored_ = how.mirrored;
    mirrored_sign_ = how.conjugate_mirrored ? real_of<T>{-1} : real_of<T>{1};
  }

  // x := alpha * x, then one sweep forward and one back. False when memory is short.
  bool step(T alpha, const T* b, T* x) const {
    const bool takes_whole_rows = !mirrored_ && counted_.width == sparse::everything.width;
    const work_array<T> rest = make_work<T>(rows_), above = make_work<T>(takes_whole_rows ? 0 : rows_);
    if (!takes_whole_rows && (!rest || !above)) return false;
    for (index_t i = 0; i < rows_; ++i) x[i] = alpha == T{} ? T{} : alpha == T{1} ? x[i] : times(alpha, x[i]);
    if (takes_whole_rows)
      step_in_whole_rows(alpha == T{}, b, x, rest.get());
    else
      step_in_triangles(alpha, b, x, rest.get(), above.get());
    return true;
  }

  void multiply(const T* x, T* y) const {
    std::fill_n(y, rows_, T{});
    add_in_slices<T>({0, rows_}, frequent_rows(), 1, [=, this](range rows) { add_product(rows, x, y); }, place_in(y));
  }

 private:
  // The real and the imaginary parts of complex values have sums of their own, so that no product exchanges parts of x. As
  // vectors, or else the compiler does it all the same.
  struct sum_of_products {
    using pair = sparse::side_by_side<T, 1>;
    std::conditional_t<is_complex<T>, typename pair::numbers, T> sum{}, turned{};

    void add(const T& value, const T& x) {
      if constexpr (is_complex<T>)
        sum += pair::at(&x) * value.real(), turned += pair::at(&x) * value.imag();
      else
        sum += value * x;
    }
    T get() const {
      if constexpr (is_complex<T>)
        return {sum[0] - turned[1], sum[1] + turned[0]};
      else
        return sum;
    }
  };

  // The unknown is zero meanwhile. So the loop takes all entries alike, and has no branch where the diagonal stands: in a
  // matrix without order that is somewhere else in each row. Unknowns from `unmet` on are zero, too.
  template <bool finds_diagonal>
  T solve_whole_row(index_t i, T rest, T* x, T& diagonal, index_t unmet) const {
    if (!some_are_long_ || !a_.lines({i, 1}).may_be_long()) {
      const index_t end = a_.ends[i] - a_.origin;
      const I own = static_cast<I>(i + a_.base);
      const T* const unknowns = x - a_.base;
      x[i] = T{};
      sum_of_products products;
      index_t place = 0, count = 0;
#pragma clang loop unroll(disable)
      for (index_t p = a_.starts[i] - a_.origin; p < end; ++p) {
        const I column = a_.columns[p];
        products.add(a_.values[p], unknowns[column]);
        if (finds_diagonal) place = column == own ? p : place, count += column == own;
      }
      const T sum = products.get();
      if (finds_diagonal) diagonal = unit_ ? T{1} : count == 1 ? a_.values[place] : diagonal_sum(i);
      if (sum == sum) return sparse::divisor<T>(diagonal)(rest - sum);
    }
    // Long rows, and those in which a zero has met what is infinite or no number.
    diagonal = gather_in_slices(i, x, rest, [unmet](index_t j) { return j < unmet; });
    return sparse::divisor<T>(diagonal)(rest);
  }

  // Of a row that has several entries on the diagonal, or none.
  [[gnu::noinline]] T diagonal_sum(index_t i) const {
    T sum{};
    a_.for_each(i, [&](index_t j, T value) {
      if (j == i) [[unlikely]]
        sum += value;
    });
    return sum;
  }

  // The way back needn't look for the diagonal again, if there was memory to keep it.
  void step_in_whole_rows(bool from_zero, const T* b, T* x, T* kept) const {
    T found;
    for (index_t i = 0; i < rows_; ++i) x[i] = solve_whole_row<true>(i, b[i], x, kept ? kept[i] : found, from_zero ? i : rows_);
    for (index_t i = rows_ - 1; i >= 0; --i)
      x[i] = kept ? solve_whole_row<false>(i, b[i], x, kept[i], rows_) : solve_whole_row<true>(i, b[i], x, found, rows_);
  }

  void step_in_triangles(T alpha, const T* b, T* x, T* rest, T* above) const {
    std::copy_n(b, rows_, rest);
    std::fill_n(above, rows_, T{});
    const frequent_places often = frequent_rows();
    if (alpha != T{})
      add_in_slices<T>({0, rows_}, often, 1, [=, this](range rows) { add_above(rows, x, above); }, place_in(above));
    const auto rest_of = [=](index_t i, index_t) -> T& { return rest[i]; };
    solve_in_slices<T>(rows_, true, often, 1, [=, this](range steps) { forward(steps, x, rest, above); }, rest_of);
    solve_in_slices<T>(rows_, false, often, 1, [=, this](range steps) { backward(steps, x, rest); }, rest_of);
  }

  // To which many mirrored entries add.
  frequent_places frequent_rows() const {
    return {{0, mirrored_ ? rows_ : 0}, [&](index_t i, const auto& note) {
              if (!a_.lines({i, 1}).may_be_long()) for_each_mirrored(i, [&](index_t j, T) { note(j); });
            }};
  }
  static auto place_in(T* sums) {
    return [sums](index_t i, index_t) { return sums + i; };
  }

  void add_above(range rows, const T* x, T* above) const {
    for (index_t i = rows.start; i < rows.end(); ++i) {
      T minus_above{};
      gather(i, x, minus_above, [i](index_t j) { return j > i; });
      above[i] -= minus_above;
      for_each_mirrored(i, [&](index_t j, T value) {
        if (j < i) above[j] += times(value, x[i]);
      });
    }
  }
  void forward(range rows, T* x, T* rest, const T* above) const {
    for (index_t i = rows.start; i < rows.end(); ++i) {
      const sparse::divisor<T> by(gather(i, x, rest[i], [i](index_t j) { return j < i; }));
      x[i] = by(rest[i] - above[i]);
      for_each_mirrored(i, [&](index_t j, T value) {
        if (j > i) rest[j] -= times(value, x[i]);
      });
    }
  }
  void backward(range steps, T* x, T* rest) const {
    for (index_t i = rows_ - 1 - steps.start; i >= rows_ - steps.end(); --i) {
      const sparse::divisor<T> by(gather(i, x, rest[i], [i](index_t j) { return j > i; }));
      x[i] = by(rest[i]);
      for_each_mirrored(i, [&](index_t j, T value) {
        if (j < i) rest[j] -= times(value, x[i]);
      });
    }
  }
  void add_product(range rows, const T* x, T* y) const {
    for (index_t i = rows.start; i < rows.end(); ++i) {
      T minus_others{};
      const T diagonal = gather(i, x, minus_others, [i](index_t j) { return j != i; });
      y[i] += times(diagonal, x[i]) - minus_others;
      for_each_mirrored(i, [&](index_t j, T value) { y[j] += times(value, x[i]); });
    }
  }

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
    if (some_are_long_ && a_.lines({i, 1}).may_be_long()) return gather_in_slices(i, x, rest, counts);
    T diagonal{}, sum{};
    gather(a_, i, x, counts, diagonal, sum);
    rest -= sum;
    return unit_ ? T{1} : diagonal;
  }
  template <class Counts>
  [[gnu::noinline]] T gather_in_slices(index_t i, const T* x, T& rest, const Counts& counts) const {
    T diagonal{};
    cut_long_lines(a_.lines({i, 1}), [&](const some_lines<I>& some) {
      T sum{};
      gather(a_.with(some), i, x, counts, diagonal, sum);
      rest -= sum;
    });
    return unit_ ? T{1} : diagonal;
  }
  template <class Counts>
  [[gnu::always_inline]] void gather(const sparse::csr_rows<T, I>& a, index_t i, const T* x, const Counts& counts, T& diagonal,
                                     T& sum) const {
    a.for_each(i, [&](index_t j, T value) {
      if (!counted_.holds(i, j)) return;
      if (j == i)
        diagonal += value;
      else if (counts(j))
        sum += times(value, x[j]);
    });
  }

  index_t rows_;
  sparse::csr_rows<T, I> a_;
  sparse::band counted_;
  bool unit_, mirrored_, some_are_long_;
  real_of<T> mirrored_sign_;
};

template <class T, class I>
int symgs_mv(I rows, I base, const T* values, const I* starts, const I* ends, const I* columns, const T* b, T* x, T* y,
             sparse_matrix_descriptor of, T alpha) {
  const sweep<T, I> a(rows, base, values, starts, ends, columns, of);
  if (!a.step(alpha, b, x)) return NUQ_SPARSE_NO_MEMORY;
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
