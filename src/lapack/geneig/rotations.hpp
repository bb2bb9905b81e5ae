#pragma once

#include <algorithm>

#include "blas/shared_kernels.hpp"
#include "blas/split.hpp"
#include "lapack/common/region.hpp"
#include "platform/core/lapack/routines.hpp"
#include "threading/work_array.hpp"

// Plane rotations of neighbouring rows from the left, or of neighbouring columns from the right, as the reductions of a pair of
// matrices make and apply them.
namespace nuq {

// Number i turns rows or columns i and i + 1.
template <class T>
struct rotations {
  real_of<T>* c;
  T* s;

  // Turns (f, g) into (f, 0).
  void make(index_t i, T& f, T& g) const {
    T length;
    core::lartg(&f, &g, c + i, s + i, &length);
    f = length;
    g = T{};
  }
};

template <class T>
struct rotated_matrix {
  T* start;
  index_t ld;

  T& operator()(index_t i, index_t j) const { return start[i + j * ld]; }

  void turn_rows(rotations<T> left, index_t i, index_t column, index_t end) const {
    const index_t columns = end - column;
    if (columns > 0) xrot(&columns, &(*this)(i, column), &ld, &(*this)(i + 1, column), &ld, left.c + i, left.s + i);
  }
  void turn_columns(rotations<T> right, index_t j, index_t row, index_t end) const {
    const index_t rows = end - row, unit = 1;
    if (rows > 0) xrot(&rows, &(*this)(row, j + 1), &unit, &(*this)(row, j), &unit, right.c + j, right.s + j);
  }
  // What a rotation of rows does to the columns of Q.
  void turn_columns_back(rotations<T> left, index_t j, index_t row, index_t end) const {
    const index_t rows = end - row, unit = 1;
    const T s = conjugate(left.s[j]);
    if (rows > 0) xrot(&rows, &(*this)(row, j), &unit, &(*this)(row, j + 1), &unit, left.c + j, &s);
  }
};

// Rotations that come out of each other: a line of the matrix gives the next one when it has seen all before it. Blocks of
// lines go round the team. While one gives its rotations, the next ones catch up with those that are known.
class rotation_chain {
 public:
  // see(block, before): the lines of `block` go through the rotations that the lines of `before` gave.
  template <class See, class Give>
  void run(index_t blocks, int rank, int size, const See& see, const Give& give) {
    for (index_t block = rank; block < blocks; block += size) {
      follow(block, [&](index_t before) { see(block, before); });
      give(block);
      given_.publish(block + 1);
    }
  }
  // For lines that give no rotations themselves.
  template <class See>
  void follow(index_t blocks, const See& see) const {
    for (index_t before = 0; before < blocks; ++before) {
      given_.wait_for(before + 1);
      see(before);
    }
  }

 private:
  progress_word given_;
};

// Sequences of rotations that Q and Z have yet to go through. They are the largest matrices: a block of their rows takes many
// sequences while it is in the cache. The arrays are those that the exported functions take.
template <class T>
class rotation_batch {
 public:
  // `skew` is where the first rotation of a sequence stands.
  rotation_batch(index_t n, index_t capacity, index_t skew)
      : n_(n),
        capacity_(capacity),
        skew_(skew),
        cosines_(make_work<real_of<T>>(2 * n * capacity)),
        sines_(make_work<T>((2 * n + 1) * capacity)),
        bounds_(make_work<index_t>(2 * capacity)) {
    if (*this) std::fill_n(scales(), capacity, T{1});
  }
  explicit operator bool() const { return cosines_ && sines_ && bounds_; }

  index_t capacity() const { return capacity_; }
  bool is_full() const { return count_ == capacity_; }

  // The rotations of the sequence that is `ahead` places behind the last one kept.
  rotations<T> left(index_t ahead = 0) const { return at(count_ + ahead); }
  rotations<T> right(index_t ahead = 0) const { return at(capacity_ + count_ + ahead); }

  // The next sequence turns lines first to last; before that, column `last` of Z is scaled.
  void keep(index_t first, index_t last, T scale = T{1}) {
    bounds_[count_] = first + 1;
    bounds_[capacity_ + count_] = last + 1;
    scales()[count_++] = scale;
  }

  // With gghrd_applycr or hgeqz_applycr.
  template <class Driver>
  void apply(const Driver& driver, bool has_q, T* q, const index_t* ldq, bool has_z, T* z, const index_t* ldz) {
    const index_t takes_q = has_q, takes_z = has_z, all = n_ * capacity_;
    driver(&count_, &n_, &takes_q, q, ldq, &takes_z, z, ldz, bounds_.get(), bounds_.get() + capacity_, cosines_.get(),
           cosines_.get() + all, sines_.get(), sines_.get() + all, scales());
  }

 private:
  T* scales() const { return sines_.get() + 2 * n_ * capacity_; }
  rotations<T> at(index_t sequence) const {
    const index_t start = sequence * n_ + skew_;
    return {cosines_.get() + start, sines_.get() + start};
  }

  const index_t n_, capacity_, skew_;
  const work_array<real_of<T>> cosines_;
  const work_array<T> sines_;
  const work_array<index_t> bounds_;
  index_t count_ = 0;
};

}  // namespace nuq
