// Products of sparse matrices with a sparse result: A B, the upper half of A A' or A'A, and A B A' or A'B A with a symmetric B.

#include "blas/round_up.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/sparse_products/drivers.hpp"
#include "sparse_handle/sparse_products/filled_columns.hpp"
#include "sparse_handle/sparse_products/filled_lines.hpp"
#include "sparse_handle/sparse_products/two_stage.hpp"
#include "sparse_handle/storage/general_copy.hpp"

namespace nuq {
namespace {

// The kernels that fill in rows, by what they fill in (filling), or by whether A's and B's blocks stand by columns; `_values`
// fills in the values alone.
template <class T, class I>
struct fills {
  static constexpr family::handle::spmm_fill<T, I>* spmm[] = {sparse_kernel::csr__g_n_spmm_notr_row<T, I>,
                                                              sparse_kernel::csr__g_n_spmm_notr_row_pattern<T, I>,
                                                              sparse_kernel::csr__g_n_spmm_notr_row_values<T, I>};
  static constexpr family::handle::bsr_spmm_fill<T, I>* bsr_spmm[2][2] = {
      {sparse_kernel::bsr__g_n_spmm_notr_row_rrr<T, I>, sparse_kernel::bsr__g_n_spmm_notr_row_rcr<T, I>},
      {sparse_kernel::bsr__g_n_spmm_notr_row_crr<T, I>, sparse_kernel::bsr__g_n_spmm_notr_row_ccc<T, I>}};
  static constexpr family::handle::bsr_spmm_fill<T, I>* bsr_spmm_values[2][2] = {
      {sparse_kernel::bsr__g_n_spmm_notr_row_rrr_values<T, I>, sparse_kernel::bsr__g_n_spmm_notr_row_rcr_values<T, I>},
      {sparse_kernel::bsr__g_n_spmm_notr_row_crr_values<T, I>, sparse_kernel::bsr__g_n_spmm_notr_row_ccc_values<T, I>}};
  static constexpr family::handle::bsr_syrk_fill<T, I>* bsr_syrk[] = {sparse_kernel::bsr__g_n_syrk_notr_rr<T, I>,
                                                                      sparse_kernel::bsr__g_n_syrk_notr_cc<T, I>};
  static constexpr family::handle::sypr_fill<T, I>* sypr[] = {sparse_kernel::csr__g_n_sypr_notr_row<T, I>,
                                                              sparse_kernel::csr__g_n_sypr_notr_row_pattern<T, I>,
                                                              sparse_kernel::csr__g_n_sypr_notr_row_values<T, I>};
  static constexpr family::handle::bsr_sypr_fill<T, I>* bsr_sypr[2][2] = {
      {sparse_kernel::bsr__g_n_sypr_notr_rr<T, I>, sparse_kernel::bsr__g_n_sypr_notr_rc<T, I>},
      {sparse_kernel::bsr__g_n_sypr_notr_cr<T, I>, sparse_kernel::bsr__g_n_sypr_notr_cc<T, I>}};
  static constexpr family::handle::bsr_sypr_fill<T, I>* bsr_sypr_values[2][2] = {
      {sparse_kernel::bsr__g_n_sypr_notr_rr_values<T, I>, sparse_kernel::bsr__g_n_sypr_notr_rc_values<T, I>},
      {sparse_kernel::bsr__g_n_sypr_notr_cr_values<T, I>, sparse_kernel::bsr__g_n_sypr_notr_cc_values<T, I>}};
};

constexpr bool is_layout(index_t code) { return code == 0 || code == 1; }

// Whether the operands are blocks; without them a block is one element.
template <class I>
struct block_form {
  bool blocks;
  I a_by_columns, b_by_columns, size;
  index_t elements() const { return static_cast<index_t>(size) * size; }
};

// How many of B's lines there are as far as A leads to them. A with few entries is looked through; else the answer is 0.
template <class T, class I>
index_t lines_met(const line_view<T, I>& a, index_t columns) {
  if (!has_few_filled_columns<T, I>({a.lines, columns, a.base, 1, a.starts, a.ends, a.indices, a.values})) return 0;
  const I *const first = a.indices + a.first(0), *const last = a.indices + a.last(a.lines - 1);
  return first < last ? index_t{*std::max_element(first, last)} - a.base + 1 : 0;
}

template <class T, class I>
int multiply(I columns, const line_view<T, I>& a, const line_view<T, I>& b, const result_arrays<T, I>& c, int request,
             const block_form<I>& form) {
  line_view<T, I> few_b = b;  // columns that an earlier step has made keep their numbers
  few_b.lines = request == NUQ_SPARSE_REST && *c.columns ? 0 : lines_met(a, columns);
  if (has_few_filled_columns(few_b)) {
    const filled_columns<I> filled(few_b);
    if (!filled) return NUQ_SPARSE_NO_MEMORY;
    few_b.indices = filled.indices();
    few_b.width = filled.count();
    few_b.lines = 0;
    const int status = multiply<T, I>(static_cast<I>(filled.count()), a, few_b, c, request, form);
    if (status == NUQ_SPARSE_SUCCESS && *c.columns)
      restore_columns(c, index_t{(*c.starts)[a.lines]} - c.base, [&](index_t number) { return filled.column(number); });
    return status;
  }
  const rows_by_cost rows(a, bytes_of_product<T>(form.size), length_in(b), 1, request == NUQ_SPARSE_WHOLE);
  // Markers are found by columns as they are stored, which may count from 1.
  const thread_scratch<I> markers(rows.threads(), static_cast<index_t>(columns) + 1, -1);
  const bool ready = rows && markers;

  // The kernels are told no base for A: its indices lead into the arrays as they are.
  const index_t elements = form.elements();
  const T *const a_values = a.values - a.base * elements, *const b_values = b.values - b.base * elements;
  const I *const a_columns = a.indices - a.base, *const b_columns = b.indices - b.base;
  const I *const b_starts = b.starts - a.base, *const b_ends = b.ends - a.base;

  const auto count = [&](const auto& run, I* starts) -> int {
    if (!ready) return NUQ_SPARSE_NO_MEMORY;
    run([&](int rank) {
      return [&, marks = markers.fresh(rank)](index_t first, index_t last) {
        sparse_kernel::csr__g_n_spmm_notr_row_struct<T, I>(static_cast<I>(first), static_cast<I>(last), marks, a.starts, a.ends,
                                                           a_values, a_columns, b_starts, b_ends, b_columns, starts);
      };
    });
    return NUQ_SPARSE_SUCCESS;
  };
  const auto fill = [&](const auto& run, filling what, I* starts, I* to_columns, T* to_values) -> int {
    if (!ready) return NUQ_SPARSE_NO_MEMORY;
    const I many = starts[a.lines] - c.base > index_t{10000} * a.lines;
    I* const c_columns = to_columns - c.base;
    T* const c_values = to_values ? to_values - c.base * elements : nullptr;
    run([&](int rank) {
      return [&, marks = markers.fresh(rank)](index_t first, index_t last) {
        const auto call = [&](auto* kernel, auto... block_size) {
          kernel(columns, many, static_cast<I>(first), static_cast<I>(last), marks, a.starts, a.ends, a_values, a_columns,
                 b_starts, b_ends, b_columns, b_values, b.base, c.base, starts, c_values, c_columns, block_size...);
        };
        if (!form.blocks || what == filling::pattern) return call(fills<T, I>::spmm[static_cast<int>(what)]);
        const auto& by_layout = what == filling::all ? fills<T, I>::bsr_spmm : fills<T, I>::bsr_spmm_values;
        call(by_layout[form.a_by_columns != 0][form.b_by_columns != 0], form.size);
      };
    });
    return NUQ_SPARSE_SUCCESS;
  };
  return make_products(request, rows, a.lines, columns, elements, c, count, fill);
}

// The upper half of X Y, with the diagonal.
template <class T, class I>
int multiply_upper(const line_view<T, I>& x, const line_view<T, I>& y, const result_arrays<T, I>& c, int request,
                   const block_form<I>& form) {
  const bool known = request == NUQ_SPARSE_ROW_POINTER || request == NUQ_SPARSE_REST;
  if (!known && has_few_filled(x) && has_few_filled(y)) {
    const filled_lines<I> rows(x), inner(y);
    if (!rows || !inner) return NUQ_SPARSE_NO_MEMORY;
    const renumbered_lines<T, I> few_x(x, rows, inner), few_y(y, inner, rows);
    if (!few_x || !few_y) return NUQ_SPARSE_NO_MEMORY;
    return multiply_filled(rows, x.lines, c, [&](const result_arrays<T, I>& result) {
      return multiply_upper<T, I>(few_x.view, few_y.view, result, request, form);
    });
  }
  const rows_by_cost rows(x, bytes_of_product<T>(form.size) / 2, length_in(y), 1, !known);
  const thread_scratch<I> markers(rows.threads(), x.lines + 1, -1), passed(rows.threads(), y.lines);
  const bool ready = rows && markers && passed;
  const auto with_scratch = [&](const auto& run, const auto& call) -> int {
    if (!ready) return NUQ_SPARSE_NO_MEMORY;
    run([&](int rank) {
      return [&, marks = markers.fresh(rank), starts = passed.fresh(rank)](index_t first, index_t last) {
        call(marks, starts, static_cast<I>(first), static_cast<I>(last));
      };
    });
    return NUQ_SPARSE_SUCCESS;
  };

  *c.columns = nullptr;  // these are always made anew
  *c.values = nullptr;
  return make_products(
      known ? request : NUQ_SPARSE_WHOLE, rows, x.lines, x.lines, form.elements(), c,
      [&](const auto& run, I* starts) {
        return with_scratch(run, [&](I* marks, I* line_starts, I first, I last) {
          sparse_kernel::csr__g_n_syrk_notr_struct<T, I>(marks, line_starts, first, last, x.base, x.values, x.indices, x.starts,
                                                         x.ends, y.base, y.values, y.indices, y.starts, y.ends, starts,
                                                         nullptr);
        });
      },
      [&](const auto& run, filling, I* starts, I* columns, T* values) {
        return with_scratch(run, [&](I* marks, I* line_starts, I first, I last) {
          const auto call = [&](auto* kernel, auto... block_size) {
            kernel(marks, line_starts, first, last, x.base, x.values, x.indices, x.starts, x.ends, y.base, y.values, y.indices,
                   y.starts, y.ends, c.base, values, columns, starts, block_size...);
          };
          form.blocks ? call(fills<T, I>::bsr_syrk[form.a_by_columns], form.size)
                      : call(sparse_kernel::csr__g_n_syrk_notr_row<T, I>);
        });
      });
}

// X B Y for a square B. A row of X B has at most as many columns as B.
template <class T, class I>
int multiply_three(const line_view<T, I>& x, const line_view<T, I>& b, const line_view<T, I>& y, const result_arrays<T, I>& c,
                   int request, const block_form<I>& form) {
  const double bytes = bytes_of_product<T>(form.size);
  const bool whole = request == NUQ_SPARSE_WHOLE;
  if (whole && has_few_filled(x) && has_few_filled(y) && split::one_pointer(b.starts, b.ends)) {
    const filled_lines<I> rows(x), middle(y);
    if (!rows || !middle) return NUQ_SPARSE_NO_MEMORY;
    const renumbered_lines<T, I> few_x(x, rows, middle), few_b(b, middle, middle), few_y(y, middle, rows);
    if (!few_x || !few_b || !few_y) return NUQ_SPARSE_NO_MEMORY;
    return multiply_filled(rows, x.lines, c, [&](const result_arrays<T, I>& result) {
      return multiply_three<T, I>(few_x.view, few_b.view, few_y.view, result, request, form);
    });
  }
  const rows_by_cost inner(b, bytes, length_in(y), 1, whole);
  const rows_by_cost rows(x, bytes, [&](index_t line) { return inner.of(line); }, 1, whole);
  const index_t order = b.lines;
  const thread_scratch<I> markers(rows.threads(), x.lines + 1, -1), middle_markers(rows.threads(), order + 1);
  const thread_scratch<I> found(rows.threads(), order);
  const thread_scratch<T> sums(rows.threads(), steps_of(request).with_values ? order * form.elements() : 0);
  const bool ready = inner && rows && markers && middle_markers && found && sums;
  const auto with_scratch = [&](const auto& run, const auto& call) -> int {
    if (!ready) return NUQ_SPARSE_NO_MEMORY;
    run([&](int rank) {
      return [&, rank, marks = markers.fresh(rank), middle = middle_markers.fresh(rank)](index_t first, index_t last) {
        call(marks, found.of(rank), sums.of(rank), middle, static_cast<I>(first), static_cast<I>(last));
      };
    });
    return NUQ_SPARSE_SUCCESS;
  };

  return make_products(
      request, rows, x.lines, x.lines, form.elements(), c,
      [&](const auto& run, I* starts) {
        return with_scratch(run, [&](I* marks, I* scratch, T*, I* middle, I first, I last) {
          sparse_kernel::csr__g_n_sypr_notr_row_struct<T, I>(marks, scratch, middle, first, last, x.base, x.values, x.indices,
                                                             x.starts, x.ends, b.base, b.values, b.indices, b.starts, b.ends,
                                                             y.base, y.values, y.indices, y.starts, y.ends, starts, nullptr);
        });
      },
      [&](const auto& run, filling what, I* starts, I* columns, T* values) {
        return with_scratch(run, [&](I* marks, I* scratch, T* row, I* middle, I first, I last) {
          const auto call = [&](auto* kernel, auto... sizes) {
            const auto arguments = [&](auto... more) {
              return std::tuple(more..., x.base, x.values, x.indices, x.starts, x.ends, b.base, b.values, b.indices, b.starts,
                                b.ends, y.base, y.values, y.indices, y.starts, y.ends, c.base, values, columns, starts,
                                sizes...);
            };
            if constexpr (sizeof...(sizes) == 0)
              std::apply(kernel, arguments(marks, scratch, row, middle, first, last, static_cast<I>(x.lines)));
            else
              std::apply(kernel, arguments(marks, scratch, row, middle, first, last));
          };
          if (!form.blocks || what == filling::pattern) return call(fills<T, I>::sypr[static_cast<int>(what)]);
          const auto& by_layout = what == filling::all ? fills<T, I>::bsr_sypr : fills<T, I>::bsr_sypr_values;
          call(by_layout[form.a_by_columns != 0][form.b_by_columns != 0], form.size);
        });
      });
}

// Both triangles of B. The copy stays on the handle for later calls, unless its diagonal is this call's own.
template <class T, class I>
int find_whole(const typed_handle<T, I>& b, const sparse_matrix_descriptor& of, record_ptr<storage_record<T, I>>& own,
               const storage_record<T, I>*& whole) {
  if (!b.storage) return NUQ_SPARSE_INTERNAL;
  if (of.type != NUQ_SPARSE_SYMMETRIC && of.type != NUQ_SPARSE_HERMITIAN) return NUQ_SPARSE_NOT_SUPPORTED;
  if (of.fill == NUQ_SPARSE_FULL) return NUQ_SPARSE_INTERNAL;  // no triangle to make the other one from
  const bool unit = of.diagonal == NUQ_SPARSE_UNIT, upper = of.fill == NUQ_SPARSE_UPPER;
  const int status = unit ? make_general_copy(*b.storage, {upper, of.type == NUQ_SPARSE_HERMITIAN, true}, own)
                          : provide_general(b, of.type, of.fill);
  whole = unit ? own.get() : b.general_for(of.type, of.fill).get();
  return status;
}

// left * B * right, or right * B * left.
template <class T, class I>
int triple_product(int operation, const line_view<T, I>& left, const line_view<T, I>& right,
                   const sparse_matrix_descriptor& of_b, const sparse_matrix_handle<I>* b, const result_arrays<T, I>& result,
                   int request, const block_form<I>& form) {
  record_ptr<storage_record<T, I>> own;
  const storage_record<T, I>* whole = nullptr;
  const typed_handle<T, I>* const matrix = typed<T>(b);
  const int status = !b ? NUQ_SPARSE_MISSING : !matrix ? NUQ_SPARSE_INVALID : find_whole(*matrix, of_b, own, whole);
  const bool as_is = operation == NUQ_SPARSE_AS_IS;
  if (status == NUQ_SPARSE_SUCCESS && whole->rows == (as_is ? left.width : left.lines))
    return multiply_three<T, I>(as_is ? left : right, view_of(*whole), as_is ? right : left, result, request, form);
  // Nothing was made; what the request would have read stays the caller's.
  const auto fail = [&](auto...) { return status ? status : NUQ_SPARSE_INVALID; };
  return make_in_steps<T, I>(request, 0, 0, result, fail, fail);
}

}  // namespace

template <class T, class I>
int csr_spmm(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, I b_base,
             const T* b, const I* b_columns, const I* b_starts, const I* b_ends, I c_base, T** c, I** c_columns, I** c_starts,
             int request) {
  return multiply<T, I>(columns, {rows, 0, a_base, 1, a_starts, a_ends, a_columns, a},
                        {0, columns, b_base, 1, b_starts, b_ends, b_columns, b}, {c_base, c, c_columns, c_starts}, request,
                        {false, 0, 0, 1});
}

template <class T, class I>
int bsr_spmm(I rows, I columns, I a_base, const T* a, const I* a_columns, const I* a_starts, const I* a_ends, I b_base,
             const T* b, const I* b_columns, const I* b_starts, const I* b_ends, I c_base, T** c, I** c_columns, I** c_starts,
             int request, I a_layout, I b_layout, I block_size) {
  return multiply<T, I>(columns, {rows, 0, a_base, block_size, a_starts, a_ends, a_columns, a},
                        {0, columns, b_base, block_size, b_starts, b_ends, b_columns, b}, {c_base, c, c_columns, c_starts},
                        request, {true, a_layout, b_layout, block_size});
}

template <class T, class I>
int bsr_syrk(int request, int operation, I rows, I columns, int a_base, const T* a, const I* a_columns, const I* a_starts,
             const I* a_ends, int t_base, const T* t, const I* t_columns, const I* t_starts, const I* t_ends, int c_base, T** c,
             I** c_columns, I** c_starts, I layout, I block_size) {
  if (!is_layout(layout)) return NUQ_SPARSE_INVALID;
  const line_view<T, I> left{rows, columns, a_base != 0, block_size, a_starts, a_ends, a_columns, a};
  const line_view<T, I> right{columns, rows, t_base != 0, block_size, t_starts, t_ends, t_columns, t};
  const bool as_is = operation == NUQ_SPARSE_AS_IS;
  return multiply_upper<T, I>(as_is ? left : right, as_is ? right : left, {c_base != 0, c, c_columns, c_starts}, request,
                              {block_size > 1, layout, layout, block_size});
}
template <class T, class I>
int csr_syrk(int request, int operation, I rows, I columns, int a_base, const T* a, const I* a_columns, const I* a_starts,
             const I* a_ends, int t_base, const T* t, const I* t_columns, const I* t_starts, const I* t_ends, int c_base, T** c,
             I** c_columns, I** c_starts) {
  return bsr_syrk<T, I>(request, operation, rows, columns, a_base, a, a_columns, a_starts, a_ends, t_base, t, t_columns,
                        t_starts, t_ends, c_base, c, c_columns, c_starts, 0, 1);
}

template <class T, class I>
int csr_sypr(int request, int operation, I rows, I columns, int a_base, const T* a, const I* a_columns, const I* a_starts,
             const I* a_ends, int, const T* t, const I* t_columns, const I* t_starts, const I* t_ends,
             sparse_matrix_descriptor of_b, const sparse_matrix_handle<I>* b, int c_base, T** c, I** c_columns, I** c_starts) {
  const I base = a_base != 0;
  return triple_product<T, I>(operation, {rows, columns, base, 1, a_starts, a_ends, a_columns, a},
                              {columns, rows, base, 1, t_starts, t_ends, t_columns, t}, of_b, b,
                              {c_base != 0, c, c_columns, c_starts}, request, {false, 0, 0, 1});
}
template <class T, class I>
int bsr_sypr(int request, int operation, I rows, I columns, int a_base, const T* a, const I* a_columns, const I* a_starts,
             const I* a_ends, int, const T* t, const I* t_columns, const I* t_starts, const I* t_ends,
             sparse_matrix_descriptor of_b, const sparse_matrix_handle<I>* b, int c_base, T** c, I** c_columns, I** c_starts,
             I a_layout, I b_layout, I block_size) {
  const I base = a_base != 0;
  return triple_product<T, I>(operation, {rows, columns, base, block_size, a_starts, a_ends, a_columns, a},
                              {columns, rows, base, block_size, t_starts, t_ends, t_columns, t}, of_b, b,
                              {c_base != 0, c, c_columns, c_starts}, request, {true, a_layout, b_layout, block_size});
}

// Consecutive parts with about equal numbers of entries: a part ends with the row in which its share does.
template <class T, class I>
void balance_rows(I rows, const I* starts, I parts, I* bounds) {
  const index_t entries = static_cast<index_t>(starts[rows]) - starts[0], share = quotient_up(entries, parts);
  I opened = 0;
  for (I row = 0; row < rows; ++row)
    if (starts[row] - starts[0] > (opened + 1) * share) bounds[++opened] = row;
  std::fill(bounds + opened + 1, bounds + parts + 1, rows);
  bounds[0] = 0;
}

}  // namespace nuq

NUQ_SPARSE_EXPORT(csr__g_n_spmm, csr_spmm)
NUQ_SPARSE_EXPORT(bsr__g_n_spmm, bsr_spmm)
NUQ_SPARSE_EXPORT(csr__g_n_syrk, csr_syrk)
NUQ_SPARSE_EXPORT(bsr__g_n_syrk, bsr_syrk)
NUQ_SPARSE_EXPORT(csr__g_n_sypr, csr_sypr)
NUQ_SPARSE_EXPORT(bsr__g_n_sypr, bsr_sypr)
NUQ_SPARSE_EXPORT(spmultspeqsp_balance, balance_rows)
