#include <nuq/service.h>

#include "blas/batch/compact_format.hpp"
#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "blas/threads.hpp"
#include "platform/core/services.h"
#include "threading/processor.hpp"
#include "threading/team.hpp"

// Batches of small matrices in the compact layout: packs of as many matrices as a vector register holds real numbers, which
// the kernels treat all at once. Threads share out whole packs.
namespace nuq {
namespace {

using compact::pack_width;

// Calls body(first, count) for blocks of whole packs; only the last block of all may end inside a pack. `numbers` is what is
// read and written for each matrix.
template <class R, class Body>
void share_packs(int format, index_t matrices, index_t numbers, const Body& body) {
  const index_t width = pack_width<R>(format), packs = quotient_up(matrices, width);
  const int threads = blas_threads(0, static_cast<double>(matrices * numbers * index_t{sizeof(R)}));
  const index_t blocks = std::min<index_t>(threads, packs);
  if (blocks < 2) return body(0, matrices);
  const index_t length = quotient_up(packs, blocks) * width;
  run_parts(static_cast<int>(blocks), blocks, [&](index_t i) {
    const range block = clipped(i * length, length, matrices);
    body(block.start, block.length);
  });
}

// Products and solves go through the unused places of the last pack too.
template <class R, class Body>
void share_full_packs(int format, index_t matrices, index_t numbers, const Body& body) {
  const index_t width = pack_width<R>(format);
  share_packs<R>(format, round_up(matrices, width), numbers, body);
}

// What one matrix takes of a compact array, in real numbers.
template <class T>
index_t slab(int layout, index_t rows, index_t columns, index_t ld) {
  constexpr index_t parts = sizeof(T) / sizeof(real_of<T>);
  return ld * (layout == compact::column_major ? columns : rows) * parts;
}

// Pack or unpack.
template <class T, class Kernel, class Matrices, class Packed>
void convert(Kernel* kernel, int layout, index_t rows, index_t columns, Matrices* a, index_t lda, Packed* packed,
             index_t ld_packed, int format, index_t count) {
  const index_t step = slab<T>(layout, rows, columns, ld_packed);
  share_packs<real_of<T>>(format, count, 2 * step, [&](index_t first, index_t matrices) {
    kernel(layout, rows, columns, a + first, lda, packed + first * step, ld_packed, format, matrices);
  });
}

template <class T>
void gepack_compact(auto... arguments) {
  constexpr auto kernels = std::make_tuple(nuq_blas_xsgepack_compact, nuq_blas_xdgepack_compact, nuq_blas_xcgepack_compact,
                                           nuq_blas_xzgepack_compact);
  convert<T>(std::get<type_index<T>>(kernels), arguments...);
}

template <class T>
void geunpack_compact(auto... arguments) {
  constexpr auto kernels = std::make_tuple(nuq_blas_xsgeunpack_compact, nuq_blas_xdgeunpack_compact,
                                           nuq_blas_xcgeunpack_compact, nuq_blas_xzgeunpack_compact);
  convert<T>(std::get<type_index<T>>(kernels), arguments...);
}

// Callers pass complex scalars by address.
template <class T>
T value_of(T scalar) {
  return scalar;
}
template <class T>
T value_of(const T* scalar) {
  return *scalar;
}

template <class T, class Scalar>
void gemm_compact(int layout, int transa, int transb, index_t m, index_t n, index_t k, Scalar alpha, const real_of<T>* a,
                  index_t lda, const real_of<T>* b, index_t ldb, Scalar beta, real_of<T>* c, index_t ldc, int format,
                  index_t count) {
  const index_t a_step = transa == compact::no_transpose ? slab<T>(layout, m, k, lda) : slab<T>(layout, k, m, lda);
  const index_t b_step = transb == compact::no_transpose ? slab<T>(layout, k, n, ldb) : slab<T>(layout, n, k, ldb);
  const index_t c_step = slab<T>(layout, m, n, ldc);
  share_full_packs<real_of<T>>(format, count, a_step + b_step + 2 * c_step, [&](index_t first, index_t matrices) {
    xgemm_compact(layout, transa, transb, m, n, k, value_of(alpha), a + first * a_step, lda, b + first * b_step, ldb,
                  value_of(beta), c + first * c_step, ldc, format, matrices);
  });
}

template <class T, class Scalar>
void trsm_compact(int layout, int side, int uplo, int transa, int diag, index_t m, index_t n, Scalar alpha, const real_of<T>* a,
                  index_t lda, real_of<T>* b, index_t ldb, int format, index_t count) {
  const index_t order = side == compact::left ? m : n;
  const index_t a_step = slab<T>(layout, order, order, lda), b_step = slab<T>(layout, m, n, ldb);
  share_full_packs<real_of<T>>(format, count, a_step + 2 * b_step, [&](index_t first, index_t matrices) {
    xtrsm_compact(layout, side, uplo, transa, diag, m, n, value_of(alpha), a + first * a_step, lda, b + first * b_step, ldb,
                  format, matrices);
  });
}

}  // namespace
}  // namespace nuq

extern "C" NUQ_VISIBLE int nuq_blas_get_format_compact() {
  const int cpu_class = nuq_serv_cpu_detect();
  if (cpu_class < nuq::processor::avx || cpu_class > nuq::processor::newest) return nuq::compact::vectors_of_16_bytes;
  return cpu_class < nuq::processor::many_core ? nuq::compact::vectors_of_32_bytes : nuq::compact::vectors_of_64_bytes;
}

NUQ_EXPORT_SDCZ(, gepack_compact, gepack_compact)
NUQ_EXPORT_SDCZ(, geunpack_compact, geunpack_compact)
NUQ_EXPORT_SDCZ(, gemm_compact, gemm_compact)
NUQ_EXPORT_SDCZ(, trsm_compact, trsm_compact)
