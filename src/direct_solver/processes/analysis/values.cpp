// The matrix's values on their way to the processes that factor them.

#include "direct_solver/processes/analysis/steps.hpp"
#include "direct_solver/processes/analysis/value_route.hpp"
#include "direct_solver/processes/spread/disk_room.hpp"
#include "platform/core/solver/analysis/pattern_rows.hpp"

namespace nuq::solver {
namespace {

// All zeros. A factor on disk begins with a new file. Answers for this process alone.
template <class T, class I>
int clear_factor(distributed_record<I>& record, position l, position u) {
  solver_record<I>& whole = record.whole;
  factor_set<I>& set = whole.factored;
  const bool on_disk = whole.parameters[parameter::out_of_core] != 0;
  // Set before anything can fail, so that a factor whose values are being replaced does not count
  // as complete.
  set.complete = false;
  // If the values are in memory already, this is skipped and a further factorisation reuses the
  // arrays and pivots.
  if (on_disk || !set.values) {
    set.release_values();
    record.on_disk.reset();
    if (!set.pivots.allocate(whole.scalar_order, whole.memory) || !set.column_pivots.allocate(whole.scalar_order, whole.memory))
      return status::out_of_memory;
  }
  if (on_disk) {
    record.on_disk = disk_room<T, I>(record).open();
    if (!record.on_disk) return status::out_of_memory;
    // Without an object there was no memory for it; an object with an error means that the disk
    // failed. The caller's agreement makes this known to all.
    return record.on_disk->error() == transfer::done ? status::done : status::disk_failed;
  }
  if (!set.values &&
      !(set.values.template allocate<T>(l, whole.memory) && set.u_values.template allocate<T>(u, whole.memory))) {
    // Drops the pivots and a half made pair of arrays too, so the next call starts with no values
    // and allocates everything.
    set = {};
    return status::out_of_memory;
  }
  // The values of the matrix reach only some places of the factor. The others must be zero, also
  // when the arrays still hold an earlier factor.
  std::fill_n(set.values.template values<T>(), l, T(0));
  std::fill_n(set.u_values.template values<T>(), u, T(0));
  return status::done;
}

template <class T, class I>
std::int32_t send_values(distributed_record<I>& record) {
  const value_route<I>& route = record.route;
  // The sizes of this process's own parts of L and U. The first is also the border between their
  // places below.
  const position l = record.value_count(record.rank()), u = record.u_value_count(record.rank());
  array<T> out, in;
  memory_use& memory = record.whole.memory;
  // A failure is kept, not returned at once: the other processes wait in the agreement below.
  int own_status = clear_factor<T>(record, l, u);
  if (own_status == status::done && !(out.allocate(route.entry.size(), memory) && in.allocate(route.place.size(), memory)))
    own_status = status::out_of_memory;
  if (const int error = agree_on(record, own_status); error != status::done) return error;

  const T* const values = static_cast<const T*>(record.own.values);
  const bool conjugates = conj_sign(record.whole.kind) < 0;
  // Packs the values in the order of the route, so each owner's values lie together, as the
  // exchange needs them.
  for (std::int64_t k = 0; k < out.size(); ++k) {
    const I entry = route.entry[k];
    const T value = values[std::abs(entry) - 1];
    // Entry -7 reads values[6], as 7 does, but for a mirrored place. Its value is conjugated only
    // if the kind of the matrix asks for it; otherwise it goes unchanged.
    out[k] = entry < 0 && conjugates ? conjugate(value) : value;
  }
  // Uses the same counts and starts as the exchange of the places, so in[k] belongs to
  // route.place[k].
  record.processes.exchange(out.data(), route.send_count.data(), route.send_start.data(), in.data(), route.receive_count.data(),
                            route.receive_start.data());
  // There are no arrays in memory to write to, so the values are handed over with their places to
  // record.waiting. That takes memory, hence another agreement.
  if (record.on_disk) {
    const bool has_memory =
        record.waiting.template take<T>(record.tree(), record.rank(), record.value_start(),
                                        u > 0 ? record.whole.u_column_start.data() : nullptr, route.place, in.data(), memory);
    return agree_on_memory(record, has_memory);
  }
  T* const in_l = record.whole.factored.values.template values<T>();
  T* const in_u = record.whole.factored.u_values.template values<T>();
  for (std::int64_t k = 0; k < in.size(); ++k) {
    // With l = 100, place 99 is the last value of L and place 100 the first of U.
    const position place = route.place[k];
    (place < l ? in_l[place] : in_u[place - l]) = in[k];
  }
  return status::done;
}

// A symmetric matrix has only its upper triangle in the pattern: the rest of a row stands in the columns.
template <class I>
bool list_own_columns(distributed_record<I>& record) {
  const pattern_rows<I> rows{record.order, record.pattern_start.data(), record.pattern_columns.data()};
  const process_tree<I> tree = record.tree();
  const solver_record<I>& whole = record.whole;
  memory_use& memory = record.whole.memory;
  array<I> transposed_start, transposed_rows, row_at, start;
  const bool is_whole = is_unsymmetric(whole.kind);
  // Only symmetric kinds need the transposed pattern. For the others both arrays stay empty, and
  // the lists below read nothing but the rows.
  if (!is_whole &&
      (!transposed_start.allocate(rows.count + std::int64_t{1}, memory) || !transposed_rows.allocate(rows.entries(), memory) ||
       !transpose(rows, record.threads, transposed_start.data(), transposed_rows.data()))) {
    return false;
  }
  const pattern_rows<I> columns{rows.count, transposed_start.data(), transposed_rows.data()};
  // Room for all rows of the matrix, as the number of own ones is known only after the loop.
  if (!row_at.allocate(record.order, memory)) return false;
  I count = 0;
  // Collects the rows of this process level by level of the tree; on some levels it may have none.
  // The columns are listed later in this same order.
  for (I level = 0; level < tree.levels(); ++level) {
    const supernode_range<I> own = tree.share(record.rank(), level);
    if (own.empty()) continue;
    // Panels are given in columns of the structure, which may be blocks, so the shape converts
    // their bounds to single rows. The permutation is one-based and gives the row of the matrix at
    // each place.
    const std::int64_t first = whole.shape().before(whole.first_column[own.first - 1]);
    const std::int64_t end = whole.shape().before(whole.first_column[own.last]);
    for (std::int64_t place = first; place < end; ++place) row_at[count++] = whole.permutation[place] - 1;
  }
  if (!start.allocate(count + std::int64_t{1}, memory)) return false;
  const auto whole_row = [&] {
    return always_ready{[&](I place, const auto& take) {
      is_whole ? rows.for_each_in(row_at[place], take) : for_each_in_either(rows, columns, row_at[place], take);
    }};
  };
  // Called when the total length is known. A null pointer tells write_lists() that there is no
  // memory.
  const auto reserve = [&](I total) {
    return record.own_columns.allocate(total, memory) ? record.own_columns.data() : nullptr;
  };
  // The starts live only as long as this call; the record keeps the columns.
  return write_lists(count, threads_for(record.threads, rows.entries()), start.data(), whole_row, reserve);
}

// The analysis may have dropped the pattern.
template <class I>
std::int32_t find_own_columns(distributed_record<I>& record) {
  // gather_pattern() keeps the pattern on all processes or on none, so all take the same branch
  // and its messages find their partners.
  const bool is_dropped = !record.pattern_start;
  if (is_dropped)
    if (const int error = gather_pattern(record); error != status::done) return error;
  const int error = agree_on_memory(record, list_own_columns(record));
  // Leaves the record as it was found: a pattern fetched only for this step goes again, even if
  // the step failed.
  if (is_dropped) {
    record.pattern_start.release();
    record.pattern_columns.release();
  }
  return error;
}

}  // namespace
}  // namespace nuq::solver

// Both matrix2factor names run the same search, which looks itself whether the factor has a U. The
// two copy steps differ only in the type of the values, R or std::complex<R>, which must fit the
// array that record.own.values points to.
#define NUQ_SPREAD_VALUES(prefix, R, I)                                                                  \
  extern "C" std::int32_t prefix##create_full_ja_omp(nuq::solver::distributed_record<I>* record) {       \
    return nuq::solver::find_own_columns(*record);                                                       \
  }                                                                                                      \
  extern "C" std::int32_t prefix##matrix2factor_omp(nuq::solver::distributed_record<I>* record) {        \
    return nuq::solver::route_search<I>(*record).run();                                                  \
  }                                                                                                      \
  extern "C" std::int32_t prefix##matrix2factor_nonsym_omp(nuq::solver::distributed_record<I>* record) { \
    return nuq::solver::route_search<I>(*record).run();                                                  \
  }                                                                                                      \
  extern "C" std::int32_t prefix##copy_a2l_value_real(nuq::solver::distributed_record<I>* record) {      \
    return nuq::solver::send_values<R>(*record);                                                         \
  }                                                                                                      \
  extern "C" std::int32_t prefix##copy_a2l_value_cmplx(nuq::solver::distributed_record<I>* record) {     \
    return nuq::solver::send_values<std::complex<R>>(*record);                                           \
  }
NUQ_FOR_EACH_SPREAD_ANALYSIS(NUQ_SPREAD_VALUES)
