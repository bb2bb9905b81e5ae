#pragma once

#include <nuq/direct_solver.h>

#include "direct_solver/call/crew.hpp"
#include "direct_solver/call/parameters.hpp"
#include "direct_solver/call/spread_system.hpp"
#include "direct_solver/call/wanted_phases.hpp"
#include "direct_solver/factor/changed_rows.hpp"

// One process's part in a call that several make together, and what process 0 asks all of them for.
namespace nuq::solver {

template <class I>
inline constexpr auto solve_alone = nuq_pds_zarelo;
template <>
inline constexpr auto solve_alone<std::int32_t> = nuq_pds_lp64_zarelo;

// What process 0 asks for holds for all.
struct request {
  std::int64_t is_valid = 0, phase = 0, kind = 0, n = 0, nrhs = 0, spread = 0, zero_based = 0, is_single = 0, replaces_b = 0;
  std::int64_t factors = 1, factor = 1, message_level = 0;
  std::int64_t may_stay_spread = 0;  // nothing is wanted that takes the whole matrix
  std::int64_t marks_rows = 0;
  std::int64_t came_in_pieces = 0;  // the matrix that the factor was made of
  std::int64_t factor_stays = 0;    // since no row has changed: values aren't read, and may be null or others
  std::int64_t parameters[parameter::count] = {};

  std::int64_t parts_of_number() const { return is_complex_kind(static_cast<matrix_kind>(kind)) ? 2 : 1; }
  wanted_phases to_do() const {
    wanted_phases phases(phase);
    phases.factorisation = phases.factorisation && factor_stays == 0;
    return phases;
  }
};

// The system as process 0 hands it to the solver.
template <class I>
struct whole_system {
  const void* values = nullptr;
  const I *rows = nullptr, *columns = nullptr;
  I* parameters = nullptr;
  void *b = nullptr, *x = nullptr;
};

// What a process's caller has given, and what the handle leads to.
template <class I>
struct spread_call {
  void** handle;
  const I *factors, *factor, *kind, *phase, *n;
  const void* values;
  const I *rows, *columns;
  I* permutation;
  const I* nrhs;
  I* parameters;
  const I* message_level;
  void *b, *x;
  const std::int32_t* communicator;

  crew<I>*& helpers() const { return reinterpret_cast<crew<I>*&>(handle[processes_word]); }
  spread_system<I>*& spread() const { return reinterpret_cast<spread_system<I>*&>(handle[spread_word]); }
  // Null: process 0 has this factor.
  spread_system<I>* spread_with(std::int64_t number) const {
    return spread() != nullptr && !spread()->gave_up(number) ? spread() : nullptr;
  }

  // Process 0 runs the phases and calls the others when it needs them.
  int solve(const distributed::group& all, I wanted, const whole_system<I>& system) const {
    std::int64_t result = status::done;
    if (all.rank() == 0) {
      result = solve_on_first(wanted, system);
      helpers()->go_home();
    } else {
      helpers()->help();
    }
    all.broadcast(&result, 1);
    return static_cast<int>(result);
  }
  int solve_on_first(I wanted, const whole_system<I>& system) const {
    I error;
    return static_cast<int>(solve_alone<I>(handle, factors, factor, kind, &wanted, n, system.values, system.rows,
                                           system.columns, permutation, nrhs, system.parameters, message_level, system.b,
                                           system.x, &error));
  }

  // Everything that the handle leads to, but the crew. All processes do it together, since groups of them end with it.
  void forget(const distributed::group& all) const {
    if (all.rank() == 0) solve_on_first(solver::phase::release, {});
    delete std::exchange(spread(), nullptr);
  }

  // On process 0, where it has put a matrix together or got it whole. Null: there is none.
  kept_system<I>* kept() const { return static_cast<kept_system<I>*>(handle[system_word]); }
  kept_factor<I>* kept_factor_of(std::int64_t number) const {
    const bool exists = kept() != nullptr && number > 0 && number <= kept()->factor_count;
    return exists ? &kept()->factors[number - 1] : nullptr;
  }

  // On process 0, where the caller names the rows that have changed.
  bool factor_stays(const call_parameters<I>& given, std::int64_t number) const {
    if (given[parameter::changed_rows] != 1 || permutation == nullptr || given.want_more_than_a_factor()) return false;
    if (const spread_system<I>* const system = spread_with(number))
      return row_list<I>(permutation).count() == 0 && system->is_factored(static_cast<I>(number));
    const kept_factor<I>* const factor = kept_factor_of(number);
    return factor != nullptr && stays(*factor, permutation);
  }
};

// On process 0.
template <class I>
request request_of(const spread_call<I>& call) {
  if (call.handle == nullptr || call.phase == nullptr) return {};
  if (*call.phase == phase::release) return {.is_valid = 1, .phase = phase::release};
  if (call.kind == nullptr || call.n == nullptr || *call.n < 1) return {};
  const call_parameters<I> given(call.parameters);
  const wanted_phases phases(*call.phase);
  request r{.phase = *call.phase,
            .kind = *call.kind,
            .n = *call.n,
            .nrhs = call.nrhs != nullptr ? *call.nrhs : 0,
            .spread = given[NUQ_PDS_SPREAD],
            .zero_based = given[parameter::zero_based],
            .is_single = given[parameter::single_precision] == 1,
            .replaces_b = given[parameter::solution_replaces_rhs] != 0};
  r.is_valid = !phases.none() && is_known(static_cast<matrix_kind>(r.kind)) && given.are_supported() &&
               r.spread >= NUQ_PDS_ON_FIRST && r.spread <= NUQ_PDS_ROWS_TO_ALL && (!phases.solution || r.nrhs > 0);
  if (call.factors != nullptr) r.factors = *call.factors;
  if (call.factor != nullptr) r.factor = *call.factor;
  const kept_factor<I>* const factor = call.kept_factor_of(r.factor);
  r.came_in_pieces = factor != nullptr && factor->came_in_pieces;
  r.factor_stays = !phases.analysis && call.factor_stays(given, r.factor);
  if (call.message_level != nullptr) r.message_level = *call.message_level;
  r.marks_rows =
      call.permutation != nullptr && (given[parameter::partial_solve] != 0 || given[parameter::schur_complement] != 0);
  r.may_stay_spread = r.factors > 0 && given[parameter::inverted_blocks] == 0;
  for (int place = 0; place < parameter::count; ++place) r.parameters[place] = given[place];
  return r;
}

}  // namespace nuq::solver
