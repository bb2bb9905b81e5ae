/*
 * Checks the exported solve drivers, which read the panels of a factor from disk, against the
 * solver that works in memory. The code under test runs in a lambda given to
 * system_on_disk::on_disk, because the panel store is open only during that call. The lambda
 * factors the matrix, sets the buffer lengths, and calls a driver through written_solve, which
 * lays out the addresses of the arguments. Later tests reuse these helpers to count transfers, to
 * make them fail, and to compare a whole solve with one that goes only backward.
 */
#include "direct_solver/exports/disk/solve.hpp"

#include <array>

#include "direct_solver/disk/solve_steps.hpp"
#include "direct_solver/disk/system_on_disk.hpp"
#include "direct_solver/distance.hpp"
#include "support/switches.hpp"

namespace nuq::solver {
namespace {

// A solve as a driver's caller writes it down: an address for each place, counted from 1.
template <class T, class I>
struct written_solve {
  // Places that no put() fills stay null. With complete_lu, which has 22 arguments, the U arrays
  // take 12 and 13, trans and the pivots 14 and 15, the column pivots 16, x, work and kind 17 to
  // 19, and step and the record 21 and 22, so 6 and 20 are null.
  written_solve(const ooc_factor_call<T, I>& c, const solver_record<I>& system, driver_form form, int pivoting, I columns)
      : order(system.order),
        columns(columns),
        ldw(static_cast<I>(c.record->solve_length)),
        panels(c.panels),
        kind(static_cast<I>(pivoting)),
        x(std::size_t(order * columns)),
        work(std::size_t(ldw * columns)) {
    // The right-hand sides repeat 1 to 7. A complex system also gets imaginary parts, so that its
    // right-hand side isn't purely real.
    for (std::size_t i = 0; i < x.size(); ++i) x[i] = T(static_cast<real_of<T>>(1 + i % 7));
    if constexpr (is_complex<T>) x[0] = x[1] = {1, 2};
    // this->columns is the member. The parameter of the same name ends with the constructor, and
    // its address would dangle by the time run() uses it.
    put(1, &order, &this->columns, &ldw, &threads, &panels);
    put(7, c.first_column, system.row_start.data(), c.row_buffer, c.column_start, c.value_buffer);
    int next = 12;
    if (is_unsymmetric(system.kind)) next = put(next, c.u_column_start, c.u_value_buffer);
    next = put(next, &trans, c.pivots);
    if (form == driver_form::complete_lu) next = put(next, c.column_pivots);
    put(next, x.data(), work.data(), &kind);
    // Step and record are placed from the end, since the number of arguments before them depends
    // on the form.
    put(solve_argument_count(form) - 1, &step, c.record);
  }
  // The addresses point into this object, so a copy would hand the driver the fields of the object
  // it was copied from.
  written_solve(const written_solve&) = delete;

  // The addresses are stored once and the values are read through them at each run, so a test may
  // change trans, threads or step between two runs.
  template <std::size_t count>
  void run(family::addresses<count>* driver) {
    [&]<std::size_t... i>(std::index_sequence<i...>) { driver(addresses[i + 1]...); }(std::make_index_sequence<count>());
  }

  I order, columns, ldw, panels, kind;
  I threads = 1, trans = 0;
  std::int64_t step = step::all;
  // Declared after order and ldw, because members are initialised in the order of declaration and
  // these sizes are computed from them.
  std::vector<T> x, work;

 private:
  // Returns the place after the last one filled, so that optional arguments move those that follow
  // them.
  template <class... Address>
  int put(int place, Address... given) {
    ((addresses[place++] = const_cast<void*>(static_cast<const void*>(given))), ...);
    return place;
  }

  // Element 0 is unused, which leaves room for 22 arguments.
  void* addresses[23] = {};
};

// Buffers for `lengths` numbers, in those of the factorisation.
template <class T, class I>
void use_buffers(const ooc_factor_call<T, I>& call, const buffer_lengths& lengths) {
  // Lengths 0, 1 and 2 are for row numbers, values and U values. The panel_data of each is one
  // higher.
  for (int kind = 0; kind < 3; ++kind) call.store()[static_cast<panel_data>(kind + 1)].use_buffer(lengths[kind]);
}

// Just enough for the largest panel.
template <class T, class I>
buffer_lengths smallest_buffers(const solver_record<I>& s) {
  // Each length is a maximum of its own, so the three may come from different panels. Without U
  // the third stays 0.
  buffer_lengths lengths{};
  for (I p = 0; p < s.supernode_count; ++p) {
    // first_column counts from 1. Entries 1 and 4 give first = 0 and end = 3, and column_start[3]
    // is where the next panel begins.
    const I first = s.first_column[p] - 1, end = s.first_column[p + 1] - 1;
    lengths[0] = std::max(lengths[0], s.row_start[p + 1] - s.row_start[p]);
    lengths[1] = std::max(lengths[1], s.column_start[end] - s.column_start[first]);
    if (is_unsymmetric(s.kind)) lengths[2] = std::max(lengths[2], s.u_column_start[end] - s.u_column_start[first]);
  }
  return lengths;
}

// Factors on disk, then reads the factor into memory and solves there too.
template <class T, class I, std::size_t count>
void expect_solutions_of_memory(matrix_kind kind, driver_form form, family::addresses<count>* driver) {
  // Only the plain LU form is analysed without scaling.
  system_on_disk<T, I> system(test::grid_pattern(5, 6, 5), static_cast<int>(kind), 4, form != driver_form::lu);
  const solver_record<I>& s = system.system;
  for (int pivoting : {pivoting::bunch_kaufman, pivoting::diagonal}) {
    // The indefinite form takes both kinds of pivoting. Otherwise pivoting::complete belongs to
    // complete_lu alone, and complete_lu takes nothing else.
    if (form != driver_form::indefinite && (pivoting == pivoting::complete) != (form == driver_form::complete_lu)) continue;
    const auto solve = [&](const ooc_factor_call<T, I>& factored) {
      if (const auto status = ooc_factorisation<T, I>(factored).run(); status != status::done) return status;
      // A copy, so that its buffer pointers can be replaced below while the call that was factored
      // keeps its own.
      ooc_factor_call<T, I> call = factored;
      factor_set<I>& in_memory = system.system.factored;
      EXPECT_TRUE(in_memory.values.template allocate<T>(s.value_count, system.system.memory) &&
                  in_memory.u_values.template allocate<T>(s.u_value_count, system.system.memory) &&
                  in_memory.pivots.allocate(s.order, system.system.memory) &&
                  in_memory.column_pivots.allocate(s.order, system.system.memory));
      // Both solvers work with the same factor, read back from the store, so a difference comes
      // from the solves and not from two factorisations.
      EXPECT_EQ(call.store()[panel_data::values].read(1, call.panels, in_memory.values.template values<T>()), transfer::done);
      if (is_unsymmetric(kind)) {
        EXPECT_EQ(call.store()[panel_data::u_values].read(1, call.panels, in_memory.u_values.template values<T>()),
                  transfer::done);
      }
      // The pivots are in arrays of the call and not among the panels just read, so they are
      // copied separately.
      std::copy_n(call.pivots, s.order, in_memory.pivots.data());
      std::copy_n(call.column_pivots, s.order, in_memory.column_pivots.data());

      const buffer_lengths least = smallest_buffers<T, I>(s);
      std::vector<I> rows(s.row_start[s.supernode_count]);
      // The extra element keeps data() from being null when there are no U values.
      std::vector<T> values(s.value_count), u_values(s.u_value_count + 1);
      call.row_buffer = rows.data();
      call.value_buffer = values.data();
      call.u_value_buffer = u_values.data();
      const buffer_lengths whole{std::ssize(rows), std::ssize(values), std::ssize(u_values)};
      const buffer_lengths some{least[0] * 3, least[1] * 2, least[2] * 4};  // runs of different lengths
      for (const buffer_lengths& lengths : {least, some, whole}) {
        // A multiple of the largest panel can exceed the whole factor. The vectors above are only
        // as long as the whole, so a buffer must not be declared longer than that.
        use_buffers(call, {std::min(lengths[0], whole[0]), std::min(lengths[1], whole[1]), std::min(lengths[2], whole[2])});
        // With the whole factor in the buffer there are 8 threads for 7 columns, so more threads
        // than columns is covered too.
        for (const auto& [columns, threads] : {std::pair{1, 1}, {2, 1}, {7, lengths == whole ? 8 : lengths == some ? 3 : 2}}) {
          for (I trans : {0, 1, 2}) {
            SCOPED_TRACE(testing::Message()
                         << "kind " << static_cast<int>(kind) << ", pivoting " << pivoting << ", trans " << trans << ", "
                         << columns << " columns, " << threads << " threads, buffer of " << lengths[1]);
            written_solve<T, I> at_once(call, s, form, pivoting, columns), in_turn(call, s, form, pivoting, columns);
            std::vector<T> expected = at_once.x;
            solve_rules rules(kind, pivoting);
            // trans 1 gives the flags (true, false) and trans 2 gives (true, true).
            rules.solve_with(trans != 0, trans == 2);
            EXPECT_TRUE(test::solve_all(s, rules, expected.data(), columns));
            at_once.trans = in_turn.trans = trans;
            at_once.threads = in_turn.threads = threads;
            at_once.template run<count>(driver);
            // The three steps share x and work, so each continues from what the one before left
            // there. Together they have to match the single run with step::all.
            for (in_turn.step = 1; in_turn.step <= 3; ++in_turn.step) in_turn.template run<count>(driver);
            // The unit is the rounding error of the type: 1e4 allows about 2e-12 of the largest
            // element in double and about 1e-3 in float.
            EXPECT_LT(test::distance(at_once.x, expected, std::ssize(expected)), 1e4);
            EXPECT_LT(test::distance(in_turn.x, expected, std::ssize(expected)), 1e4);
          }
        }
      }
      EXPECT_EQ(call.record->error, 0);
      return std::int64_t{status::done};
    };
    EXPECT_EQ(system.on_disk({pivoting, 2, 0}, solve).status, status::done);
  }
}

// The argument count follows from the form, so a driver with another number of arguments doesn't
// compile.
#define EXPECT_SOLUTIONS(T, I, kind, form, driver) \
  expect_solutions_of_memory<T, I, solve_argument_count(driver_form::form)>(matrix_kind::kind, driver_form::form, driver)

TEST(SolvesOnDisk, AreThoseInMemorySymmetric) {
  EXPECT_SOLUTIONS(double, std::int64_t, real_positive, cholesky, nuq_pds_blkslvs_ooc_zarelo);
  EXPECT_SOLUTIONS(cdouble, std::int32_t, hermitian_positive, cholesky, nuq_pds_lp64_ch_blkslvs_ooc_zarelo);
  EXPECT_SOLUTIONS(double, std::int32_t, real_indefinite, indefinite, nuq_pds_lp64_blkldlslvs_ooc_zarelo);
  EXPECT_SOLUTIONS(cdouble, std::int64_t, complex_symmetric, indefinite, nuq_pds_c_blkslvs_ooc_zarelo);
  EXPECT_SOLUTIONS(cdouble, std::int64_t, hermitian_indefinite, indefinite, nuq_pds_ch_blkldlslvs_ooc_zarelo);
}
TEST(SolvesOnDisk, AreThoseInMemoryUnsymmetric) {
  EXPECT_SOLUTIONS(double, std::int64_t, real_unsymmetric, lu, nuq_pds_blkslv_ooc_zarelo);
  EXPECT_SOLUTIONS(cfloat, std::int32_t, complex_unsymmetric, lu, nuq_pds_lp64_sp_c_blkslv_ooc_zarelo);
  EXPECT_SOLUTIONS(cdouble, std::int64_t, complex_unsymmetric, complete_lu, nuq_pds_c_blkslv_unsym_ooc_zarelo);
  EXPECT_SOLUTIONS(float, std::int32_t, real_unsymmetric, complete_lu, nuq_pds_lp64_sp_blkslv_unsym_ooc_zarelo);
}

// After a factorisation, with buffers for one panel at a time.
template <class Check>
void with_small_buffers(Check&& check) {
  system_on_disk<double, std::int64_t> system(test::grid_pattern(5, 5, 4), 11, 4);
  const auto status = system.on_disk({pivoting::complete, 1, 0}, [&](const ooc_factor_call<double, std::int64_t>& call) {
    const std::int64_t result = ooc_factorisation<double, std::int64_t>(call).run();
    use_buffers(call, smallest_buffers<double, std::int64_t>(system.system));
    // on_disk reads the factor back after this returns, so a check that makes transfers fail has
    // to end that first.
    check(system.system, call);
    return result;
  });
  EXPECT_EQ(status.status, status::done);
}

TEST(SolvesOnDisk, ReadEachPanelOnceOnEachWay) {
  with_small_buffers([](const solver_record<std::int64_t>& system, ooc_factor_call<double, std::int64_t> call) {
    const buffer_lengths least = smallest_buffers<double, std::int64_t>(system);
    const buffer_lengths whole{system.row_start[system.supernode_count], system.value_count, system.u_value_count};
    std::vector<std::int64_t> rows(whole[0]);
    std::vector<double> values(whole[1]), u_values(whole[2]);
    call.row_buffer = rows.data();
    call.value_buffer = values.data();
    call.u_value_buffer = u_values.data();
    for (int runs : {1, 2, 5}) {  // that are enough to have each panel once
      buffer_lengths lengths;
      // A run that takes panels until the next doesn't fit fills more than whole / runs. With 1000
      // values, 5 runs and a largest panel of 60, the buffer holds 260, each run but the last
      // takes more than 200, and 5 runs suffice.
      for (int kind = 0; kind < 3; ++kind) lengths[kind] = std::min(whole[kind], whole[kind] / runs + least[kind]);
      use_buffers(call, lengths);
      written_solve<double, std::int64_t> s(call, system, driver_form::complete_lu, 0, 2);
      constexpr std::int64_t many = 1000;
      // The counter goes down with each transfer, so what is missing from it afterwards is the
      // number of reads. It has to start above any count expected here, or a read would fail.
      // Setting it back to 0 ends the counting.
      test::controls().fail_transfer = many;
      s.run<22>(nuq_pds_blkslv_unsym_ooc_zarelo);
      const std::int64_t reads = many - std::exchange(test::controls().fail_transfer, 0);
      // The way back has the last run already. It alone needs U.
      EXPECT_LE(reads, 2 * (runs + runs - 1) + runs);
    }
  });
}

TEST(SolvesOnDisk, SayWhenAPanelCannotBeRead) {
  with_small_buffers([](const auto& system, const auto& call) {
    // Takes the error out of the record, so that the next solve starts with 0.
    const auto solve = [&](int threads) {
      written_solve<double, std::int64_t> s(call, system, driver_form::complete_lu, 0, 3);
      s.threads = threads;
      s.run<22>(nuq_pds_blkslv_unsym_ooc_zarelo);
      return std::pair{std::exchange(call.record->error, 0), s.x};
    };
    const std::array good = {solve(1), solve(2)};  // threads share the columns; one by itself rounds otherwise than several
    for (const auto& [status, x] : good) EXPECT_EQ(status, 0);
    int failures = 0;
    test::with_each_transfer_failing(
        [&] {
          // The number of threads changes after each failure, and the result is compared with the
          // good one of the same number, because the comparison is exact.
          const int other = failures % 2;
          const auto now = solve(1 + other);
          if (now.first == 0) EXPECT_EQ(now.second, good[other].second);
          if (now.first != 0) EXPECT_EQ(now.first, -11);
          failures += now.first != 0;
        },
        5);
    // At least six failures mean at least three with one thread and three with two.
    EXPECT_GT(failures, 5);
    panel_store<std::int64_t>* const store = std::exchange(call.record->store, nullptr);
    EXPECT_EQ(solve(1).first, -11) << "nothing was factored";
    call.record->store = store;
    call.store()[panel_data::values].use_buffer(3);
    EXPECT_EQ(solve(2).first, -11) << "no room for a panel";
  });
}

TEST(SolvesOnDisk, LeaveOutWhatTheFactorisationHasSolved) {
  with_small_buffers([](const auto& system, const auto& call) {
    for (int columns : {1, 2}) {
      for (int forbids : {0, 1}) {
        // Both solves share one record, so phase and forbids_forward are set anew before each.
        const auto solve = [&](auto& s, int phase, int step) {
          call.record->phase = phase;
          call.record->forbids_forward = forbids;
          s.step = step;
          s.template run<22>(nuq_pds_blkslv_unsym_ooc_zarelo);
        };
        written_solve<double, std::int64_t> whole(call, system, driver_form::complete_lu, 0, columns),
            backward(call, system, driver_form::complete_lu, 0, columns);
        solve(whole, phase::all, step::all);
        // With phase::all, a single column and nothing forbidden, step::all has to give what an
        // explicit backward step gives from the same right-hand side. In the other three cases it
        // has to equal a full solve.
        const bool leaves_out = columns == 1 && forbids == 0;
        solve(backward, 0, leaves_out ? step::backward : step::all);
        EXPECT_EQ(whole.x, backward.x) << columns << " columns, " << forbids;
      }
    }
  });
}

}  // namespace
}  // namespace nuq::solver
