/*
 * Drives the direct solver the way a calling program does: run hands it one phase at a time,
 * together with the matrix, the parameters, b and x that are kept here. The constructor fills in
 * the settings and both right-hand sides, and the destructor runs the release phase on the same
 * handle. Tests may change the public members between calls, as run reads them afresh. The checks
 * use the zero-based a_, while given_ is what the solver gets.
 */
#pragma once

#include <gtest/gtest.h>
#include <nuq/direct_solver.h>

#include "direct_solver/matrices.hpp"
#include "support/numbers.hpp"

namespace nuq::test {

// Index types other than std::int32_t take this entry.
template <class I>
inline constexpr auto* solver_entry = nuq_pds_zarelo;
template <>
inline constexpr auto* solver_entry<std::int32_t> = nuq_pds_lp64_zarelo;

// A caller's program: a matrix, its handle, and two right-hand sides.
template <class T, class I>
class user {
 public:
  // The right-hand sides repeat the values -2 to 4 down both columns, for i % 7 from 0 to 6.
  user(const pattern& rows, int kind, I base = 1) : a_(make_matrix<T, I>(rows, kind)), given_(base == 1 ? a_.one_based() : a_) {
    parameters[NUQ_PDS_ARE_SET] = 1;
    parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 3;
    parameters[NUQ_PDS_SCALING] = 1;
    parameters[NUQ_PDS_PIVOTING] = 1;
    parameters[NUQ_PDS_SINGLE_PRECISION] = sizeof(real_of<T>) == 4;
    parameters[NUQ_PDS_ZERO_BASED] = base == 0;
    for (I i = 0; i < columns * a_.n; ++i) b.push_back(T(static_cast<real_of<T>>(i % 7) - 2));
    x.resize(b.size());
  }
  // The destructor releases what the handle refers to, so a copy would release it a second time.
  user(const user&) = delete;
  ~user() { run(NUQ_PDS_RELEASE); }

  std::int64_t run(I phase, I factor = 1) {
    const I kind = a_.kind;
    // Starts as a number that stands out, so a call that returns 0 without writing its error fails
    // the comparison below.
    I error = 77;
    const std::int64_t result = solver_entry<I>(handle, &factors, &factor, &kind, &phase, &a_.n, given_.values.data(),
                                                given_.row_start.data(), given_.columns.data(), changes.data(), &columns,
                                                parameters, &message_level, b.data(), in_place ? b.data() : x.data(), &error);
    EXPECT_EQ(result, error);
    return result;
  }

  // The steps in turn, each with the last one's x as b, against one solve without refinement.
  void expect_same_x_from_steps() {
    parameters[NUQ_PDS_REFINEMENT_ALLOWED] = 0;
    const std::vector<T> given = b;
    ASSERT_EQ(run(NUQ_PDS_ALL), 0);
    const std::vector<T> expected = x;
    b = given;
    for (const I phase : {NUQ_PDS_SOLVE_FORWARD, NUQ_PDS_SOLVE_DIAGONAL, NUQ_PDS_SOLVE_BACKWARD}) {
      ASSERT_EQ(run(phase), 0);
      // After the last step b equals x; the given right-hand sides aren't put back.
      b = x;
    }
    double largest = 0, difference = 0;
    for (std::size_t i = 0; i < x.size(); ++i) {
      largest = std::max<double>(largest, std::abs(expected[i]));
      difference = larger(difference, std::abs(expected[i] - x[i]));
    }
    EXPECT_LE(difference, 1e-12 * largest);
  }

  // Of both columns, in units of rounding error.
  double backward_error_of_x() const { return std::max(error_of(0), error_of(1)); }
  std::vector<T>& values() { return given_.values; }
  // value(row, column, other entries of the whole row)
  template <class Value>
  void set_values(const Value& value) {
    std::vector<std::int64_t> others(a_.n);
    for_each_entry(a_, [&](I i, I j, T) { others[i] += i != j; });
    // Positions come from a_ and values go to given_, which relies on both having their entries in
    // the same order.
    for (I i = 0; i < a_.n; ++i)
      for (I p = a_.row_start[i]; p < a_.row_start[i + 1]; ++p) given_.values[p] = T(value(i, a_.columns[p], others[i]));
  }

  void* handle[64] = {};
  I factors = 1, columns = 2, message_level = 0;
  bool in_place = false;  // x takes b's place
  I parameters[64] = {};
  std::vector<T> b, x;
  std::vector<I> changes;

 private:
  // Takes the structure of a_ with the values of given_, so that changes through values() count,
  // and transposes the matrix where the parameters told the solver to.
  double error_of(I c) const {
    sparse_matrix<T, I> a = a_;
    a.values = given_.values;
    const I trans = parameters[NUQ_PDS_TRANSPOSED];
    if (trans != 0) a = transposed(a, trans == 1);
    const auto column = [&](const std::vector<T>& v) { return std::vector<T>(v.begin() + c * a.n, v.begin() + (c + 1) * a.n); };
    return backward_error(a, column(x), column(b));
  }

  sparse_matrix<T, I> a_, given_;
};

}  // namespace nuq::test
