#pragma once

#include <type_traits>

#include "platform/kernels/sparse/in_registers/general_by_columns.hpp"
#include "platform/kernels/sparse/in_registers/general_entries.hpp"
#include "platform/kernels/sparse/in_registers/general_vector.hpp"
#include "platform/kernels/sparse/in_registers/symmetric_by_rows.hpp"
#include "platform/kernels/sparse/in_registers/transposed_by_rows.hpp"
#include "platform/kernels/sparse/meant.hpp"
#include "platform/kernels/sparse/rows.hpp"
#include "sparse_blas/frequent_places.hpp"

// c := alpha * A * b + beta * c for rows of any storage. The sums of a few columns stay in registers over a row. Where b and c
// stand by rows, A is passed once for all columns, where they stand by columns, once for every four.
namespace nuq::sparse {

// How many columns share a pass over a row. CSR has all widths, the other storages fewer: each costs code and time to build.
template <class Rows>
inline constexpr bool all_widths = false;
template <class T, class I>
inline constexpr bool all_widths<csr_rows<T, I>> = true;

template <class Rows, bool by_rows>
class product {
  using T = typename Rows::value;
  using R = real_of<T>;

 public:
  // `ones`: how many rows have one on a unit diagonal.
  product(const Rows& a, const usage& how, index_t ones, T alpha, const T* b, index_t ldb, T beta, T* c, index_t ldc)
      : a_(a),
        counted_(how.counted),
        ones_(how.ones ? ones : 0),
        direct_(how.negate_direct ? -alpha : alpha),
        mirrored_(how.negate_mirrored ? -alpha : alpha),
        beta_(beta),
        direct_signs_(imaginary_signs<T>(how.conjugate_direct)),
        diagonal_signs_(imaginary_signs<T>(how.conjugate_diagonal)),
        mirrored_sign_(how.conjugate_mirrored ? R{-1} : R{1}),
        b_{b, ldb},
        c_{c, ldc},
        how_(how) {}

  // Mirrored entries add to rows anywhere: there beta must be 1, and the caller has scaled c before.
  void run(range rows, range columns) const {
    by_usage([&]<bool direct, bool mirrored, bool all>() { passes<direct, mirrored, all>(rows, columns); });
  }
  // One column alone, for callers that never have more.
  void run_column(range rows, index_t j) const {
    by_usage([&]<bool direct, bool mirrored, bool all>() { pass<direct, mirrored, all, 1>(rows, j); });
  }
  // For callers that only have general matrices as they are.
  void run_general(range rows, range columns) const { passes<true, false, true>(rows, columns); }

 private:
  template <class Body>
  void by_usage(const Body& body) const {
    const bool all = how_.counted.width == everything.width;
    if (how_.both())
      body.template operator()<true, true, false>();
    else if (how_.direct)
      all ? body.template operator()<true, false, true>() : body.template operator()<true, false, false>();
    else if constexpr (Rows::can_transpose)
      all ? body.template operator()<false, true, true>() : body.template operator()<false, true, false>();
  }

  template <bool direct, bool mirrored, bool all>
  void passes(range rows, range columns) const {
    if (columns.length < 1) return;
    index_t j = columns.start;
    if constexpr (by_rows) {
      // A copy as in pass(), but not of CSR rows of real numbers: their loop just fits in a line of code without it.
      using kept = std::conditional_t<is_complex<T> || !all_widths<Rows>, const product, const product&>;
      kept own = *this;
      for (index_t i = rows.start, next = i; i < rows.end(); i = next) {
        for (j = columns.start; j + 8 <= columns.end(); j += 8) next = own.template row<direct, mirrored, all, 8>(i, j);
        if constexpr (all_widths<Rows>) {
          if (j + 4 <= columns.end()) next = own.template row<direct, mirrored, all, 4>(i, j), j += 4;
          if (j + 2 <= columns.end()) next = own.template row<direct, mirrored, all, 2>(i, j), j += 2;
        }
        for (; j < columns.end(); ++j) next = own.template row<direct, mirrored, all, 1>(i, j);
      }
    } else {
      for (; j + 4 <= columns.end(); j += 4) pass<direct, mirrored, all, 4>(rows, j);
      if constexpr (all_widths<Rows>)
        if (j + 2 <= columns.end()) pass<direct, mirrored, all, 2>(rows, j), j += 2;
      for (; j < columns.end(); ++j) pass<direct, mirrored, all, 1>(rows, j);
    }
  }
  // What the product knows is copied to where no store to c can change it: there it stays in registers over short rows.
  template <bool direct, bool mirrored, bool all, int width>
  void pass(range rows, index_t j) const {
    const product own = *this;
    for (index_t i = rows.start; i < rows.end();) i = own.template row<direct, mirrored, all, width>(i, j);
  }

  // Returns the next row.
  template <bool direct, bool mirrored, bool all, int width>
  [[gnu::always_inline]] index_t row(index_t i, index_t j) const {
    const index_t r = a_.row(i);
    const auto term = [&](index_t column, T value) { return times_signed(value, direct_signs_, b_(column, j)); };
    if constexpr (width == 1 && direct && !mirrored && all && requires { a_.sum(i, term); }) {
      update(c_(r, j), beta_, times(direct_, a_.sum(i, term)));
      return i + 1;
    }
    // By rows it costs more than it saves: the operands beside the matrix take longer than the matrix.
    if constexpr (!by_rows && requires { a_.fetch_row_ahead(i); }) a_.fetch_row_ahead(i);
    // Coordinates of a symmetric matrix would wait for what the mirrored entries of the next rows meet.
    if constexpr (!by_rows && width > 1 && direct && mirrored && !Rows::can_transpose)
      for (int w = 0; w < width; ++w) __builtin_prefetch(b_.at(r + 32, j + w));
    T sums[width] = {}, factors[width];
    if constexpr (mirrored)
      for (int w = 0; w < width; ++w) factors[w] = times(mirrored_, b_(r, j + w));
    const T turned = mirrored ? turned_factor(factors[0], mirrored_sign_) : T{};
    // Entries in any order may be those of a matrix with more rows than c has, of which only the diagonal counts.
    constexpr bool may_lie_outside = direct && !mirrored && !all && !Rows::can_transpose;
    bool found = !may_lie_outside;
    const auto use = [&](index_t column, T value) {
      // Called unlikely, so that the rest follows. Were it laid out after the loop, both ways would jump back to the loop's
      // beginning: processors mix them up where the code stands in some places, and take up to twice as long.
      if (!all && !counted_.holds(r, column)) [[unlikely]]
        return;
      if constexpr (may_lie_outside) found = true;
      const bool once = direct && mirrored && column == r;
      if constexpr (direct) {
        const T signs = once ? diagonal_signs_ : direct_signs_;
        for (int w = 0; w < width; ++w) sums[w] += times_signed(value, signs, b_(column, j + w));
      }
      if (mirrored && !once) {
        // Several columns have no registers for turned factors: single complex numbers take twice as long with them.
        const T own = with_imaginary_sign(value, mirrored_sign_);
        for (int w = 0; w < width; ++w)
          c_(column, j + w) += width == 1 ? times_turned(value, factors[w], turned) : times(own, factors[w]);
      }
    };
    index_t next;
    // Transposed general rows have a loop so short that it is a fifth slower where its end reaches into another line of code.
    // Complex ones never fit in one line, and are a third slower from a line's beginning on.
    if constexpr (!direct && all && all_widths<Rows>)
      next = a_.template for_each<is_complex<T> ? 32 : 64>(i, use);
    else
      next = a_.for_each(i, use);
    if (!all && r < ones_) {
      for (int w = 0; w < width; ++w) {
        if constexpr (direct)
          sums[w] += b_(r, j + w);
        else
          c_(r, j + w) += factors[w];
      }
    }
    if (direct && found)
      for (int w = 0; w < width; ++w) update(c_(r, j + w), beta_, times(direct_, sums[w]));
    return next;
  }

  Rows a_;
  band counted_;
  index_t ones_;
  T direct_, mirrored_, beta_, direct_signs_, diagonal_signs_;
  R mirrored_sign_;
  dense<const T, by_rows> b_;
  dense<T, by_rows> c_;
  usage how_;
};

// The arguments of a product, and which of its functions runs.
enum class runs { any, column, general };
template <class T>
struct operands {
  usage how;
  index_t ones;
  T alpha;
  const T* b;
  index_t ldb;
  T beta;
  T* c;
  index_t ldc;
};

template <class T>
symmetric_kind<T> symmetric_kind_of(const operands<T>& o) {
  const auto sign = [](bool conjugated) { return conjugated ? real_of<T>{-1} : real_of<T>{1}; };
  const usage& how = o.how;
  return {how.counted.lowest >= 0,
          how.counted.holds(0, 0),
          how.ones ? o.ones : 0,
          how.negate_direct ? -o.alpha : o.alpha,
          how.negate_mirrored ? -o.alpha : o.alpha,
          sign(how.conjugate_direct),
          sign(how.conjugate_mirrored),
          sign(how.conjugate_diagonal)};
}
// False where the general way is faster: there four columns that lie one behind the other share a pass over the matrix. Two of
// real numbers win by that, too; complex ones of double precision fill the registers, and never do.
template <bool by_rows, class T, class I>
bool run_symmetric(const csr_rows<T, I>& a, const operands<T>& o, range rows, range columns) {
  const symmetric_kind<T> kind = symmetric_kind_of(o);
  if constexpr (by_rows) {
    multiply_symmetric_by_rows(a, kind, rows, columns, o.b, o.ldb, o.c, o.ldc);
    return true;
  }
  constexpr index_t fewest = is_complex<T> ? 4 : 2;
  if (sizeof(T) <= 8 && columns.length >= fewest) return false;
  for (index_t j = columns.start; j < columns.end(); ++j)  // a vector stands alike by rows
    multiply_symmetric_by_rows(a, kind, rows, {0, 1}, o.b + j * o.ldb, 1, o.c + j * o.ldc, 1);
  return true;
}

template <runs which, bool by_rows, class Rows, class T>
[[gnu::noinline]] void run_product(const Rows& a, const operands<T>& o, range rows, range columns) {
  if constexpr (which != runs::general && requires { run_symmetric<by_rows>(a, o, rows, columns); })
    if (o.how.both() && run_symmetric<by_rows>(a, o, rows, columns)) return;
  if constexpr ((by_rows || is_complex<T>) &&
                requires { multiply_transposed_by_rows(a, rows, columns, o.alpha, {}, o.b, o.ldb, o.c, o.ldc); })
    if (o.how.as_transposed()) {
      const real_of<T> sign = o.how.conjugate_mirrored ? -1 : 1;
      if constexpr (by_rows) return multiply_transposed_by_rows(a, rows, columns, o.alpha, sign, o.b, o.ldb, o.c, o.ldc);
      if (columns.length == 1)  // a vector stands alike by rows
        return multiply_transposed_by_rows(a, rows, {0, 1}, o.alpha, sign, o.b + columns.start * o.ldb, 1,
                                           o.c + columns.start * o.ldc, 1);
    }
  if constexpr (!by_rows && requires { multiply_general_entries(a, rows, o.alpha, o.b, o.c); })
    if (columns.length == 1 && o.how.as_stored() && o.beta == T{1})
      return multiply_general_entries(a, rows, o.alpha, o.b + columns.start * o.ldb, o.c + columns.start * o.ldc);
  if constexpr (!by_rows && requires { multiply_general_vector(a, rows, o.alpha, o.b, o.beta, o.c); })
    if (columns.length == 1 && o.how.as_stored())
      return multiply_general_vector(a, rows, o.alpha, o.b + columns.start * o.ldb, o.beta, o.c + columns.start * o.ldc);
  // One column has a way of its own.
  if constexpr (!by_rows && which != runs::column &&
                requires { multiply_general_by_columns(a, rows, columns, o.alpha, o.b, o.ldb, o.beta, o.c, o.ldc); })
    if (columns.length > 1 && o.how.as_stored()) {
      const range pairs{columns.start, columns.length / 2 * 2};
      multiply_general_by_columns(a, rows, pairs, o.alpha, o.b, o.ldb, o.beta, o.c, o.ldc);
      columns = {pairs.end(), columns.length - pairs.length};
    }
  const product<Rows, by_rows> p(a, o.how, o.ones, o.alpha, o.b, o.ldb, o.beta, o.c, o.ldc);
  if constexpr (which == runs::any)
    p.run(rows, columns);
  else if constexpr (which == runs::column)
    p.run_column(rows, columns.start);
  else
    p.run_general(rows, columns);
}

// The same with long rows in pieces.
template <runs which, bool by_rows, class Rows, class T>
void multiply_pieces(const Rows& a, const operands<T>& o, range rows, range columns) {
  const auto lines = a.lines(rows);
  if (!lines.has_long_line()) return run_product<which, by_rows>(a, o, rows, columns);
  for_each_pass<by_rows>(columns, [&](range some_columns) {
    cut_long_lines(lines, [&](const auto& some) {
      const range all = a.rows_in(some.lines);
      const index_t start = std::max(all.start, rows.start);
      const range part{start, std::min(all.end(), rows.end()) - start};
      if (some.begins && some.is_complete) return run_product<which, by_rows>(a, o, part, some_columns);
      operands<T> own = o;
      if (!some.begins) own.beta = T{1}, own.ones = 0;
      run_product<which, by_rows>(a.with(some), own, part, some_columns);
    });
  });
}

// Whatever entries add to, no sum gets long.
template <runs which = runs::any, bool by_rows, class Rows, class T>
void multiply(const Rows& a, const operands<T>& o, range rows, range columns) {
  constexpr bool in_any_order = !Rows::can_transpose;
  const auto add = [&](range part, range some_columns) {
    if constexpr (in_any_order) {
      Rows own = a;
      own.count = part.end();  // neighbours make a row, which may go on behind the part
      run_product<which, by_rows>(own, o, part, some_columns);
    } else {
      multiply_pieces<which, by_rows>(a, o, part, some_columns);
    }
  };
  if ((!o.how.mirrored && !in_any_order) || rows.length < frequent_places::fewest_lines) return add(rows, columns);
  const frequent_places often(rows, [&](index_t i, const auto& note) {
    Rows own = a;
    if constexpr (in_any_order)
      own.count = i + 1;
    else if (a.lines({i, 1}).may_be_long())
      return;  // it says nothing about the others
    own.for_each(i, [&](index_t column, T) {
      if (!o.how.counted.holds(a.row(i), column)) return;
      if (o.how.mirrored) note(column);
      if (in_any_order && o.how.direct) note(a.row(i));
    });
  });
  const dense<T, by_rows> c{o.c, o.ldc};
  for_each_pass<by_rows>(columns, [&](range some) {
    add_in_slices<T>(
        rows, often, some.length, [&](range part) { add(part, some); },
        [&](index_t row, index_t j) { return c.at(row, some.start + j); });
  });
}

}  // namespace nuq::sparse
