/*
 * Corrects the solutions of a system whose matrix rows are spread over several processes, while
 * process 0 has the factor and the vectors. Process 0 drives the refinement: it broadcasts a
 * letter for each product, every process multiplies the rows it holds, the parts are summed on
 * process 0, and that process solves for the correction with its factor. The others loop on these
 * letters until a 0 ends them. Broadcasts, waits and sums must come in the same order on each
 * process, so a new one on one side needs its partner on the other.
 */
#include "direct_solver/exports/refinement/rows_held.hpp"

#include "direct_solver/exports/behind_handle/system.hpp"
#include "direct_solver/refinement/solutions.hpp"
#include "platform/core/processes/agreement.hpp"

namespace nuq::solver {
namespace {

// Process 0 refines. For each residual it calls the others, which multiply their rows and wait again.
template <class T, class I>
class held_refinement {
 public:
  explicit held_refinement(const held_rows<I>& rows)
      : rows_(rows), all_(rows.communicator), length_(std::int64_t{rows.order} * rows.vectors) {}

  int run() {
    if (!all_) return status::invalid;
    x_ = make_work<wide<T>>(length_);
    y_ = make_work<wide<T>>(length_);
    const std::int64_t entries = rows_.count > 0 ? rows_.start[rows_.count] - rows_.start[0] : 0;
    values_ = as_wide(1, entries, static_cast<const T*>(rows_.values), room_for_values_);
    // The processes settle together whether there is memory before any of them starts the
    // exchange, so that none waits for one that has left. Null values count as a failure only
    // where there are entries.
    if (!distributed::all_have(all_, x_ && y_ && (values_ || entries == 0))) return status::out_of_memory;
    std::int64_t end[2] = {status::done, 0};
    if (all_.rank() == 0) {
      end[0] = refine(end[1]);
      // Needed after a refusal in refine too, since the others already wait in their loops and
      // leave them only on a 0.
      call_others(0);
    } else {
      for (std::int64_t operation; (operation = wait_for_call()) != 0;) multiply(static_cast<char>(operation));
    }
    all_.broadcast(end, 2);
    if (rows_.parameters != nullptr) {
      rows_.parameters[parameter::refinement_done] = static_cast<I>(end[1]);
      rows_.parameters[parameter::spread] = 0;  // from here on the vectors stand on process 0
    }
    return static_cast<int>(end[0]);
  }

 private:
  void call_others(std::int64_t operation) const {
    all_.wait_for(0);
    all_.broadcast(&operation, 1);
  }
  std::int64_t wait_for_call() const {
    std::int64_t operation = 0;
    all_.wait_for(0);
    all_.broadcast(&operation, 1);
    return operation;
  }

  int refine(std::int64_t& corrections) {
    kept_system<I>* const factored = rows_.handle != nullptr ? system_behind<T, I>(rows_.handle) : nullptr;
    // The system has to exist before its fields are read, so the order of these tests matters.
    // Factor numbers count from 1.
    if (factored == nullptr || rows_.factor_number < 1 || rows_.factor_number > factored->factor_count ||
        factored->record.order != rows_.order || rows_.parameters == nullptr || rows_.b == nullptr || rows_.x == nullptr) {
      return status::invalid;
    }
    const solve_rules rules(rows_.kind, factored->factors[rows_.factor_number - 1].pivoting,
                            rows_.parameters[parameter::transposed]);
    const char operation = *product_letters(rows_.kind, solved_by(rules)).operation;
    factor_solve_call<T, I> solve{.system = *factored,
                                  .factor_number = rows_.factor_number,
                                  .rules = rules,
                                  .threads = threads_for(rows_.order),
                                  .solves = true,
                                  .columns = rows_.vectors};
    const T* const b = static_cast<const T*>(rows_.b);
    const refinement<T> wanted{.n = rows_.order,
                               .columns = rows_.vectors,
                               .b = b,
                               .x = static_cast<T*>(rows_.x),
                               .allowed = rows_.parameters[parameter::refinement_allowed],
                               .team = solve.threads};
    typename refinement<T>::outcome outcome;
    const int result = wanted.run(
        [&](const wide<T>* x, wide<T>* y) {
          // A copy, because multiply broadcasts x_ in place and may conjugate it, while this x
          // must stay unchanged.
          std::copy_n(x, length_, x_.get());
          call_others(operation);
          multiply(operation);
          std::copy_n(y_.get(), length_, y);
        },
        [&](const T* r, T* d) {
          std::int64_t replaced;
          solve.b = r;
          solve.x = d;
          return factor_and_solve(solve, replaced);
        },
        outcome);
    corrections = outcome.corrections;
    return result;
  }

  // On all processes: process 0's y becomes op(A) x.
  void multiply(char operation) {
    all_.broadcast(x_.get(), length_);
    // Each process adds only what its own rows give, and sum_at adds up the whole length, so
    // places without a share must be zero.
    std::fill_n(y_.get(), length_, wide<T>(0));
    // The other way to multiply with a triangle's matrix has its conjugate.
    const bool conjugates = rows_.has_triangle && operation != 'N';
    // conj(A) x equals conj(A conj(x)), so x is conjugated before the product and y after it.
    if (conjugates) conjugate_all(x_.get(), length_);
    for (I v = 0; v < rows_.vectors && rows_.count > 0; ++v) {
      wide<T>*const x = x_.get() + v * std::int64_t{rows_.order}, *const y = y_.get() + v * std::int64_t{rows_.order};
      rows_.has_triangle ? multiply_triangle(x, y) : add_rows(operation, x, y);
    }
    if (conjugates) conjugate_all(y_.get(), length_);
    all_.sum_at(0, y_.get(), length_);
  }

  // The rows and the columns that they stand for. Both have the diagonal.
  void multiply_triangle(const wide<T>* x, wide<T>* y) const {
    // With the upper rows (2, 1) and (3), the first product gives 2x0 + x1 and 3x1, and the second
    // adds 2x0 and x0 + 3x1. Taking the diagonal off once leaves 2x0 + x1 and x0 + 3x1.
    add_rows('N', x, y);
    add_rows(conj_sign(rows_.kind) < 0 ? 'C' : 'T', x, y);
    for (I i = 0; i < rows_.count; ++i) {
      const I first = rows_.start[i] - rows_.start[0], row = rows_.first + i;
      // Starts and columns count from the same base: with base 1, column 7 is the diagonal of row
      // 6. A row may lack its diagonal, and then nothing was added twice.
      const bool has_diagonal = rows_.start[i] < rows_.start[i + 1] && rows_.columns[first] - rows_.start[0] == row;
      if (has_diagonal) y[row] -= values_[first] * x[row];
    }
  }

  void add_rows(char operation, const wide<T>* x, wide<T>* y) const {
    const wide<T> one(1);
    const bool is_plain = operation == 'N';
    // The block has `count` rows and `order` columns. Plain, it reads all of x and writes y from
    // `first` on; transposed, it reads x from `first` on and writes all of y. Both scalars are
    // one, so the product is added to what y has.
    csrmv<wide<T>, I>(&operation, &rows_.count, &rows_.order, &one, rows_.start[0] == 0 ? "GUNC" : "GUNF", values_,
                      rows_.columns, rows_.start, rows_.start + 1, is_plain ? x : x + rows_.first, &one,
                      is_plain ? y + rows_.first : y);
  }

  const held_rows<I>& rows_;
  distributed::group all_;
  std::int64_t length_;
  work_array<wide<T>> x_, y_, room_for_values_;
  const wide<T>* values_ = nullptr;
};

}  // namespace
}  // namespace nuq::solver

#define NUQ_DEFINE(name, T, I) \
  std::int32_t name(const nuq::solver::held_rows<I>* rows) { return nuq::solver::held_refinement<T, I>(*rows).run(); }
#define NUQ_BUILD(prefix, R, I)                 \
  NUQ_DEFINE(prefix##pds_refinement_real, R, I) \
  NUQ_DEFINE(prefix##pds_refinement_cmplx, std::complex<R>, I)
NUQ_FOR_EACH_REFINEMENT_BUILD(NUQ_BUILD)
