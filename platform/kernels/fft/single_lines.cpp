#include "platform/kernels/fft/pairs.hpp"
#include "platform/kernels/fft/steps.hpp"
#include "platform/kernels/own_registers.hpp"

// One line in passes. Where its elements follow each other and their number is even, a vector has two or four of them, the
// columns of a matrix, which are transformed side by side. Then the columns become rows.
namespace nuq::fft {
namespace {

// Vectors that stand `step` numbers apart.
template <class R>
struct vectors {
  R* at;
  index_t step;
};

// A vector has one element of each column, or some `neighbours` of a single column: the last ones twice if need be, which a
// pass that has neighbours may do, because it never works in place.
template <int radix, int columns, int neighbours, class R>
NUQ_INLINE_IN_CLONES void pass(const pass_plan<R>& p, vectors<R> from, vectors<R> to,
                               typename pairs<R, columns * neighbours>::words turn) {
  using element = pairs<R, columns * neighbours>;
  using vector = typename element::vector;
  const auto transform_at = [&](index_t i, index_t first, const std::complex<R>* factors) __attribute__((always_inline)) {
    const index_t q = neighbours > 1 ? std::min(first, p.s - neighbours) : first;
    element a[radix];
#pragma clang loop unroll(full)
    for (int j = 0; j < radix; ++j) a[j] = {load_vector<vector>(from.at + (q + p.s * (i + p.m * j)) * from.step), turn};
    butterfly<radix>(a);
#pragma clang loop unroll(full)
    for (int k = 0; k < radix; ++k) {
      if (k > 0 && factors) a[k] = a[k] * factors[k - 1];
      store_vector(to.at + (q + p.s * (radix * i + k)) * to.step, a[k].parts);
    }
  };
  for (index_t q = 0; q < p.s; q += neighbours) transform_at(0, q, nullptr);
  for (index_t i = 1; i < p.m; ++i) {
    for (index_t q = 0; q < p.s; q += neighbours) transform_at(i, q, p.factors + i * (radix - 1));
  }
}

template <int columns, int neighbours, class R>
NUQ_INLINE_IN_CLONES void any_pass(const pass_plan<R>& p, vectors<R> from, vectors<R> to, bool backward) {
  const auto turn = turn_of<R, columns * neighbours>(backward);
  with_constant(p.radix, radices(),
                [&](auto radix) __attribute__((always_inline)) { pass<radix, columns, neighbours>(p, from, to, turn); });
}

// After the first pass, elements that meet the same factors stand side by side.
template <int register_bytes, int columns, class R>
NUQ_INLINE_IN_CLONES void widest_pass(const pass_plan<R>& p, vectors<R> from, vectors<R> to, bool backward) {
  constexpr int most = register_bytes / (2 * sizeof(R));
  const bool are_together = from.step == 2 && to.step == 2;
  if constexpr (columns == 1 && most >= 4) {
    if (are_together && p.s >= 4) return any_pass<1, 4>(p, from, to, backward);
  }
  if constexpr (columns == 1 && most >= 2) {
    if (are_together && p.s >= 2) return any_pass<1, 2>(p, from, to, backward);
  }
  any_pass<columns, 1>(p, from, to, backward);
}

// Frequency k1 of row k2 goes to k2 + rows·k1. As many rows at once as there are columns; the last ones twice if need be.
template <int columns, class R>
NUQ_INLINE_IN_CLONES void transform_rows(const single_plan<R>& plan, const R* x, R* to, R scale,
                                         typename pairs<R, columns>::words turn) {
  using element = pairs<R, columns>;
  using vector = typename element::vector;
  constexpr int width = 2 * columns;
  const index_t rows = plan.rows;
  for (index_t group = 0; group < rows; group += columns) {
    const index_t k2 = std::min(group, rows - columns);
    vector v[columns];
#pragma clang loop unroll(full)
    for (int i = 0; i < columns; ++i) {
      const element row{load_vector<vector>(x + (k2 + i) * width), turn};
      const R* const factors = plan.factors + 2 * (k2 + i) * width;
      v[i] = row.parts * load_vector<vector>(factors) + times_minus_i(row).parts * load_vector<vector>(factors + width);
    }
    turn_square<columns>(v);
    element y[columns];
#pragma clang loop unroll(full)
    for (int i = 0; i < columns; ++i) y[i] = {v[i] * scale, turn};
    butterfly<columns>(y);
#pragma clang loop unroll(full)
    for (int k1 = 0; k1 < columns; ++k1) store_vector(to + 2 * (k2 + rows * k1), y[k1].parts);
  }
}

template <int register_bytes, int columns, class R>
NUQ_INLINE_IN_CLONES void transform(const single_plan<R>& plan, vectors<R> from, vectors<R> to, bool backward, R scale, R* x) {
  vectors<R> source = from, buffer{x, 2 * columns}, other{x + 2 * columns * plan.rows, 2 * columns};
  for (int i = 0; i < plan.count; ++i) {
    const vectors<R> target = columns == 1 && i + 1 == plan.count ? to : buffer;
    widest_pass<register_bytes, columns>(plan.passes[i], source, target, backward);
    buffer = other;
    other = source = target;
  }
  if (plan.count == 0) store_vector(to.at, load_vector<typename pairs<R, 1>::vector>(from.at));
  if constexpr (columns > 1) {
    transform_rows<columns>(plan, source.at, to.at, scale, turn_of<R, columns>(backward));
  } else if (scale != 1) {
    for (index_t i = 0; i < plan.rows; ++i) {
      to.at[i * to.step] *= scale;
      to.at[i * to.step + 1] *= scale;
    }
  }
}

template <class R>
struct single_lines {
  template <int register_bytes>
  NUQ_INLINE_IN_CLONES static void run(const single_plan<R>& plan, vectors<R> from, vectors<R> to, bool backward, R scale,
                                       R* x) {
    switch (plan.columns) {
      case 4: return transform<register_bytes, 4>(plan, from, to, backward, scale, x);
      case 2: return transform<register_bytes, 2>(plan, from, to, backward, scale, x);
      default: return transform<register_bytes, 1>(plan, from, to, backward, scale, x);
    }
  }
};

}  // namespace

#define NUQ_SINGLE_LINES(R)                                                                                              \
  void transform_single_line(const single_plan<R>& plan, const R* from, index_t from_step, R* to, index_t to_step,       \
                             bool backward, R scale, R* work) {                                                          \
    own_registers<single_lines<R>>::run(plan, {const_cast<R*>(from), from_step * plan.columns}, {to, to_step}, backward, \
                                        scale, work);                                                                    \
  }
NUQ_SINGLE_LINES(float)
NUQ_SINGLE_LINES(double)

}  // namespace nuq::fft
