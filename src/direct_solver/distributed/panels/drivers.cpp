/*
 * Turns a long list of arguments, passed by position, into one shared_call, lets
 * shared_factorisation work on it with all processes of the communicator, and writes the status
 * and pivot counts back through the caller's pointers. Drivers with extra `Places` arguments also
 * hand over where the blocks of a block matrix lie. The table at the end holds the address of each
 * driver's `run`, which is how assembly code gets to them.
 */
#include "direct_solver/distributed/panels/drivers.hpp"

#include "direct_solver/distributed/panels/factorisation.hpp"

namespace nuq::solver::driver {
namespace {

template <class T, class I>
void set_blocks(factor<T, I>&) {}
// Takes the five extra positions of a block driver. The last is accepted only to match the
// argument list.
template <class T, class I>
void set_blocks(factor<T, I>& all, const position* value_start, const position* row_offset, const position* entry_offset,
                const position* scalar_start, const position*) {
  all.places = {value_start, row_offset, entry_offset};
  all.shape.start = scalar_start;
}

}  // namespace

// Unnamed parameters keep the later ones in their positions. Sizes and options are read on every
// process, but `smallest_pivot`, `update_count` and `done` are dereferenced here only on process
// 0.
template <class T, class I, class... Places>
void processes_driver<T, I, Places...>::run(
    void** store, const void*, const I* entry_column, const T* a, const void*, const I* n, const I* panels, const int64_t*,
    const void*, const int64_t* row_start, const I* rows, const int64_t* column_start, T* l, int64_t* maps, int64_t* places,
    const I* work_length, T* work, const I*, const int64_t* update_start, const I* column_panel, const I* first_column,
    I* pivots, const I* map_start, const int64_t* map_target, const I* map_source, const I* permutation, const void*,
    const I* tree, const I* leaves, const I* prints, I* status, const int64_t*, const int64_t* u_column_start, T* u,
    const I* u_map_start, const int64_t* u_map_target, I* column_pivots, I* replaced, const real_of<T>* smallest_pivot,
    const real_of<T>* scaling, const I* pivoting, const I* scales, I* positive, I* negative, const I* map_scale_index,
    const int64_t* update_count, I* done, const int64_t* target_start, const I* target_column, const I* target_rows,
    const I* update_source, const I* update_rows, const I* unsymmetric, const I* factor_kind, const I* conj_sign,
    const I* matrix, const I* block_size, const std::int32_t* communicator, Places... of_blocks) {
  // The communicator comes as a Fortran handle and must become a C one before a group can be made
  // of it.
  const distributed::group all(nuq_serv_get_mpi_wrappers()->comm_f2c(communicator));
  const bool is_root = all.rank() == 0, is_lu = *unsymmetric == 1, is_scaled = *scales > 0 && *factor_kind == other_factor;
  pivot_counts counts;
  // Stays as the answer if the group cannot be used, since then nothing below runs.
  std::int64_t result = status::out_of_memory;
  if (all) {
    // The parts for U are null unless the factorisation is LU. `*panels > 0` is tested before
    // `done[0]`, which need not exist without panels. The work length is widened before it is
    // multiplied: 1000 with blocks of 3 gives 9000 values.
    shared_call<T, I> call{
        {
            .all = {{*panels, first_column, row_start, rows, column_start, is_lu ? u_column_start : nullptr},
                    l,
                    is_lu ? u : nullptr,
                    pivots,
                    column_pivots,
                    {*block_size},
                    {}},
            .order = *n,
            .rules = {is_lu, static_cast<int>(*factor_kind), *conj_sign, *pivoting},
            .smallest_pivot = is_root ? *smallest_pivot : 0,
            .entries = {map_start, map_target, map_source, map_scale_index, u_map_start, u_map_target, entry_column},
            .from = {a, is_scaled ? scaling : nullptr, is_root && *panels > 0 && done[0] != 0},
            .permutation = permutation,
            .updates = {update_start, update_source, update_rows},
            .order_of_work = nullptr,
            .done = done,
            .total_work = 0,
            .prints = *prints != 0,
            .schur = {},
            .matrix_diagonal = nullptr,
            .factor_diagonal = nullptr,
            .maps = maps,
            .places = places,
            .work = work,
            .work_length = position{*work_length} * *block_size * *block_size,
        },
        process_store(store),
        *matrix,
        sizeof...(Places) > 0,
        column_panel,
        {target_start, target_column, target_rows},
        is_root ? *update_count : 0,
        {tree, *leaves},
    };
    // Only process 0 sets the positions, while the flag `sizeof...(Places) > 0` in the call tells
    // every process that there are blocks.
    if constexpr (sizeof...(Places) > 0) {
      if (is_root) set_blocks(call.all, of_blocks...);
    }
    // No more threads than rows: 16 available and n = 3 gives 3. The inner maximum keeps the upper
    // bound at 1 for n = 0, as clamp needs bounds in order.
    const int threads = static_cast<int>(std::clamp<std::int64_t>(nuq_serv_get_max_threads(), 1, std::max<I>(*n, 1)));
    // Any negative result is reported below as out of memory; zero and positive ones pass
    // unchanged.
    result = shared_factorisation<T, I>(call, all).run(threads, counts);
  }
  *status = static_cast<I>(result < 0 ? +status::out_of_memory : result);
  *replaced = static_cast<I>(counts.replaced);
  *negative = static_cast<I>(counts.negative);
  *positive = static_cast<I>(counts.positive);
}

}  // namespace nuq::solver::driver

// drivers.S reads it by position.
extern "C" constinit const struct {
// Makes one member per entry of drivers.def, initialised with that driver's address. The order
// there is the layout of the table, so an entry added or moved shifts those behind it, and
// drivers.S has to follow.
#define K(name, driver_type, T, I) \
  decltype(nuq::solver::driver::driver_type<T, I>::run)* name = nuq::solver::driver::driver_type<T, I>::run;
#include "direct_solver/distributed/panels/drivers.def"
#undef K
} nuq_panel_drivers{};
