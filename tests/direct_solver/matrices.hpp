#pragma once

#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdint>
#include <limits>
#include <random>
#include <vector>

#include "blas/scalar.hpp"

// Sparse systems for the direct solver: a pattern says where the entries are, a matrix kind what they are like.
//
//   for (const pattern_case& c : patterns())
//     if (c.suits(4)) { const auto a = make_matrix<cdouble, std::int64_t>(c.make(), 4); … EXPECT_LT(backward_error(a, x, b),
//     10); }
//
// Benchmarks may include this file: it doesn't need the test library.
namespace nuq::test {

// Kinds as the solver's callers number them.
constexpr bool is_definite(int kind) { return kind == 2 || kind == 4; }
constexpr bool is_hermitian(int kind) { return kind == 4 || kind == -4; }
constexpr bool stores_upper_triangle(int kind) { return kind != 1 && kind != 3 && kind != 11 && kind != 13; }
constexpr bool has_complex_values(int kind) { return kind == 3 || kind == 4 || kind == -4 || kind == 6 || kind == 13; }

// The columns of each row, increasing. Rows and columns count from 0.
using pattern = std::vector<std::vector<std::int64_t>>;

inline pattern sorted(pattern rows) {
  for (auto& row : rows) {
    std::sort(row.begin(), row.end());
    row.erase(std::unique(row.begin(), row.end()), row.end());
  }
  return rows;
}

inline void join(pattern& rows, std::int64_t i, std::int64_t j) {
  rows[i].push_back(j);
  rows[j].push_back(i);
}

inline pattern diagonal_pattern(std::int64_t n) {
  pattern rows(n);
  for (std::int64_t i = 0; i < n; ++i) rows[i] = {i};
  return rows;
}

// Each point of a box is joined to its neighbours along the axes.
inline pattern grid_pattern(std::int64_t nx, std::int64_t ny, std::int64_t nz = 1) {
  pattern rows = diagonal_pattern(nx * ny * nz);
  for (std::int64_t z = 0, i = 0; z < nz; ++z)
    for (std::int64_t y = 0; y < ny; ++y)
      for (std::int64_t x = 0; x < nx; ++x, ++i) {
        if (x + 1 < nx) join(rows, i, i + 1);
        if (y + 1 < ny) join(rows, i, i + nx);
        if (z + 1 < nz) join(rows, i, i + nx * ny);
      }
  return sorted(rows);
}

// The first row and column are full: eliminated first, they would fill the whole matrix.
inline pattern arrow_pattern(std::int64_t n) {
  pattern rows = diagonal_pattern(n);
  for (std::int64_t i = 1; i < n; ++i) join(rows, 0, i);
  return sorted(rows);
}

inline pattern dense_pattern(std::int64_t n) {
  pattern rows(n);
  for (auto& row : rows)
    for (std::int64_t j = 0; j < n; ++j) row.push_back(j);
  return rows;
}

// A grid under constraints, whose rows have no diagonal entry at all. Each constraint has a point of its own, so that they
// don't depend on each other.
inline pattern saddle_point_pattern(std::int64_t nx, std::int64_t ny, std::int64_t constraints) {
  pattern rows = grid_pattern(nx, ny);
  const std::int64_t points = nx * ny;
  rows.resize(points + constraints);
  for (std::int64_t c = 0; c < constraints; ++c) {
    join(rows, points + c, c * (points / constraints));
    join(rows, points + c, (7 * c + 3) % points);
  }
  return sorted(rows);
}

// A grid whose rows stand in another order: few diagonal entries are left, and the pattern isn't symmetric.
inline pattern shuffled_rows_pattern(std::int64_t nx, std::int64_t ny) {
  pattern rows = grid_pattern(nx, ny);
  std::rotate(rows.begin(), rows.begin() + rows.size() / 3, rows.end());
  return rows;
}

inline pattern two_graphs_pattern(std::int64_t nx, std::int64_t ny) {
  pattern rows = grid_pattern(nx, ny);
  const std::int64_t n = rows.size();
  for (std::int64_t i = 0; i < n; ++i) {
    rows.push_back(rows[i]);
    for (std::int64_t& j : rows.back()) j += n;
  }
  return rows;
}

// A grid of triangles: each square has one of its diagonals, at random.
inline pattern triangles_pattern(std::int64_t nx, std::int64_t ny, bool has_diagonal) {
  std::mt19937 engine(1);
  pattern rows = has_diagonal ? diagonal_pattern(nx * ny) : pattern(nx * ny);
  for (std::int64_t y = 0, i = 0; y < ny; ++y)
    for (std::int64_t x = 0; x < nx; ++x, ++i) {
      if (x + 1 < nx) join(rows, i, i + 1);
      if (y + 1 < ny) join(rows, i, i + nx);
      if (x + 1 < nx && y + 1 < ny) engine() % 2 ? join(rows, i, i + nx + 1) : join(rows, i + 1, i + nx);
    }
  return sorted(rows);
}

// Each vertex of the graph has so many neighbours on average.
inline pattern random_graph_pattern(std::int64_t n, std::int64_t neighbours, bool has_diagonal) {
  std::mt19937 engine(1);
  pattern rows = has_diagonal ? diagonal_pattern(n) : pattern(n);
  for (std::int64_t k = 0; k < n * neighbours / 2; ++k) {
    const std::int64_t i = engine() % n, j = engine() % n;
    if (i != j) join(rows, i, j);
  }
  return sorted(rows);
}

// Vertex v of the pattern becomes width(v) rows and columns that belong together.
template <class Width>
pattern in_blocks(const pattern& blocks, const Width& width) {
  std::vector<std::int64_t> first{0};
  for (std::size_t v = 0; v < blocks.size(); ++v) first.push_back(first.back() + width(v));
  pattern rows;
  for (std::size_t v = 0; v < blocks.size(); ++v) {
    std::vector<std::int64_t> row;
    for (std::int64_t w : blocks[v])
      for (std::int64_t j = first[w]; j < first[w + 1]; ++j) row.push_back(j);
    rows.insert(rows.end(), width(v), row);
  }
  return rows;
}

struct pattern_case {
  const char* name;
  pattern (*make)();
  bool has_diagonal = true;
  bool is_symmetric = true;

  bool suits(int kind) const {
    if (!is_symmetric) return kind == 11 || kind == 13;
    return has_diagonal || !is_definite(kind);
  }
};

inline const std::vector<pattern_case>& patterns() {
  static const std::vector<pattern_case> all = {
      {"grid", [] { return grid_pattern(17, 13); }},
      {"grid in space, larger than a leaf", [] { return grid_pattern(9, 10, 11); }},
      {"arrow", [] { return arrow_pattern(150); }},
      {"diagonal", [] { return diagonal_pattern(40); }},
      {"one dense block", [] { return dense_pattern(70); }},
      {"saddle point without stored diagonal zeros", [] { return saddle_point_pattern(15, 12, 40); }, false},
      {"unsymmetric with zeros on the diagonal", [] { return shuffled_rows_pattern(15, 14); }, false, false},
      {"two separate graphs", [] { return two_graphs_pattern(14, 10); }},
      {"order 1", [] { return diagonal_pattern(1); }},
  };
  return all;
}

// By rows, counted from 0. Symmetric and Hermitian kinds have their upper triangle only.
template <class T, class I>
struct sparse_matrix {
  int kind;
  I n;
  std::vector<I> row_start, columns;
  std::vector<T> values;

  // As callers hand it over who count from 1.
  sparse_matrix one_based() const {
    sparse_matrix a = *this;
    for (I& start : a.row_start) ++start;
    for (I& column : a.columns) ++column;
    return a;
  }
};

// Definite kinds have a dominant diagonal. The others have none, so that pivoting matters.
template <class T, class I>
sparse_matrix<T, I> make_matrix(const pattern& rows, int kind, unsigned seed = 1) {
  using real = real_of<T>;
  std::mt19937 engine(seed);
  const auto number = [&] {  // of size 1/2 to 1, so that no entry is small by accident
    const double size = 0.5 + engine() / 8589934592.0;
    return static_cast<real>(engine() % 2 ? size : -size);
  };
  const std::int64_t n = rows.size();
  sparse_matrix<T, I> a{kind, static_cast<I>(n), {0}, {}, {}};
  std::vector<real> row_sum(n);
  for (std::int64_t i = 0; i < n; ++i) {
    for (std::int64_t j : rows[i]) {
      if (j < i && stores_upper_triangle(kind)) continue;
      T value = number();
      if constexpr (is_complex<T>) value = {value.real(), i == j && is_hermitian(kind) ? 0 : number()};
      row_sum[i] += std::abs(value);
      if (i != j) row_sum[j] += std::abs(value);
      a.columns.push_back(static_cast<I>(j));
      a.values.push_back(value);
    }
    a.row_start.push_back(static_cast<I>(a.columns.size()));
  }
  if (!is_definite(kind)) return a;
  for (std::int64_t i = 0; i < n; ++i)
    for (I p = a.row_start[i]; p < a.row_start[i + 1]; ++p)
      if (a.columns[p] == i) a.values[p] = row_sum[i];
  return a;
}

// Calls visit(i, j, value) for each entry of the whole matrix, also those that the stored triangle stands for.
template <class T, class I, class Visit>
void for_each_entry(const sparse_matrix<T, I>& a, const Visit& visit) {
  for (I i = 0; i < a.n; ++i)
    for (I p = a.row_start[i]; p < a.row_start[i + 1]; ++p) {
      const I j = a.columns[p];
      visit(i, j, a.values[p]);
      if (i != j && stores_upper_triangle(a.kind)) visit(j, i, is_hermitian(a.kind) ? conjugate(a.values[p]) : a.values[p]);
    }
}

// With all entries stored, whatever the kind was.
template <class T, class I>
sparse_matrix<T, I> transposed(const sparse_matrix<T, I>& a, bool conjugated) {
  std::vector<std::vector<std::pair<I, T>>> rows(a.n);
  for_each_entry(a, [&](I i, I j, T value) { rows[j].emplace_back(i, conjugated ? conjugate(value) : value); });
  sparse_matrix<T, I> result{13, a.n, {0}, {}, {}};
  for (const auto& row : rows) {
    for (const auto& [j, value] : row) result.columns.push_back(j), result.values.push_back(value);
    result.row_start.push_back(static_cast<I>(result.columns.size()));
  }
  return result;
}

// So that the factor needs no other order of rows.
template <class T, class I>
sparse_matrix<T, I> with_strong_diagonal(sparse_matrix<T, I> a) {
  for (I i = 0; i < a.n; ++i)
    for (I p = a.row_start[i]; p < a.row_start[i + 1]; ++p)
      if (a.columns[p] == i) a.values[p] *= 20;
  return a;
}

// Column-major, for dense LAPACK.
template <class T, class I>
std::vector<T> dense(const sparse_matrix<T, I>& a) {
  std::vector<T> full(static_cast<std::int64_t>(a.n) * a.n);
  for_each_entry(a, [&](std::int64_t i, std::int64_t j, T value) { full[i + j * a.n] += value; });
  return full;
}

// b - A x, in long double: its own rounding errors don't count.
template <class T, class I>
std::vector<T> residual(const sparse_matrix<T, I>& a, const std::vector<T>& x, const std::vector<T>& b) {
  using wide = std::conditional_t<is_complex<T>, std::complex<long double>, long double>;
  std::vector<wide> r(b.begin(), b.end());
  for_each_entry(a, [&](I i, I j, T value) { r[i] -= wide(value) * wide(x[j]); });
  std::vector<T> rounded(r.size());
  std::transform(r.begin(), r.end(), rounded.begin(), [](const wide& value) { return static_cast<T>(value); });
  return rounded;
}

// The largest element of b - A x against the sizes of A, x and b, in units of rounding error. Not a number when x isn't one.
template <class T, class I>
double backward_error(const sparse_matrix<T, I>& a, const std::vector<T>& x, const std::vector<T>& b) {
  const auto largest = [](const std::vector<T>& v) {
    double size = 0;
    for (const T& value : v) {
      if (!(std::abs(value) <= std::numeric_limits<real_of<T>>::max())) return std::numeric_limits<double>::quiet_NaN();
      size = std::max<double>(size, std::abs(value));
    }
    return size;
  };
  std::vector<double> row_sum(a.n);
  for_each_entry(a, [&](I i, I, T value) { row_sum[i] += std::abs(value); });
  const double norm = *std::max_element(row_sum.begin(), row_sum.end());
  const double scale = norm * largest(x) + largest(b);
  return largest(residual(a, x, b)) / scale / std::numeric_limits<real_of<T>>::epsilon();
}

}  // namespace nuq::test
