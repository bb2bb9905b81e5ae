#pragma once

#include <bit>

#include "blas/times.hpp"
#include "direct_solver/refinement/sums.hpp"
#include "platform/core/solver/records.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// Vectors and what op(A) makes of them. Their memory comes in blocks that grow: what is touched for the first time costs a
// small system more than the rest of a step, and the core layer keeps large blocks for the next search.
template <class T>
class direction_list {
 public:
  struct direction {
    T *step, *image;  // image = op(A) step; those of one column are orthogonal and have length 1
  };

  explicit direction_list(std::int64_t length) : length_(length) {}

  direction operator[](std::int64_t k) const {
    const int block = block_of(k);
    T* const step = blocks_[block].get() + 2 * length_ * (k - first_of(block));
    return {step, step + length_};
  }
  // False: no memory for this one.
  bool make_room_for(std::int64_t k) {
    const int block = block_of(k);
    if (!blocks_[block]) blocks_[block] = make_work<T>(2 * length_ * (first_of(block + 1) - first_of(block)));
    return blocks_[block] != nullptr;
  }

 private:
  static constexpr std::int64_t first_block = 4;
  static int block_of(std::int64_t k) { return std::bit_width(static_cast<std::uint64_t>(k / first_block)); }
  static std::int64_t first_of(int block) { return block == 0 ? 0 : first_block << (block - 1); }

  std::int64_t length_;
  work_array<T> blocks_[8];
};

// Solves op(A) x = b with the factor of another matrix, some columns at a time, by generalised conjugate residuals. Each step
// finds a direction with the factor, and x becomes the combination of all directions that leaves the smallest residual: so this
// never diverges. Where the factor's matrix differs from A in rank r, r + 1 directions are enough but for rounding.
template <class T>
class least_residual {
 public:
  least_residual(std::int64_t n, std::int64_t columns, const summing_team& team) : n_(n), columns_(columns), team_(team) {}

  // Takes from x what r = op(A) x - b asks for, and keeps r up to date. multiply(x, y): y = op(A) x. solve(r, d): a status, and
  // d near to the solution of op(A) d = r. is_done(column, size of its r) ends a column. `steps` gets how many there were.
  template <class Multiply, class Solve, class IsDone>
  int run(T* x, T* r, std::int64_t most_steps, const Multiply& multiply, const Solve& solve, const IsDone& is_done,
          std::int64_t& steps) const {
    const std::int64_t length = n_ * columns_;
    direction_list<T> all(length);
    const work_array<T> from = make_work<T>(length);
    const work_array<double> sizes = make_work<double>(columns_);
    if (!team_.all_have(from && sizes)) return status::out_of_memory;
    std::copy_n(r, length, from.get());
    for (std::int64_t c = 0; c < columns_; ++c) sizes[c] = norm(team_, n_, r + c * n_);
    for (steps = 0; steps < most_steps; ++steps) {
      bool all_done = true;
      for (std::int64_t c = 0; c < columns_; ++c) {
        if (sizes[c] != 0 && is_done(c, sizes[c])) sizes[c] = 0;
        if (sizes[c] == 0) std::fill_n(from.get() + c * n_, n_, T(0));
        all_done = all_done && sizes[c] == 0;
      }
      if (all_done) break;
      if (!team_.all_have(all.make_room_for(steps))) return status::out_of_memory;
      const direction next = all[steps];
      if (const int error = solve(from.get(), next.step); error != status::done) return error;
      find_images(all, steps, multiply, from.get(), sizes.get());
      for (std::int64_t c = 0; c < columns_; ++c) {
        if (sizes[c] == 0) continue;
        T *const own_r = r + c * n_, *const image = next.image + c * n_;
        const T share = scalar_product(team_, n_, own_r, image);
        subtract(share, next, c, x + c * n_, own_r);
        const double before = std::exchange(sizes[c], norm(team_, n_, own_r));
        // A residual that has hardly changed would lead to the same direction again; the last image leads to a new one.
        std::copy_n(sizes[c] < 0.9 * before ? own_r : image, n_, from.get() + c * n_);
      }
    }
    return status::done;
  }

 private:
  using direction = direction_list<T>::direction;

  // Of the last direction, which the solve has made of `from`: this is room now. A column that it doesn't help gets size 0.
  //
  // Where the other directions leave little of an image, or the factor's matrix makes far more of the direction than A does,
  // most digits are lost. So the image is made again from the direction that is left. If that still changes it after two
  // tries, it is nothing but rounding errors: A takes the direction to 0, and x would only grow with it.
  template <class Multiply>
  void find_images(const direction_list<T>& all, std::int64_t last, const Multiply& multiply, T* from, double* sizes) const {
    const direction next = all[last];
    bool lacks_digits = true;
    for (int round = 0; round < 3 && lacks_digits; ++round) {
      if (round > 0) std::copy_n(next.image, n_ * columns_, from);
      multiply(next.step, next.image);
      lacks_digits = false;
      for (std::int64_t c = 0; c < columns_; ++c) {
        if (sizes[c] == 0) continue;
        const bool is_another = round > 0 && differ(from + c * n_, next.image + c * n_);
        const double kept = make_orthogonal(all, last, c, from + c * n_);
        if (kept == 0 || (round == 2 && is_another)) sizes[c] = 0;
        lacks_digits = lacks_digits || (sizes[c] != 0 && (round == 0 ? kept < 0.1 : is_another));
      }
    }
  }

  // Takes so much of one column's direction from a step or x, and from its image or residual.
  void subtract(T share, direction from, std::int64_t column, T* step, T* image) const {
    const T *const from_step = from.step + column * n_, *const from_image = from.image + column * n_;
    each_element(team_.threads, n_, 6 * sizeof(T), [=](std::int64_t i) {
      step[i] -= times(share, from_step[i]);
      image[i] -= times(share, from_image[i]);
    });
  }

  // By half of the first one, which has length 1, or more.
  bool differ(const T* image, const T* again) const {
    return !(team_.add(ordered_sum<double>(team_.threads, n_,
                                           [&](std::int64_t i) { return std::norm(image[i] - again[i]); })) <= 0.25);
  }

  // What part of its image the others have left, or of the vector that it should have been. 0: it leads nowhere that they
  // don't.
  double make_orthogonal(const direction_list<T>& all, std::int64_t last, std::int64_t column, const T* expected) const {
    T *const step = all[last].step + column * n_, *const image = all[last].image + column * n_;
    const double whole = norm(team_, n_, image);
    for (std::int64_t k = 0; k < last; ++k) {
      subtract(scalar_product(team_, n_, image, all[k].image + column * n_), all[k], column, step, image);
    }
    const double rest = norm(team_, n_, image);
    if (!(rest > 10 * std::numeric_limits<real_of<T>>::epsilon() * whole) || !std::isfinite(rest)) return 0;
    const real_of<T> factor = static_cast<real_of<T>>(1 / rest);
    each_element(team_.threads, n_, 4 * sizeof(T), [&](std::int64_t i) { step[i] *= factor, image[i] *= factor; });
    return rest / std::max(whole, norm(team_, n_, expected));
  }

  std::int64_t n_, columns_;
  summing_team team_;
};

}  // namespace nuq::solver
