/*
 * Solves with a factor whose panels are on disk, one function for each row of solve.def.
 * solve_arguments works out where the arguments stand for the driver's form, describes the factor
 * as an ooc_factor_call, and hands it with the vectors to disk_solve. The caller's step code
 * decides which of the forward, diagonal and backward steps run. Failure is reported only through
 * the error in the caller's record.
 */
#include "direct_solver/exports/disk/solve.hpp"

#include "direct_solver/disk/solve_steps.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver {
namespace {

// Arguments by their places, from 1. LU has two more before the code of transposition, and a list of column pivots may follow
// that of the pivots.
template <class T, class I>
class solve_arguments {
 public:
  // For cholesky, with 19 arguments, this gives the transposition at 12, x at 14, the step at 18
  // and the record at 19. For complete_lu, with 22, they are at 14, 17, 21 and 22.
  solve_arguments(void* const* arguments, matrix_kind kind, driver_form form)
      : arguments_(arguments),
        kind_(kind),
        form_(form),
        trans_(is_unsymmetric(kind) ? 14 : 12),
        x_(trans_ + (form == driver_form::complete_lu ? 3 : 2)),
        step_(solve_argument_count(form) - 1) {}

  void run() const {
    const I columns = number(2);
    // Without panels or columns the record isn't touched, so its error stays as it was.
    if (number(5) < 1 || columns < 1) return;
    ooc_record<I>& record = *array<ooc_record<I>>(step_ + 1);
    // All failures become this one code; success doesn't clear an error that is already there.
    if (solve(record, columns) != transfer::done) record.error = ooc_record<I>::panel_store_failed;
  }

 private:
  template <class Value>
  Value* array(int place) const {
    return static_cast<Value*>(arguments_[place - 1]);
  }
  I number(int place) const { return *array<I>(place); }

  int solve(ooc_record<I>& record, I columns) const {
    // Checked before the store is used; run() turns this into the record's error.
    if (record.store == nullptr) return transfer::no_file;
    panel_store<I>& store = *record.store;
    store.forget_errors();
    // The lengths of the buffers come from the store's streams, as the argument list only has
    // their addresses.
    const buffer_lengths lengths{store[panel_data::rows].buffer_length(), store[panel_data::values].buffer_length(),
                                 store[panel_data::u_values].buffer_length()};
    const ooc_factor_call<T, I> panels = factor(record, columns);
    disk_solve<T, I> solve(panels, lengths, {array<T>(x_), number(1), columns}, array<T>(x_ + 1), number(3));
    return solve.run(steps(panels), static_cast<int>(number(4)));
  }

  ooc_factor_call<T, I> factor(ooc_record<I>& record, I columns) const {
    // The form is tested first because argument 16 is a flag only for indefinite drivers: for lu
    // it is x, for complete_lu the column pivots.
    const int pivoting = form_ == driver_form::indefinite && number(16) == 0 ? pivoting::bunch_kaufman : pivoting::diagonal;
    ooc_factor_call<T, I> c{.record = &record, .rules = {kind_, pivoting}, .solve = {kind_, pivoting}};
    c.panels = number(5);
    c.first_column = array<I>(7);
    c.row_buffer = array<I>(9);
    c.column_start = array<position>(10);
    c.value_buffer = array<T>(11);
    if (is_unsymmetric(kind_)) c.u_value_buffer = array<T>(13);
    if (form_ != driver_form::cholesky) c.pivots = array<I>(trans_ + 1);
    if (form_ == driver_form::complete_lu) c.column_pivots = array<I>(trans_ + 2);
    c.rhs_count = columns;
    // For real symmetric matrices the transposition isn't read, since the transposed system is the
    // same.
    if (is_complex<T> || is_unsymmetric(kind_)) c.solve.solve_with(number(trans_));
    return c;
  }

  solve_steps steps(const ooc_factor_call<T, I>& panels) const {
    // Has 64 bits in every build, unlike the integers that number() reads.
    const std::int64_t step = *array<std::int64_t>(step_);
    // step::all turns on all three steps, another code just the one it equals, and a code that
    // equals none of them runs nothing.
    const auto runs = [&](std::int64_t one) { return step == step::all || step == one; };
    return {runs(step::forward), runs(step::diagonal), runs(step::backward), panels.solves_forward()};
  }

  void* const* arguments_;
  matrix_kind kind_;
  driver_form form_;
  // x_ is computed from trans_, and members are initialised in the order of declaration, so trans_
  // must stay first.
  int trans_, x_, step_;
};

template <matrix_kind kind, driver_form form, class T, class I>
void solve_from_disk(void* const* addresses) {
  solve_arguments<T, I>(addresses, kind, form).run();
}

}  // namespace
}  // namespace nuq::solver

#define K(name, kind, form, T, I)           \
  NUQ_EXPORT_AS(name, nuq::family::as_list< \
                          nuq::solver::solve_from_disk<nuq::solver::matrix_kind::kind, nuq::solver::driver_form::form, T, I>>)
#include "direct_solver/exports/disk/solve.def"
#undef K
