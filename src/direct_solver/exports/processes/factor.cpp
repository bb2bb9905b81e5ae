/*
 * Factors one matrix together with the other processes of a communicator. The driver makes a group
 * from the communicator, packs its arguments into a shared_call and hands both to
 * shared_factorisation. What only process 0 has, such as the pivot limit, the number of updates
 * and the places of blocks, is read there alone. Any negative result reaches the caller as the one
 * status for failure.
 */
#include "direct_solver/exports/processes/factor.hpp"

#include "direct_solver/exports/factor/arguments.hpp"
#include "direct_solver/processes/panels/factorisation.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::driver {

template <class T, class I, class... Places>
void processes_driver<T, I, Places...>::run(
    void** store, const void*, const I* entry_column, const T* a, const void*, const I* n, const I* panels, const int64_t*,
    const void*, const int64_t* row_start, const I* rows, const int64_t* column_start, T* l, int64_t* maps, int64_t* places,
    const I* work_length, T* work, const I* has_updates, const int64_t* update_start, const I* column_panel,
    const I* first_column, I* pivots, const I* map_start, const int64_t* map_target, const I* map_source, const I* permutation,
    const void*, const I* tree, const I* leaves, const I* prints, I* status, const int64_t*, const int64_t* u_column_start,
    T* u, const I* u_map_start, const int64_t* u_map_target, I* column_pivots, I* replaced, const real_of<T>* smallest_pivot,
    const real_of<T>* scaling, const I* pivoting, const I* scales, I* positive, I* negative, const I* map_scale_index,
    const int64_t* update_count, I* done, const int64_t* target_start, const I* target_column, const I* target_rows,
    const I* update_source, const I* update_rows, const I* unsymmetric, const I* factor_kind, const I* conj_sign,
    const I* matrix, const I* block_size, const std::int32_t* communicator, Places... of_blocks) {
  const distributed::group all(nuq_serv_get_mpi_wrappers()->comm_f2c(communicator));
  const bool is_root = all.rank() == 0;
  pivot_counts counts;
  // Stays the result if no group could be made or the blocks are refused.
  std::int64_t result = status::out_of_memory;
  // No blocks of blocks, as elsewhere. Everyone must find the same, and only process 0 has the places of blocks.
  const bool knows_blocks = sizeof...(Places) == 0 || *block_size <= 1;
  if (all && knows_blocks) {
    // call_from reads the limit through its pointer on every process, so the others need something
    // to point to.
    const real_of<T> unknown = 0;
    // The places of blocks are left out of call_from, because the other processes don't have them.
    // They only learn from the flag below that blocks differ in size.
    shared_call<T, I> call{
        call_from(entry_column, a, n, panels, row_start, rows, column_start, l, maps, places, work_length, work, has_updates,
                  update_start, first_column, pivots, map_start, map_target, map_source, permutation, prints, u_column_start, u,
                  u_map_start, u_map_target, column_pivots, is_root ? smallest_pivot : &unknown, scaling, pivoting, scales,
                  map_scale_index, done, update_source, update_rows, unsymmetric, factor_kind, conj_sign, block_size),
        process_store(store),
        *matrix,
        sizeof...(Places) > 0,
        column_panel,
        {target_start, target_column, target_rows},
        is_root ? *update_count : 0,
        {tree, *leaves},
    };
    // Both the first element of done and the block arrays hold input on process 0 only.
    if (is_root) {
      call.from.blocks_by_row = *panels > 0 && done[0] != 0;
      set_blocks(call.all, of_blocks...);
    }
    // At least one thread and no more than the matrix has columns: 16 threads for an order of 4
    // become 4. The inner maximum keeps the upper bound from falling below the lower one when the
    // order is 0.
    const int threads = static_cast<int>(std::clamp<std::int64_t>(nuq_serv_get_max_threads(), 1, std::max<I>(*n, 1)));
    // All processes of the group have to get here, as they work on the panels together. A result
    // below 0, say -1, is written as -2, while a row number passes unchanged.
    result = shared_factorisation<T, I>(call, all).run(threads, counts);
  }
  *status = static_cast<I>(result < 0 ? +status::out_of_memory : result);
  counts.write_to(replaced, negative, positive);
}

}  // namespace nuq::solver::driver

#define K(name, driver_type, T, I) NUQ_EXPORT_AS(name, nuq::solver::driver::driver_type<T, I>::run)
#include "direct_solver/exports/processes/factor.def"
#undef K
