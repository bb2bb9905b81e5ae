// Factors with what callers may want beside them: the Schur complement of the rows that come last, inverted diagonal blocks, or
// their values on disk.

#include "direct_solver/chosen_rows/chunks.hpp"
#include "direct_solver/chosen_rows/drivers.hpp"
#include "direct_solver/factor/dynamic_loop.hpp"
#include "direct_solver/factor/of_record.hpp"
#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {
namespace {

// Runs the numerical factorisation phase for one matrix and leaves the factor in the caller's set,
// with its extras beside it. The run method first clears what an earlier factorisation left, then
// gets all memory, and only then factors, either in memory or panel by panel to disk. Pivot counts
// are collected per panel and added up at the end, so the chosen rows can be told apart from the
// others. Inverted diagonal blocks are made from finished panels only. Errors come back as
// statuses, and the set stays marked incomplete unless the end is reached.
template <class T, class I>
class phase_factorisation {
 public:
  // Dereferences record, set and extras at once, so none may be null. They are held by reference
  // and must outlive the object.
  explicit phase_factorisation(phase_call<I>& call)
      : call_(call), record_(*call.record), set_(*call.set), extras_(*call.extras), on_disk_(call.on_disk()) {}

  int run() {
    // Cleared before anything can fail, because sweeps refuse a set that isn't complete.
    set_.complete = false;
    if (call_.values == nullptr) return status::invalid;
    // Has to come before the extras are reset, since that clears paged.in_use, the sign that the
    // earlier factor stood on disk.
    if (on_disk_ || extras_.paged.in_use) set_.release_values();
    extras_ = {};
    record_factorisation<T, I> work(record_, set_, call_.threads);
    if (!allocate_values() || !work.allocate()) return status::out_of_memory;
    // Printed before the inverted blocks and the Schur complement get their room, so the figure
    // doesn't include them.
    if (call_.message_level == 1) report_memory();
    if (!allocate_inverted_blocks()) return status::out_of_memory;
    work.pivot_digits = call_.parameter(parameter::pivot_digits);
    factor_call<T, I> factorisation =
        work.call(static_cast<const T*>(call_.values), call_.pivoting_kind(), call_.message_level != 0 && call_.process == 0);
    if (const int error = add_schur_part(factorisation); error != status::done) return error;
    const work_array<pivot_counts> of_panels = make_work<pivot_counts>(record_.supernode_count);
    if (!of_panels) return status::out_of_memory;
    // After an error some panels may never have been reached, yet the loop below adds up all
    // entries, so each starts as an empty count.
    std::fill_n(of_panels.get(), record_.supernode_count, pivot_counts());
    factorisation.panel_counts = of_panels.get();
    pivot_counts counts;
    const std::int64_t result = on_disk_ ? factor_on_disk(factorisation, counts) : factor_in_memory(factorisation, counts);
    const I first_chosen = record_.first_last_panel();
    // Panels count from 1 and of_panels from 0. With 10 panels and first_chosen 8, panels 8, 9 and
    // 10 also go into replaced_chosen.
    for (I s = 1; s <= record_.supernode_count; ++s) {
      counts += of_panels[s - 1];
      if (s >= first_chosen) extras_.replaced_chosen += of_panels[s - 1].replaced;
    }
    // Opening the file sets in_use before any panel is factored. After a failure it must not send
    // a later solve to unfinished values.
    if (result != status::done) extras_.paged.in_use = false;
    if (result == status::done && call_.schur_mode() != 0) factorisation.schur.unscale(record_, set_);
    return finish_factor(set_, result, counts,
                         [&](int number, std::int64_t value) { call_.parameters[number] = static_cast<I>(value); });
  }

 private:
  bool allocate_values() {
    memory_use& memory = record_.memory;
    // On disk only the pivots get memory for the whole order here; the values go through buffers
    // whose length paged.open settles.
    if (!on_disk_) return allocate_factor<T>(record_, set_);
    return set_.pivots.allocate(record_.scalar_order, memory) && set_.column_pivots.allocate(record_.scalar_order, memory);
  }

  bool allocate_inverted_blocks() {
    // Having nothing to allocate is a success. Later steps test inverted_blocks itself to see
    // whether there is anything to invert.
    if (is_complex<T> || call_.parameter(parameter::inverted_blocks) != 1) return true;
    array<position>& start = extras_.inverted_start;
    if (!start.allocate(record_.supernode_count + std::int64_t{1}, record_.memory)) return false;
    start[0] = 0;
    for (I s = 0; s < record_.supernode_count; ++s) {
      const position width =
          record_.shape().before(record_.first_column[s + 1]) - record_.shape().before(record_.first_column[s]);
      // Each block is a full square. Widths 2 and 3 give the starts 0, 4 and 13, and the extra
      // last entry, 13, is the total to allocate.
      start[s + 1] = start[s] + width * width;
    }
    return extras_.inverted_blocks.template allocate<T>(start[record_.supernode_count], record_.memory);
  }

  void report_memory() const {
    constexpr double per_mb = 1.0 / (1 << 20);
    nuq_serv_printf_s("Memory allocated on phase %3d \t%4.4lf MB\n", +phase::factor,
                      static_cast<double>(record_.memory.now) * per_mb);
  }

  int add_schur_part(factor_call<T, I>& factorisation) {
    const int mode = call_.schur_mode();
    if (mode == 0) return status::done;
    const I panel = record_.first_last_panel(), first = record_.first_column[panel - 1];
    // Columns count from 1: with order 10 and 3 last rows the check below passes if their first
    // panel begins at column 8, as 10 - 8 + 1 = 3.
    const std::int64_t size = record_.last_rows;
    // Blocks would have to be taken apart.
    if (record_.order - first + 1 != size) return status::invalid;
    // Mode 1 leaves the last panels unfactored, so inversion has to stop before them and solves
    // must choose their part accordingly.
    extras_.lacks_last_rows = mode == 1;
    T* const values = static_cast<T*>(call_.x);
    factorisation.schur = {panel, first, static_cast<I>(size), values, mode == 2, nullptr};
    // The sparse form lives in the extras, so this branch returns before x is filled with zeros.
    if (call_.wants_sparse) {
      factorisation.schur.sparse = &extras_.schur;
      const bool has_memory = extras_.schur.template allocate<T>(factorisation.all, panel, first, static_cast<I>(size),
                                                                 is_unsymmetric(record_.kind), record_.memory);
      return has_memory ? status::done : status::out_of_memory;
    }
    if (values == nullptr || call_.process != 0) return status::done;
    run_team(paying_threads(call_.threads, 0, static_cast<double>(size * size) * sizeof(T)), [&](int rank, int team) {
      // The division rounds before the multiplication by size, so threads get whole runs of size
      // numbers without gaps. With size 10 and 4 threads, rank 1 clears runs 2 to 4, which are
      // numbers 20 to 49.
      std::fill(values + size * rank / team * size, values + size * (rank + 1) / team * size, T(0));
    });
    return status::done;
  }

  std::int64_t factor_in_memory(const factor_call<T, I>& factorisation, pivot_counts& counts) {
    const std::int64_t result = dynamic_loop<T, I>(factorisation).run(call_.threads, counts);
    if (result != status::done || !extras_.inverted_blocks) return result;
    const I panels = extras_.lacks_last_rows ? factorisation.schur.first_panel - 1 : record_.supernode_count;
    std::atomic<I> next{1};
    run_team(paying_threads_for(factorisation, call_.threads), [&](int, int) {
      // Each fetch_add hands out a panel once. Relaxed order is enough, because the counter
      // carries no data between threads and the panels were finished before this team started.
      for (I s; (s = next.fetch_add(1, std::memory_order_relaxed)) <= panels;) {
        invert(panel_of(factorisation.all, s), s, factorisation.rules);
      }
    });
    return result;
  }

  std::int64_t factor_on_disk(const factor_call<T, I>& factorisation, pivot_counts& counts) {
    if (const int error = extras_.paged.template open<T>(record_, call_.folder, call_.buffer_length); error != transfer::done) {
      return error;
    }
    // Inverts each panel as it is handed over, because afterwards the values stand on disk and a
    // loop as in factor_in_memory couldn't reach them.
    return paged_factorisation<T, I>(factorisation, extras_.paged).run(call_.threads, counts, [&](const panel<T, I>& p, I s) {
      if (extras_.inverted_blocks) invert(p, s, factorisation.rules);
    });
  }

  // What a forward sweep makes of the panel's own rows, for each unit vector.
  void invert(const panel<T, I>& p, I s, const factor_rules& rules) const {
    T* const to = extras_.inverted_blocks.template values<T>() + extras_.inverted_start[s - 1];
    std::fill_n(to, p.width * p.width, T(0));
    // Steps along the diagonal: for width 3 these are places 0, 4 and 8.
    for (position i = 0; i < p.width; ++i) to[i * (p.width + 1)] = 1;
    const blocks shape = record_.shape();
    const solve_rules forward(rules);
    // The sweep addresses rows by their place in the whole vector, so the pointer is moved back by
    // the rows before this panel. If 5 rows come before it, row 5 lands on to[0].
    panel_solve<T, I>(p, forward, shape).forward_own({to - shape.before(p.first_column), p.width, p.width});
  }

  phase_call<I>& call_;
  solver_record<I>& record_;
  factor_set<I>& set_;
  factor_extras<I>& extras_;
  bool on_disk_;
};

}  // namespace
}  // namespace nuq::solver

#define NUQ_PHASE_FACTOR(prefix, kind, T, I)                                                    \
  extern "C" std::int32_t prefix##pds_fct_omp_driver_##kind(nuq::solver::phase_call<I>* call) { \
    return nuq::solver::phase_factorisation<T, I>(*call).run();                                 \
  }
NUQ_FOR_EACH_PHASE_DRIVER(NUQ_PHASE_FACTOR)
