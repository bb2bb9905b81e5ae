#pragma once

#include "sparse_handle/products/dot.hpp"
#include "sparse_handle/smooth/reuse.hpp"
#include "sparse_handle/solve/sweep_block.hpp"

namespace nuq {

// One block of rows at a time: what a triangle reads of x for its products, the other one finds in the cache.
template <class T, class I>
class known_product {
 public:
  static constexpr int parts = 64;  // for every team, so that dot products don't depend on it

  // Vectors have the caller's row numbers, unless they are renumbered like the data.
  known_product(const symgs_optimal_data<T, I>& a, const sparse_matrix_descriptor& of, const T* x, T* y,
                bool renumbered = false)
      : a_(a), of_(of), x_(x), y_(y), row_of_(renumbered ? nullptr : a.numbering.row.get()) {}

  void multiply() const {
    take_parts(threads(), parts, [&](int part) { multiply(part); });
  }
  T multiply_with_dot() const {
    return sum_of_parts<T>(threads(), parts, [&](int part) { return multiply_with_dot(part); });
  }

  // Answers which rows of the result are there now, by the sweeps' numbers.
  range multiply(int part) const {
    const range blocks = split::proportional(a_.graph.blocks, parts, part);
    if (blocks.length < 1) return {0, 0};
    const index_t start = a_.graph.first_row[blocks.start];
    const range rows{start, a_.graph.first_row[blocks.end()] - start};
    if (row_of_)
      multiply_rows(rows);
    else
      for (index_t block = blocks.start; block < blocks.end(); ++block) multiply_block(sweep_block<T, I>(a_, block));
    return rows;
  }
  T multiply_with_dot(int part) const {
    const range rows = multiply(part);
    if (!row_of_) return dot_in(rows, x_, y_);
    return sum_in_slices<T>(rows, [&](index_t k) { return dot_in({row_of_[k], 1}, x_, y_); });
  }

 private:
  int threads() const { return paying_for<T, I>(nuq_serv_get_max_threads(), a_.entries); }

  void multiply_block(const sweep_block<T, I>& block) const {
    if (!adds_to_result(of_)) {
      const bool alone = of_.type == NUQ_SPARSE_TRIANGULAR;
      block.multiply_upper(x_, y_);
      for (index_t i = block.rows().start; i < block.rows().end(); ++i)
        y_[i] = alone ? times(a_.diagonal[i], x_[i]) - y_[i] : -y_[i];
      if (alone) return;
    }
    block.add_lower_product(x_, y_);
  }

  void multiply_rows(range rows) const {
    const auto sum = [&](const sliced_triangle<T, I>& t, index_t k) {
      T all{};
      add_terms(t.row_starts[k], t.row_starts[k + 1], all,
                [&](T& s, index_t p) { s += times(t.row_values[p], x_[row_of_[t.row_columns[p]]]); });
      return all;
    };
    for (index_t k = rows.start; k < rows.end(); ++k) {
      const index_t row = row_of_[k];
      const T own = times(a_.diagonal[k], x_[row]);
      if (adds_to_result(of_))
        y_[row] += sum(a_.lower, k) + own;
      else
        y_[row] = of_.type == NUQ_SPARSE_TRIANGULAR ? own + sum(a_.upper, k) : sum(a_.upper, k) + (sum(a_.lower, k) + own);
    }
  }

  const symgs_optimal_data<T, I>& a_;
  const sparse_matrix_descriptor of_;
  const T* x_;
  T* y_;
  const I* row_of_;  // null where the data have the vectors' numbers
};

}  // namespace nuq
