#include "sparse_handle/eigen/overlooked.hpp"

// Lanczos steps from a random vector y0, on what the operator does outside of the found space. If it had an eigenvalue at the
// bound or beyond it, with a vector u, the share of u in y0 would fix its shares in all later vectors: the multiples below.
// They grow until the operator shows such a value, and then change their sign. None of the vectors is longer than 1. So the
// larger the multiples, the less is left for y0, until hardly any random vector has so little of u: then there is none.
//
// No vector is kept: what rounding does to their orthogonality only shows values again that are known.

namespace nuq {
namespace {

constexpr double least_part = 1.0 / 10000;  // of the usual share

template <class T>
class steps_outside {
 public:
  steps_outside(linear_operator<T>& m, index_t columns, const T* basis) : m_(m), n_(m.size), columns_(columns), basis_(basis) {}

  int begin(random_numbers& random) {
    projections_ = make_work<T>(columns_);
    for (work_array<T>* const vector : {&last_, &y_, &next_}) *vector = make_work<T>(n_);
    if (!projections_ || !last_ || !y_ || !next_ || !m_.make_room(1)) return NUQ_SPARSE_NO_MEMORY;
    random.fill(2, n_, next_.get());
    return take_next();
  }
  int advance() {
    if (const int status = m_.apply(1, y_.get(), next_.get())) return status;
    value = static_cast<double>(dot(n_, y_.get(), next_.get()));
    add(n_, static_cast<T>(-value), y_.get(), next_.get());
    if (!is_first_) add(n_, static_cast<T>(-length), last_.get(), next_.get());
    is_first_ = false;
    return take_next();
  }
  const T* vector() const { return y_.get(); }

  double value = 0;   // of the operator on the last vector
  double length = 0;  // of what was left for the newest one

 private:
  int take_next() {
    project(n_, columns_, basis_, next_.get(), projections_.get());
    std::swap(last_, y_);
    std::swap(y_, next_);
    length = norm_of(n_, y_.get());
    divide(n_, y_.get(), static_cast<T>(length), y_.get());
    return std::isfinite(length) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INTERNAL;
  }

  linear_operator<T>& m_;
  const index_t n_, columns_;
  const T* basis_;
  work_array<T> projections_, last_, y_, next_;
  bool is_first_ = true;
};

}  // namespace

template <class T>
int look_for_overlooked(linear_operator<T>& m, index_t columns, const T* basis, double bound, bool above, index_t most_products,
                        random_numbers& random, T* witness, bool& is_there) {
  is_there = false;
  steps_outside<T> steps(m, columns, basis);
  if (const int status = steps.begin(random)) return status;
  const double most = steps.length / least_part;  // the usual share of an eigenvector in the first vector is 1 / length
  std::copy_n(steps.vector(), m.size, witness);
  double multiple = 1, last_multiple = 0, size = 0;
  for (index_t product = 0; product < most_products; ++product) {
    const double last_length = steps.length;
    if (const int status = steps.advance()) return status;
    size = std::max(size, std::abs(steps.value) + steps.length);

    // Below the bound multiples change their sign each time, until there is such a value.
    const double next_multiple = (bound - steps.value) * multiple - last_length * last_multiple;
    is_there = next_multiple * multiple * (above ? 1 : -1) < 0;
    const bool is_all = steps.length <= 10 * static_cast<double>(std::numeric_limits<T>::epsilon()) * size;
    if (is_there || is_all || std::abs(next_multiple) > most * steps.length) break;
    last_multiple = std::exchange(multiple, next_multiple / steps.length);
    add(m.size, static_cast<T>(multiple), steps.vector(), witness);
  }
  return NUQ_SPARSE_SUCCESS;
}

#define NUQ_INSTANTIATE(T) \
  template int look_for_overlooked(linear_operator<T>&, index_t, const T*, double, bool, index_t, random_numbers&, T*, bool&);
NUQ_INSTANTIATE(float)
NUQ_INSTANTIATE(double)
#undef NUQ_INSTANTIATE

}  // namespace nuq
