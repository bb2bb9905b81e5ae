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

  known_product(const symgs_optimal_data<T, I>& a, const sparse_matrix_descriptor& of, const T* x, T* y)
      : a_(a), of_(of), x_(x), y_(y), result_(y) {
    if (!a.numbering) return;
    own_x_ = make_work<T>(a.rows), own_y_ = make_work<T>(a.rows);
    x_ = own_x_.get(), y_ = own_y_.get();
    if (*this) renumber(a.numbering, a.rows, x, own_x_.get());
  }

  // False when memory is short.
  explicit operator bool() const { return x_ && y_; }

  void multiply() const {
    take_parts(threads(), parts, [&](int part) { multiply(part); });
  }
  T multiply_with_dot() const {
    return sum_of_parts<T>(threads(), parts, [&](int part) { return multiply_with_dot(part); });
  }

  // Answers which rows of the result are there now, by the data's numbers.
  range multiply(int part) const {
    const range blocks = split::proportional(a_.graph.blocks, parts, part);
    if (blocks.length < 1) return {0, 0};
    const index_t start = a_.graph.first_row[blocks.start];
    const range rows{start, a_.graph.first_row[blocks.end()] - start};
    const I* const row_of = a_.numbering.row.get();
    if (row_of && adds_to_result(of_))
      for (index_t k = rows.start; k < rows.end(); ++k) y_[k] = result_[row_of[k]];
    for (index_t block = blocks.start; block < blocks.end(); ++block) multiply_block(sweep_block<T, I>(a_, block));
    if (row_of)
      for (index_t k = rows.start; k < rows.end(); ++k) result_[row_of[k]] = y_[k];
    return rows;
  }
  T multiply_with_dot(int part) const { return dot_in(multiply(part), x_, y_); }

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

  const symgs_optimal_data<T, I>& a_;
  const sparse_matrix_descriptor of_;
  const T* x_;  // x_ and y_ have the data's row numbers, result_ the caller's
  T *y_, *result_;
  work_array<T> own_x_, own_y_;
};

}  // namespace nuq
