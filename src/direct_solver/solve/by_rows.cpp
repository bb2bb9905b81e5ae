/*
 * Solves with triangular factors for one strip of vectors, where a row holds its numbers for all
 * of them. run hands the strip to solve_on_processor, built in clones for several processors,
 * which takes the panels forward and then backward. Both sweeps overwrite x in place: it holds
 * right-hand sides in the factor's order on entry and solutions on return. Nothing divides by a
 * pivot here, so call.inverse must have the reciprocal of each one at its place in the factor.
 */
#include "direct_solver/solve/by_rows.hpp"

#include "direct_solver/solve/panel_places.hpp"
#include "platform/kernels/blas/processor_clones.hpp"

namespace nuq::solver {
namespace {

template <class T, class I>
struct strip_sweeps {
  const solve_by_rows<T, I>& call;
  panel_places<T, I> panels;
  strip<T>* x;

  // Finishes the panel's own rows from the top, then takes their products from the rows below.
  // Those belong to later panels, so a panel must come after all that reach into it.
  NUQ_INLINE_IN_CLONES void forward(I s) const {
    const position first = panels.first_of(s), width = panels.width_of(s), height = panels.height_at(first),
                   below = height - width;
    // L has implied ones on its diagonal unless the matrix is positive. For LU the diagonal places
    // hold U's pivots, so a sweep with L must not multiply by their inverses.
    const bool is_upper = call.rules.transposed, has_ones = !call.rules.positive && !is_upper;
    const T* const triangle = panels.values_at(first);
    strip<T>* const own = x + first;
    exchange(false, is_upper ? call.all.column_pivots : call.all.pivots, first, width);
    for (position i = 0; i < width; ++i) {
      strip<T> row = own[i];
      // Row i of U's transpose is column i of U. With height 5, i = 2 and k = 1, U's number is at
      // 11 and L's at 7.
      for (position k = 0; k < i; ++k) subtract_product(row, triangle + (is_upper ? i * height + k : k * height + i), own[k]);
      if (!has_ones) multiply(row, call.inverse + first + i);
      own[i] = row;
    }
    const T* const factors = is_upper ? panels.u_values_at(first) : triangle + width;
    // U's numbers beyond the triangle stand in an array of their own. With height 5 and width 2
    // its columns are 3 apart, while L's stay 5 apart and start 2 numbers into the panel.
    const position ld = is_upper ? below : height;
    const I* const rows = panels.rows_of(s) + width;
    for (position i = 0; i < below; ++i) {
      strip<T> row = x[rows[i] - 1];
      for (position k = 0; k < width; ++k) subtract_product(row, factors + k * ld + i, own[k]);
      x[rows[i] - 1] = row;
    }
  }

  // Here the rows below are read and must be final, so the panels come from last to first. The
  // triangle is in exchanged order, which is why the exchanges are undone only after it.
  NUQ_INLINE_IN_CLONES void backward(I s) const {
    const position first = panels.first_of(s), width = panels.width_of(s), height = panels.height_at(first),
                   below = height - width;
    const bool is_upper = call.rules.unsymmetric && !call.rules.transposed, has_ones = !call.rules.positive && !is_upper;
    const real_of<T> sign = call.rules.hermitian ? -1 : 1;
    const T* const triangle = panels.values_at(first);
    const T* const factors = is_upper ? panels.u_values_at(first) : triangle + width;
    const position ld = is_upper ? below : height;
    const I* const rows = panels.rows_of(s) + width;
    strip<T>* const own = x + first;
    for (position i = width - 1; i >= 0; --i) {
      strip<T> row = own[i];
      for (position k = 0; k < below; ++k) subtract_product(row, factors + i * ld + k, x[rows[k] - 1], sign);
      for (position k = width - 1; k > i; --k)
        subtract_product(row, triangle + (is_upper ? k * height + i : i * height + k), own[k], sign);
      if (!has_ones) multiply(row, call.inverse + first + i);
      own[i] = row;
    }
    exchange(true, is_upper ? call.all.column_pivots : call.all.pivots, first, width);
  }

 private:
  // The old real part is kept because the imaginary part still needs it after part[0] is
  // overwritten: 1+2i times 3+4i gives 3-8 = -5 and 6+4 = 10.
  NUQ_INLINE_IN_CLONES static void multiply(strip<T>& x, const T* factor) {
    const auto* const parts = reinterpret_cast<const real_of<T>*>(factor);
    const auto real = x.part[0];
    x.part[0] = parts[0] * real;
    if constexpr (is_complex<T>) {
      x.part[0] -= parts[1] * x.part[1];
      x.part[1] = parts[0] * x.part[1] + parts[1] * real;
    }
  }
  // `entries` null: rows or columns that stayed in their places.
  NUQ_INLINE_IN_CLONES void exchange(bool backwards, const I* entries, position first, position width) const {
    if (call.rules.positive || entries == nullptr) return;
    each_exchange(false, backwards, width, entries + first, [own = x + first](std::int64_t i, std::int64_t other) {
      const strip<T> kept = own[i];
      own[i] = own[other];
      own[other] = kept;
    });
  }
};

template <class T, class I>
NUQ_INLINE_IN_CLONES void solve_panels(const solve_by_rows<T, I>& call, strip<T>* x) {
  const strip_sweeps<T, I> sweeps{call, {call.all}, x};
  for (I s = 1; s <= call.all.count; ++s) sweeps.forward(s);
  for (I s = call.all.count; s >= 1; --s) sweeps.backward(s);
}

// The attributes of clones follow a declaration without them.
#define NUQ_SOLVE_BY_ROWS(T, I)                                                                                  \
  void solve_on_processor(const solve_by_rows<T, I>& call, strip<T>* x);                                         \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void solve_on_processor(const solve_by_rows<T, I>& call, \
                                                                                strip<T>* x) {                   \
    solve_panels(call, x);                                                                                       \
  }
NUQ_EACH_FACTOR(NUQ_SOLVE_BY_ROWS)
#undef NUQ_SOLVE_BY_ROWS

}  // namespace

template <class T, class I>
void solve_by_rows<T, I>::run(strip<T>* x) const {
  solve_on_processor(*this, x);
}
// These are the instances that the header declares extern; a type missing here would fail to link.
#define NUQ_SOLVE_BY_ROWS(T, I) template struct solve_by_rows<T, I>;
NUQ_EACH_FACTOR(NUQ_SOLVE_BY_ROWS)

}  // namespace nuq::solver
