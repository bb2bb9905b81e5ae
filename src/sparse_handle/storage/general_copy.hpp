#pragma once

#include "sparse_handle/make_handle.hpp"
#include "sparse_handle/storage/count_and_fill.hpp"
#include "sparse_handle/storage/order.hpp"
#include "sparse_handle/storage/transpose.hpp"

namespace nuq {

// Which triangle of the stored entries counts, and what its mirror image is.
struct triangle_meaning {
  bool upper;
  bool hermitian;
  bool unit;  // ones on the diagonal, whatever is stored there
};

namespace general_copy_details {

enum class item { as_stored, mirrored, diagonal, repeated_diagonal, identity };

// The block on the diagonal that a stored block means: the named triangle's elements and their mirror images.
template <class T>
void write_diagonal_block(index_t order, bool fast_above_slow, const triangle_meaning& meaning, T one, const T* stored,
                          T* block) {
  for (index_t slow = 0; slow < order; ++slow)
    for (index_t fast = 0; fast < order; ++fast) {
      const bool counts = fast_above_slow ? fast > slow : fast < slow;
      const T mirror = stored[fast * order + slow];
      T& element = block[slow * order + fast];
      if (fast == slow)
        element = meaning.unit ? one : stored[slow * order + fast];
      else if (counts)
        element = stored[slow * order + fast];
      else
        element = meaning.hermitian ? conjugate(mirror) : mirror;
    }
}

}  // namespace general_copy_details

// The whole of a matrix of which one triangle is stored: sorted lines counted from 0, in the source's format. Entries of the
// other triangle are never read.
template <class T, class I>
int make_general_copy(const storage_record<T, I>& source, const triangle_meaning& meaning,
                      record_ptr<storage_record<T, I>>& copy) {
  using enum general_copy_details::item;
  const line_view<T, I> lines = view_of(source);
  if (lines.lines != lines.width) return NUQ_SPARSE_INVALID;
  if (source.lacks_values()) return NUQ_SPARSE_NOT_SUPPORTED;
  const index_t order = lines.block_size, elements = lines.block_elements(), entries = lines.entries();
  const bool index_above_line = meaning.upper != (source.format == storage_format::csc);
  const int threads = threads_for_scattering<T, I>(2 * entries, elements);
  const index_t segments = line_counters<I>::segments(threads, lines.lines, entries);

  // Every stored entry off the diagonal goes into its own line and into that of its index.
  const auto items = [&](long segment, const auto& send) {
    const range part = lines.part(segments, segment);
    for (index_t line = part.start; line < part.end(); ++line) {
      bool has_ones = false;
      for (index_t p = lines.first(line); p < lines.last(line); ++p) {
        const index_t index = static_cast<index_t>(lines.indices[p]) - lines.base;
        if (index == line) {
          if (meaning.unit && has_ones && order == 1) continue;
          send(line, line, p, has_ones ? repeated_diagonal : diagonal);
          has_ones = true;
        } else if (index_above_line ? index > line : index < line) {
          send(line, index, p, as_stored);
          send(index, line, p, mirrored);
        }
      }
      if (meaning.unit && !has_ones) send(line, line, index_t{0}, identity);
    }
  };

  const auto counters = make_work<I>(segments * lines.lines);
  auto starts = make_work<I>(lines.lines + 1);
  if (!counters || !starts) return NUQ_SPARSE_NO_MEMORY;
  line_counters<I> copy_lines(threads, segments, lines.lines, counters.get());
  copy_lines.count(items);
  const index_t count = copy_lines.arrange(0, starts.get());
  if (count < 0) return NUQ_SPARSE_INTERNAL;
  auto indices = make_work<I>(count);
  auto values = make_work<T>(count * elements);
  if (!indices || !values) return NUQ_SPARSE_NO_MEMORY;

  copy_lines.fill(items, [&](index_t place, index_t index, index_t position, general_copy_details::item kind) {
    indices[place] = static_cast<I>(index);
    const T* const from = lines.values + position * elements;
    T* const to = values.get() + place * elements;
    switch (kind) {
      case as_stored: std::copy_n(from, elements, to); break;
      case mirrored: transpose_block(order, meaning.hermitian, from, to); break;
      case diagonal:
      case repeated_diagonal:
        general_copy_details::write_diagonal_block(order, meaning.upper != (source.block_layout != 0), meaning,
                                                   kind == diagonal ? T{1} : T{}, from, to);
        break;
      case identity:
        for (index_t i = 0; i < elements; ++i) to[i] = i / order == i % order ? T{1} : T{};
    }
  });

  storage_shape<I> shape = source;
  shape.base = 0;
  auto made = make_storage<T, I>(shape, {std::move(starts), {}, std::move(indices), std::move(values)});
  if (!made) return NUQ_SPARSE_NO_MEMORY;
  sort_lines(*made);
  made->sorted = true;
  copy = std::move(made);
  return NUQ_SPARSE_SUCCESS;
}

// Leaves such a copy on the handle, for later calls and for other readers.
template <class T, class I>
int provide_general(const typed_handle<T, I>& handle, int type, int fill) {
  const auto& kept = handle.general_for(type, fill);
  if (kept) return NUQ_SPARSE_SUCCESS;
  record_ptr<storage_record<T, I>> made;
  const triangle_meaning meaning{fill != NUQ_SPARSE_LOWER, type == NUQ_SPARSE_HERMITIAN, false};
  const int status = make_general_copy(*handle.storage, meaning, made);
  if (status == NUQ_SPARSE_SUCCESS) kept.offer(std::move(made));
  return status;
}

}  // namespace nuq
