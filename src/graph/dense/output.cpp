#include "graph/dense/output.hpp"

#include <algorithm>
#include <limits>
#include <numeric>

#include "blas/split.hpp"
#include "graph/types.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

namespace nuq::graph {
namespace {

using std::int32_t;
using std::int64_t;

// The elements of rows with entries, and the numbers of these rows. `counts` has an element for each thread.
template <class P, class I>
void pack(int threads, int64_t* counts, int64_t nrows, const P* pointer, const int32_t* from, int32_t* to, I* indices) {
  nuq_barrier counted;
  run_team(threads, [&](int rank, int size) {
    const range mine = split::balanced(nrows, size, rank);
    const auto has_entries = [&](int64_t row) { return pointer[row] != pointer[row + 1]; };
    int64_t count = 0;
    for (int64_t row = mine.start; row < mine.end(); ++row) count += has_entries(row);
    counts[rank] = count;
    nuq_barrier_wait(&counted, rank, size);
    // Each element is written, and the next one takes its place if its row had no entries: no branch to guess.
    int64_t next = std::accumulate(counts, counts + rank, int64_t{0});
    const int64_t end = next + count;
    for (int64_t row = mine.start; next < end; ++row) {
      indices[next] = static_cast<I>(row);
      to[next] = from[row];
      next += has_entries(row);
    }
  });
}

}  // namespace

dense_output::dense_output(nuq_graph_vector& y, const nuq_graph_vector& x, const nuq_graph_matrix& a, int64_t nempty,
                           int threads, bool may_fail)
    : y_(y),
      a_(a),
      nnz_(a.nrows - nempty),
      threads_(threads),
      fresh_(y.length == 0),
      sparse_(nempty > 0),
      narrow_(a.csr_ptr_type == type_code<int32_t> || a.nrows < std::numeric_limits<int32_t>::max()) {
  const bool apart = fresh_ || sparse_ || may_fail || y.values == x.values;
  if (apart) buffer_ = make_work<int32_t>(a.nrows, 4096);
  if (fresh_ && sparse_) packed_ = make_work<int32_t>(nnz_, 4096);
  if (sparse_) indices_ = make_work<std::byte>(nnz_ * (narrow_ ? 4 : 8), 4096);
  if (sparse_) counts_ = make_work<int64_t>(threads);
  ready_ = (!apart || buffer_) && (!sparse_ || (indices_ && counts_ && (!fresh_ || packed_)));
}

void dense_output::store(std::uint32_t value_type) {
  const int32_t* const from = values();
  if (fresh_) {
    release(y_.values, y_.values_owned);
    y_.values = (sparse_ ? packed_ : buffer_).release();
    y_.values_owned = 1;
    y_.value_type = value_type;
  }
  int32_t* const to = static_cast<int32_t*>(y_.values);
  if (sparse_) {
    const auto pack_all = [&](const auto* pointer) {
      if (narrow_)
        pack(threads_, counts_.get(), a_.nrows, pointer, from, to, reinterpret_cast<int32_t*>(indices_.get()));
      else
        pack(threads_, counts_.get(), a_.nrows, pointer, from, to, reinterpret_cast<int64_t*>(indices_.get()));
    };
    if (a_.csr_ptr_type == type_code<int32_t>)
      pack_all(static_cast<const int32_t*>(a_.csr_ptr));
    else
      pack_all(static_cast<const int64_t*>(a_.csr_ptr));
    release(y_.indices, y_.indices_owned);
    y_.indices = indices_.release();
    y_.indices_owned = 1;
    y_.index_type = narrow_ ? type_code<int32_t> : type_code<int64_t>;
  } else if (from != to) {
    std::copy_n(from, a_.nrows, to);
  }
  y_.length = a_.nrows;
  y_.nnz = nnz_;
  y_.kind = y_.format = sparse_;
}

}  // namespace nuq::graph
