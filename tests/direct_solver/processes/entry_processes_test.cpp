/*
 * Runs the solver's entry point for several MPI processes and checks solutions, statuses and what
 * stays untouched. Every process builds the same whole system in a user object, which passes on
 * only its own rows and later measures the error against the whole. Tests change the public
 * parameters and arrays between calls of run, and use the place_ and take_ methods to hand over
 * the matrix or the vectors in another form. The calls are collective: all processes have to make
 * them in the same order, including the release in user's destructor. Expectations therefore hold
 * on each process, with rank 0 treated apart where only it gets results.
 */
#include <gtest/gtest.h>
#include <mpi.h>
#include <nuq/direct_solver.h>

#include <random>

#include "blas/split.hpp"
#include "direct_solver/call/kept_system.hpp"
#include "direct_solver/exports/behind_handle/factor_and_solve.hpp"
#include "direct_solver/matrices.hpp"
#include "direct_solver/processes/one_process_fails.hpp"

namespace nuq::test {
namespace {

using distributed::group;

// The integer type selects the entry point: 64-bit integers use this one, std::int32_t the
// specialisation below.
template <class I>
inline constexpr auto solve = nuq_cpds_zarelo;
template <>
inline constexpr auto solve<std::int32_t> = nuq_cpds_lp64_zarelo;

// Which rows each process has. Only the first form leaves a matrix as it is: the others let the solver scale it.
enum class held { by_rank, by_rank_scaled, in_falling_order, overlapping };

// A caller's program on one of the processes, with its rows of a system.
template <class T, class I>
class user {
 public:
  // Builds the same system on every process, then cuts out the part to pass. The group is kept by
  // reference and used again in the destructor's call, so it has to outlive the user.
  user(const group& all, const pattern& rows, int kind, int spread, held form, I columns, I base = 1)
      : all_(all), a_(make_matrix<T, I>(rows, kind)), form_(form), columns_(columns), base_(base) {
    if (form == held::by_rank) a_ = with_strong_diagonal(a_);
    parameters[NUQ_PDS_ARE_SET] = 1;
    parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 3;
    parameters[NUQ_PDS_SCALING] = form != held::by_rank;
    parameters[NUQ_PDS_PIVOTING] = 1;
    parameters[NUQ_PDS_SINGLE_PRECISION] = sizeof(real_of<T>) == 4;
    parameters[NUQ_PDS_ZERO_BASED] = base == 0;
    // The right-hand sides repeat -2, -1, 0, 1, 2, 3, 4.
    for (I e = 0; e < columns * a_.n; ++e) whole_b_.push_back(T(static_cast<real_of<T>>(e % 7) - 2));
    // Sets own_, which the loop for b needs, so it has to come first.
    place_matrix(spread);
    // Where several processes hold a row, each gives its share, and the shares add up to the row's
    // true right-hand side.
    for (I k = 0; k < columns; ++k)
      for (I i = static_cast<I>(own_.start); i < own_.end(); ++i)
        b.push_back((spread == NUQ_PDS_ON_FIRST ? T(1) : share_of(i)) * whole_b_[k * a_.n + i]);
    // 99 marks entries that the solver hasn't written; error_of_x relies on it.
    x.resize(whole_b_.size(), T(99));
  }
  user(const user&) = delete;
  // Releases the handle on all processes together. A copy would release the same handle twice,
  // which is why copying is deleted.
  ~user() { run(NUQ_PDS_RELEASE); }

  // error starts at 77, so a call that doesn't set it is noticed, and the returned value has to
  // agree with it. With replaces_b the same array is passed as b and x.
  std::int64_t run(I phase) {
    const I kind = a_.kind;
    const std::int32_t communicator = MPI_COMM_WORLD;
    I error = 77;
    const std::int64_t result = solve<I>(handle, &factors, &factor, &kind, &phase, &a_.n, values.data(), starts_.data(),
                                         columns_of_a_.data(), marks.empty() ? nullptr : marks.data(), &columns_, parameters,
                                         &message_level, replaces_b ? x.data() : b.data(), x.data(), &error, &communicator);
    EXPECT_EQ(result, error);
    return result;
  }

  // From now on the matrix, `times` as large as before, is given as `spread` says.
  void place_matrix(int spread, T times = T(1)) {
    place_rows(spread);
    values.clear();
    columns_of_a_.clear();
    starts_.assign(1, base_);
    // Changes the whole matrix itself, so factors build up over calls: times 1 and then 3 gives 3
    // times the first matrix, and a further 3 would give 9.
    for (T& value : a_.values) value *= times;
    for (I i = static_cast<I>(own_.start); i < own_.end(); ++i) {
      const T part = spread == NUQ_PDS_ON_FIRST ? T(1) : share_of(i);
      for (I e = a_.row_start[i]; e < a_.row_start[i + 1]; ++e) {
        columns_of_a_.push_back(a_.columns[e] + base_);
        values.push_back(part * a_.values[e]);
      }
      starts_.push_back(static_cast<I>(values.size()) + base_);
    }
  }

  // From now on all values of the matrix are 1 or -1.
  void take_signs(unsigned seed) {
    // The engine is seeded alike everywhere and runs over the whole matrix, so all processes agree
    // on the signs without communicating.
    take_values([engine = std::mt19937(seed)](I, I) mutable { return engine() % 2 == 0 ? T(1) : T(-1); });
  }
  // From now on they are value_of(row, column), both from 0.
  template <class ValueOf>
  void take_values(ValueOf value_of) {
    for (I i = 0; i < a_.n; ++i)
      for (I e = a_.row_start[i]; e < a_.row_start[i + 1]; ++e) a_.values[e] = value_of(i, a_.columns[e]);
    // The passed arrays are copies of a_, so they are made again, in the form that was set last.
    place_matrix(static_cast<int>(parameters[NUQ_PDS_SPREAD]));
  }

  // From now on one process gives all right-hand sides, whoever has the matrix.
  void give_b_on(int process) {
    // The others name rows 1 to 0, which is an empty range, and pass an empty b. The spread
    // parameter stays as it was.
    const bool gives = all_.rank() == process;
    parameters[NUQ_PDS_FIRST_ROW] = 1;
    parameters[NUQ_PDS_LAST_ROW] = gives ? a_.n : 0;
    b = gives ? whole_b_ : std::vector<T>();
  }

  // From now on right-hand sides and solutions stand as `spread` says, whoever has the matrix.
  void place_vectors(int spread, bool in_one_array) {
    place_rows(spread);
    b.clear();
    // Rows are copied in full, not by share_of as in the constructor, so this is for forms in
    // which no row has two holders.
    for (I k = 0; k < columns_; ++k)
      b.insert(b.end(), whole_b_.begin() + k * a_.n + own_.start, whole_b_.begin() + k * a_.n + own_.end());
    x.assign(whole_b_.size(), T(99));
    replaces_b = in_one_array;
    // b may be shorter than x: it fills the front of the array, with own_.length as the distance
    // between columns, and the rest keeps 99.
    if (replaces_b) std::copy(b.begin(), b.end(), x.begin());
  }
  // Whether nobody has the whole matrix.
  bool stays_spread() const { return handle[solver::spread_word] != nullptr; }

  // This process's rows of a whole vector, as place_vectors has them.
  bool has_row(std::int64_t row) const { return row >= own_.start && row < own_.end(); }
  // With rows to rows, x holds only own rows, packed by column. If this process has rows 45 to 89
  // of 90, row 50 of column 1 stands at 45 + 5 = 50; in a whole vector it stands at 90 + 50 = 140.
  // The row has to be one that has_row accepts in the packed case.
  T& x_at(std::int64_t row, I column) {
    const bool by_rows = parameters[NUQ_PDS_SPREAD] == NUQ_PDS_ROWS_TO_ROWS;
    return by_rows ? x[column * own_.length + row - own_.start] : x[column * a_.n + row];
  }

  // Everyone with the part of x that it got; the others with 0.
  double error_of_x() {
    // For rows to rows this is collective, because the parts are summed over all processes;
    // everyone has to call it then.
    std::vector<T> whole(x.size());
    const int spread = parameters[NUQ_PDS_SPREAD];
    if (spread == NUQ_PDS_ROWS_TO_ROWS) {
      // Puts the own rows in their places in the whole vector, divided by the number of processes
      // that hold them. After the sum an overlapping row counts once, as the mean of its copies.
      for (std::int64_t k = 0; k < columns_; ++k)
        for (std::int64_t i = 0; i < own_.length; ++i)
          whole[k * a_.n + own_.start + i] =
              x[k * own_.length + i] / T(static_cast<real_of<T>>(holders(own_.start + i, all_.size())));
      all_.sum(whole.data(), whole.size());
    } else if (spread == NUQ_PDS_ROWS_TO_ALL || all_.rank() == 0) {
      whole = x;
    } else {
      // This process wasn't meant to get a solution, so its x must still be untouched.
      EXPECT_EQ(x, std::vector<T>(x.size(), T(99)));
      return 0;
    }
    double largest = 0;
    const I trans = parameters[NUQ_PDS_TRANSPOSED];
    // The error is measured in the system that was really solved, so the matrix is transposed here
    // if the solver was asked to do so.
    const sparse_matrix<T, I> a = trans != 0 ? transposed(a_, trans == 1) : a_;
    for (I k = 0; k < columns_; ++k) {
      const auto column = [&](const std::vector<T>& v) {
        return std::vector<T>(v.begin() + k * a_.n, v.begin() + (k + 1) * a_.n);
      };
      const double error = backward_error(a, column(whole), column(whole_b_));
      if (!(error <= largest)) largest = error;
    }
    return largest;
  }

  I factors = 1, factor = 1, message_level = 0;
  void* handle[64] = {};
  I parameters[64] = {};
  std::vector<T> values, b, x;
  // Empty means that null is passed.
  std::vector<I> marks;  // of chosen rows
  bool replaces_b = false;

 private:
  // own_ counts from 0 with a length, the parameters from 1 with an inclusive end: start 45 and
  // length 45 become rows 46 to 90. Processes without rows name 1 to 0.
  void place_rows(int spread) {
    parameters[NUQ_PDS_SPREAD] = spread;
    own_ = spread == NUQ_PDS_ON_FIRST ? range{0, all_.rank() == 0 ? a_.n : 0} : rows_of(all_.rank());
    parameters[NUQ_PDS_FIRST_ROW] = static_cast<I>(own_.start + 1);
    parameters[NUQ_PDS_LAST_ROW] = static_cast<I>(own_.end());
  }
  // Where they overlap, each process also has some of its neighbours'.
  range rows_of(int process) const {
    // Relies on the order of the enumerators: the first two forms give rows in the order of the
    // ranks, the later ones in reverse. With 90 rows on two processes and overlaps, process 0 has
    // rows 42 to 89 and process 1 rows 0 to 47, so that 42 to 47 are held twice.
    const std::int64_t place = form_ <= held::by_rank_scaled ? process : all_.size() - 1 - process, n = a_.n,
                       more = form_ == held::overlapping ? 3 : 0;
    const std::int64_t first = std::max<std::int64_t>(n * place / all_.size() - more, 0);
    return {first, std::min(n * (place + 1) / all_.size() + more, n) - first};
  }
  // Counts the holders of a row among the processes with ranks below the limit. The total number
  // of processes as limit counts all of them.
  int holders(std::int64_t row, int below_rank) const {
    int count = 0;
    for (int p = 0; p < below_rank; ++p) count += row >= rows_of(p).start && row < rows_of(p).end();
    return count;
  }
  // What this process gives of a row: together they give the row once.
  T share_of(std::int64_t row) const {
    // A sole holder gives 1. Of several, the lowest rank gives 2, the next one -1 and further ones
    // 0, which adds up to 1. Unequal shares show whether the solver really sums them instead of
    // taking one copy.
    const int before = holders(row, all_.rank());
    if (before > 0) return T(before == 1 ? -1 : 0);
    return T(holders(row, all_.size()) > 1 ? 2 : 1);
  }

  const group& all_;
  sparse_matrix<T, I> a_;
  held form_;
  I columns_, base_;
  range own_;
  std::vector<I> starts_, columns_of_a_;
  std::vector<T> whole_b_;
};

// Goes through kinds, spreads and ways of holding rows. Index base, transposition and number of
// columns change along with them rather than in loops of their own, which keeps the number of runs
// small.
template <class T, class I>
void expect_solutions(std::initializer_list<int> kinds) {
  const group all(MPI_COMM_WORLD);
  I base = 0, trans = 0, call = 0;
  for (int kind : kinds) {
    for (const int spread : {NUQ_PDS_ON_FIRST, NUQ_PDS_ROWS_TO_FIRST, NUQ_PDS_ROWS_TO_ROWS, NUQ_PDS_ROWS_TO_ALL}) {
      for (const held form : {held::by_rank, held::by_rank_scaled, held::in_falling_order, held::overlapping}) {
        // One process gives the whole matrix here, so nothing could overlap.
        if (form == held::overlapping && spread == NUQ_PDS_ON_FIRST) continue;
        // The base alternates 1, 0, 1 and so on, trans runs 1, 2, 0, and the columns are 1, 3, 3,
        // 1 in turn.
        base = 1 - base;
        trans = (trans + 1) % 3;
        const I columns = ++call % 4 < 2 ? 1 : 3;
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", spread " << spread << ", rows held " << static_cast<int>(form)
                                        << ", transposed " << trans << ", " << columns << " columns");
        user<T, I> u(all, grid_pattern(9, 10), kind, spread, form, columns, base);
        u.parameters[NUQ_PDS_TRANSPOSED] = trans;
        EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
        EXPECT_LT(u.error_of_x(), 20);
        // The matrix stays spread only among several processes whose rows follow the order of the
        // ranks. In the other forms it is put together.
        EXPECT_EQ(u.stays_spread(), all.size() > 1 && spread != NUQ_PDS_ON_FIRST && form <= held::by_rank_scaled);
      }
    }
  }
}

TEST(SpreadSolver, SolvesRealDouble) { expect_solutions<double, std::int64_t>({2, -2, 11}); }
TEST(SpreadSolver, SolvesRealSingle) { expect_solutions<float, std::int32_t>({2, -2, 11}); }
TEST(SpreadSolver, SolvesComplexDouble) { expect_solutions<cdouble, std::int32_t>({4, -4, 6, 13}); }
TEST(SpreadSolver, SolvesComplexSingle) { expect_solutions<cfloat, std::int64_t>({4, -4, 6, 13}); }

// Phases out of order have to be refused on every process, and a refused call must leave the
// handle fit for the right phase that follows.
TEST(SpreadSolver, WorksPhaseByPhaseAndReportsToEveryone) {
  const group all(MPI_COMM_WORLD);
  for (const held form : {held::by_rank, held::overlapping}) {
    SCOPED_TRACE(static_cast<int>(form));
    user<double, std::int64_t> u(all, grid_pattern(9, 10), -2, NUQ_PDS_ROWS_TO_ROWS, form, 2);
    u.parameters[NUQ_PDS_SOLUTION_REPLACES_B] = 1;
    EXPECT_EQ(u.run(NUQ_PDS_FACTOR), NUQ_PDS_INVALID);
    EXPECT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
    EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_INVALID);
    EXPECT_EQ(u.run(NUQ_PDS_FACTOR), 0);
    // The 9 by 10 grid has 90 unknowns, and each has an eigenvalue of one sign or the other.
    EXPECT_EQ(u.parameters[NUQ_PDS_POSITIVE_EIGENVALUES] + u.parameters[NUQ_PDS_NEGATIVE_EIGENVALUES], 90);
    EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
    EXPECT_LT(u.error_of_x(), 10);
    // The solution stands in both arrays. x is as long as the whole vectors, so only its front is
    // compared.
    EXPECT_EQ(u.b, std::vector<double>(u.x.begin(), u.x.begin() + static_cast<std::ptrdiff_t>(u.b.size())));

    // Row 1000 lies outside the matrix. The true last row is put back before the next check, so
    // that only one thing is wrong at a time.
    const std::int64_t rows = std::exchange(u.parameters[NUQ_PDS_LAST_ROW], 1000);
    EXPECT_EQ(u.run(NUQ_PDS_FACTOR), NUQ_PDS_INVALID);
    u.parameters[NUQ_PDS_LAST_ROW] = rows;
    u.parameters[NUQ_PDS_SPREAD] = NUQ_PDS_ROWS_TO_ALL;
    EXPECT_EQ(u.run(NUQ_PDS_SOLVE), NUQ_PDS_INVALID) << "the solution doesn't fit in b";
  }
}

// The others have panels of the first factor already when process 0 finds that its values need another analysis.
TEST(SpreadSolver, SolvesAlsoWhatTheAnalysisDidNotKnow) {
  const group all(MPI_COMM_WORLD);
  for (const auto& [spread, form] : {std::pair(NUQ_PDS_ON_FIRST, held::in_falling_order),
                                     {NUQ_PDS_ROWS_TO_ALL, held::in_falling_order},
                                     {NUQ_PDS_ROWS_TO_ROWS, held::by_rank_scaled}}) {
    SCOPED_TRACE(testing::Message() << "spread " << spread << ", rows held " << static_cast<int>(form));
    user<double, std::int64_t> u(all, saddle_point_pattern(15, 12, 40), -2, spread, form, 2);
    // Set after the constructor, which turns both on for these forms.
    u.parameters[NUQ_PDS_SCALING] = u.parameters[NUQ_PDS_PIVOTING] = 0;
    EXPECT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
    // The second round factors 3 times the matrix with the same analysis, so the handle has to
    // work again after whatever the first round changed in it.
    for (const double times : {1, 3}) {
      u.place_matrix(spread, times);
      EXPECT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
      EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
      EXPECT_LT(u.error_of_x(), 10);
    }
  }
}

// A part of y grows and another one fades from step to step, and the end is tied to the start: no pivots help. The solution has
// to be found when b may have been overwritten already.
TEST(SpreadSolver, SolvesBoundaryValuesInARing) {
  const group all(MPI_COMM_WORLD);
  constexpr std::int64_t n = 800;
  // Each pair of unknowns is made from the pair before: the sum of the two is multiplied by 2 * up
  // = exp(2.5), about 12.2, and their difference by 2 * down = exp(-3.5), about 0.03. There are
  // 400 such steps.
  const double up = std::exp(2.5) / 2, down = std::exp(-3.5) / 2;
  pattern ring(n);
  // Row 5 has columns 4, 5 and 7, and row 799 has 798, 799 and 1. The wrapped columns of the last
  // two rows come out of order, hence the sorting below.
  for (std::int64_t i = 0; i < n; ++i) ring[i] = {i - i % 2, i - i % 2 + 1, (i + 2) % n};
  for (auto& row : ring) std::sort(row.begin(), row.end());
  user<double, std::int64_t> u(all, ring, 11, NUQ_PDS_ROWS_TO_ROWS, held::by_rank_scaled, 2);
  u.take_values([&](std::int64_t i, std::int64_t j) { return j == (i + 2) % n ? 1 : j == i ? -up - down : down - up; });
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  // From here b and x share one array, so the solver can't count on finding b there after it has
  // begun to write x.
  u.place_vectors(NUQ_PDS_ROWS_TO_ROWS, true);
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
  EXPECT_LT(u.error_of_x(), 10);
}

// Pivots are small or not beside their own rows, also where the others help with a matrix that process 0 has.
TEST(SpreadSolver, KeepsThePivotsOfLargeValues) {
  const group all(MPI_COMM_WORLD);
  user<double, std::int64_t> u(all, grid_pattern(9, 10), -2, NUQ_PDS_ON_FIRST, held::by_rank, 1);
  // Values near 1e9 without scaling: a limit for small pivots that is taken from the wrong size
  // would show as replaced pivots.
  u.place_matrix(NUQ_PDS_ON_FIRST, 1e9);
  EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
  EXPECT_EQ(u.parameters[NUQ_PDS_REPLACED_PIVOTS], 0);
}

TEST(SpreadSolver, RightHandSidesMayStandElsewhereThanTheMatrix) {
  const group all(MPI_COMM_WORLD);
  user<double, std::int64_t> u(all, grid_pattern(9, 10), 11, NUQ_PDS_ROWS_TO_ALL, held::by_rank, 2);
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  // The last process gives b, so with several processes it isn't the one that usually collects
  // things.
  u.give_b_on(all.size() - 1);
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
  EXPECT_LT(u.error_of_x(), 10);
}

// How the matrix came, and where its factor is.
struct placement {
  const char* name;
  int spread;
  held form;
  bool on_disk;
};
// Covers the states a handle can be in before a solve. Rows in falling order are those that the
// solver puts together.
const placement placements[] = {{"whole", NUQ_PDS_ON_FIRST, held::by_rank, false},
                                {"whole, on disk", NUQ_PDS_ON_FIRST, held::by_rank, true},
                                {"spread", NUQ_PDS_ROWS_TO_ROWS, held::by_rank, false},
                                {"spread, on disk", NUQ_PDS_ROWS_TO_ROWS, held::by_rank, true},
                                {"spread and scaled", NUQ_PDS_ROWS_TO_ROWS, held::by_rank_scaled, false},
                                {"put together", NUQ_PDS_ROWS_TO_ROWS, held::in_falling_order, false},
                                {"put together, on disk", NUQ_PDS_ROWS_TO_ROWS, held::in_falling_order, true}};

// place_vectors changes the spread parameter after the factorisation, so each solve combines a
// matrix that came in one form with vectors in another.
TEST(SpreadSolver, VectorsMayStandElsewhereThanTheMatrix) {
  const group all(MPI_COMM_WORLD);
  for (const placement& matrix : placements) {
    user<double, std::int64_t> u(all, grid_pattern(9, 10), 11, matrix.spread, matrix.form, 2);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = matrix.on_disk;
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0) << matrix.name;
    for (const int spread : {NUQ_PDS_ON_FIRST, NUQ_PDS_ROWS_TO_FIRST, NUQ_PDS_ROWS_TO_ROWS, NUQ_PDS_ROWS_TO_ALL}) {
      for (const bool in_one_array : {false, true}) {
        // In these forms the solution is whole while b has only the own rows, so one array can't
        // serve for both.
        if (in_one_array && (spread == NUQ_PDS_ROWS_TO_FIRST || spread == NUQ_PDS_ROWS_TO_ALL)) continue;
        SCOPED_TRACE(testing::Message() << "matrix " << matrix.name << ", vectors " << spread << ", in one array "
                                        << in_one_array);
        u.place_vectors(spread, in_one_array);
        EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
        // error_of_x would ask for an untouched x, but here that array was also passed as b.
        // Leaving it out on some processes can't block the others, as this spread needs no sum.
        if (in_one_array && spread == NUQ_PDS_ON_FIRST && all.rank() != 0) continue;
        EXPECT_LT(u.error_of_x(), 10);
      }
    }
  }
}

// What isn't asked for stays as it is, on every process.
TEST(SpreadSolver, PartialSolutionsLeaveTheOtherRowsAlone) {
  const group all(MPI_COMM_WORLD);
  const std::int64_t n = 90;
  for (const placement& matrix : placements) {
    user<cdouble, std::int32_t> u(all, grid_pattern(9, 10), 13, matrix.spread, matrix.form, 2);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = matrix.on_disk;
    u.marks.resize(n);
    for (const int row : {0, 7, 44, 45, 89}) u.marks[row] = 1;
    u.parameters[NUQ_PDS_PARTIAL_SOLVE] = 3;
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0) << matrix.name;
    u.parameters[NUQ_PDS_PARTIAL_SOLVE] = 0;
    ASSERT_EQ(u.run(NUQ_PDS_FACTOR), 0) << matrix.name;
    for (const int spread : {NUQ_PDS_ON_FIRST, NUQ_PDS_ROWS_TO_FIRST, NUQ_PDS_ROWS_TO_ROWS, NUQ_PDS_ROWS_TO_ALL}) {
      SCOPED_TRACE(testing::Message() << "matrix " << matrix.name << ", vectors " << spread);
      u.place_vectors(spread, false);
      EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
      const std::vector<cdouble> full = u.x, b = u.b;
      // Only for these two forms do b and x have the same layout, so only there can the solution
      // go to b.
      const bool replaces_b = spread == NUQ_PDS_ON_FIRST || spread == NUQ_PDS_ROWS_TO_ROWS;
      u.parameters[NUQ_PDS_PARTIAL_SOLVE] = 3;
      u.parameters[NUQ_PDS_SOLUTION_REPLACES_B] = replaces_b;
      // Each process fills in a number of its own, so a value that came over from another
      // process's array is noticed too.
      std::fill(u.x.begin(), u.x.end(), cdouble(99 + all.rank()));
      EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
      u.parameters[NUQ_PDS_PARTIAL_SOLVE] = u.parameters[NUQ_PDS_SOLUTION_REPLACES_B] = 0;
      // Relies on the order of the constants: from rows to rows on, every process gets something.
      const bool gets_x = spread >= NUQ_PDS_ROWS_TO_ROWS || all.rank() == 0;
      for (std::int32_t column = 0; column < 2; ++column) {
        for (std::int64_t row = 0; row < n; ++row) {
          if (!gets_x || (spread == NUQ_PDS_ROWS_TO_ROWS && !u.has_row(row))) continue;
          // An index instead of a reference, because the same place is looked up in x, full and
          // both versions of b.
          const std::int64_t place = &u.x_at(row, column) - u.x.data();
          const bool is_chosen = u.marks[row] != 0;
          EXPECT_LT(std::abs(u.x[place] - (is_chosen ? full[place] : cdouble(99 + all.rank()))), 1e-10) << "row " << row;
          if (replaces_b) EXPECT_EQ(u.b[place], is_chosen ? u.x[place] : b[place]) << "row " << row;
        }
      }
    }
  }
}

// The matrices of one handle, and those that a factor has in turn, may come in different ways.
TEST(SpreadSolver, SolutionsAreCorrectedWithTheMatrixOfTheirFactor) {
  const group all(MPI_COMM_WORLD);
  for (const placement& matrix : placements) {
    SCOPED_TRACE(matrix.name);
    user<double, std::int64_t> u(all, grid_pattern(9, 10), 11, matrix.spread, matrix.form, 2);
    u.factors = 2;
    u.parameters[NUQ_PDS_OUT_OF_CORE] = matrix.on_disk;
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
    u.factor = 2;
    u.place_matrix(NUQ_PDS_ON_FIRST);
    ASSERT_EQ(u.run(NUQ_PDS_FACTOR), 0);

    u.factor = 1;
    u.place_matrix(NUQ_PDS_ROWS_TO_ROWS);
    // Says that process 0 has everything, while the arrays with the matrix still hold just its own
    // rows. The solver mustn't read them as a whole matrix.
    u.place_vectors(NUQ_PDS_ON_FIRST, false);
    EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
    EXPECT_LT(u.error_of_x(), 10) << "process 0 has only some of its matrix's rows";

    // Factor 1 gets 3 times its matrix, now from process 0. A solve that still corrected with the
    // earlier one would miss the solution.
    u.place_matrix(NUQ_PDS_ON_FIRST, 3);
    ASSERT_EQ(u.run(NUQ_PDS_FACTOR), 0);
    u.place_vectors(NUQ_PDS_ROWS_TO_ROWS, false);
    EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
    EXPECT_LT(u.error_of_x(), 20) << "the factor had another matrix before";
  }
}

// Where nothing but a small leak holds the other rows, they have no good pivot beside the chosen one, which is the last. Only
// who has the whole matrix corrects what is made of such a factor.
struct leaking : user<double, std::int64_t> {
  static constexpr double weak = 0x1p-10, small = 0x1p-47, large = 0.5;

  explicit leaking(const group& all) : user(all, {{0, 1}, {0, 1, 2}, {1, 2}}, -2, NUQ_PDS_ROWS_TO_FIRST, held::by_rank, 1) {
    parameters[NUQ_PDS_SCHUR_COMPLEMENT] = 2;
    marks = {0, 0, 1};
  }
  // The pattern isn't changed, so one analysis serves for all leaks.
  void take_leak(double leak) {
    take_values([&](std::int64_t i, std::int64_t j) { return i != j ? (i == 0 ? -1 : weak) : i == 0 ? 1 + leak : 1; });
  }
  // The last diagonal entry less weak * weak times (1 + leak) / leak, which is the inverse's entry
  // for the middle row. With the large leak this is 1 - 3 * 2^-20, close to 1; with the small one
  // it is about -2^27.
  static double complement(double leak) { return 1 - weak * weak * (1 + leak) / leak; }
};

TEST(SpreadSolver, FactorsWithPoorPivotsBesideChosenRowsMoveAlone) {
  const group all(MPI_COMM_WORLD);
  leaking u(all);
  u.factors = 2;
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
  // The chosen row is known from the analysis; later calls pass null.
  u.marks.clear();
  // A factor with the small leak leaves the spread form, yet the handle counts as spread while the
  // other factor still is. So stays_spread turns false in the third step, when both have had the
  // small leak, and stays false when factor 2 gets the large one again.
  const struct {
    std::int64_t factor;
    double leak;
    bool stays_spread;
  } factorisations[] = {{1, u.large, true}, {2, u.small, true}, {1, u.small, false}, {2, u.large, false}};
  // Indexed by factor, which counts from 1; entry 0 is unused. It remembers the matrix that each
  // factor has at the moment.
  double leaks[] = {0, u.large, u.large};
  for (const auto& f : factorisations) {
    SCOPED_TRACE(testing::Message() << "factor " << f.factor << ", leak " << f.leak);
    u.factor = f.factor;
    u.take_leak(leaks[f.factor] = f.leak);
    ASSERT_EQ(u.run(NUQ_PDS_FACTOR), 0);
    // Process 0 finds the complement, a single number here, in x after the factorisation.
    if (all.rank() == 0) EXPECT_NEAR(u.x[0] / u.complement(f.leak), 1, 1e-4);
    EXPECT_EQ(u.stays_spread(), all.size() > 1 && f.stays_spread);
    // Solves with every factor made so far, which is just the first one after the first step. Each
    // solve gets its own matrix back, and x is filled with 99 again because the complement was
    // written there.
    for (u.factor = 1; u.factor <= (&f == factorisations ? 1 : 2); ++u.factor) {
      u.take_leak(leaks[u.factor]);
      std::fill(u.x.begin(), u.x.end(), 99);
      EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
      EXPECT_LT(u.error_of_x(), 10);
    }
  }
}

// An allocation fails on one process at a time, and all have to return, with either success or
// lack of memory. The last run has to succeed and give the right complement, for the leak that
// keeps the factor spread and for the one that doesn't.
TEST(SpreadSolver, EveryoneLearnsOfAFailureBesideChosenRows) {
  const group all(MPI_COMM_WORLD);
  for (const double leak : {leaking::small, leaking::large}) {
    leaking u(all);
    u.take_leak(leak);
    std::int64_t last = 77;
    with_each_allocation_failing_on_one(all, [&] {
      last = u.run(NUQ_PDS_ANALYSE_AND_FACTOR);
      EXPECT_TRUE(last == 0 || last == NUQ_PDS_NO_MEMORY) << last;
    });
    EXPECT_EQ(last, 0);
    if (all.rank() == 0) EXPECT_NEAR(u.x[0] / u.complement(leak), 1, 1e-4);
  }
}

// Values beside an empty list of changed rows aren't read: they may be missing, or others.
TEST(SpreadSolver, WhereNoRowHasChangedTheFactorAndItsMatrixStay) {
  const group all(MPI_COMM_WORLD);
  for (const placement& matrix : placements) {
    for (const bool has_values : {false, true}) {
      SCOPED_TRACE(testing::Message() << matrix.name << ", other values " << has_values);
      user<double, std::int64_t> u(all, grid_pattern(9, 10), -2, matrix.spread, matrix.form, 2);
      u.parameters[NUQ_PDS_OUT_OF_CORE] = matrix.on_disk;
      ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
      // Replaced by 77, so that the check below shows that the call reports the number again and
      // doesn't just leave it.
      const std::int64_t positive = std::exchange(u.parameters[NUQ_PDS_POSITIVE_EIGENVALUES], 77);
      // The true values are kept aside while the call gets either none or only 99s. A solver that
      // read them would end with another factor or a wrong correction.
      const std::vector<double> values = std::exchange(u.values, std::vector<double>(has_values ? u.values.size() : 0, 99));
      // The list begins with its length, so this one names no rows.
      u.marks = {0};
      u.parameters[NUQ_PDS_CHANGED_ROWS] = 1;
      EXPECT_EQ(u.run(NUQ_PDS_FACTOR), 0);
      EXPECT_EQ(u.parameters[NUQ_PDS_POSITIVE_EIGENVALUES], positive);
      u.parameters[NUQ_PDS_CHANGED_ROWS] = 0;
      u.marks.clear();
      // The solve may correct with the passed values, so they have to be the factor's own again.
      u.values = values;
      EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
      EXPECT_LT(u.error_of_x(), 10);
    }
  }
}

// Rows of one process come to places of another.
TEST(SpreadSolver, SolvesWithoutADiagonalOrSaysThatItCant) {
  const group all(MPI_COMM_WORLD);
  for (const int spread : {NUQ_PDS_ON_FIRST, NUQ_PDS_ROWS_TO_ROWS}) {
    user<double, std::int64_t> real(all, triangles_pattern(9, 10, false), 11, spread, held::by_rank, 2);
    EXPECT_EQ(real.run(NUQ_PDS_ALL), 0);
    EXPECT_LT(real.error_of_x(), 1e4);
    user<cfloat, std::int32_t> complex(all, triangles_pattern(9, 10, false), 13, spread, held::by_rank, 1, 0);
    EXPECT_EQ(complex.run(NUQ_PDS_ALL), 0);
    EXPECT_LT(complex.error_of_x(), 1e4);

    // A full matrix of ones has rank 1. The factorisation has to report it, and the solve
    // afterwards as well, even for tiny right-hand sides.
    user<double, std::int64_t> singular(all, pattern(6, {0, 1, 2, 3, 4, 5}), 11, spread, held::by_rank, 1);
    std::fill(singular.values.begin(), singular.values.end(), 1);
    EXPECT_EQ(singular.run(NUQ_PDS_ALL), NUQ_PDS_NOT_POSITIVE);
    for (double& value : singular.b) value *= 1e-200;
    EXPECT_EQ(singular.run(NUQ_PDS_SOLVE), NUQ_PDS_NOT_POSITIVE);
  }
}

// Many pivots cancel and are replaced: the factor is that of another matrix, and a few corrections don't reach these solutions.
template <class T>
void expect_solutions_of_signs(std::initializer_list<int> kinds) {
  const group all(MPI_COMM_WORLD);
  for (const int kind : kinds) {
    for (const int seed : {98, 1078, 1778, 1826, 2606, 3402}) {
      SCOPED_TRACE(testing::Message() << "kind " << kind << ", seed " << seed);
      // Size and density follow from the seed: 98 gives 20 + 38 = 58 rows and 4 as the second
      // argument.
      const pattern rows = random_graph_pattern(20 + seed % 60, 2 + seed % 3, true);
      user<T, std::int64_t> u(all, rows, kind, NUQ_PDS_ROWS_TO_FIRST, held::by_rank, 2);
      u.take_signs(seed);
      EXPECT_EQ(u.run(NUQ_PDS_ALL), 0);
      EXPECT_LT(u.error_of_x(), 1000);
    }
  }
}

TEST(SpreadSolver, FindsSolutionsFarFromItsFactors) {
  expect_solutions_of_signs<double>({-2, 11});
  expect_solutions_of_signs<cdouble>({6, 13});
}

// A solve with other values may need a factor of its own, which can't take the place of the other processes' parts.
TEST(SpreadSolver, SolutionsOfOtherValuesLeaveTheFactorAlone) {
  // Solves once with values that don't belong to the factor, then again with the right ones, which
  // must give the first solution.
  const group all(MPI_COMM_WORLD);
  user<double, std::int64_t> u(all, grid_pattern(9, 10), 11, NUQ_PDS_ON_FIRST, held::by_rank_scaled, 1);
  ASSERT_EQ(u.run(NUQ_PDS_ALL), 0);
  const std::vector<double> expected = u.x, values = u.values;
  // Every seventh value changes its sign and the others become their reciprocals, so the old
  // factor is of little use for them. The status of that solve isn't checked; what counts is the
  // state it leaves.
  for (std::size_t e = 0; e < values.size(); ++e) u.values[e] = e % 7 == 0 ? -values[e] : 1 / values[e];
  u.run(NUQ_PDS_SOLVE);
  u.values = values;
  ASSERT_EQ(u.run(NUQ_PDS_SOLVE), 0);
  for (std::size_t i = 0; i < expected.size(); ++i) EXPECT_NEAR(u.x[i], expected[i], 1e-9) << i;
}

TEST(SpreadSolver, EveryoneLearnsOfAFailure) {
  const group all(MPI_COMM_WORLD);
  for (const auto& [kind, form] :
       {std::pair(2, held::by_rank), {2, held::overlapping}, {-2, held::by_rank_scaled}, {11, held::by_rank_scaled}}) {
    SCOPED_TRACE(testing::Message() << "kind " << kind << ", rows held " << static_cast<int>(form));
    // Taken before the user exists and compared after its scope has ended, so the handle's release
    // is included in the balance.
    const std::int64_t before = controls().allocations;
    {
      user<double, std::int32_t> u(all, grid_pattern(6, 7), kind, NUQ_PDS_ROWS_TO_ROWS, form, 3);
      std::int64_t last = 77;
      with_each_allocation_failing_on_one(
          all,
          [&] {
            last = u.run(NUQ_PDS_ALL);
            EXPECT_TRUE(last == 0 || last == NUQ_PDS_NO_MEMORY) << last;
          },
          3);
      EXPECT_EQ(last, 0);
      EXPECT_LT(u.error_of_x(), 10);
      // Only one process changes a value, but all must return the same status: an error for the
      // definite kind, success for the others.
      if (all.rank() == all.size() - 1) u.values[0] = -1000;  // the first row's diagonal
      EXPECT_EQ(u.run(NUQ_PDS_ALL), kind == 2 ? NUQ_PDS_NOT_POSITIVE : 0);
    }
    EXPECT_EQ(controls().allocations, before);
  }
}

// One process's transfer fails, and everyone has to hear of it. The analysis survives this, so the
// same handle then factors to disk twice, and once more in memory.
TEST(SpreadSolver, KeepsTheFactorOnDisk) {
  const group all(MPI_COMM_WORLD);
  for (const int kind : {2, 11}) {
    user<double, std::int64_t> u(all, grid_pattern(9, 10), kind, NUQ_PDS_ROWS_TO_ALL, held::by_rank, 1);
    u.parameters[NUQ_PDS_OUT_OF_CORE] = 1;
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
    if (all.rank() == all.size() - 1) controls().fail_transfer = 1;
    EXPECT_EQ(u.run(NUQ_PDS_FACTOR), NUQ_PDS_DISK_FAILED) << "one disk was full";
    controls().fail_transfer = 0;
    for (int repeat = 0; repeat < 2; ++repeat) {
      EXPECT_EQ(u.run(NUQ_PDS_FACTOR), 0);
      EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
      EXPECT_LT(u.error_of_x(), 10);
    }
    u.parameters[NUQ_PDS_OUT_OF_CORE] = 0;
    EXPECT_EQ(u.run(NUQ_PDS_FACTOR_AND_SOLVE), 0);
    EXPECT_LT(u.error_of_x(), 10);
  }
}

TEST(SpreadSolver, ReportsItsMemoryAtTheFirstMessageLevel) {
  const group all(MPI_COMM_WORLD);
  for (const int level : {1, 2}) {
    user<double, std::int64_t> u(all, grid_pattern(9, 10), 2, NUQ_PDS_ROWS_TO_ROWS, held::by_rank, 1);
    ASSERT_EQ(u.run(NUQ_PDS_ANALYSE), 0);
    // Raised after the analysis, so the captured text is that of the factorisation alone. The
    // report is expected at level 1 from process 0, and only when the matrix is spread.
    u.message_level = level;
    testing::internal::CaptureStdout();
    EXPECT_EQ(u.run(NUQ_PDS_FACTOR), 0);
    const bool reports = testing::internal::GetCapturedStdout().find("Memory allocated") != std::string::npos;
    EXPECT_EQ(reports, u.stays_spread() && level == 1 && all.rank() == 0) << "level " << level;
  }
}

// Process 0 would wait for the others forever.
TEST(SpreadSolver, OneProcessAloneCantUseAFactorOfAll) {
  const group all(MPI_COMM_WORLD);
  user<double, std::int64_t> u(all, grid_pattern(9, 10), 11, NUQ_PDS_ON_FIRST, held::by_rank, 1);
  ASSERT_EQ(u.run(NUQ_PDS_ANALYSE_AND_FACTOR), 0);
  // Process 0 calls the solver's entry for a single process with the shared handle, while the
  // others call nothing. With several processes this has to be refused at once; a lone process may
  // solve so. The common solve below shows that the factor is still usable.
  if (all.rank() == 0) {
    const std::int64_t one = 1, phase = NUQ_PDS_SOLVE, silent = 0;
    std::int64_t error = 77;
    nuq_pds_pds_unsym_fct_slv_real(&one, &phase, u.parameters, nullptr, nullptr, nullptr, nullptr, nullptr, u.x.data(),
                                   u.b.data(), u.handle, &silent, &error);
    EXPECT_EQ(error, all.size() > 1 ? NUQ_PDS_INVALID : 0);
  }
  EXPECT_EQ(u.run(NUQ_PDS_SOLVE), 0);
  EXPECT_LT(u.error_of_x(), 10);
}

// Everyone names all rows; process 0 has all entries.
TEST(SpreadSolver, RowsWithoutEntriesNeedNoColumnsOrValues) {
  const group all(MPI_COMM_WORLD);
  const bool has_entries = all.rank() == 0;
  const std::int32_t communicator = MPI_COMM_WORLD;
  // The matrix has the rows 2 1 and 1 3. For others than process 0 the starts are all 1, which
  // means no entries, so null columns and values are allowed.
  const std::int64_t one = 1, two = 2, kind = 11, silent = 0, starts[] = {1, 3, 5}, columns[] = {1, 2, 1, 2},
                     none[] = {1, 1, 1};
  const double values[] = {2, 1, 1, 3};
  // Every process names both rows, and what they give is added, so the others give zeros. The
  // solution is 1 and 2: 2 + 2 = 4 and 1 + 6 = 7.
  double b[] = {has_entries ? 4.0 : 0.0, has_entries ? 7.0 : 0.0}, x[2] = {};
  void* handle[64] = {};
  std::int64_t parameters[64] = {}, error = 77;
  parameters[NUQ_PDS_ARE_SET] = 1;
  parameters[NUQ_PDS_SPREAD] = NUQ_PDS_ROWS_TO_FIRST;
  parameters[NUQ_PDS_FIRST_ROW] = 1;
  parameters[NUQ_PDS_LAST_ROW] = 2;
  for (const std::int64_t phase : {NUQ_PDS_ALL, NUQ_PDS_FACTOR_AND_SOLVE, NUQ_PDS_RELEASE}) {
    nuq_cpds_zarelo(handle, &one, &one, &kind, &phase, &two, has_entries ? values : nullptr, has_entries ? starts : none,
                    has_entries ? columns : nullptr, nullptr, &one, parameters, &silent, b, x, &error, &communicator);
    EXPECT_EQ(error, 0) << "phase " << phase;
    // The solution goes to process 0 alone. The release leaves it in x, so the checks hold in that
    // round too.
    if (!has_entries) continue;
    EXPECT_NEAR(x[0], 1, 1e-14);
    EXPECT_NEAR(x[1], 2, 1e-14);
  }
}

// -1 stands in the place of a communicator, and the parameters are null. The system is that of the
// test above, so x is again 1 and 2.
TEST(SpreadSolver, OneProcessNeedsNoCommunicator) {
  const std::int64_t one = 1, two = 2, kind = 11, phase = NUQ_PDS_ALL, silent = 0, starts[] = {1, 3, 5},
                     columns[] = {1, 2, 1, 2};
  const double values[] = {2, 1, 1, 3}, b[] = {4, 7};
  double x[2];
  void* handle[64] = {};
  std::int64_t error = 77;
  const std::int32_t alone = -1;
  // The argument hides the outer phase, so the release goes through the same call with the same
  // arrays.
  const auto run = [&](std::int64_t phase) {
    nuq_cpds_zarelo(handle, &one, &one, &kind, &phase, &two, values, starts, columns, nullptr, &one, nullptr, &silent,
                    const_cast<double*>(b), x, &error, &alone);
    return error;
  };
  EXPECT_EQ(run(phase), 0);
  EXPECT_NEAR(x[0], 1, 1e-14);
  EXPECT_NEAR(x[1], 2, 1e-14);
  EXPECT_EQ(run(NUQ_PDS_RELEASE), 0);
}

}  // namespace
}  // namespace nuq::test
