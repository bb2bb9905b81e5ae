#pragma once

#include <limits>
#include <random>

#include "sparse_blas/form.hpp"
#include "support/matrix.hpp"

// Dense matrices of small whole numbers stand for all sparse storages: a zero is an entry that isn't stored. The builders below
// make each storage from the same matrix, with everything that a kernel must bear, and `meant` makes the dense matrix that a
// form of the routine takes the stored entries for. With so small numbers all results are exact.
namespace nuq::test {

// About every second position has an entry; diagonal entries are powers of two, by which division is exact.
template <class T>
matrix<T> some_entries(index_t rows, index_t columns, unsigned seed) {
  const T powers[] = {T(2), T(-1), is_complex<T> ? make_value<T>(0, 2) : T(4)};
  std::mt19937 engine(seed);
  matrix<T> stored(rows, columns, whole_numbers<T>(rows * columns, seed));
  for (index_t j = 0; j < columns; ++j)
    for (index_t i = 0; i < rows; ++i)
      if (i == j)
        stored(i, j) = powers[engine() % 3];
      else if (engine() % 2)
        stored(i, j) = T{};
  return stored;
}

template <class T>
matrix<T> meant(const form& f, matrix<T> stored) {
  const index_t m = *stored.rows(), k = *stored.columns();
  matrix<T> a(m, k);
  for (index_t r = 0; r < m; ++r)
    for (index_t c = 0; c < k; ++c) {
      const T value = stored(r, c);
      const bool in_triangle = f.upper ? c >= r : c <= r;
      if (f.kind == 'g')
        a(r, c) = value;
      else if (r == c)
        a(r, c) = f.kind == 'a' ? T{} : f.unit ? T{1} : value;
      else if (f.kind != 'd' && in_triangle) {
        a(r, c) = value;
        if (f.kind == 's') a(c, r) = value;
        if (f.kind == 'h') a(c, r) = conjugate(value);
        if (f.kind == 'a') a(c, r) = -value;
      }
    }
  // Callers of the antisymmetric kernels change alpha's sign themselves: c only conjugates there.
  const bool transposed = f.operation == 't' || (f.operation == 'c' && f.kind != 'a');
  const bool conjugated = f.operation == 's' || f.operation == 'c';
  matrix<T> result(transposed ? k : m, transposed ? m : k);
  for (index_t r = 0; r < m; ++r)
    for (index_t c = 0; c < k; ++c) {
      const T value = conjugated ? conjugate(a(r, c)) : a(r, c);
      (transposed ? result(c, r) : result(r, c)) = value;
    }
  return result;
}

// A dense operand by rows (c) or by columns (f), with guards between its rows or columns and around it. Two are equal when the
// guards are too; what isn't a number equals itself.
template <class T>
class operand {
 public:
  operand(index_t rows, index_t columns, char layout, const std::vector<T>& values)
      : rows_(rows),
        columns_(columns),
        by_rows_(layout == 'c'),
        ld_((by_rows_ ? columns : rows) + 2),
        storage_(2 * margin + ld_ * (by_rows_ ? rows : columns), T(77)) {
    for (index_t j = 0; j < columns; ++j)
      for (index_t i = 0; i < rows; ++i) (*this)(i, j) = values[i + j * rows];
  }
  operand(index_t rows, index_t columns, char layout, unsigned seed)
      : operand(rows, columns, layout, whole_numbers<T>(rows * columns, seed)) {}

  index_t rows() const { return rows_; }
  index_t columns() const { return columns_; }
  index_t ld() const { return ld_; }
  T* data() { return storage_.data() + margin; }
  const T* data() const { return storage_.data() + margin; }
  T& operator()(index_t i, index_t j) { return data()[by_rows_ ? i * ld_ + j : i + j * ld_]; }
  const T& operator()(index_t i, index_t j) const { return data()[by_rows_ ? i * ld_ + j : i + j * ld_]; }

  friend bool operator==(const operand& a, const operand& b) {
    return std::equal(a.storage_.begin(), a.storage_.end(), b.storage_.begin(), b.storage_.end(),
                      [](const T& u, const T& v) { return u == v || (u != u && v != v); });
  }
  friend std::ostream& operator<<(std::ostream& out, const operand& a) {
    for (index_t i = 0; i < a.rows_ && i < 8; ++i, out << '\n')
      for (index_t j = 0; j < a.columns_ && j < 8; ++j) out << a(i, j) << ' ';
    return out;
  }

 private:
  static constexpr index_t margin = 3;
  index_t rows_, columns_;
  bool by_rows_;
  index_t ld_;
  std::vector<T> storage_;
};

// c := alpha * a * b + beta * c; beta 0 doesn't read c.
template <class T>
void add_product(T alpha, const matrix<T>& a, const operand<T>& b, T beta, operand<T>& c) {
  for (index_t i = 0; i < *a.rows(); ++i)
    for (index_t j = 0; j < b.columns(); ++j) {
      T sum{};
      for (index_t l = 0; l < *a.columns(); ++l) sum += a(i, l) * b(l, j);
      c(i, j) = beta == T{} ? alpha * sum : alpha * sum + beta * c(i, j);
    }
}

template <class T>
struct entry {
  index_t row, column;
  T value;
};

// All entries in random order; every fourth is there twice, as two summands.
template <class T>
std::vector<entry<T>> shuffled_entries(const matrix<T>& stored, unsigned seed) {
  std::mt19937 engine(seed);
  std::vector<entry<T>> list;
  for (index_t i = 0; i < *stored.rows(); ++i)
    for (index_t j = 0; j < *stored.columns(); ++j) {
      if (stored(i, j) == T{}) continue;
      const T part = engine() % 4 ? T{} : T{1};
      list.push_back({i, j, stored(i, j) - part});
      if (part != T{}) list.push_back({i, j, part});
    }
  std::shuffle(list.begin(), list.end(), engine);
  return list;
}

template <class T, class I>
struct coo {
  std::vector<T> values;
  std::vector<I> rows, columns;
  I count;

  coo(const matrix<T>& stored, int base, unsigned seed = 1) {
    for (const entry<T>& e : shuffled_entries(stored, seed)) {
      values.push_back(e.value);
      rows.push_back(static_cast<I>(e.row + base));
      columns.push_back(static_cast<I>(e.column + base));
    }
    count = static_cast<I>(values.size());
  }
};

// One pointer of rows + 1 elements. `gaps`: row starts and row ends are arrays of their own that count from anywhere, and
// between the rows lie entries that belong to none.
template <class T, class I>
struct csr {
  std::vector<T> values;
  std::vector<I> columns, starts, own_ends;

  csr(const matrix<T>& stored, int base, bool gaps = false, unsigned seed = 1) {
    auto list = shuffled_entries(stored, seed);
    std::sort(list.begin(), list.end(), [](const auto& a, const auto& b) { return a.row < b.row; });
    const index_t first = gaps ? 11 : base;
    auto next = list.begin();
    for (index_t i = 0; i < *stored.rows(); ++i) {
      starts.push_back(static_cast<I>(first + values.size()));
      for (; next != list.end() && next->row == i; ++next) add(next->value, next->column + base);
      if (!gaps) continue;
      own_ends.push_back(static_cast<I>(first + values.size()));
      add(T(55), base);
    }
    starts.push_back(static_cast<I>(first + values.size()));
  }
  const I* ends() const { return own_ends.empty() ? starts.data() + 1 : own_ends.data(); }

 private:
  void add(T value, index_t column) {
    values.push_back(value);
    columns.push_back(static_cast<I>(column));
  }
};

// Square blocks of order lb, by rows at base 0 and by columns at base 1. The matrix's sizes are multiples of lb.
template <class T, class I>
struct bsr {
  std::vector<T> values;
  std::vector<I> columns, starts;

  bsr(const matrix<T>& stored, index_t lb, int base) {
    for (index_t i = 0; i < *stored.rows() / lb; ++i) {
      starts.push_back(static_cast<I>(base + columns.size()));
      for (index_t j = *stored.columns() / lb; j-- > 0;) {
        std::vector<T> block;
        for (index_t p = 0; p < lb * lb; ++p) {
          const index_t slow = p / lb, fast = p % lb;
          block.push_back(stored(i * lb + (base ? fast : slow), j * lb + (base ? slow : fast)));
        }
        if (block == std::vector<T>(lb * lb)) continue;
        values.insert(values.end(), block.begin(), block.end());
        columns.push_back(static_cast<I>(j + base));
      }
    }
    starts.push_back(static_cast<I>(base + columns.size()));
  }
  const I* ends() const { return starts.data() + 1; }
};

// Diagonals in random order, each with the value of row i in its place i. What lies outside the matrix is never a number.
template <class T, class I>
struct dia {
  std::vector<T> values;
  std::vector<I> distances;
  I ld, count;

  explicit dia(const matrix<T>& stored, unsigned seed = 1) : ld(static_cast<I>(*stored.rows() + 2)) {
    const index_t m = *stored.rows(), k = *stored.columns();
    for (index_t d = 1 - m; d < k; ++d)
      for (index_t i = std::max<index_t>(0, -d); i < std::min(m, k - d); ++i)
        if (stored(i, i + d) != T{}) {
          distances.push_back(static_cast<I>(d));
          break;
        }
    std::shuffle(distances.begin(), distances.end(), std::mt19937(seed));
    count = static_cast<I>(distances.size());
    for (const index_t d : distances)
      for (index_t i = 0; i < ld; ++i)
        values.push_back(i < m && i + d >= 0 && i + d < k ? stored(i, i + d) : T(std::numeric_limits<real_of<T>>::quiet_NaN()));
  }
};

// The rows of the lower triangle, or the columns of the upper one, each from its first entry to the diagonal.
template <class T, class I>
struct sky {
  std::vector<T> values;
  std::vector<I> pointers;

  sky(const matrix<T>& stored, bool upper, int base) {
    for (index_t i = 0; i < *stored.rows(); ++i) {
      pointers.push_back(static_cast<I>(base + values.size()));
      const auto profile = [&](index_t j) { return upper ? stored(j, i) : stored(i, j); };
      index_t j = 0;
      while (j < i && profile(j) == T{}) ++j;
      for (; j <= i; ++j) values.push_back(profile(j));
    }
    pointers.push_back(static_cast<I>(base + values.size()));
  }
};

}  // namespace nuq::test
