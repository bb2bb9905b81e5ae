// Complex products from three real ones instead of four. With op(A) = P + iQ and op(B) = R + iS, PR, QS and (P + Q)(R + S)
// are summed over k for a block of C's rows; their sums and differences are the real and imaginary parts of the product.

#include <nuq/service.h>

#include <atomic>

#include "blas/drivers.hpp"
#include "blas/exports.hpp"
#include "blas/gemm/call.hpp"
#include "blas/gemm/operands.hpp"
#include "blas/legacy/gemm/descriptor.hpp"
#include "blas/legacy/gemm/prototype.hpp"
#include "blas/round_up.hpp"
#include "blas/threads.hpp"
#include "blas/times.hpp"
#include "platform/core/services.h"
#include "threading/barrier.hpp"
#include "threading/processor.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

template <class T>
void run_3m_kernel(const gemm_call<T>& g) {
  xgemm3m(g.transa, g.transb, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.b, g.ldb, g.beta, g.c, g.ldc);
}

// Every thread calls the kernel for a band of C. `by_rows(threads)` says which way C is cut.
template <class T, class ByRows>
void run_in_bands(const gemm_call<T>& g, int threads, ByRows&& by_rows) {
  run_team(threads, [&](int rank, int size) {
    const bool rows = by_rows(size);
    const range all = {0, rows ? *g.n : *g.m}, band = split::last_takes_rest(rows ? *g.m : *g.n, size, rank);
    run_3m_kernel(rows ? g.block(band, all) : g.block(all, band));
  });
}

// Packed real parts, imaginary parts and sums of a complex block.
template <class R>
class split_block {
 public:
  explicit split_block(index_t part_bytes) {
    constexpr index_t line = 128 / sizeof(R);
    const index_t length = round_up(part_bytes / index_t{sizeof(R)}, line);
    memory_ = make_work<R>(3 * length);
    for (int i = 0; i < 3; ++i) parts_[i] = memory_.get() + i * length;
  }
  explicit operator bool() const { return memory_ != nullptr; }
  R* const* parts() const { return parts_; }

 private:
  work_array<R> memory_;
  R* parts_[3];
};

template <class T>
class three_products {
  using R = real_of<T>;
  using real_gemm = legacy_gemm<R>;

 public:
  three_products(const gemm_call<T>& g, int threads) : g(g), threads(threads) {}

  // False when the kernel library or the memory doesn't allow it; C is untouched then.
  bool run();

 private:
  bool prepare();
  void pack_a(range rows, range depth, index_t row, const split_block<R>& a, gemm_kernel_desc<R>* own) const;
  bool multiply(range rows, range depth, const split_block<R>& a) const;
  void combine(range rows) const;

  const gemm_call<T>& g;
  const int threads;
  gemm_kernel_desc<R> desc{};
  index_t mb = 1000, nb = 1000, kb = 128;
  work_array<R> sums;  // of the three products, each with the rows of the current block and all columns of C
  index_t sum_length = 0;
};

template <class T>
bool three_products<T>::prepare() {
  if (real_gemm::api_support() != 1) return false;
  real_gemm::zero_desc(&desc);
  real_gemm::get_optimal_kernel(&desc);
  if ((desc.flags & desc_has_split_copies) != desc_has_split_copies || threads > *g.n) return false;
  real_gemm::set_blks_size(mb, nb, kb, &desc);
  desc.buffer_size_routine(103, 107, &mb, &nb, &kb, &desc);
  sum_length = std::min(mb, *g.m) * *g.n;
  sums = make_work<R>(3 * sum_length);
  return sums != nullptr;
}

template <class T>
const real_of<T>* real_numbers(const T* x) {
  return reinterpret_cast<const real_of<T>*>(x);
}

// One thread's rows, which begin at the panel's row `row`.
template <class T>
void three_products<T>::pack_a(range rows, range depth, index_t row, const split_block<R>& a, gemm_kernel_desc<R>* own) const {
  const index_t ld = 2 * *g.lda, panel_depth = round_up(depth.length, own->k_unroll);
  R* parts[3];
  for (int i = 0; i < 3; ++i) parts[i] = a.parts()[i] + row * panel_depth;
  own->split_copy_a(256, g.transa, 0, 0, 0, &rows.length, &depth.length,
                    real_numbers(element_of(g.transa, g.a, *g.lda, rows.start, depth.start)), &ld, parts, &own->a_packed_ld, 0);
}

// Adds the products of one depth block to the sums. False when they are incomplete.
template <class T>
bool three_products<T>::multiply(range rows, range depth, const split_block<R>& a) const {
  const index_t ldb = 2 * *g.ldb;
  nuq_barrier packed;
  std::atomic<bool> complete = true;
  run_team(threads, [&](int rank, int size) {
    if (size == 1) {
      complete = false;
      return;
    }
    gemm_kernel_desc<R> own = desc;
    const range slice = split::last_takes_rest(rows.length, size, rank, own.m_unroll);
    pack_a({rows.start + slice.start, slice.length}, depth, slice.start, a, &own);
    const split_block<R> b(own.b_buf_size);
    nuq_barrier_wait(&packed, rank, size);
    if (!b) {
      complete = false;
      return;
    }
    const range columns = split::balanced(*g.n, size, rank);
    const R one = 1, before = depth.start == 0 ? 0 : 1;
    for (range part = {columns.start, 0}; part.start < columns.end(); part.start += part.length) {
      part.length = std::min(nb, columns.end() - part.start);
      own.split_copy_b(256, g.transb, 0, 0, 0, &depth.length, &part.length,
                       real_numbers(element_of(g.transb, g.b, *g.ldb, depth.start, part.start)), &ldb, b.parts(),
                       &own.b_packed_ld, 0);
      for (int i = 0; i < 3; ++i) {
        real_gemm::kernel_par(g.transa, g.transb, &rows.length, &part.length, &depth.length, &one, a.parts()[i],
                              &own.a_packed_ld, b.parts()[i], &own.b_packed_ld, &before,
                              sums.get() + i * sum_length + part.start * rows.length, &rows.length, 64, &own, 1, 1);
      }
    }
  });
  return complete;
}

template <class T>
void three_products<T>::combine(range rows) const {
  const T alpha = *g.alpha, beta = *g.beta;
  const auto add_to_c = [&](auto&& add) {
    run_team(threads, [&](int rank, int size) {
      const range columns = split::balanced(*g.n, size, rank);
      for (index_t j = columns.start; j < columns.end(); ++j) {
        const R* pr = sums.get() + j * rows.length;
        const R *qs = pr + sum_length, *mixed = qs + sum_length;
        T* c = g.c + rows.start + j * *g.ldc;
        for (index_t i = 0; i < rows.length; ++i) {
          const T product(pr[i] - qs[i], mixed[i] - pr[i] - qs[i]);
          add(c[i], alpha == T{1} ? product : times(alpha, product));
        }
      }
    });
  };
  // C may hold anything when beta is 0.
  if (beta == T{})
    add_to_c([](T& c, T product) { c = product; });
  else if (beta == T{1})
    add_to_c([](T& c, T product) { c += product; });
  else
    add_to_c([=](T& c, T product) { c = times(beta, c) + product; });
}

template <class T>
bool three_products<T>::run() {
  if (!prepare()) return false;
  const split_block<R> a(desc.a_buf_size);
  if (!a) return false;
  for (range rows = {0, 0}; rows.start < *g.m; rows.start += rows.length) {
    rows.length = std::min(mb, *g.m - rows.start);
    for (range depth = {0, 0}; depth.start < *g.k; depth.start += depth.length) {
      depth.length = std::min(kb, *g.k - depth.start);
      if (multiply(rows, depth, a)) continue;
      // Without a team or without memory; the rows above are final.
      const range rest = {rows.start, *g.m - rows.start}, columns = {0, *g.n};
      run_3m_kernel(g.block(rest, columns));
      return true;
    }
    combine(rows);
  }
  return true;
}

}  // namespace

template <class T>
void gemm3m(auto... arguments) {
  const gemm_call<T> g{arguments...};
  const index_t m = *g.m, n = *g.n, k = *g.k;
  if (m < 1 || n < 1) return;
  if (m <= 8 || n <= 8 || k <= 8) return g.run_kernel();
  const int threads = blas_threads(product_work<T>(m, n, k)), cpu_class = nuq_serv_cpu_detect();
  // Four products on the engine's shared panels are faster than three here.
  if ((threads > 16 && cpu_class >= processor::avx2) || (threads > 2 && cpu_class > processor::avx2))
    return driver::gemm(arguments...);
  if (threads <= 1) return run_3m_kernel(g);
  if (*g.alpha == T{}) return run_in_bands(g, threads, [&](int size) { return m > size * n; });
  if (three_products<T>(g, threads).run()) return;
  run_in_bands(g, threads, [&](int size) { return m > n || size * m > 100000; });
}

}  // namespace nuq

NUQ_EXPORT_CZ(, gemm3m, gemm3m)
