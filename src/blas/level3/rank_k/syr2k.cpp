#include "blas/exports.hpp"
#include "blas/level3/rank_k/front.hpp"
#include "blas/round_up.hpp"
#include "threading/processor.hpp"

namespace nuq {

// A small C and a long k: the second product is the first one's transpose, so that one plain product W serves both.
template <class T>
bool update_from_square(const triangle_update<T, op_syr2k>& u) {
  if (u.n < 1 || u.n > 128 || u.k < 16 * u.n || u.nothing_to_add()) return false;
  if (const int cpu_class = nuq_serv_cpu_detect(); cpu_class != processor::avx2 && cpu_class != processor::many_core)
    return false;
  const index_t ldw = round_up(u.n, 64) + 32;  // columns don't fall on the same cache sets
  const work_array<T> work = make_work<T>(u.n * ldw, 1024);
  if (!work) return false;

  const factors<T>& f = u.terms[0];
  const T zero = 0;
  driver::gemm(&u.transa, &u.transb, &u.n, &u.n, &u.k, &f.alpha, f.a, &f.lda, f.b, &f.ldb, &zero, work.get(), &ldw);
  for (index_t j = 0; j < u.n; ++j) {
    const index_t first = u.uplo == 'U' ? 0 : j, end = u.uplo == 'U' ? j + 1 : u.n;
    T* column = u.c + j * u.ldc;
    for (index_t i = first; i < end; ++i) {
      const T sum = work[i + j * ldw] + work[j + i * ldw];
      column[i] = u.beta == 0 ? sum : u.beta * column[i] + sum;
    }
  }
  return true;
}

template <class T>
void syr2k(auto... arguments) {
  const auto update = rank_2k_update<op_syr2k>(arguments...);
  if constexpr (!is_complex<T>) {
    if (update_from_square(update)) return;
  }
  update_triangle(update);
}

template <class T>
void her2k(auto... arguments) {
  update_triangle(rank_2k_update<op_her2k>(arguments...));
}

}  // namespace nuq

NUQ_EXPORT_SDCZ(, syr2k, syr2k)
NUQ_EXPORT_CZ(, her2k, her2k)
