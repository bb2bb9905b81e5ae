// The drivers of single phases: factors on disk, sparse Schur complements, inverted blocks, values in blocks.

#include "direct_solver/analysis/record_routines.hpp"
#include "direct_solver/distance.hpp"
#include "direct_solver/exports/analysis/block_values.hpp"
#include "direct_solver/exports/behind_handle/several_vectors.hpp"
#include "direct_solver/systems.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using solver::phase_call;

// The second argument carries no value: its type picks the real or the complex driver, so
// templates can pass T(). The driver's result goes into call.phase, where run() collects it.
void factor(phase_call<std::int64_t>& call, double) { call.phase = nuq_pds_pds_fct_omp_driver_real(&call); }
void factor(phase_call<std::int64_t>& call, cdouble) { call.phase = nuq_pds_pds_fct_omp_driver_cmplx(&call); }
int sweep(phase_call<std::int64_t>& call, double) { return nuq_pds_pds_slv_omp_driver_nrhs_real(&call); }
int sweep(phase_call<std::int64_t>& call, cdouble) { return nuq_pds_pds_slv_omp_driver_nrhs_cmplx(&call); }

// An analysed matrix, of which each seventh row was chosen.
template <class T>
struct system_in_phases {
  // The call keeps pointers to this object's own members, so a copied or moved system would still
  // work on the old one. In return, a test that changes parameters here changes what the next run
  // sees.
  system_in_phases(const pattern& rows, int kind, storage form) : matrix(rows, kind, form) {
    solver::matrix_pattern<std::int64_t> a = matrix.pattern_view();
    std::vector<std::int64_t> last(a.order);
    for (std::int64_t i = 0, before = -1; i < a.order; ++i) {  // rows that are groups by themselves
      const std::int64_t group = a.group != nullptr ? a.group[i] - 1 : 3 * i;
      // Comparing with the group before lets a group's first row be marked but none after it.
      // Without groups, row 7 gives 21 and is marked while row 8 gives 24 and isn't: 24 rows out
      // of 168.
      last[i] = group != before && group % 21 == 0;
      before = group;
    }
    a.last = last.data();
    // The marks end with the constructor, so the analysis has to happen here. ASSERT_EQ can't be
    // used, since it returns from the function, which a constructor doesn't allow.
    EXPECT_EQ(solver::analyse(record, a, {.leaf_domains = 4, .panel_width = 24}), 0);
    parameters[0] = 1;
    call.record = &record;
    call.set = &set;
    call.extras = &extras;
    call.parameters = parameters;
    call.values = matrix.values.data();
    call.folder = "/tmp";
  }

  // Taking the status out also sets the phase back to 0, so each run starts from the same state,
  // even after a failure.
  int run() {
    factor(call, T());
    return static_cast<int>(std::exchange(call.phase, 0));
  }
  std::int64_t u_length() const { return is_unsymmetric(record.kind) ? record.u_value_count : 0; }
  // L, then U, wherever they stand.
  std::vector<T> factor_values() {
    std::vector<T> all(record.value_count + u_length());
    // The last run decides where the factor stands. Supernodes count from 1, and reading all of
    // them gives the same layout as the copy from memory, so both results can be compared value by
    // value.
    if (extras.paged.in_use) {
      EXPECT_EQ(extras.paged.l.read(1, record.supernode_count, all.data()), 0);
      if (u_length() > 0) EXPECT_EQ(extras.paged.u.read(1, record.supernode_count, all.data() + record.value_count), 0);
    } else {
      std::copy_n(set.values.template values<T>(), record.value_count, all.data());
      std::copy_n(set.u_values.template values<T>(), u_length(), all.data() + record.value_count);
    }
    return all;
  }
  std::vector<T> solve() {
    std::vector<T> x(2 * record.scalar_order);
    // The cast comes before the subtraction because i is unsigned: 0 - 2 would wrap round. The
    // right-hand sides run through -2 to 4 again and again, and the sweep replaces them with its
    // result.
    for (std::size_t i = 0; i < x.size(); ++i) x[i] = T(static_cast<real_of<T>>(i % 7) - 2);
    call.inner = x.data();
    call.columns = 2;
    EXPECT_EQ(sweep(call, T()), 0);
    return x;
  }

  stored_matrix<T, std::int64_t> matrix;
  solver::solver_record<std::int64_t> record;
  solver::factor_set<std::int64_t> set;
  solver::factor_extras<std::int64_t> extras;
  std::int64_t parameters[64] = {};
  phase_call<std::int64_t> call;
};

// On some processors the last bits depend on how many columns are updated together.
template <class T>
void expect_same_on_disk(std::initializer_list<int> kinds) {
  const with<int> any_size(nuq_core_least_share, 0);
  for (int kind : kinds) {
    for (storage form : {storage::scalar, storage::blocks_that_differ}) {
      system_in_phases<T> system(grid_pattern(14, 12), kind, form);
      const std::int64_t q = system.record.last_rows;
      ASSERT_GT(q, 3);
      std::int64_t largest = 0;
      for (std::int64_t s = 1; s <= system.record.supernode_count; ++s) {
        const solver::panel<T, std::int64_t> p = panel_of(system.record.template factor<T>(system.set), s);
        // No values exist yet; just the sizes of the panels are read. The largest one sets the
        // least buffer that a run on disk can work with.
        largest = std::max(largest, p.width * p.height);
      }
      for (int mode : {0, 1, 2}) {
        system.parameters[solver::parameter::schur_complement] = mode;
        system.parameters[solver::parameter::inverted_blocks] = 1;
        std::vector<T> schur(q * q), on_disk(q * q);
        system.parameters[solver::parameter::out_of_core] = 0;
        system.call.x = schur.data();
        ASSERT_EQ(system.run(), 0);
        // Both are taken before the switch to disk, as they read or use the factor that the run in
        // memory has just left.
        const std::vector<T> expected = system.factor_values(), solution = system.solve();
        system.parameters[solver::parameter::out_of_core] = 1;
        // The complement from disk gets an array of its own; otherwise it would overwrite the one
        // it is compared with.
        system.call.x = on_disk.data();
        for (int threads : {1, 3}) {
          system.call.threads = threads;
          // Room for just the largest panel, for at least three panels, and for all of L. If the
          // largest is 24 by 40, the first two lengths are 960 and 2880.
          for (std::int64_t length : {largest, 3 * largest, system.record.value_count}) {
            SCOPED_TRACE(testing::Message() << "kind " << kind << ", storage " << static_cast<int>(form) << ", mode " << mode
                                            << ", threads " << threads << ", buffer " << length);
            system.call.buffer_length = length;
            ASSERT_EQ(system.run(), 0);
            EXPECT_LT(distance(system.factor_values(), expected, expected.size()), 1e3);
            EXPECT_LT(distance(on_disk, schur, q * q), 1e3);
            // The bound is wider than for the factor, since differences there carry over into the
            // sweeps and can grow.
            EXPECT_LT(distance(system.solve(), solution, solution.size()), 1e6);
          }
        }
        // One value too few for the largest panel, 959 in the example above, has to be refused
        // with -2.
        system.call.buffer_length = largest - 1;
        EXPECT_EQ(system.run(), -2);
      }
    }
  }
}

TEST(PhaseDrivers, GiveTheSameFactorOnDisk) {
  expect_same_on_disk<double>({2, -2, 11});
  expect_same_on_disk<cdouble>({-4, 13});
}

TEST(PhaseDrivers, ReportEveryFailureOnTheWayToDisk) {
  system_in_phases<double> system(grid_pattern(9, 8), 11, storage::scalar);
  system.parameters[solver::parameter::out_of_core] = 1;
  system.call.threads = 2;
  // Both outlive the single runs: the status tells how the last one ended, and the count proves
  // that failures really reached the driver.
  int status = 0, failures = 0;
  const auto run = [&] {
    status = system.run();
    failures += status != 0;
    // A factor counts as complete exactly when the run returned 0, so a failed run may not leave
    // the mark of an earlier success.
    EXPECT_EQ(status == 0, system.set.complete);
  };
  with_each_transfer_failing(run);
  // The last run succeeds on the same system, so the failures before it left nothing behind that
  // stops a new factorisation.
  EXPECT_EQ(status, 0);
  EXPECT_GT(failures, 3);
  with_each_allocation_failing(run);
  EXPECT_EQ(status, 0);
}

TEST(PhaseDrivers, StoreTheSparseComplementsOwnEntries) {
  for (int kind : {-2, 11}) {
    system_in_phases<double> system(two_graphs_pattern(10, 8), kind, storage::scalar);
    const std::int64_t q = system.record.last_rows;
    std::vector<double> full(q * q);
    system.parameters[solver::parameter::schur_complement] = 1;
    system.call.x = full.data();
    ASSERT_EQ(system.run(), 0);
    system.call.wants_sparse = true;
    system.call.threads = 3;
    ASSERT_EQ(system.run(), 0);
    const solver::sparse_schur<std::int64_t>& sparse = system.extras.schur;
    // Two separate halves of equal size would fill q * q / 2 entries at most, well below the
    // limit; a complement stored in full would exceed it.
    EXPECT_LT(sparse.start[q], q * q * 3 / 4) << "the graphs don't meet";
    std::vector<double> rebuilt(q * q);
    for (std::int64_t i = 0; i < q; ++i) {
      for (std::int64_t e = sparse.start[i]; e < sparse.start[i + 1]; ++e) {
        const std::int64_t j = sparse.columns[e];
        // A row's first entry is left out, because the one before it belongs to another row or to
        // none. Strictly rising columns also rule out duplicates, which the rebuilt matrix would
        // hide.
        if (e > sparse.start[i]) EXPECT_GT(j, sparse.columns[e - 1]);
        rebuilt[i * q + j] = sparse.values.values<double>()[e];
        // The symmetric kind may store one triangle, so each entry is mirrored before the
        // comparison with the full square.
        if (kind == -2) rebuilt[j * q + i] = rebuilt[i * q + j];
      }
    }
    // Equality is exact, and places without a stored entry stay 0, so an entry that was wrongly
    // dropped shows up too.
    EXPECT_EQ(rebuilt, full);
  }
}

TEST(PhaseDrivers, InvertTheTrianglesOfDiagonalBlocks) {
  system_in_phases<double> system(grid_pattern(14, 12), 2, storage::scalar);
  system.parameters[solver::parameter::inverted_blocks] = 1;
  ASSERT_EQ(system.run(), 0);
  for (std::int64_t s = 1; s <= system.record.supernode_count; ++s) {
    const solver::panel<double, std::int64_t> p = panel_of(system.record.factor<double>(system.set), s);
    const double* const inverse = system.extras.inverted_blocks.values<double>() + system.extras.inverted_start[s - 1];
    for (std::int64_t i = 0; i < p.width; ++i) {
      for (std::int64_t j = 0; j < p.width; ++j) {
        double sum = 0;
        // This is entry (i, j) of the triangle times its inverse. The panel's columns are p.height
        // apart, those of the inverse p.width. Stopping at k = i keeps out whatever stands above
        // the panel's diagonal, but the inverse is read there: for i = 0 and j = 1 the one term
        // has to vanish, so it must store zeros.
        for (std::int64_t k = 0; k <= i; ++k) sum += p.values[k * p.height + i] * inverse[j * p.width + k];
        ASSERT_NEAR(sum, i == j, 1e-12);
      }
    }
  }
}

TEST(PhaseDrivers, CopyValuesIntoTheBlocksOfTheAnalysis) {
  for (int kind : {2, 11}) {
    const auto a = make_matrix<double, std::int32_t>(in_blocks(grid_pattern(6, 5), [](auto v) { return 1 + v % 3; }), kind);
    solver::solver_record<std::int32_t> record;
    solver::row_graph<std::int32_t>& rows = record.rows_to_order;
    phase_call<std::int32_t> call;
    call.record = &record;
    call.values = a.values.data();
    call.threads = rows.threads = 2;
    // Without blocks the copy has nothing to fill, which is a success and not an error.
    EXPECT_EQ(nuq_pds_lp64_pds_copy_a2l_value_omp_real(&call), 0);
    EXPECT_FALSE(rows.block_values) << "no blocks yet";
    rows.rows = a.n;
    rows.is_whole = kind == 11;
    rows.input_start = a.row_start.data();
    rows.input_columns = a.columns.data();
    record.parameters[solver::parameter::row_similarity] = -90;
    // The order matters: the pattern comes first, then the blocks made from it, and then the
    // values that fill them.
    ASSERT_EQ(nuq_pds_lp64_pds_create_pattern_for_metis_omp(&record), 0);
    ASSERT_EQ(nuq_pds_lp64_pds_create_vbsr_omp(&record), 0);
    // Some rows must have been joined, or the copy would meet nothing but blocks of one row.
    ASSERT_LT(rows.graph.count, a.n);
    // The second copy meets storage that is already there, and the checks below read what it left.
    for (int repeat : {0, 1}) ASSERT_EQ(nuq_pds_lp64_pds_copy_a2l_value_omp_real(&call), 0) << repeat;

    std::vector<double> full(a.n * a.n), found(a.n * a.n);
    for (std::int32_t i = 0; i < a.n; ++i)
      for (std::int32_t e = a.row_start[i]; e < a.row_start[i + 1]; ++e) full[i * a.n + a.columns[e]] = a.values[e];
    // One pointer walks through all values, row by row across the blocks of a row and not block
    // after block. A block of 2 rows beside a neighbour of 3 columns has 5 values in each row, so
    // the next block starts 10 further on.
    const double* next = rows.block_values.values<double>();
    for (std::int32_t block = 0; block < rows.graph.count; ++block) {
      EXPECT_EQ(next, rows.block_values.values<double>() + rows.block_value_start[block]);
      for (std::int32_t i = rows.block_start[block]; i < rows.block_start[block + 1]; ++i) {
        for (std::int32_t other = 0; other < rows.graph.count; ++other) {
          const auto *nodes = rows.graph.nodes.data(), *begin = nodes + rows.graph.start[block],
                     *end = nodes + rows.graph.start[block + 1];
          // The diagonal block is taken without a search in the neighbours. Kind 2 leaves out the
          // blocks to the left, and the search relies on sorted nodes.
          if (other != block && ((kind == 2 && other < block) || !std::binary_search(begin, end, other))) continue;
          for (std::int32_t j = rows.block_start[other]; j < rows.block_start[other + 1]; ++j) found[i * a.n + j] = *next++;
        }
      }
    }
    // Zeros that pad a block must be stored as zeros, and values outside the visited blocks would
    // be missed here.
    EXPECT_EQ(found, full);
  }
}

TEST(PhaseDrivers, CountPanelsUpAndDown) {
  // The calls share one counter, so their order counts. The 7 shows that the first call leaves the
  // panel alone; the next gives 0, and the way down gives 1 and ends with the counter at 0.
  std::int64_t panel = 7, counter = 0;
  nuq_pds_get_panel(&panel, &counter, 2);
  EXPECT_EQ(panel, 7);
  nuq_pds_get_panel(&panel, &counter, 1);
  EXPECT_EQ(panel, 0);
  nuq_pds_lp64_sp_get_inv_panel(&panel, &counter, 0);
  EXPECT_EQ(panel, 1);
  EXPECT_EQ(counter, 0);
}

}  // namespace
}  // namespace nuq::test
