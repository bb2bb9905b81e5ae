#include "sparse_handle/eigen/overlooked.hpp"

#include "lapack/drivers.hpp"

// Lanczos steps from a random vector y0, on what the operator does outside of the found space. If it had an eigenvalue at the
// bound or beyond it, with a vector u, the share of u in y0 would fix its shares in all later vectors: the multiples below.
// They grow until the operator shows such a value, and then change their sign. None of the vectors is longer than 1. So the
// larger the multiples, the less is left for y0, until hardly any random vector has so little of u: then there is none.
//
// No vector is kept: what rounding does to their orthogonality only shows values again that are known. For pencils, lengths and
// angles are those of x'By, in which M = B⁻¹A is symmetric; beside each vector y stands its image By.

namespace nuq {
namespace {

constexpr double least_part = 1.0 / 10000;  // of the usual share

template <class T>
class steps_outside {
 public:
  steps_outside(linear_operator<T>& m, const found_space<T>& found) : m_(m), n_(m.size), found_(found), images_(found.basis) {}

  int begin(random_numbers& random) {
    projections_ = make_work<T>(found_.columns);
    for (work_array<T>* const vector : {&y_, &image_, &last_image_, &next_}) *vector = make_work<T>(n_);
    if (!projections_ || !y_ || !image_ || !last_image_ || !next_ || !m_.make_room(1)) return NUQ_SPARSE_NO_MEMORY;
    if (const int status = m_.has_images() ? find_images() : 0; status != NUQ_SPARSE_SUCCESS || !is_definite_) return status;
    random.fill(2, n_, y_.get());
    if (const int status = m_.find_image(y_.get(), next_.get())) return status;
    return take_next();
  }
  // If not, there are no lengths, and nothing can be said.
  bool is_definite() const { return is_definite_; }
  // Of an eigenvector in the first vector.
  double usual_share() const { return usual_part_ / length; }

  int advance() {
    if (const int status = m_.find_image_of_product(y_.get(), next_.get())) return status;
    value = static_cast<double>(dot(n_, y_.get(), next_.get()));
    add(n_, static_cast<T>(-value), image_.get(), next_.get());
    if (!is_first_) add(n_, static_cast<T>(-length), last_image_.get(), next_.get());
    is_first_ = false;
    return take_next();
  }
  const T* vector() const { return y_.get(); }

  double value = 0;   // of the operator on the last vector
  double length = 0;  // of what was left for the newest one

 private:
  // The image of the next vector stands in next_.
  int take_next() {
    project(n_, found_.columns, found_.basis, images_, next_.get(), projections_.get());
    std::swap(last_image_, image_);
    std::swap(image_, next_);
    const double size = norm_of(n_, image_.get());  // its square may be too large for a number
    divide(n_, image_.get(), static_cast<T>(size), image_.get());
    std::copy_n(image_.get(), n_, y_.get());
    if (const int status = m_.return_from_image(y_.get())) return status;
    const double rest = std::sqrt(std::max(static_cast<double>(dot(n_, y_.get(), image_.get())), 0.0));
    for (T* const x : {y_.get(), image_.get()}) divide(n_, x, static_cast<T>(rest), x);
    length = size * rest;
    return std::isfinite(length) ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INTERNAL;
  }
  // The found basis's images, made such that the basis's products with them are 0 and 1.
  int find_images() {
    const index_t k = found_.columns;
    const auto products = make_work<T>(k * k);
    if (!products) return NUQ_SPARSE_NO_MEMORY;
    for (index_t j = 0; j < k; ++j)
      if (const int status = m_.find_image(found_.basis + j * n_, found_.scratch + j * n_)) return status;
    multiply("T", k, k, n_, found_.basis, n_, found_.scratch, n_, products.get(), k);
    usual_part_ = norm_of(n_, found_.scratch) / std::sqrt(std::abs(static_cast<double>(products[0])));
    const T one{1};
    index_t info = 0;
    driver::potrf("U", &k, products.get(), &k, &info);
    is_definite_ = info == 0;
    if (!is_definite_) return NUQ_SPARSE_SUCCESS;
    for (const char* const operation : {"N", "T"})
      driver::trsm("R", "U", operation, "N", &n_, &k, &one, products.get(), &k, found_.scratch, &n_);
    images_ = found_.scratch;
    return NUQ_SPARSE_SUCCESS;
  }

  linear_operator<T>& m_;
  const index_t n_;
  const found_space<T>& found_;
  const T* images_;
  work_array<T> projections_, y_, image_, last_image_, next_;
  double usual_part_ = 1;
  bool is_definite_ = true, is_first_ = true;
};

}  // namespace

template <class T>
int look_for_overlooked(linear_operator<T>& m, const found_space<T>& found, double bound, bool above, index_t most_products,
                        random_numbers& random, T* witness, bool& is_there) {
  is_there = false;
  steps_outside<T> steps(m, found);
  if (const int status = steps.begin(random); status != NUQ_SPARSE_SUCCESS || !steps.is_definite()) return status;
  const double most = 1 / (least_part * steps.usual_share());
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

#define NUQ_INSTANTIATE(T)                                                                                                 \
  template int look_for_overlooked(linear_operator<T>&, const found_space<T>&, double, bool, index_t, random_numbers&, T*, \
                                   bool&);
NUQ_INSTANTIATE(float)
NUQ_INSTANTIATE(double)
#undef NUQ_INSTANTIATE

}  // namespace nuq
