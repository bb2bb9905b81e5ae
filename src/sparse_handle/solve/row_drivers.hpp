#pragma once

#include "blas/times.hpp"
#include "sparse_blas/slices.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/solve/levels.hpp"

// Drivers of solves with sorted rows as they are stored, and with what provide_usable_diagonal has left beside them.
namespace nuq {

// Where the diagonal stands in each row. Only analyses of diagonals leave that on the record: `found` has it otherwise. Null
// when memory is short.
template <class T, class I>
const I* diagonal_positions(I rows, I base, const I* columns, const I* starts, const I* ends,
                            const diagonal_data<T, I>& diagonal, work_array<I>& found) {
  if (diagonal.diagonal_position) return diagonal.diagonal_position.get();
  found = find_diagonal_positions(line_view<T, I>{rows, rows, base, 1, starts, ends, columns, nullptr}, diagonal);
  return found.get();
}

// Level by level, on a team.
template <bool upper>
struct level_solve {
  template <class T, class I>
  static int solve(I rows, const T* values, const I* columns, const I* starts, const I* ends, const T* x, T* y, int unit_code,
                   I base, const triangular_structure<I>* levels, const diagonal_data<T, I>* diagonal, T alpha) {
    if (!levels) return NUQ_SPARSE_INTERNAL;
    const bool unit = unit_code == NUQ_SPARSE_UNIT;
    const auto kernel = upper ? sparse_kernel::csr_ntu_sv_ker<T, I> : sparse_kernel::csr_ntl_sv_ker<T, I>;
    work_array<I> found;
    const I* const positions =
        upper || unit ? diagonal->lower_end.get() : diagonal_positions(rows, base, columns, starts, ends, *diagonal, found);
    if (rows > 0 && !positions) return NUQ_SPARSE_NO_MEMORY;
    const int threads = paying_for<T, I>(nuq_serv_get_max_threads(), entries_about(starts, ends, levels->rows) / 2);
    solve_by_levels(*levels, upper, threads, [&](I at, const I* order) {
      kernel(unit, at, values, columns, upper ? ends : starts, order, positions, x, y, base, alpha);
    });
    return NUQ_SPARSE_SUCCESS;
  }
};

template <bool conjugated>
struct diagonal_solve {
  template <class T, class I>
  static int solve(I rows, const T* values, const I* columns, const I* starts, const I* ends, const T* x, T* y, int unit_code,
                   I base, const diagonal_data<T, I>* diagonal, T alpha) {
    const bool unit = unit_code == NUQ_SPARSE_UNIT;
    const auto kernel = conjugated ? sparse_kernel::csr_ctd_sv_ker<T, I> : sparse_kernel::csr_ntd_sv_ker<T, I>;
    work_array<I> found;
    const I* const positions =
        unit ? diagonal->lower_end.get() : diagonal_positions(rows, base, columns, starts, ends, *diagonal, found);
    if (rows > 0 && !positions) return NUQ_SPARSE_NO_MEMORY;
    run_team(paying_for<T, I>(nuq_serv_get_max_threads(), rows), [&](int rank, int size) {
      const range own = split::proportional(rows, size, rank);
      for (index_t row = own.start; row < own.end(); ++row)
        kernel(unit, static_cast<I>(row), values, columns, starts, positions, x, y, base, alpha);
    });
    return NUQ_SPARSE_SUCCESS;
  }
};

// One thread, from the first row on or from the last one back; y may be x.
template <bool forward, bool unit>
struct row_sweep {
  template <class T, class I>
  static int solve(const storage_record<T, I>* record, const diagonal_data<T, I>* diagonal, const T* x, T* y, T alpha) {
    const some_lines<I> all{record->starts.get(), record->ends(), {0, record->rows}};
    const auto solve_rows = [&]<bool may_be_long>(range rows) { solve<may_be_long>(*record, *diagonal, rows, x, y, alpha); };
    if (all.may_be_long())
      for_each_block(all.lines, 256, !forward, [&](range rows) {
        some_lines<I>{all.starts, all.ends, rows}.may_be_long() ? solve_rows.template operator()<true>(rows)
                                                                : solve_rows.template operator()<false>(rows);
      });
    else
      solve_rows.template operator()<false>(all.lines);
    return NUQ_SPARSE_SUCCESS;
  }

 private:
  template <bool may_be_long, class T, class I>
  [[gnu::noinline]] static void solve(const storage_record<T, I>& record, const diagonal_data<T, I>& diagonal, range rows,
                                      const T* x, T* y, T alpha) {
    const index_t base = record.base;
    const I *const starts = record.starts.get(), *const ends = record.ends(), *const columns = record.indices.get();
    const T* const values = record.values.get();
    for (index_t i = 0; i < rows.length; ++i) {
      const index_t row = forward ? rows.start + i : rows.end() - 1 - i;
      T sum{};
      // The entry next to the diagonal comes last: it is the one whose unknown was found last.
      if constexpr (forward) {
        add_terms<may_be_long>(starts[row] - base, diagonal.lower_end[row], sum,
                               [=](T& s, index_t p) { s += times(values[p], y[columns[p] - base]); });
      } else {
        index_t first = diagonal.lower_end[row], p = ends[row] - base - 1;
        const auto add = [&](T& s, index_t at) { s += times(values[at], y[columns[at] - base]); };
        if constexpr (may_be_long) {
          while (first <= p && columns[first] - base == row) ++first;
          add_terms(0, p + 1 - first, sum, [&](T& s, index_t i) { add(s, p - i); });
        } else {
          // Faster than to look for the last one. As in add_terms, it matters where the loop's code begins.
          [[clang::code_align(32)]] for (; p >= first && columns[p] - base != row; --p)
            add(sum, p);
        }
      }
      const T rest = times(alpha, x[row]) - sum;
      y[row] = unit ? rest : times(rest, diagonal.diagonal_values[row]);
    }
  }
};

}  // namespace nuq
