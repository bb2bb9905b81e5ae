// What a product with a dense vector wants to know about a matrix, computed for one call or once for many.

#include "graph/dense/prepare.hpp"

#include <nuq/service.h>

#include <algorithm>
#include <limits>

#include "graph/drivers.hpp"
#include "graph/kernels/stubs.hpp"
#include "graph/names.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;

// Computes what products later read from a matrix record: borders that cut the lines into parts,
// 32-bit copies of 64-bit column indices, row pointers counted from the columns, and the number of
// empty lines. One entry does this for both halves ahead of the products, another only derives
// missing row pointers. New arrays are held as work arrays until they are complete and then
// released into the record, so that a failure before that leaves the field as it was.
template <class P>
int64_t count_empty(int64_t n, const P* pointer) {
  int64_t found = 0;
  // Reads n + 1 pointers: 0, 2, 2, 5 describe three lines, the second of them empty, and give 1.
  for (int64_t i = 0; i < n; ++i) found += pointer[i + 1] == pointer[i];
  return found;
}

// body(pointers) with the pointers' type.
template <class Body>
auto with_pointers(const void* pointer, std::uint32_t type, Body&& body) {
  // Any type other than int32_t is read as int64_t, so that a type handed in by a caller has to be
  // checked first.
  return type == type_code<int32_t> ? body(static_cast<const int32_t*>(pointer)) : body(static_cast<const int64_t*>(pointer));
}

nuq_graph_status keep_narrow_indices(const nuq_graph_matrix& m, half_fields& rows) {
  const int64_t first = with_pointers(rows.ptr.data, rows.ptr.type, [](const auto* p) { return static_cast<int64_t>(*p); });
  // The pointers may start above 0 and stay as they are, so that the copy includes what lies
  // before the first entry: a first pointer of 1 and 5 entries make 6 elements.
  const int64_t count = first + m.nnz;
  work_array<int32_t> narrow = make_work<int32_t>(count, 4096);
  if (!narrow) return NUQ_GRAPH_NO_MEMORY;
  std::copy_n(static_cast<const int64_t*>(rows.idx.data), count, narrow.get());
  rows.idx32 = narrow.release();
  rows.idx32_owned = 1;
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status keep_balancing(half_fields& h) {
  const int nparts = 8 * nuq_serv_get_max_threads();
  work_array<int64_t> borders = make_work<int64_t>(nparts + 1, 4096);
  if (!borders) return NUQ_GRAPH_NO_MEMORY;
  int64_t nempty = 0;
  if (nuq_graph_create_balancing_thr(h.lines, nparts, h.ptr.data, static_cast<int32_t>(h.ptr.type), borders.get(), &nempty))
    return NUQ_GRAPH_FAILED;
  // The old borders go only once the new ones are complete: after a failure above, they and their
  // nparts still belong together.
  nuq_serv_free(h.balancing);
  h.balancing = borders.release();
  h.nparts = nparts;
  h.nempty = nempty;
  return NUQ_GRAPH_SUCCESS;
}

// Row pointers from the columns' entries. Rows are counted one place up, so that the sums need no second array.
template <class P>
nuq_graph_status keep_row_pointers(nuq_graph_matrix& m) {
  work_array<P> pointer = make_work<P>(m.nrows + 1, 4096);
  if (!pointer) return NUQ_GRAPH_NO_MEMORY;
  std::fill_n(pointer.get(), m.nrows + 1, P{0});
  if (m.nnz > 0)
    with_pointers(m.csc_ptr, m.csc_ptr_type, [&](const auto* columns) {
      with_pointers(m.csc_idx, m.csc_idx_type, [&](const auto* rows) {
        // Entries in rows 0, 2, 2 of three rows leave 0, 1, 0, 2 here, which the sums below turn
        // into 0, 1, 1, 3.
        for (int64_t j = columns[0]; j < columns[m.ncols]; ++j) ++pointer[rows[j] + 1];
      });
    });
  for (int64_t row = 0; row < m.nrows; ++row) pointer[row + 1] += pointer[row];
  m.csr_ptr = pointer.release();
  m.csr_ptr_type = type_code<P>;
  m.csr_ptr_owned = m.csr_derived = 1;
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace
}  // namespace nuq::graph

using namespace nuq::graph;

int32_t nuq_graph_create_balancing_thr(int64_t n, int32_t nparts, const void* pointer, int32_t pointer_type, int64_t* borders,
                                       int64_t* nempty) {
  const auto type = static_cast<std::uint32_t>(pointer_type);
  if (type != type_code<int32_t> && type != type_code<int64_t>) return -1;
  if (nuq_serv_orvex_cpu()) {
    borders[nparts] = -1;  // stays where no kernel answers
    int64_t found = 0;
    const int32_t status = type == type_code<int32_t> ? nuq_graph_compute_work_balancing_def_i32_i64_i64(
                                                            n, nparts, static_cast<const int32_t*>(pointer), borders, &found)
                                                      : nuq_graph_compute_work_balancing_def_i64_i64_i64(
                                                            n, nparts, static_cast<const int64_t*>(pointer), borders, &found);
    *nempty = found;
    // A status of 0 isn't enough: if the last border is still -1, nothing has been cut.
    return status == 0 && borders[nparts] == -1 ? NUQ_GRAPH_FAILED : status;
  }
  borders[0] = 0;
  for (int32_t part = 1; part < nparts; ++part) borders[part] = (part - 1) * (n / nparts);
  borders[nparts] = n;
  *nempty = with_pointers(pointer, type, [&](const auto* p) { return count_empty(n, p); });
  return 0;
}

nuq_graph_status nuq_graph_compute_csr_ia_and_nempty_rows_thr(nuq_graph_matrix_t matrix) {
  if (!matrix) return NUQ_GRAPH_NULL;
  nuq_graph_matrix& m = *matrix;
  if (!m.csr_ptr) {
    if (!usable(half(m, csc), m.nnz, true)) return NUQ_GRAPH_INVALID;
    // The last pointer is the number of entries: 2147483647 still fits 32 bits, one more needs 64.
    const bool many = m.nnz > std::numeric_limits<int32_t>::max();
    const nuq_graph_status status = many ? keep_row_pointers<int64_t>(m) : keep_row_pointers<int32_t>(m);
    if (status != NUQ_GRAPH_SUCCESS) return status;
    m.nempty_rows = -1;
  }
  // -1 means not counted yet; later calls find the number and skip the count.
  if (m.nempty_rows == -1)
    m.nempty_rows = with_pointers(m.csr_ptr, m.csr_ptr_type, [&](const auto* p) { return count_empty(m.nrows, p); });
  return NUQ_GRAPH_SUCCESS;
}

nuq_graph_status nuq_graph_optimize_mxv_thr(nuq_graph_matrix_t matrix) {
  nuq_graph_matrix& m = *matrix;
  for (side s : {csr, csc}) {
    half_fields h = half(m, s);
    // This also passes over row pointers derived from the columns, as they come without column
    // indices.
    if (!h.ptr.data || !h.idx.data) continue;
    constexpr int64_t narrow = std::numeric_limits<int32_t>::max();
    // With both dimensions below the limit every valid index fits 32 bits; the copy itself doesn't
    // check.
    if (s == csr && h.idx.type == type_code<int64_t> && !h.idx32 && m.nrows < narrow && m.ncols < narrow)
      if (const nuq_graph_status status = keep_narrow_indices(m, h); status != NUQ_GRAPH_SUCCESS) return status;
    if (const nuq_graph_status status = keep_balancing(h); status != NUQ_GRAPH_SUCCESS) return status;
  }
  return NUQ_GRAPH_SUCCESS;
}
