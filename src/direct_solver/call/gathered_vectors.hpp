/*
 * Brings right-hand sides that are spread over the processes to process 0 and takes the solution
 * back to where the caller wants it. gather has to run before the solve, which then works on b()
 * and x(), and hand_out comes after it. All processes make both calls, since broadcasts and shared
 * checks inside them need everyone. Buffers made on the way belong to the object and go with it.
 */
#pragma once

#include <memory>

#include "direct_solver/call/spread_call.hpp"
#include "direct_solver/processes/input_output/routines.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {

// How pieces of a system come and go.
template <class R, class I>
struct transfers;
// Ties a number type and an index type to the three routines with the matching prefix, so that the
// class below can choose them at compile time.
#define NUQ_TRANSFERS(prefix, R, I)                                 \
  template <>                                                       \
  struct transfers<R, I> {                                          \
    static constexpr auto assemble = prefix##assemble_csr_full;     \
    static constexpr auto assemble_rhs = prefix##assemble_rhs_full; \
    static constexpr auto hand_out = prefix##distr_sol;             \
  };
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_TRANSFERS)
#undef NUQ_TRANSFERS

// The vectors of a call that process 0 solves with all processes: right-hand sides come there, and solutions go where the
// caller wants them. `own_parameters` are this process's.
template <class R, class I>
class gathered_vectors {
 public:
  // Call, group, request and parameters are kept by reference or pointer and must outlive this
  // object.
  gathered_vectors(const spread_call<I>& call, const distributed::group& all, const request& wanted, const I* own_parameters)
      : call_(call), all_(all), wanted_(wanted), own_(own_parameters), is_root_(all.rank() == 0) {}

  // Gathered right-hand sides go first, then the copy that keep_b saved, and the caller's own only
  // if neither exists.
  void* b() const { return b_ ? b_.get() : copy_of_b_ ? copy_of_b_.get() : call_.b; }
  void* x() const { return x_ ? x_.get() : call_.x; }

  // Also makes room for a solution that is handed out by rows.
  int gather() {
    if (wanted_.spread == NUQ_PDS_ON_FIRST) return keep_b();
    const I n = static_cast<I>(wanted_.n), kind = static_cast<I>(wanted_.kind), nrhs = static_cast<I>(wanted_.nrhs);
    I error = status::done;
    void* b = nullptr;
    transfers<R, I>::assemble_rhs(nullptr, &n, &nrhs, &kind, own_, nullptr, call_.b, &b, call_.communicator, &error);
    // Owned at once, before the error is looked at, so that it is freed on each way out.
    b_.reset(b);
    if (error != status::done || wanted_.spread != NUQ_PDS_ROWS_TO_ROWS) return static_cast<int>(error);
    if (is_root_) x_ = make_work<R>(numbers_in_x());
    // Only process 0 needs the room, so the others always report success. All get the same answer
    // and leave together.
    return all_have(all_, !is_root_ || x_) ? status::done : status::out_of_memory;
  }
  int hand_out() const {
    // Chosen rows need a way of their own, because the plain copies below would overwrite the
    // other rows as well.
    if (solves_for_chosen_rows() && (wanted_.spread >= NUQ_PDS_ROWS_TO_ROWS || wanted_.replaces_b != 0))
      return hand_out_chosen_rows();
    if (wanted_.spread == NUQ_PDS_ON_FIRST && is_root_ && wanted_.replaces_b != 0)
      std::copy_n(static_cast<const R*>(call_.x), numbers_in_x(), static_cast<R*>(call_.b));
    if (wanted_.spread == NUQ_PDS_ROWS_TO_ALL) all_.broadcast(static_cast<R*>(call_.x), numbers_in_x());
    if (wanted_.spread != NUQ_PDS_ROWS_TO_ROWS) return status::done;
    const I n = static_cast<I>(wanted_.n), kind = static_cast<I>(wanted_.kind), nrhs = static_cast<I>(wanted_.nrhs);
    I error = status::done;
    transfers<R, I>::hand_out(nullptr, &n, &nrhs, &kind, own_, x_.get(), call_.x, call_.communicator, &error);
    if (error == status::done && wanted_.replaces_b != 0) {
      // A process without rows may have a last row before its first: 5 and 4 give 0 rows, and the
      // maximum keeps the count from going negative.
      const std::int64_t rows = std::max<std::int64_t>(own_[NUQ_PDS_LAST_ROW] - own_[NUQ_PDS_FIRST_ROW] + 1, 0);
      // Dividing by n leaves the numbers for each row over all columns. With n = 10, two columns
      // and two parts there are 40 / 10 = 4 for each row, so a process with 3 rows copies 12.
      std::copy_n(static_cast<const R*>(call_.x), numbers_in_x() / wanted_.n * rows, static_cast<R*>(call_.b));
    }
    return static_cast<int>(error);
  }

 private:
  // Corrections need it after the solution has taken its place.
  int keep_b() {
    // A copy is needed only where b and x share memory, since solving would then overwrite the
    // right-hand sides.
    const bool is_replaced = is_root_ && call_.b == call_.x;
    if (is_replaced) copy_of_b_ = make_work<R>(numbers_in_x());
    if (copy_of_b_) std::copy_n(static_cast<const R*>(call_.b), numbers_in_x(), copy_of_b_.get());
    return all_have(all_, !is_replaced || copy_of_b_) ? status::done : status::out_of_memory;
  }
  std::int64_t numbers_in_x() const { return wanted_.n * wanted_.nrhs * wanted_.parts_of_number(); }

  bool solves_for_chosen_rows() const {
    const std::int64_t partial = wanted_.parameters[parameter::partial_solve];
    return partial == 1 || partial == 3;
  }

  // The other rows keep what each process has there.
  int hand_out_chosen_rows() const {
    const solver_record<I>* const record = is_root_ ? &call_.kept()->record : nullptr;
    std::int64_t count = is_root_ ? record->last_rows : 0;
    // The count must reach all before the arrays are made, so that each process has room for the
    // broadcasts that follow.
    all_.broadcast(&count, 1);
    const std::int64_t parts = wanted_.parts_of_number(), n = wanted_.n, columns = wanted_.nrhs;
    const work_array<std::int64_t> rows = make_work<std::int64_t>(count);
    const work_array<R> values = make_work<R>(count * columns * parts);
    if (!all_have(all_, count == 0 || (rows && values))) return status::out_of_memory;
    // visit(number in `values`, column, chosen row) for each number.
    const auto each = [&](const auto& visit) {
      // The values lie column by column, with the parts of a number side by side. With 3 rows and
      // 2 parts, e = 7 is part 1 of number 3, which is the first chosen row in column 1.
      for (std::int64_t e = 0; e < count * columns * parts; ++e)
        visit(values[e], e / parts / count, rows[e / parts % count], e % parts);
    };
    if (is_root_) {
      // The chosen rows stand at the end of the permutation, which counts from 1. With order 10
      // and 3 rows, entries 7 to 9 are read and each is lowered by 1.
      for (std::int64_t i = 0; i < count; ++i) rows[i] = record->permutation[record->order - count + i] - 1;
      const R* const whole = static_cast<const R*>(x());
      each([&](R& value, std::int64_t column, std::int64_t row, std::int64_t part) {
        value = whole[(column * n + row) * parts + part];
      });
    }
    all_.broadcast(rows.get(), count);
    all_.broadcast(values.get(), count * columns * parts);
    const bool by_rows = wanted_.spread == NUQ_PDS_ROWS_TO_ROWS, is_handed_out = wanted_.spread >= NUQ_PDS_ROWS_TO_ROWS;
    // A half-open range that counts from 0. Own rows 4 to 6 become 3 to 6, so row 5 in column 1
    // goes to number 1 * 3 + 5 - 3 = 5 of the local vector. Without a split by rows the vector is
    // whole.
    const std::int64_t first = by_rows ? own_[NUQ_PDS_FIRST_ROW] - 1 : 0, end = by_rows ? own_[NUQ_PDS_LAST_ROW] : n;
    const auto copy_to = [&](void* vector) {
      each([&](R value, std::int64_t column, std::int64_t row, std::int64_t part) {
        if (row < first || row >= end) return;
        static_cast<R*>(vector)[(column * (end - first) + row - first) * parts + part] = value;
      });
    };
    if (is_handed_out) copy_to(call_.x);
    // A solution that is not handed out replaces b on process 0 alone.
    if (wanted_.replaces_b != 0 && (is_handed_out || is_root_)) copy_to(call_.b);
    return status::done;
  }

  const spread_call<I>& call_;
  const distributed::group& all_;
  const request& wanted_;
  const I* own_;  // parameters
  bool is_root_;
  std::unique_ptr<void, core_free> b_;
  work_array<R> copy_of_b_, x_;
};

}  // namespace nuq::solver
