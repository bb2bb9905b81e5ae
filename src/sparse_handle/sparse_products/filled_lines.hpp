#pragma once

#include <algorithm>
#include <numeric>

#include "sparse_handle/sparse_products/two_stage.hpp"

// Very many lines with few entries: most have none. Products are formed of the others alone, so that what each thread keeps for
// every line takes memory for the entries only.
namespace nuq {

// The lines that have entries, in their order, and behind them one that has none and stands for all others.
template <class I>
class filled_lines {
 public:
  template <class T>
  explicit filled_lines(const line_view<T, I>& matrix) : threads_(threads_for(matrix.lines)) {
    const auto places = make_work<index_t>(threads_ + 1);
    numbers_ = make_work<I>(matrix.lines);
    if (!places || !numbers_) return;
    for_parts(matrix.lines, [&](long part, range lines) {
      index_t found = 0;
      for (index_t i = lines.start; i < lines.end(); ++i) found += matrix.first(i) < matrix.last(i);
      places[part + 1] = found;
    });
    places[0] = 0;
    for (int part = 0; part < threads_; ++part) places[part + 1] += places[part];
    filled_ = places[threads_];
    lines_ = make_work<I>(filled_ + 1);
    if (!lines_) return;
    lines_[filled_] = static_cast<I>(matrix.lines);
    for_parts(matrix.lines, [&](long part, range lines) {
      for (index_t i = lines.start, next = places[part]; i < lines.end(); ++i) {
        const bool has_entries = matrix.first(i) < matrix.last(i);
        numbers_[i] = static_cast<I>(has_entries ? next : filled_);
        if (has_entries) lines_[next++] = static_cast<I>(i);
      }
    });
  }
  // All lines, as they are.
  explicit filled_lines(index_t lines)
      : threads_(1), filled_(lines), numbers_(make_work<I>(lines)), lines_(make_work<I>(lines + 1)) {
    if (numbers_ && lines_) std::iota(numbers_.get(), numbers_.get() + lines, I{0});
    if (numbers_ && lines_) std::iota(lines_.get(), lines_.get() + lines + 1, I{0});
  }
  explicit operator bool() const { return numbers_ && lines_; }
  index_t count() const { return filled_ + 1; }
  I number(index_t line) const { return numbers_[line]; }
  I line(index_t number) const { return lines_[number]; }

  // Pointers for all lines from those of the filled ones.
  void spread(const I* filled_starts, index_t lines, I* starts) const {
    for_parts(lines + 1, [&](long, range some) {
      index_t next = std::lower_bound(lines_.get(), lines_.get() + filled_, some.start) - lines_.get();
      for (index_t i = some.start; i < some.end(); ++i) {
        starts[i] = filled_starts[next];
        next += lines_[next] == i;
      }
    });
  }

  static int threads_for(index_t lines) {
    return paying_threads(nuq_serv_get_max_threads(), 0, 4.0 * sizeof(I) * static_cast<double>(lines));
  }

 private:
  template <class Run>
  void for_parts(index_t lines, const Run& run) const {
    run_parts(threads_, threads_, [&](long part) { run(part, split::proportional(lines, threads_, part)); });
  }

  int threads_;
  index_t filled_ = 0;
  work_array<I> numbers_, lines_;
};

// Worth it for lines that follow each other.
template <class T, class I>
bool has_few_filled(const line_view<T, I>& matrix) {
  constexpr index_t many = 1 << 20, lines_per_entry = 8;
  return matrix.lines + matrix.width > many && matrix.lines > 0 && split::one_pointer(matrix.starts, matrix.ends) &&
         matrix.entries() < (matrix.lines + matrix.width) / lines_per_entry;
}

// Some lines of a matrix, whose columns have other numbers. The values stay where they are.
template <class T, class I>
class renumbered_lines {
 public:
  renumbered_lines(const line_view<T, I>& matrix, const filled_lines<I>& lines, const filled_lines<I>& columns)
      : starts_(make_work<I>(lines.count())),
        ends_(make_work<I>(lines.count())),
        indices_(make_work<I>(matrix.last(matrix.lines - 1))) {
    if (!starts_ || !ends_ || !indices_) return;
    const int threads = filled_lines<I>::threads_for(matrix.entries() + lines.count());
    run_parts(threads, threads, [&](long part) {
      const range mine = split::proportional(lines.count(), threads, part);
      for (index_t i = mine.start; i < mine.end(); ++i) {
        const index_t line = lines.line(i), first = line < matrix.lines ? matrix.first(line) : 0;
        const index_t last = line < matrix.lines ? matrix.last(line) : 0;
        starts_[i] = static_cast<I>(first) + matrix.base;
        ends_[i] = static_cast<I>(last) + matrix.base;
        for (index_t p = first; p < last; ++p)
          indices_[p] = columns.number(static_cast<index_t>(matrix.indices[p]) - matrix.base) + matrix.base;
      }
    });
    view = {lines.count(), columns.count(), matrix.base,    matrix.block_size,
            starts_.get(), ends_.get(),     indices_.get(), matrix.values};
  }
  explicit operator bool() const { return view.starts != nullptr; }

  line_view<T, I> view{};

 private:
  work_array<I> starts_, ends_, indices_;
};

// column(number) is what a column was called in the factors.
template <class T, class I, class Column>
void restore_columns(const result_arrays<T, I>& c, index_t entries, const Column& column) {
  const int threads = filled_lines<I>::threads_for(entries);
  run_parts(threads, threads, [&](long part) {
    const range mine = split::proportional(entries, threads, part);
    for (I* each = *c.columns + mine.start; each < *c.columns + mine.end(); ++each) *each = column(*each - c.base) + c.base;
  });
}

// A square result whose rows and columns are the filled lines of a factor with `lines` of them: multiply(arrays) makes it of
// renumbered factors.
template <class T, class I, class Multiply>
int multiply_filled(const filled_lines<I>& filled, index_t lines, const result_arrays<T, I>& c, const Multiply& multiply) {
  work_array<I> starts = make_work<I>(lines + 1);
  if (!starts) return NUQ_SPARSE_NO_MEMORY;
  I* filled_starts = nullptr;
  if (const int status = multiply(result_arrays<T, I>{c.base, c.values, c.columns, &filled_starts})) return status;
  const work_array<I> own(filled_starts);
  filled.spread(filled_starts, lines, starts.get());
  restore_columns(c, index_t{filled_starts[filled.count()]} - c.base, [&](index_t number) { return filled.line(number); });
  *c.starts = starts.release();
  return NUQ_SPARSE_SUCCESS;
}

}  // namespace nuq
