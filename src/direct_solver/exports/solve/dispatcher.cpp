/*
 * Solves with a stored factor for vectors in the caller's order, steered by the words of the
 * record. run packs its arguments into one `dispatched` and sets the state words; solve picks the
 * number type and turns a permutation of blocks into one of rows; solve_in_callers_order then
 * gathers b into x, lets solve_inner sweep there and scatters the result. dispatched_part cuts the
 * work down to one step, to the last rows or to the panels on one side of the Schur columns. The
 * status travels back up this chain, and run writes it into the record.
 */
#include "direct_solver/exports/solve/dispatcher.hpp"

#include "direct_solver/exports/solve/arguments.hpp"
#include "direct_solver/solve/caller_order.hpp"
#include "direct_solver/solve/team.hpp"
#include "threading/exported_function.hpp"

namespace nuq::solver::driver {
namespace {

matrix_kind kind_of(std::int64_t code) { return static_cast<matrix_kind>(code); }

// One call of the dispatcher, whatever the type of its numbers.
template <class R, class I>
struct dispatched {
  const I* columns;
  void *x, *b;
  const I *permutation, *first_column;
  const int64_t* row_start;
  const I* rows;
  const int64_t* column_start;
  const void* l;
  const int64_t* u_column_start;
  const void* u;
  const I *column_supernode, *pivots, *column_pivots;
  int64_t* record;
  const int64_t* parameters;
  void* work;
  const I* exchanged;
  const R* scaling;
  const I *tree, *state;
  const int64_t *value_start, *row_offset, *scalar_start;

  I word(int number) const { return static_cast<I>(record[number]); }
  blocks shape() const {
    return word(control::blocks_differ) == 1 ? blocks{1, scalar_start} : blocks{record[control::block_size], nullptr};
  }
};

// What of the vectors and panels takes part. Rows are scalar and count from 0.
template <class I>
struct dispatched_part {
  I step;
  supernode_range<I> panels;
  int64_t first_read = 0, first_written = 0;

  template <class R>
  explicit dispatched_part(const dispatched<R, I>& call)
      : step(call.word(control::step)), panels{1, call.word(control::panels)} {
    const I n = call.word(control::order);
    const int64_t mode = call.parameters[last_rows_mode], last_rows = call.parameters[last_rows_count];
    if (mode >= 1 && last_rows >= 1) {
      // Of order 10 with the last 3 rows, `before` is 7 and the panels start with that of the
      // eighth column. Counted from 0, the first row is then 7, or 14 with blocks of 2.
      const int64_t before = n - last_rows, rows = call.shape().before(before + 1);
      panels.first = call.column_supernode[before];
      if (mode == 1 || (mode == 2 && step != step::backward)) first_read = rows;
      if (mode == 1 || mode == 3) first_written = rows;
    }
    if (call.word(control::schur_apart) == 0 || step == step::all) return;
    // Of order 10 with 4 Schur columns, this is the panel of the seventh column. If that is panel
    // 5 of 7, the diagonal step solves panels 5 to 7 in full and the other steps take 1 to 4, in
    // place of the range set above.
    const I schur = call.column_supernode[n - call.record[control::schur_columns]];
    if (step == step::diagonal) {
      step = step::all;
      panels = {schur, call.word(control::panels)};
    } else {
      panels = {1, schur - 1};
    }
  }
};

// Only then callers have more of the dissection than its first four words, which tell a single leaf below one panel: that is
// none.
template <class R, class I>
bool follows_dissection(const dispatched<R, I>& call, int threads) {
  const I panels = call.word(control::panels), leaves = call.word(control::leaves);
  // With 9 panels this is 1, 8, 9, 9.
  const I undivided[] = {1, static_cast<I>(panels - 1), panels, panels};
  const bool takes_all =
      call.word(control::schur_apart) == 0 && call.parameters[last_rows_mode] == 0 && call.parameters[last_rows_count] == 0;
  // state[0] is the word that run stored before the solve. The tree is compared last, so it is
  // read only where there are several leaves.
  return call.word(control::number_type) == 1 && *call.columns == 1 && takes_all && call.state[0] == 0 && leaves > 1 &&
         leaves <= threads && !std::equal(undivided, undivided + 4, call.tree);
}

template <class T, class R, class I>
int solve_inner(const dispatched<R, I>& call, const dispatched_part<I>& part, int threads) {
  const auto kind = kind_of(call.word(control::kind));
  // A kind that is unknown, or whose numbers are not of type T, counts as done without a sweep.
  if (!is_known(kind) || is_complex_kind(kind) != is_complex<T>) return status::done;
  const I panels = call.word(control::panels), trans = call.word(control::trans), one = 1;
  solve_call<T, I> solve{factor_from(&panels, call.first_column, call.row_start, call.rows, call.column_start,
                                     static_cast<const T*>(call.l), call.u_column_start, static_cast<const T*>(call.u),
                                     call.pivots, call.column_pivots, &one, is_unsymmetric(kind)),
                         solve_rules(kind, pivoting::from_parameter(call.record[control::pivoting])),
                         {static_cast<T*>(call.x), 0, *call.columns}};
  solve.all.shape = call.shape();
  if (solve.all.shape.start != nullptr) solve.all.places = {call.value_start, call.row_offset};
  // Here a complex unsymmetric matrix is conjugated by every other code.
  solve.rules.solve_with(kind == matrix_kind::complex_unsymmetric && trans != 0 && trans != 1 ? I(2) : trans);
  // The distance between the vectors can be set only now that the shape of the blocks is known;
  // the 0 above just held its place.
  solve.x.ld = solve.scalar_order();
  if (follows_dissection(call, threads)) solve.follow(call.tree, call.word(control::leaves));
  solve.take_steps(part.step, part.panels, call.word(control::schur_apart) != 0, call.state[1]);
  // state[0] limits only the sweeps. With several columns the vectors may still be gathered and
  // scattered by all threads.
  return solve_on_team(solve, call.state[0] == 1 ? 1 : threads);
}

template <bool by_rows, class T, class R, class I>
int solve_in_callers_order(const dispatched<R, I>& call, const I* permutation, I threads) {
  const dispatched_part<I> part(call);
  const I n = static_cast<I>(call.shape().before(call.word(control::order) + 1)), kind = call.word(control::kind),
          trans = call.word(control::trans), into_rhs = call.word(control::into_rhs), step = call.word(control::step);
  // Between the steps the vectors are scaled as the caller's only where the factor has a diagonal of its own. Else the first
  // step scales them and the last one scales them back.
  const bool between = !is_unsymmetric(kind_of(kind)) && !is_positive(kind_of(kind));
  // Where `between` is false, a forward step scales only on the way in, a backward step only on
  // the way out, and a diagonal step not at all. A solve in one go scales both ways.
  const auto scales = [&](int only_step) {
    return between || step == step::all || step == only_step ? call.word(control::scaling) : I(0);
  };
  const I scales_in = scales(step::forward), scales_out = scales(step::backward);
  // Dividing undoes a scaling that the next or the previous step applies. With a scale of 4, a
  // forward result of 8 leaves as 2 and the diagonal step multiplies it back to 8. If that step
  // finds 5, it leaves as 20, and the backward step divides it to 5 before its sweep.
  const I divides_in = step == step::backward, divides_out = step == step::forward;
  const I first_read = static_cast<I>(part.first_read + 1), first_written = static_cast<I>(part.first_written + 1);
  T *const x = static_cast<T*>(call.x), *const b = static_cast<T*>(call.b);

  // x is the working array in either case: b is gathered into it, and the solutions go from there
  // to b or are reordered within x.
  gather_driver<by_rows, T, I>::run(&threads, &n, &kind, call.columns, x, b, permutation, call.exchanged, call.scaling,
                                    &scales_in, &divides_in, &first_read, &trans);
  // Gathering starts at first_read, so the places before it still have old numbers. The first
  // panel may begin before that row, and its sweep would pick them up.
  for (int64_t j = 0; j < *call.columns; ++j) std::fill_n(x + j * n, part.first_read, T(0));
  const int result = solve_inner<T>(call, part, static_cast<int>(threads));
  // For complex vectors callers have no more than one column of `work`.
  scatter_driver<by_rows || is_complex<T>, T, I>::run(&into_rhs, &threads, &n, &kind, call.columns, x, b,
                                                      static_cast<T*>(call.work), permutation, call.scaling, call.exchanged,
                                                      call.columns, &scales_out, &divides_out, &first_written, &trans);
  return result;
}

// Of blocks, the permutation of their rows. Null: no memory.
template <class R, class I>
work_array<I> permutation_of_rows(const dispatched<R, I>& call, const I* first_row_of_block) {
  const blocks shape = call.shape();
  const I order = call.word(control::order);
  work_array<I> rows = make_work<I>(shape.before(order + 1));
  if (!rows) return rows;
  I* next = rows.get();
  for (I i = 0; i < order; ++i) {
    const I block = call.permutation[i];
    // With blocks of 2, the caller's block 3 gives rows 5 and 6. Where sizes differ, the first row
    // needs its own list, because the starts in `shape` follow the factor's order and not the
    // caller's.
    const I first = shape.start != nullptr ? first_row_of_block[block - 1] : static_cast<I>(shape.before(block) + 1);
    for (int64_t r = 0; r < shape.in(i + 1); ++r) *next++ = static_cast<I>(first + r);
  }
  return rows;
}

template <class R, class I>
int solve(const dispatched<R, I>& call, const I* first_row_of_block, I threads) {
  work_array<I> rows;
  const I* permutation = call.permutation;
  // `rows` owns the expanded permutation and has to live until the solve returns. A scalar matrix
  // uses the caller's permutation as it is.
  if (!call.shape().scalar()) {
    rows = permutation_of_rows(call, first_row_of_block);
    if (!rows) return status::out_of_memory;
    permutation = rows.get();
  }
  if (call.word(control::number_type) == 1) {
    return *call.columns == 1 ? solve_in_callers_order<true, R>(call, permutation, threads)
                              : solve_in_callers_order<false, R>(call, permutation, threads);
  }
  using C = std::complex<R>;
  return *call.columns == 1 ? solve_in_callers_order<true, C>(call, permutation, threads)
                            : solve_in_callers_order<false, C>(call, permutation, threads);
}

}  // namespace

template <bool by_rows, class T, class I>
void gather_driver<by_rows, T, I>::run(const I* threads, const I* n, const I* kind, const I* columns, T* inner, const T* b,
                                       const I* permutation, const I* exchanged, const real_of<T>* scaling, const I* scales,
                                       const I* divides, const I* first, const I* trans) {
  caller_rows<T, I> rows{permutation, nullptr, nullptr, false};
  if (*scales > 0) {
    // For an unsymmetric matrix `scaling` has 2n numbers. Right-hand sides take the second half
    // and the exchange in a plain solve, and the first half in a transposed one; scatter_driver
    // does the reverse for solutions. With n = 5 the second half is numbers 6 to 10.
    const bool unsymmetric = is_unsymmetric(kind_of(*kind)), by_exchanged = unsymmetric && *trans == 0;
    rows = {permutation, by_exchanged ? exchanged : nullptr, by_exchanged ? scaling + *n : scaling,
            !unsymmetric && *divides != 0};
  }
  gather<by_rows, T, I>(static_cast<int>(*threads), {*first - 1, *n, *columns}, rows, b, inner);
}

template <bool by_rows, class T, class I>
void scatter_driver<by_rows, T, I>::run(const I* into_x, I* threads, const I* n, const I* kind, const I* columns, T* inner,
                                        T* x, T* work, const I* permutation, const real_of<T>* scaling, const I* exchanged,
                                        const I* most_threads, const I* scales, const I* divides, const I* first,
                                        const I* trans) {
  // Of 8 threads only 3 remain for 3 columns, and the caller's variable changes with them.
  if (!by_rows) *threads = std::min({*threads, *columns, *most_threads});
  caller_rows<T, I> rows{permutation, nullptr, nullptr, false};
  if (*scales > 0) {
    const bool by_exchanged = is_unsymmetric(kind_of(*kind)) && *trans > 0;
    rows = {permutation, by_exchanged ? exchanged : nullptr, by_exchanged ? scaling + *n : scaling, *divides != 0};
  }
  const vector_shares<by_rows> shares{*first - 1, *n, *columns};
  const int team = static_cast<int>(*threads);
  if (*into_x == 1) scatter<by_rows, T, I>(team, shares, rows, inner, x);
  if (*into_x == 0) scatter_in_place<by_rows, T, I>(team, shares, rows, inner, work);
}

template <class R, class I>
void dispatcher<R, I>::run(const I* columns, void* x, void* b, const I* permutation, const void*, const I* first_column,
                           const int64_t* row_start, const I* rows, const int64_t* column_start, const void* l,
                           const int64_t* u_column_start, const void* u, const I* column_supernode, const I* pivots,
                           const I* column_pivots, int64_t* record, const int64_t* parameters, void* work, const I* exchanged,
                           const R* scaling, const I* tree, I* state, const int64_t* value_start, const int64_t* row_offset,
                           const int64_t* scalar_start, const I* first_row_of_block) {
  constexpr I least_shared_order = 2000;
  // The values reach the fields by position. Many have the same pointer type, so a swapped pair
  // would still compile: keep this list and the fields of `dispatched` in one order.
  const dispatched<R, I> call{columns,
                              x,
                              b,
                              permutation,
                              first_column,
                              row_start,
                              rows,
                              column_start,
                              l,
                              u_column_start,
                              u,
                              column_supernode,
                              pivots,
                              column_pivots,
                              record,
                              parameters,
                              work,
                              exchanged,
                              scaling,
                              tree,
                              state,
                              value_start,
                              row_offset,
                              scalar_start};
  const I few_threads = call.word(control::few_threads);
  // `call.state` points to these words, and solve_inner reads them, so both must be set before the
  // solve.
  state[0] = few_threads == 1 || record[control::one_thread] == 1;
  state[1] = static_cast<I>(std::max<int64_t>(parameters[last_rows_mode], 0));
  const bool alone = call.word(control::order) < least_shared_order || (few_threads != 0 && *columns == 1);
  const int result = solve(call, first_row_of_block, alone ? I(1) : call.word(control::threads));
  // The error word is written after each call, but the status only after a failure, so a success
  // leaves the earlier status in place.
  record[control::error] = result != status::done;
  if (result != status::done) record[control::status] = -1;
}

}  // namespace nuq::solver::driver

// dispatcher.def is expanded in the header to declare the names and here to define them, so both
// forms of K must take the same four arguments.
#define K(name, driver_type, T, I) NUQ_EXPORT_AS(name, nuq::solver::driver::driver_type<T, I>::run)
#include "direct_solver/exports/solve/dispatcher.def"
#undef K
