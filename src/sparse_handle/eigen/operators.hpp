#pragma once

#include "sparse_handle/eigen/handles.hpp"
#include "sparse_handle/eigen/solver.hpp"
#include "sparse_handle/eigen/vectors.hpp"

// What the iterations multiply vectors with, M: a matrix A, A Aᵀ, Aᵀ A, or B⁻¹ A. None but A is ever formed.
namespace nuq {

template <class T>
class linear_operator {
 public:
  explicit linear_operator(index_t size) : size(size) {}
  virtual ~linear_operator() = default;

  // Memory for products with so many vectors at a time.
  virtual bool make_room(index_t vectors) = 0;
  // y := M x for vectors in a block, whose layout is the operator's own. All answer with a status.
  virtual int apply(index_t vectors, const T* x, T* y) = 0;
  // y := M x - value x for one vector.
  int defect(T value, const T* x, T* y) {
    const int status = apply(1, x, y);
    if (status == NUQ_SPARSE_SUCCESS) add(size, -value, x, y);
    return status;
  }

  const index_t size;  // of the vectors
};

enum class gram { none, of_rows, of_columns };  // A, A Aᵀ, Aᵀ A

// Blocks lie row by row: that is how products with several vectors are fast.
template <class T, class I>
class matrix_operator final : public linear_operator<T> {
 public:
  matrix_operator(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, gram form, index_t rows, index_t columns)
      : linear_operator<T>(form == gram::of_columns ? columns : rows),
        a_(a),
        of_a_(of_a),
        form_(form),
        between_size_(form == gram::of_columns ? rows : columns) {}

  bool make_room(index_t vectors) override {
    if (form_ == gram::none) return true;
    between_ = make_work<T>(between_size_ * vectors);
    return between_ != nullptr;
  }

  int apply(index_t vectors, const T* x, T* y) override {
    if (form_ == gram::none) return multiply(NUQ_SPARSE_AS_IS, vectors, x, y);
    const bool rows = form_ == gram::of_rows;
    const int status = multiply(rows ? NUQ_SPARSE_TRANSPOSED : NUQ_SPARSE_AS_IS, vectors, x, between_.get());
    if (status != NUQ_SPARSE_SUCCESS) return status;
    return multiply(rows ? NUQ_SPARSE_AS_IS : NUQ_SPARSE_TRANSPOSED, vectors, between_.get(), y);
  }

 private:
  int multiply(int operation, index_t vectors, const T* x, T* y) const {
    const I count = static_cast<I>(vectors);
    if (count == 1) return handles::mv(operation, T{1}, a_, of_a_, x, T{}, y);
    return handles::mm(operation, T{1}, a_, of_a_, NUQ_SPARSE_ROW_MAJOR, x, count, count, T{}, y, count);
  }

  const sparse_matrix_handle<I>* a_;
  sparse_matrix_descriptor of_a_;
  gram form_;
  index_t between_size_;
  work_array<T> between_;
};

// Both Gram matrices have the same nonzero eigenvalues: whoever may choose takes the one of the smaller order.
template <class T, class I>
matrix_operator<T, I> smaller_gram(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, index_t rows, index_t columns) {
  return {a, of_a, rows < columns ? gram::of_rows : gram::of_columns, rows, columns};
}

// Blocks lie column by column, as the direct solver takes them.
template <class T, class I>
class pencil_operator final : public linear_operator<T> {
 public:
  pencil_operator(sparse_matrix_handle<I>* a, sparse_matrix_descriptor of_a, const b_factor_record<T, I>& factor, index_t n)
      : linear_operator<T>(n), a_(a), of_a_(of_a), factor_(factor) {}

  static constexpr int unsolved = -11;

  bool make_room(index_t vectors) override {
    solver_work_ = make_work<T>(this->size * vectors);
    return solver_work_ != nullptr;
  }

  int apply(index_t vectors, const T* x, T* y) override {
    const I n = static_cast<I>(this->size), count = static_cast<I>(vectors);
    const int status = count == 1
                           ? handles::mv(NUQ_SPARSE_AS_IS, T{1}, a_, of_a_, x, T{}, y)
                           : handles::mm(NUQ_SPARSE_AS_IS, T{1}, a_, of_a_, NUQ_SPARSE_COLUMN_MAJOR, x, count, n, T{}, y, n);
    return status != NUQ_SPARSE_SUCCESS ? status : solve(count, y);
  }

 private:
  int solve(I vectors, T* y) {
    const I error = call_solver<T, I>(factor_, NUQ_PDS_SOLVE, static_cast<I>(this->size), vectors, y, solver_work_.get());
    return error == NUQ_PDS_DONE ? NUQ_SPARSE_SUCCESS : unsolved;
  }

  const sparse_matrix_handle<I>* a_;
  sparse_matrix_descriptor of_a_;
  b_factor_record<T, I> factor_;
  work_array<T> solver_work_;
};

}  // namespace nuq
