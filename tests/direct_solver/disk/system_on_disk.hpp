/*
 * Analyses a matrix once and then factors it in memory or through a panel store under /tmp, giving
 * both results in the same form so that tests can compare them. on_disk opens the store, allocates
 * buffers, hands a ready call to a function of the test and then reads the panels back. The
 * analysed record is shared by these methods, and in_core also leaves its factor there. difference
 * measures how far two sets of values are apart.
 */
#pragma once

#include <gtest/gtest.h>

#include "direct_solver/disk/factorisation_buffers.hpp"
#include "direct_solver/one_thread.hpp"
#include "direct_solver/systems.hpp"

namespace nuq::solver {

// How a factorisation on disk is run.
struct way {
  int pivoting = pivoting::bunch_kaufman;
  int threads = 1;
  // Tests pass 0 and expect success, while smallest_memory expects 1 to fail, so 0 isn't taken as
  // a size.
  std::int64_t memory = 0;  // of the buffers, in bytes
};

// Equality is exact, in the status and in each value. When the store or the buffers can't be set
// up, l and u are empty; when the run itself fails, they have full length and hold zeros.
template <class T>
struct written_factor {
  std::int64_t status;
  std::vector<T> l, u;
  bool operator==(const written_factor&) const = default;
};

template <class T, class I>
class system_on_disk {
 public:
  system_on_disk(const test::pattern& rows, int kind, int leaves = 8, bool is_scaled = true)
      : matrix(rows, kind, test::storage::scalar) {
    const analysis_settings settings{.leaf_domains = leaves, .panel_width = 24};
    const matrix_pattern<I> a = matrix.pattern_view();
    // Scaling needs the values as well as the pattern. Definite matrices are analysed without it
    // whatever is_scaled says.
    EXPECT_EQ(test::is_definite(kind) || !is_scaled ? analyse(system, a, settings)
                                                    : test::analyse_scaled(system, a, matrix.values.data(), settings),
              status::done);
  }

  written_factor<T> in_core(int pivoting) {
    const std::int64_t status = test::factor_all(system, matrix.values.data(), pivoting);
    const T *l = system.factored.values.template values<T>(), *u = system.factored.u_values.template values<T>();
    return {status, {l, l + system.value_count}, {u, u + system.u_value_count}};
  }

  written_factor<T> on_disk(const way& w) {
    return on_disk(w, [](const ooc_factor_call<T, I>& call) { return ooc_factorisation<T, I>(call).run(); });
  }
  // run(call) may do more to it, or do it in another way.
  template <class Run>
  written_factor<T> on_disk(const way& w, Run&& run) {
    // Store and buffers live until this function returns, so run must not keep the call or
    // pointers from it.
    disk_factor<I> disk;
    std::int64_t needed = 0;
    std::int64_t status = disk.template open<T>(system, "/tmp", w.memory, needed);
    if (status != status::done) return {status, {}, {}};
    groups = disk.plan.groups;
    pivot_counts counts;
    // With scaling the largest size counts as 1. Otherwise the limit for pivots follows the
    // largest entry of the matrix.
    const real_of<T> smallest =
        limits_of_pivots<real_of<T>>(system.scaling ? 1 : test::largest_size(matrix.values.data(), system.entries)).usual;
    factorisation_buffers<T, I> buffers(system, disk);
    if (!buffers.allocate(w.threads)) return {status::out_of_memory, {}, {}};
    const ooc_factor_call<T, I> call =
        buffers.call(matrix.values.data(), system.entry_column.data(), w.pivoting, smallest, false, counts);
    status = run(call);
    written_factor<T> result{status, std::vector<T>(system.value_count), std::vector<T>(system.u_value_count)};
    if (status != status::done) return result;
    // From here the status is that of a transfer. Callers compare it with status::done, so both
    // kinds of done need the same value.
    result.status = disk.store[panel_data::values].read(1, system.supernode_count, result.l.data());
    if (result.status == transfer::done && is_unsymmetric(system.kind)) {
      result.status = disk.store[panel_data::u_values].read(1, system.supernode_count, result.u.data());
    }
    return result;
  }

  std::int64_t smallest_memory() {
    disk_factor<I> disk;
    std::int64_t needed = 0;
    // One byte is too little for any system, and the failing call still reports in needed how much
    // it takes.
    EXPECT_EQ((disk.template open<T>(system, "/tmp", 1, needed)), status::out_of_memory);
    return needed;
  }

  test::stored_matrix<T, I> matrix;
  solver_record<I> system;
  int groups = 0;
};

// The largest one, in units of rounding error. The upper triangle of symmetric diagonal blocks has no meaning.
template <class T, class I>
double difference(const solver_record<I>& system, const std::vector<T>& a, const std::vector<T>& b) {
  // Starting size at 1 avoids a division by 0 and makes the measure absolute for small values.
  double largest = 0, size = 1;
  const auto compare = [&](position i) {
    const double own = std::abs(a[i] - b[i]);
    if (!(own <= largest)) largest = own;
    size = std::max<double>(size, std::abs(a[i]));
  };
  if (is_unsymmetric(system.kind)) {
    for (position i = 0; i < static_cast<position>(a.size()); ++i) compare(i);
  } else if (!a.empty()) {
    for (I column = 1; column <= system.order; ++column) {
      // The number of entries above the diagonal in this column of its panel. In a panel that
      // starts at column 5, column 7 has two, and the comparison begins at its third entry.
      const I above = column - system.first_column[system.column_supernode[column - 1] - 1];
      for (position i = system.column_start[column - 1] - 1 + above; i < system.column_start[column] - 1; ++i) compare(i);
    }
  }
  return largest / size / std::numeric_limits<real_of<T>>::epsilon();
}

}  // namespace nuq::solver
