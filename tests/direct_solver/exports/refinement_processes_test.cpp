/*
 * Checks refinement where the rows of a matrix are spread over MPI processes. Each process factors
 * a slightly changed matrix, then passes its own slice of the unchanged rows to an export, while
 * only rank 0 hands over the factor's handle, b and x. Since the calls work together over
 * MPI_COMM_WORLD, the processes have to go through the same kinds, forms and transpositions in the
 * same order. Rank 0 then measures what its x leaves of the equations.
 */
#include <mpi.h>

#include "blas/split.hpp"
#include "direct_solver/exports/refinement/rows_held.hpp"
#include "direct_solver/handles.hpp"
#include "platform/core/processes/group.hpp"

namespace nuq::test {
namespace {

// Each process holds some rows, as a triangle where the matrix has one, or whole. The factor is that of slightly other values.
template <class T, class I>
void expect_refined(std::initializer_list<int> kinds, std::int32_t (*refine)(const solver::held_rows<I>*)) {
  const distributed::group all(MPI_COMM_WORLD);
  for (int kind : kinds) {
    analysed<T, I> s(grid_pattern(8, 7, 5), kind);
    member<T, I> m{};
    for (const member<T, I>& other : members<T, I>())
      if (other.kind == kind && other.pivoting == solver::pivoting::diagonal && other.columns == 2) m = other;
    const std::vector<T> values = s.given.values;
    // The multipliers 1, 1.00001 and 1.00002 take turns, so the factor made next is near the
    // matrix but not equal to it. Once the values are put back, at least two corrections are
    // expected.
    for (std::size_t i = 0; i < values.size(); ++i) s.given.values[i] *= 1 + real_of<T>(i % 3) * real_of<T>(1e-5);
    ASSERT_EQ(s.call(m, 12), 0);
    s.given.values = values;
    s.parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 20;

    for (const bool triangle : {true, false}) {
      if (triangle && solver::is_unsymmetric(static_cast<solver::matrix_kind>(kind))) continue;
      const I n = s.matrix.n;
      const range mine = split::balanced(n, all.size(), all.rank());
      std::vector<std::vector<std::pair<I, T>>> whole(n);
      if (triangle) {
        for (I i = 0; i < n; ++i)
          for (I e = s.matrix.row_start[i]; e < s.matrix.row_start[i + 1]; ++e)
            whole[i].emplace_back(s.matrix.columns[e], values[e]);
      } else {
        for_each_entry(s.matrix, [&](I i, I j, T value) { whole[i].emplace_back(j, value); });
      }
      // Starts and columns count from 1. Rows of 3 and 2 entries give the starts 1, 4, 6, and a
      // process without rows still has the one start 1.
      std::vector<I> start{1}, columns;
      std::vector<T> own;
      for (I i = static_cast<I>(mine.start); i < mine.end(); ++i) {
        for (const auto& [j, value] : whole[i]) columns.push_back(j + 1), own.push_back(value);
        start.push_back(static_cast<I>(columns.size()) + 1);
      }
      for (I trans : {0, 1, 2}) {
        SCOPED_TRACE(testing::Message() << "kind " << kind << ", triangle " << triangle << ", transposed " << trans);
        s.parameters[NUQ_PDS_TRANSPOSED] = trans;
        std::fill(s.x.begin(), s.x.end(), T(0));
        const bool is_root = all.rank() == 0;
        const solver::held_rows<I> rows{.communicator = MPI_COMM_WORLD,
                                        .order = n,
                                        .vectors = 2,
                                        .kind = static_cast<solver::matrix_kind>(kind),
                                        .parameters = s.parameters,
                                        .first = static_cast<I>(mine.start),
                                        .count = static_cast<I>(mine.length),
                                        .start = start.data(),
                                        .columns = columns.data(),
                                        .values = own.data(),
                                        .has_triangle = triangle,
                                        .handle = is_root ? s.handle : nullptr,
                                        .b = is_root ? s.b.data() : nullptr,
                                        .x = is_root ? s.x.data() : nullptr};
        // rows shares the parameters by pointer, so this still reaches the call. Once cleared, the
        // count can't pass the check below with what an earlier round left.
        s.parameters[NUQ_PDS_REFINEMENT_DONE] = 0;
        // Not 0, so that the check below sees whether the call sets it.
        s.parameters[solver::parameter::spread] = 3;
        EXPECT_EQ(refine(&rows), 0);
        EXPECT_EQ(s.parameters[solver::parameter::spread], 0);
        EXPECT_GE(s.parameters[NUQ_PDS_REFINEMENT_DONE], 2);
        // Here 1 stands for conjugate transposed and 2 for transposed, and the error has to be
        // measured with the same operation as was solved.
        m.solved = trans == 0   ? solver::transposition::none
                   : trans == 1 ? solver::transposition::conjugate_transposed
                                : solver::transposition::transposed;
        if (is_root) EXPECT_LT(s.error_of_x(m), sizeof(real_of<T>) == 4 ? 10 : 5e6);
        // Only rank 0 has the handle, yet the refusal of factor 7 must reach the other processes
        // too. Kinds without a triangle never get here.
        if (trans == 0 && triangle) {
          solver::held_rows<I> wrong = rows;
          wrong.factor_number = 7;
          EXPECT_EQ(refine(&wrong), NUQ_PDS_INVALID) << "on all processes";
        }
      }
    }
  }
}

TEST(RefinementOnProcesses, MultipliesTheRowsWhereTheyAre) {
  expect_refined<double, std::int64_t>({2, -2, 11}, nuq_pds_pds_refinement_real);
  expect_refined<float, std::int64_t>({11}, nuq_pds_sp_pds_refinement_real);
  expect_refined<double, std::int32_t>({2}, nuq_pds_lp64_pds_refinement_real);
  expect_refined<float, std::int32_t>({-2}, nuq_pds_lp64_sp_pds_refinement_real);
  expect_refined<cdouble, std::int64_t>({4, -4, 6, 13}, nuq_pds_pds_refinement_cmplx);
  expect_refined<cfloat, std::int64_t>({6}, nuq_pds_sp_pds_refinement_cmplx);
  expect_refined<cdouble, std::int32_t>({4}, nuq_pds_lp64_pds_refinement_cmplx);
  expect_refined<cfloat, std::int32_t>({13}, nuq_pds_lp64_sp_pds_refinement_cmplx);
}

}  // namespace
}  // namespace nuq::test
