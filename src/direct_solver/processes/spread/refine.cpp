// Better solutions from the factor of a spread matrix: it solves for what its solutions leave of the right-hand sides. Each
// process multiplies with its own rows; process 0 adds up and corrects.

#include <nuq/direct_solver.h>

#include "direct_solver/processes/analysis/together.hpp"
#include "direct_solver/processes/spread/solve_once.hpp"
#include "direct_solver/refinement/residual.hpp"
#include "direct_solver/refinement/sums.hpp"

namespace nuq::solver {
namespace {

template <class T, class I>
class spread_refinement {
 public:
  explicit spread_refinement(distributed_record<I>& record)
      : record_(record),
        whole_(record.whole),
        all_(record.processes),
        is_root_(all_.rank() == 0),
        threads_(static_cast<int>(record.threads)),
        n_(whole_.scalar_order),
        columns_(whole_.rhs_count),
        placement_(whole_.parameters[parameter::spread]),
        given_(record.vectors) {}

  // As many corrections as the caller's parameters say.
  int run() {
    const I wanted = whole_.parameters[parameter::refinement_allowed];
    whole_.parameters[parameter::refinement_done] = 0;
    if (wanted <= 0) return status::done;
    if (const int error = agree_on_memory(record_, allocate()); error != status::done) return error;
    collect_x();
    measure_b();
    place_own_rows();
    for (I done = 1; done <= wanted; ++done) {
      all_.broadcast(x_.data(), n_ * columns_);
      find_residual();
      if (const int error = solve_for_residual(); error != status::done) return error;
      if (is_root_) each_element(threads_, n_ * columns_, 3 * sizeof(T), [&](std::int64_t i) { x_[i] -= correction_[i]; });
      whole_.parameters[parameter::refinement_done] = done;
    }
    return_x();
    return status::done;
  }

 private:
  bool allocate() {
    memory_use& memory = whole_.memory;
    return start_.allocate(n_ + 1, memory) && x_.allocate(n_ * columns_, memory) && residual_.allocate(n_ * columns_, memory) &&
           correction_.allocate(is_root_ ? n_ * columns_ : 0, memory) && sizes_of_b_.allocate(columns_, memory, 0);
  }

  // visit(own numbers in the caller's vector, the same rows in a whole one, their count), column by column.
  template <class Visit>
  void each_own_part(T* pieces, T* whole, const Visit& visit) const {
    const own_rows<I>& own = record_.own;
    for (std::int64_t j = 0; j < columns_; ++j) visit(pieces + j * own.count, whole + j * n_ + own.first - 1, own.count);
  }
  bool has_pieces_of_b() const { return placement_ != NUQ_PDS_ON_FIRST; }

  void collect_x() {
    T* const x = static_cast<T*>(given_.x);
    if (placement_ == NUQ_PDS_ROWS_TO_ROWS) {
      std::fill(x_.begin(), x_.end(), T(0));
      each_own_part(x, x_.data(), [](const T* own, T* whole, I count) { std::copy_n(own, count, whole); });
      all_.sum_at(0, x_.data(), n_ * columns_);
    } else if (is_root_) {
      std::copy_n(x, n_ * columns_, x_.data());
    }
  }
  void return_x() {
    T* const x = static_cast<T*>(given_.x);
    if (placement_ >= NUQ_PDS_ROWS_TO_ROWS) all_.broadcast(x_.data(), n_ * columns_);
    if (placement_ == NUQ_PDS_ROWS_TO_ROWS) {
      each_own_part(x, x_.data(), [](T* own, const T* whole, I count) { std::copy_n(whole, count, own); });
    } else if (is_root_ || placement_ == NUQ_PDS_ROWS_TO_ALL) {
      std::copy_n(x_.data(), n_ * columns_, x);
    }
  }

  void measure_b() {
    T* const b = static_cast<T*>(given_.b);
    const std::int64_t rows = has_pieces_of_b() ? record_.own.count : is_root_ ? n_ : 0;
    for (std::int64_t j = 0; j < columns_; ++j) {
      // Against all sizes together, since their squares may leave the range of numbers.
      const double own = norm(threads_, rows, b + j * rows);
      double all = own;
      all_.sum(&all, 1);
      double squares = all > 0 ? own / all * (own / all) : 0;
      all_.sum(&squares, 1);
      sizes_of_b_[j] = all * std::sqrt(squares);
    }
  }

  // The other rows are empty: the products of all processes add up to the whole one.
  void place_own_rows() {
    const own_rows<I>& own = record_.own;
    for (I row = 0; row <= n_; ++row) {
      const I place = std::clamp<I>(row - (own.first - 1), 0, own.count);
      start_[row] = own.count > 0 ? own.start[place] : own.base;
    }
  }

  // op(A) x - b, on process 0.
  void find_residual() {
    const own_rows<I>& own = record_.own;
    const I trans = whole_.parameters[parameter::transposed];
    const transposition op = trans == 0   ? transposition::none
                             : trans == 1 ? transposition::conjugate_transposed
                                          : transposition::transposed;
    const product_letters letters(whole_.kind, op, own.base == 0);
    const std::int64_t at_once = own.base == 0 ? 1 : columns_;  // from 0, the products take several vectors by rows
    for (std::int64_t j = 0; j < columns_; j += at_once) {
      multiply(letters, n_, start_.data(), own.columns, static_cast<const T*>(own.values), at_once, x_.data() + j * n_, T(0),
               residual_.data() + j * n_);
    }
    T* const b = static_cast<T*>(given_.b);
    const auto take = [&](const T* from, T* to, std::int64_t count) {
      each_element(threads_, count, 3 * sizeof(T), [&](std::int64_t i) { to[i] -= from[i]; });
    };
    if (has_pieces_of_b()) {
      each_own_part(b, residual_.data(), take);
    } else if (is_root_) {
      take(b, residual_.data(), n_ * columns_);
    }
    all_.sum_at(0, residual_.data(), n_ * columns_);

    double largest = 0;
    for (std::int64_t j = 0; j < columns_ && is_root_; ++j) {
      if (sizes_of_b_[j] > 0) largest = std::max(largest, norm(threads_, n_, residual_.data() + j * n_) / sizes_of_b_[j]);
    }
    all_.broadcast(&largest, 1);
    record_.residual = largest;
  }

  int solve_for_residual() {
    I* const parameters = whole_.parameters;
    const I replaces = std::exchange(parameters[parameter::solution_replaces_rhs], 0);
    parameters[parameter::spread] = NUQ_PDS_ON_FIRST;
    record_.vectors = {.b = residual_.data(), .x = correction_.data(), .inner = given_.inner};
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
  int threads_;
  std::int64_t n_, columns_;
  I placement_;
  solve_vectors given_;

  array<I> start_;  // of the process's own rows among all
  array<T> x_, residual_, correction_;
  array<double> sizes_of_b_;
};

}  // namespace
}  // namespace nuq::solver

#define NUQ_SPREAD_REFINEMENT(name, step, T, I) \
  extern "C" I name(nuq::solver::distributed_record<I>* record) { return nuq::solver::spread_refinement<T, I>(*record).run(); }
NUQ_SPREAD_BUILDS(NUQ_SPREAD_REFINEMENT, refinement, refine)
