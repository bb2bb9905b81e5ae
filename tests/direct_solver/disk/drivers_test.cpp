/*
 * Calls the factorisation drivers as a foreign caller does, with an address for each place, and
 * checks what they hand back. expect_all_results has one thread make the expected factor, then
 * repeats the factorisation with three and a callback, in which a written_call runs the driver.
 * Still inside the callback, solve_forward repeats the forward step in memory from the expected
 * factor, and pivots_of_matrix looks up the matrix's diagonal. Both read the call's pivots, so
 * they have to come after the driver.
 */
#include "direct_solver/exports/disk/factor.hpp"

#include "direct_solver/disk/system_on_disk.hpp"
#include "direct_solver/distance.hpp"
#include "direct_solver/lent_arrays.hpp"

namespace nuq::solver {
namespace {

// A factorisation as a driver's caller writes it down: an address for each place, counted from 1.
template <class T, class I>
class written_call {
 public:
  // The last 13 places move with the form, and `tail` is the number of places before them. With 50
  // arguments it's 37, so update_start is at 38, the arrays from ancestor_start on at 41 to 46,
  // and the last three at 48 to 50. With 57 the additions fill 37 to 44 and update_start moves to
  // 45. Places without a put stay null.
  written_call(const ooc_factor_call<T, I>& c, matrix_kind kind, driver_form form)
      : form(form),
        panels(c.panels),
        threads(c.threads),
        order(c.order),
        work_length(static_cast<I>(c.work_length)),
        matrix_kind(static_cast<I>(kind)),
        pivoting(c.rules.pivoting),
        is_scaled(c.scaling != nullptr),
        entries(c.factor_entries),
        smallest(static_cast<real_of<T>>(c.limits.usual)) {
    const int tail = argument_count(form) - 13;
    put(2, c.a_columns, c.a_values, &panels, &threads, &order, &entries);
    put(9, nullptr, c.row_buffer, c.column_start, c.value_buffer, &trans, c.maps, c.places, &work_length, c.work);
    put(19, c.update_fill, c.column_supernode, c.first_column, c.pivots, c.entry_start, c.targets, c.sources,
        is_scaled ? c.matrix_column : nullptr);
    put(28, c.node_pairs);
    put(30, &none, &status);
    put(33, matrix_diagonal.data(), factor_diagonal.data(), &one, &matrix_kind);
    put(tail + 1, c.update_start);
    put(tail + 4, c.ancestor_start, c.ancestors, c.ancestor_rows, c.update_column, c.update_rows, c.record);
    put(tail + 11, &one, rhs.data(), &width);
    if (form == driver_form::indefinite) {
      put(37, &replaced, &smallest, c.scaling, &pivoting, &is_scaled, &positive, &negative, c.scale_indices);
    }
    if (form == driver_form::lu || form == driver_form::complete_lu) {
      put(38, c.u_column_start, c.u_value_buffer, c.u_entry_start, c.u_targets);
    }
    if (form == driver_form::complete_lu) {
      put(42, c.column_pivots, &replaced, &smallest, c.scaling, &is_scaled, c.scale_indices);
    }
  }
  // Places hold addresses of this object's own fields, so a copy would still point into the
  // original.
  written_call(const written_call&) = delete;

  template <class Driver, std::size_t... i>
  void run(Driver* driver, std::index_sequence<i...>) {
    driver(addresses[i + 1]...);
  }

  driver_form form;
  I panels, threads, order, work_length, matrix_kind, pivoting, is_scaled;
  std::int64_t entries;
  real_of<T> smallest;
  // Results begin with 77 and the diagonals with NaN, which equals nothing, so what a driver
  // leaves out isn't taken for a result.
  I trans = 0, none = 0, one = 1, width = sizeof(T), status = 77, replaced = 77, negative = 77, positive = 77;
  // Has to be declared after `order`, because fields are initialised in the order of their
  // declarations.
  std::vector<T> matrix_diagonal = std::vector<T>(order, T(NAN)), factor_diagonal = matrix_diagonal;
  std::vector<T> rhs = std::vector<T>(order);

 private:
  // The comma fold goes from left to right, so the addresses land in successive places.
  template <class... Address>
  void put(int place, Address... given) {
    ((addresses[place++] = const_cast<void*>(static_cast<const void*>(given))), ...);
  }

  void* addresses[61] = {};
};

// The forward step in memory, with the factor that came from disk.
template <class T, class I>
void solve_forward(solver_record<I>& system, const written_factor<T>& from, const ooc_factor_call<T, I>& call,
                   const solve_rules& rules, std::vector<T>& x) {
  factor<T, I> all;
  static_cast<supernodes<I>&>(all) = system.structure();
  all.values = const_cast<T*>(from.l.data());
  all.u_values = const_cast<T*>(from.u.data());
  all.pivots = call.pivots;
  all.column_pivots = call.column_pivots;
  const columns_view<T> view{x.data(), system.order, 1};
  std::vector<T> changes(system.order);
  // Solving with a conjugated factor is the same as conjugating the right side, solving with the
  // plain one and conjugating the result.
  if (rules.conjugated) conjugate_all(x.data(), system.order);
  // Panels go upwards, as a panel's unknowns are final once the earlier ones have spread their
  // changes. forward leaves in `changes` what spread then takes into x.
  for (I s = 1; s <= system.supernode_count; ++s) {
    const panel<T, I> p = panel_of(all, s);
    const panel_solve<T, I> solve(p, rules, all.shape);
    solve.forward(view, changes.data());
    solve.spread(changes.data(), p.column_count, p.row_count, view);
  }
  if (rules.conjugated) conjugate_all(x.data(), system.order);
}

// The matrix's entries that became pivots, looked up in the whole matrix.
template <class T, class I>
std::vector<T> pivots_of_matrix(const system_on_disk<T, I>& s, const ooc_factor_call<T, I>& call) {
  const solver_record<I>& r = s.system;
  std::vector<I> rows(r.order), columns(r.order);
  for (I i = 0; i < r.order; ++i) {
    columns[i] = r.permutation[i] - 1;
    rows[i] = r.second_permutation ? r.second_permutation[columns[i]] - 1 : columns[i];
  }
  for (I p = 0; p < r.supernode_count && is_unsymmetric(r.kind); ++p) {
    const I first = r.first_column[p] - 1, end = r.first_column[p + 1] - 1;
    // Swaps build on each other, so they're replayed in rising order. Pivots count from 1 within
    // the panel: with first = 4, a pivot of 3 for k = 5 swaps places 5 and 6.
    for (I k = first; k < end; ++k) {
      std::swap(rows[k], rows[first + call.pivots[k] - 1]);
      std::swap(columns[k], columns[first + call.column_pivots[k] - 1]);
    }
  }
  const std::vector<T> whole = test::dense(s.matrix.scalars);
  std::vector<T> result(r.order);
  for (I i = 0; i < r.order; ++i) result[i] = whole[rows[i] + std::int64_t{columns[i]} * r.order];
  return result;
}

template <class T, class I, std::size_t count>
void expect_all_results(matrix_kind kind, driver_form form, family::addresses<count>* driver, bool is_scaled = true) {
  system_on_disk<T, I> system(test::grid_pattern(9, 10, 9), static_cast<int>(kind), 4, is_scaled && form != driver_form::lu);
  for (int pivoting : {pivoting::complete, pivoting::diagonal}) {
    // Indefinite matrices are tried with both kinds of pivoting, complete_lu just with the
    // complete one, cholesky and lu just with the diagonal one.
    if (form != driver_form::indefinite && (pivoting == pivoting::complete) != (form == driver_form::complete_lu)) continue;
    const written_factor<T> expected = system.on_disk({pivoting, 1, 0});
    for (I trans : {0, 1, 2}) {
      SCOPED_TRACE(testing::Message() << "kind " << static_cast<int>(kind) << ", pivoting " << pivoting << ", trans " << trans);
      const auto run = [&](ooc_factor_call<T, I> call) {
        test::lent_arrays lent;
        call.update_start = lent.copy(call.update_start, call.panels);
        call.update_fill = lent.copy(call.update_fill, call.panels);
        call.record->solve_length = 1;  // other callers count the rows of the work vector by the last argument
        call.record->phase = phase::factor_and_solve;
        written_call<T, I> by_place(call, kind, form);
        by_place.trans = trans;
        std::vector<T>& x = by_place.rhs;
        for (std::size_t i = 0; i < x.size(); ++i) x[i] = T(static_cast<real_of<T>>(1 + i % 7));
        if constexpr (is_complex<T>) x[0] = x[1] = {1, 2};
        // The driver overwrites its right side with the solution, so the copy is made first.
        std::vector<T> expected_x = x;
        by_place.run(driver, std::make_index_sequence<count>());
        // Set after the run, as the driver has to learn of the transposition from its `trans`
        // argument.
        call.solve.solve_with(trans != 0, trans == 2);
        if (form == driver_form::lu) {  // its columns stay where they are
          // Column pivots that move nothing: each is the column's own place in its panel, from 1.
          // If a panel begins at column 5, c = 6 is column 7 and gets 6 + 2 - 5 = 3.
          for (I c = 0; c < call.columns(); ++c) {
            call.column_pivots[c] = c + 2 - call.first_column[call.column_supernode[c] - 1];
          }
        }
        solve_forward(system.system, expected, call, call.solve, expected_x);
        EXPECT_LT(test::distance(x, expected_x, std::ssize(expected_x)), 1e4);
        if (form != driver_form::lu) EXPECT_EQ(by_place.matrix_diagonal, pivots_of_matrix(system, call));
        const T last = expected.l.back();
        // A Cholesky factor holds the root of the pivot, so a last value of 3 stands for a
        // diagonal entry of 9; the other forms keep the pivot itself.
        EXPECT_EQ(by_place.factor_diagonal.back(), form == driver_form::cholesky ? last * last : last);
        return by_place.status;
      };
      EXPECT_EQ(system.on_disk({pivoting, 3, 0}, run), expected);
    }
  }
}

TEST(DriversOnDisk, TakeArgumentsByTheirPlaces) {
  expect_all_results<double, std::int64_t, 50>(matrix_kind::real_positive, driver_form::cholesky, nuq_pds_blkl_ooc_omp_zarelo);
  expect_all_results<cfloat, std::int64_t, 50>(matrix_kind::hermitian_positive, driver_form::cholesky,
                                               nuq_pds_sp_ch_blkl_ooc_omp_zarelo);
  expect_all_results<double, std::int32_t, 57>(matrix_kind::real_indefinite, driver_form::indefinite,
                                               nuq_pds_lp64_blkldl_ooc_omp_zarelo);
  expect_all_results<cdouble, std::int64_t, 57>(matrix_kind::complex_symmetric, driver_form::indefinite,
                                                nuq_pds_c_blkl_ooc_omp_zarelo);
  expect_all_results<cdouble, std::int32_t, 57>(matrix_kind::hermitian_indefinite, driver_form::indefinite,
                                                nuq_pds_lp64_ch_blkldl_ooc_omp_zarelo);
  expect_all_results<cdouble, std::int32_t, 57>(matrix_kind::hermitian_indefinite, driver_form::indefinite,
                                                nuq_pds_lp64_ch_blkldl_ooc_omp_zarelo, false);
  expect_all_results<double, std::int64_t, 55>(matrix_kind::real_unsymmetric, driver_form::lu, nuq_pds_blklu_ooc_omp_zarelo);
  expect_all_results<cdouble, std::int32_t, 55>(matrix_kind::complex_unsymmetric, driver_form::lu,
                                                nuq_pds_lp64_c_blklu_ooc_omp_zarelo);
  expect_all_results<float, std::int32_t, 60>(matrix_kind::real_unsymmetric, driver_form::complete_lu,
                                              nuq_pds_lp64_sp_blklu_unsym_ooc_omp_zarelo);
  expect_all_results<cdouble, std::int64_t, 60>(matrix_kind::complex_unsymmetric, driver_form::complete_lu,
                                                nuq_pds_c_blklu_unsym_ooc_omp_zarelo);
}

}  // namespace
}  // namespace nuq::solver
