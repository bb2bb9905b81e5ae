#include <numeric>

#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/level1/frame.hpp"
#include "blas/slices.hpp"

// Routines with one number as their result: dot products, sums of magnitudes and norms. The pieces' results
// are joined in their order, so that equal calls give equal bits.
namespace nuq {
namespace {

// Real values in eight interleaved sums, which a vector unit adds at once, and then what is left.
template <class T>
T ordered_sum(const T* values, index_t count) {
  if constexpr (is_complex<T>) {
    return std::accumulate(values + 1, values + count, values[0]);
  } else {
    T sums[8] = {values[0]};
    index_t next = 1;
    for (; next + 8 <= count; next += 8) {
      for (int k = 0; k < 8; ++k) sums[k] += values[next + k];
    }
    // The halves of a register are added first: four floats or two doubles apart.
    constexpr int near = sizeof(T) == sizeof(float) ? 4 : 2, far = 6 - near;
    const auto every_second = [=](int k) { return (sums[k] + sums[k + near]) + (sums[k + far] + sums[k + near + far]); };
    return std::accumulate(values + next, values + count, every_second(0) + every_second(1));
  }
}

// product(length, x, y, piece) is the kernel's value for one part.
template <class T, class Product>
auto split_dot(const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy, const Product& product) {
  using result = decltype(product(n, x, y, 0));
  if (*n < 1) return result{};
  return reduce<T>(
      level1_threads<T>(*n, *incx != 0 && *incy != 0), 2, *n,
      [=](range part, index_t piece) {
        return product(&part.length, part_of(x, *n, part, *incx), part_of(y, *n, part, *incy), piece);
      },
      ordered_sum<result>);
}

// The same in slices, for kernels that add up in T.
template <class T, class Product>
T sliced_dot(const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy, const Product& product) {
  return split_dot(n, x, incx, y, incy, [=](const index_t* length, const T* x, const T* y, index_t) {
    return add_up_slices(*length, [=](range slice) {
      return product(&slice.length, part_of(x, *length, slice, *incx), part_of(y, *length, slice, *incy));
    });
  });
}

template <class T>
T dot(const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  if (is_short<T>(*n)) return xdot(n, x, incx, y, incy);
  return out_of_line([=] {
    return sliced_dot(n, x, incx, y, incy,
                      [=](const index_t* length, const T* x, const T* y) { return xdot(length, x, incx, y, incy); });
  });
}

template <class T>
double dsdot(const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  return split_dot(n, x, incx, y, incy, [=](const index_t* length, const T* x, const T* y, index_t) {
    return nuq_blas_xdsdot(length, x, incx, y, incy);
  });
}

// sb belongs to the sum once: the first piece has it.
template <class T>
T sdsdot(const index_t* n, const T* sb, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  if (*n < 1) return *sb;
  return split_dot(n, x, incx, y, incy, [=](const index_t* length, const T* x, const T* y, index_t piece) {
    const T first = piece == 0 ? *sb : 0;
    return nuq_blas_xsdsdot(length, &first, x, incx, y, incy);
  });
}

template <class T>
void dotc(T* result, const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  if (is_short<T>(*n)) return xdotc(result, n, x, incx, y, incy);
  out_of_line([=] {
    *result = sliced_dot(n, x, incx, y, incy, [=](const index_t* length, const T* x, const T* y) {
      T part;
      xdotc(&part, length, x, incx, y, incy);
      return part;
    });
  });
}

template <class T>
void dotu(T* result, const index_t* n, const T* x, const index_t* incx, const T* y, const index_t* incy) {
  if (is_short<T>(*n)) return xdotu(result, n, x, incx, y, incy);
  out_of_line([=] {
    *result = sliced_dot(n, x, incx, y, incy, [=](const index_t* length, const T* x, const T* y) {
      T part;
      xdotu(&part, length, x, incx, y, incy);
      return part;
    });
  });
}

template <class T>
int threads_for_one(const index_t* n, const index_t* incx) {
  return level1_threads<T>(*n, *incx != 0, single_vector_bytes);
}

template <class T>
real_of<T> asum(const index_t* n, const T* x, const index_t* incx) {
  if (is_short<T>(*n)) return xasum(n, x, incx);
  return out_of_line([=] {
    return reduce<T>(
        threads_for_one<T>(n, incx), 1, *n,
        [=](range part, index_t) {
          return add_up_slices(part.length, [=](range slice) {
            return xasum(&slice.length, part_of(x, *n, {part.start + slice.start, slice.length}, *incx), incx);
          });
        },
        ordered_sum<real_of<T>>);
  });
}

// The kernel joins the parts' norms too: it knows how to avoid overflow.
template <class T>
real_of<T> nrm2(const index_t* n, const T* x, const index_t* incx) {
  if (is_short<T>(*n)) return xnrm2(n, x, incx);
  return out_of_line([=] {
    return reduce<T>(
        threads_for_one<T>(n, incx), 1, *n,
        [=](range part, index_t) { return xnrm2(&part.length, part_of(x, *n, part, *incx), incx); },
        [](const real_of<T>* norms, index_t count) {
          const index_t one = 1;
          return xnrm2(&count, norms, &one);
        });
  });
}

}  // namespace
}  // namespace nuq

NUQ_EXPORT(sdot, float, dot)
NUQ_EXPORT(ddot, double, dot)
NUQ_EXPORT(dsdot, float, dsdot)
NUQ_EXPORT(sdsdot, float, sdsdot)
NUQ_EXPORT_CZ(, dotc, dotc)
NUQ_EXPORT_CZ(, dotu, dotu)
NUQ_EXPORT(sasum, float, asum)
NUQ_EXPORT(dasum, double, asum)
NUQ_EXPORT(scasum, nuq::cfloat, asum)
NUQ_EXPORT(dzasum, nuq::cdouble, asum)
NUQ_EXPORT(snrm2, float, nrm2)
NUQ_EXPORT(dnrm2, double, nrm2)
NUQ_EXPORT(scnrm2, nuq::cfloat, nrm2)
NUQ_EXPORT(dznrm2, nuq::cdouble, nrm2)
