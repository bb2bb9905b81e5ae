// A matrix times a dense vector: which half of the matrix to use, how to cut it, and whether the result is dense. Where the
// product is joined to what y held, y stays dense and rows without entries keep their elements.

#include <nuq/service.h>

#include <algorithm>
#include <limits>

#include "graph/dense/instances.hpp"
#include "graph/dense/output.hpp"
#include "graph/dense/prepare.hpp"
#include "graph/drivers.hpp"
#include "graph/shares.hpp"
#include "threading/paying_threads.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;
using std::uint32_t;

struct semiring {
  row_product* const* by_rows;  // from the first slot of this semiring and result type on
  column_product* const* by_columns;
  uint32_t result_type;
  uint32_t accumulator = 0;  // the one that this semiring has; its products by rows stand 200 slots further on
  int32_t nothing = 0;       // the bits of a row's element before anything is added
};
constexpr int accumulating = 200;

const semiring plus_times_fp32{nuq_graph_mxv_thr_plus_times_funcptr_table.data(),
                               nuq_graph_mxv_csc_thr_plus_times_funcptr_table.data(), NUQ_GRAPH_FP32, NUQ_GRAPH_ADD};
const semiring plus_times_int32{nuq_graph_mxv_thr_plus_times_funcptr_table.data() + 400,
                                nuq_graph_mxv_csc_thr_plus_times_funcptr_table.data() + 200, NUQ_GRAPH_INT32};
const semiring min_plus_int32{nuq_graph_mxv_thr_min_plus_funcptr_table.data(),
                              nuq_graph_mxv_csc_thr_min_plus_funcptr_table.data(), NUQ_GRAPH_INT32, NUQ_GRAPH_KEEP_LESS,
                              std::numeric_limits<int32_t>::max()};
const semiring any_times_fp32{nuq_graph_mxv_thr_any_times_funcptr_table.data(),
                              nuq_graph_mxv_csc_thr_any_times_funcptr_table.data(), NUQ_GRAPH_FP32};
const semiring any_times_int32{nuq_graph_mxv_thr_any_times_funcptr_table.data() + 200,
                               nuq_graph_mxv_csc_thr_any_times_funcptr_table.data() + 200, NUQ_GRAPH_INT32};

constexpr double bytes_per_entry = 16, bytes_per_line = 4;

struct partition {
  const int64_t* borders;
  int64_t nparts;
  int64_t nempty;
  work_array<int64_t> own;
};

nuq_graph_status find_partition(const half_fields& h, int threads, partition& parts) {
  if (h.balancing) {
    parts = {h.balancing, h.nparts, h.nempty, nullptr};
    return NUQ_GRAPH_SUCCESS;
  }
  const int nparts = 8 * threads;
  parts = {nullptr, nparts, 0, make_work<int64_t>(nparts + 1)};
  if (!parts.own) return NUQ_GRAPH_NO_MEMORY;
  parts.borders = parts.own.get();
  const int32_t failure = nuq_graph_create_balancing_thr(h.lines, nparts, h.ptr.data, static_cast<int32_t>(h.ptr.type),
                                                         parts.own.get(), &parts.nempty);
  return failure ? NUQ_GRAPH_FAILED : NUQ_GRAPH_SUCCESS;
}

// What a matrix without entries gives.
void store_nothing(nuq_graph_vector& y, int64_t nrows, uint32_t type) {
  nuq_graph_vector_set_to_default_thr(&y, 0);
  y.length = nrows;
  y.kind = y.format = 1;
  y.value_type = type;
}

// Whether the arguments can be multiplied at all; the entries of the domain have compared their lengths.
nuq_graph_status check(const semiring& s, const nuq_graph_vector& y, uint32_t accumulator, const nuq_graph_vector& x) {
  if (y.length > 0 && y.format != 0) return NUQ_GRAPH_INVALID;
  if (y.length > 0 && y.value_type != s.result_type) return NUQ_GRAPH_UNSUPPORTED;
  if (accumulator == NUQ_GRAPH_REPLACE) return NUQ_GRAPH_SUCCESS;
  const bool known = accumulator == s.accumulator && y.length > 0 && y.values != x.values;
  return known ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_UNSUPPORTED;
}

nuq_graph_status run(const semiring& s, nuq_graph_matrix& a, side used, bool joins, bool reads, const partition& parts,
                     int threads, const nuq_graph_vector& x, int32_t* result) {
  const half_fields h = half(a, used);
  if (used == csr) {
    const bool narrow = h.idx32;
    const int slot = product_slot(reads, h.ptr.type, narrow ? type_code<int32_t> : type_code<int64_t>, x.value_type);
    row_product* const product = s.by_rows[slot + (joins ? accumulating : 0)];
    if (!product) return NUQ_GRAPH_UNSUPPORTED;
    return product(result, h.ptr.data, narrow ? h.idx32 : h.idx.data, h.val.data, x.values, parts.nparts, threads,
                   parts.borders);
  }
  column_product* const product = s.by_columns[product_slot(reads, h.ptr.type, h.idx.type, x.value_type)];
  if (!product) return NUQ_GRAPH_UNSUPPORTED;
  if (!joins)
    for_shares(a.nrows, sizeof(int32_t), [&](range rows) { std::fill_n(result + rows.start, rows.length, s.nothing); });
  const nuq_graph_status status =
      product(result, a.nrows, h.ptr.data, h.idx.data, h.val.data, x.values, parts.nparts, threads, parts.borders);
  return status == NUQ_GRAPH_SUCCESS ? status : NUQ_GRAPH_FAILED;
}

nuq_graph_status multiply(const semiring& s, nuq_graph_vector& y, uint32_t accumulator, nuq_graph_matrix& a,
                          const nuq_graph_vector& x, const nuq_graph_descriptor* descriptor) {
  if (const nuq_graph_status status = check(s, y, accumulator, x); status != NUQ_GRAPH_SUCCESS) return status;
  const bool joins = accumulator != NUQ_GRAPH_REPLACE, reads = !(descriptor && descriptor->input0 & structure_only);
  const side used = usable(half(a, csr), a.nnz, !reads) ? csr : csc;
  const half_fields h = half(a, used);
  if (!usable(h, a.nnz, !reads)) return NUQ_GRAPH_FAILED;
  if (a.nnz == 0) {
    if (!joins) store_nothing(y, a.nrows, s.result_type);
    return NUQ_GRAPH_SUCCESS;
  }
  if (h.ptr.type != type_code<int32_t> && h.ptr.type != type_code<int64_t>) return NUQ_GRAPH_INVALID;
  if (reads && h.val.type != x.value_type) return NUQ_GRAPH_UNSUPPORTED;

  const double bytes = bytes_per_entry * static_cast<double>(a.nnz) + bytes_per_line * static_cast<double>(h.lines);
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes);
  partition parts;
  if (const nuq_graph_status status = find_partition(h, threads, parts); status != NUQ_GRAPH_SUCCESS) return status;
  int64_t nempty = 0;
  if (!joins && used == csc) {
    const nuq_graph_status status = nuq_graph_compute_csr_ia_and_nempty_rows_thr(&a);
    if (status != NUQ_GRAPH_SUCCESS) return status;
    nempty = a.nempty_rows;
  } else if (!joins) {
    nempty = parts.nempty;
  }
  // Products by columns need memory; those that join y ask for it before they write.
  const bool may_fail = used == csc && !joins;
  dense_output output(y, x, a, nempty, threads, may_fail);
  if (!output.ready()) return NUQ_GRAPH_NO_MEMORY;
  const nuq_graph_status status = run(s, a, used, joins, reads, parts, threads, x, output.values());
  if (status == NUQ_GRAPH_SUCCESS) output.store(s.result_type);
  return status;
}

}  // namespace
}  // namespace nuq::graph

using namespace nuq::graph;

#define NUQ_DRIVER_OF(name)                                                                                                  \
  nuq_graph_status nuq_graph_mxv_##name##_thr(nuq_graph_vector_t y, nuq_graph_vector_t, uint32_t accumulator,                \
                                              nuq_graph_matrix_t a, nuq_graph_vector_t x, nuq_graph_descriptor_t descriptor, \
                                              uint32_t, uint32_t) {                                                          \
    return multiply(name, *y, accumulator, *a, *x, descriptor);                                                              \
  }
NUQ_DRIVER_OF(plus_times_fp32)
NUQ_DRIVER_OF(plus_times_int32)
NUQ_DRIVER_OF(min_plus_int32)
NUQ_DRIVER_OF(any_times_fp32)
NUQ_DRIVER_OF(any_times_int32)
