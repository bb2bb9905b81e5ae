#include "blas/drivers.hpp"
#include "blas/exports.hpp"
#include "blas/integers.hpp"
#include "blas/level1/frame.hpp"

// Many independent updates y := alpha * x + y. The threads share out the vectors while these are short; long ones follow
// each other, each split over all threads by its own driver.
namespace nuq {
namespace {

// update(i) for each of `count` vectors of n elements.
template <class T, class Update>
void for_each_vector(index_t n, index_t count, const Update& update) {
  const bool split_themselves = n >= vector_bytes / index_t{sizeof(T)};
  const int threads = split_themselves ? 1 : level1_threads<T>(n * count, true);
  for_each_piece(std::min<index_t>(threads, count), count, 2 * n * count * index_t{sizeof(T)}, update);
}

template <class T>
void axpy_batch(const void* n_array, const T* alpha_array, const T* const* x_array, const void* incx_array, T* const* y_array,
                const void* incy_array, const void* group_count, const void* group_size_array, int narrow) {
  const auto array = [&](const void* values) { return integers(values, narrow != 0); };
  const index_t groups = array(group_count)[0];
  for (index_t group = 0; group < groups; ++group) {
    const index_t n = array(n_array)[group], incx = array(incx_array)[group], incy = array(incy_array)[group];
    const index_t size = std::max<index_t>(array(group_size_array)[group], 0);
    for_each_vector<T>(n, size,
                       [&](index_t i) { driver::axpy(&n, alpha_array + group, x_array[i], &incx, y_array[i], &incy); });
    x_array += size;
    y_array += size;
  }
}

template <class T>
void axpy_batch_strided(const index_t* n, const T* alpha, const T* x, const index_t* incx, const index_t* stridex, T* y,
                        const index_t* incy, const index_t* stridey, const index_t* batch_size) {
  for_each_vector<T>(*n, std::max<index_t>(*batch_size, 0),
                     [&](index_t i) { driver::axpy(n, alpha, x + i * *stridex, incx, y + i * *stridey, incy); });
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT_SDCZ(, axpy_batch, axpy_batch)
NUQ_EXPORT_SDCZ(, axpy_batch_strided, axpy_batch_strided)
