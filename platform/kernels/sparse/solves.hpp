#pragma once

#include <limits>

#include "lapack/common/magnitude.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "platform/kernels/sparse/rows.hpp"
#include "sparse_blas/solve_in_slices.hpp"

// Solves T * x = alpha * c in place, for the rows of any storage in any order of their entries.
namespace nuq::sparse {

// Real numbers are divided by the diagonal; for complex ones that would take longer than all the rest, but the reciprocals of
// the smallest are infinite.
template <class T>
class divisor {
 public:
  explicit divisor(T value)
      : divides_(!is_complex<T> || abs1(value) < std::numeric_limits<real_of<T>>::min()),
        value_(divides_ ? value : T{1} / value) {}
  T operator()(T dividend) const { return divides_ ? dividend / value_ : times(dividend, value_); }

 private:
  bool divides_;
  T value_;
};

template <class Rows, bool by_rows>
class solve {
  using T = typename Rows::value;
  using R = real_of<T>;

 public:
  // A diagonal matrix is a triangle of which only the diagonal counts.
  solve(const Rows& a, const form& f, T alpha, T* c, index_t ldc)
      : a_(a),
        others_(beside_diagonal(f)),
        unit_(f.unit),
        transposed_(usage_of(f).mirrored),
        rising_(f.upper == transposed_),
        sign_(usage_of(f).conjugate_direct ? R{-1} : R{1}),
        alpha_(alpha),
        c_{c, ldc} {}

  void run(index_t order, range columns) const {
    if (transposed_) return pass_by_columns(order, columns);
    if constexpr (requires { a_.lines(columns); })
      if (a_.lines({0, order}).has_long_line())
        return for_each_pass<by_rows>(columns, [&](range some) { pass_with_long_rows(order, some); });
    passes<false>(order, {0, order}, columns);
  }

 private:
  // With a unit diagonal, only the entries beside it count.
  static constexpr band beside_diagonal(form f) {
    f.unit = true;
    return usage_of(f).counted;
  }

  void pass_by_columns(index_t order, range columns) const {
    const frequent_places often({0, order}, [&](index_t r, const auto& note) {
      if constexpr (requires { a_.lines(columns); })
        if (a_.lines({r, 1}).may_be_long()) return;  // it says nothing about the others
      a_.for_each(r, [&](index_t column, T) {
        if (others_.holds(r, column)) note(column);
      });
    });
    for_each_pass<by_rows>(columns, [&](range some) {
      solve_in_slices<T>(
          order, rising_, often, some.length, [&](range steps) { passes<true>(order, steps, some); },
          [&](index_t r, index_t j) -> T& { return c_(r, some.start + j); });
    });
  }

  [[gnu::noinline]] void pass_with_long_rows(index_t order, range columns) const {
    for_each_block({0, order}, 256, false, [&](range steps) {
      const bool some_are_long = a_.lines({rising_ ? steps.start : order - steps.end(), steps.length}).may_be_long();
      index_t next = steps.start;
      for (index_t i = next; some_are_long && i < steps.end(); ++i) {
        const index_t r = rising_ ? i : order - 1 - i;
        if (!a_.lines({r, 1}).may_be_long()) continue;
        passes<false>(order, {next, i - next}, columns);
        for (index_t j = columns.start; j < columns.end(); ++j) long_row(r, j);
        next = i + 1;
      }
      passes<false>(order, {next, steps.end() - next}, columns);
    });
  }
  void long_row(index_t r, index_t j) const {
    T rest = alpha_ == T{1} ? c_(r, j) : times(alpha_, c_(r, j)), diagonal{};
    cut_long_lines(a_.lines({r, 1}), [&](const auto& some) {
      T sum{};
      a_.with(some).for_each(r, [&](index_t column, T value) {
        const T own = with_imaginary_sign(value, sign_);
        if (others_.holds(r, column))
          sum += times(own, c_(column, j));
        else if (column == r)
          diagonal += own;
      });
      rest -= sum;
    });
    c_(r, j) = unit_ ? rest : divisor<T>(diagonal)(rest);
  }

  template <bool transposed>
  void passes(index_t order, range steps, range columns) const {
    constexpr int most = by_rows ? 8 : 4;
    if constexpr (by_rows) {
      for (index_t i = steps.start; i < steps.end(); ++i) {
        const index_t r = rising_ ? i : order - 1 - i;
        index_t j = columns.start;
        for (; j + most <= columns.end(); j += most) row<transposed, most>(r, j);
        for (; j < columns.end(); ++j) row<transposed, 1>(r, j);
      }
    } else {
      index_t j = columns.start;
      for (; j + most <= columns.end(); j += most) pass<transposed, most>(order, steps, j);
      for (; j < columns.end(); ++j) pass<transposed, 1>(order, steps, j);
    }
  }

  // Short rows take little more time than it takes to begin them. So their numbers are counted up or down, and what the solve
  // knows is copied to where no store to c can change it: there it stays in registers.
  template <bool transposed, int width>
  void pass(index_t order, range steps, index_t j) const {
    const solve own = *this;
    const index_t next = rising_ ? 1 : -1;
    index_t r = rising_ ? steps.start : order - 1 - steps.start;
    for (index_t i = 0; i < steps.length; ++i, r += next) own.template row<transposed, width>(r, j);
  }

  // Transposed, a row of A is a column of the system: its unknown is found first and then taken out of the other equations.
  // What is called unlikely keeps the loops without a second way back, as in products.
  template <bool transposed, int width>
  [[gnu::always_inline]] void row(index_t r, index_t j) const {
    T rest[width], diagonal{};
    for (int w = 0; w < width; ++w) rest[w] = alpha_ == T{1} ? c_(r, j + w) : times(alpha_, c_(r, j + w));
    a_.for_each(r, [&](index_t column, T value) {
      const T own = with_imaginary_sign(value, sign_);
      if (!transposed && others_.holds(r, column))
        for (int w = 0; w < width; ++w) rest[w] -= times(own, c_(column, j + w));
      else if (column == r) [[unlikely]]
        diagonal += own;
    });
    if (!unit_) {
      const divisor<T> by(diagonal);
      for (int w = 0; w < width; ++w) rest[w] = by(rest[w]);
    }
    for (int w = 0; w < width; ++w) c_(r, j + w) = rest[w];
    if constexpr (transposed)
      a_.for_each(r, [&](index_t column, T value) {
        if (!others_.holds(r, column)) [[unlikely]]
          return;
        const T own = with_imaginary_sign(value, sign_);
        for (int w = 0; w < width; ++w) c_(column, j + w) -= times(own, rest[w]);
      });
  }

  Rows a_;
  band others_;
  bool unit_, transposed_, rising_;
  R sign_;
  T alpha_;
  dense<T, by_rows> c_;
};

}  // namespace nuq::sparse
