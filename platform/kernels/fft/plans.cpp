#include "platform/kernels/fft/plans.hpp"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <new>

#include "blas/round_up.hpp"
#include "platform/core/memory_size.hpp"
#include "platform/kernels/fft/butterflies.hpp"
#include "platform/kernels/fft/lines.hpp"
#include "platform/kernels/fft/root_of_unity.hpp"
#include "platform/kernels/fft/short_lines.hpp"

namespace nuq::fft {
namespace {

using wide = std::complex<long double>;

// Many of them: c·f = c + c (f - 1), where c comes from one table of about sqrt(length) and f, which is nearly 1, from
// another. With c in two parts the result is as good as a rounded one, and takes a hundredth of the time. Positions are below
// the length.
class roots_of_unity {
  using complex = std::complex<double>;

 public:
  explicit roots_of_unity(index_t length) {
    while (index_t{1} << 2 * shift_ < length) ++shift_;
    for (index_t k = 0; k < index_t{1} << shift_; ++k) fine_.emplace_back(root_of_unity(k, length) - wide(1));
    for (index_t k = 0; k < length; k += index_t{1} << shift_) {
      const wide root = root_of_unity(k, length);
      const complex rounded(root);
      coarse_.push_back({rounded, complex(root - wide(rounded))});
    }
  }
  template <class R>
  std::complex<R> at(index_t position) const {
    const auto& [c, rest] = coarse_[position >> shift_];
    const complex f = fine_[position & ((index_t{1} << shift_) - 1)];
    return {static_cast<R>(c.real() + (rest.real() + (c.real() * f.real() - c.imag() * f.imag()))),
            static_cast<R>(c.imag() + (rest.imag() + (c.real() * f.imag() + c.imag() * f.real())))};
  }

 private:
  struct parts {
    complex rounded, rest;
  };
  int shift_ = 0;
  std::vector<complex> fine_;
  std::vector<parts> coarse_;
};

template <int... numbers>
constexpr std::array<int, sizeof...(numbers)> in_order(std::integer_sequence<int, numbers...>) {
  return {numbers...};
}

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
    const roots_of_unity roots(left);
    const std::complex<R>* const first = plan.factors.data() + plan.factors.size();
    for (index_t p = 0; m > 1 && p < m; ++p) {
      for (int k = 1; k < radix; ++k) plan.factors.push_back(roots.at<R>(p * k));
    }
    plan.passes.push_back({radix, m, s, first});
    left = m;
    s *= radix;
  }
}

// The rows or the columns of a matrix.
template <class R>
std::unique_ptr<line_plan<R>> plan_side(index_t length) {
  auto side = std::make_unique<line_plan<R>>();
  side->length = length;
  plan_passes(*side, factors_of(length));
  return side;
}

// Rows and columns of the matrix that holds one line: both should fill whole groups, and neither may be long.
template <class R>
index_t best_columns(index_t length) {
  constexpr int w = width<R>;
  index_t best = 0;
  double least = 1e300;
  for (index_t m = 2; m * m <= length * w && m <= length / 2; ++m) {
    if (length % m != 0) continue;
    const index_t k = length / m;
    const auto filled = [=](index_t n) { return static_cast<double>(round_up(n, w)) / n; };
    const double longest = static_cast<double>(std::max(m, k));
    const double cost = filled(k) * std::log2(2.0 * m) + filled(m) * std::log2(2.0 * k) +
                        (longest > longest_in_group<R> ? std::log2(longest / longest_in_group<R>) * 4 : 0) +
                        0.01 * longest / std::min(m, k);
    if (cost < least) least = cost, best = m;
  }
  return best;
}

// The columns meet the factors in groups of as many neighbours as a vector holds.
template <class R>
void plan_matrix(line_plan<R>& plan) {
  constexpr int w = width<R>;
  constexpr index_t shortest = 64;
  if (plan.length < shortest) return;
  const index_t m = best_columns<R>(plan.length);
  if (m == 0) return;
  const index_t k = plan.length / m, groups = quotient_up(k, w);
  const roots_of_unity roots(plan.length);
  plan.between.reserve(groups * m);
  for (index_t group = 0; group < groups; ++group) {
    for (index_t row = 0; row < m; ++row) {
      alignas(64) R re[w], im[w];
      for (int lane = 0; lane < w; ++lane) {
        const auto factor = roots.at<R>(std::min(group * w + lane, k - 1) * row);
        re[lane] = factor.real();
        im[lane] = factor.imag();
      }
      plan.between.push_back({load(re), load(im)});
    }
  }
  plan.columns = plan_side<R>(m);
  plan.rows = plan_side<R>(k);
}

// For `together` columns from the first one on, which stand in one vector.
template <class R>
void add_factors(table<R>& factors, const roots_of_unity& roots, index_t first, int together, index_t rows) {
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
  constexpr index_t longest = 8192 / (2 * sizeof(R));
  if (plan.length > longest) return;
  fold_plan<R>& fold = plan.fold;
  const index_t vectors = choose_sides(fold, plan.length, folded_sides());
  if (fold.rows == 0) return;
  // Full vectors of `width` reals hold the elements twice, once for each step. With half as many again, 1000 lines take up to
  // 1.8 times as long as side by side.
  const double full = 4.0 * static_cast<double>(plan.length) / width<R>;
  fold.fills_lanes = static_cast<double>(vectors) <= 1.45 * full;
  const roots_of_unity roots(plan.length);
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
  add_factors(plan.narrow_factors, roots_of_unity(plan.length), 0, columns, rows);
  plan.narrow = plan_side<R>(rows);
}

// The smallest length of at least `least` that is a power of two or 5, 6 or 7 eighths of one.
index_t padded_length(index_t least) {
  index_t best = 4;
  while (best < least) best *= 2;
  for (const index_t eighths : {5, 6, 7}) {
    if (best % 8 == 0 && best / 8 * eighths >= least) return best / 8 * eighths;
  }
  return best;
}

// x(j) c(j) convolved with 1/c, times c(k): j k = (j² + k² - (k - j)²) / 2.
template <class R>
void plan_convolution(line_plan<R>& plan);

template <class R>
std::unique_ptr<line_plan<R>> plan_of(index_t length, bool has_reals) {
  auto plan = std::make_unique<line_plan<R>>();
  plan->length = length;
  const std::vector<int> factors = factors_of(length);
  if (length > 1 && factors.empty()) {
    plan_convolution(*plan);
  } else {
    plan_matrix(*plan);
    plan_fold(*plan);
    if (plan->fold.rows == 0) plan_narrow(*plan);
    // Longer lines never stand side by side, not even the convolutions of lines that do.
    if (!plan->is_matrix() || length <= 2 * longest_in_group<R>) plan_passes(*plan, factors);
  }
  if (!has_reals) return plan;
  const roots_of_unity roots(2 * length);
  plan->combining.reserve(length / 2 + 1);
  for (index_t k = 0; k <= length / 2; ++k) plan->combining.push_back(roots.at<R>(k));
  return plan;
}

// In double precision for both types.
void transform_table(const line_plan<double>& plan, std::complex<double>* x) {
  table<char> work(plan.work_bytes());
  const place<double> all = complex_place<double>(x, 1, 0);
  transform_lines(plan, all, all, 1, false, 1.0, work.data());
}
void transform_table(const line_plan<float>& plan, std::complex<double>* x) {
  transform_table(*plan_of<double>(plan.length, false), x);
}

template <class R>
void plan_convolution(line_plan<R>& plan) {
  const index_t n = plan.length;
  const index_t padded = padded_length(2 * n - 1);
  plan.convolution = plan_of<R>(padded, false);
  table<std::complex<double>> spectrum(padded);
  const roots_of_unity roots(2 * n);
  plan.chirp.reserve(n);
  for (index_t j = 0, square = 0; j < n; ++j) {
    plan.chirp.push_back(roots.at<R>(square));
    const auto inverse = std::conj(roots.at<double>(square)) / static_cast<double>(padded);
    square = (square + 2 * j + 1) % (2 * n);
    spectrum[j] = inverse;
    if (j > 0) spectrum[padded - j] = inverse;
  }
  transform_table(*plan.convolution, spectrum.data());
  plan.spectrum.assign(spectrum.begin(), spectrum.end());
}

// Of a line and its tables, while they are made: convolutions in double precision for both types.
template <class R>
double bytes_for(index_t length) {
  const bool has_convolution = length > 1 && factors_of(length).empty();
  return static_cast<double>(length) * static_cast<double>(has_convolution ? 140 : 4 * sizeof(R));
}

}  // namespace

template <class R>
index_t line_plan<R>::group_work() const {
  return 2 * (convolution ? convolution->length : length);
}

template <class R>
index_t line_plan<R>::line_work() const {
  constexpr index_t w = width<R>;
  if (convolution) return convolution->line_work() + quotient_up(convolution->length, w);
  if (!is_matrix()) return group_work();
  if (narrow) return 3 * quotient_up(length, w);
  return quotient_up(columns->length, w) * rows->length + 2 * std::max(columns->length, rows->length);
}

template <class R>
index_t line_plan<R>::work_bytes() const {
  constexpr index_t w = width<R>;
  // Beside them stand a real line's elements or frequencies, and room to begin at a whole vector.
  const index_t one_line = line_work() + quotient_up(length + 1, w) + 1;
  const index_t group = length <= longest_in_group<R> || !is_matrix() ? group_work() + length + 1 : 0;
  return (std::max(one_line, group) + 1) * static_cast<index_t>(sizeof(cvec<R>));
}

template <class R>
std::unique_ptr<line_plan<R>> make_plan(index_t length, bool has_reals) try {
  if (bytes_for<R>(length) > memory_size()) return nullptr;
  return plan_of<R>(length, has_reals);
} catch (const std::bad_alloc&) {
  return nullptr;
}

template struct line_plan<float>;
template struct line_plan<double>;
template std::unique_ptr<line_plan<float>> make_plan(index_t, bool);
template std::unique_ptr<line_plan<double>> make_plan(index_t, bool);

}  // namespace nuq::fft
