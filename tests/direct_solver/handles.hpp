/*
 * Sets up a system behind the solver's opaque handle, so that the functions that factor and solve
 * through it can be called and judged directly. members lists those functions for one value and
 * index type, with what each name promises. An analysed object runs the analysis in its
 * constructor, which fills the handle; call then passes that handle to a listed function, and
 * error_of_x measures the solutions. The destructor releases the handle.
 */
#pragma once

#include <gtest/gtest.h>
#include <nuq/direct_solver.h>

#include <cstring>

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/exports/behind_handle/factor_and_solve.hpp"
#include "direct_solver/matrices.hpp"

// Systems behind a caller's handle, and the functions that factor and solve them.
namespace nuq::test {

// One function, and what its name says.
template <class T, class I>
struct member {
  const char* name;
  solver::fused::function<T, I>* call;
  int kind, pivoting;
  solver::transposition solved;
  I columns;
};

template <class T, class I>
std::vector<member<T, I>> members() {
  std::vector<member<T, I>> found;
  const auto add = [&]<class U, class J>(const char* name, solver::fused::function<U, J>* call, solver::matrix_kind kind,
                                         int pivoting, solver::transposition solved, bool several) {
    // The list names functions of all types; those of other types are dropped at compile time, as
    // their pointers wouldn't fit a member<T, I>.
    if constexpr (std::is_same_v<T, U> && std::is_same_v<I, J>)
      found.push_back({name, call, static_cast<int>(kind), pivoting, solved, several ? 2 : 1});
  };
#define NUQ_ADD(name, U, J, on_calling_thread, several, kind, pivots, solved)                     \
  add.template operator()<U, J>(#name, name, solver::matrix_kind::kind, solver::pivoting::pivots, \
                                solver::transposition::solved, several);
// The included list is written in terms of K, so K must be defined before it and is removed
// afterwards. NUQ_ADD also keeps each name as text, which function_for searches.
#define K(name, end, ...) NUQ_FUSED_NAMES(NUQ_ADD, name, end, __VA_ARGS__)
#include "direct_solver/exports/behind_handle/factor_and_solve.def"
#undef K
  return found;
}

// The one for two right-hand sides on threads whose name has `part`.
template <class T>
member<T, std::int64_t> function_for(int kind, const char* part = "") {
  // The first match in list order wins, whatever its pivoting or transposition; callers read those
  // from the result. Without a match `call` is null.
  for (const member<T, std::int64_t>& m : members<T, std::int64_t>())
    if (m.kind == kind && m.columns == 2 && std::strstr(m.name, "seq") == nullptr && std::strstr(m.name, part) != nullptr)
      return m;
  return {};
}

// A handle made by the solver's main entry, with room for two factors, and two right-hand sides.
template <class T, class I>
class analysed {
 public:
  // `more_diagonal` is added to each diagonal entry.
  analysed(const pattern& rows, int kind, real_of<T> more_diagonal = 0) : matrix(make_matrix<T, I>(rows, kind)) {
    for (I row = 0; row < matrix.n; ++row)
      for (I e = matrix.row_start[row]; e < matrix.row_start[row + 1]; ++e)
        if (matrix.columns[e] == row) matrix.values[e] += more_diagonal;
    // Taken after the diagonal has grown, so that both copies hold the same values.
    given = matrix.one_based();
    parameters[NUQ_PDS_ARE_SET] = 1;
    parameters[NUQ_PDS_SCALING] = 1;
    parameters[NUQ_PDS_SINGLE_PRECISION] = sizeof(real_of<T>) == 4;
    EXPECT_EQ(enter(NUQ_PDS_ANALYSE), 0);
    for (I i = 0; i < 2 * matrix.n; ++i) b.push_back(T(static_cast<real_of<T>>(i % 7) - 2));
    // A value that shows up in x wherever no solution was written.
    x.assign(b.size(), T(77));
  }
  // A copy would share the handle and release it a second time.
  analysed(const analysed&) = delete;
  ~analysed() { enter(NUQ_PDS_RELEASE); }

  I call(const member<T, I>& m, I phase, I factor = 1, const I* changes = nullptr) {
    const I silent = 0;
    I error = 77;
    // Set at each call, so that a list of changed rows doesn't affect the next one.
    parameters[NUQ_PDS_CHANGED_ROWS] = changes != nullptr;
    const I result = m.call(&factor, &phase, parameters, nullptr, nullptr, given.values.data(), &smallest_pivot, changes,
                            x.data(), b.data(), handle, &silent, &error);
    // With an empty list of changed rows the function leaves `error` alone, and the 77 must still
    // be there.
    const bool has_nothing_to_do = phase == NUQ_PDS_FACTOR && changes != nullptr && changes[0] == 0;
    EXPECT_EQ(error, has_nothing_to_do ? 77 : result);
    return result;
  }

  // Of the first `columns` solutions, in units of rounding error.
  double error_of_x(const member<T, I>& m) const {
    // Values come from `given`, which the solver was handed, but indices from `matrix`, as
    // for_each_entry counts from 0.
    sparse_matrix<T, I> a = given;
    a.row_start = matrix.row_start;
    a.columns = matrix.columns;
    double error = 0;
    for (I c = 0; c < m.columns; ++c) {
      std::vector<T> r(b.begin() + c * a.n, b.begin() + (c + 1) * a.n);
      const T* const from = x.data() + c * a.n;
      std::vector<double> sizes(a.n);
      for_each_entry(a, [&](I i, I j, T value) {
        if (m.solved != solver::transposition::none) std::swap(i, j);
        r[i] -= (m.solved == solver::transposition::conjugate_transposed ? conjugate(value) : value) * from[j];
        sizes[i] += std::abs(value) * std::abs(from[j]);
      });
      const double largest = *std::max_element(sizes.begin(), sizes.end());
      for (const T& value : r) {
        // A residual of 4.4e-16 against a largest row size of 1 is 2 units in double precision.
        const double units = std::abs(value) / largest / std::numeric_limits<real_of<T>>::epsilon();
        if (!(units <= error)) error = units;
      }
    }
    return error;
  }

  // Factors are numbered from 1, as in call; enter makes room for two.
  solver::kept_factor<I>& factor(int number) { return static_cast<solver::kept_system<I>*>(handle[1])->factors[number - 1]; }
  const solver::solver_record<I>& record() { return static_cast<solver::kept_system<I>*>(handle[1])->record; }
  std::vector<T> factor_values(int number) {
    const solver::kept_factor<I>& set = factor(number);
    const T *const l = set.values.template values<T>(), *const u = set.u_values.template values<T>();
    std::vector<T> all(l, l + record().value_count);
    // L first, then U for unsymmetric kinds only, so one comparison covers the whole factor.
    if (solver::is_unsymmetric(record().kind)) all.insert(all.end(), u, u + record().u_value_count);
    return all;
  }

  // The solver's main entry.
  std::int64_t enter(I phase, I columns = 2) {
    const I two = 2, one = 1, silent = 0, kind = matrix.kind;
    I error;
    const auto run = [&](auto* entry) {
      return entry(handle, &two, &one, &kind, &phase, &matrix.n, given.values.data(), given.row_start.data(),
                   given.columns.data(), nullptr, &columns, parameters, &silent, b.data(), x.data(), &error);
    };
    // Only the entry of matching index width is instantiated, as pointers to the other integer
    // type wouldn't convert.
    if constexpr (sizeof(I) == 8) {
      return run(nuq_pds_zarelo);
    } else {
      return run(nuq_pds_lp64_zarelo);
    }
  }

  sparse_matrix<T, I> matrix, given;
  // Has to be zero before the analysis, the first call that gets it.
  void* handle[64] = {};
  I parameters[64] = {};
  real_of<T> smallest_pivot = std::sqrt(std::numeric_limits<real_of<T>>::epsilon());
  std::vector<T> b, x;
};

}  // namespace nuq::test
