#pragma once

#include "blas/round_up.hpp"
#include "blas/times.hpp"
#include "sparse_handle/records.hpp"
#include "sparse_handle/solve/diagonal_block.hpp"
#include "sparse_handle/solve/renumbering.hpp"
#include "sparse_handle/solve/slices.hpp"
#include "sparse_handle/solve/task_graph.hpp"

// What solves and Gauss-Seidel steps read: both triangles apart, because each sweep needs one of them only.
namespace nuq {

template <class T, class I>
struct symgs_optimal_data {
  index_t rows = 0, entries = 0;
  int threads = nuq_serv_get_max_threads();  // for callers who share out a product among threads of their own
  index_t zero_diagonals = 0;                // missing ones too
  index_t lost_reciprocals = 0;
  bool both_triangles_are_equal = false;
  row_numbering<I> numbering;  // of all that follows
  task_graph<I> graph;
  work_array<I> first_slice;  // of each of the graph's blocks, and their number
  sliced_triangle<T, I> lower, upper;
  work_array<T> diagonal, reciprocal;
};

namespace sweep_record_details {

template <class T, class I>
void invert_diagonal(const line_view<T, I>& a, int threads, symgs_optimal_data<T, I>& record) {
  std::atomic<index_t> zeros = 0, lost = 0;
  run_team(threads, [&](int rank, int size) {
    index_t own_zeros = 0, own_lost = 0;
    const range own = a.part(size, rank);
    for (index_t row = own.start; row < own.end(); ++row) {
      T sum{};
      for (index_t p = a.first(row); p < a.last(row); ++p)
        if (a.indices[p] - a.base == row) sum += a.values[p];
      own_zeros += sum == T{};
      const index_t at = record.numbering ? record.numbering.place[row] : row;
      record.diagonal[at] = sum;
      record.reciprocal[at] = T{1} / sum;
      own_lost += !has_usable_reciprocal(sum);
    }
    zeros += own_zeros;
    lost += own_lost;
  });
  record.zero_diagonals = zeros;
  record.lost_reciprocals = lost;
}

// Of sorted rows; false when memory is short. Each entry right of the diagonal asks its mirror image's row for the next entry:
// as rows ascend, so do these.
template <class T, class I>
bool are_triangles_equal(const line_view<T, I>& a) {
  const work_array<I> next = make_work<I>(a.lines);
  if (!next) return false;
  for (index_t row = 0; row < a.lines; ++row) next[row] = static_cast<I>(a.first(row));
  const auto is_next = [&](index_t row, index_t column) {
    return next[row] < a.last(row) && a.indices[next[row]] - a.base == column;
  };
  for (index_t row = 0; row < a.lines; ++row) {
    while (is_next(row, row)) ++next[row];
    for (index_t p = next[row]; p < a.last(row); ++p) {
      const index_t column = a.indices[p] - a.base;
      if (column < row || !is_next(column, row) || a.values[next[column]++] != a.values[p]) return false;
    }
  }
  return true;
}

}  // namespace sweep_record_details

// Both triangles by renumbered rows, with each row's entries in the caller's order. Rows that a level brings together have no
// diagonals in common that slices could keep. False when memory is short.
template <class T, class I>
bool make_rows(const line_view<T, I>& a, symgs_optimal_data<T, I>& record) {
  const row_numbering<I>& numbering = record.numbering;
  const index_t slices = record.first_slice[record.graph.blocks];
  sliced_triangle<T, I>* const triangles[] = {&record.lower, &record.upper};
  for (sliced_triangle<T, I>* t : triangles) {
    t->starts = make_work<I>(slices + 1);
    t->columns = make_work<I>(0);
    t->values = make_work<T>(0);
    t->row_starts = make_work<I>(a.lines + 1);
    if (!t->starts || !t->columns || !t->values || !t->row_starts) return false;
    std::fill_n(t->starts.get(), slices + 1, I{0});
  }
  const auto for_each_row = [&](const auto& pass) {
    run_team(threads_for_entries<T, I>(nuq_serv_get_max_threads(), a.entries(), 1), [&](int rank, int size) {
      const range own = split::proportional(a.lines, size, rank);
      for (index_t i = own.start; i < own.end(); ++i) pass(i);
    });
  };
  for_each_row([&](index_t row) {
    I counts[2] = {};
    a.for_each_entry({row, 1}, [&](index_t, index_t column, index_t) {
      if (column != row) ++counts[column > row];
    });
    for (int t = 0; t < 2; ++t) triangles[t]->row_starts[numbering.place[row] + 1] = counts[t];
  });
  for (sliced_triangle<T, I>* t : triangles) {
    slices_details::add_up(t->row_starts.get(), a.lines);
    t->row_columns = make_work<I>(t->row_starts[a.lines]);
    t->row_values = make_work<T>(t->row_starts[a.lines]);
    if (!t->row_columns || !t->row_values) return false;
  }
  for_each_row([&](index_t k) {
    index_t next[] = {record.lower.row_starts[k], record.upper.row_starts[k]};
    a.for_each_entry({numbering.row[k], 1}, [&](index_t row, index_t column, index_t p) {
      if (column == row) return;
      const sliced_triangle<T, I>& t = *triangles[column > row];
      index_t& place = next[column > row];
      t.row_columns[place] = numbering.place[column];
      t.row_values[place++] = a.values[p];
    });
  });
  return true;
}

// What the pattern alone tells; null when memory is short. `symmetric`: no need to look for entries without a partner.
// `for_lines`: others won't be kept, so that rows without order need no new numbers.
template <class T, class I>
record_ptr<symgs_optimal_data<T, I>> make_sweep_graph(const line_view<T, I>& a, bool symmetric, bool for_lines) {
  auto record = make_record<symgs_optimal_data<T, I>>();
  if (!record) return {};
  record->rows = a.lines;
  record->both_triangles_are_equal = symmetric;
  record->entries = a.entries() - a.lines;
  if (a.lines < 1) return record;
  const square_pattern<I> pattern{a.lines, a.base, a.starts, a.ends, a.indices};
  task_graph<I>& graph = record->graph = make_task_graph<I>(pattern, symmetric);
  if (!graph) return {};
  if (!graph.has_lines && !for_lines) renumber_by_levels(pattern, record->entries, graph, record->numbering);
  record->first_slice = make_work<I>(graph.blocks + 1);
  if (!record->first_slice) return {};
  record->first_slice[0] = 0;
  for (index_t block = 0; block < graph.blocks; ++block)
    record->first_slice[block + 1] =
        static_cast<I>(record->first_slice[block] + quotient_up(graph.rows(block).length, slice_height));
  return record;
}

// The rest, from sorted rows. False when memory is short.
template <class T, class I>
bool fill_sweeps(const line_view<T, I>& a, symgs_optimal_data<T, I>& record) {
  record.diagonal = make_work<T>(a.lines);
  record.reciprocal = make_work<T>(a.lines);
  if (!record.diagonal || !record.reciprocal) return false;
  const int threads = threads_for_entries<T, I>(nuq_serv_get_max_threads(), a.entries(), 1);
  sweep_record_details::invert_diagonal(a, threads, record);
  if (!record.both_triangles_are_equal) record.both_triangles_are_equal = sweep_record_details::are_triangles_equal(a);
  if (record.numbering) return make_rows(a, record);
  const slice_cuts<I> cuts{record.graph.blocks, record.graph.first_row.get(), record.first_slice.get()};
  return a.lines < 1 || (make_slices<true>(a, cuts, record.lower) && make_slices<false>(a, cuts, record.upper));
}

}  // namespace nuq
