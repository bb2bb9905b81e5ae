/*
 * Decodes a phase code into stages and a solve step; a code that fits no pattern leaves all stages
 * off, which none() reports.
 */
#pragma once

#include "platform/core/solver/records.hpp"

namespace nuq::solver {

// What one phase code asks for.
struct wanted_phases {
  bool analysis = false, factorisation = false, solution = false;
  std::int64_t step = step::all;

  explicit wanted_phases(std::int64_t code) {
    if (code >= phase::forward && code <= phase::backward) {
      solution = true;
      step = code - phase::forward + step::forward;
      return;
    }
    // The digits bound a range of stages: 23 gives factorisation and solution, while 32 runs
    // backwards and selects nothing.
    const std::int64_t first = code / 10, last = code % 10;
    if (first < 1 || last > 3 || first > last) return;
    analysis = first == 1;
    factorisation = first <= 2 && last >= 2;
    solution = last == 3;
  }
  bool none() const { return !analysis && !factorisation && !solution; }
};

}  // namespace nuq::solver
