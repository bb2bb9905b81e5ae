#pragma once

#include <nuq/service.h>

#include "blas/scalar.hpp"
#include "threading/paying_threads.hpp"

namespace nuq {

// Operations in a product of an m x k with a k x n matrix.
template <class T>
double product_work(index_t m, index_t n, index_t k) {
  return (is_complex<T> ? 8.0 : 2.0) * static_cast<double>(m) * static_cast<double>(n) * static_cast<double>(k);
}

// The threads that a BLAS call may use and that its work pays for.
inline int blas_threads(double operations, double bytes = 0) {
  return paying_threads(nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS), operations, bytes);
}

}  // namespace nuq
