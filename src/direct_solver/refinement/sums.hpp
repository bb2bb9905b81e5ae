#pragma once

#include <array>

#include "blas/times.hpp"
#include "platform/core/processes/agreement.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq::solver {

// Who adds up vectors: threads, and maybe several processes that have some rows each. These call everything alike and find the
// same.
struct summing_team {
  int threads = 1;
  const distributed::group* processes = nullptr;

  summing_team(int threads = 1, const distributed::group* processes = nullptr) : threads(threads), processes(processes) {}
  bool all_have(bool mine) const { return processes == nullptr ? mine : distributed::all_have(*processes, mine); }
  template <class Sum>
  Sum add(Sum own) const {
    if (processes == nullptr) return own;
    processes->sum_at(0, &own, 1);
    processes->broadcast(&own, 1);
    return own;
  }
};

// The sum of term(i) for i from 0 to n - 1. It is cut into the same blocks for every number of threads, and these are added in
// their order: so is the result.
template <class Sum, class Term>
Sum ordered_sum(int threads, std::int64_t n, const Term& term) {
  constexpr std::int64_t most_blocks = 64, least_length = 2048;
  const std::int64_t blocks = std::clamp<std::int64_t>(n / least_length, 1, most_blocks);
  const auto sum_of = [&](std::int64_t i, std::int64_t end) {
    Sum sums[4] = {};  // a single one would wait for itself
    for (; i + 4 <= end; i += 4)
      for (int k = 0; k < 4; ++k) sums[k] += term(i + k);
    for (; i < end; ++i) sums[0] += term(i);
    return (sums[0] + sums[1]) + (sums[2] + sums[3]);
  };
  if (blocks == 1) return sum_of(0, n);
  std::array<Sum, most_blocks> partial;
  run_parts(paying_threads(threads, 0, static_cast<double>(n) * 2 * sizeof(Sum)), blocks,
            [&](long block) { partial[block] = sum_of(n * block / blocks, n * (block + 1) / blocks); });
  Sum sum{};
  for (std::int64_t block = 0; block < blocks; ++block) sum += partial[block];
  return sum;
}

// A vector whose elements are found where they are read.
template <class Element>
struct found_vector {
  Element element;
  auto operator[](std::int64_t i) const { return element(i); }
};

// In double precision, whatever the vector is.
template <class Vector>
double norm(const summing_team& team, std::int64_t n, const Vector& x) {
  const auto sum_of_squares = [&](double scale) {
    return team.add(ordered_sum<double>(team.threads, n, [&](std::int64_t i) {
      const auto value = x[i];
      const double re = scale * std::real(value), im = scale * std::imag(value);
      return re * re + im * im;
    }));
  };
  const double sum = sum_of_squares(1);
  if (sum >= 1e-200 && !std::isinf(sum)) return std::sqrt(sum);
  // Squares may have left the range of numbers.
  const double scale = sum < 1 ? 0x1p600 : 0x1p-600;
  return std::sqrt(sum_of_squares(scale)) / scale;
}

// With the second vector conjugated: so a vector's product with itself is only 0 when the vector is.
template <class T>
T scalar_product(const summing_team& team, std::int64_t n, const T* a, const T* b) {
  using sum = std::conditional_t<is_complex<T>, cdouble, double>;
  return static_cast<T>(
      team.add(ordered_sum<sum>(team.threads, n, [&](std::int64_t i) { return times(sum(a[i]), conjugate(sum(b[i]))); })));
}

// visit(i) for i from 0 to n - 1; `bytes` are what each one reads and writes.
template <class Visit>
void each_element(int threads, std::int64_t n, std::int64_t bytes, const Visit& visit) {
  const auto visit_part = [&](int rank, int size) {
    for (std::int64_t i = n * rank / size; i < n * (rank + 1) / size; ++i) visit(i);
  };
  const int paying = paying_threads(threads, 0, static_cast<double>(n) * static_cast<double>(bytes));
  paying == 1 ? visit_part(0, 1) : run_team(paying, visit_part);
}

}  // namespace nuq::solver
