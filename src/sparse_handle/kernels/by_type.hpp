#pragma once

#include <tuple>

#include "sparse_handle/kernels/stubs.hpp"

// The kernels behind the sparse handles by element and integer type: sparse_kernel::csr_ng_n_mv_ker<double, std::int32_t> is
// the stub nuq_sparse_d_csr_ng_n_mv_ker_i4.
namespace nuq::sparse_kernel {

// The stubs come in the order of type_index, each type's for 4-byte integers first.
template <class T, class I>
constexpr auto pick(auto*... stubs) {
  return std::get<2 * type_index<T> + (sizeof(I) == 8)>(std::tuple(stubs...));
}

#define NUQ_WIDTHS(name, type, family)
#define NUQ_ALL(name, family)                                                                                            \
  template <class T, class I>                                                                                            \
  inline constexpr auto* name =                                                                                          \
      pick<T, I>(nuq_sparse_s_##name##_i4, nuq_sparse_s_##name##_i8, nuq_sparse_d_##name##_i4, nuq_sparse_d_##name##_i8, \
                 nuq_sparse_c_##name##_i4, nuq_sparse_c_##name##_i8, nuq_sparse_z_##name##_i4, nuq_sparse_z_##name##_i8);
#include "sparse_handle/kernels/kernels.def"

}  // namespace nuq::sparse_kernel
