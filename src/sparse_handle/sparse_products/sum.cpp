// C = alpha * op(A) + B as a new handle. Its rows hold A's entries, then those of B for which A has none.

#include "sparse_handle/codes.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/make_handle.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/sparse_products/operand.hpp"
#include "sparse_handle/sparse_products/two_stage.hpp"

namespace nuq {
namespace {

// Columns that never fall, and columns that two rows share at the same places: without branches, so that vectors do it.
template <class I>
bool is_in_order(const I* columns, index_t entries) {
  bool falls = false;
  for (index_t i = 1; i < entries; ++i) falls |= columns[i] < columns[i - 1];
  return !falls;
}
template <class I>
bool are_equal(const I* a, const I* b, index_t entries, I shift) {
  I differences = 0;
  for (index_t i = 0; i < entries; ++i) differences |= a[i] ^ (b[i] + shift);
  return differences == 0;
}

// Which columns a row has: all 0 between two rows. Made for the first row that asks; null if there are so many columns that
// clearing them would take longer than the sum.
class column_marks {
 public:
  column_marks(index_t columns, index_t entries) : columns_(columns), is_wanted_(columns <= 16 * entries) {}
  std::uint8_t* get() {
    if (!std::exchange(is_wanted_, false)) return marks_.get();
    marks_ = make_work<std::uint8_t>(columns_);
    if (marks_) std::fill_n(marks_.get(), columns_, std::uint8_t{0});
    return marks_.get();
  }

 private:
  index_t columns_;
  bool is_wanted_;
  work_array<std::uint8_t> marks_;
};

template <class T, class I>
class sum_of_two {
 public:
  sum_of_two(const line_view<T, I>& a, const line_view<T, I>& b, I a_layout, I b_layout)
      : a_(a), b_(b), a_layout_(a_layout), b_layout_(b_layout) {
    // Columns are read to count them, then everything is read and written. To find out whose column comes next takes longer,
    // unless the rows have the same ones.
    constexpr double merge_ns = 2.5;
    const double entries = static_cast<double>(a.entries() + b.entries());
    const double entry_bytes = static_cast<double>(3 * sizeof(I) + 2 * sizeof(T) * a.block_elements());
    threads_ = threads_that_pay_for(merge_ns * entries + time_for(entry_bytes * entries), nuq_serv_get_max_threads());
  }
  // Known when the rows have been counted.
  bool is_sorted() const { return is_sorted_; }

  int count(I* starts) {
    std::atomic<bool> sorted = true;
    share_rows([&](range rows) {
      const index_t entries = rows.length > 0 ? a_.last(rows.end() - 1) - a_.first(rows.start) : 0;
      column_marks marks(a_.width, entries);
      for (index_t row = rows.start; row < rows.end(); ++row) {
        const index_t length = length_in_order(row, marks);
        if (length < 0) return sorted.store(false, std::memory_order_relaxed);
        starts[row + 1] = static_cast<I>(length);
      }
    });
    is_sorted_ = sorted;
    if (is_sorted_) return NUQ_SPARSE_SUCCESS;
    return with_markers([&](range rows, I* marks) {
      for (index_t row = rows.start; row < rows.end(); ++row) starts[row + 1] = static_cast<I>(length_by_marks(row, marks));
    });
  }

  int fill(const I* starts, I* columns, T* values) const {
    const index_t elements = a_.block_elements();
    const I base = a_.base & b_.base, layout = a_layout_ & b_layout_;
    return with_markers([&](range rows, I* marks) {
      for (index_t row = rows.start; row < rows.end(); ++row) {
        const index_t i = a_.first(row), j = b_.first(row), place = static_cast<index_t>(starts[row]) - base;
        const auto call = [&](auto* kernel, auto... rest) {
          kernel(static_cast<I>(a_.block_size), static_cast<I>(a_.width), a_.base, b_.base, base, a_layout_, b_layout_, layout,
                 a_.starts + row, a_.ends + row, a_.indices + i, a_.values + i * elements, b_.starts + row, b_.ends + row,
                 b_.indices + j, b_.values + j * elements, columns + place, values + place * elements, rest...);
        };
        marks ? call(sparse_kernel::add_unsorted_ker<T, I>, marks, alpha) : call(sparse_kernel::add_sorted_ker<T, I>, alpha);
      }
    });
  }

  T alpha{1};

 private:
  template <class Body>
  void share_rows(const Body& body) const {
    const int parts = threads_ * parts_a_thread;
    take_parts(threads_, parts, [&](int part) { body(a_.part(parts, part)); });
  }
  // Rows in order need no markers. Others find them all 0, and leave them so.
  template <class Body>
  int with_markers(const Body& body) const {
    if (is_sorted_) {
      share_rows([&](range rows) { body(rows, nullptr); });
      return NUQ_SPARSE_SUCCESS;
    }
    const thread_scratch<I> marks(threads_, a_.width);
    if (!marks) return NUQ_SPARSE_NO_MEMORY;
    run_team(threads_, [&](int rank, int size) { body(a_.part(size, rank), marks.fresh(rank)); });
    return NUQ_SPARSE_SUCCESS;
  }

  // Of a row of the sum: A's entries, and those of B for whose column A has none. Negative when the columns aren't in order.
  index_t length_in_order(index_t row, column_marks& columns) const {
    const I *const a = a_.indices + a_.first(row), *const b = b_.indices + b_.first(row);
    const index_t in_a = a_.last(row) - a_.first(row), in_b = b_.last(row) - b_.first(row);
    const I shift = a_.base - b_.base;
    if (!is_in_order(a, in_a)) return -1;
    if (in_a == in_b && are_equal(a, b, in_a, shift)) return in_a;
    if (!is_in_order(b, in_b)) return -1;
    index_t met = 0;
    if (std::uint8_t* const marks = columns.get()) {
      for (index_t i = 0; i < in_a; ++i) marks[a[i] - a_.base] = 1;
      for (index_t j = 0; j < in_b; ++j) met += marks[b[j] - b_.base];
      for (index_t i = 0; i < in_a; ++i) marks[a[i] - a_.base] = 0;
      return in_a + in_b - met;
    }
    for (index_t i = 0, j = 0; i < in_a && j < in_b;) {
      const I of_a = a[i], of_b = b[j] + shift;
      met += of_a == of_b;
      i += of_a < of_b;
      j += of_b <= of_a;
    }
    return in_a + in_b - met;
  }
  index_t length_by_marks(index_t row, I* marks) const {
    const auto mark = [&](I value) {
      for (index_t i = a_.first(row); i < a_.last(row); ++i) marks[a_.indices[i] - a_.base] = value;
    };
    mark(1);
    index_t length = a_.last(row) - a_.first(row);
    for (index_t j = b_.first(row); j < b_.last(row); ++j) length += 1 - marks[b_.indices[j] - b_.base];
    mark(0);
    return length;
  }

  line_view<T, I> a_, b_;
  I a_layout_, b_layout_;
  int threads_ = 1;
  bool is_sorted_ = false;
};

template <class T, class I>
int add_handles(int operation, const sparse_matrix_handle<I>* a, T alpha, const sparse_matrix_handle<I>* b,
                sparse_matrix_handle<I>** created) {
  if (!a || !b || !created) return NUQ_SPARSE_MISSING;
  const typed_handle<T, I>*const left = typed<T>(a), *const right = typed<T>(b);
  if (!is_operation(operation) || !left || !right) return NUQ_SPARSE_INVALID;
  if (a->format != b->format || (a->format != storage_format::csr && a->format != storage_format::bsr)) {
    return NUQ_SPARSE_NOT_SUPPORTED;
  }
  line_view<T, I> x, y;
  if (const int status = find_operand(*left, NUQ_SPARSE_AS_IS, true, x)) return status;
  if (const int status = find_operand(*right, NUQ_SPARSE_AS_IS, true, y)) return status;
  if (x.block_size != y.block_size) return NUQ_SPARSE_NOT_SUPPORTED;
  const bool as_is = operation == NUQ_SPARSE_AS_IS;
  if (y.lines != (as_is ? x.lines : x.width) || y.width != (as_is ? x.width : x.lines)) return NUQ_SPARSE_INVALID;

  *created = nullptr;  // not earlier: a call with wrong arguments leaves it as it is
  if (const int status = find_operand(*left, operation, true, x)) return status;
  sum_of_two<T, I> sum(x, y, left->storage->block_layout, right->storage->block_layout);
  sum.alpha = alpha;
  storage_shape<I> shape = *right->storage;
  shape.base = x.base & y.base;
  shape.block_layout &= left->storage->block_layout;
  I *starts = nullptr, *columns = nullptr;
  T* values = nullptr;
  const int status = make_in_steps<T, I>(
      NUQ_SPARSE_WHOLE, x.lines, x.block_elements(), {shape.base, &values, &columns, &starts},
      [&](I* lengths) { return sum.count(lengths); },
      [&](filling, const I* from, I* to_columns, T* to_values) { return sum.fill(from, to_columns, to_values); });
  if (status != NUQ_SPARSE_SUCCESS) return status;
  auto handle = make_handle<T, I>(shape, {work_array<I>(starts), {}, work_array<I>(columns), work_array<T>(values)});
  if (!handle) return NUQ_SPARSE_NO_MEMORY;
  handle->storage->sorted = sum.is_sorted();
  handle->memory_hint = a->memory_hint;
  handle->cpu_branch = a->cpu_branch;
  *created = handle.release();
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace
}  // namespace nuq

NUQ_SPARSE_EXPORT(add, add_handles)
