/*
 * Keeps a factor's panels in a store on disk and solves with them from there. Each call makes a
 * short-lived disk_phases, which ties the call's system, record and kept factor to the one
 * disk_factor that lasts from call to call. A factorisation opens the store or begins changes in
 * it, runs through buffers and leaves its outcome in the kept factor. A solve needs that factor
 * complete and reads panels through buffers of its own.
 */
#include "direct_solver/call/on_disk.hpp"

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/disk/disk_factor.hpp"
#include "direct_solver/disk/factorisation_buffers.hpp"
#include "direct_solver/disk/solve_steps.hpp"
#include "direct_solver/factor/equilibrate.hpp"
#include "direct_solver/factor/of_record.hpp"
#include "direct_solver/solve/permuted_solve.hpp"
#include "threading/paying_threads.hpp"

namespace nuq::solver {

const char* folder_for_factors() {
  // The first variable that is set and not empty wins: an empty one counts as unset, and the next
  // is asked.
  for (const char* name : {folder_variable, "TMPDIR"}) {
    const char* const value = std::getenv(name);
    if (value != nullptr && *value != 0) return value;
  }
  return P_tmpdir;
}

std::int64_t memory_for_buffers() {
  const char* const value = std::getenv(memory_variable);
  // Megabytes become bytes: "512" gives 536870912. Text that doesn't begin with a number gives 0,
  // and so do negative numbers: both mean the usual amount.
  return value != nullptr ? std::max<std::int64_t>(std::strtoll(value, nullptr, 10), 0) << 20 : 0;
}

namespace {

template <class T, class I>
class disk_phases {
 public:
  disk_phases(const factor_solve_call<T, I>& call, disk_factor<I>& disk)
      : call_(call),
        system_(call.system),
        record_(system_.record),
        set_(system_.factors[call.factor_number - 1]),
        disk_(disk) {}

  int factor() {
    // Set before anything can fail: after an early return, solve() refuses the factor instead of
    // reading panels of which some may be old.
    set_.complete = false;
    if (call_.refuses_nan && system_.has_nan(call_.values)) return status::stopped;
    disk_.store.forget_errors();
    // Without a store nothing has been opened yet, or open() has failed and left disk_ empty.
    // Later factorisations keep the store and its plan.
    const int error = disk_.record.store == nullptr ? open() : as_status(disk_.store.begin_changes(folder_for_factors()));
    if (error != status::done) return error;
    factorisation_buffers<T, I> buffers(record_, disk_);
    if (!buffers.allocate(call_.threads)) return status::out_of_memory;
    const int found = equilibrate_unless_limited(system_, set_, call_.values, call_.smallest_pivot);
    if (found != status::done) return found;
    pivot_counts counts;
    ooc_factor_call<T, I> call =
        buffers.call(call_.values, system_.columns.data(), call_.rules.pivoting, call_.limits(), call_.prints_progress, counts);
    call.scaling = record_.template scaling_of<real_of<T>>(set_);
    std::int64_t result = ooc_factorisation<T, I>(call).run();
    if (result == status::invalid) result = status::stopped;  // by the progress handler, at the beginning or the end
    if (call_.smallest_pivot == nullptr) allow_overflow(set_, record_, call_.values, counts);
    set_.pivoting = call_.rules.pivoting;
    return as_status(finish_factor(set_, result, counts));
  }

  int solve() const {
    if (!set_.complete) return status::invalid;
    const solve_part<I> part(call_.step, record_.supernode_count);
    return permuted_solve<T, I>(record_, set_, call_.rules, call_.threads)
        .run(
            part, call_.columns, call_.b, call_.x, [&](const columns_view<T>& x) { return solve(part, x); },
            factor_reads::disk);
  }

 private:
  // The first factorisation. Other factors of the system may still need its lists.
  int open() {
    std::int64_t needed = 0;
    const int error = disk_.template open<T>(record_, folder_for_factors(), memory_for_buffers(), needed);
    if (error != status::done) {
      // Back to the state of a new object, so that the next factorisation tries to open again.
      disk_ = {};
      // Rounded down, then one more: 300 megabytes and a byte give 301, and so do exactly 300.
      if (needed > 0) nuq_serv_printf_s("%s must be at least %lld\n", memory_variable, (needed >> 20) + 1LL);
      return as_status(error);
    }
    if (system_.factor_count == 1) release_lists();
    return status::done;
  }

  // Has to wait until disk_.open() is through, which gets the whole record. first_column and
  // column_start must stay: each solve reads them.
  void release_lists() {
    for (array<I>* list : {&record_.rows, &record_.map_source, &record_.map_scale_index, &record_.update_source,
                           &record_.update_rows, &record_.has_updates, &record_.order_of_work, &record_.entry_column}) {
      list->release();
    }
    record_.map_target.release();
    record_.u_map_target.release();
    record_.update_start.release();
  }

  // Buffers are the solve's own, so that others can run at the same time.
  int solve(const solve_part<I>& part, const columns_view<T>& x) const {
    const buffer_lengths& lengths = disk_.plan.buffer;
    const work_array<I> rows = make_work<I>(lengths[0]);
    const work_array<T> values = make_work<T>(lengths[1]), u_values = make_work<T>(lengths[2]);
    // One stretch of solve_length for each right-hand side: a length of 1000 and 3 columns take
    // 3000 numbers.
    const work_array<T> work = make_work<T>(disk_.record.solve_length * x.count);
    if (!rows || !values || !u_values || !work) return status::out_of_memory;
    disk_.store.forget_errors();
    solve_rules rules = call_.rules;
    // The panels hold what the factorisation's pivoting has left, so a solve follows that, even if
    // its own call asks for another kind.
    rules.pivoting = set_.pivoting;
    const ooc_factor_call<T, I> panels{.record = &disk_.record,
                                       .rules = rules,
                                       .panels = record_.supernode_count,
                                       .first_column = record_.first_column.data(),
                                       .column_start = record_.column_start.data(),
                                       .row_buffer = rows.get(),
                                       .value_buffer = values.get(),
                                       .u_value_buffer = u_values.get(),
                                       .pivots = disk_.pivots.data(),
                                       .column_pivots = disk_.column_pivots.data(),
                                       .solve = rules};
    disk_solve<T, I> solve(panels, lengths, x, work.get(), disk_.record.solve_length);
    const double stored = static_cast<double>(record_.value_count + record_.u_value_count);
    const int threads =
        paying_threads(call_.threads, 4 * stored * static_cast<double>(x.count), 2 * stored * static_cast<double>(sizeof(T)));
    // A step that covers a part of the solve has empty ranges for the other sweeps, which are then
    // left out.
    return as_status(solve.run({!part.forward.empty(), !part.diagonal.empty(), !part.backward.empty()}, threads));
  }

  const factor_solve_call<T, I>& call_;
  kept_system<I>& system_;
  solver_record<I>& record_;
  kept_factor<I>& set_;
  disk_factor<I>& disk_;
};

template <class T, class I>
class factor_on_disk : public factor_elsewhere {
 public:
  int factor(const void* call) override { return phases(call).factor(); }
  int solve(const void* call) override { return phases(call).solve(); }

 private:
  disk_phases<T, I> phases(const void* call) { return {*static_cast<const factor_solve_call<T, I>*>(call), disk_}; }

  disk_factor<I> disk_;
};

}  // namespace

template <class T, class I>
std::unique_ptr<factor_elsewhere> new_factor_on_disk() {
  // Null where memory is short, which kept_factor::move_to() turns into false.
  return std::unique_ptr<factor_elsewhere>(new (std::nothrow) factor_on_disk<T, I>);
}

#define NUQ_ON_DISK(T, I) template std::unique_ptr<factor_elsewhere> new_factor_on_disk<T, I>();
NUQ_EACH_FACTOR(NUQ_ON_DISK)
#undef NUQ_ON_DISK

}  // namespace nuq::solver
