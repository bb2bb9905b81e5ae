#pragma once

#include "direct_solver/factor/schur.hpp"
#include "direct_solver/processes/record.hpp"
#include "direct_solver/solve/solve_part.hpp"

namespace nuq::solver {

// The Schur complement of the rows that come last, for the caller's x on process 0. Each process puts down what its own panels
// have of it; the sum is the whole.
template <class T, class I>
class spread_schur {
 public:
  explicit spread_schur(distributed_record<I>& record)
      : record_(record),
        mode_(schur_mode(record.whole, record.whole.parameters)),
        size_(mode_ > 0 ? record.whole.last_rows : 0) {}

  // A status for this process alone.
  int prepare() {
    const solver_record<I>& whole = record_.whole;
    if (mode_ == 0) return status::done;
    const I panel = whole.first_last_panel(), first = whole.first_column[panel - 1];
    if (whole.order - first + 1 != size_) return status::invalid;  // blocks would have to be taken apart
    T* values = static_cast<T*>(record_.vectors.x);
    if (record_.processes.rank() != 0) {
      if (!piece_.allocate(size_ * size_, record_.whole.memory)) return status::out_of_memory;
      values = piece_.data();
    }
    if (values != nullptr) std::fill_n(values, size_ * size_, T(0));
    part_ = {panel, first, static_cast<I>(size_), values, mode_ == 2, nullptr};
    return status::done;
  }
  const schur_part<T, I>& part() const { return part_; }

  // After the factorisation.
  void collect() {
    record_.lacks_last_rows = mode_ == 1;
    if (mode_ == 0) return;
    std::int64_t is_wanted = part_.values != nullptr;
    record_.processes.broadcast(&is_wanted, 1);
    if (is_wanted != 0) record_.processes.sum_at(0, part_.values, size_ * size_);
    if (record_.processes.rank() == 0) part_.unscale(record_.whole, record_.whole.factored);
  }

 private:
  distributed_record<I>& record_;
  int mode_;
  std::int64_t size_;
  array<T> piece_;
  schur_part<T, I> part_;
};

}  // namespace nuq::solver
