#include "direct_solver/refinement/accuracy.hpp"

#include "direct_solver/refinement/sums.hpp"
#include "direct_solver/solve/strip.hpp"
#include "platform/kernels/blas/processor_clones.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq::solver {
namespace {

// Wide vectors can't be returned where some processors have none.
template <class N>
NUQ_INLINE_IN_CLONES void make_positive(N& x) {
  if constexpr (std::is_floating_point_v<N>) {
    x = std::abs(x);
  } else {
    x = x < 0 ? -x : x;
  }
}
template <class N>
NUQ_INLINE_IN_CLONES void raise(N& largest, const N& x) {
  largest = largest < x ? x : largest;
}

// Of complex numbers the parts' sizes are added up: that is within a factor of 1.5 of their own, and needs no root.
template <class T, class N>
NUQ_INLINE_IN_CLONES void find_size(const strip<T, N>& x, N& size) {
  size = x.part[0];
  make_positive(size);
  if constexpr (is_complex<T>) {
    N imaginary = x.part[1];
    make_positive(imaginary);
    size += imaginary;
  }
}

template <class T, class N>
struct row_sums {
  strip<T, N> rest;  // b less the products, without b at first
  N terms;

  NUQ_INLINE_IN_CLONES void add(const T* value, real_of<T> sign, const strip<T, N>& x, const N& size_of_x) {
    subtract_product(rest, value, x, sign);
    real_of<T> factor_size;
    find_size(*reinterpret_cast<const strip<T, real_of<T>>*>(value), factor_size);
    terms += factor_size * size_of_x;
  }
  NUQ_INLINE_IN_CLONES void add(const row_sums& other) {
    for (int p = 0; p < rest.parts; ++p) rest.part[p] += other.rest.part[p];
    terms += other.terms;
  }
};

// Of some columns side by side.
template <class N>
struct column_sums {
  N rest, b;                      // squares
  N largest_rest, largest_terms;  // of a row
  N excess;                       // of a row's rest, where one has more than its own terms allow
};

template <class T, class N>
NUQ_INLINE_IN_CLONES void take_row(column_sums<N>& sums, const row_sums<T, N>& row, const strip<T, N>& b) {
  strip<T, N> rest = row.rest;
  for (int p = 0; p < rest.parts; ++p) {
    rest.part[p] += b.part[p];
    sums.rest += rest.part[p] * rest.part[p];
    sums.b += b.part[p] * b.part[p];
  }
  N size, size_of_b;
  find_size(rest, size);
  find_size(b, size_of_b);
  size_of_b += row.terms;
  raise(sums.largest_rest, size);
  raise(sums.largest_terms, size_of_b);
  size -= rounding_limits::of_own * size_of_b;
  raise(sums.excess, size);
}

// Vectors side by side, whose sizes are found where they are needed.
template <class T, class N>
struct measured_rows {
  const strip<T, N>* x;

  NUQ_INLINE_IN_CLONES void add(row_sums<T, N>& sums, const T* value, real_of<T> sign, std::int64_t row) const {
    N size;
    find_size(x[row], size);
    sums.add(value, sign, x[row], size);
  }
};
// Or those that have them already.
template <class T, class N>
struct rows_with_sizes {
  const strip<T, N>*x, *sizes;

  NUQ_INLINE_IN_CLONES void add(row_sums<T, N>& sums, const T* value, real_of<T> sign, std::int64_t row) const {
    sums.add(value, sign, x[row], sizes[row].part[0]);
  }
};

// take(row, its sums) for all rows. `waiting`: for each row what others give it, at first 0; not used where entries count in
// their own rows alone.
template <bool has_own, bool has_mirrored, class T, class I, class N, class Rows, class Take>
NUQ_INLINE_IN_CLONES void take_rows(const accuracy_check<T, I>& a, const Rows& x, row_sums<T, N>* waiting, const Take& take) {
  for (std::int64_t i = 0; i < a.n; ++i) {
    row_sums<T, N> own = {};
    if constexpr (has_own && has_mirrored) own = waiting[i];  // a triangle's rows above have all given theirs
    I e = a.start[i] - 1;
    const I end = a.start[i + 1] - 1;
    if constexpr (!has_mirrored) {
      constexpr I long_row = 16;
      if (end - e >= long_row) {
        row_sums<T, N> others[3] = {};  // a single sum would wait for itself
        for (; e + 4 <= end; e += 4) {
          x.add(own, a.values + e, a.sign_of_own, a.columns[e] - 1);
          for (int k = 0; k < 3; ++k) x.add(others[k], a.values + e + k + 1, a.sign_of_own, a.columns[e + k + 1] - 1);
        }
        for (const row_sums<T, N>& other : others) own.add(other);
      }
    }
    for (; e < end; ++e) {
      const std::int64_t column = a.columns[e] - 1;
      if constexpr (has_own) x.add(own, a.values + e, a.sign_of_own, column);
      if constexpr (has_mirrored) {
        if (!has_own || column != i) x.add(waiting[column], a.values + e, a.sign_of_mirrored, i);
      }
    }
    if constexpr (has_own) take(i, own);
  }
  if constexpr (!has_own)
    for (std::int64_t i = 0; i < a.n; ++i) take(i, waiting[i]);
}
template <class T, class I, class N, class Rows, class Take>
NUQ_INLINE_IN_CLONES void take_matrix(const accuracy_check<T, I>& a, const Rows& x, row_sums<T, N>* waiting, const Take& take) {
  if (!a.has_mirrored) return take_rows<true, false>(a, x, waiting, take);
  a.has_own ? take_rows<true, true>(a, x, waiting, take) : take_rows<false, true>(a, x, waiting, take);
}

// Compiled for several processors, whose marks follow a declaration without them.
#define NUQ_LOOK_THROUGH(T, I, N)                                                                                              \
  void look_through(const accuracy_check<T, I>& a, const strip<T, N>* b, const strip<T, N>* x, row_sums<T, N>* waiting,        \
                    column_sums<N>& sums);                                                                                     \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void look_through(const accuracy_check<T, I>& a, const strip<T, N>* b, \
                                                                          const strip<T, N>* x, row_sums<T, N>* waiting,       \
                                                                          column_sums<N>& sums) {                              \
    take_matrix(a, measured_rows<T, N>{x}, waiting,                                                                            \
                [&](std::int64_t i, const row_sums<T, N>& row) __attribute__((always_inline)) { take_row(sums, row, b[i]); }); \
  }                                                                                                                            \
  void find_sums(const accuracy_check<T, I>& a, const rows_with_sizes<T, N>& x, row_sums<T, N>* sums);                         \
  [[clang::min_vector_width(512)]] NUQ_PROCESSOR_CLONES void find_sums(const accuracy_check<T, I>& a,                          \
                                                                       const rows_with_sizes<T, N>& x, row_sums<T, N>* sums) { \
    take_matrix(a, x, sums, [&](std::int64_t i, const row_sums<T, N>& row) __attribute__((always_inline)) { sums[i] = row; }); \
  }
#define NUQ_LOOK_THROUGH_ONE_AND_SEVERAL(T, I) \
  NUQ_LOOK_THROUGH(T, I, double)               \
  NUQ_LOOK_THROUGH(T, I, strip_numbers<T>::type)
NUQ_EACH_WIDE_MATRIX(NUQ_LOOK_THROUGH_ONE_AND_SEVERAL)

// Large rests, and squares that may have left the range of numbers, need a longer look. Where x fades away there are rows whose
// numbers have no digits any more.
bool is_right(const column_sums<double>& column, const rounding_limits& limits) {
  constexpr double usual_rest = 1.5e-8, underflow_rest = 1e-290;
  return column.b > 1e-180 && column.b < 1e180 && column.rest <= usual_rest * usual_rest * column.b &&
         column.excess <= underflow_rest && column.largest_rest <= limits.of_largest * column.largest_terms;
}

template <class N, class T, class I>
void look_at(const accuracy_check<T, I>& a, const strip<T, N>* b, const strip<T, N>* x, std::int64_t count, bool* is_exact) {
  const work_array<row_sums<T, N>> waiting = make_work<row_sums<T, N>>(a.has_mirrored ? a.n : 0);
  if (!waiting) return;
  if (a.has_mirrored) std::fill_n(waiting.get(), a.n, row_sums<T, N>{});
  column_sums<N> sums = {};
  look_through(a, b, x, waiting.get(), sums);
  const auto of = [](const N& numbers, std::int64_t column) { return reinterpret_cast<const double*>(&numbers)[column]; };
  for (std::int64_t j = 0; j < count; ++j) {
    is_exact[j] = is_right(
        {of(sums.rest, j), of(sums.b, j), of(sums.largest_rest, j), of(sums.largest_terms, j), of(sums.excess, j)}, a.limits);
  }
}

// Whether the product alone tells that one solution is exact: the terms of a row are at least as large as what they add up to
// and as the diagonal's, with which a triangle's row begins.
template <class T, class I>
bool is_exact_beside_b(const accuracy_check<T, I>& a, const strip<T, real_of<T>>* b, const T* x) {
  using row = strip<T, real_of<T>>;
  const work_array<T> product = make_work<T>(a.n);
  if (!product) return false;
  multiply(a.letters, a.n, a.start, a.columns, a.values, 1, x, T(0), product.get());
  column_sums<double> sums = {};
  for (std::int64_t i = 0; i < a.n; ++i) {
    const T taken = -product[i];
    const I first = a.start[i] - 1;
    const bool is_diagonal = a.start[i] < a.start[i + 1] && a.columns[first] == i + 1;
    const real_of<T> diagonal_term = is_diagonal ? abs1(a.values[first]) * abs1(x[i]) : 0;
    take_row(sums, row_sums<T, real_of<T>>{reinterpret_cast<const row&>(taken), diagonal_term}, b[i]);
  }
  return is_right(sums, a.limits);
}

// Of some columns side by side, to where these stand one behind the other. `sums` is room for them.
template <class N, class T, class I>
void add_up(const accuracy_check<T, I>& a, const rows_with_sizes<T, N>& x, row_sums<T, N>* sums, std::int64_t count, T* y,
            T* terms) {
  std::fill_n(sums, a.n, row_sums<T, N>{});
  find_sums(a, x, sums);
  for (std::int64_t i = 0; i < a.n; ++i) {
    for (std::int64_t j = 0; j < count; ++j) {
      y[j * a.n + i] = -sums[i].rest.at(static_cast<int>(j));
      terms[j * a.n + i] = reinterpret_cast<const double*>(&sums[i].terms)[j];
    }
  }
}

template <class T>
void copy_strips(std::int64_t n, const T* columns, std::int64_t count, strip<T>* to) {
  const auto from = strip_columns(columns, count, n);
  for (std::int64_t i = 0; i < n; ++i)
    for (int j = 0; j < strip<T>::width; ++j) to[i].set(j, from[j][i]);
}

}  // namespace

template <class T, class I>
accuracy_check<T, I>::accuracy_check(const kept_system<I>& system, transposition op, const T* values)
    : letters(system.record.kind, op),
      n(system.record.scalar_order),
      start(system.start.data()),
      columns(system.columns.data()),
      values(values) {
  const bool is_whole = is_unsymmetric(system.record.kind), is_hermitian = conj_sign(system.record.kind) < 0;
  has_own = !is_whole || op == transposition::none;
  has_mirrored = !is_whole || !has_own;
  const bool conjugates = op == (is_hermitian ? transposition::transposed : transposition::conjugate_transposed);
  sign_of_own = conjugates ? -1 : 1;
  sign_of_mirrored = conjugates != is_hermitian ? -1 : 1;
  I longest = 0;
  for (std::int64_t i = 0; i < n; ++i) longest = std::max(longest, start[i + 1] - start[i]);
  limits.allow_rows_of(longest);
}

// visit(room, first column, columns) for as many columns as a strip has, on threads of their own, each with room for some
// strips of all rows. False: no memory.
template <class T, class I>
template <class Visit>
bool accuracy_check<T, I>::each_strip(int threads, std::int64_t count, std::int64_t strips_of_room, const Visit& visit) const {
  constexpr std::int64_t width = strip<T>::width, most_rows = 1 << 22;  // copied at once: each takes up to 128 bytes
  const std::int64_t strips = (count + width - 1) / width;
  const double bytes = static_cast<double>(start[n]) * static_cast<double>(2 * count * sizeof(T));
  threads = static_cast<int>(std::min<std::int64_t>(
      {paying_threads(threads, 0, bytes), strips, std::max<std::int64_t>(most_rows / (strips_of_room * n), 1)}));
  const work_array<strip<T>> rooms = make_work<strip<T>>(strips_of_room * threads * n);
  if (!rooms) return false;
  run_team(threads, [&](int rank, int size) {
    for (std::int64_t first = rank * width; first < count; first += size * width)
      visit(rooms.get() + strips_of_room * rank * n, first, std::min(width, count - first));
  });
  return true;
}

template <class T, class I>
void accuracy_check<T, I>::run(int threads, std::int64_t count, const T* b, const T* x, bool* is_exact) const {
  std::fill_n(is_exact, count, false);  // and so it stays without memory
  if (count == 1) {
    // A triangle gives two rows of each entry, which takes much longer than its product.
    constexpr std::int64_t few_entries = 1000;
    using row = strip<T, real_of<T>>;
    const row* const own_b = reinterpret_cast<const row*>(b);
    if (has_mirrored && start[n] > few_entries && is_exact_beside_b(*this, own_b, x)) {
      *is_exact = true;
    } else {
      look_at(*this, own_b, reinterpret_cast<const row*>(x), 1, is_exact);
    }
    return;
  }
  each_strip(threads, count, 2, [&](strip<T>* room, std::int64_t first, std::int64_t columns) {
    copy_strips(n, b + first * n, columns, room);
    copy_strips(n, x + first * n, columns, room + n);
    look_at(*this, room, room + n, columns, is_exact + first);
  });
}

template <class T, class I>
bool accuracy_check<T, I>::multiply_with_terms(int threads, std::int64_t count, const T* x, const T* sizes, T* y,
                                               T* terms) const {
  if (count == 1) {
    using row = strip<T, real_of<T>>;
    const work_array<row_sums<T, real_of<T>>> sums = make_work<row_sums<T, real_of<T>>>(n);
    if (!sums) return false;
    add_up(*this, {reinterpret_cast<const row*>(x), reinterpret_cast<const row*>(sizes)}, sums.get(), 1, y, terms);
    return true;
  }
  static_assert(sizeof(row_sums<T, typename strip_numbers<T>::type>) <= 2 * sizeof(strip<T>));
  return each_strip(threads, count, 4, [&](strip<T>* room, std::int64_t first, std::int64_t columns) {
    copy_strips(n, x + first * n, columns, room);
    copy_strips(n, sizes + first * n, columns, room + n);
    add_up(*this, {room, room + n}, reinterpret_cast<row_sums<T, typename strip_numbers<T>::type>*>(room + 2 * n), columns,
           y + first * n, terms + first * n);
  });
}

#define NUQ_ACCURACY_CHECK(T, I) template class accuracy_check<T, I>;
NUQ_EACH_WIDE_MATRIX(NUQ_ACCURACY_CHECK)

}  // namespace nuq::solver
