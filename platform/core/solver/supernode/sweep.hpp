#pragma once

#include "platform/core/solver/supernode/bunch_kaufman.hpp"
#include "platform/core/solver/supernode/factor.hpp"

// A solve with one panel of a factor, for several columns at once. Forward: the panel's own rows are solved, and what they
// change in the rows below is left in a buffer, to be taken from one vector or another. Backward: the same the other way round.
// Nothing writes to the factor, so any number of solves can share it.
namespace nuq::solver {

struct solve_rules : factor_rules {
  using factor_rules::factor_rules;
  explicit solve_rules(const factor_rules& rules) : factor_rules(rules) {}
  // `transposed`: the caller's parameter.
  solve_rules(matrix_kind kind, int pivoting_kind, std::int64_t transposed) : factor_rules(kind, pivoting_kind) {
    solve_with(transposed != 0, transposed == 1);
  }

  // A symmetric factor is its own transpose; that of a Hermitian matrix is its conjugate.
  void solve_with(bool transpose, bool conjugate) {
    transposed = unsymmetric && transpose;
    conjugated = hermitian ? transpose != conjugate : conjugate;
  }
  // As drivers get it: 1 transposed, 2 conjugate-transposed. Other codes transpose an unsymmetric matrix and leave the rest.
  void solve_with(std::int64_t trans) {
    transposed = unsymmetric && trans != 0;
    conjugated = trans == (hermitian ? 1 : 2);
  }

  // A diagonal of its own between the two triangles.
  bool has_diagonal() const { return !unsymmetric && !positive; }

  bool transposed = false;
  bool conjugated = false;  // with the conjugate of the factor: whoever solves conjugates the vectors instead, before and after
};

template <class T>
void conjugate_all(T* values, std::int64_t count) {
  if constexpr (is_complex<T>) {
    for (std::int64_t i = 0; i < count; ++i) values[i] = std::conj(values[i]);
  }
}

// Vectors in the factor's order, one column behind the other.
template <class T>
struct columns_view {
  T* values = nullptr;
  index_t ld = 0;
  index_t count = 1;
};

template <class T, class I>
class panel_solve {
 public:
  panel_solve(const panel<T, I>& p, const solve_rules& rules, const blocks& shape)
      : p_(p), rules_(rules), shape_(shape), own_(shape.before(p.first_column)), n_(p.width) {}

  void forward_own(const columns_view<T>& x) const {
    T* own = x.values + own_;
    if (rules_.bunch_kaufman()) {
      block().forward(x.count, own, x.ld);
    } else {
      exchange(false, first_exchanges(), own, x);
      rules_.transposed ? solve_block("U", "T", "N", own, x) : solve_block("L", "N", rules_.positive ? "N" : "U", own, x);
    }
  }

  // What the solved rows change in those at places `begin` to `end` of the panel's list, counted from 0. `changes`: p.below()
  // numbers a column, of which only these are written.
  void find_changes(const columns_view<T>& x, I begin, I end, T* changes) const {
    const position from = below_before(begin), to = below_before(end);
    if (from >= to) return;
    dense::multiply("N", "N", to - from, x.count, n_, T(1), lower() + from, lower_ld(), x.values + own_, x.ld, T(0),
                    changes + from, p_.below());
  }

  // `changes`: p.below() numbers a column.
  void forward(const columns_view<T>& x, T* changes) const {
    forward_own(x);
    find_changes(x, p_.column_count, p_.row_count, changes);
  }

  // Takes the changes from the rows at places `begin` to `end` of the panel's list, counted from 0, own rows included.
  void spread(const T* changes, I begin, I end, const columns_view<T>& x) const {
    // One column after the other: the same row of several may have the same place in the caches.
    for (index_t j = 0; j < x.count; ++j) {
      const T* const change = changes + j * p_.below();
      T* const column = x.values + j * x.ld;
      each_row(begin, end, [&](position from, position to) { column[to] -= change[from]; });
    }
  }

  void diagonal(const columns_view<T>& x) const {
    if (!rules_.has_diagonal()) return;
    T* own = x.values + own_;
    if (rules_.bunch_kaufman()) return block().divide(x.count, own, x.ld);
    for (index_t j = 0; j < x.count; ++j) {
      for (index_t i = 0; i < n_; ++i) own[j * x.ld + i] /= p_.values[i * p_.height + i];
    }
  }

  // Takes from the panel's scalar columns `begin` to `end`, counted from 0, what the rows below give them. `gathered`:
  // p.below() numbers a column.
  void take_from_below(const columns_view<T>& x, index_t begin, index_t end, T* gathered) const {
    if (begin >= end) return;
    gather(x, p_.column_count, p_.row_count, gathered);
    take(gathered, p_.column_count, p_.row_count, x, begin, end);
  }
  // The same in two steps, for the rows at places `first` to `last` of the panel's list, counted from 0.
  void gather(const columns_view<T>& x, I first, I last, T* gathered) const {
    for (index_t j = 0; j < x.count; ++j) {
      T* const own = gathered + j * p_.below();
      const T* const column = x.values + j * x.ld;
      each_row(first, last, [&](position to, position from) { own[to] = column[from]; });
    }
  }
  void take(const T* gathered, I first, I last, const columns_view<T>& x, index_t begin, index_t end) const {
    const position from = below_before(first), to = below_before(last);
    if (from >= to) return;
    const index_t ld = upper_ld();
    dense::multiply(mirror(), "N", end - begin, x.count, to - from, T(-1), upper() + begin * ld + from, ld, gathered + from,
                    p_.below(), T(1), x.values + own_ + begin, x.ld);
  }

  void backward_own(const columns_view<T>& x) const {
    T* own = x.values + own_;
    if (rules_.bunch_kaufman()) return block().backward(x.count, own, x.ld);
    if (rules_.unsymmetric && !rules_.transposed) {
      solve_block("U", "N", "N", own, x);
    } else {
      solve_block("L", mirror(), rules_.positive ? "N" : "U", own, x);
    }
    exchange(true, last_exchanges(), own, x);
  }

  void backward(const columns_view<T>& x, T* gathered) const {
    if (is_single_column(x)) {
      const T* const factors = upper();
      T sum = 0;
      each_row(p_.column_count, p_.row_count, [&](position place, position row) {
        sum += (rules_.hermitian ? conjugate(factors[place]) : factors[place]) * x.values[row];
      });
      x.values[own_] -= sum;
    } else {
      take_from_below(x, 0, n_, gathered);
    }
    backward_own(x);
  }

  // Scalar rows below the diagonal block and above place i of the list.
  position below_before(I i) const {
    if (shape_.scalar()) return i - p_.column_count;
    return i < p_.row_count ? p_.offset(i, shape_) - n_ : p_.below();
  }

 private:
  bunch_kaufman_solve<T, I> block() const { return {n_, p_.values, p_.height, p_.pivots, rules_.hermitian}; }
  const I* first_exchanges() const { return rules_.transposed ? p_.column_pivots : p_.pivots; }
  const I* last_exchanges() const { return rules_.unsymmetric && !rules_.transposed ? p_.column_pivots : p_.pivots; }
  // `entries` null: rows or columns that stayed in their places.
  void exchange(bool backwards, const I* entries, T* own, const columns_view<T>& x) const {
    if (!rules_.positive && n_ > 1 && entries != nullptr) exchange_rows(false, backwards, n_, entries, x.count, own, x.ld);
  }
  const char* mirror() const { return rules_.hermitian ? "C" : "T"; }
  // What the forward sweep multiplies by, and the backward sweep. Both stand by columns, as rows below the panel's own.
  const T* lower() const { return rules_.transposed ? p_.u_values : p_.values + n_; }
  index_t lower_ld() const { return rules_.transposed ? p_.below() : p_.height; }
  bool has_upper() const { return rules_.unsymmetric && !rules_.transposed; }
  const T* upper() const { return has_upper() ? p_.u_values : p_.values + n_; }
  index_t upper_ld() const { return has_upper() ? p_.below() : p_.height; }
  // Most panels of a sparse matrix are. They need no buffer between the vector and themselves.
  bool is_single_column(const columns_view<T>& x) const { return n_ == 1 && x.count == 1 && shape_.scalar(); }

  void solve_block(const char* uplo, const char* op, const char* diagonal, T* own, const columns_view<T>& x) const {
    if (n_ > 1) return dense::solve("L", uplo, op, diagonal, n_, x.count, p_.values, p_.height, own, x.ld);
    if (*diagonal == 'U') return;
    const T pivot = rules_.hermitian && *op == 'C' ? conjugate(p_.values[0]) : p_.values[0];
    for (index_t j = 0; j < x.count; ++j) own[j * x.ld] /= pivot;
  }

  // visit(place among the rows below, place in a vector), both from 0, for each scalar row.
  template <class Visit>
  void each_row(I begin, I end, Visit&& visit) const {
    if (shape_.scalar()) {
      for (I i = begin; i < end; ++i) visit(i - p_.column_count, p_.rows[i] - 1);
      return;
    }
    position place = below_before(begin);
    for (I i = begin; i < end; ++i) {
      const position first = shape_.before(p_.rows[i]);
      for (position r = 0; r < shape_.in(p_.rows[i]); ++r) visit(place++, first + r);
    }
  }

  const panel<T, I>& p_;
  const solve_rules& rules_;
  const blocks& shape_;
  position own_;
  index_t n_;
};

}  // namespace nuq::solver
