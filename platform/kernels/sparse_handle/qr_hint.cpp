// Whether a QR factorization looks for columns that depend on others. The analysis forgets it: the hint comes after it.

#include "platform/kernels/registry.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/qr/record.hpp"

namespace nuq {
namespace {

template <class I>
int set_qr_hint(sparse_matrix_handle<I>* handle, int code) {
  if (!handle) return NUQ_SPARSE_MISSING;
  return with_type(*handle, [&]<class T>(typed_handle<T, I>& matrix) -> int {
    if constexpr (!is_complex<T>) {
      if (!matrix.qr) return NUQ_SPARSE_MISSING;
      if (code != 0 && code != 1) return NUQ_SPARSE_INVALID;
      matrix.qr->pivoting = code == 1;
      return NUQ_SPARSE_SUCCESS;
    }
    return NUQ_SPARSE_MISSING;
  });
}

const kernel_rows kernels{NUQ_KERNEL(nuq_sparse_set_qr_hint_i4, set_qr_hint<std::int32_t>),
                          NUQ_KERNEL(nuq_sparse_set_qr_hint_i8, set_qr_hint<std::int64_t>)};

}  // namespace
}  // namespace nuq
