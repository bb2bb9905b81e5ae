/*
 * Takes a described update to the threads that carry it out. update_triangle drops calls that
 * would leave C as it is and chooses between the engine and the older drivers. update_on_engine
 * settles the number of threads, and every thread that works then plans for itself, reaches the
 * same plan from the same arguments, and adds one or two products in that way.
 */
#pragma once

#include <nuq/service.h>

#include "blas/gemm/engine/region.hpp"
#include "blas/gemm/thread_count.hpp"
#include "blas/legacy/rank_k.hpp"
#include "blas/level3/rank_k/engine.hpp"

// Updates of a triangle, from the caller's arguments to the way that suits them.
namespace nuq {

template <class T>
void run_in_way(triangle_way way, const triangle_product<T>& product, const thread_info& ti, const kernel_info<T>& ki,
                shared_pieces* loose) {
  // All threads of the team must arrive with the same way, since shared_a and split_k meet at
  // barriers inside.
  switch (way) {
    case triangle_way::columns: return update_own_columns(product, ti, ki);
    case triangle_way::shared_a: return update_with_shared_a<T>(product, ti, ki, loose);
    case triangle_way::split_k: return update_in_slices_of_k(product, ti, ki);
  }
}

template <class T, operation_code operation>
triangle_product<T> product_of(const triangle_update<T, operation>& u, const factors<T>& f, T beta) {
  triangle_product<T> product{make_level3_params(operation, {nullptr, &u.uplo, nullptr, &u.transa, &u.transb}, f.alpha, beta),
                              make_matrix(&u.transa, u.n, u.k, f.a, f.lda), make_matrix(&u.transb, u.k, u.n, f.b, f.ldb),
                              make_matrix("N", u.n, u.n, u.c, u.ldc)};
  product.c.flags |= triangle_flag(&u.uplo);
  return product;
}

// A working thread's share of the one or two products. Both write the same triangle, so the second waits for the first, unless
// the thread's columns are its own.
template <class T, operation_code operation>
void add_products(const triangle_update<T, operation>& u, triangle_way way, const thread_info& ti, nuq_barrier* between,
                  shared_pieces* loose) {
  const triangle_product<T> first = product_of(u, u.terms[0], u.beta);
  kernel_info<T> ki;
  // One preparation serves both products, which agree in letters, sizes and C and differ only in
  // alpha and in which matrix comes first.
  prepare_kernel(first.params, first.a, first.b, &first.c, ti, &ki);
  run_in_way(way, first, ti, ki, loose);
  if constexpr (triangle_update<T, operation>::products == 2) {
    if (way != triangle_way::columns) nuq_barrier_wait(between, ti.index, ti.team);
    // The first product has already scaled C, so this one passes 1. With beta = 2 again, C would
    // end as 4 * C + 2 * first + second.
    run_in_way(way, product_of(u, u.terms[1], T{1}), ti, ki, loose);
  }
}

template <class T, operation_code operation>
void update_on_engine(const triangle_update<T, operation>& u) {
  if (u.n <= 16 && u.k <= 16) return u.run_kernel();  // not worth asking for threads
  const int cpu_class = nuq_serv_cpu_detect(), available = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS);
  // k may be 0 when C is only scaled, and the choice is then made as for k = 1.
  const int threads = choose_team<T>(cpu_class, available, u.n, u.n, std::max<index_t>(u.k, 1)).team;
  if (threads <= 1 || update_fits_one_thread<T>(cpu_class, u.n, u.k)) return u.run_kernel();
  thread_info ti;
  initialize_thread_info(&ti, cpu_class, threads, threads);
  shared_pieces loose;
  run_engine_team(ti, [&](thread_info& mine, const subset_records& subsets) {
    if (mine.team == 1) return u.run_kernel();
    // A zero alpha counts as k = 0 here, which leads to the columns' way, the one that scales C
    // without reading the factors.
    const triangle_plan plan = plan_update<T>(operation, cpu_class, mine.team, u.n, u.nothing_to_add() ? 0 : u.k);
    if (mine.index >= plan.team) return;
    // Set before any work is shared out, because column shares and barriers count by it. For n =
    // 20, k = 200 and a team of 16 the plan keeps 10 threads: indices 10 to 15 have left above,
    // and a barrier for 16 would wait for them forever.
    mine.team = plan.team;
    mine.partition = plan.way == triangle_way::split_k ? partition_k : partition_n;
    mine.copy = plan.way == triangle_way::shared_a ? copy_shared_a : copy_none;
    mine.subset0_buffers = subsets.buffers;
    mine.subset0_barrier = subsets.barriers;
    add_products(u, plan.way, mine, subsets.barriers + 1, &loose);
  });
}

template <class T, operation_code operation>
void update_triangle(const triangle_update<T, operation>& u) {
  if (u.leaves_c_alone()) return;
  nuq_blas_get_kernel_api_version() == 2 ? update_on_engine(u) : run_legacy_driver(u);
}

}  // namespace nuq
