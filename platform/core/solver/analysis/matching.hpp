#pragma once

#include "blas/scalar.hpp"
#include "platform/core/solver/analysis/assignment.hpp"
#include "platform/core/solver/analysis/power_of_two.hpp"
#include "platform/core/solver/analysis/sound_diagonal.hpp"
#include "platform/core/solver/records.hpp"

// Makes the diagonal of a matrix large before anything else happens: looks for the way to pair rows with columns that has the
// largest product of entries, and for scale factors after which those entries have size 1 and no other is larger. The factors
// are powers of two: scaling rounds nothing, and "size 1" means 1/2 to 2.
//
// Rows and columns count from 1. Entries that are zero or not finite count as missing.
namespace nuq::solver {

// Very small or large matrices need more than one factor can hold: rows and columns share what all of them have in common.
template <class R, class I, class OfColumn, class OfRow>
void write_factors(I n, const OfColumn& of_column, const OfRow& of_row, R* scaling) {
  double least = std::numeric_limits<double>::infinity(), most = -least;
  for (I k = 0; k < n; ++k) {
    least = std::min({least, of_column(k), -of_row(k)});
    most = std::max({most, of_column(k), -of_row(k)});
  }
  const double shared = std::round((least + most) / 2);
  for (I k = 0; k < n; ++k) {
    scaling[k] = power_of_two<R>(of_column(k) - shared);
    scaling[n + k] = power_of_two<R>(of_row(k) + shared);
  }
}

// Where row i's entry on the diagonal stands, from 0. The row's end: it has none.
template <class I>
I place_on_diagonal(I i, const I* start, const I* columns) {
  return static_cast<I>(std::find(columns + start[i] - 1, columns + start[i + 1] - 1, i + 1) - columns);
}

// Whether each column has its largest entry on the diagonal, as matrices of equations in space mostly do. `largest` gets the
// sizes of what stands there, if nothing is missing.
template <class T, class I>
bool has_large_diagonal(I n, const I* start, const I* columns, const T* values, bool one_triangle, real_of<T>* largest) {
  for (I i = 0; i < n; ++i) {
    const I p = place_on_diagonal(i, start, columns);
    if (p == start[i + 1] - 1) return false;
    largest[i] = std::abs(values[p]);
    if (!(largest[i] > 0) || !std::isfinite(largest[i])) return false;
  }
  for (I i = 0; i < n; ++i)
    for (I p = start[i] - 1; p < start[i + 1] - 1; ++p) {
      const real_of<T> size = std::abs(values[p]);
      if (!(size <= largest[columns[p] - 1]) || (one_triangle && size > largest[i])) return false;
    }
  return true;
}

// On the diagonal. `values` null: all are there.
template <class T, class I>
bool has_gaps(I n, const I* start, const I* columns, const T* values) {
  for (I i = 0; i < n; ++i) {
    const I p = place_on_diagonal(i, start, columns);
    if (p == start[i + 1] - 1 || (values != nullptr && values[p] == T(0))) return true;
  }
  return false;
}

// Binary digits of a pivot that may get lost beside larger entries.
template <class R>
constexpr int spare_digits = std::numeric_limits<R>::digits / 5;

// Whether a symmetric or Hermitian matrix does without pairs, since its diagonal is firm: it has all pivots that are needed, in
// any order, small as they may be beside other entries. So it is in flow that is slightly compressible, and in regularised
// optimisation.
//
// A tie between pivots of opposite signs adds to both, which must not hide their own digits. Other ties take away, and what
// several take adds up: of each row's pivot a sixteenth has to be left. What is held by differences only has nothing left for
// its last pivot. The upper triangle is enough.
template <class T, class I>
bool needs_no_pairs(I n, const I* start, const I* columns, const T* values, bool is_hermitian) {
  using real = real_of<T>;
  struct pivot {
    T inverse;
    real left;  // as a part of it
  };
  const auto pivots = make_work<pivot>(n);
  if (!pivots) return false;
  I positive = 0;
  for (I i = 0; i < n; ++i) {
    const I p = place_on_diagonal(i, start, columns);
    if (p == start[i + 1] - 1 || !std::isnormal(std::abs(values[p]))) return false;
    pivots[i] = {T(1) / values[p], 1};
    positive += std::real(values[p]) > 0;
  }
  // States and their prices, as in optimal control, come two by two and have the same neighbours: there pairs save time.
  if (std::abs(positive - (n - positive)) < n / 10) return false;
  constexpr real most_added = 1 << 2 * spare_digits<real>;
  for (I i = 0; i < n; ++i)
    for (I p = start[i] - 1; p < start[i + 1] - 1; ++p) {
      const I j = columns[p] - 1;
      if (j <= i) continue;
      const T back = is_hermitian ? conjugate(values[p]) : values[p];
      const T taken = values[p] * pivots[i].inverse * (back * pivots[j].inverse);  // of either, by the other
      if (!(std::norm(taken) <= most_added * most_added)) return false;
      if (std::real(taken) <= 0) continue;
      for (const I k : {i, j}) {
        pivots[k].left -= std::abs(values[p] * pivots[k].inverse);
        if (pivots[k].left < real(1) / 16) return false;
      }
    }
  return true;
}

// Where no row moves: `scaling` has the diagonal's sizes from has_large_diagonal, and gets factors for both sides.
template <class R, class I>
void keep_rows(I n, I* place, R* scaling) {
  std::iota(place, place + n, I{1});
  std::transform(scaling, scaling + n, scaling, [](R size) { return power_of_two<R>(-std::log2(size) / 2); });
}

// For unsymmetric matrices, with all their entries. row_at[q - 1] is the row that comes to place q, scaling[j - 1] is column
// j's factor, scaling[n + r - 1] row r's, in the old numbers. The answer is the number of places whose entry isn't missing:
// below n the matrix is structurally singular, and what is left is paired anyhow. -1: no memory.
//
// Where entries are as large as their mirror images, be it in other units of rows, exchanged rows may be so alike that blocks
// of them are singular: in symmetric matrices whose diagonal isn't firm, in crystals, and where balances leave gaps in the
// diagonal, as in optimisation. Then the answer is `wants_pairs`, the second half of `scaling` has these units, and
// match_pairs_in_units does the rest.
//
// `scaling` null: rows only fill the diagonal, without factors or pairs, and there may be no values.
constexpr int wants_pairs = -2;
template <class T, class I>
I match_rows(I n, const I* start, const I* columns, const T* values, I* row_at, real_of<T>* scaling) {
  if (scaling != nullptr && has_large_diagonal(n, start, columns, values, false, scaling)) {
    std::iota(row_at, row_at + n, I{1});
    std::transform(scaling, scaling + n, scaling, [](real_of<T> size) { return -std::log2(size); });
    write_factors(n, [&](I k) -> double { return scaling[k]; }, [](I) { return 0.0; }, scaling);
    return n;
  }
  own_diagonal diagonal(n, start, columns, values);
  if (values != nullptr && !diagonal.read()) return -1;
  const auto find_units = [&] {
    if (scaling == nullptr || !diagonal.has_mirror_images()) return false;
    for (I k = 0; k < n; ++k) scaling[n + k] = power_of_two<real_of<T>>(std::log2(diagonal.unit(k)));
    return true;
  };
  if (scaling != nullptr) {
    const bool is_symmetric = diagonal.is_in_symmetric_matrix();
    if (is_symmetric && needs_no_pairs(n, start, columns, values, false)) {
      keep_rows(n, row_at, scaling);
      std::copy_n(scaling, n, scaling + n);
      return n;
    }
    if ((is_symmetric || has_gaps(n, start, columns, values)) && find_units()) return wants_pairs;
  }
  cost_matrix<I> costs;
  assignment<I> pairs(costs);
  if (!costs.read(n, start, columns, values, false) || !pairs.allocate()) return -1;
  const I paired = pairs.run();
  paired == n ? pairs.center_prices() : pairs.forget_prices();
  if (scaling != nullptr)
    write_factors(
        n, [&](I k) { return pairs.column_price(k) - costs.largest[k]; }, [&](I k) { return pairs.row_price(k); }, scaling);
  if (values != nullptr && paired == n && pairs.exchanges_many()) {
    if (diagonal.is_sound()) {
      costs.favour_diagonal(spare_digits<real_of<T>>);
      pairs.run();
    } else if (find_units()) {
      return wants_pairs;
    }
  }
  pairs.pair_the_rest();
  for (I k = 0; k < n; ++k) row_at[k] = pairs.row_of(k) + 1;
  return paired;
}

// For matrices whose entries are as large as their mirror images; of symmetric and Hermitian ones one triangle is given. No row
// moves, but row v wants to be eliminated together with row partner[v - 1], which is v itself for many, or for all where the
// diagonal is large or firm; scaling has n factors for both sides. The answer is as above.
template <class T, class I>
I match_pairs(I n, const I* start, const I* columns, const T* values, matrix_kind kind, I* partner, real_of<T>* scaling) {
  const bool one_triangle = !is_unsymmetric(kind);
  if (has_large_diagonal(n, start, columns, values, true, scaling) ||
      (one_triangle && needs_no_pairs(n, start, columns, values, conj_sign(kind) < 0))) {
    keep_rows(n, partner, scaling);
    return n;
  }
  cost_matrix<I> costs;
  assignment<I> pairs(costs);
  const auto ring = make_work<I>(n);
  if (!ring || !costs.read(n, start, columns, values, one_triangle) || !pairs.allocate()) return -1;
  const I paired = pairs.run();
  paired == n ? pairs.center_prices() : pairs.forget_prices();
  const auto exponent = [&](I v) {  // what row and column want, on average
    return (pairs.row_price(v) + pairs.column_price(v) - costs.largest[v]) / 2;
  };
  const auto diagonal = [&](I v) {  // the scaled entry's logarithm
    for (I p = costs.start[v]; p < costs.start[v + 1]; ++p)
      if (costs.column[p] == v) return costs.largest[v] - costs.cost[p] + 2 * exponent(v);
    return -std::numeric_limits<double>::infinity();
  };
  for (I v = 0; v < n; ++v) {
    scaling[v] = power_of_two<real_of<T>>(exponent(v));
    partner[v] = 0;
  }
  // Row, its column, that column's row, and so on: neighbours in such a ring have a large entry in common. A ring of odd length
  // leaves out the row with the largest diagonal entry. Without a whole matching some rings are open.
  for (I first = 0; first < n; ++first) {
    I length = 0, v = first;
    for (; v >= 0 && partner[v] == 0; v = pairs.column_of(v)) partner[v] = v + 1, ring[length++] = v;
    if (length % 2 != 0 && v == first) {
      const auto alone = std::max_element(ring.get(), ring.get() + length, [&](I a, I b) { return diagonal(a) < diagonal(b); });
      std::rotate(ring.get(), alone + 1, ring.get() + length);
    }
    for (I k = 0; k + 1 < length; k += 2) partner[ring[k]] = ring[k + 1] + 1, partner[ring[k + 1]] = ring[k] + 1;
  }
  return paired;
}

// For unsymmetric matrices that match_rows wants in pairs. The units that it has left become factors of rows.
template <class T, class I>
I match_pairs_in_units(I n, const I* start, const I* columns, const T* values, matrix_kind kind, I* partner,
                       real_of<T>* scaling) {
  real_of<T>* const of_row = scaling + n;
  const work_array<T> in_units = make_work<T>(start[n] - 1);
  if (!in_units) return -1;
  for (I i = 0; i < n; ++i)
    for (I p = start[i] - 1; p < start[i + 1] - 1; ++p) in_units[p] = values[p] * of_row[i];
  const I paired = match_pairs(n, start, columns, in_units.get(), kind, partner, scaling);
  for (I i = 0; i < n; ++i) of_row[i] *= scaling[i];
  return paired;
}

}  // namespace nuq::solver
