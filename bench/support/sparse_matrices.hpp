#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <vector>

// The matrices of the sparse benchmarks, as packed rows counted from 0.
namespace nuq::bench {

template <class I = std::int32_t>
struct sparse_rows {
  std::int64_t rows, columns;
  std::vector<I> starts, indices;
  std::vector<double> values;

  std::int64_t entries() const { return static_cast<std::int64_t>(indices.size()); }
};

// A cube of points, each with an entry for itself and its neighbours: 27 in a row. Diagonally dominant and symmetric.
template <class I = std::int32_t>
sparse_rows<I> grid(int side = 64) {
  const std::int64_t n = static_cast<std::int64_t>(side) * side * side;
  sparse_rows<I> a{n, n, {0}, {}, {}};
  for (int z = 0; z < side; ++z)
    for (int y = 0; y < side; ++y)
      for (int x = 0; x < side; ++x) {
        for (int k = std::max(z - 1, 0); k <= std::min(z + 1, side - 1); ++k)
          for (int j = std::max(y - 1, 0); j <= std::min(y + 1, side - 1); ++j)
            for (int i = std::max(x - 1, 0); i <= std::min(x + 1, side - 1); ++i) {
              a.indices.push_back(static_cast<I>((k * side + j) * side + i));
              a.values.push_back(i == x && j == y && k == z ? 27 : -1);
            }
        a.starts.push_back(static_cast<I>(a.indices.size()));
      }
  return a;
}

// A square of points, each with an entry for itself and its four neighbours.
template <class I = std::int32_t>
sparse_rows<I> square(int side) {
  const std::int64_t n = static_cast<std::int64_t>(side) * side;
  sparse_rows<I> a{n, n, {0}, {}, {}};
  for (std::int64_t i = 0; i < n; ++i) {
    for (const std::int64_t j : {i - side, i - 1, i, i + 1, i + side})
      if (j >= 0 && j < n && (j / side == i / side || j % side == i % side)) {
        a.indices.push_back(static_cast<I>(j));
        a.values.push_back(i == j ? 4 : -1);
      }
    a.starts.push_back(static_cast<I>(a.indices.size()));
  }
  return a;
}

// Rows of very different lengths, long ones first, with columns anywhere: 300,000 rows with 5.8 million entries.
template <class I = std::int32_t>
sparse_rows<I> skewed(std::int64_t n = 300000) {
  std::mt19937_64 engine(1);
  sparse_rows<I> a{n, n, {0}, {}, {}};
  std::vector<I> row;
  for (std::int64_t i = 0; i < n; ++i) {
    const std::int64_t length = std::min<std::int64_t>(n, 5 + n * 97 / 60 / (i + 30));
    row.clear();
    for (std::int64_t j = 0; j < length; ++j) row.push_back(static_cast<I>(engine() % n));
    std::sort(row.begin(), row.end());
    row.erase(std::unique(row.begin(), row.end()), row.end());
    a.indices.insert(a.indices.end(), row.begin(), row.end());
    a.starts.push_back(static_cast<I>(a.indices.size()));
  }
  a.values.resize(a.indices.size());
  for (double& value : a.values) value = static_cast<double>(engine() % 1000) / 1000;
  return a;
}

}  // namespace nuq::bench
