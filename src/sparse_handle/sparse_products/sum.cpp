// C = alpha * op(A) + B as a new handle. Where A and B have sorted rows, so has C; else a row holds A's entries, then those of
// B for which A has none.

#include "blas/times.hpp"
#include "sparse_handle/codes.hpp"
#include "sparse_handle/kernels/by_type.hpp"
#include "sparse_handle/make_handle.hpp"
#include "sparse_handle/products/own_lines.hpp"
#include "sparse_handle/sparse_products/operand.hpp"
#include "sparse_handle/sparse_products/two_stage.hpp"
#include "sparse_handle/storage/order.hpp"
#include "sparse_handle/storage/rising.hpp"

namespace nuq {
namespace {

// Two sorted rows as one: take_a(i, n) for n entries that only A has, take_b(j, n), or take_both(i, j, n). Then add_b(j) for
// those of B that have the last column once more. Columns mostly come in runs from one row or from both: branches foresee them,
// and four entries at once save a part of the work. from_a and from_b turn either matrix's columns into those of the sum.
template <class T, class I, class FromA, class FromB, class A, class B, class Both, class Again>
[[gnu::always_inline]] inline void merge(const line_view<T, I>& a, const line_view<T, I>& b, index_t row, FromA from_a,
                                         FromB from_b, const A& take_a, const B& take_b, const Both& take_both,
                                         const Again& add_b) {
  constexpr index_t run = 4;
  const index_t a_end = index_t{a.ends[row]} - a.base, b_end = index_t{b.ends[row]} - b.base;
  index_t i = a.first(row), j = b.first(row);
  const auto take_common = [&](index_t n) __attribute__((always_inline)) {
    take_both(i, j, n);
    i += n, j += n;
    while (j < b_end && b.indices[j] == b.indices[j - 1]) [[unlikely]]
      add_b(j++);
  };
  const auto take_one = [&] {
    const I of_a = a.indices[i] + from_a, of_b = b.indices[j] + from_b;
    if (of_a == of_b)
      take_common(1);
    else if (of_a < of_b)
      take_a(i++, 1);
    else
      take_b(j++, 1);
  };
  while (i + run <= a_end && j + run <= b_end) {
    I differences = 0;
    for (index_t k = 0; k < run; ++k) differences |= (a.indices[i + k] + from_a) ^ (b.indices[j + k] + from_b);
    if (a.indices[i + run - 1] + from_a < b.indices[j] + from_b) {
      take_a(i, run);
      i += run;
    } else if (differences == 0) {
      take_common(run);
    } else {
      for (index_t k = 0; k < run && i < a_end && j < b_end; ++k) take_one();
    }
  }
  while (i < a_end && j < b_end) take_one();
  // What is left is mostly so short that a call of memcpy, which the compiler would make of it, takes longer.
  const auto as_it_stands = [](index_t& place) __attribute__((always_inline)) { asm("" : "+r"(place)); };
  for (; i < a_end; ++i) take_a(i, 1), as_it_stands(i);
  for (; j < b_end; ++j) take_b(j, 1), as_it_stands(j);
}

template <class T, class I>
class sum_of_two {
 public:
  sum_of_two(const line_view<T, I>& a, const line_view<T, I>& b, I a_layout, I b_layout, T alpha)
      : a_(a), b_(b), a_layout_(a_layout), b_layout_(b_layout), alpha_(alpha) {
    // Columns are read to count them, then everything is read and written. To find out whose column comes next takes longer.
    constexpr double merge_ns = 1;
    const double entries = static_cast<double>(a.entries() + b.entries());
    const double entry_bytes = static_cast<double>(3 * sizeof(I) + 2 * sizeof(T) * a.block_elements());
    threads_ = threads_that_pay_for(merge_ns * entries + time_for(entry_bytes * entries), nuq_serv_get_max_threads());
    // Two threads, which count first, take as long for short rows or few entries as one that needn't.
    constexpr double short_row = 16, few = 250e3;
    if (threads_ == 2 && nuq_core_least_share > 0 && entries < std::max(short_row * static_cast<double>(a.lines), few))
      threads_ = 1;
  }
  // Known when the sum has been made.
  bool is_sorted() const { return is_sorted_; }

  // One thread writes each row behind the one before: to count them all first would take as long again. The arrays have room
  // for two matrices without common places. False for what has to be counted.
  bool make_uncounted(new_arrays<T, I>& c) {
    const index_t room = a_.entries() + b_.entries();
    if (threads_ > 1 || a_.block_size > 1 || room > std::numeric_limits<I>::max() - base()) return false;
    auto columns = make_work<I>(room);
    auto values = make_work<T>(room);
    if (!columns || !values) return false;
    I* const starts = c.starts.get();
    starts[0] = base();
    index_t end = 0;
    for (index_t row = 0; row < a_.lines; row += rows_at_once) {
      const range rows = clipped(row, rows_at_once, a_.lines);
      if (!are_sorted(rows)) return false;
      end = add_numbers(rows, end, columns.get(), values.get(),
                        [starts, base = base()](index_t row, index_t end) { starts[row + 1] = static_cast<I>(end) + base; });
    }
    is_sorted_ = true;
    c.columns = std::move(columns);
    c.values = std::move(values);
    return true;
  }

  int count(I* starts) {
    std::atomic<bool> sorted = true;
    share_rows([&](range part) {
      for (index_t first = part.start; first < part.end(); first += rows_at_once) {
        const range rows = clipped(first, rows_at_once, part.end());
        if (!sorted.load(std::memory_order_relaxed) || !are_sorted(rows)) return sorted.store(false, std::memory_order_relaxed);
        for (index_t row = rows.start; row < rows.end(); ++row) starts[row + 1] = static_cast<I>(merged_length(row));
      }
    });
    is_sorted_ = sorted;
    if (is_sorted_) return NUQ_SPARSE_SUCCESS;
    return with_marks([&](range rows, I* marks) {
      for (index_t row = rows.start; row < rows.end(); ++row) starts[row + 1] = static_cast<I>(length_by_marks(row, marks));
    });
  }

  int fill(const I* starts, I* columns, T* values) const {
    const auto add_rows = [&](range rows, I* marks) {
      for (index_t row = rows.start; row < rows.end(); ++row) call_kernel(row, starts[row] - base(), columns, values, marks);
    };
    if (!is_sorted_) return with_marks(add_rows);
    share_rows([&](range rows) {
      if (a_.block_size > 1) return add_rows(rows, nullptr);
      for_each_block(rows, rows_at_once, false, [&](range some) {
        add_numbers(some, starts[some.start] - base(), columns, values, [](index_t, index_t) {});
      });
    });
    return NUQ_SPARSE_SUCCESS;
  }

 private:
  bool are_sorted(range rows) const { return are_rising(a_, rows, I{0}) && are_rising(b_, rows, I{0}); }

  static constexpr index_t rows_at_once = 64;  // that are still in the nearest cache when they are looked at once more
  I base() const { return a_.base & b_.base; }

  template <class Body>
  void share_rows(const Body& body) const {
    const int parts = threads_ * parts_a_thread;
    take_parts(threads_, parts, [&](int part) { body(a_.part(parts, part)); });
  }
  // The marks are 0 at first, and each row leaves them so.
  template <class Body>
  int with_marks(const Body& body) const {
    const thread_scratch<I> marks(threads_, a_.width);
    if (!marks) return NUQ_SPARSE_NO_MEMORY;
    run_team(threads_, [&](int rank, int size) { body(a_.part(size, rank), marks.fresh(rank)); });
    return NUQ_SPARSE_SUCCESS;
  }

  // Rows that are merged, each behind the one before, from place `end` on; note(row, end) is told where each ends. The shifts
  // are known to the compiler: the loops needn't keep two more numbers in registers, of which they have too few.
  template <class Note>
  index_t add_numbers(range rows, index_t end, I* columns, T* values, const Note& note) const {
    constexpr std::integral_constant<I, 0> none;
    constexpr std::integral_constant<I, -1> down;  // from 1 to 0, where the other matrix counts from 0
    const auto add = [&](auto from_a, auto from_b) { return add_numbers(rows, end, columns, values, from_a, from_b, note); };
    const index_t last = a_.base == b_.base ? add(none, none) : a_.base == 1 ? add(down, none) : add(none, down);
    // Of infinite complex numbers the plain product often makes what isn't a number. The kernel doesn't, but takes twice as
    // long.
    if (is_complex<T> && !are_numbers(values + end, last - end)) [[unlikely]]
      for (index_t row = rows.start; row < rows.end(); ++row) {
        const index_t length = merged_length(row);
        if (!are_numbers(values + end, length)) call_kernel(row, end, columns, values, nullptr);
        end += length;
      }
    return last;
  }
  static bool are_numbers(const T* values, index_t count) {
    using R = real_of<T>;
    const R* const parts = reinterpret_cast<const R*>(values);
    std::conditional_t<sizeof(R) == 8, std::int64_t, std::int32_t> others = 0;  // as wide as a part, for vectors
    for (index_t i = 0; i < count * index_t{sizeof(T) / sizeof(R)}; ++i) others += parts[i] != parts[i];
    return others == 0;
  }
  // All that the loops read is their own: with every entry written the compiler would have to read the members again.
  template <class FromA, class FromB, class Note>
  index_t add_numbers(range rows, index_t end, I* __restrict columns, T* __restrict values, FromA from_a, FromB from_b,
                      const Note& note) const {
    const line_view<T, I> a = a_, b = b_;
    const T alpha = alpha_;
    for (index_t row = rows.start; row < rows.end(); ++row) {
      merge(
          a, b, row, from_a, from_b,
          [&](index_t i, index_t n) __attribute__((always_inline)) {
            for (index_t k = 0; k < n; ++k) columns[end + k] = a.indices[i + k] + from_a;
            for (index_t k = 0; k < n; ++k) values[end + k] = times(alpha, a.values[i + k]);
            end += n;
          },
          [&](index_t j, index_t n) __attribute__((always_inline)) {
            for (index_t k = 0; k < n; ++k) columns[end + k] = b.indices[j + k] + from_b;
            for (index_t k = 0; k < n; ++k) values[end + k] = b.values[j + k];
            end += n;
          },
          [&](index_t i, index_t j, index_t n) __attribute__((always_inline)) {
            for (index_t k = 0; k < n; ++k) columns[end + k] = b.indices[j + k] + from_b;
            for (index_t k = 0; k < n; ++k) values[end + k] = times(alpha, a.values[i + k]) + b.values[j + k];
            end += n;
          },
          [&](index_t j) __attribute__((always_inline)) { values[end - 1] += b.values[j]; });
      note(row, end);
    }
    return end;
  }

  void call_kernel(index_t row, index_t place, I* columns, T* values, I* marks) const {
    const index_t i = a_.first(row), j = b_.first(row), elements = a_.block_elements();
    const auto call = [&](auto* kernel, auto... rest) {
      kernel(static_cast<I>(a_.block_size), static_cast<I>(a_.width), a_.base, b_.base, base(), a_layout_, b_layout_,
             a_layout_ & b_layout_, a_.starts + row, a_.ends + row, a_.indices + i, a_.values + i * elements, b_.starts + row,
             b_.ends + row, b_.indices + j, b_.values + j * elements, columns + place, values + place * elements, rest...);
    };
    marks ? call(sparse_kernel::add_unsorted_ker<T, I>, marks, alpha_) : call(sparse_kernel::add_sorted_ker<T, I>, alpha_);
  }

  // A's entries, and those of B for whose column A has none.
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
  // The same of sorted rows, also where columns come twice. As nested loops: else the compiler has no branches here, and each
  // step waits for the one before. A matrix and its transpose often have the same columns, which vectors find out.
  index_t merged_length(index_t row) const {
    const index_t in_a = a_.last(row) - a_.first(row), in_b = b_.last(row) - b_.first(row);
    const I *const a = a_.indices + a_.first(row), *const b = b_.indices + b_.first(row), shift = b_.base - a_.base;
    if (in_a == in_b) {
      I differences = 0;
      for (index_t i = 0; i < in_a; ++i) differences |= (a[i] + shift) ^ b[i];
      if (differences == 0) return in_a;
    }
    index_t met = 0;
    for (index_t i = 0, j = 0; j < in_b; ++j) {
      while (i < in_a && a[i] + shift < b[j]) ++i;
      if (i == in_a) break;
      met += a[i] + shift == b[j];
    }
    return in_a + in_b - met;
  }

  line_view<T, I> a_, b_;
  I a_layout_, b_layout_;
  T alpha_;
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
  sum_of_two<T, I> sum(x, y, left->storage->block_layout, right->storage->block_layout, alpha);
  storage_shape<I> shape = *right->storage;
  shape.base = x.base & y.base;
  shape.block_layout &= left->storage->block_layout;
  I *starts = nullptr, *columns = nullptr;
  T* values = nullptr;
  const int status = make_in_steps<T, I>(
      NUQ_SPARSE_WHOLE, x.lines, x.block_elements(), {shape.base, &values, &columns, &starts},
      [&](I* lengths) { return sum.count(lengths); },
      [&](filling, const I* from, I* to_columns, T* to_values) { return sum.fill(from, to_columns, to_values); },
      [&](new_arrays<T, I>& made) { return sum.make_uncounted(made); });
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
