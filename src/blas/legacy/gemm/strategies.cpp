#include <nuq/service.h>

#include "blas/exports.hpp"
#include "blas/gemm/call.hpp"
#include "blas/gemm/operands.hpp"
#include "blas/legacy/gemm/descriptor.hpp"
#include "blas/legacy/gemm/prototype.hpp"
#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "threading/openmp_runtime.hpp"
#include "threading/work_array.hpp"

// What each thread of a team does for one product. Threads that stand on a grid fill its columns or rows one after the other;
// threads beyond the grid only wait with the others. Every loop that holds a barrier runs equally often in all threads: its
// bounds come from the largest share.
namespace nuq {
namespace {

// Also callers with a runtime of their own use the strategies.
void meet() { openmp_runtimes().meet(); }

// The call and what the strategies do with blocks of it.
template <class T>
struct job : gemm_call<T> {
  using gemm_call<T>::transa, gemm_call<T>::transb, gemm_call<T>::m, gemm_call<T>::n, gemm_call<T>::k, gemm_call<T>::alpha;
  using gemm_call<T>::a, gemm_call<T>::lda, gemm_call<T>::b, gemm_call<T>::ldb, gemm_call<T>::c, gemm_call<T>::ldc;
  gemm_kernel_desc<T>* desc;
  gemm_prototype<T>* proto;

  static constexpr T one = 1, zero = 0;

  index_t thread() const { return openmp_runtimes().thread_number(); }
  range all_rows() const { return {0, *m}; }
  range all_columns() const { return {0, *n}; }
  range whole_depth() const { return {0, *k}; }

  index_t padded(range depth) const { return round_up(depth.length, desc->k_unroll); }

  // A packed operand stands in for its block of the matrix.
  void multiply(range rows, range columns, range depth, const T* factor, const T* packed_a = nullptr,
                const T* packed_b = nullptr) const {
    if (rows.length < 1 || columns.length < 1) return;
    const T* block_a = packed_a ? packed_a : element_of(transa, a, *lda, rows.start, depth.start);
    const T* block_b = packed_b ? packed_b : element_of(transb, b, *ldb, depth.start, columns.start);
    T* block_c = c + rows.start + columns.start * *ldc;
    if (proto->api != 1) {
      proto->kernel(transa, transb, &rows.length, &columns.length, &depth.length, alpha, block_a, lda, block_b, ldb, factor,
                    block_c, ldc, 1, 1);
      return;
    }
    const index_t panel_a = padded(depth) * desc->m_unroll, panel_b = padded(depth) * desc->n_unroll;
    proto->kernel_par(transa, transb, &rows.length, &columns.length, &depth.length, alpha, block_a, packed_a ? &panel_a : lda,
                      block_b, packed_b ? &panel_b : ldb, factor, block_c, ldc, proto->pack_code, desc, 1, 1);
  }

  // `panel_depth` is the depth of the whole panel, of which this may be a slice.
  void pack_a(range rows, range depth, range panel_depth, T* packed) const {
    const index_t ld = padded(panel_depth) * desc->m_unroll;
    proto->copy_a(&rows.length, &depth.length, element_of(transa, a, *lda, rows.start, depth.start), lda, packed, &ld, alpha);
  }
  void pack_b(range depth, range columns, T* packed) const {
    const index_t ld = padded(depth) * desc->n_unroll;
    proto->copy_b(&depth.length, &columns.length, element_of(transb, b, *ldb, depth.start, columns.start), ldb, packed, &ld,
                  &zero);
  }
};

template <class Step>
void for_blocks(index_t length, index_t block, Step&& step) {
  for (index_t start = 0; start < length; start += block) step(range{start, std::min(block, length - start)});
}

// What a block of the largest share means for a share that may end earlier.
range within(range share, range block) {
  return {share.start + block.start, std::max<index_t>(std::min(block.end(), share.length) - block.start, 0)};
}

// With a fixed number of threads all of them work; a dynamic one may leave some idle, so that the others get equal parts.
range share_of(index_t total, index_t parts, index_t part) {
  const index_t share = total / parts, last = total - share * (parts - 1);
  if (last <= share + 1 || nuq_serv_get_dynamic()) return split::even(total, parts, part);
  return split::balanced(total, parts, part);
}

range rows_of_balanced_grid(index_t total, index_t parts, index_t part) {
  const index_t share = total / parts, last = total - share * (parts - 1);
  if (last <= parts || last <= share + 1 || !nuq_serv_get_dynamic()) return share_of(total, parts, part);
  return split::chunks(total, parts, part, share + 2);
}

template <class T>
void by_rows(const job<T>& job) {
  const index_t threads = job.proto->nthreads;
  if (job.thread() < threads) {
    job.multiply(share_of(*job.m, threads, job.thread()), job.all_columns(), job.whole_depth(), job.beta);
  }
  meet();
}

template <class T>
void by_columns(const job<T>& job) {
  const index_t threads = job.proto->nthreads;
  if (job.thread() < threads) {
    job.multiply(job.all_rows(), share_of(*job.n, threads, job.thread()), job.whole_depth(), job.beta);
  }
  meet();
}

// Tiles follow the kernel's register blocks, so that only the last ones are ragged.
template <class T>
void on_grid(const job<T>& job) {
  const index_t rows = job.proto->grid_rows, columns = job.proto->grid_cols, thread = job.thread();
  if (thread >= rows * columns) return;
  job.multiply(split::rounded_up(*job.m, rows, thread % rows, job.desc->m_unroll),
               split::rounded_up(*job.n, columns, thread / rows, 4), job.whole_depth(), job.beta);
}

template <class T>
void on_balanced_grid(const job<T>& job) {
  const index_t rows = job.proto->grid_rows, columns = job.proto->grid_cols, thread = job.thread();
  if (thread >= rows * columns) return;
  job.multiply(rows_of_balanced_grid(*job.m, rows, thread % rows), share_of(*job.n, columns, thread / rows), job.whole_depth(),
               job.beta);
}

// For one thread.
template <class T>
void in_row_blocks(const job<T>& job) {
  for_blocks(*job.m, job.proto->mb, [&](range rows) {
    job.proto->kernel(job.transa, job.transb, &rows.length, job.n, job.k, job.alpha,
                      element_of(job.transa, job.a, *job.lda, rows.start, 0), job.lda, job.b, job.ldb, job.beta,
                      job.c + rows.start, job.ldc, 1, 1);
  });
}

// The strategies below add to a C that the driver has scaled, unless they say otherwise.

// The threads of a grid column share a packed block of op(B), which the first of them packs.
template <class T>
void with_b_of_columns(const job<T>& job) {
  const auto& [proto, desc] = std::tie(*job.proto, *job.desc);
  const index_t thread = job.thread(), grid_rows = proto.grid_rows, grid_columns = proto.grid_cols;
  const bool works = thread < proto.nthreads;
  const range rows = split::last_takes_rest(*job.m, grid_rows, thread % grid_rows, desc.m_unroll);
  const auto columns_of = [&](index_t column) { return split::last_takes_rest(*job.n, grid_columns, column, desc.n_unroll); };
  const range columns = columns_of(std::min(thread / grid_rows, grid_columns - 1));
  T* const panel = proto.buf_b + thread / grid_rows * (desc.b_buf_size / sizeof(T));
  for_blocks(columns_of(grid_columns - 1).length, proto.nb, [&](range step) {
    const range chunk = within(columns, step);
    for_blocks(*job.k, proto.kb, [&](range depth) {
      if (works && thread % grid_rows == 0) job.pack_b(depth, chunk, panel);
      meet();
      if (works) job.multiply(rows, chunk, depth, &job.one, nullptr, panel);
      meet();
    });
  });
}

// All threads pack one block of op(B) together; each multiplies it by rows of its own.
template <class T>
void with_shared_b(const job<T>& job) {
  const auto& [proto, desc] = std::tie(*job.proto, *job.desc);
  const index_t thread = job.thread(), threads = proto.nthreads / 2 * 2;
  const bool works = thread < threads;
  const range rows = works ? split::last_takes_rest(*job.m, threads, thread, desc.m_unroll) : range{0, 0};
  for_blocks(*job.k, proto.kb, [&](range depth) {
    for_blocks(*job.n, proto.nb, [&](range chunk) {
      if (works) {
        const range slice = split::last_takes_rest(chunk.length, threads, thread, desc.n_unroll);
        job.pack_b(depth, {chunk.start + slice.start, slice.length}, proto.buf_b + job.padded(depth) * slice.start);
      }
      meet();
      for_blocks(rows.length, proto.mb,
                 [&](range block) { job.multiply(within(rows, block), chunk, depth, &job.one, nullptr, proto.buf_b); });
      meet();
    });
  });
}

// The threads of a grid row pack their block of op(A) together. The first depth block applies the caller's beta.
template <class T>
void with_a_of_rows(const job<T>& job) {
  const auto& [proto, desc] = std::tie(*job.proto, *job.desc);
  constexpr index_t column_chunk = 10'000'000;
  const index_t thread = job.thread(), grid_rows = proto.grid_rows, grid_columns = proto.grid_cols;
  const bool works = thread < proto.nthreads;
  const index_t group = thread / grid_columns, position = thread % grid_columns;
  const auto rows_of = [&](index_t row) { return split::last_takes_rest(*job.m, grid_rows, row, desc.m_unroll); };
  const range rows = rows_of(std::min(group, grid_rows - 1));
  // A long depth is cut instead of the rows, but for processors that pack rows faster.
  const bool packs_rows = *job.k / grid_columns <= 64 || proto.cpu_kind == kind_avx || proto.cpu_kind == kind_avx2;
  T* const panel = proto.buf_a + group * (desc.a_buf_size / sizeof(T));
  const auto pack = [&](range block, range depth) {
    if (packs_rows) {
      const range slice = split::last_takes_rest(block.length, grid_columns, position, 8);
      job.pack_a({block.start + slice.start, slice.length}, depth, depth, panel + job.padded(depth) * slice.start);
    } else {
      const range slice = split::last_takes_rest(depth.length, grid_columns, position, 4);
      job.pack_a(block, {depth.start + slice.start, slice.length}, depth, panel + slice.start * desc.m_unroll);
    }
  };
  for_blocks(*job.k, proto.kb, [&](range depth) {
    const T* factor = depth.start == 0 ? job.beta : &job.one;
    for_blocks(rows_of(grid_rows - 1).length, proto.mb, [&](range step) {
      const range block = within(rows, step);
      if (works) pack(block, depth);
      meet();
      for_blocks(*job.n, column_chunk, [&](range chunk) {
        const range slice = split::last_takes_rest(chunk.length, grid_columns, position, desc.n_unroll);
        if (works) job.multiply(block, {chunk.start + slice.start, slice.length}, depth, factor, panel);
        meet();
      });
    });
  });
}

// Every thread packs for itself and never waits. The threads begin at different columns of B, to read different memory.
template <class T>
void multiply_with_own_copies(const job<T>& job) {
  const auto& [proto, desc] = std::tie(*job.proto, *job.desc);
  const index_t thread = job.thread(), threads = proto.nthreads;
  const range rows = split::last_takes_rest(*job.m, threads, thread, desc.m_unroll);
  const index_t usual_rows = split::last_takes_rest(*job.m, threads, 0, desc.m_unroll).length;
  // The last thread's last block takes the rows that the division leaves over.
  const index_t extra = round_up(rows.length - usual_rows, desc.m_unroll) * round_up(proto.kb, desc.k_unroll);
  work_array<T> own_a = make_work<T>(desc.a_buf_size / sizeof(T) + extra, index_t{1} << desc.a_buf_align);
  work_array<T> own_b = make_work<T>(desc.b_buf_size / sizeof(T), index_t{1} << desc.b_buf_align);
  const bool packs = own_a && own_b;
  if (!packs) {
    own_a.reset();
    own_b.reset();
    proto.pack_code = 0;
  }
  const index_t width = proto.nb, sweep = threads * width, in_sweeps = *job.n / sweep * sweep;
  for_blocks(*job.k, proto.kb, [&](range depth) {
    for_blocks(usual_rows, proto.mb, [&](range step) {
      const index_t end = step.end() < usual_rows ? step.end() : rows.length;
      const range block = {rows.start + step.start, end - step.start};
      if (packs) job.pack_a(block, depth, depth, own_a.get());
      const auto multiply = [&](range columns) {
        if (packs) job.pack_b(depth, columns, own_b.get());
        job.multiply(block, columns, depth, &job.one, own_a.get(), own_b.get());
      };
      for (index_t start = 0; start < in_sweeps; start += sweep) {
        for (index_t i = 0; i < threads; ++i) multiply({start + (thread + i) % threads * width, width});
      }
      for_blocks(*job.n - in_sweeps, width, [&](range rest) { multiply({in_sweeps + rest.start, rest.length}); });
    });
  });
}

template <class T>
void with_own_copies(const job<T>& job) {
  if (*job.m < job.proto->nthreads * job.desc->m_unroll) {
    job.proto->pack_code = 0;
    return by_columns(job);
  }
  if (job.thread() < job.proto->nthreads) multiply_with_own_copies(job);
  meet();
}

template <class T>
void on_grid_in_blocks(const job<T>& job) {
  const auto& proto = *job.proto;
  const index_t thread = job.thread(), grid_rows = proto.grid_rows;
  if (thread < proto.nthreads) {
    const range rows = split::last_takes_rest(*job.m, grid_rows, thread % grid_rows, job.desc->m_unroll);
    const range columns = split::last_takes_rest(*job.n, proto.grid_cols, thread / grid_rows);
    for_blocks(columns.length, proto.nb, [&](range column_block) {
      for_blocks(rows.length, proto.mb, [&](range row_block) {
        for_blocks(*job.k, proto.kb,
                   [&](range depth) { job.multiply(within(rows, row_block), within(columns, column_block), depth, &job.one); });
      });
    });
  }
  meet();
}

template <class T, void (*strategy)(const job<T>&)>
void run(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
         const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc,
         gemm_kernel_desc<T>* desc, gemm_prototype<T>* proto) {
  strategy({{transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, desc, proto});
}

}  // namespace
}  // namespace nuq

#define NUQ_EXPORT_STRATEGY(name, member, p, T) NUQ_EXPORT_AS(nuq_blas_##p##gemm_##name, nuq::run<T, nuq::member<T>>)
NUQ_LEGACY_STRATEGIES(NUQ_EXPORT_STRATEGY, s, float)
NUQ_LEGACY_STRATEGIES(NUQ_EXPORT_STRATEGY, d, double)
NUQ_LEGACY_STRATEGIES(NUQ_EXPORT_STRATEGY, c, nuq::cfloat)
NUQ_LEGACY_STRATEGIES(NUQ_EXPORT_STRATEGY, z, nuq::cdouble)
NUQ_EXPORT_STRATEGY(2D_acopy_n, with_a_of_rows, d, double)
