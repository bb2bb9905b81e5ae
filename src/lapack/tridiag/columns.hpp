#pragma once

#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "lapack/common/dot.hpp"
#include "lapack/common/region.hpp"
#include "lapack/kernels.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/work_array.hpp"

// What all reductions of a triangle to tridiagonal form do for a column: it becomes a reflector H = I - tau v v^H, and the rest
// A of the matrix is to become H^H A H = A - v w^H - w v^H. Finding w takes a product of A with v, where nearly all the time
// goes: the matrix is read once for each column.
namespace nuq {

// Upper triangles are reduced from the last column on, lower ones from the first.
template <class T>
struct triangle {
  bool is_upper;
  index_t n;
  T* a;
  index_t lda;

  const char* uplo() const { return is_upper ? "U" : "L"; }
  T& at(index_t row, index_t column) const { return a[row + column * lda]; }
  // Where the part begins that is left when `order` rows and columns are.
  index_t corner(index_t order) const { return is_upper ? 0 : n - order; }
};

// One column's step. `order` is that of A, behind the column.
template <class T>
struct column_step {
  column_step(const triangle<T>& t, index_t order)
      : order(order),
        column(t.is_upper ? order : t.n - order - 1),
        place(t.is_upper ? order - 1 : column),
        head(t.is_upper ? order - 1 : column + 1),
        rows{t.corner(order), order},
        v(&t.at(0, column)) {}

  // Leaves v in the column, its 1 included.
  void make_reflector(const triangle<T>& t, real_of<T>* e, T* tau) const {
    const index_t rest = t.is_upper ? 0 : std::min(head + 1, t.n - 1), one = 1;
    core::larfg(&order, v + head, v + rest, &one, tau + place);
    e[place] = std::real(v[head]);
    if (tau[place] != T{}) v[head] = T{1};
  }

  index_t order;
  index_t column, place;  // `place` in e and tau
  index_t head;           // the row in which v has its 1
  range rows;             // where v and w have elements
  T* v;
};

// The threads that find w together. Each multiplies v with columns of its own, into a vector of its own; then each adds up some
// rows of these vectors, in thread order.
template <class T>
class column_team {
 public:
  // Every member also gets `extra` elements for itself, which the others can read.
  column_team(const triangle<T>& t, int threads, index_t extra)
      : matrix_(t), stride_(round_up(t.n + extra + 1, line)), sums_(make_work<T>(stride_ * threads)) {}
  explicit operator bool() const { return sums_ != nullptr; }

  void meet(int rank, int size) { nuq_barrier_wait(&meeting_, rank, size); }
  T* extra(int rank) const { return sums_.get() + rank * stride_ + matrix_.n + 1; }

  // The member's part of A * v. Each block of columns is in the caches after `prepare`. Blocks are counted from the short
  // columns on: a tall one and a short one make equal shares.
  template <class Prepare>
  void multiply(const column_step<T>& step, int rank, int size, const Prepare& prepare) const {
    const T one = 1;
    const index_t unit = 1;
    T* const sum = sums_.get() + rank * stride_;
    std::fill_n(sum + step.rows.start, step.rows.length, T{});
    for (const int part : {rank, 2 * size - 1 - rank}) {
      const range block = split::balanced(step.order, 2 * size, part);
      if (block.length == 0) continue;
      const index_t order = block.end(), corner = matrix_.corner(order);
      prepare(block);
      hemv_nb(matrix_.uplo(), &order, &block.length, &one, &matrix_.at(corner, corner), &matrix_.lda, step.v + corner, &unit,
              &one, sum + corner, &unit);
    }
  }

  // A * v in these rows, which all members must have multiplied.
  void add_up(range rows, int size, T* w) const {
    std::copy_n(sums_.get() + rows.start, rows.length, w + rows.start);
    for (int member = 1; member < size; ++member) {
      const T* const sum = sums_.get() + member * stride_;
      for (index_t i = rows.start; i < rows.end(); ++i) w[i] += sum[i];
    }
  }

  // From w = A v to the w of the update, in these rows. All members meet in between.
  void finish(range rows, int rank, int size, const column_step<T>& step, T tau, T* w) {
    own_dot(rank) = dot(rows, w, step.v);
    meet(rank, size);
    T product{};
    for (int member = 0; member < size; ++member) product += own_dot(member);
    const T factor = real_of<T>(-0.5) * conjugate(tau) * product;
    for (index_t i = rows.start; i < rows.end(); ++i) w[i] = tau * (w[i] + factor * step.v[i]);
  }

 private:
  static constexpr index_t line = 128 / sizeof(T);
  T& own_dot(int rank) const { return sums_[rank * stride_ + matrix_.n]; }

  const triangle<T> matrix_;
  const index_t stride_;
  const work_array<T> sums_;
  nuq_barrier meeting_;
};

inline range shared_rows(range rows, int rank, int size) {
  const range part = split::balanced(rows.length, size, rank);
  return {rows.start + part.start, part.length};
}

}  // namespace nuq
