#include "platform/kernels/fft/plans.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <new>

#include "blas/round_up.hpp"
#include "platform/core/memory_size.hpp"
#include "platform/kernels/fft/butterflies.hpp"
#include "platform/kernels/fft/chirps.hpp"
#include "platform/kernels/fft/lines.hpp"
#include "platform/kernels/fft/short_lines.hpp"
#include "platform/kernels/fft/sums.hpp"

namespace nuq::fft {
namespace {

template <int... numbers>
constexpr std::array<int, sizeof...(numbers)> in_order(std::integer_sequence<int, numbers...>) {
  return {numbers...};
}

template <int... primes>
bool has_small_factors(index_t length, std::integer_sequence<int, primes...>) {
  const auto divide = [&](int prime) {
    while (length % prime == 0) length /= prime;
  };
  (divide(primes), ...);
  return length == 1;
}
bool has_small_factors(index_t length) { return has_small_factors(length, radices()); }

// The length as a product of radices; empty when a larger prime factor is left.
std::vector<int> factors_of(index_t length) {
  std::vector<int> factors;
  for (const int radix : in_order(radices())) {
    while (length % radix == 0) {
      // A factor 2 left over from the eights goes together with one of them: 4·4 takes less than 8·2.
      if (radix == 2 && !factors.empty() && factors.back() == 8) {
        factors.back() = 4;
        factors.push_back(4);
      } else {
        factors.push_back(radix);
      }
      length /= radix;
    }
  }
  if (length > 1) factors.clear();
  return factors;
}

template <class R>
void plan_passes(line_plan<R>& plan, const std::vector<int>& factors) {
  index_t left = plan.length, s = 1, count = 0;
  for (const int radix : factors) {
    left /= radix;
    if (left > 1) count += left * (radix - 1);
  }
  plan.factors.reserve(count);
  left = plan.length;
  for (const int radix : factors) {
    const index_t m = left / radix;
    const root_table roots(left);
    const std::complex<R>* const first = plan.factors.data() + plan.factors.size();
    for (index_t p = 0; m > 1 && p < m; ++p) {
      for (int k = 1; k < radix; ++k) plan.factors.push_back(roots.at<R>(p * k));
    }
    plan.passes.push_back({radix, m, s, first});
    left = m;
    s *= radix;
  }
}

// What a plan is for. Pairs of reals are complex elements, whose frequencies are taken apart.
enum class elements { complex, pairs_of_reals, reals };

// x(j) c(j) convolved with 1/c, times c(k): j k = (j² + k² - (k - j)²) / 2.
template <class R>
void plan_convolution(line_plan<R>& plan, elements kind = elements::complex);

// The smallest length of at least `least` that is a power of two or 5, 6 or 7 eighths of one.
index_t padded_length(index_t least) {
  index_t best = 4;
  while (best < least) best *= 2;
  for (const index_t eighths : {5, 6, 7}) {
    if (best % 8 == 0 && best / 8 * eighths >= least) return best / 8 * eighths;
  }
  return best;
}

// The rows or the columns of a matrix.
template <class R>
std::unique_ptr<line_plan<R>> plan_side(index_t length) {
  auto side = std::make_unique<line_plan<R>>();
  side->length = length;
  const std::vector<int> factors = factors_of(length);
  factors.empty() && length > 1 ? plan_convolution(*side) : plan_passes(*side, factors);
  return side;
}

constexpr double never = 1e300;

// Passes that a line takes for each of its elements, more or less.
template <class R>
double passes_for(index_t length) {
  if (length == 1 || has_small_factors(length)) return std::log2(2.0 * static_cast<double>(length));
  if (length > longest_in_group<R>) return never;
  const auto padded = static_cast<double>(padded_length(2 * length - 1));
  return 2 * padded / static_cast<double>(length) * std::log2(2 * padded);
}

// Rows and columns of the matrix that holds one line: both should fill whole groups, and neither may be long. 0 if there are
// none that take fewer than `least` passes.
template <class R>
index_t best_columns(index_t length, double least = never) {
  constexpr int w = width<R>;
  index_t best = 0;
  for (index_t m = 2; m * m <= length * w && m <= length / 2; ++m) {
    if (length % m != 0) continue;
    const index_t k = length / m;
    const auto filled = [=](index_t n) { return static_cast<double>(round_up(n, w)) / n; };
    const double longest = static_cast<double>(std::max(m, k));
    const double cost = filled(k) * passes_for<R>(m) + filled(m) * passes_for<R>(k) +
                        (longest > longest_in_group<R> ? std::log2(longest / longest_in_group<R>) * 4 : 0) +
                        0.01 * longest / std::min(m, k);
    if (cost < least) least = cost, best = m;
  }
  return best;
}

// From this length on, factors that are made while a group is in the cache take no longer than those that come from memory.
constexpr index_t shortest_without_factors = 1 << 21;

// Of root(lane) for each lane.
template <class R, class Root>
cvec<R> vector_of(const Root& root) {
  alignas(vector_bytes) R re[width<R>], im[width<R>];
  for (int lane = 0; lane < width<R>; ++lane) {
    const std::complex<R> value = root(lane);
    re[lane] = value.real();
    im[lane] = value.imag();
  }
  return {load(re), load(im)};
}
// What leads from a vector's first root to the others: one position for each lane, or several.
template <class R>
cvec<R> step_of(const root_table& roots, index_t positions) {
  return vector_of<R>([&](int lane) {
    const auto [root, rest] = roots.parts_at<double>(lane * positions);
    return std::complex<R>(std::complex<double>(root.real() - 1 + rest.real(), root.imag()));
  });
}

template <class R>
void plan_factors(line_plan<R>& plan, index_t m, index_t k) {
  constexpr int w = width<R>;
  matrix_factors<R>& factors = plan.between;
  auto roots = std::make_unique<root_table>(plan.length);
  if (plan.length >= shortest_without_factors) {
    factors.made.steps.reserve(m);
    for (index_t row = 0; row < m; ++row) factors.made.steps.push_back(step_of<R>(*roots, row));
    factors.made.roots = std::move(roots);
    return;
  }
  const index_t groups = quotient_up(k, w);
  factors.all.reserve(groups * m);
  for (index_t group = 0; group < groups; ++group) {
    for (index_t row = 0; row < m; ++row) {
      factors.all.push_back(
          vector_of<R>([&](int lane) { return roots->template at<R>(std::min(group * w + lane, k - 1) * row); }));
    }
  }
}

// exp(-pi i k / length), for the frequencies of twice as many reals.
template <class R>
void plan_combining(line_plan<R>& plan) {
  auto roots = std::make_unique<root_table>(2 * plan.length);
  if (plan.length >= shortest_without_factors) {
    plan.made_combining.steps.assign(made_together, step_of<R>(*roots, 1));
    plan.made_combining.roots = std::move(roots);
    return;
  }
  plan.combining.reserve(plan.length / 2 + 1);
  for (index_t k = 0; k <= plan.length / 2; ++k) plan.combining.push_back(roots->template at<R>(k));
}

template <class R>
void plan_matrix(line_plan<R>& plan, index_t m) {
  const index_t k = plan.length / m;
  plan_factors(plan, m, k);
  plan.columns = plan_side<R>(m);
  plan.rows = plan_side<R>(k);
}
template <class R>
std::unique_ptr<line_plan<R>> matrix_of(index_t length, index_t m) {
  auto plan = std::make_unique<line_plan<R>>();
  plan->length = length;
  plan_matrix(*plan, m);
  return plan;
}
// Of the matrix that a line goes as by itself, or 0. One side may have a large prime factor, if that takes fewer passes than a
// convolution of the whole line.
template <class R>
index_t columns_of(index_t length) {
  constexpr index_t shortest = 64;
  if (has_small_factors(length)) return length < shortest ? 0 : best_columns<R>(length);
  if (length <= longest_in_group<R>) return 0;
  const double padded = static_cast<double>(padded_length(2 * length - 1));
  return best_columns<R>(length, 2 * padded / static_cast<double>(length) * std::log2(4 * padded));
}

// For `together` columns from the first one on, which stand in one vector.
template <class R>
void add_factors(table<R>& factors, const root_table& roots, index_t first, int together, index_t rows) {
  for (index_t row = 0; row < rows; ++row) {
    for (const bool imaginary : {false, true}) {
      for (int i = 0; i < 2 * together; ++i) {
        const auto factor = roots.at<R>((first + i / 2) * row);
        factors.push_back(imaginary ? -factor.imag() : factor.real());
      }
    }
  }
}

// The sides that take the fewest vectors; returns how many.
template <class R, int... sides>
index_t choose_sides(fold_plan<R>& fold, index_t length, std::integer_sequence<int, sides...>) {
  index_t fewest = std::numeric_limits<index_t>::max();
  for (int together = width<R> / 2; together >= 4; together /= 2) {
    for (const int rows : {sides...}) {
      const index_t columns = length / rows;
      const bool is_possible = columns * rows == length && is_one_of(columns, folded_sides());
      if (!is_possible || columns > rows || columns < together) continue;
      const index_t vectors = rows * quotient_up(columns, together) + columns * quotient_up(rows, together);
      if (vectors < fewest)
        fewest = vectors, fold.together = together, fold.rows = rows, fold.columns = static_cast<int>(columns);
    }
  }
  return fewest;
}

template <class R>
void plan_fold(line_plan<R>& plan) {
  // Many longer lines come from memory faster in other ways: the elements of a column lie far apart.
  constexpr index_t longest = 1280;
  if (plan.length > longest) return;
  fold_plan<R>& fold = plan.fold;
  const index_t vectors = choose_sides(fold, plan.length, folded_sides());
  if (fold.rows == 0) return;
  // Full vectors of `width` reals hold the elements twice, once for each step. With half as many again, 1000 lines take up to
  // 1.8 times as long as side by side.
  const double full = 4.0 * static_cast<double>(plan.length) / width<R>;
  fold.fills_lanes = static_cast<double>(vectors) <= 1.45 * full;
  const root_table roots(plan.length);
  fold.factors.reserve(4 * fold.rows * round_up(fold.columns, fold.together));
  for (int group = 0; group < fold.columns; group += fold.together) {
    add_factors(fold.factors, roots, std::min(group, fold.columns - fold.together), fold.together, fold.rows);
  }
}

template <class R>
void plan_narrow(line_plan<R>& plan) {
  const int columns = plan.length % 4 == 0 ? 4 : 2;
  const index_t rows = plan.length / columns;
  if (plan.length > longest_narrow || plan.length % 2 != 0 || rows < columns) return;
  plan.narrow_factors.reserve(4 * plan.length);
  add_factors(plan.narrow_factors, root_table(plan.length), 0, columns, rows);
  plan.narrow = plan_side<R>(rows);
}

// For each element up to the middle, what its part in the frequencies is multiplied by: all of them for reals, with -sin beside
// cos, otherwise those from 1 on, which have either twice. The last ones come twice if they don't fill a vector.
template <class R>
void plan_sums(line_plan<R>& plan, index_t length, bool are_reals) {
  constexpr index_t together = width<R> / 2;
  const index_t first = are_reals ? 0 : 1, frequencies = length / 2 + 1 - first;
  const root_table table(length);
  std::array<std::complex<R>, longest_summed + 1> roots;
  for (index_t k = 0; k < length; ++k) roots[k] = table.at<R>(k);
  plan.sums.reserve(length / 2 * round_up(frequencies, together) * (are_reals ? 2 : 4));
  for (index_t j = 1; j <= length / 2; ++j) {
    for (index_t group = 0; group < frequencies; group += together) {
      std::array<R, 2 * width<R>> cos_and_sin;
      index_t position = j * (first + std::min(group, frequencies - together)) % length;
      for (index_t i = 0; i < together; ++i, position += position + j < length ? j : j - length) {
        const std::complex<R> root = roots[position];
        cos_and_sin[2 * i] = root.real();
        cos_and_sin[2 * i + 1] = are_reals ? root.imag() : root.real();
        cos_and_sin[width<R> + 2 * i] = cos_and_sin[width<R> + 2 * i + 1] = -root.imag();
      }
      plan.sums.insert(plan.sums.end(), cos_and_sin.begin(), are_reals ? cos_and_sin.begin() + width<R> : cos_and_sin.end());
    }
  }
}

template <class R>
std::unique_ptr<line_plan<R>> plan_of(index_t length, elements kind) {
  auto plan = std::make_unique<line_plan<R>>();
  plan->length = length;
  const std::vector<int> factors = factors_of(length);
  if (const index_t m = columns_of<R>(length); m != 0) plan_matrix(*plan, m);
  if (length > 1 && factors.empty()) {
    if (!plan->is_matrix()) plan_convolution(*plan, kind);
  } else {
    plan_fold(*plan);
    if (plan->fold.rows == 0) plan_narrow(*plan);
    // Longer lines go through a matrix even when they stand side by side, and so do the convolutions of lines.
    if (!plan->is_matrix() || length <= 2 * longest_in_group<R>) plan_passes(*plan, factors);
  }
  if (kind == elements::pairs_of_reals) plan_combining(*plan);
  const index_t reals = kind == elements::pairs_of_reals ? 2 * length : length;
  if (kind != elements::complex ? have_sums(reals) : has_sums<R>(length)) plan_sums(*plan, reals, kind != elements::complex);
  return plan;
}

// In double precision for both types.
void transform_table(const line_plan<double>& plan, std::complex<double>* x) {
  table<char> work(plan.work_bytes());
  const place<double> all = complex_place<double>(x, 1, 0);
  transform_lines(plan, all, all, 1, false, 1.0, work.data());
}
void transform_table(const line_plan<float>& plan, std::complex<double>* x) {
  transform_table(*plan_of<double>(plan.length, elements::complex), x);
}

// A line too long for groups. With n elements and h frequencies, the latter `shift` further, the convolution meets 1/c from
// shift - n + 1 to shift + h - 1.
template <class R>
void plan_long_convolution(line_plan<R>& plan, elements kind) {
  const index_t n = plan.length, h = kind == elements::reals ? n / 2 + 1 : n;
  index_t padded = padded_length(n + h - 1), m, shift, terms;
  for (;; padded = padded_length(padded + 1)) {
    m = best_columns<R>(padded);
    const index_t k = padded / m;
    plan.first_row_of_half = ((n - h) / 2 + k / 2) / k;
    shift = plan.first_row_of_half * k;
    terms = std::max(shift + h, n - shift);
    if (2 * terms - 1 <= padded) break;
  }
  plan.half = kind == elements::reals ? h : 0;
  const root_table roots(2 * n);
  plan.chirp.reserve(n / 2 + 2 * width<R>);
  for (index_t j = -width<R>; j < n / 2 + width<R>; ++j) plan.chirp.push_back(chirp_at<R>(roots, std::abs(j)));
  plan.convolution = matrix_of<R>(padded, m);
  plan.upper_spectrum = find_upper_spectrum<R>(*matrix_of<double>(padded, m), roots, terms, shift, plan.work_bytes());
}

template <class R>
void plan_convolution(line_plan<R>& plan, elements kind) {
  if (plan.length > longest_in_group<R>) return plan_long_convolution(plan, kind);
  const index_t n = plan.length, padded = padded_length(2 * n - 1);
  const root_table roots(2 * n);
  plan.chirp.reserve(n);
  for (index_t j = 0; j < n; ++j) plan.chirp.push_back(chirp_at<R>(roots, j));
  plan.convolution = plan_of<R>(padded, elements::complex);
  table<std::complex<double>> spectrum(padded);
  for (index_t j = 0; j < n; ++j) {
    const auto inverse = std::conj(chirp_at<double>(roots, j)) / static_cast<double>(padded);
    spectrum[j] = inverse;
    if (j > 0) spectrum[padded - j] = inverse;
  }
  transform_table(*plan.convolution, spectrum.data());
  plan.spectrum.assign(spectrum.begin(), spectrum.end());
}

// Each thread has room for a group of them, up to 8 MB.
constexpr index_t longest_column = 1 << 16;

// Of a line, its tables and its matrix.
template <class R>
double bytes_for(index_t length) {
  const bool has_convolution = !has_small_factors(length) && columns_of<R>(length) == 0;
  return static_cast<double>(length) * static_cast<double>((has_convolution ? 12 : 4) * sizeof(R));
}

template <class R>
std::unique_ptr<line_plan<R>> plan_if_possible(index_t length, elements kind, bool are_columns) try {
  if (bytes_for<R>(length) > memory_size()) return nullptr;
  auto plan = plan_of<R>(length, kind);
  plan->are_columns = are_columns && length <= longest_column;
  return plan;
} catch (const std::bad_alloc&) {
  return nullptr;
}

}  // namespace

template <class R>
index_t line_plan<R>::line_work() const {
  constexpr index_t w = width<R>;
  if (convolution) return convolution->line_work() + (length > longest_in_group<R> ? 0 : quotient_up(convolution->length, w));
  if (!is_matrix()) return 2 * buffer();
  if (narrow) return 3 * quotient_up(length, w);
  return quotient_up(columns->length, w) * rows->length + 2 * std::max(columns->buffer(), rows->buffer());
}

template <class R>
index_t line_plan<R>::work_bytes() const {
  constexpr index_t w = width<R>;
  // Beside them stand a real line's elements or frequencies, and room to begin at a whole vector.
  const index_t one_line = line_work() + quotient_up(length + 1, w) + 1;
  const bool has_group = length <= longest_in_group<R> || !has_matrix() || have_room_as_columns();
  const index_t group = !has_group           ? 0
                        : has_group_passes() ? 2 * buffer() + length + 1
                                             : length + columns->length + 2 * std::max(columns->buffer(), rows->buffer());
  return (std::max(one_line, group) + 1) * static_cast<index_t>(sizeof(cvec<R>));
}

template <class R>
std::unique_ptr<line_plan<R>> make_plan(index_t length, bool are_columns) {
  return plan_if_possible<R>(length, elements::complex, are_columns);
}
template <class R>
std::unique_ptr<line_plan<R>> make_real_plan(index_t reals, bool are_columns) {
  return reals % 2 == 0 ? plan_if_possible<R>(reals / 2, elements::pairs_of_reals, are_columns)
                        : plan_if_possible<R>(reals, elements::reals, are_columns);
}

template <class R>
bool becomes_matrix(index_t length) {
  return columns_of<R>(length) != 0;
}

template struct line_plan<float>;
template struct line_plan<double>;
template std::unique_ptr<line_plan<float>> make_plan(index_t, bool);
template std::unique_ptr<line_plan<double>> make_plan(index_t, bool);
template std::unique_ptr<line_plan<float>> make_real_plan(index_t, bool);
template std::unique_ptr<line_plan<double>> make_real_plan(index_t, bool);
template bool becomes_matrix<float>(index_t);
template bool becomes_matrix<double>(index_t);

}  // namespace nuq::fft
