// Between ordinary matrices and the compact layout.

#include <algorithm>

#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/compact/layout.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Calls copy(matrix, offset in the matrix, offset in the compact array) for every real number of the packs. Places behind the
// last matrix come with numbers of matrices that don't exist.
template <class T, class Copy>
void for_each_number(int layout, index_t rows, index_t columns, index_t ld, index_t compact_ld, int format, index_t count,
                     Copy&& copy) {
  if (layout != compact::column_major) std::swap(rows, columns);
  constexpr index_t parts = is_complex<T> ? 2 : 1;
  compact::with_pack_width<T>(format, [&](auto width_of_pack) {
    constexpr index_t width = width_of_pack.value;
    for (index_t first = 0; first < count; first += width)
      for (index_t j = 0; j < columns; ++j)
        for (index_t i = 0; i < rows; ++i)
          for (index_t part = 0; part < parts; ++part) {
            const index_t packed = (first * compact_ld * columns + (i + j * compact_ld) * width) * parts + part * width;
            for (index_t lane = 0; lane < width; ++lane) copy(first + lane, (i + j * ld) * parts + part, packed + lane);
          }
  });
}

// The empty places of the last pack get its last matrix again, with which solves and factorizations stay finite.
template <class T>
void gepack(int layout, index_t rows, index_t columns, const real_of<T>* const* a, index_t lda, real_of<T>* packed,
            index_t ldap, int format, index_t count) {
  for_each_number<T>(layout, rows, columns, lda, ldap, format, count,
                     [=](index_t matrix, index_t from, index_t to) { packed[to] = a[std::min(matrix, count - 1)][from]; });
}

template <class T>
void geunpack(int layout, index_t rows, index_t columns, real_of<T>* const* a, index_t lda, const real_of<T>* packed,
              index_t ldap, int format, index_t count) {
  for_each_number<T>(layout, rows, columns, lda, ldap, format, count, [=](index_t matrix, index_t to, index_t from) {
    if (matrix < count) a[matrix][to] = packed[from];
  });
}

#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_x##name##gepack_compact, gepack<T>), NUQ_KERNEL(nuq_blas_x##name##geunpack_compact, geunpack<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

}  // namespace
}  // namespace nuq
