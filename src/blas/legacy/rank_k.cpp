/*
 * Updates the upper or lower triangle of C for syrk, herk, syr2k, her2k and gemmt. Each entry
 * turns its arguments into an update object, then picks a layout by size, type, processor and
 * reproducibility setting. Layouts in blocks cut the triangle into diagonal blocks for the kernel
 * and rectangles for general products; these do not overlap in C, so the threads write without
 * locks. Slices of k do overlap, so they go through buffers that are added to C after the team has
 * ended.
 */
#include "blas/legacy/rank_k.hpp"

#include "blas/exports.hpp"
#include "blas/kernels.hpp"
#include "blas/legacy/rank_2k_choice.hpp"
#include "blas/level2/gate.hpp"
#include "blas/level3/rank_k/partial_triangles.hpp"
#include "blas/threads.hpp"
#include "threading/processor.hpp"
#include "threading/reproducibility.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

template <class T, operation_code operation>
int threads_for(const triangle_update<T, operation>& u) {
  // The triangle is about half of an n by n product, hence the division by 2.
  return blas_threads(u.products * product_work<T>(u.n, u.n, u.k) / 2);
}

// Each thread takes an equal block of the diagonal. What lies beside the blocks is left to the threaded product.
template <class Update>
void update_in_even_blocks(const Update& u, int threads) {
  // The team may turn out smaller than `threads`. Rank 0 alone notes its size, so that the loop
  // after the region cuts n exactly as the threads did.
  int parts = 1;
  run_team(threads, [&](int rank, int size) {
    if (rank == 0) parts = size;
    const range block = split::last_takes_rest(u.n, size, rank);
    if (block.length > 0) u.diagonal_block(block).run_kernel();
  });
  // The last block has nothing beyond it. With n = 100 in 4 parts and 'U', the rectangles are 25
  // rows by 75, 50 and 25 columns, each to the right of its block; with 'L' they lie below it.
  for (int part = 0; part + 1 < parts; ++part) {
    const range block = split::last_takes_rest(u.n, parts, part), rest{block.end(), u.n - block.end()};
    if (block.length < 1) continue;
    u.uplo == 'U' ? u.rectangle(block, rest, driver::gemm) : u.rectangle(rest, block, driver::gemm);
  }
}

// The triangle's part of some columns: a block on the diagonal and the strip above or below it.
template <class Update>
void update_columns(const Update& u, range columns) {
  if (columns.length < 1) return;
  u.diagonal_block(columns).run_kernel();
  u.rectangle(u.uplo == 'U' ? range{0, columns.start} : range{columns.end(), u.n - columns.end()}, columns, xgemm);
}

// Twice as many blocks as threads: each gets one with a long strip and one with a short strip.
template <class Update>
void update_in_paired_blocks(const Update& u, int threads) {
  run_team(threads, [&](int rank, int size) {
    if (size == 1) return u.run_kernel();
    // The two numbers add up to 2 * size - 1, so each block is taken once: of 4 threads, rank 0
    // gets blocks 0 and 7, rank 3 gets 3 and 4.
    for (const int block : {rank, 2 * size - 1 - rank}) {
      update_columns(u, split::paired_block(u.n, 2 * size, block, column_slope(&u.uplo)));
    }
  });
}

// A small triangle of a long product: every thread forms the whole triangle for its share of k.
template <class T>
bool update_in_slices_of_k(const triangle_update<T, op_syrk>& u, int threads) {
  // For n = 100 this takes k of 2000 or more. False means that C is untouched, also when the
  // buffers cannot be had, so the caller can go on to another layout.
  if (u.k < 20 * u.n || u.n < 16 || u.n > 499 || threads < 2) return false;
  const work_array<T> work = make_work<T>((threads - 1) * u.n * u.n);
  if (nuq_serv_check_ptr_and_warn(work.get(), "syrk")) return false;
  int slices = 1;
  run_team(threads, [&](int rank, int size) {
    if (rank == 0) slices = size;
    auto slice = u.slice_of_k(split::last_takes_rest(u.k, size, rank));
    // Rank 0 works on C itself and so applies the caller's beta just once. The others start from
    // zero in an n by n buffer each, rank 1 in the first one: 8 threads need 7 buffers.
    if (rank > 0) {
      slice.beta = 0;
      slice.c = work.get() + (rank - 1) * u.n * u.n;
      slice.ldc = u.n;
    }
    slice.run_kernel();
  });
  if (slices > 1) add_partial_triangles(u.uplo == 'U', u.n, {0, u.n}, u.c, u.ldc, work.get(), slices - 1);
  return true;
}

// Leaves only additions to the kernels, and nothing where alpha is 0.
template <class Update>
void apply_beta(Update* u) {
  const auto beta = u->beta.real();
  for (index_t j = 0; j < u->n; ++j) {
    auto* column = u->c + j * u->ldc;
    const index_t first = u->uplo == 'U' ? 0 : j, end = u->uplo == 'U' ? j + 1 : u->n;
    for (index_t i = first; i < end; ++i) {
      // Zero is stored, not multiplied, so that a NaN or infinity in the old C does not survive a
      // beta of 0.
      if (beta == 0)
        column[i] = 0;
      else
        column[i] *= beta;
    }
    // The diagonal of a Hermitian matrix is real, whatever the caller left in the imaginary parts.
    column[j].imag(0);
  }
  u->beta = 1;
}

// The layout depends on the number of threads alone.
template <class Update>
void update_reproducibly(Update u) {
  if (u.leaves_c_alone()) return;
  if constexpr (Update::is_hermitian) {
    // Scaling comes before the test for nothing to add: with alpha 0, C must still be multiplied
    // by beta. It changes `u`, which is therefore taken by value.
    apply_beta(&u);
    if (u.nothing_to_add()) return;
  }
  const int threads = u.n <= 16 ? 1 : threads_for(u);
  threads <= 1 ? u.run_kernel() : update_in_even_blocks(u, threads);
}

template <class T, operation_code operation>
void update_small(const triangle_update<T, operation>& u) {
  if constexpr (operation == op_herk)
    return u.pass_to(xherk_pst);
  else {
    if constexpr (!is_complex<T>) {
      if (u.n == 4) return u.pass_to(xsyrk_4k);
    }
    u.pass_to(xsyrk_pst);
  }
}

template <class T, operation_code operation>
void rank_k(const triangle_update<T, operation>& u) {
  if (equal_on_older_processors(reproducibility::instructions()) || nuq_serv_cpu_detect() < processor::older) {
    return update_reproducibly(u);
  }
  if (u.n == 4) return update_small(u);
  const int threads = threads_for(u);
  if constexpr (!is_complex<T>) {
    // Tried before the test for small n, which would catch many of these shapes: n = 100 on 16
    // threads is below 8 * 16, yet with k = 2000 it is cut along k. Real types arrive as op_syrk
    // only, which is what the function accepts.
    if (update_in_slices_of_k(u, threads)) return;
  }
  if (8 * threads > u.n) return update_small(u);
  threads <= 1 ? u.run_kernel() : update_in_paired_blocks(u, threads);
}

template <class T>
bool strips_pay(const triangle_update<T, op_syr2k>& u, int threads) {
  using namespace reproducibility;
  const int wanted = instructions();
  // Under any other setting the update keeps to the layout of update_reproducibly.
  if (wanted != off && wanted != avx && wanted != avx2) return false;
  // For example, float factors as stored with k = 80 on 14 threads of an avx2 processor match the
  // row for 14 to 27 threads: n = 4000 is within its limit of 5000 and gives true, n = 6000 gives
  // false.
  return rank_2k_in_strips<T>({u.uplo == 'U', u.transa == 'N', u.n, u.k}, nuq_serv_cpu_detect(), threads);
}

template <class T>
void legacy_syrk(auto... arguments) {
  rank_k(rank_k_update<op_syrk>(arguments...));
}

template <class T>
void legacy_herk(auto... arguments) {
  rank_k(rank_k_update<op_herk>(arguments...));
}

template <class T>
void legacy_syr2k(auto... arguments) {
  const auto u = rank_2k_update<op_syr2k>(arguments...);
  if constexpr (!is_complex<T>) {
    if (u.leaves_c_alone()) return;
    if (u.k == 0) return u.run_kernel();
    const int threads = u.n <= 16 ? 1 : threads_for(u);
    if (threads > 1 && strips_pay(u, threads)) return update_in_paired_blocks(u, threads);
  }
  update_reproducibly(u);
}

template <class T>
void legacy_her2k(auto... arguments) {
  update_reproducibly(rank_2k_update<op_her2k>(arguments...));
}

template <class T>
void legacy_gemmt(auto... arguments) {
  const auto u = gemmt_update<T>(arguments...);
  if (u.n < 1) return;
  const int threads = threads_for(u);
  if (threads <= 1) return u.run_kernel();
  // Cut by the number of threads asked for, not by the size of the team, into column ranges of
  // about equal area in the triangle.
  run_parts(threads, threads,
            [&](long part) { update_columns(u, split::equal_areas(u.n, u.n, threads, part, column_slope(&u.uplo))); });
}

}  // namespace

}  // namespace nuq

NUQ_EXPORT_SDCZ(, syrk_omp_driver_v1, legacy_syrk)
NUQ_EXPORT_CZ(, herk_omp_driver_v1, legacy_herk)
NUQ_EXPORT_SDCZ(, syr2k_omp_driver_v1, legacy_syr2k)
NUQ_EXPORT_CZ(, her2k_omp_driver_v1, legacy_her2k)
NUQ_EXPORT_SDCZ(, gemmt_omp_driver_v1, legacy_gemmt)
