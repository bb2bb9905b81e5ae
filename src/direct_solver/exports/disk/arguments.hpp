/*
 * Turns a driver's list of untyped addresses into one ooc_factor_call, and writes the counts of
 * pivots back through the same list. The driver's form fixes the length of the list, and from that
 * where its common tail begins. call() first fills in defaults, then what all forms share, and
 * last what only some forms have, so later steps may replace earlier ones. Scalars are read when
 * call() runs, while arrays stay the caller's and are only pointed to.
 */
#pragma once

#include "direct_solver/disk/call.hpp"

// What the drivers' arguments mean. Each is an address, and they are told by their places: most have one for all drivers, and
// there are many.
namespace nuq::solver {

// What tells the drivers apart.
enum class driver_form { cholesky, indefinite, lu, complete_lu };
// The tail's places follow from these lengths. For cholesky, 50 - 13 makes tail_ 37, so the record
// is argument 46 and the right-hand sides are argument 49. A wrong length would shift all of them.
constexpr int argument_count(driver_form form) {
  switch (form) {
    case driver_form::cholesky: return 50;
    case driver_form::indefinite: return 57;
    case driver_form::lu: return 55;
    default: return 60;
  }
}

// Keeps only the address of the list, so the list must outlive the object.
template <class T, class I>
class driver_arguments {
 public:
  driver_arguments(void* const* arguments, matrix_kind kind, driver_form form)
      : arguments_(arguments), kind_(kind), form_(form), tail_(argument_count(form) - 13) {}

  I* error() const { return array<I>(31); }
  // Argument 21 has the first column of each panel, counted from 1, and one entry more for the
  // end. With 3 panels and 1, 4, 6, 9, entry 3 is 9, which makes 8 columns.
  I columns() const { return array<I>(21)[number(4)] - 1; }

  // `unused_pivots`: one for each column, where the caller has no room for them.
  ooc_factor_call<T, I> call(I* unused_pivots, pivot_counts& counts) const {
    ooc_factor_call<T, I> c{
        .record = array<ooc_record<I>>(tail_ + 9), .rules = {kind_, pivoting()}, .solve = {kind_, pivoting()}};
    // The factorisation gets the address of the counts, so they must live as long as the returned
    // call is used.
    c.counts = &counts;
    // Both lists start as the spare one. Below, indefinite and lu replace `pivots`, complete_lu
    // replaces both, and cholesky keeps the spare for both.
    c.pivots = c.column_pivots = unused_pivots;
    // Stays -1 for cholesky and lu, which have no threshold among their arguments.
    c.limits = -1;
    take_matrix(c);
    take_buffers(c);
    take_tail(c);
    if (form_ != driver_form::cholesky) c.pivots = array<I>(22);
    if (form_ == driver_form::indefinite) take_pivoting(c, 38, 39, 41, 44);
    if (form_ == driver_form::lu || form_ == driver_form::complete_lu) take_u(c);
    if (form_ == driver_form::complete_lu) {
      c.column_pivots = array<I>(42);
      take_pivoting(c, 44, 45, 46, 47);
    }
    return c;
  }

  // Small pivots that were replaced, and the signs of the others.
  void report(const pivot_counts& counts) const {
    // Place 43 depends on the form: replaced pivots for complete_lu, negative ones for indefinite.
    // The other two forms report nothing.
    if (form_ == driver_form::complete_lu) *array<I>(43) = static_cast<I>(counts.replaced);
    if (form_ != driver_form::indefinite) return;
    *array<I>(37) = static_cast<I>(counts.replaced);
    *array<I>(43) = static_cast<I>(counts.negative);
    *array<I>(42) = static_cast<I>(counts.positive);
  }

 private:
  template <class Value>
  Value* array(int place) const {
    // Places count from 1 as in the argument lists, the array from 0.
    return static_cast<Value*>(arguments_[place - 1]);
  }
  I number(int place) const { return *array<I>(place); }

  // Only indefinite drivers let the caller choose: 0 in argument 40 means Bunch-Kaufman, anything
  // else the diagonal.
  int pivoting() const {
    if (form_ == driver_form::indefinite) return number(40) == 0 ? pivoting::bunch_kaufman : pivoting::diagonal;
    return form_ == driver_form::complete_lu ? pivoting::complete : pivoting::diagonal;
  }

  void take_matrix(ooc_factor_call<T, I>& c) const {
    c.a_columns = array<I>(2);
    c.a_values = array<T>(3);
    c.panels = number(4);
    c.threads = static_cast<int>(number(5));
    c.order = number(6);
    c.factor_entries = *array<std::int64_t>(7);
    c.column_start = array<position>(11);
    c.column_supernode = array<I>(20);
    c.first_column = array<I>(21);
    c.entry_start = array<I>(23);
    c.matrix_column = array<I>(26);
    c.node_pairs = array<I>(28);
    c.prints = number(30) != 0;
    // With any other value the diagonal fields keep their defaults, and arguments 33, 34 and 36
    // aren't looked at.
    if (number(35) == 1) {
      // Partial pivoting leaves the matrix's diagonal alone.
      c.matrix_diagonal = form_ == driver_form::lu ? nullptr : array<T>(33);
      c.factor_diagonal = array<T>(34);
      // Decided by the kind in argument 36, not by the kind the driver was made for.
      c.squares_diagonal = is_positive(static_cast<matrix_kind>(number(36)));
    }
  }

  void take_buffers(ooc_factor_call<T, I>& c) const {
    c.row_buffer = array<I>(10);
    c.value_buffer = array<T>(12);
    c.maps = array<position>(14);
    c.places = array<position>(15);
    c.work_length = number(16);
    c.work = array<T>(17);
    c.update_fill = array<position>(19);
    c.targets = array<position>(24);
    c.sources = array<I>(25);
  }

  void take_tail(ooc_factor_call<T, I>& c) const {
    c.update_start = array<position>(tail_ + 1);
    c.ancestor_start = array<position>(tail_ + 4);
    c.ancestors = array<I>(tail_ + 5);
    c.ancestor_rows = array<I>(tail_ + 6);
    c.update_column = array<I>(tail_ + 7);
    c.update_rows = array<I>(tail_ + 8);
    c.rhs_count = number(tail_ + 11);
    c.rhs = array<T>(tail_ + 12);
    // A real symmetric matrix is all its transposes: callers pass nothing there.
    if (is_complex<T> || is_unsymmetric(kind_)) c.solve.solve_with(number(13));
  }

  void take_u(ooc_factor_call<T, I>& c) const {
    c.u_column_start = array<position>(38);
    c.u_value_buffer = array<T>(39);
    c.u_entry_start = array<I>(40);
    c.u_targets = array<position>(41);
  }

  // The places are passed in because they differ by form: 38, 39, 41 and 44 for indefinite, 44 to
  // 47 for complete_lu. The threshold is taken in any case, the scaling arrays only when the flag
  // is above 0.
  void take_pivoting(ooc_factor_call<T, I>& c, int threshold, int scaling, int is_scaled, int scale_indices) const {
    c.limits = *array<real_of<T>>(threshold);
    if (number(is_scaled) <= 0) return;
    c.scaling = array<real_of<T>>(scaling);
    c.scale_indices = array<I>(scale_indices);
  }

  void* const* arguments_;
  matrix_kind kind_;
  driver_form form_;
  int tail_;  // the last thirteen arguments mean the same for all
};

}  // namespace nuq::solver
