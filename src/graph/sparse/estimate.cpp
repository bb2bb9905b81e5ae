// How much work each entry of a sparse vector brings.

#include "graph/sparse/instances.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

// A column wholly outside the mask's range of rows counts nothing, by its first and last entry.
template <class M, class P, class I, class X>
nuq_graph_status estimate(int64_t* count, int64_t* work_before, uint32_t complement, int64_t mask_nnz, const M* mask,
                          const P* col_ptr, const I* row_idx, int64_t x_nnz, const X* x_indices) {
  if (!count || !work_before) return NUQ_GRAPH_INVALID;
  // A complemented mask lets through just the rows outside its range, so it can't rule out a
  // column this way.
  const bool limits = mask && mask_nnz > 0 && !complement;
  // The first and last entries are the bounds only if the mask ascends.
  const int64_t lowest = limits ? mask[0] : 0, highest = limits ? mask[mask_nnz - 1] : 0;
  work_before[0] = 0;
  for (int64_t e = 0; e < x_nnz; ++e) {
    const int64_t begin = col_ptr[x_indices[e]], end = col_ptr[x_indices[e] + 1];
    // begin < end comes first because an empty column has no first or last entry to read. With
    // mask rows 10 to 20, a column over rows 25 to 40 is outside, while one over rows 5 to 30
    // counts in full, even if none of its rows is in the mask.
    const bool outside = limits && begin < end && (row_idx[begin] > highest || row_idx[end - 1] < lowest);
    // A running sum, so work_before needs room for x_nnz + 1 numbers: columns of 3, 0 and 5
    // entries give 0, 3, 3, 8.
    work_before[e + 1] = work_before[e] + (outside ? 0 : end - begin);
  }
  *count = mask ? mask_nnz : 0;
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace

extern "C" {
#define NUQ_DEFINE(m, p, i, x)                                                                               \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxspv_work_estimate_thr_##m##_##p##_##i##_##x(                      \
      int64_t* count, int64_t* work_before, uint32_t complement, int64_t mask_nnz, const void* mask_indices, \
      const void* col_ptr, const void* row_idx, int64_t x_nnz, const void* x_indices) {                      \
    return estimate(count, work_before, complement, mask_nnz, static_cast<const token::m*>(mask_indices),    \
                    static_cast<const token::p*>(col_ptr), static_cast<const token::i*>(row_idx), x_nnz,     \
                    static_cast<const token::x*>(x_indices));                                                \
  }
NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_WIDTHS3, NUQ_WIDTHS4, NUQ_DEFINE)
}

}  // namespace nuq::graph

using namespace nuq::graph;

// The list that defined the functions also fills the table, so a name and its slot can't drift
// apart.
constexpr std::array<work_estimate*, 16> nuq_graph_mxspv_work_estimate_thr_funcptr_table = [] {
  std::array<work_estimate*, 16> table{};
#define NUQ_ENTER(m, p, i, x)                                                                                \
  table[estimate_slot(type_code<token::m>, type_code<token::p>, type_code<token::i>, type_code<token::x>)] = \
      nuq_graph_mxspv_work_estimate_thr_##m##_##p##_##i##_##x;
  NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_WIDTHS3, NUQ_WIDTHS4, NUQ_ENTER)
  return table;
}();
