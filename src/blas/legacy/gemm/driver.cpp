// Products for kernel libraries of the older interface. They offer one kernel for whole products and, as a rule, a descriptor
// with packing routines. Each thread of the team finds the same strategy for itself and carries out its part.

#include <nuq/service.h>

#include "blas/exports.hpp"
#include "blas/gemm/call.hpp"
#include "blas/gemm/vector_shapes.hpp"
#include "blas/legacy/gemm/descriptor.hpp"
#include "blas/legacy/gemm/prototype.hpp"
#include "blas/legacy/gemm/worth_threads.hpp"
#include "blas/split.hpp"
#include "blas/threads.hpp"
#include "threading/barrier.hpp"
#include "threading/processor.hpp"
#include "threading/reproducibility.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

bool is_small(index_t m, index_t n, index_t k) { return m <= 100 && n <= 100 && k <= (m <= 16 && n <= 16 ? 16 : 4); }

template <class T>
cpu_kind find_cpu_kind() {
  if (!nuq_serv_orvex_cpu()) {
    if (nuq_serv_cpuisitbarcelona()) return kind_barcelona;
    if (nuq_serv_cpuisbulldozer() || (std::is_same_v<T, double> && nuq_serv_cpuiszen())) return kind_bulldozer;
    return kind_other;
  }
  constexpr index_t small_cache = 3 << 20;
  switch (nuq_serv_cpu_detect()) {
    case processor::older:
      if (!nuq_serv_cpuhasruz()) return kind_plain_2;
      return nuq_serv_get_cache_size(2) > small_cache ? kind_large_cache_2 : kind_small_cache_2;
    case processor::mc3: return kind_mc3;
    case processor::avx: return kind_avx;
    case processor::avx2: return kind_avx2;
    default: return kind_other;
  }
}

// C := beta * C on all threads.
template <class T>
void scale_c(const gemm_call<T>& g, int threads) {
  if (*g.beta == T{1}) return;
  run_team(threads, [&](int rank, int size) {
    const bool small = *g.m < 100 && *g.n < 100 && *g.k < 100;
    const bool by_rows = *g.m > *g.n * size * (small ? size : 1);
    const range part = split::last_takes_rest(by_rows ? *g.m : *g.n, size, rank);
    if (by_rows)
      legacy_gemm<T>::mscale(&part.length, g.n, g.beta, g.c + part.start, g.ldc);
    else
      legacy_gemm<T>::mscale(g.m, &part.length, g.beta, g.c + part.start * *g.ldc, g.ldc);
  });
}

template <class T>
gemm_kernel_desc<T> make_descriptor(const gemm_call<T>& g, bool offered) {
  gemm_kernel_desc<T> desc{};
  desc.m_unroll = desc.n_unroll = desc.k_unroll = 1;
  if (offered) {
    legacy_gemm<T>::zero_desc(&desc);
    legacy_gemm<T>::get_optimal_kernel(&desc);
    desc.setup_routine(g.m, g.n, g.k, &desc);
  }
  return desc;
}

template <class T>
gemm_prototype<T> make_prototype(const gemm_call<T>& g, const gemm_kernel_desc<T>& desc, bool offered, cpu_kind kind) {
  const auto copy = [](const char* trans, auto as_stored, auto transposed, auto conjugated) {
    return same_letter(trans, 'N') ? as_stored : same_letter(trans, 'C') ? conjugated : transposed;
  };
  gemm_prototype<T> proto{};
  proto.a_is_n = g.a_as_stored();
  proto.b_is_n = g.b_as_stored();
  proto.cpu_kind = kind;
  proto.cache_size = nuq_serv_get_cache_size(0);
  proto.api = offered;
  if (offered) {
    proto.kernel_par = legacy_gemm<T>::kernel_par;
    proto.copy_a = copy(g.transa, desc.copy_a_n, desc.copy_a_t, desc.copy_a_c);
    proto.copy_b = copy(g.transb, desc.copy_b_n, desc.copy_b_t, desc.copy_b_c);
    proto.mb = desc.mb_proposed;
    proto.nb = desc.nb_proposed;
    proto.kb = desc.kb_proposed;
  } else {
    proto.kernel = legacy_gemm<T>::kernel;
  }
  return proto;
}

template <class T>
void run_strategy(const gemm_call<T>& g, int threads, cpu_kind kind) {
  const bool offered = legacy_gemm<T>::api_support() == 1;
  const gemm_kernel_desc<T> first_desc = make_descriptor(g, offered);
  const gemm_prototype<T> first_proto = make_prototype(g, first_desc, offered, kind);
  // Packed panels that threads share.
  work_array<T> panels_a, panels_b;
  nuq_barrier allocated;
  run_team(threads, [&](int rank, int size) {
    if (size == 1) return g.run_kernel();
    gemm_kernel_desc<T> desc = first_desc;
    gemm_prototype<T> proto = first_proto;
    proto.nthreads = size;
    legacy_gemm<T>::get_prototype(g.m, g.n, g.k, &desc, &proto);
    if (offered) {
      index_t m = *g.m, n = *g.n, k = *g.k;
      for (const index_t code : {102, 101}) desc.buffer_size_routine(code, 107, &m, &n, &k, &desc);
    }
    if (proto.n_bufs_a > 0 || proto.n_bufs_b > 0) {
      if (rank == 0) {
        panels_a = make_work<T>(proto.n_bufs_a * (desc.a_buf_size / index_t{sizeof(T)}), std::size_t{1} << desc.a_buf_align);
        panels_b = make_work<T>(proto.n_bufs_b * (desc.b_buf_size / index_t{sizeof(T)}), std::size_t{1} << desc.b_buf_align);
      }
      nuq_barrier_wait(&allocated, rank, size);
      proto.buf_a = panels_a.get();
      proto.buf_b = panels_b.get();
      if (!proto.buf_a || !proto.buf_b) {
        proto.pack_code = 0;
        proto.strategy = *g.m > *g.n ? legacy_gemm<T>::by_rows : legacy_gemm<T>::by_columns;
      }
    }
    proto.strategy(g.transa, g.transb, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.b, g.ldb, g.beta, g.c, g.ldc, &desc, &proto);
  });
}

// Processors with a small cache take the rows in blocks inside a caller's region, and when results must be reproducible.
template <class T>
void run_on_one_thread(const gemm_call<T>& g, cpu_kind kind) {
  const bool in_blocks = !is_complex<T> && kind == kind_small_cache_2;
  if (!in_blocks || (!nuq_serv_omp_in_parallel() && reproducibility::is_off())) return g.run_kernel();
  gemm_kernel_desc<T> desc{};
  gemm_prototype<T> proto{};
  proto.mb = 128;
  proto.kernel = legacy_gemm<T>::kernel;
  legacy_gemm<T>::in_row_blocks(g.transa, g.transb, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.b, g.ldb, g.beta, g.c, g.ldc, &desc,
                                &proto);
}

template <class T>
void multiply_on_older_kernels(auto... arguments) {
  gemm_call<T> g{arguments...};
  const index_t m = *g.m, n = *g.n, k = *g.k;
  if (m < 1 || n < 1) return;
  if (k != 0 && gemm_on_vectors(g)) return;
  if (is_small(m, n, k)) return g.run_kernel();
  const int threads = blas_threads(product_work<T>(m, n, k));
  const cpu_kind kind = find_cpu_kind<T>();
  if (kind == kind_plain_2 && (k <= 4 || m / 2 <= 2)) return g.run_kernel();
  if (threads <= 1) return run_on_one_thread(g, kind);

  const bool always_threads = kind == kind_other || kind == kind_barcelona;
  if (!always_threads && !worth_threads<T>(m, n, k, threads)) return g.run_kernel();
  if (*g.alpha == T{} || k == 0) return scale_c(g, threads);
  // Most strategies of the other kinds only add to C.
  constexpr T one = 1;
  if (!always_threads && kind != kind_avx) {
    scale_c(g, threads);
    g.beta = &one;
  }
  run_strategy(g, threads, kind);
}

}  // namespace

}  // namespace nuq

NUQ_EXPORT_SDCZ(, gemm_omp_driver_v1, multiply_on_older_kernels)
