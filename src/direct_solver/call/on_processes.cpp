// How several processes solve a system. Where each has some rows, in the order of their ranks, the matrix stays spread, unless
// its factor is of no use, or only the whole matrix could correct what is made of chosen rows. Otherwise it stands whole on
// process 0, or comes there, and all factor it and solve with it together. What else there is to do, process 0 does alone.

#include "direct_solver/call/on_processes.hpp"

#include "direct_solver/call/gathered_vectors.hpp"
#include "direct_solver/call/on_disk.hpp"
#include "direct_solver/processes/input_output/pieces.hpp"

namespace nuq::solver {
namespace {

using distributed::group;

// What callers on all processes get back. report() copies these places and run() broadcasts them
// from process 0, so another result has to be listed here to reach the others.
constexpr int written_parameters[] = {parameter::refinement_done, parameter::replaced_pivots, parameter::positive_eigenvalues,
                                      parameter::negative_eigenvalues};

// A call of which process 0 has all arrays, or each process has some rows.
template <class R, class I>
class pieces {
 public:
  // Holds references to all three arguments, which have to outlive it.
  pieces(const spread_call<I>& call, const group& all, const request& wanted)
      : call_(call), all_(all), wanted_(wanted), phases_(wanted.to_do()), is_root_(all.rank() == 0) {}

  // The caller's own arrays go straight to the solver, parameters included, so there is nothing to
  // report or to hand out afterwards.
  int run_whole() const { return solve({call_.values, call_.rows, call_.columns, call_.parameters, call_.b, call_.x}); }

  int run() {
    // all_have() gives every process the same answer, so that they leave together. One that
    // returned by itself would leave the others waiting in their next exchange.
    if (!all_have(all_, has_arrays())) return status::invalid;
    if (call_.parameters != nullptr) std::copy_n(call_.parameters, parameter::count, own_);
    // From the request that process 0 has sent, so that all processes count alike whatever their
    // own parameters say.
    own_[parameter::zero_based] = static_cast<I>(wanted_.zero_based);
    own_[parameter::row_similarity] = own_[parameter::solution_replaces_rhs] = 0;
    // The order matters: are_plain() looks at arrays only after the ranges are known to follow
    // each other. That answer is the same everywhere, so either all processes join in the last
    // all_have() or none does.
    if (phases_.analysis && wanted_.may_stay_spread != 0 && follow_each_other() && all_have(all_, are_plain(given_rows()))) {
      if (const int error = analyse_in_place(); error != status::done) return error;
    }
    if (call_.spread_with(wanted_.factor) != nullptr) {
      const int result = run_in_place();
      // Only not_positive leads on to process 0, and only for kinds that may move. move_to_first()
      // then changes phases_, and what follows here does the new phases with the assembled matrix.
      if (result != status::not_positive || !can_move()) return result;
      if (const int error = move_to_first(); error != status::done) return error;
    } else if (const int error = get_matrix(); error != status::done) {
      return error;
    }
    if (phases_.solution) {
      if (const int error = vectors_.gather(); error != status::done) return error;
    }

    // Stays empty on the other processes, which take part in the solve without arrays of their
    // own.
    whole_system<I> system;
    if (is_root_) {
      own_[parameter::zero_based] = 0;  // the assembled matrix counts from 1
      // A call that only solves brings no matrix: the one that the factor was made of takes its
      // place.
      system = {reads_matrix() ? values_.get() : kept_values(), rows_.get(), columns_.get(), own_, vectors_.b(), vectors_.x()};
    }
    const int result = solve(system);
    report(own_);
    return result == status::done && phases_.solution ? vectors_.hand_out() : result;
  }

 private:
  int solve(const whole_system<I>& system) const {
    const int result = call_.solve(all_, phase_, system);
    // A matrix that was refused leaves the factor as it is.
    if (!phases_.factorisation || result == status::invalid || result == status::stopped) return result;
    // Called after a failed factorisation too, because all processes have to meet in its
    // agreement. The solver's own error then counts more than one from here.
    const int kept = keep_values(system.values), error = result != status::done ? result : kept;
    // Memory may have been short before the factorisation or after it: the factor could be either matrix's.
    kept_factor<I>* const factor = is_root_ ? call_.kept_factor_of(wanted_.factor) : nullptr;
    if (factor != nullptr && error == status::out_of_memory) factor->complete = false;
    return error;
  }
  void report(const I* parameters) const {
    if (call_.parameters == nullptr) return;
    for (const int place : written_parameters) call_.parameters[place] = parameters[place];
  }

  // Whether this process has what its part in the call needs.
  bool has_arrays() const {
    // Here the other processes need nothing, and process 0 needs vectors only for a solution.
    if (wanted_.spread == NUQ_PDS_ON_FIRST) return !is_root_ || !phases_.solution || (call_.b != nullptr && call_.x != nullptr);
    if (call_.parameters == nullptr) return false;
    const distributed::piece_parameters piece(call_.parameters);
    const bool has_rows = piece.rows.length > 0;
    if (reads_matrix() && has_rows && call_.rows == nullptr) return false;
    // Not evaluated at once: it reads call_.rows, which may be null until the test above has
    // passed.
    const auto has_entries = [&] { return call_.rows[piece.rows.length] != call_.rows[0]; };
    // A piece whose rows are all empty may come without columns. Where the piece doesn't fit the
    // matrix, its row starts aren't read to find that out.
    if (reads_matrix() && has_rows && call_.columns == nullptr && (!piece.fit(wanted_.n) || has_entries())) return false;
    if (!phases_.solution) return true;
    const bool by_rows = wanted_.spread == NUQ_PDS_ROWS_TO_ROWS;
    // Who gets a part of x: processes with rows if it is spread like them, otherwise process 0, or
    // everybody.
    const bool gets_x = by_rows ? has_rows : is_root_ || wanted_.spread == NUQ_PDS_ROWS_TO_ALL;
    return (call_.b != nullptr || !has_rows) && (call_.x != nullptr || !gets_x) && (by_rows || wanted_.replaces_b == 0);
  }
  bool reads_matrix() const { return phases_.analysis || phases_.factorisation; }
  int agree_on(int status) const { return static_cast<int>(agree(all_, status)); }

  int get_matrix() {
    if (!reads_matrix()) return status::done;
    // Without an analysis in this call, the assembled pattern must equal the analysed one. Process
    // 0 alone can compare them, and the others agree with its verdict.
    const int error = put_together(given_rows());
    if (error != status::done || phases_.analysis) return error;
    return agree_on(!is_root_ || has_analysed_pattern() ? status::done : status::invalid);
  }
  int put_together(const own_rows<I>& own) {
    const I n = static_cast<I>(wanted_.n), kind = static_cast<I>(wanted_.kind), with_values = phase::analyse_and_factor;
    I form[parameter::count] = {}, *rows = nullptr, *columns = nullptr, error = status::done;
    form[parameter::zero_based] = own.base == 0;
    form[NUQ_PDS_FIRST_ROW] = own.first;
    // An empty piece from row 5 gets 4 as its last row, which gives a length of 0 again.
    form[NUQ_PDS_LAST_ROW] = own.first + own.count - 1;
    void* values = nullptr;
    transfers<R, I>::assemble(nullptr, &n, &kind, form, own.start, own.columns, own.values, &rows, &columns, &values, nullptr,
                              nullptr, nullptr, &with_values, call_.communicator, &error);
    // Taken over before anybody looks at the error, so that arrays of a failed call are freed too.
    // Those of an earlier call go at the same time.
    rows_.reset(rows);
    columns_.reset(columns);
    values_.reset(values);
    return static_cast<int>(error);
  }

  // The solver takes new values by their places in the pattern that it analysed.
  bool has_analysed_pattern() const {
    const kept_system<I>* const kept = call_.kept();
    // The row starts are compared with their number. Once they are equal, both patterns have
    // equally many entries, so the columns need no end of their own.
    return kept != nullptr && std::equal(kept->start.begin(), kept->start.end(), rows_.get(), rows_.get() + wanted_.n + 1) &&
           std::equal(kept->columns.begin(), kept->columns.end(), columns_.get());
  }

  // What the factor was made of, to refine solutions. Null: unknown.
  const void* kept_values() const {
    const kept_factor<I>* const factor = call_.kept_factor_of(wanted_.factor);
    return factor != nullptr ? factor->matrix.template values<R>() : nullptr;
  }
  // Some factors keep them by themselves, those on disk and those with chosen rows don't.
  int keep_values(const void* values) const {
    kept_factor<I>* const factor = is_root_ ? call_.kept_factor_of(wanted_.factor) : nullptr;
    // values_ holds something only after put_together(). Later calls learn from this mark that no
    // process of the caller has the whole matrix to pass again.
    if (factor != nullptr) factor->came_in_pieces = static_cast<bool>(values_);
    const bool lacks_them = factor != nullptr && factor->complete && (factor->place == factor_place::disk || !factor->matrix);
    // Counted in real numbers, so that 100 complex entries take 200. Nothing is copied for a
    // factor that isn't complete.
    const std::int64_t numbers = lacks_them ? call_.kept()->columns.size() * wanted_.parts_of_number() : 0;
    const bool has_memory =
        !lacks_them || factor->matrix || factor->matrix.template allocate<R>(numbers, call_.kept()->record.memory);
    if (lacks_them && has_memory) std::copy_n(static_cast<const R*>(values), numbers, factor->matrix.template values<R>());
    // Only process 0 allocates, but a lack of memory there has to end the call everywhere.
    return agree_on(has_memory ? status::done : status::out_of_memory);
  }

  own_rows<I> given_rows() const {
    // Both ends belong to the piece: rows 5 to 8 are 4 rows. A last row before the first one gives
    // 0, never a negative count.
    const I first = own_[NUQ_PDS_FIRST_ROW], count = std::max<I>(own_[NUQ_PDS_LAST_ROW] - first + 1, 0);
    return {first, count, call_.rows, call_.columns, static_cast<I>(wanted_.zero_based == 1 ? 0 : 1), call_.values};
  }
  // All rows of the matrix, by rank. In another order, or where some overlap, process 0 has to put them together.
  bool follow_each_other() const {
    distributed::row_holders holders(all_.size());
    if (!all_have(all_, static_cast<bool>(holders))) return false;
    holders.ask(all_, distributed::piece_parameters(own_).rows);
    std::int64_t next = 0;
    for (int rank = 0; rank < all_.size(); ++rank) {
      const range rows = holders.of(rank);
      // Empty pieces may name any start. With 10 rows, pieces of 4, 0 and 6 rows that start at 0,
      // anywhere and 4 take next to 4, 4 and 10.
      if (rows.length > 0 && rows.start != next) return false;
      next += rows.length;
    }
    // Rows that are missing at the end show only here.
    return next == wanted_.n;
  }
  // Each place once, and of symmetric matrices only the upper triangle: nobody else will look at these rows.
  bool are_plain(const own_rows<I>& rows) const {
    const bool has_triangle = !is_unsymmetric(static_cast<matrix_kind>(wanted_.kind));
    // Subtracted rather than added, so that a large first row can't overflow: with n = 10, 4 rows
    // from row 8 give 7 > 6 and are refused.
    if (rows.count > 0 && (rows.first < 1 || rows.first - 1 > wanted_.n - rows.count || rows.start[0] != rows.base))
      return false;
    for (I row = 0; row < rows.count; ++row) {
      // The least column that may come next, from 0. In row 3 of a triangle, 2 is refused as it
      // lies below the diagonal. Of 3, 5, 5 the second 5 is refused, because least is 6 by then.
      I least = has_triangle ? rows.first - 1 + row : 0;
      for (I e = rows.start[row]; e < rows.start[row + 1]; ++e) {
        const I column = rows.columns[e - rows.base] - rows.base;
        if (column < least || column >= wanted_.n) return false;
        least = column + 1;
      }
    }
    return true;
  }

  // Searches each row by halves, which needs ascending columns: are_plain() has to come first.
  // Without values, the places alone count.
  bool has_full_diagonal(const own_rows<I>& rows) const {
    const std::int64_t parts = wanted_.parts_of_number();
    const R* const values = static_cast<const R*>(rows.values);
    for (I row = 0; row < rows.count; ++row) {
      const I *const end = rows.columns + rows.start[row + 1] - rows.base, diagonal = rows.first - 1 + row + rows.base;
      const I* const place = std::lower_bound(rows.columns + rows.start[row] - rows.base, end, diagonal);
      if (place == end || *place != diagonal) return false;
      const std::int64_t number = (place - rows.columns) * parts;
      // A complex number is zero only if both of its parts are. For real ones parts is 1, and both
      // tests read the same value.
      if (values != nullptr && values[number] == 0 && values[number + parts - 1] == 0) return false;
    }
    return true;
  }

  int analyse_in_place() {
    const own_rows<I> rows = given_rows();
    const matrix_kind kind = static_cast<matrix_kind>(wanted_.kind);
    // Owned here until the analysis has succeeded, so that an error on the way frees it and the
    // handle never leads to a system that is half analysed.
    std::unique_ptr<spread_system<I>> system(
        new (std::nothrow) spread_system<I>(*call_.communicator, kind, static_cast<I>(wanted_.n), wanted_.is_single != 0));
    if (!all_have(all_, system != nullptr)) return status::out_of_memory;
    distributed_record<I>& record = system->record();
    describe(record);
    // After describe(), which sets the number of threads that this reads.
    record.settings = call_.helpers()->settings(static_cast<int>(record.threads));
    if (!is_positive(kind)) {
      if (const int error = prepare_pivots(record, rows); error != status::done) return error;
    }
    // Marks of chosen rows are read on process 0 only.
    const int error =
        system->analyse(rows, static_cast<I>(wanted_.factors), wanted_.marks_rows != 0, is_root_ ? call_.permutation : nullptr);
    if (error == status::done) call_.spread() = system.release();
    return error;
  }
  // Process 0 sees the whole matrix for a moment where it has to scale it or to exchange rows.
  int prepare_pivots(distributed_record<I>& record, const own_rows<I>& rows) {
    const std::int64_t numbers = rows.entries() * wanted_.parts_of_number();
    const R* const values = static_cast<const R*>(rows.values);
    // Scaling needs everybody's values, but a process without entries may pass null.
    const bool scales = wanted_.parameters[parameter::scaling] > 0 && all_have(all_, values != nullptr || numbers == 0);
    // Symmetric kinds and matrices with a full diagonal need no exchange of rows. Unless they are
    // to be scaled, the matrix then never has to fit on process 0.
    if (!scales && (!is_unsymmetric(record.whole.kind) || all_have(all_, has_full_diagonal(rows)))) return status::done;
    const bool is_sound =
        all_have(all_, values == nullptr || std::none_of(values, values + numbers, [](R value) { return value != value; }));
    // Otherwise a value that isn't a number only makes the values useless for pairing, and the
    // pattern has to do.
    if (!is_sound && wanted_.parameters[parameter::check_values] == 1) return status::stopped;
    // If all values are 0 everywhere, they say nothing about sizes. A process with zeros only is
    // no obstacle as long as another one has something else.
    const bool tells_sizes = is_sound && !all_have(all_, values == nullptr || std::all_of(values, values + numbers,
                                                                                          [](R value) { return value == 0; }));
    if (const int error = put_together(rows); error != status::done) return error;
    const matrix_pattern<I> matrix{.kind = record.whole.kind,
                                   .order = record.order,
                                   .start = rows_.get(),
                                   .columns = columns_.get(),
                                   .last = is_root_ && wanted_.marks_rows != 0 ? call_.permutation : nullptr};
    // The kind is known only at run time: with_element() calls this with the matching number type,
    // real or complex. Null instead of values leaves only the pattern to go by.
    const int error = distributed::with_element<R>(wanted_.kind, [&]<class T>(T) -> int {
      return solver::prepare_pivots(record, matrix, tells_sizes ? static_cast<const T*>(values_.get()) : nullptr, scales);
    });
    // The whole matrix goes before the analysis in place begins, so that process 0 doesn't hold
    // both at once.
    rows_.reset();
    columns_.reset();
    values_.reset();
    return error;
  }
  // Done for each call, not just the analysis: threads, messages, folder, memory and parameters
  // may differ from one call to the next.
  void describe(distributed_record<I>& record) const {
    record.threads = static_cast<I>(crew_threads());
    record.prints = wanted_.message_level != 0;
    record.prints_memory = wanted_.message_level == 1;
    record.folder = folder_for_factors();
    record.memory = memory_for_buffers();
    record.whole.rhs_count = wanted_.nrhs;
    std::copy_n(wanted_.parameters, parameter::count, record.whole.parameters);
  }

  int run_in_place() {
    spread_system<I>& system = *call_.spread();
    system.meet(*call_.communicator);
    distributed_record<I>& record = system.record();
    const I number = static_cast<I>(wanted_.factor);
    // The request has to match what was analysed. This comes before describe(), so that a refused
    // call leaves the record's parameters alone.
    if (static_cast<std::int64_t>(record.whole.kind) != wanted_.kind || record.order != wanted_.n ||
        system.is_single() != (wanted_.is_single != 0) || !system.has_factor(number)) {
      return status::invalid;
    }
    describe(record);
    const int result = distributed::with_element<R>(wanted_.kind, [&]<class T>(T) -> int {
      if (phases_.factorisation) {
        const int schur = schur_mode(record.whole, record.whole.parameters);
        if (schur == 1 && phases_.solution) return status::invalid;  // there would be no factor to solve with
        record.vectors.x = phases_.solution ? nullptr : call_.x;
        // Declared out here because values may point into it until the factorisation is over.
        work_array<T> handed_out;
        const T* values = static_cast<const T*>(call_.values);
        // Where every process brings the rows that it had in the analysis, their values are used
        // as they lie. If one doesn't, all take the longer way, since handing out needs everybody.
        if (!all_have(all_, wanted_.spread != NUQ_PDS_ON_FIRST && system.matrix().has_pattern_of(given_rows()))) {
          if (const int error = hand_out_values(system, handed_out); error != status::done) return error;
          values = handed_out.get();
        }
        const int error = system.factor(number, values, wanted_.parameters[parameter::check_values] == 1);
        // The factor is there but of little use. This status makes run() move the matrix to
        // process 0 instead of returning.
        if (error == status::done && system.has_poor_pivots() && can_move()) return status::not_positive;
        if (error != status::done || !phases_.solution) return error;
      } else if (wanted_.factor_stays != 0) {
        system.report(number);
      }
      if (!phases_.solution) return status::done;
      return solve_in_place<T>(system, number);
    });
    report(record.whole.parameters);
    return result;
  }
  // Process 0 makes another analysis where one helps, solves what no pivots help, and corrects what is made of chosen rows.
  bool can_move() const { return !is_positive(static_cast<matrix_kind>(wanted_.kind)); }
  // The factor goes, with the last one the spread system too, and the call begins anew with the factor's matrix.
  int move_to_first() {
    spread_system<I>& system = *call_.spread();
    const solver_record<I>& record = system.record().whole;
    const I number = static_cast<I>(wanted_.factor), factors = system.factor_count();
    const work_array<I> columns = make_work<I>(system.matrix().entries());
    const work_array<I> last_rows = record.last_rows > 0 ? marks_of_last_rows(record) : nullptr;
    // Null marks are an error only if there are chosen rows.
    if (!all_have(all_, columns != nullptr && (last_rows != nullptr || record.last_rows == 0))) return status::out_of_memory;
    const own_rows<I> rows = system.matrix().rows(columns.get(), system.values(number).template values<R>());
    if (const int error = put_together(rows); error != status::done) return error;
    // All that is needed of the spread system has been copied by now. If this was its last factor
    // it is deleted, and system, record and rows must not be used any more.
    system.give_up(number);
    if (!system.has_factors()) delete std::exchange(call_.spread(), nullptr);
    // The factor is gone, so even a call that only wanted to solve has to factor first.
    phase_ = phases_.solution ? phase::factor_and_solve : phase::factor;
    phases_ = wanted_phases(phase_);
    // Process 0 may have a system already, from a factor that moved earlier. Another analysis
    // would cost it the factors that it keeps.
    return agree_on(is_root_ && call_.kept() == nullptr ? analyse_on_first(factors, last_rows.get()) : +status::done);
  }
  int analyse_on_first(I factors, I* last_rows) const {
    // A copy, so that the changes below don't reach the request, which later steps still read.
    I parameters[parameter::count];
    std::copy_n(wanted_.parameters, parameter::count, parameters);
    parameters[parameter::are_set] = 1;
    parameters[parameter::zero_based] = 0;
    parameters[parameter::scaling] = 0;  // an analysis that knows values refuses some singular ones
    parameters[parameter::partial_solve] = last_rows != nullptr;
    // The same handle, but with the spread system's number of factors and its chosen rows. Both
    // pointers lead to values that last until this call returns.
    spread_call<I> analysis = call_;
    analysis.factors = &factors;
    analysis.permutation = last_rows;
    return analysis.solve_on_first(phase::analyse, {values_.get(), rows_.get(), columns_.get(), parameters});
  }
  // Of a matrix that comes in another way than for the analysis. Process 0 has all values by their places in the pattern that
  // was analysed, or puts the pieces together.
  template <class T>
  int hand_out_values(const spread_system<I>& system, work_array<T>& own) {
    const T* whole = static_cast<const T*>(call_.values);
    if (wanted_.spread != NUQ_PDS_ON_FIRST) {
      if (const int error = put_together(given_rows()); error != status::done) return error;
      // Assembled values are only good by their places, so their pattern has to be the analysed
      // one before they are shared out.
      if (const int error = system.matrix().compare(all_, rows_.get(), columns_.get()); error != status::done) return error;
      whole = static_cast<const T*>(values_.get());
    }
    // Process 0 alone needs the whole array. Each process then gets the stretch that belongs to
    // its rows in the analysis.
    if (!all_have(all_, !is_root_ || whole != nullptr)) return status::invalid;
    return distributed::share_out(all_, whole, system.matrix().entries(), own) ? status::done : status::out_of_memory;
  }
  // Vectors may be spread in another way than the matrix.
  template <class T>
  int solve_in_place(spread_system<I>& system, I number) const {
    const distributed::piece_parameters piece(own_);
    if (!all_have(all_, wanted_.spread == NUQ_PDS_ON_FIRST || piece.fit(wanted_.n))) return status::invalid;
    // Ranges count from 0, and that of a process without a part in a vector has length 0.
    const range on_first{0, is_root_ ? wanted_.n : 0}, everywhere{0, wanted_.n};
    const range b_rows = wanted_.spread == NUQ_PDS_ON_FIRST ? on_first : piece.rows;
    const range x_rows = wanted_.spread == NUQ_PDS_ROWS_TO_ROWS  ? piece.rows
                         : wanted_.spread == NUQ_PDS_ROWS_TO_ALL ? everywhere
                                                                 : on_first;
    T *const b = static_cast<T*>(call_.b), *const x = static_cast<T*>(call_.x);
    // Where the system is refused, b is needed once more.
    const std::int64_t replaced = b == x ? b_rows.length * wanted_.nrhs : 0;
    const work_array<T> copy_of_b = make_work<T>(replaced);
    if (!all_have(all_, copy_of_b != nullptr)) return status::out_of_memory;
    std::copy_n(b, replaced, copy_of_b.get());
    const int result =
        system.template solve<T>(number, phases_.step, {b_rows, x_rows, b, x, wanted_.replaces_b != 0 ? b : nullptr});
    // run() then moves the system and gathers b again, which has to be the right-hand side and not
    // a useless solution.
    if (result == status::not_positive) std::copy_n(copy_of_b.get(), replaced, b);
    return result;
  }

  const spread_call<I>& call_;
  const group& all_;
  const request& wanted_;
  // This and phases_ begin as the request has them, and move_to_first() replaces both.
  I phase_ = static_cast<I>(wanted_.phase);
  wanted_phases phases_;
  bool is_root_;
  I own_[parameter::count] = {};  // what the caller set, for the whole system
  work_array<I> rows_, columns_;  // on process 0, from here on
  std::unique_ptr<void, core_free> values_;
  gathered_vectors<R, I> vectors_{call_, all_, wanted_, own_};
};

template <class I>
int run(const spread_call<I>& call) {
  if (call.communicator == nullptr) return status::invalid;
  const group all(*call.communicator);
  if (!all) return status::invalid;
  request wanted;
  // Only process 0 reads the description of the system from its arguments, and the others take its
  // request.
  if (all.rank() == 0) wanted = request_of(call);
  if (all.size() == 1) wanted.may_stay_spread = 0;  // nothing is spread
  // Sends the request as a row of 64-bit integers from is_valid on: that has to stay its first
  // member, and all the others have to be of this type.
  all.broadcast(&wanted.is_valid, sizeof(request) / sizeof(std::int64_t));
  if (!all_have(all, wanted.is_valid != 0 && call.handle != nullptr)) return status::invalid;
  const bool analyses = wanted_phases(wanted.phase).analysis;
  // An analysis begins anew, so what the handle led to goes first, on all processes together.
  if (analyses || wanted.phase == phase::release) call.forget(all);
  if (wanted.phase == phase::release) {
    delete std::exchange(call.helpers(), nullptr);
    return status::done;
  }
  // The crew outlasts single calls, and only a release deletes it.
  if (call.helpers() == nullptr) call.helpers() = new (std::nothrow) crew<I>;
  if (!all_have(all, call.helpers() != nullptr)) return status::out_of_memory;
  call.helpers()->meet(*call.communicator, analyses);

  // Process 0 may give a whole b for a matrix that came in pieces.
  const wanted_phases phases = wanted.to_do();
  const bool has_whole_matrix = phases.analysis || phases.factorisation || wanted.came_in_pieces == 0;
  // Everything here is known alike to all, so that they take the same way. A solve with a matrix
  // that came in pieces goes through run(), which finds the values in the factor.
  const bool is_whole = wanted.spread == NUQ_PDS_ON_FIRST && call.spread_with(wanted.factor) == nullptr && has_whole_matrix;
  const auto run_with = [&]<class R>(R) {
    pieces<R, I> system(call, all, wanted);
    return is_whole ? system.run_whole() : system.run();
  };
  // Chooses the precision only: whether numbers are complex follows from the kind.
  const int result = wanted.is_single ? run_with(float()) : run_with(double());
  std::int64_t reports[std::size(written_parameters)] = {};
  const bool reports_some = call.parameters != nullptr;
  // Processes without parameters still take part in the broadcast, but neither read nor write any.
  for (std::size_t i = 0; reports_some && i < std::size(reports); ++i) reports[i] = call.parameters[written_parameters[i]];
  all.broadcast(reports, std::size(reports));
  for (std::size_t i = 0; reports_some && i < std::size(reports); ++i)
    call.parameters[written_parameters[i]] = static_cast<I>(reports[i]);
  return result;
}

}  // namespace

template <class I>
std::int64_t solve_together(void* handle, const I* factors, const I* factor, const I* kind, const I* phase, const I* n,
                            const void* values, const I* rows, const I* columns, I* permutation, const I* nrhs, I* parameters,
                            const I* message_level, void* b, void* x, I* error, const std::int32_t* communicator) {
  const int status = run<I>({static_cast<void**>(handle), factors, factor, kind, phase, n, values, rows, columns, permutation,
                             nrhs, parameters, message_level, b, x, communicator});
  // The status is returned as well, so the caller may pass null here.
  if (error != nullptr) *error = static_cast<I>(status);
  return status;
}
// decltype repeats the long list of arguments, so that both widths of integers are made here
// without writing it out.
template decltype(solve_together<std::int64_t>) solve_together<std::int64_t>;
template decltype(solve_together<std::int32_t>) solve_together<std::int32_t>;

}  // namespace nuq::solver
