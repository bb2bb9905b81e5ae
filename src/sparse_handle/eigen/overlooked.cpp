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

constexpr double least_part = 1.0 / 1000;  // of the usual share

template <class T>
class outside {
 public:
  outside(linear_operator<T>& m, const found_space<T>& found)
      : m_(m), n_(m.size), found_(found), images_(found.basis), projections_(make_work<T>(found.columns)) {}
  explicit operator bool() const { return projections_ != nullptr; }

  // What projections need: images of the basis, made such that its products with them are 0 and 1.
  int prepare() {
    if (!m_.has_images()) return NUQ_SPARSE_SUCCESS;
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

  // Without that there are no lengths, and nothing can be said.
  bool is_definite() const { return is_definite_; }

  void project(T* image) const {
    const T one{1}, zero{}, minus{-1};
    driver::gemv("T", &n_, &found_.columns, &one, found_.basis, &n_, image, &unit, &zero, projections_.get(), &unit);
    driver::gemv("N", &n_, &found_.columns, &minus, images_, &n_, projections_.get(), &unit, &one, image, &unit);
  }
  // The usual share of an eigenvector in random numbers.
  double usual_part() const { return usual_part_; }

 private:
  linear_operator<T>& m_;
  const index_t n_;
  const found_space<T>& found_;
  const T* images_;
  const work_array<T> projections_;
  double usual_part_ = 1;
  bool is_definite_ = true;
};

}  // namespace

template <class T>
int look_for_overlooked(linear_operator<T>& m, const found_space<T>& found, double bound, bool above, index_t most_products,
                        random_numbers& random, T* witness, bool& is_there) {
  is_there = false;
  const index_t n = m.size;
  outside<T> rest(m, found);
  const auto y = make_work<T>(n);
  auto image = make_work<T>(n), next = make_work<T>(n), last = make_work<T>(n);
  if (!rest || !y || !image || !next || !last || !m.make_room(1)) return NUQ_SPARSE_NO_MEMORY;
  if (const int status = rest.prepare(); status != NUQ_SPARSE_SUCCESS || !rest.is_definite()) return status;

  // The vector that belongs to an image, and the length of both.
  double length = 0;
  const auto complete = [&] {
    std::copy_n(image.get(), n, y.get());
    const int status = m.return_from_image(y.get());
    length = std::sqrt(std::max(static_cast<double>(dot(n, y.get(), image.get())), 0.0));
    divide(n, y.get(), static_cast<T>(length), y.get());
    divide(n, image.get(), static_cast<T>(length), image.get());
    return status;
  };
  random.fill(3, n, y.get());
  if (const int status = m.find_image(y.get(), image.get())) return status;
  rest.project(image.get());
  if (const int status = complete()) return status;

  const double most = length / (least_part * rest.usual_part());
  double multiple = 1, last_multiple = 0, coupling = 0, size = 0;
  std::copy_n(y.get(), n, witness);
  for (index_t product = 0; product < most_products; ++product) {
    if (const int status = m.find_image_of_product(y.get(), next.get())) return status;
    const T value = dot(n, y.get(), next.get());
    add(n, -value, image.get(), next.get());
    if (product > 0) add(n, static_cast<T>(-coupling), last.get(), next.get());
    rest.project(next.get());
    std::swap(last, image);
    std::swap(image, next);
    if (const int status = complete()) return status;
    size = std::max(size, std::abs(static_cast<double>(value)) + length);
    if (!std::isfinite(size)) return NUQ_SPARSE_INTERNAL;

    // Below the bound multiples change their sign each time, until there is such a value.
    const double next_multiple = (bound - static_cast<double>(value)) * multiple - coupling * last_multiple;
    is_there = next_multiple * multiple * (above ? 1 : -1) < 0;
    const bool is_all = length <= 10 * static_cast<double>(std::numeric_limits<T>::epsilon()) * size;
    if (is_there || is_all || std::abs(next_multiple) > most * length) break;
    last_multiple = std::exchange(multiple, next_multiple / length);
    coupling = length;
    add(n, static_cast<T>(multiple), y.get(), witness);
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
