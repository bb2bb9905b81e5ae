// New values for entries that a handle stores already.

#include <algorithm>

#include "platform/kernels/registry.hpp"
#include "sparse_handle/kernels/stubs.hpp"
#include "sparse_handle/records.hpp"
#include "threading/work_array.hpp"

namespace nuq {
namespace {

// Requests in the order of the lines, so that each line is searched once, however many of its entries change.
struct request {
  // `number` is the request's position in the caller's arrays: it leads to the value and, as the
  // last key of the order, puts later requests for an entry behind earlier ones.
  std::int64_t line, row, column, number;
  // Has two uses in turn: first that the entry was found at all, then that its value is still to
  // be written.
  bool is_met;

  bool same_entry(const request& other) const { return row == other.row && column == other.column; }
  friend bool operator<(const request& a, const request& b) {
    return std::tie(a.line, a.row, a.column, a.number) < std::tie(b.line, b.row, b.column, b.number);
  }
};
struct request_list {
  request *first, *last;
};

// f(row, column, value) for all elements of a line, counted from 0. All entries of a coordinate list make one line.
template <class T, class I, class F>
void for_each_element(const typed_handle<T, I>& matrix, std::int64_t line, const F& f) {
  if (matrix.coo) {
    const coo_record<T, I>& list = *matrix.coo;
    for (std::int64_t i = 0; i < list.nonzeros; ++i)
      f(list.row_indices[i] - list.base, list.column_indices[i] - list.base, list.values[i]);
    return;
  }
  const storage_record<T, I>& record = *matrix.storage;
  const std::int64_t order = record.block_size, base = record.base;
  // Starts, ends and indices all count from the matrix's base, while `line` counts from 0.
  for (std::int64_t p = record.starts[line] - base, end = record.ends()[line] - base; p < end; ++p) {
    const std::int64_t index = record.indices[p] - base;
    const bool by_columns = record.format == storage_format::csc;
    const std::int64_t row = (by_columns ? index : line) * order, column = (by_columns ? line : index) * order;
    for (std::int64_t i = 0; i < order * order; ++i) {
      // With order 2, i = 1 gives slow 0 and fast 1: the element right of the block's first one if
      // `block_layout` is 0, otherwise the one below it.
      const std::int64_t slow = i / order, fast = i % order;
      f(row + (record.block_layout ? fast : slow), column + (record.block_layout ? slow : fast),
        record.values[p * order * order + i]);
    }
  }
}

template <class T, class I>
std::int64_t line_of(const typed_handle<T, I>& matrix, std::int64_t row, std::int64_t column) {
  if (matrix.coo) return 0;
  const storage_record<T, I>& record = *matrix.storage;
  return (record.format == storage_format::csc ? column : row) / record.block_size;
}

// use(request, value) for each stored element that one of the requests names.
template <class T, class I, class Use>
void for_each_match(const typed_handle<T, I>& matrix, request_list list, const Use& use) {
  // Needs the list sorted, so that requests of one line stand together, and free of repeated
  // entries, since the search finds only the first of equal ones.
  for (request* first = list.first; first != list.last;) {
    request* const last = std::find_if(first, list.last, [&](const request& r) { return r.line != first->line; });
    for_each_element(matrix, first->line, [&](std::int64_t row, std::int64_t column, T& value) {
      // Number 0 sorts before or level with every real request for the same entry, so the search
      // can't step past it.
      request* const found = std::lower_bound(first, last, request{first->line, row, column, 0, false});
      if (found != last && found->row == row && found->column == column) use(*found, value);
    });
    first = last;
  }
}

// All or none. An entry that is stored as several summands has the value in the first, the others become 0.
template <class T, class I>
int replace(typed_handle<T, I>& matrix, request_list list, const T* values) {
  matrix.return_to_given_arrays();
  for (request* r = list.first; r != list.last; ++r) {
    const std::int64_t base = matrix.one_based, order = matrix.coo ? 1 : matrix.storage->block_size;
    r->row -= base;
    r->column -= base;
    // `rows` and `columns` count blocks: with 3 rows of blocks of order 2 and base 1, rows 1 to 6
    // are accepted, which are 0 to 5 by now.
    if (r->row < 0 || r->row >= matrix.rows * order || r->column < 0 || r->column >= matrix.columns * order)
      return NUQ_SPARSE_INVALID;
    r->line = line_of(matrix, r->row, r->column);
  }
  std::sort(list.first, list.last);
  // Of several values for one entry the last one counts.
  const auto later_one = [](const request& r, const request& next) { return r.same_entry(next); };
  // Walking backwards, the first request met for an entry is its latest, and std::unique keeps
  // that one. The survivors gather at the back, still ascending. Sorted requests X0, X2, Y1, named
  // by entry and number, become X2, Y1, and base() points at X2.
  const auto kept = std::unique(std::reverse_iterator(list.last), std::reverse_iterator(list.first), later_one);
  list.first = kept.base();

  // The first pass only looks. A request that names no stored element ends the call before any
  // value has been written.
  for_each_match(matrix, list, [](request& r, T&) { r.is_met = true; });
  if (!std::all_of(list.first, list.last, [](const request& r) { return r.is_met; })) return NUQ_SPARSE_INVALID;
  // The first summand met takes the new value and clears the flag, so those after it get zero: an
  // entry stored as 2 and 3 and set to 7 becomes 7 and 0, and its sum is right.
  for_each_match(matrix, list, [&](request& r, T& value) {
    value = r.is_met ? values[r.number] : T{};
    r.is_met = false;
  });
  matrix.drop_derived(matrix_change::entries);
  return NUQ_SPARSE_SUCCESS;
}

template <class T, class I>
int find_values(sparse_matrix_handle<I>* handle, typed_handle<T, I>*& matrix) {
  // `matrix` is not set on this way out, so callers may use it only after a success.
  if (!handle) return NUQ_SPARSE_MISSING;
  matrix = typed<T>(handle);
  if (!matrix) return NUQ_SPARSE_INVALID;
  return matrix->coo || matrix->storage ? NUQ_SPARSE_SUCCESS : NUQ_SPARSE_INTERNAL;
}

template <class T, class I>
bool is_pattern(const typed_handle<T, I>& matrix) {
  // Looks into the record without a test, so find_values must have succeeded first.
  return !(matrix.coo ? matrix.coo->values : matrix.storage->values);
}

template <class T, class I>
int set_value(sparse_matrix_handle<I>* handle, I row, I column, T value) {
  typed_handle<T, I>* matrix;
  const int status = find_values(handle, matrix);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  if (is_pattern(*matrix)) return NUQ_SPARSE_INVALID;
  // A list of one. `replace` changes its requests in place, hence a local that may be written to.
  request only{0, row, column, 0, false};
  return replace(*matrix, {&only, &only + 1}, &value);
}

template <class T, class I>
int update_values(sparse_matrix_handle<I>* handle, I count, const I* rows, const I* columns, const T* values) {
  typed_handle<T, I>* matrix;
  const int status = find_values(handle, matrix);
  if (status != NUQ_SPARSE_SUCCESS) return status;
  if (count < 0) return NUQ_SPARSE_INVALID;
  // Stands before the tests below, so with a count of 0 the three arrays may be null and a matrix
  // without values is accepted.
  if (count == 0) {
    // The caller has written into his arrays, perhaps indices too.
    matrix->return_to_given_arrays();
    matrix->drop_derived(matrix_change::entries);
    // Indices that may have changed can no longer be relied on to ascend.
    if (matrix->storage) matrix->storage->sorted = false;
    return NUQ_SPARSE_SUCCESS;
  }
  if (!rows || !columns || !values) return NUQ_SPARSE_MISSING;
  if (is_pattern(*matrix)) return NUQ_SPARSE_INVALID;
  // A copy in work memory, because `replace` shifts, sorts and thins out the requests while the
  // caller's arrays are const.
  const auto requests = make_work<request>(count);
  if (!requests) return NUQ_SPARSE_NO_MEMORY;
  for (I i = 0; i < count; ++i) requests[i] = {0, rows[i], columns[i], i, false};
  return replace(*matrix, {requests.get(), requests.get() + count}, values);
}

#define NUQ_VALUES(p, T, w, I)                                 \
  NUQ_KERNEL(nuq_sparse_##p##_set_value_##w, set_value<T, I>), \
      NUQ_KERNEL(nuq_sparse_##p##_update_values_##w, update_values<T, I>),
const kernel_rows kernels{NUQ_SPARSE_EACH_TYPE(NUQ_VALUES)};

}  // namespace
}  // namespace nuq
