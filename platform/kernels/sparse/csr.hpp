#pragma once

#include "platform/kernels/sparse/in_registers/general_by_rows.hpp"
#include "platform/kernels/sparse/products.hpp"
#include "platform/kernels/sparse/solves.hpp"

// The kernels of CSR matrices: one function for each family of names, with the family's arguments behind the form that the name
// says (names/one_type.hpp). So all names of a family share one function and its loops.
namespace nuq::sparse {

template <class T, class I>
csr_rows<T, I> csr_matrix(index_t m, const T* values, const I* columns, const I* starts, const I* ends, index_t base) {
  return {values, columns, starts, ends, base, m > 0 ? index_t{starts[0]} : 0};
}

// A range of the caller's counts from 1 and includes its last index.
template <class I>
range range_from(const I* first, const I* last) {
  return {*first - 1, std::max<index_t>(index_t{*last} - *first + 1, 0)};
}

// Products that only add to rows of the range write nothing else, because other threads write the other rows of y. All others
// write all k elements, also for an empty range: the caller has given them an output of their own.
template <class T, class I>
void multiply_vector(const usage& how, csr_rows<T, I> a, range rows, bool shared_output, index_t m, index_t k, T alpha,
                     const T* x, T* y, T beta) {
  if (!shared_output) dense<T, false>{y, k}.scale(beta, k, 0, 1), beta = T{1};
  multiply<runs::any, false>(a, operands<T>{how, std::min(m, k), alpha, x, 0, beta, y, 0}, rows, {0, 1});
}

template <class T, class I>
[[gnu::noinline]] void csr_mv_range(const form& f, const I* first, const I* last, const I* m, const I* k, const T* alpha,
                                    const T* values, const I* columns, const I* starts, const I* ends, const T* x, T* y,
                                    const T* beta) {
  const usage how = usage_of(f);
  auto a = csr_matrix(*m, values, columns, starts, ends, f.base);
  range rows = range_from(first, last);
  // Threads that share an upper triangle pass x and y from their first row on.
  if (f.operation == 'n' && f.kind == 's' && f.upper && !f.unit) {
    a.starts += rows.start, a.ends += rows.start, a.base += rows.start;
    rows.start = 0;
  }
  multiply_vector(how, a, rows, !how.mirrored, *m, *k, *alpha, x, y, *beta);
}

template <class T, class I>
[[gnu::noinline]] void csr_mv(const form& f, const I* m, const I* k, const T* alpha, const T* values, const I* columns,
                              const I* starts, const I* ends, const T* x, T* y, const T* beta) {
  multiply_vector(usage_of(f), csr_matrix(*m, values, columns, starts, ends, f.base), {0, *m}, false, *m, *k, *alpha, x, y,
                  *beta);
}

// Calls body(std::true_type) for dense matrices by rows, with std::false_type for those by columns.
template <class Body>
void by_layout(const form& f, const Body& body) {
  if (f.layout == 'c')
    body(std::true_type{});
  else
    body(std::false_type{});
}

template <bool by_rows, class T, class I>
void multiply_matrix(const usage& how, csr_rows<T, I> a, range rows, range columns, index_t m, index_t k, T alpha, const T* b,
                     index_t ldb, T* c, index_t ldc, T beta) {
  if (how.mirrored) {
    dense<T, by_rows>{c, ldc}.scale(beta, how.direct ? m : k, columns.start, columns.length);
    beta = T{1};
  }
  if constexpr (by_rows)
    if (how.as_stored()) return multiply_general_by_rows(a, rows, columns, alpha, b, ldb, beta, c, ldc);
  multiply<runs::any, by_rows>(a, operands<T>{how, std::min(m, k), alpha, b, ldb, beta, c, ldc}, rows, columns);
}

// The range counts columns, but rows for a general matrix with operands by rows.
template <class T, class I>
[[gnu::noinline]] void csr_mm_range(const form& f, const I* first, const I* last, const I* m, const I* n, const I* k,
                                    const T* alpha, const T* values, const I* columns, const I* starts, const I* ends,
                                    const T* b, const I* ldb, T* c, const I* ldc, const T* beta) {
  const usage how = usage_of(f);
  const bool of_rows = f.kind == 'g' && f.layout == 'c' && !how.mirrored;
  const range part = range_from(first, last), all_rows{0, *m}, all_columns{0, *n};
  by_layout(f, [&](auto by_rows) {
    multiply_matrix<by_rows>(how, csr_matrix(*m, values, columns, starts, ends, f.base), of_rows ? part : all_rows,
                             of_rows ? all_columns : part, *m, *k, *alpha, b, *ldb, c, *ldc, *beta);
  });
}

template <class T, class I>
[[gnu::noinline]] void csr_mm(const form& f, const I* m, const I* n, const I* k, const T* alpha, const T* values,
                              const I* columns, const I* starts, const I* ends, const T* b, const I* ldb, T* c, const I* ldc,
                              const T* beta) {
  by_layout(f, [&](auto by_rows) {
    multiply_matrix<by_rows>(usage_of(f), csr_matrix(*m, values, columns, starts, ends, f.base), {0, *m}, {0, *n}, *m, *k,
                             *alpha, b, *ldb, c, *ldc, *beta);
  });
}

// Where columns lie one behind the other, each entry meets places that are far apart. Bringing them side by side and back takes
// as long as that costs with some entries a row: more where the diagonal is ones, as such rows are done without a division. It
// pays above that, as long as the columns stay in the caches and the last row ends with its diagonal: so solve_usual_rows takes
// them. False where that isn't so, or without memory for it.
template <class T, class I>
bool solve_side_by_side(const csr_rows<T, I>& a, const form& f, index_t order, range columns, T* c, index_t ldc) {
  constexpr index_t fewest = is_complex<T> ? 4 : 8, cached = (index_t{1} << 24) / sizeof(T);
  if (f.kind == 'd' || columns.length < fewest || order < 1 || order * fewest > cached) return false;
  const index_t entries = a.ends[order - 1] - a.origin;
  const index_t width = std::min(columns.length, std::clamp<index_t>(cached / order, fewest, 128 / sizeof(T)));
  const index_t shortest = (f.unit ? 64 : 32) / std::min<index_t>(width, 8);
  if (entries < shortest * order || a.columns[entries - 1] - a.base != order - 1) return false;
  const work_array<T> turned = make_work<T>(order * width);
  if (!turned) return false;
  for_each_block(columns, width, false, [&](range some) {
    const auto for_each_element = [&](const auto& body) {
      for_each_block({0, order}, 64 / sizeof(T), false, [&](range rows) {
        for (index_t j = 0; j < some.length; ++j)
          for (index_t i = rows.start; i < rows.end(); ++i) body(turned[i * some.length + j], c[i + (some.start + j) * ldc]);
      });
    };
    for_each_element([](T& to, const T& from) { to = from; });
    solve<csr_rows<T, I>, true>(a, f, T{1}, turned.get(), some.length, true).run(order, {0, some.length});
    for_each_element([](const T& from, T& to) { to = from; });
  });
  return true;
}

// Callers multiply by alpha before a triangular solve, but leave that to the solve with a diagonal.
template <class T, class I>
[[gnu::noinline]] void csr_sm_range(const form& f, const I* first, const I* last, const I* m, const I* n, const T* alpha,
                                    const T* values, const I* columns, const I* starts, const I* ends, T* c, const I* ldc,
                                    const I* other_base) {
  const auto a = csr_matrix(*m, values, columns, starts, ends, *other_base ? 1 - f.base : f.base);
  const range part = range_from(first, last);
  form own = f;
  if (*n == 1 && *ldc == 1) own.layout = 'f';  // a vector stands alike by rows
  if (*n > 1 && own.layout == 'f' && solve_side_by_side(a, own, *m, part, c, *ldc)) return;
  by_layout(own, [&](auto by_rows) {
    solve<csr_rows<T, I>, by_rows>(a, f, f.kind == 'd' ? *alpha : T{1}, c, *ldc, *n > 1).run(*m, part);
  });
}

template <class T, class I>
[[gnu::noinline]] void csr_sv(const form& f, const I* m, const T* alpha, const T* values, const I* columns, const I* starts,
                              const I* ends, T* y) {
  solve<csr_rows<T, I>, false>(csr_matrix(*m, values, columns, starts, ends, f.base), f, f.kind == 'd' ? *alpha : T{1}, y, 0)
      .run(*m, {0, 1});
}

}  // namespace nuq::sparse
