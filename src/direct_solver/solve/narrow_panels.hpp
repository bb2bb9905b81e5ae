/*
 * Takes single panels through the steps of a solve, in place in one vector. The steps don't check
 * whether a panel suits them, so has(s) must be asked first. Forward steps go through the panels
 * in rising order and backward ones in falling order, with divide between them where neither sweep
 * handles the pivots. Wider panels go through exchanges, a small triangle and products with the
 * rows below.
 */
#pragma once

#include "blas/times.hpp"
#include "direct_solver/solve/panel_places.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// Solves one vector with panels that hold few numbers, like those of chains, circuits and flat grids: there a kernel takes
// longer to call than to work. Most of these panels have a single column, whose steps stand in the caller's loop.
template <class T, class I>
class narrow_panels : panel_places<T, I> {
 public:
  // Keeps a reference to the factor and a pointer to the vector, so both must outlive this object.
  // The rules are copied into flags.
  narrow_panels(const factor<T, I>& all, const solve_rules& rules, const columns_view<T>& x)
      : panel_places<T, I>{all},
        x_(x.values),
        is_one_vector_(x.count == 1 && all.shape.scalar()),
        has_pairs_(rules.bunch_kaufman()),
        is_positive_(rules.positive),
        is_hermitian_(rules.hermitian),
        is_lu_(rules.unsymmetric && !rules.transposed),
        is_transposed_lu_(rules.transposed) {}

  // Both limits count: 4 columns of height 256 make 1024 numbers and still pass, height 257
  // doesn't. A pivot of order 2 needs two columns, so panels of one column pass even where such
  // pivots occur.
  bool has(I s) const {
    const position first = first_of(s), width = width_of(s);
    return is_one_vector_ && width * height_at(first) <= most_numbers && (width == 1 || !has_pairs_);
  }

  // Rows from `first_outside` on, counted from 1, belong to another vector.
  [[gnu::always_inline]] void forward(I s, T* outside, I first_outside) const {
    // A single column has nothing to exchange and no triangle beyond its pivot, so the rest is one
    // quotient and one loop.
    if (width_of(s) > 1) return forward_several(s, outside, first_outside);
    const position first = first_of(s), below = height_at(first) - 1;
    const T* const values = values_at(first);
    const T own = has_ones(is_transposed_lu_) ? x_[first] : divisor(*values).quotient(x_[first]);
    x_[first] = own;
    const T* const factors = is_transposed_lu_ ? u_values_at(first) : values + 1;
    const I* const rows = rows_of(s) + 1;
    // `outside` is indexed by the same row numbers as x_, not from first_outside.
    for (position i = 0; i < below; ++i) (rows[i] < first_outside ? x_ : outside)[rows[i] - 1] -= times(factors[i], own);
  }
  void forward(I s) const { forward(s, x_, std::numeric_limits<I>::max()); }

  // Only for symmetric factors that aren't positive: there both sweeps take the diagonal as ones.
  // In the other cases a sweep has divided already, and this would do it twice. Pivots are height
  // + 1 apart, so with height 5 they stand at 0, 6 and 12.
  void divide(I s) const {
    const position first = first_of(s), height = height_at(first);
    const T* const values = values_at(first);
    for (position k = 0; k < width_of(s); ++k) x_[first + k] /= values[k * (height + 1)];
  }

  // Gathers from rows below, which must be final and in x_ itself, even if the forward sweep wrote
  // them to another vector.
  [[gnu::always_inline]] void backward(I s) const {
    if (width_of(s) > 1) return backward_several(s);
    const position first = first_of(s), below = height_at(first) - 1;
    const T* const values = values_at(first);
    const T* const factors = is_lu_ ? u_values_at(first) : values + 1;
    const I* const rows = rows_of(s) + 1;
    T own = x_[first];
    for (position i = 0; i < below; ++i) own -= times(mirrored(factors[i]), x_[rows[i] - 1]);
    x_[first] = has_ones(is_lu_) ? own : divisor(*values).quotient(own);
  }

 private:
  using panel_places<T, I>::all, panel_places<T, I>::first_of, panel_places<T, I>::width_of, panel_places<T, I>::height_at,
      panel_places<T, I>::values_at, panel_places<T, I>::u_values_at, panel_places<T, I>::rows_of;
  static constexpr position most_numbers = 1024;

  // U and the factor of a positive matrix store their real diagonal; other lower factors have
  // implied ones.
  bool has_ones(bool is_upper) const { return !is_positive_ && !is_upper; }
  T mirrored(T value) const { return is_hermitian_ ? conjugate(value) : value; }

  [[gnu::noinline]] void forward_several(I s, T* outside, I first_outside) const {
    const position first = first_of(s), width = width_of(s), height = height_at(first), below = height - width;
    const T* const values = values_at(first);
    T* const own = x_ + first;
    exchange(false, is_transposed_lu_ ? all.column_pivots : all.pivots, first, width);
    // Down and right swap for U's transpose: its next row is U's next column, height numbers on.
    solve_triangle<1>(width, values, is_transposed_lu_ ? height : 1, is_transposed_lu_ ? 1 : height,
                      has_ones(is_transposed_lu_), own);
    const T* const factors = is_transposed_lu_ ? u_values_at(first) : values + width;
    const position ld = is_transposed_lu_ ? below : height;
    const I* const rows = rows_of(s) + width;
    each_group(width, [&](auto columns, position k) {
      // The copy stays valid while the loop writes through x_ and `outside`, which the compiler
      // can't tell apart from `own`.
      T solved[columns];
      std::copy_n(own + k, columns(), solved);
      for (position i = 0; i < below; ++i) {
        T sum = times(factors[k * ld + i], solved[0]);
        for (int c = 1; c < columns; ++c) sum += times(factors[(k + c) * ld + i], solved[c]);
        (rows[i] < first_outside ? x_ : outside)[rows[i] - 1] -= sum;
      }
    });
  }

  // The order is the reverse of forward_several: rows below first, then the triangle, then the
  // exchanges undone.
  [[gnu::noinline]] void backward_several(I s) const {
    const position first = first_of(s), width = width_of(s), height = height_at(first), below = height - width;
    const T* const values = values_at(first);
    T* const own = x_ + first;
    const T* const factors = is_lu_ ? u_values_at(first) : values + width;
    const position ld = is_lu_ ? below : height;
    const I* const rows = rows_of(s) + width;
    each_group(width, [&](auto columns, position k) {
      T sums[columns] = {};
      for (position i = 0; i < below; ++i) {
        const T value = x_[rows[i] - 1];
        for (int c = 0; c < columns; ++c) sums[c] += times(mirrored(factors[(k + c) * ld + i]), value);
      }
      for (int c = 0; c < columns; ++c) own[k + c] -= sums[c];
    });
    // Starts at the last pivot and goes backwards through the panel; width 3 and height 5 put it
    // at 12.
    solve_triangle<-1>(width, values + (width - 1) * (height + 1), is_lu_ ? -1 : -height, is_lu_ ? -height : -1,
                       has_ones(is_lu_), own + width - 1);
    exchange(true, is_lu_ ? all.column_pivots : all.pivots, first, width);
  }

  // From its first row downwards, or from the last one upwards. What the next row waits for comes first, and stays in a
  // register.
  template <int step>
  void solve_triangle(position n, const T* a, position down, position right, bool has_ones, T* x) const {
    // Only the upward solve uses the lower factor's transpose, so only there does a hermitian
    // matrix need conjugates.
    const auto entry = [&](T value) { return step < 0 ? mirrored(value) : value; };
    T next = *x;
    for (position k = 0; k < n; ++k, a += right + down, x += step) {
      const T solved = has_ones ? next : divisor(*a).quotient(next);
      *x = solved;
      // The next row's value lives in `next` alone; its place in x is stale until the row is
      // solved. After the last row there is no x[step] to read.
      if (k + 1 < n) next = x[step] - times(entry(a[down]), solved);
      for (position i = 2; i < n - k; ++i) x[i * step] -= times(entry(a[i * down]), solved);
    }
  }

  // `entries` null: rows or columns that stayed in their places.
  void exchange(bool backwards, const I* entries, position first, position width) const {
    if (is_positive_ || entries == nullptr) return;
    T* const own = x_ + first;
    each_exchange(false, backwards, width, entries + first,
                  [&](std::int64_t i, std::int64_t other) { std::swap(own[i], own[other]); });
  }

  // visit(a number known to the compiler, first column) for columns that go over the rows below together.
  template <class Visit>
  static void each_group(position width, const Visit& visit) {
    // Fours leave at most three columns, so one pair and one single finish any width: 7 splits
    // into 4 at 0, 2 at 4 and 1 at 6.
    position k = 0;
    for (; k + 4 <= width; k += 4) visit(std::integral_constant<int, 4>(), k);
    if (k + 2 <= width) visit(std::integral_constant<int, 2>(), k), k += 2;
    if (k < width) visit(std::integral_constant<int, 1>(), k);
  }

  T* x_;
  bool is_one_vector_, has_pairs_, is_positive_, is_hermitian_, is_lu_, is_transposed_lu_;
};

}  // namespace nuq::solver
