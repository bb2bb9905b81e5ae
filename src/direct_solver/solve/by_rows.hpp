#pragma once

#include "platform/core/solver/supernode/sweep.hpp"

namespace nuq::solver {

// Solves for several vectors whose rows stand together. The rows below a narrow panel lie anywhere: this way each of them
// brings a number for every vector, and the loops over these are long. Kernels see the vectors as rows of a matrix, which is
// multiplied from the right.
template <class T, class I>
class solve_by_rows {
 public:
  // Kernels conjugate no factor that stands to the right, and pivots of order 2 know vectors only as columns.
  static bool suits(const solve_rules& rules, const blocks& shape) {
    return (rules.positive || rules.unsymmetric) && !rules.hermitian && !rules.conjugated && shape.scalar();
  }

  // `buffer`: for each vector as many numbers as any panel has rows below its own.
  solve_by_rows(const factor<T, I>& all, const solve_rules& rules, index_t vectors, T* x, T* buffer)
      : all_(all), rules_(rules), vectors_(vectors), x_(x), buffer_(buffer) {}

  void run() const {
    for (I s = 1; s <= all_.count; ++s) forward(panel_of(all_, s));
    for (I s = all_.count; s >= 1; --s) backward(panel_of(all_, s));
  }

 private:
  T* row(std::int64_t number) const { return x_ + number * vectors_; }
  T* own_rows(const panel<T, I>& p) const { return row(p.first_column - 1); }
  bool has_lu() const { return rules_.unsymmetric && !rules_.transposed; }

  void forward(const panel<T, I>& p) const {
    T* const own = own_rows(p);
    exchange(false, p.width, rules_.transposed ? p.column_pivots : p.pivots, own);
    rules_.transposed ? solve_own("U", "N", "N", p, own) : solve_own("L", "T", rules_.positive ? "N" : "U", p, own);
    const position below = p.below();
    const T* const factors = rules_.transposed ? p.u_values : p.values + p.width;
    const I* const rows = p.rows + p.column_count;
    if (p.width * below <= few_factors) {
      const position ld = rules_.transposed ? below : p.height;
      each_factor(p.width, below, factors, ld,
                  [&](position i, position k, T factor) { subtract(own + k * vectors_, factor, row(rows[i] - 1)); });
      return;
    }
    dense::multiply("N", "T", vectors_, below, p.width, T(1), own, vectors_, factors, rules_.transposed ? below : p.height,
                    T(0), buffer_, vectors_);
    for (position i = 0; i < below; ++i) subtract(buffer_ + i * vectors_, T(1), row(rows[i] - 1));
  }

  void backward(const panel<T, I>& p) const {
    T* const own = own_rows(p);
    const position below = p.below();
    const T* const factors = has_lu() ? p.u_values : p.values + p.width;
    const I* const rows = p.rows + p.column_count;
    if (p.width * below <= few_factors) {
      const position ld = has_lu() ? below : p.height;
      each_factor(p.width, below, factors, ld,
                  [&](position i, position k, T factor) { subtract(row(rows[i] - 1), factor, own + k * vectors_); });
    } else if (below > 0) {
      for (position i = 0; i < below; ++i) std::copy_n(row(rows[i] - 1), vectors_, buffer_ + i * vectors_);
      dense::multiply("N", "N", vectors_, p.width, below, T(-1), buffer_, vectors_, factors, has_lu() ? below : p.height, T(1),
                      own, vectors_);
    }
    has_lu() ? solve_own("U", "T", "N", p, own) : solve_own("L", "N", rules_.positive ? "N" : "U", p, own);
    exchange(true, p.width, has_lu() ? p.column_pivots : p.pivots, own);
  }

  // Kernels are ahead of as many loops over the vectors, even where some of the factors are zeros.
  static constexpr position few_factors = 64;
  template <class Visit>
  static void each_factor(position width, position below, const T* factors, position ld, const Visit& visit) {
    for (position k = 0; k < width; ++k)
      for (position i = 0; i < below; ++i)
        if (factors[k * ld + i] != T(0)) visit(i, k, factors[k * ld + i]);
  }
  void subtract(const T* from, T factor, T* to) const {
    for (index_t j = 0; j < vectors_; ++j) to[j] -= factor * from[j];
  }
  void solve_own(const char* uplo, const char* op, const char* diagonal, const panel<T, I>& p, T* own) const {
    if (p.width > 1 || *diagonal != 'U')
      dense::solve("R", uplo, op, diagonal, vectors_, p.width, p.values, p.height, own, vectors_);
  }
  void exchange(bool backwards, position width, const I* entries, T* own) const {
    if (rules_.positive || width == 1) return;
    each_exchange(false, backwards, width, entries, [&](std::int64_t i, std::int64_t other) {
      std::swap_ranges(own + i * vectors_, own + (i + 1) * vectors_, own + other * vectors_);
    });
  }

  const factor<T, I>& all_;
  const solve_rules& rules_;
  index_t vectors_;
  T *x_, *buffer_;
};

}  // namespace nuq::solver
