// Products of two matrices row by row: a row of the result is a sum of rows of B. Marks tell where a column was met last. With
// an entry for each column they never need to be cleared, as rows come in ascending order. Without that array, since rows are
// short among very many columns, a row has marks for the columns that it meets.

#include <algorithm>
#include <type_traits>
#include <utility>

#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "graph/rings.hpp"
#include "platform/kernels/graph/fetch_lines.hpp"
#include "platform/kernels/registry.hpp"
#include "sparse_blas/index_table.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using family::graph::count;

// Multiplies sparse matrices in two passes: the first counts the distinct columns of each result
// row, the second writes columns and sums at the places that c_starts gives. In between, the
// counts must be summed into starts, as the first pass leaves plain lengths. Both passes take
// their marks as a parameter: a mark holds a row number in the first and a place in the result in
// the second, and an older value means that the column is new to this row.
class marks_for_all {
 public:
  // The array belongs to the caller and isn't reset here. On entry no mark may equal a row to be
  // counted or, in the second pass, reach c_starts[first]; -1 everywhere meets both.
  explicit marks_for_all(count* marks) : marks_(marks) {}
  template <class Columns>
  bool begin_row(const Columns&) const {
    return true;
  }
  bool end_row() const { return true; }
  count& operator[](count column) const { return marks_[column]; }

 private:
  count* const marks_;
};

template <class I>
class marks_for_some {
 public:
  // The estimate comes as a function so that marks_for_all, which needs none, doesn't pay for
  // adding it up.
  template <class Columns>
  bool begin_row(const Columns& about) {
    used_ = 0;
    return table_.clear(about(), unmet);
  }
  bool end_row() const { return !failed_; }
  // The reference holds only until the next call, since growing may move entries.
  count& operator[](I column) {
    auto* place = &table_[column];
    if (place->index != column) {
      // Grows once more than half the slots are in use: with 8 slots, the fifth new column gives
      // 10 > 8.
      if (2 * ++used_ > table_.slots()) {
        failed_ |= !table_.grow(unmet);
        // After a failure new columns share lost_, so that a loop can run on without checks until
        // end_row reports it.
        if (failed_) return lost_;
        place = &table_[column];
      }
      place->index = column;
    }
    return place->value;
  }

 private:
  static constexpr count unmet = -1;
  index_table<I, count> table_;
  count used_ = 0, lost_ = unmet;
  bool failed_ = false;
};

template <class P, class I, class Marks>
[[gnu::noinline]] int lengths_of_rows(count first, count last, const P* a_starts, const I* a_columns, const P* b_starts,
                                      const I* b_columns, P* c_starts, Marks marks) {
  for (count row = first; row < last; ++row) {
    count length = 0;
    constexpr count enough_at_first = 4096;
    // An upper bound, as a column found in two rows of B counts twice. The cap keeps the first
    // table small; it grows if the row needs more.
    const auto products = [&] {
      count sum = 0;
      for (count k = a_starts[row]; k < a_starts[row + 1]; ++k) sum += b_starts[a_columns[k] + 1] - b_starts[a_columns[k]];
      return std::min(sum, enough_at_first);
    };
    if (!marks.begin_row(products)) return 1;
    for (count k = a_starts[row]; k < a_starts[row + 1]; ++k) {
      const I through = a_columns[k];
      fetch_lines(b_starts, b_columns, a_columns + k, a_columns + a_starts[last]);
      for (count j = b_starts[through], end = b_starts[through + 1]; j < end; ++j) {
        count& met_in = marks[b_columns[j]];
        // Rows of B with columns 2, 5 and 5, 7 give length 3: the second 5 finds the current row
        // in its mark.
        length += met_in != row;
        met_in = row;
      }
    }
    if (!marks.end_row()) return 1;
    // Stored one further on, so that a running sum turns lengths into starts.
    c_starts[row + 1] = static_cast<P>(length);
  }
  return 0;
}

template <class P, class I>
int row_lengths(count first, count last, const P* a_starts, const I* a_columns, const P* b_starts, const I* b_columns,
                P* c_starts, count* marks) {
  const auto find = [=](auto marks) {
    return lengths_of_rows(first, last, a_starts, a_columns, b_starts, b_columns, c_starts, std::move(marks));
  };
  return marks ? find(marks_for_all(marks)) : find(marks_for_some<I>());
}

// Sums of so many real products would lose digits.
constexpr count many_products = 4096;

// A row that has many entries in A is added up in double precision. Without memory for that it's left to others.
template <class P, class I, class V, class Marks>
[[gnu::noinline]] bool add_long_row(count row, const P* a_starts, const I* a_columns, const V* a, const P* b_starts,
                                    const I* b_columns, const V* b, const P* c_starts, I* c_columns, float* c, Marks& marks) {
  const count start = c_starts[row], length = c_starts[row + 1] - start;
  const work_array<double> sums = make_work<double>(length);
  // Nothing has been marked or written yet, so the caller can still add up the row in the ordinary
  // way.
  if (!sums) return false;
  std::fill_n(sums.get(), length, 0.0);
  count next = start;
  for (count k = a_starts[row]; k < a_starts[row + 1]; ++k) {
    const double factor = convert<float>(a[k]);
    for (count j = b_starts[a_columns[k]]; j < b_starts[a_columns[k] + 1]; ++j) {
      count& place = marks[b_columns[j]];
      if (place < start) {
        c_columns[next] = b_columns[j];
        place = next++;
      }
      sums[place - start] += factor * convert<float>(b[j]);
    }
  }
  std::copy_n(sums.get(), length, c + start);
  return true;
}

template <class T, class P, class I, class V, class Marks>
[[gnu::noinline]] int fill_rows(count first, count last, const P* a_starts, const I* a_columns, const V* a, const P* b_starts,
                                const I* b_columns, const V* b, const P* c_starts, I* c_columns, T* c, Marks marks) {
  for (count row = first; row < last; ++row) {
    const count start = c_starts[row];
    if (!marks.begin_row([&] { return c_starts[row + 1] - start; })) return 1;
    if constexpr (std::is_same_v<T, float>)
      if (a_starts[row + 1] - a_starts[row] > many_products &&
          add_long_row(row, a_starts, a_columns, a, b_starts, b_columns, b, c_starts, c_columns, c, marks))
        continue;
    count next = start;
    for (count k = a_starts[row]; k < a_starts[row + 1]; ++k) {
      const I through = a_columns[k];
      fetch_lines(b_starts, b_columns, a_columns + k, a_columns + a_starts[last]);
      const T factor = convert<T>(a[k]);
      for (count j = b_starts[through], end = b_starts[through + 1]; j < end; ++j) {
        const I column = b_columns[j];
        const T product = wrapping_product(factor, convert<T>(b[j]));
        count& mark = marks[column];
        const count place = mark;
        // With start 10, a mark of 7 stems from an earlier row: the column gets the place next,
        // and its first product is stored, so c needs no zeroing. Later products find a mark of at
        // least 10 and are added there. Columns thus stand in the order in which they are met, not
        // ascending.
        if (place >= start) {
          c[place] = wrapping_sum(c[place], product);
        } else {
          mark = next;
          c_columns[next] = column;
          c[next++] = product;
        }
      }
    }
  }
  return 0;
}

template <class T, class P, class I, class V>
int rows(count first, count last, const P* a_starts, const I* a_columns, const V* a, const P* b_starts, const I* b_columns,
         const V* b, const P* c_starts, I* c_columns, T* c, count* marks) {
  const auto fill = [=](auto marks) {
    return fill_rows(first, last, a_starts, a_columns, a, b_starts, b_columns, b, c_starts, c_columns, c, std::move(marks));
  };
  return marks ? fill(marks_for_all(marks)) : fill(marks_for_some<I>());
}

// Lengths depend on the pattern alone, so kernels that differ just in value type share one
// function.
#define NUQ_LENGTHS(p, i, v) NUQ_KERNEL(nuq_graph_mxm_gus_phase1_def_##p##_##i##_##v, row_lengths<token::p, token::i>),
#define NUQ_ROWS(name, T, p, i, v) \
  NUQ_KERNEL(nuq_graph_mxm_gus_phase2_plus_times_##name##_def_##p##_##i##_##v, rows<T, token::p, token::i, token::v>),

const kernel_rows lengths = {NUQ_GRAPH_TUPLES(NUQ_LENGTHS)};
const kernel_rows rows_i32 = {NUQ_GRAPH_TUPLES(NUQ_ROWS, i32, std::int32_t)};
const kernel_rows rows_i64 = {NUQ_GRAPH_TUPLES(NUQ_ROWS, i64, std::int64_t)};
const kernel_rows rows_fp32 = {NUQ_GRAPH_TUPLES(NUQ_ROWS, fp32, float)};

}  // namespace
}  // namespace nuq::graph
