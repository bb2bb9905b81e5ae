// Dot products search long lines, which must ascend for that, as must the rows of a mask. Callers' lines may come in any order,
// and so do those of products row by row: they are sorted in a copy then.

#include <nuq/service.h>

#include <algorithm>
#include <atomic>
#include <cstring>

#include "graph/kernels/stubs.hpp"
#include "graph/product/product.hpp"
#include "graph/product/row_blocks.hpp"
#include "graph/shares.hpp"
#include "threading/paying_threads.hpp"
#include "threading/processor.hpp"
#include "threading/team.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;

// Defines overloads of sort_line, so that templates reach the right exported sort through their
// pointer types. With values, these move along with their keys. Anything but 0 is a failure.
#define NUQ_SORT(i, v)                                              \
  int sort_line(int64_t length, token::i* keys, token::v* values) { \
    return nuq_graph_sort2_def_i64_##i##_##v(length, keys, values); \
  }
NUQ_WIDTHS1(NUQ_VALUES1, NUQ_SORT)
#define NUQ_SORT_KEYS(i) \
  int sort_line(int64_t length, token::i* keys) { return nuq_graph_sort1_def_i64_##i##_fp32(length, keys); }
NUQ_WIDTHS1(NUQ_SORT_KEYS)

template <class Body>
void for_each_line(const operand& o, int64_t shortest, const Body& body) {
  // Calls the body with the offset and length of each line that has at least `shortest` entries.
  // Several threads do so at once, hence the bodies below report through atomics.
  with_index_type(o.ptr_type, [&]<class P>(P) {
    const P* const ptr = static_cast<const P*>(o.ptr);
    constexpr double bytes_per_line = sizeof(P), bytes_per_entry = 4;
    const double entries = static_cast<double>(ptr[o.lines] - ptr[0]);
    // The number of threads follows from an estimate of the bytes: 1000 lines with 64-bit pointers
    // and 10000 entries count as 8000 + 40000.
    const int threads = paying_threads(nuq_serv_get_max_threads(), 0,
                                       bytes_per_line * static_cast<double>(o.lines) + bytes_per_entry * entries);
    row_blocks blocks(o.lines, threads, entries);
    run_team(threads, [&](int, int) {
      blocks.take_all([&](int64_t first, int64_t last) {
        for (int64_t line = first; line < last; ++line)
          if (const int64_t length = ptr[line + 1] - ptr[line]; length >= shortest) body(ptr[line], length);
      });
    });
  });
}

// Goes through to the end without an early exit, which lets the compiler compare many pairs at
// once. Equal neighbours are in order: 2, 5, 5 passes, 5, 2 doesn't.
template <class I>
[[gnu::always_inline]] inline bool is_in_order(const I* indices, int64_t count) {
  I falls = 0;  // as wide as an index, so that a register holds many
  for (int64_t j = 1; j < count; ++j) falls |= indices[j] < indices[j - 1];
  return falls == 0;
}
// Older processors can't compare several long numbers at once.
template <class I>
[[gnu::target("arch=x86-64-v3")]] bool is_in_order_wide(const I* indices, int64_t count) {
  // The function is inlined here, so its loop is compiled anew with the wider instructions that
  // this target allows.
  return is_in_order(indices, count);
}
template <class I>
bool ascends(const I* indices, int64_t count) {
  return nuq_core_runs_class(processor::avx2) ? is_in_order_wide(indices, count) : is_in_order(indices, count);
}

work_array<std::byte> copy_of(const void* array, int64_t bytes) {
  work_array<std::byte> copy = make_work<std::byte>(bytes, 4096);
  if (copy) std::memcpy(copy.get(), array, bytes);
  return copy;
}

}  // namespace

bool ascend(const void* indices, std::uint32_t type, int64_t count) {
  return with_index_type(type, [&]<class I>(I) {
    std::atomic<bool> all{true};
    // Neighbouring pairs are shared out, not indices. A share of 3 pairs from position 3 reads
    // indices 3 to 6, so a fall on the border between two shares isn't missed.
    for_shares(count - 1, sizeof(I), [&](range pairs) {
      if (!ascends(static_cast<const I*>(indices) + pairs.start, pairs.length + 1)) all = false;
    });
    return all.load();
  });
}

nuq_graph_status sort_lines(operand& o, int64_t shortest) {
  return with_index_type(o.idx_type, [&]<class I>(I) {
    std::atomic<bool> all_ascend{true};
    for_each_line(o, shortest, [&](int64_t start, int64_t length) {
      const I* const line = static_cast<const I*>(o.idx) + start;
      if (!ascends(line, length)) all_ascend = false;
    });
    if (all_ascend) return NUQ_GRAPH_SUCCESS;

    // The last pointer, not the number of entries: the copy begins where the array does, so the
    // line pointers fit it unchanged.
    const int64_t end = pointer_at(o.ptr, o.lines, element_size(o.ptr_type));
    o.sorted_idx = copy_of(o.idx, end * static_cast<int64_t>(sizeof(I)));
    if (o.val) o.sorted_val = copy_of(o.val, end * element_size(o.val_type));
    if (!o.sorted_idx || (o.val && !o.sorted_val)) return NUQ_GRAPH_NO_MEMORY;
    I* const idx = reinterpret_cast<I*>(o.sorted_idx.get());
    std::atomic<int> failures{0};
    with_value_type(o.val_type, [&]<class V>(V) {
      // Null for an operand without values, which selects the sort by keys alone below.
      V* const val = reinterpret_cast<V*>(o.sorted_val.get());
      for_each_line(o, shortest, [&](int64_t start, int64_t length) {
        if ((val ? sort_line(length, idx + start, val + start) : sort_line(length, idx + start)) != 0) ++failures;
      });
    });
    // The operand reads the copies from here on and owns them too, while the caller's arrays stay
    // as they were.
    o.idx = o.sorted_idx.get();
    if (o.val) o.val = o.sorted_val.get();
    return failures == 0 ? NUQ_GRAPH_SUCCESS : NUQ_GRAPH_FAILED;
  });
}

}  // namespace nuq::graph
