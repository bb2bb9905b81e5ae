#pragma once

#include "direct_solver/refinement/least_residual.hpp"
#include "direct_solver/refinement/row_rests.hpp"

namespace nuq::solver {

// Searches for solutions where the factor's matrix isn't near enough for corrections: see least_residual.hpp. Each row weighs
// by what it adds up. That changes with x: a search that has helped begins again from there, until it leaves rounding errors or
// helps no more. Where unknowns should be 0, terms shrink as fast as what is left, and such rows never look right: so it begins
// only twice.
template <class T>
struct solution_search {
  using number = wide<T>;

  std::int64_t n, columns, most_directions;
  const summing_team& team;
  row_rests<T>& rests;    // which know the terms of x
  number *x, *r;          // r = op(A) x - b
  number *before, *room;  // as long as x

  // For the columns that are open. `all_steps` grows by what the search took.
  template <class Multiply, class Solve, class IsOpen>
  int run(const Multiply& multiply, const Solve& solve, const IsOpen& is_open, std::int64_t& all_steps) {
    const least_residual<number> by_directions(n, columns, team);
    const double rounding = usual_rounding();
    // What x is rounded to in the end is enough for rows. Single precision has double precision to reach it: little of b has to
    // be left then as well, however large x is.
    const auto is_enough = [&](double of_rows, const auto& of_b) {
      return of_rows <= rounding || (!is_wide<T> && of_rows <= std::numeric_limits<real_of<T>>::epsilon() && of_b() <= 6e-7);
    };
    constexpr int most_rounds = 2;
    bool helps = true;
    for (int round = 0; round < most_rounds && helps; ++round) {
      for (std::int64_t c = 0; c < columns; ++c)
        if (!is_open(c)) std::fill_n(r + c * n, n, number(0));
      std::copy_n(r, n * columns, before);
      rests.weigh(r);
      std::int64_t steps;
      const int error = by_directions.run(
          x, r, most_directions,
          [&](const number* from, number* to) {
            multiply(from, to);
            rests.weigh(to);
          },
          [&](const number* from, number* to) {
            rests.unweigh(from, room);
            return solve(room, to);
          },
          [&](std::int64_t c, double size) { return is_enough(size, [&] { return rests.part_of_b_from_weighed(c, r); }); },
          steps);
      if (error != status::done) return error;
      all_steps += steps;
      if (!rests.find_with_terms(multiply, x, r, room)) return status::out_of_memory;
      helps = false;
      for (std::int64_t c = 0; c < columns; ++c) {
        const double now = is_open(c) ? rests.of_all_rows(c, r) : 0;
        helps =
            helps || (!is_enough(now / 2, [&] { return rests.part_of_b(c, r) / 2; }) && now < rests.of_all_rows(c, before) / 3);
      }
    }
    return status::done;
  }

 private:
  // Of all rows together: no further direction makes that less.
  double usual_rounding() const {
    return std::max(std::numeric_limits<double>::epsilon() * std::sqrt(team.add(static_cast<double>(n))),
                    rounding_limits::of_own / 4);
  }
};

}  // namespace nuq::solver
