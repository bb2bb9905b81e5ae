#pragma once

#include <atomic>

#include "graph/sparse/product.hpp"
#include "graph/sparse/ring.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

// A matrix times a sparse vector where any product of a row will do: a row that the mask lets through is read until its first
// entry meets one of x. Once x selects a large part of the matrix, this reads far less than the columns do.
namespace nuq::graph::sparse {

template <class Ring, class I>
class row_search {
 public:
  using R = typename Ring::result;

  // x: the values of the vector's entries, null where only their places count.
  row_search(const operands& given, const R* x)
      : given_(given),
        has_entry_(make_work<std::uint64_t>(given.rows->ncols / 64 + 1)),
        x_(make_work<R>(x ? given.rows->ncols : 0)) {
    if (!ready()) return;
    std::fill_n(has_entry_.get(), given.rows->ncols / 64 + 1, 0);
    for (std::int64_t e = given.x_nnz - 1; e >= 0; --e) {  // of a column that x names twice, the first entry stays
      const I column = static_cast<const I*>(given.x_indices)[e];
      has_entry_[column / 64] |= std::uint64_t{1} << column % 64;
      if (x) x_[column] = x[e];
    }
  }
  bool ready() const { return has_entry_ && x_; }

  // choose(first, last) notes in `reached` which of these rows are looked at; those with a product stay there.
  template <class Choose>
  void run(int threads, std::uint8_t* reached, R* values, const Choose& choose) const {
    constexpr std::int64_t together = 1024;  // rows differ much in length: who is free takes the next ones
    std::atomic<std::int64_t> next{0};
    run_team(threads, [&](int, int) {
      for (std::int64_t first; (first = next.fetch_add(together, std::memory_order_relaxed)) < given_.nrows;) {
        const std::int64_t last = std::min(first + together, given_.nrows);
        choose(first, last);
        search(first, last, reached, values);
      }
    });
  }

 private:
  void search(std::int64_t first, std::int64_t last, std::uint8_t* reached, R* values) const {
    with_index_type(given_.rows->csr_ptr_type, [&]<class P>(P) {
      if constexpr (has_values<Ring>)
        if (given_.reads_values)
          return with_value_type(given_.rows->csr_val_type, [&]<class V>(V) {
            const V* const a = static_cast<const V*>(given_.rows->csr_val);
            search<P>(first, last, reached, values, [&](std::int64_t k, R x) { return Ring::product(convert<R>(a[k]), x); });
          });
      search<P>(first, last, reached, values, [](std::int64_t, R x) { return x; });
    });
  }

  template <class P, class Product>
  void search(std::int64_t first, std::int64_t last, std::uint8_t* reached, R* values, const Product& product) const {
    const P* const start = static_cast<const P*>(given_.rows->csr_ptr);
    const I* const columns = static_cast<const I*>(given_.rows->csr_idx);
    for (std::int64_t row = first; row < last; ++row) {
      if (!reached[row]) continue;
      std::int64_t k = start[row];
      const std::int64_t end = start[row + 1];
      while (k < end && !(has_entry_[columns[k] / 64] >> columns[k] % 64 & 1)) ++k;
      reached[row] = k < end;
      if constexpr (has_values<Ring>)
        if (k < end) values[row] = product(k, x_[columns[k]]);
    }
  }

  const operands& given_;
  work_array<std::uint64_t> has_entry_;
  work_array<R> x_;
};

}  // namespace nuq::graph::sparse
