// Entries with a negative column leave the rows of a matrix, in place.

#include "graph/product/dot_rows.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;

template <class P, class I, class V>
nuq_graph_status remove_marked(int64_t nrows, int64_t nnz, int64_t marked, P* row_ptr, I* col_idx, V* values, int64_t* kept) {
  if (!kept) return NUQ_GRAPH_INVALID;
  int64_t next = 0, start = row_ptr[0];
  for (int64_t row = 0; row < nrows; ++row) {
    const int64_t end = row_ptr[row + 1];
    if (row > 0) row_ptr[row] = static_cast<P>(next);
    for (int64_t j = start; j < end; ++j) {
      if (col_idx[j] < 0) continue;
      col_idx[next] = col_idx[j];
      values[next++] = values[j];
    }
    start = end;
  }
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

constexpr std::array<compaction*, 20> nuq_graph_matrix_remove_zombies_thr_funcptr_table = [] {
  std::array<compaction*, 20> table{};
#define NUQ_ENTER(p, i, v)                                                                 \
  table[any_mask_slot(0, type_code<token::p>, type_code<token::i>, type_code<token::v>)] = \
      nuq_graph_matrix_remove_zombies_thr_##p##_##i##_##v;
  NUQ_GRAPH_TUPLES(NUQ_ENTER)
  return table;
}();
