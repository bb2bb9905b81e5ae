// Entries with a negative column leave the rows of a matrix, in place.

#include <nuq/service.h>

#include <algorithm>

#include "blas/split.hpp"
#include "graph/product/dot_rows.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;

// The sign bit survives the & only if each column has it, so one result without branches tells
// whether all are negative: -1 & -5 is -5, but with a 3 among them it becomes 3. No columns at all
// count as all marked.
template <class I>
bool all_marked(const I* columns, int64_t count) {
  I signs = -1;
  for (int64_t j = 0; j < count; ++j) signs &= columns[j];
  return signs < 0;
}

// Each part of the rows is compacted where it begins, and the parts move together afterwards.
template <class P, class I, class V>
nuq_graph_status remove_marked(int64_t nrows, int64_t nnz, int64_t marked, P* row_ptr, I* col_idx, V* values, int64_t* kept) {
  // Tested before anything is touched, so the matrix is unchanged after this return.
  if (!kept) return NUQ_GRAPH_INVALID;
  const double bytes = static_cast<double>(nrows) * sizeof(P) + static_cast<double>(nnz) * (sizeof(I) + sizeof(V));
  const int parts = paying_threads(nuq_serv_get_max_threads(), 0, bytes);
  // At first this holds where each part's kept entries end in the part's old place, and after the
  // moves where they end for good.
  const work_array<int64_t> ends = make_work<int64_t>(parts);
  if (!ends) return NUQ_GRAPH_NO_MEMORY;
  const auto rows_of = [&](int64_t part) { return split::balanced(nrows, parts, part); };
  run_parts(parts, parts, [&](long part) {
    const range rows = rows_of(part);
    // A part's first pointer also keeps its old value because the two later passes need it to know
    // where the part began.
    const auto begins_at = [&](int64_t row, int64_t place) {
      if (row > rows.start) row_ptr[row] = static_cast<P>(place);  // the part before may still read the first one
    };
    constexpr int64_t together = 256;
    // The old start of a row is carried along here, because row_ptr[row] is overwritten before the
    // row's entries are read.
    int64_t start = row_ptr[rows.start], next = start;
    for (int64_t first = rows.start, last; first < rows.end(); first = last) {
      last = std::min(first + together, rows.end());
      const int64_t end = row_ptr[last];
      // In a large sparse graph hardly any entry stays. Then short rows needn't be gone through one by one.
      if (all_marked(col_idx + start, end - start)) {
        // These rows become empty: all of them begin where the next kept entry will go.
        for (int64_t row = first; row < last; ++row) begins_at(row, next);
        start = end;
        continue;
      }
      for (int64_t row = first; row < last; ++row) {
        const int64_t row_end = row_ptr[row + 1];
        begins_at(row, next);
        // next never overtakes j, so no entry is overwritten before it has been read. Columns 4,
        // -1, 7 become 4, 7 and next grows by 2.
        for (int64_t j = start; j < row_end; ++j) {
          if (col_idx[j] < 0) continue;
          col_idx[next] = col_idx[j];
          values[next++] = values[j];
        }
        start = row_end;
      }
    }
    ends[part] = next;
  });

  // Part 0 stands in its final place already. The others must follow one after another, because
  // each one's place depends on how much all before it kept.
  int64_t next = ends[0];
  for (int part = 1; part < parts; ++part) {
    const int64_t first = row_ptr[rows_of(part).start], count = ends[part] - first;
    // The target is never behind the source, so copying from front to back is right even where the
    // two overlap.
    std::copy_n(col_idx + first, count, col_idx + next);
    std::copy_n(values + first, count, values + next);
    next += count;
    ends[part] = next;
  }
  run_parts(parts, parts, [&](long part) {
    if (part == 0) return;
    const range rows = rows_of(part);
    // Read before the loop changes that same pointer. If the part began at 10 and the one before
    // now ends at 6, all its pointers drop by 4, so 12 becomes 8.
    const int64_t moved_by = row_ptr[rows.start] - ends[part - 1];
    for (int64_t row = rows.start; row < rows.end(); ++row) row_ptr[row] = static_cast<P>(row_ptr[row] - moved_by);
  });
  // The last pointer belongs to no part and was read as the end of the last one, so it is set only
  // now.
  row_ptr[nrows] = static_cast<P>(row_ptr[0] + nnz - marked);
  *kept = next;
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace

extern "C" {
#define NUQ_DEFINE(p, i, v)                                                                                    \
  NUQ_VISIBLE nuq_graph_status nuq_graph_matrix_remove_zombies_thr_##p##_##i##_##v(                            \
      int64_t nrows, int64_t nnz, int64_t marked, void* row_ptr, void* col_idx, void* values, int64_t* kept) { \
    return remove_marked(nrows, nnz, marked, static_cast<token::p*>(row_ptr), static_cast<token::i*>(col_idx), \
                         static_cast<token::v*>(values), kept);                                                \
  }
NUQ_GRAPH_TUPLES(NUQ_DEFINE)
}

}  // namespace nuq::graph

using namespace nuq::graph;

// The result type plays no role in compaction, so the first argument of the slot is 0 here, and
// callers must pass 0 too.
constexpr std::array<compaction*, 20> nuq_graph_matrix_remove_zombies_thr_funcptr_table = [] {
  std::array<compaction*, 20> table{};
#define NUQ_ENTER(p, i, v)                                                                 \
  table[any_mask_slot(0, type_code<token::p>, type_code<token::i>, type_code<token::v>)] = \
      nuq_graph_matrix_remove_zombies_thr_##p##_##i##_##v;
  NUQ_GRAPH_TUPLES(NUQ_ENTER)
  return table;
}();
