// Conjugate gradients squared, with the factor of an older matrix in place of the new one's.

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <limits>

#include "direct_solver/call/factor_and_solve.hpp"
#include "direct_solver/exports/behind_handle/system.hpp"
#include "direct_solver/exports/refinement/cgs_steps.hpp"
#include "direct_solver/exports/refinement/exports.hpp"
#include "direct_solver/refinement/residual.hpp"

namespace nuq::solver::cgs {
namespace {

// These go into the caller's status, where positive values are the breakdowns of the steps. A
// failed solve leaves 0 there too, so converged alone doesn't prove success: the record's `failed`
// and `error` tell.
enum outcome : int { converged = 0, diverges = -1, stagnates = -2, too_many = -3, wrong_length = -4 };
constexpr int solve_failed = -3;  // as the record's error

// Sizes have all their digits behind the point, as in 0.150E-03.
void print_progress(std::int64_t number, double size) {
  const auto iteration = static_cast<long long>(number);
  if (!std::isfinite(size)) {
    nuq_serv_printf_s(" cgs-iteration:%2lld.%12f\n", iteration, size);
    return;
  }
  // The C format puts one digit before the point, so the point moves: 1.50E-04 gives the
  // characters 1, 5 and 0, and its exponent, read from offset 5 on, goes up by one to -3. Zero
  // keeps exponent 0, or it would come out as E+01.
  char digits[16];  // 1.50E-04
  std::snprintf(digits, sizeof digits, "%.2E", size);
  const int exponent = size == 0 ? 0 : std::atoi(digits + 5) + 1;
  nuq_serv_printf_s(" cgs-iteration:%2lld.   0.%c%c%cE%+03d\n", iteration, digits[0], digits[2], digits[3], exponent);
}

template <class T, class I>
class whole_iteration {
  using real = real_of<T>;

 public:
  whole_iteration(I n, I vectors, const T* values, const I* start, const I* columns, T* x, const T* shadow,
                  refined::cgs_state& state, kept_system<I>* factored, I factor_number)
      : n_(n),
        vectors_(vectors),
        length_(std::int64_t{n} * vectors),
        values_(values),
        start_(start),
        columns_(columns),
        x_(x),
        shadow_(shadow),
        state_(state),
        letters_(static_cast<matrix_kind>(state.matrix_type), static_cast<transposition>(state.operation)),
        factored_(factored),
        factor_number_(factor_number) {}

  std::int64_t work_length() const {
    // Five vectors of complex numbers take 10 real ones for each element. Seven complex scalars
    // and one first size for each column fit in the 9 k. With n = 100, 2 vectors and 4 threads,
    // length_ is 200 and k is 4, which gives 2000 + 36 + 32 = 2068.
    const std::int64_t k = 2 * std::int64_t{vectors_};
    return 5 * 2 * length_ + 9 * k + 2 * k * state_.threads;
  }

  // What x holds on entry becomes the first residual r, and x then grows from 0 by the
  // corrections. `shadow` has to be another array than x, which is cleared here. `work` holds r,
  // image_, p, q and v in this order, each of length_ elements, then the scalars and the first
  // sizes. Returns an outcome or a breakdown; `number` keeps the iteration it ended in.
  int run(real* work, real tolerance, I& number) {
    std::fill_n(work, work_length(), real(0));
    T* const vector = reinterpret_cast<T*>(work);
    T *const r = vector, *const v = vector + 4 * length_;
    image_ = vector + length_;
    auto* const of_column = reinterpret_cast<scalars<T>*>(vector + 5 * length_);
    real* const first_size = reinterpret_cast<real*>(of_column + vectors_);
    const int threads = static_cast<int>(state_.threads);
    const iteration<T> step{n_, vectors_, r, x_, vector + 3 * length_, vector + 2 * length_, v, shadow_, of_column, threads};
    std::copy_n(x_, length_, r);
    for (I c = 0; c < vectors_; ++c) first_size[c] = static_cast<real>(norm(threads, n_, r + c * std::int64_t{n_}));
    std::fill_n(x_, length_, T(0));
    step.start();

    real smallest = std::numeric_limits<real>::max();
    for (number = 1;; ++number) {
      if (const int broken = step.next_direction(number); broken != none) return broken;
      // Here 0 only ends the loop: apply has left the reason in state_.error, which the caller has
      // to look at as well.
      if (!apply(step.p, v)) return converged;
      if (const int broken = step.correct(number); broken != none) return broken;
      // The step before has turned v into what x gained, so this measures the correction and not
      // the residual.
      const real progress = largest_ratio(v, first_size);
      if (state_.prints != 0) print_progress(number, static_cast<double>(progress));
      // Leaves r out of date, which x no longer needs. A progress that isn't a number fails this
      // comparison and goes on to the test for divergence.
      if (tolerance > progress) return converged;
      // The same array can be source and target, because the product is complete in image_ before
      // the solve writes v.
      if (!apply(v, v)) return converged;
      each_element(threads, length_, 3 * sizeof(T), [&](std::int64_t i) { r[i] -= v[i]; });
      if (!(progress <= static_cast<real>(state_.most_growth))) return diverges;  // also what isn't a number
      smallest = std::min(smallest, progress);
      // One small correction at any time so far is enough to pass: with a tolerance of 1e-6, one
      // of at most 1e-3. Where the limit of iterations is reached as well, stagnation is what gets
      // reported, as it is tested first.
      if (number >= state_.stagnates_from && smallest > std::sqrt(tolerance)) return stagnates;
      if (number >= state_.most_iterations) return too_many;
    }
  }

 private:
  // to = M^-1 A from. False: the solve failed.
  bool apply(const T* from, T* to) {
    multiply(letters_, n_, start_, columns_, values_, vectors_, from, T(0), image_);
    state_.error = factored_ == nullptr ? status::invalid : solve(image_, to);
    return state_.error == status::done;
  }
  int solve(const T* b, T* x) const {
    // Factors count from 1, and this has to come before the index below.
    if (!factored_->has_factor(factor_number_)) return status::invalid;
    solve_rules rules(factored_->record.kind, factored_->factors[factor_number_ - 1].pivoting);
    // The same operation as in letters_, so that product and solve together give op(M)^-1 op(A).
    rules.solve_with(state_.operation);
    std::int64_t replaced;
    return factor_and_solve<T, I>({.system = *factored_,
                                   .factor_number = factor_number_,
                                   .rules = rules,
                                   .threads = static_cast<int>(state_.threads),
                                   .solves = true,
                                   .columns = vectors_,
                                   .b = b,
                                   .x = x},
                                  replaced);
  }

  real largest_ratio(const T* v, const real* first_size) const {
    real largest = 0;
    for (I c = 0; c < vectors_; ++c) {
      if (first_size[c] == 0) continue;  // its solution is 0
      const real ratio =
          static_cast<real>(norm(static_cast<int>(state_.threads), n_, v + c * std::int64_t{n_})) / first_size[c];
      // Returned at once, because std::max would keep `largest` and so hide it.
      if (ratio != ratio) return ratio;
      largest = std::max(largest, ratio);
    }
    return largest;
  }

  I n_, vectors_;
  std::int64_t length_;
  const T* values_;
  const I *start_, *columns_;
  T* x_;
  const T* shadow_;
  refined::cgs_state& state_;
  product_letters letters_;
  kept_system<I>* factored_;
  I factor_number_;
  // Part of `work`, set by run; apply needs it.
  T* image_ = nullptr;
};

template <class T, class I>
void solve(I n, I vectors, const T* values, const I* start, const I* columns, T* shadow, T* x, void* const* handle,
           I factor_number, I* status, refined::cgs_state* state, const double* tolerances, real_of<T>* work, I length,
           I* iterations, I copies) {
  kept_system<I>* const factored = system_behind<T, I>(handle);
  // A system of another order counts as none: the first apply then ends the run with an error
  // before it solves anything.
  whole_iteration<T, I> run(n, vectors, values, start, columns, x, shadow, *state,
                            factored != nullptr && factored->record.order == n ? factored : nullptr, factor_number);
  // Has to come before run, which clears `work` and splits it up by these sizes.
  if (length != run.work_length()) {
    *status = wrong_length;
    state->error = solver::status::out_of_memory;
    state->failed = 1;
    return;
  }
  *status = static_cast<I>(run.run(work, static_cast<real_of<T>>(tolerances[12]), *iterations));
  // The first next_direction can't break down, so run has been through apply at least once and has
  // overwritten any error from an earlier call.
  const bool broke_off = state->error != solver::status::done;
  state->error = broke_off ? solve_failed : 0;
  if (broke_off || *status != converged) {
    state->failed = 1;
  } else if (copies != 0) {
    // Only after convergence; otherwise `shadow` stays as it was.
    std::copy_n(x, std::int64_t{n} * vectors, shadow);
  }
}

}  // namespace
}  // namespace nuq::solver::cgs

#define NUQ_CGS(prefix, R, I)                                                                                                 \
  void prefix##c_pre_cgs_zarelo(                                                                                              \
      const I* n, const I* vectors, const std::complex<R>* values, const I* start, const I* columns, std::complex<R>* shadow, \
      std::complex<R>* x, void* const* handle, const I* factor_number, const void*, const void*, const void*, const void*,    \
      const void*, const void*, const void*, const void*, const void*, const void*, I* status,                                \
      nuq::solver::refined::cgs_state* state, const double* tolerances, const void*, R* work, const I* length, I* iterations, \
      const I* copies, const void*, const void*, const void*, const void*, const void*, const void*, const void*) {           \
    nuq::solver::cgs::solve(*n, *vectors, values, start, columns, shadow, x, handle, *factor_number, status, state,           \
                            tolerances, work, *length, iterations, *copies);                                                  \
  }
NUQ_FOR_EACH_REFINEMENT_BUILD(NUQ_CGS)
