// The factorisation of a matrix that never stands in one place.

#include "direct_solver/call/parameters.hpp"
#include "direct_solver/factor/of_record.hpp"
#include "direct_solver/factor/team.hpp"
#include "direct_solver/processes/analysis/together.hpp"
#include "direct_solver/processes/panels/levels.hpp"
#include "direct_solver/processes/panels/node_buffers.hpp"
#include "direct_solver/processes/spread/disk_room.hpp"
#include "direct_solver/processes/spread/drivers.hpp"
#include "direct_solver/processes/spread/schur.hpp"

namespace nuq::solver {
namespace {

// Factors the panels that this process owns while the other processes do the same with theirs, and
// leaves all of them with the same status and pivots. One object serves one call of run(): the
// constructor fixes the threads, run() allocates, and a level_walk does the numeric work with the
// update targets and node buffers held here. After that the disk is finished, the pivots are
// shared and the Schur complement is collected. Many of these steps are collective, so each
// process has to reach them in the same order, even one that has failed itself.
template <class T, class I>
class spread_factorisation {
 public:
  explicit spread_factorisation(distributed_record<I>& record)
      : record_(record),
        whole_(record.whole),
        all_(record.processes),
        threads_(threads_for(record)),
        own_(whole_, whole_.factored, threads_),
        schur_(record) {}

  int run() {
    if (record_.prints_memory) report_memory();
    const process_tree<I> tree = record_.tree();
    const kept_panels<T, I> kept = record_.template kept<T>();
    const position run = length_of_runs();  // everyone has to ask
    // The chain stops at the first failure, which is why the run length, a reduction over all
    // processes, is found before it. The status is then agreed on, so that all leave together if
    // one lacks memory.
    const bool has_memory =
        own_.allocate() && targets_.build(whole_) && buffers_.allocate(tree, kept.all, run) && allocate_for_chunks();
    const int own_status = has_memory ? schur_.prepare() : status::out_of_memory;
    if (const int error = agree_on(record_, own_status); error != status::done) return error;

    const call_parameters<I> given(whole_.parameters);
    own_.pivot_digits = given[parameter::pivot_digits];
    process_call<T, I> call{own_.call(nullptr, given.pivoting_of(whole_.kind), record_.prints), kept};
    call.permutation = nullptr;
    if (record_.on_disk) {
      call.waiting = &record_.waiting;
      call.most_sent = disk_room<T, I>(record_).panels_to_send(threads_);
      // Each panel's position begins at the start of its update list. Both pointers name the same
      // array, so progress made through one is seen through the other.
      if (reached_) {
        std::copy_n(call.updates.start, whole_.supernode_count, reached_.data());
        call.reached = reached_.data();
        call.next_update = reached_.data();
      }
    }
    call.schur = schur_.part();
    call.total_work = call.own_work();
    const target_lists<I> targets = targets_.lists();
    level_walk<T, I> walk(call, tree, targets, whole_.column_supernode.data(), *record_.groups, buffers_.l(), buffers_.u());
    pivot_counts counts;
    std::int64_t result = distributed::agree(all_, walk.run(threads_, counts));
    // Runs after a failed walk too, since the others wait in it; a disk failure replaces the
    // earlier result.
    if (record_.on_disk && !finish_disk()) result = status::disk_failed;
    share_pivots(kept, counts);
    schur_.collect();
    return finish_factor(whole_.factored, result, counts, [&](int number, std::int64_t value) {
      if (!is_positive(whole_.kind)) given.report(number, value);
    });
  }

 private:
  // Static, because the constructor calls it before the members that need the number exist. On
  // disk the slots limit it: with 10 panels held and several processes, (10 - 1) / 2 gives at most
  // 4 threads.
  static int threads_for(distributed_record<I>& record) {
    const int threads = paying_threads_for(record.whole.structure(), 1, sizeof(T), static_cast<int>(record.threads));
    return record.on_disk ? disk_room<T, I>(record).threads_to_factor(threads) : threads;
  }

  // Of other processes' runs, as much as there is room for: on all processes the same.
  position length_of_runs() const {
    if (!record_.on_disk) return std::numeric_limits<position>::max();
    return all_.least(disk_room<T, I>(record_).run());
  }

  bool allocate_for_chunks() {
    // Compared with the panels of the whole matrix, not just this process's own. If all fit,
    // reached_ stays empty and run() leaves the call's own positions alone.
    const bool has_chunks = record_.on_disk && record_.on_disk->most_held() < whole_.supernode_count;
    return !has_chunks || reached_.allocate(whole_.supernode_count, whole_.memory);
  }

  // Whether all disks have done what they should. Later the factor is only read.
  bool finish_disk() const {
    // Frees the values that waited for their panels; another factorisation has to take them anew.
    record_.waiting = {};
    return distributed::all_have(all_, record_.on_disk->write_changes() == transfer::done);
  }

  // All processes get the pivots of all panels.
  void share_pivots(const kept_panels<T, I>& kept, pivot_counts& counts) const {
    // The order has to be that of the fields of pivot_counts, which is filled by position below.
    std::int64_t sums[] = {counts.replaced, counts.negative, counts.positive, counts.zero, counts.infinite, counts.small};
    all_.sum(sums, 6);
    counts = {sums[0], sums[1], sums[2], sums[3], sums[4], sums[5]};
    if (is_positive(whole_.kind)) return;
    share(kept, kept.all.pivots);
    if (is_unsymmetric(whole_.kind)) share(kept, kept.all.column_pivots);
  }
  void share(const kept_panels<T, I>& kept, I* pivots) const {
    const blocks shape = whole_.shape();
    // Panels of others are zeroed first, so the sum has one contribution for each pivot: 7 here
    // and 0 elsewhere gives 7. Leftovers from before would be added in.
    for (I s = 1; s <= whole_.supernode_count; ++s) {
      if (kept.level_of(s) >= 0) continue;
      std::fill(pivots + shape.before(whole_.first_column[s - 1]), pivots + shape.before(whole_.first_column[s]), I(0));
    }
    all_.sum(pivots, whole_.scalar_order);
  }

  void report_memory() const {
    constexpr double per_mb = 1.0 / (1 << 20);
    std::int64_t now = whole_.memory.now;
    for (int rank = 0; rank < all_.size(); ++rank) {
      // Set anew in each round, as the broadcast overwrites it with another process's number.
      std::int64_t of_rank = now;
      all_.broadcast(&of_rank, 1, rank);
      if (all_.rank() != 0) continue;
      nuq_serv_printf_s("Memory allocated on phase %3d on Rank # %d\t%4.4lf MB\n", +phase::factor, rank,
                        static_cast<double>(of_rank) * per_mb);
    }
  }

  distributed_record<I>& record_;
  solver_record<I>& whole_;
  const distributed::group& all_;
  // Has to stand before own_, whose initialiser reads it.
  int threads_;
  record_factorisation<T, I> own_;
  spread_schur<T, I> schur_;
  turned_updates<I> targets_;
  node_buffers<T, I> buffers_;
  array<position> reached_;  // by each of the process's panels in its list of updates
};

}  // namespace
}  // namespace nuq::solver

#define NUQ_SPREAD_FACTOR(name, step, T, I)                                  \
  extern "C" std::int32_t name(nuq::solver::distributed_record<I>* record) { \
    return nuq::solver::spread_factorisation<T, I>(*record).run();           \
  }
NUQ_SPREAD_BUILDS(NUQ_SPREAD_FACTOR, fct_omp_driver, factor)
