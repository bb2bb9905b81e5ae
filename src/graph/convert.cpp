// The missing half of a matrix: its entries sorted by the other index.
//
// Each part of the entries counts how many it has of every new line. From all counts follow the places where a part puts its
// entries, so that parts write side by side, and entries of a line keep their order whatever the number of threads.

#include <nuq/service.h>

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>
#include <type_traits>
#include <utility>

#include "blas/split.hpp"
#include "graph/bucket_sort.hpp"
#include "graph/convert.hpp"
#include "graph/names.hpp"
#include "sparse_blas/span_of_indices.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

constexpr std::size_t alignment = 4096;
constexpr double bytes_per_entry = 64;  // they are scattered

struct no_values {};

// Values are moved, never looked at: one type for each size.
template <class T>
using word = std::conditional_t<sizeof(T) == 1, bl, std::conditional_t<sizeof(T) == 4, uint32_t, std::uint64_t>>;

// A part has a counter for each line, and these must not cost more than its entries do: with many lines, fewer parts.
int parts_for(int64_t entries, int64_t lines) {
  constexpr double counters_per_entry = 4;
  const double affordable = counters_per_entry * static_cast<double>(entries) / static_cast<double>(lines + 1);
  const double parts = std::clamp<double>(affordable, 1, nuq_serv_get_max_threads());
  return paying_threads(static_cast<int>(parts), 0, bytes_per_entry * static_cast<double>(entries));
}

// How many entries of each new line a part has, and later where its next one goes. In a mesh these lines lie close together:
// the rest of the counters is never touched.
template <class C>
struct line_counters {
  C* counts;
  range reach;

  C& operator[](int64_t line) const { return counts[line - reach.start]; }
  range within(range lines) const {
    const int64_t first = std::max(lines.start, reach.start);
    return {first, std::max(std::min(lines.end(), reach.end()) - first, int64_t{0})};
  }
};

// Turns the parts' counts into the places where each part's entries of a line end. `starts` has parts + 1 elements.
template <class C, class P>
void place_lines(const line_counters<C>* counters, int parts, int64_t lines, P* starts, P* pointer) {
  P* const ends = pointer + 1;
  const auto share = [&](int64_t rank) { return split::balanced(lines, parts, rank); };
  const auto for_each_counter = [&](range some, const auto& body) {
    for (int part = 0; part < parts; ++part) {
      const line_counters<C> own = counters[part];
      const range met = own.within(some);
      for (int64_t line = met.start; line < met.end(); ++line) body(own[line], ends[line]);
    }
  };
  run_parts(parts, parts, [&](long rank) {
    const range mine = share(rank);
    std::fill_n(ends + mine.start, mine.length, P{0});
    for_each_counter(mine, [](C count, P& sum) { sum += count; });
    starts[rank + 1] = std::accumulate(ends + mine.start, ends + mine.end(), P{0});
  });
  starts[0] = 0;
  for (int rank = 0; rank < parts; ++rank) starts[rank + 1] += starts[rank];
  run_parts(parts, parts, [&](long rank) {
    const range mine = share(rank);
    P place = starts[rank];
    for (int64_t line = mine.start; line < mine.end(); ++line) place += std::exchange(ends[line], place);
    for_each_counter(mine, [](C& count, P& end) { count = static_cast<C>(end += count); });
  });
  pointer[0] = 0;
}

// body(entry, its line) for the entries [first, last) of n lines, from the last one on. Where lines have a few entries each, no
// processor foresees their ends: the steps from line to line are written down first and then taken without a branch.
template <class P, class Body>
void for_each_entry_backward(const P* pointer, int64_t n, int64_t first, int64_t last, const Body& body) {
  constexpr int64_t together = 1024;
  std::int32_t steps[together];
  int64_t line = std::upper_bound(pointer, pointer + n, last - 1) - pointer - 1, next = line;
  for (int64_t end = last, start; end > first; end = start) {
    start = std::max(end - together, first);
    std::fill_n(steps, end - start, 0);
    for (; next >= 0 && pointer[next] >= start; --next) ++steps[pointer[next] - start];
    for (int64_t j = end - 1; j >= start; --j) {
      body(j, line);
      line -= steps[j - start];
    }
  }
}

// C counts entries.
template <class C, class P, class I, class V>
bool sort_by_counters(int64_t n, int64_t m, const P* pointer, const I* index, const V* values, P* new_pointer, I* lines,
                      V* moved) {
  const int64_t base = pointer[0], entries = pointer[n] - base;
  const int parts = parts_for(entries, m);
  const work_array<P> starts = make_work<P>(parts + 1);
  const work_array<C> counts = make_work<C>(parts * m);
  const work_array<line_counters<C>> counters = make_work<line_counters<C>>(parts);
  if (!starts || !counts || !counters) return false;

  const auto share = [&](int64_t part) { return split::balanced(entries, parts, part); };
  run_parts(parts, parts, [&](long part) {
    const range some = share(part);
    const I* const mine = index + base + some.start;
    const index_span<I> span = widened(index_span<I>{std::numeric_limits<I>::max(), -1}, mine, some.length);
    const range reach{span.lowest, std::max(int64_t{span.highest} - span.lowest + 1, int64_t{0})};
    const line_counters<C> own = counters[part] = {counts.get() + part * m, reach};
    std::fill_n(own.counts, reach.length, C{0});
    for (int64_t j = 0; j < some.length; ++j) ++own[mine[j]];
  });
  place_lines(counters.get(), parts, m, starts.get(), new_pointer);
  run_parts(parts, parts, [&](long part) {
    const line_counters<C> end = counters[part];
    for_each_entry_backward(pointer, n, base + share(part).start, base + share(part).end(), [&](int64_t j, int64_t line) {
      const C to = --end[index[j]];
      lines[to] = static_cast<I>(line);
      if constexpr (!std::is_empty_v<V>) moved[to] = values[j];
    });
  });
  return true;
}

template <class P, class I, class V>
nuq_graph_status transpose(int64_t n, int64_t m, const P* pointer, const I* index, const V* values, void** new_pointer,
                           void** new_index, void** new_values) {
  if (n > std::numeric_limits<I>::max()) return NUQ_GRAPH_UNSUPPORTED;
  constexpr bool with_values = !std::is_empty_v<V>;
  const int64_t base = pointer[0], entries = pointer[n] - base;
  work_array<P> line_starts = make_work<P>(m + 1, alignment);
  work_array<I> lines = make_work<I>(entries, alignment);
  work_array<V> moved = make_work<V>(with_values ? entries : 0, alignment);
  if (!line_starts || !lines || !moved) return NUQ_GRAPH_NO_MEMORY;

  const auto sort = [&](auto* sorter, auto... more) {
    return sorter(more..., n, m, pointer, index, values, line_starts.get(), lines.get(), moved.get());
  };
  bool is_done = are_scattered(m, index + base, entries) &&
                 sort(sort_in_buckets<P, I, V>, paying_threads(nuq_serv_get_max_threads(), 0, bytes_per_entry * entries));
  // Half the counters' memory, unless there are very many entries.
  if (!is_done)
    is_done = entries <= std::numeric_limits<std::int32_t>::max() ? sort(sort_by_counters<std::int32_t, P, I, V>)
                                                                  : sort(sort_by_counters<P, P, I, V>);
  if (!is_done) return NUQ_GRAPH_NO_MEMORY;
  *new_pointer = line_starts.release();
  *new_index = lines.release();
  if constexpr (with_values) *new_values = moved.release();
  return NUQ_GRAPH_SUCCESS;
}

#define NUQ_DEFINE(name, p, i, element)                                                                               \
  NUQ_VISIBLE nuq_graph_status name(int64_t n, int64_t m, const void* pointer, const void* index, const void* values, \
                                    void** new_pointer, void** new_index, void** new_values) {                        \
    return transpose(n, m, static_cast<const token::p*>(pointer), static_cast<const token::i*>(index),                \
                     static_cast<const element*>(values), new_pointer, new_index, new_values);                        \
  }
#define NUQ_CONVERSIONS(p, i, v)                                                           \
  NUQ_DEFINE(nuq_graph_create_transposed_format_thr_##p##_##i##_##v, p, i, word<token::v>) \
  NUQ_DEFINE(nuq_graph_create_transposed_format_thr_nomatval_##p##_##i##_##v, p, i, no_values)

constexpr int slot(uint32_t pointer_type, uint32_t index_type, uint32_t value_type, bool structure_only) {
  return structure_only + 2 * sub_code(value_type) + 10 * wide_index(index_type) + 20 * narrow_pointer(pointer_type);
}

// Fills the half `target` from the other one. An array of the record's own in its place goes; a caller's stays the caller's.
nuq_graph_status build(nuq_graph_matrix& m, side target, uint32_t index_type, void* index, bool structure_only) {
  half_fields from = half(m, other(target)), to = half(m, target);
  if (to.complete() || (structure_only && to.ptr.data && to.idx.data)) return NUQ_GRAPH_SUCCESS;
  if (m.nnz == 0 && !to.idx.data && !to.val.data) return NUQ_GRAPH_SUCCESS;  // callers' empty arrays may have no address
  if (!from.ptr.data || !index || (!structure_only && !from.val.data)) return NUQ_GRAPH_INVALID;

  conversion* const convert =
      nuq_graph_create_transposed_format_thr_funcptr_table[slot(from.ptr.type, index_type, from.val.type, structure_only)];
  void *pointer = nullptr, *lines = nullptr, *values = nullptr;
  const nuq_graph_status status =
      convert(from.lines, from.positions, from.ptr.data, index, from.val.data, &pointer, &lines, &values);
  if (status != NUQ_GRAPH_SUCCESS) return status;

  adopt(to, {pointer, from.ptr.type}, {lines, index_type}, {values, from.val.type});
  to.derived = 1;
  return NUQ_GRAPH_SUCCESS;
}

// A mask without a pattern has no entries either.
bool is_mask(const half_fields& h) { return h.val.data && !h.ptr.data; }

// Products may leave a matrix without entries in one half or in none. A caller who asks for a half walks its lines all the
// same.
nuq_graph_status make_empty(half_fields h, const half_fields& model) {
  const auto type_or = [](uint32_t type, uint32_t otherwise) { return type ? type : otherwise; };
  work_array<int64_t> pointer = make_work<int64_t>(h.lines + 1, alignment);  // zeros of either width
  work_array<std::byte> index = make_work<std::byte>(0), values = make_work<std::byte>(0);
  if (!pointer || !index || !values) return NUQ_GRAPH_NO_MEMORY;
  std::fill_n(pointer.get(), h.lines + 1, int64_t{0});
  adopt(h, {pointer.release(), type_or(model.ptr.type, type_code<int64_t>)},
        {index.release(), type_or(model.idx.type, type_code<int64_t>)}, {values.release(), model.val.type});
  h.derived = 1;
  return NUQ_GRAPH_SUCCESS;
}

struct half_answers {
  int64_t *nrows, *ncols;
  void** ptr;
  uint32_t* ptr_type;
  void** idx;
  uint32_t* idx_type;
  void** val;
  uint32_t* val_type;
};

nuq_graph_status get_half(nuq_graph_matrix* m, side s, const half_answers& out) {
  if (!m) return NUQ_GRAPH_NULL;
  half_fields h = half(*m, s);
  const bool ready = out.val ? usable(h, m->nnz) : h.ptr.data && h.idx.data;
  if (!ready) {
    const nuq_graph_status status = nuq_graph_create_transposed_format_thr(m, s == csr, has_wide_rows(*m), !out.val);
    if (status != NUQ_GRAPH_SUCCESS) return status;
  }
  const half_fields opposite = half(*m, other(s));
  if (!h.ptr.data && m->nnz == 0 && m->nrows > 0 && !is_mask(opposite))
    if (const nuq_graph_status status = make_empty(h, opposite); status != NUQ_GRAPH_SUCCESS) return status;
  const auto answer = [](auto* place, auto value) {
    if (place) *place = value;
  };
  answer(out.nrows, m->nrows);
  answer(out.ncols, m->ncols);
  answer(out.ptr, h.ptr.data);
  answer(out.ptr_type, h.ptr.type);
  answer(out.idx, h.idx.data);
  answer(out.idx_type, h.idx.type);
  answer(out.val, h.val.data);
  answer(out.val_type, h.val.type);
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace

extern "C" {
NUQ_GRAPH_TUPLES(NUQ_CONVERSIONS)
}

}  // namespace nuq::graph

using namespace nuq::graph;

constexpr std::array<conversion*, 40> nuq_graph_create_transposed_format_thr_funcptr_table = [] {
  std::array<conversion*, 40> table{};
#define NUQ_ENTER(p, i, v)                                                            \
  table[slot(type_code<token::p>, type_code<token::i>, type_code<token::v>, false)] = \
      nuq_graph_create_transposed_format_thr_##p##_##i##_##v;                         \
  table[slot(type_code<token::p>, type_code<token::i>, type_code<token::v>, true)] =  \
      nuq_graph_create_transposed_format_thr_nomatval_##p##_##i##_##v;
  NUQ_GRAPH_TUPLES(NUQ_ENTER)
  return table;
}();

nuq_graph_status nuq_graph_create_transposed_format_thr(nuq_graph_matrix_t matrix, uint32_t direction, uint32_t wide_indices,
                                                        uint32_t structure_only) {
  nuq_graph_matrix& m = *matrix;
  if (direction == 1) return build(m, csr, m.csc_idx_type, m.csc_idx, structure_only == 1);
  if (direction != 0) return NUQ_GRAPH_INVALID;
  if (wide_indices == 1 && m.csr_idx_type == type_code<std::int32_t>) return NUQ_GRAPH_INVALID;
  if (wide_indices != 1 && m.csr_idx32) return build(m, csc, type_code<std::int32_t>, m.csr_idx32, structure_only == 1);
  return build(m, csc, type_code<int64_t>, m.csr_idx, structure_only == 1);
}

nuq_graph_status nuq_graph_matrix_get_csr_internal(nuq_graph_matrix_t matrix, int64_t* nrows, int64_t* ncols, void** row_ptr,
                                                   uint32_t* row_ptr_type, void** col_idx, uint32_t* col_idx_type,
                                                   void** values, uint32_t* value_type) {
  return get_half(matrix, csr, {nrows, ncols, row_ptr, row_ptr_type, col_idx, col_idx_type, values, value_type});
}

nuq_graph_status nuq_graph_matrix_get_csc_internal(nuq_graph_matrix_t matrix, int64_t* nrows, int64_t* ncols, void** col_ptr,
                                                   uint32_t* col_ptr_type, void** row_idx, uint32_t* row_idx_type,
                                                   void** values, uint32_t* value_type) {
  return get_half(matrix, csc, {nrows, ncols, col_ptr, col_ptr_type, row_idx, row_idx_type, values, value_type});
}
