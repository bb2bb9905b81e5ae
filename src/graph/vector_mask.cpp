// Masks on sparse vectors.

#include <cstddef>
#include <cstring>

#include "graph/mask_test.hpp"
#include "graph/masks.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

#define NUQ_PARAMETERS                                                                                                 \
  int64_t *new_nnz, void **new_indices, void **new_values, uint32_t complement, int64_t mask_length, int64_t mask_nnz, \
      const void *mask_indices, const void *mask_values, int64_t nnz, const void *indices, const void *values
#define NUQ_ARGUMENTS \
  new_nnz, new_indices, new_values, complement, mask_length, mask_nnz, mask_indices, mask_values, nnz, indices, values

// Values are only copied: their size is enough.
template <class MaskIndex, class MaskValue, class Index>
nuq_graph_status apply(std::size_t value_size, NUQ_PARAMETERS) {
  const auto* const index = static_cast<const Index*>(indices);
  const auto for_each_kept = [&](auto&& keep) {
    // Both passes build a mask_test of their own and offer it the same indices in the same order,
    // so that the second keeps the entries that the first has counted. The buffers have room for
    // no more.
    mask_test<MaskIndex, MaskValue> mask(mask_nnz == mask_length, mask_nnz, mask_indices, mask_values, complement != 0);
    for (int64_t i = 0; i < nnz; ++i)
      if (mask.lets_through(index[i])) keep(i);
  };

  int64_t count = 0;
  // Counting first gives the exact sizes: with nnz = 5, entries 1 and 4 kept and values of 8
  // bytes, count is 2 and the values take 16 bytes.
  for_each_kept([&](int64_t) { ++count; });
  work_array<Index> kept = make_work<Index>(count, 4096);
  work_array<std::byte> moved = make_work<std::byte>(count * static_cast<int64_t>(value_size), 4096);
  // The results are stored after this test, so a failed allocation leaves the caller's three
  // outputs unchanged.
  if (!kept || !moved) return NUQ_GRAPH_NO_MEMORY;
  Index* next = kept.get();
  std::byte* next_value = moved.get();
  for_each_kept([&](int64_t i) {
    *next++ = index[i];
    std::memcpy(next_value, static_cast<const std::byte*>(values) + i * value_size, value_size);
    next_value += value_size;
  });
  *new_nnz = count;
  *new_indices = kept.release();
  *new_values = moved.release();
  return NUQ_GRAPH_SUCCESS;
}

}  // namespace

extern "C" {
// The value type enters by sizeof alone, so functions that differ just in v share one
// instantiation of apply.
#define NUQ_DEFINE(mi, mv, i, v)                                                                         \
  NUQ_VISIBLE nuq_graph_status nuq_graph_apply_vector_mask_thr_##mi##_##mv##_##i##_##v(NUQ_PARAMETERS) { \
    return apply<token::mi, token::mv, token::i>(sizeof(token::v), NUQ_ARGUMENTS);                       \
  }
NUQ_WIDTHS1(NUQ_VALUES1, NUQ_WIDTHS2, NUQ_VALUES2, NUQ_DEFINE)
}

}  // namespace nuq::graph

using namespace nuq::graph;

// Filled at compile time: a slot outside 0 to 99 would stop the build instead of writing past the
// array. Combinations that NUQ_ENTER does not get stay null.
constexpr std::array<vector_mask*, 100> nuq_graph_apply_vector_mask_thr_funcptr_table = [] {
  std::array<vector_mask*, 100> table{};
#define NUQ_ENTER(mi, mv, i, v)                                                                                   \
  table[vector_mask_slot(type_code<token::mi>, type_code<token::mv>, type_code<token::i>, type_code<token::v>)] = \
      nuq_graph_apply_vector_mask_thr_##mi##_##mv##_##i##_##v;
  NUQ_WIDTHS1(NUQ_VALUES1, NUQ_WIDTHS2, NUQ_VALUES2, NUQ_ENTER)
  return table;
}();
