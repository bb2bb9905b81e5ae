/*
 * Tests a finished spread factor in two ways. One gathers from all processes what matrix entries
 * and kept panels add to the terms of a Schur complement, and process 0 compares the sums with the
 * complement. The other multiplies the matrix by known numbers, solves for them again with
 * temporary parameters and compares. Both are collective: every process must make the same calls
 * in the same order.
 */
#pragma once

#include "direct_solver/chosen_rows/terms_taken.hpp"
#include "direct_solver/processes/spread/solutions.hpp"
#include "direct_solver/refinement/known_solution.hpp"

namespace nuq::solver {

// Whether the last factor has lost digits that Schur complements or parts of solutions would need: see
// chosen_rows/lost_digits.hpp. All processes together; the answers are statuses.
template <class T, class I>
class spread_lost_digits {
 public:
  spread_lost_digits(distributed_record<I>& record, row_ways<I>& ways, const T* values)
      : record_(record), whole_(record.whole), all_(record.processes), ways_(ways), values_(values) {}

  // Process 0 has the complement, if anyone wants it.
  int find_in_complement(const T* complement, bool& has_lost_some) const {
    terms_taken<T, I> terms(whole_, whole_.factored);
    if (const int error = agree_on_memory(record_, terms.has_memory()); error != status::done) return error;
    ways_.matrix.each([&](std::int64_t row, std::int64_t first, std::int64_t end) {
      for (std::int64_t e = first; e < end; ++e) terms.add_entry(row, ways_.matrix.column(e), values_[e]);
    });
    // Stops before the panels of the last rows; a negative level skips a panel that isn't kept
    // here.
    const kept_panels<T, I> kept = record_.template kept<T>();
    for (I s = 1; s < whole_.first_last_panel(); ++s)
      if (const I level = kept.level_of(s); level >= 0) terms.add_panel(held_panel<T, I>(kept.at_level(level), s, false));
    // Until now each process has counted only its own rows and panels. Below, the other processes
    // and a null complement answer yes, so process 0's comparison alone decides.
    all_.sum_at(0, terms.sums(), terms.count());
    has_lost_some = !all_have(all_, all_.rank() != 0 || complement == nullptr || !terms.cost_digits_of(complement));
    // Errors of reading panels show only now, so has_lost_some counts only if this status is done.
    return agree_on(record_,
                    !record_.on_disk || record_.on_disk->error() == transfer::done ? status::done : status::disk_failed);
  }

  // After a failed solve has_lost_some is false; after a lack of memory it stays untouched.
  int find_in_solution(bool& has_lost_some) const {
    const range own = ways_.rows_of(all_.rank());
    const std::int64_t room_length = ways_.matrix.room();
    const known_solution<T> known(units_of_factor<real_of<T>>(whole_, whole_.factored, false, own.start), own.start,
                                  own.length);
    const work_array<T> b = make_work<T>(own.length), x = make_work<T>(own.length), room = make_work<T>(room_length);
    const bool has_memory = known.has_memory() && ((b && x) || own.length == 0) && (room || room_length == 0);
    if (const int error = agree_on_memory(record_, has_memory); error != status::done) return error;
    ways_.matrix.multiply(all_, product_letters(whole_.kind, transposition::none), values_, 1, known.numbers(), b.get(),
                          room.get(), static_cast<int>(record_.threads));

    // A plain solve for one column.
    I parameters[parameter::count] = {};
    // The local array keeps the caller's parameters while the record has zeros. A return before
    // they are copied back would leave the record with zeros and one column.
    std::swap_ranges(parameters, parameters + parameter::count, whole_.parameters);
    const std::int64_t columns = whole_.rhs_count.exchange(1);
    record_.vectors = {};
    typename refinement<T>::outcome end;
    const int error = spread_solutions<T, I>(record_, ways_, {own, own, b.get(), x.get()}).run({}, false, end);
    std::copy_n(parameters, parameter::count, whole_.parameters);
    whole_.rhs_count = columns;
    has_lost_some = error == status::done && !all_have(all_, known.is_near(x.get()));
    return error;
  }

 private:
  distributed_record<I>& record_;
  solver_record<I>& whole_;
  const distributed::group& all_;
  row_ways<I>& ways_;
  const T* values_;  // of the process's rows
};

}  // namespace nuq::solver
