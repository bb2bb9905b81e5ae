// Better solutions from the factor of a spread matrix. Process 0 refines; whenever it needs a product or a solve it calls the
// others, who have the other rows and panels.

#include "direct_solver/processes/spread/refine.hpp"

#include <nuq/direct_solver.h>

#include "direct_solver/processes/analysis/together.hpp"
#include "direct_solver/processes/spread/solve_once.hpp"
#include "direct_solver/refinement/residual.hpp"

namespace nuq::solver {
namespace {

// Keeps all processes in step: every broadcast, sum and solve here is collective, so process 0
// announces each one before its own part and the others follow in help(). x_ and product_ are
// whole vectors on every process, used in turn by the gathering of b and x, the products and the
// handing out.
template <class T, class I>
class spread_refinement {
 public:
  // The placement and the vectors are copied because solve() overwrites both in the record and
  // restores them from here.
  explicit spread_refinement(distributed_record<I>& record)
      : record_(record),
        whole_(record.whole),
        all_(record.processes),
        is_root_(all_.rank() == 0),
        n_(whole_.scalar_order),
        columns_(whole_.rhs_count),
        placement_(whole_.parameters[parameter::spread]),
        given_(record.vectors) {}

  int run(refinement<T>& wanted, typename refinement<T>::outcome& end) {
    if (const int error = agree_on_memory(record_, allocate()); error != status::done) return error;
    T *const b = static_cast<T*>(given_.b), *const x = static_cast<T*>(given_.x);
    if (has_pieces_of_b()) put_together(b, whole_b_.data());
    if (has_pieces_of_x()) put_together(x, whole_x_.data());
    place_own_rows();
    wanted.n = n_;
    wanted.columns = columns_;
    wanted.b = has_pieces_of_b() ? whole_b_.data() : b;
    wanted.x = has_pieces_of_x() ? whole_x_.data() : x;
    wanted.team = static_cast<int>(record_.threads);
    const int error = is_root_ ? refine(wanted, end) : help();
    // Only process 0 has a real status and outcome, as help() always returns done; the broadcast
    // replaces everyone else's.
    std::int64_t result[] = {error, end.corrections, end.is_useless};
    all_.broadcast(result, 3);
    end = {result[1], result[2] != 0};
    hand_out_x();
    return static_cast<int>(result[0]);
  }

 private:
  enum task : std::int64_t { go_home, product, solution };

  // With rows to all, b comes in pieces but x is whole, so process 0 refines the caller's x in
  // place.
  bool has_pieces_of_b() const { return placement_ != NUQ_PDS_ON_FIRST; }
  bool has_pieces_of_x() const { return placement_ == NUQ_PDS_ROWS_TO_ROWS; }

  bool allocate() {
    memory_use& memory = whole_.memory;
    const std::int64_t numbers = n_ * columns_;
    const own_rows<I>& own = record_.own;
    // A process without entries may get null here, which isn't a lack of memory.
    values_ = as_wide(1, own.entries(), static_cast<const T*>(own.values), room_for_values_);
    return (values_ != nullptr || own.entries() == 0) && start_.allocate(n_ + 1, memory) && x_.allocate(numbers, memory) &&
           product_.allocate(numbers, memory) && whole_b_.allocate(is_root_ && has_pieces_of_b() ? numbers : 0, memory) &&
           whole_x_.allocate(is_root_ && has_pieces_of_x() ? numbers : 0, memory);
  }

  // visit(own numbers in the caller's vector, the same rows in a whole one, their count), column by column.
  template <class Visit>
  void each_own_part(T* pieces, wide<T>* whole, const Visit& visit) const {
    const own_rows<I>& own = record_.own;
    // Pieces are packed by own.count, whole vectors by n_, and own.first counts from 1. With n_ =
    // 10, own.first = 4 and own.count = 3, column 1 starts at 3 in the piece and at 13 in the
    // whole.
    for (std::int64_t j = 0; j < columns_; ++j) visit(pieces + j * own.count, whole + j * n_ + own.first - 1, own.count);
  }

  // On process 0.
  void put_together(T* pieces, T* whole) {
    // Each row belongs to one process and is zero on the others, so the sum puts the pieces
    // together unchanged.
    std::fill(product_.begin(), product_.end(), wide<T>(0));
    each_own_part(pieces, product_.data(), [](const T* own, wide<T>* all, I count) { convert(1, count, own, all); });
    all_.sum_at(0, product_.data(), n_ * columns_);
    if (is_root_) convert(1, n_ * columns_, product_.data(), whole);
  }

  // With everything on process 0 neither branch applies: x was refined where it stands.
  void hand_out_x() {
    T* const x = static_cast<T*>(given_.x);
    if (placement_ == NUQ_PDS_ROWS_TO_ALL) all_.broadcast(x, n_ * columns_);
    if (!has_pieces_of_x()) return;
    if (is_root_) convert(1, n_ * columns_, whole_x_.data(), x_.data());
    all_.broadcast(x_.data(), n_ * columns_);
    each_own_part(x, x_.data(), [](T* own, const wide<T>* all, I count) { convert(1, count, all, own); });
  }

  // The other rows are empty: the products of all processes add up to the whole one.
  void place_own_rows() {
    const own_rows<I>& own = record_.own;
    for (I row = 0; row <= n_; ++row) {
      // With own.first = 4 and own.count = 3, rows 0 to 3 get place 0, rows 4 and 5 get 1 and 2,
      // and from 6 on it is 3. So only rows 3 to 5, from 0, have entries.
      const I place = std::clamp<I>(row - (own.first - 1), 0, own.count);
      start_[row] = own.count > 0 ? own.start[place] : own.base;
    }
  }

  int refine(const refinement<T>& wanted, typename refinement<T>::outcome& end) {
    const int error = wanted.run(
        [&](const wide<T>* x, wide<T>* y) {
          // The call must come before the work, since the others wait in help() for it.
          pass_on(product);
          multiply(x, y);
        },
        [&](const T* r, T* d) {
          pass_on(solution);
          return solve(r, d);
        },
        end);
    // Needed after a failure too, or the others would never leave their loop.
    pass_on(go_home);
    return error;
  }
  // How a task ends, process 0 learns from its own part.
  int help() {
    // The argument is only a placeholder that the broadcast overwrites. The null vectors below
    // will do, as only process 0 has the real ones.
    for (std::int64_t next; (next = pass_on(go_home)) != go_home;) {
      if (next == product) {
        multiply(nullptr, nullptr);
      } else {
        solve(nullptr, nullptr);
      }
    }
    return status::done;
  }
  // From process 0 to all.
  std::int64_t pass_on(std::int64_t next) const {
    all_.broadcast(&next, 1);
    return next;
  }

  // y = op(A) x, both on process 0.
  void multiply(const wide<T>* x, wide<T>* y) {
    if (is_root_) std::copy_n(x, n_ * columns_, x_.data());
    all_.broadcast(x_.data(), n_ * columns_);
    const own_rows<I>& own = record_.own;
    const I trans = whole_.parameters[parameter::transposed];
    const transposition op = trans == 0   ? transposition::none
                             : trans == 1 ? transposition::conjugate_transposed
                                          : transposition::transposed;
    const product_letters letters(whole_.kind, op, own.base == 0);
    const std::int64_t at_once = own.base == 0 ? 1 : columns_;  // from 0, the products take several vectors by rows
    for (std::int64_t j = 0; j < columns_; j += at_once) {
      // This is one process's share. Transposed or symmetric products also reach rows of other
      // processes, so only the sum below is y.
      solver::multiply(letters, n_, start_.data(), own.columns, values_, at_once, x_.data() + j * n_, wide<T>(0),
                       product_.data() + j * n_);
    }
    all_.sum_at(0, product_.data(), y, n_ * columns_);
  }

  // The same for d near to the solution of op(A) d = r.
  int solve(const T* r, T* d) {
    I* const parameters = whole_.parameters;
    // r is const and d has its own place, so the solution mustn't replace the right-hand side.
    // Both are whole on process 0, whatever the caller's placement; all settings are put back even
    // if the solve fails.
    const I replaces = std::exchange(parameters[parameter::solution_replaces_rhs], 0);
    parameters[parameter::spread] = NUQ_PDS_ON_FIRST;
    record_.vectors = {.b = const_cast<T*>(r), .x = d, .inner = given_.inner};
    const int error = solve_once<T>(record_);
    record_.vectors = given_;
    parameters[parameter::spread] = placement_;
    parameters[parameter::solution_replaces_rhs] = replaces;
    return error;
  }

  distributed_record<I>& record_;
  solver_record<I>& whole_;
  const distributed::group& all_;
  bool is_root_;
  std::int64_t n_, columns_;
  I placement_;
  solve_vectors given_;

  array<I> start_;  // of the process's own rows among all
  array<wide<T>> x_, product_;
  work_array<wide<T>> room_for_values_;
  const wide<T>* values_ = nullptr;
  array<T> whole_b_, whole_x_;  // on process 0, where the caller's are in pieces
};

// As many corrections as the caller's parameters say.
template <class T, class I>
int make_corrections(distributed_record<I>& record) {
  I* const parameters = record.whole.parameters;
  refinement<T> wanted;
  wanted.allowed = parameters[parameter::refinement_allowed];
  wanted.makes_all = true;
  typename refinement<T>::outcome end;
  const int error = refine_spread<T, I>(record, wanted, end);
  // Written after a failure as well; it is 0 if no corrections were allowed.
  parameters[parameter::refinement_done] = static_cast<I>(end.corrections);
  return error;
}

}  // namespace

template <class T, class I>
int refine_spread(distributed_record<I>& record, refinement<T> wanted, typename refinement<T>::outcome& end) {
  end = {};
  // All processes must bring the same `allowed`: one that returned here alone would leave the
  // others waiting.
  return wanted.allowed > 0 ? spread_refinement<T, I>(record).run(wanted, end) : status::done;
}

}  // namespace nuq::solver

// The header only declares the template, so each pair of types must be instantiated here. The C
// functions can't be overloaded, hence a name for each pair.
#define NUQ_SPREAD_REFINEMENT(name, step, T, I)                                                                           \
  template int nuq::solver::refine_spread<T, I>(distributed_record<I>&, refinement<T>, typename refinement<T>::outcome&); \
  extern "C" I name(nuq::solver::distributed_record<I>* record) { return nuq::solver::make_corrections<T, I>(*record); }
NUQ_SPREAD_BUILDS(NUQ_SPREAD_REFINEMENT, refinement, refine)
