/*
 * Defines the typed entry points for a matrix times a sparse vector, plain and masked, and the
 * constant tables that find them by type codes. Macros stamp out one function for each combination
 * of ring, variant and types; it packs its untyped pointers with their type codes and hands them
 * to `run`. That puts an unsorted mask in order, calls the common product and passes its arrays to
 * the caller. The same lists of types then fill the tables, whose layout is blocks by result type,
 * within them blocks by mask type, and within those a slot for the remaining types.
 */
#include "graph/sparse/instances.hpp"

#include "graph/product/product.hpp"
#include "graph/sparse/product.hpp"

namespace nuq::graph {
namespace {

using std::int64_t;
using std::uint32_t;

#define NUQ_OUTPUT int64_t *nnz, void **indices, void **values
// The last pointer has no name because no function here reads it; it remains since the signature
// must match the type that the tables hold.
#define NUQ_INPUTS                                                                                                            \
  const void *col_ptr, const void *row_idx, const void *a_values, int64_t x_nnz, const void *x_indices, const void *x_values, \
      const int64_t *
#define NUQ_MASK uint32_t complement, int64_t mask_nnz, const void *mask_indices, const void *mask_values

// The mask comes by value, so its pointers can be exchanged here without the caller noticing.
nuq_graph_status run(const sparse::operands& given, sparse::mask_view mask, NUQ_OUTPUT) {
  // Declared outside the block because the mask may point to what it holds until the product is
  // done.
  operand rows_of_mask;
  // The product gets its mask in ascending order. One that ascends already is used in place,
  // without the cost of sorting.
  if (mask.nnz > 0 && !ascend(mask.indices, mask.index_type, mask.nnz)) {
    const int64_t all[] = {0, mask.nnz};
    // The mask is dressed up as a matrix with a single line, from 0 to mask.nnz, so that the
    // sorting of matrix lines serves here too. Its values go along, to stay with their indices.
    rows_of_mask = {1, 0, all, mask.indices, mask.values, type_code<int64_t>, mask.index_type, mask.value_type, {}, {}, {}};
    const nuq_graph_status status = sort_lines(rows_of_mask, 2);
    if (status != NUQ_GRAPH_SUCCESS) return status;
    mask.indices = rows_of_mask.idx;
    mask.values = rows_of_mask.val;
  }
  sparse::result y;
  const nuq_graph_status status = sparse::multiply(given, mask, y);
  // On failure the three outputs aren't written.
  if (status != NUQ_GRAPH_SUCCESS) return status;
  *nnz = y.nnz;
  *indices = y.indices;
  *values = y.values;
  return status;
}

}  // namespace

extern "C" {
// Matrix and x share the index type i and the value type v. The fields after x_values, which the
// driver fills with the number of rows and the matrix by rows, are left out here.
#define NUQ_OPERANDS(over, reads, p, i, v) \
  {sparse::ring::over,                     \
   reads,                                  \
   type_code<token::p>,                    \
   type_code<token::i>,                    \
   type_code<token::v>,                    \
   col_ptr,                                \
   row_idx,                                \
   a_values,                               \
   x_nnz,                                  \
   x_indices,                              \
   x_values}
// The types i and v stand twice in the name, once for the matrix and once for x. The empty braces
// are a mask without entries, which lets every row through.
#define NUQ_DEFINE(over, variant, reads, p, i, v)                                                                            \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxspv_##over##_thr##variant##_##p##_##i##_##v##_##i##_##v(NUQ_OUTPUT, NUQ_INPUTS) { \
    return run(NUQ_OPERANDS(over, reads, p, i, v), {}, nnz, indices, values);                                                \
  }
// Here m is the type of the mask's values; its indices have the matrix's type i. No length of the
// mask is known, so the flag that the driver sets for a mask with as many entries as places is
// false.
#define NUQ_DEFINE_MASKED(over, variant, reads, m, p, i, v)                                                                  \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxspv_masked_##over##_thr##variant##_##m##_##p##_##i##_##v##_##i##_##v(             \
      NUQ_OUTPUT, NUQ_MASK, NUQ_INPUTS) {                                                                                    \
    return run(NUQ_OPERANDS(over, reads, p, i, v),                                                                           \
               {mask_nnz, mask_indices, mask_values, type_code<token::i>, type_code<token::m>, false, complement != 0}, nnz, \
               indices, values);                                                                                             \
  }
// X(semiring, variant, reads the matrix's values, types): a mask's type comes first.
#define NUQ_RING(X, over)           \
  NUQ_GRAPH_TUPLES(X, over, , true) \
  NUQ_GRAPH_TUPLES(X, over, _nomatval, false)
#define NUQ_MASKED_RING(X, over)                                      \
  NUQ_VALUES2(NUQ_WIDTHS1, NUQ_WIDTHS2, NUQ_VALUES1, X, over, , true) \
  NUQ_VALUES2(NUQ_WIDTHS1, NUQ_WIDTHS2, NUQ_VALUES1, X, over, _nomatval, false)

// A ring added here can be called by name, but is found by type codes only once it also has a
// block in the tables below.
NUQ_RING(NUQ_DEFINE, plus_times_fp32)
NUQ_RING(NUQ_DEFINE, plus_times_i32)
NUQ_RING(NUQ_DEFINE, any_times_fp32)
NUQ_RING(NUQ_DEFINE, any_times_i32)
NUQ_RING(NUQ_DEFINE, min_plus_i32)
NUQ_MASKED_RING(NUQ_DEFINE_MASKED, plus_times_fp32)
NUQ_MASKED_RING(NUQ_DEFINE_MASKED, plus_times_i32)
NUQ_MASKED_RING(NUQ_DEFINE_MASKED, any_times_fp32)
NUQ_MASKED_RING(NUQ_DEFINE_MASKED, any_times_i32)
NUQ_MASKED_RING(NUQ_DEFINE_MASKED, min_plus_i32)

// No values are read, so that their types aren't in the names.
#define NUQ_DEFINE_PAIR(p, i)                                                                            \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxspv_any_pair_bl_thr_##p##_##i##_##i(NUQ_OUTPUT, NUQ_INPUTS) { \
    return run(NUQ_OPERANDS(any_pair_bl, false, p, i, bl), {}, nnz, indices, values);                    \
  }
#define NUQ_DEFINE_MASKED_PAIR(m, p, i)                                                                                      \
  NUQ_VISIBLE nuq_graph_status nuq_graph_mxspv_masked_any_pair_bl_thr_##m##_##p##_##i##_##i(NUQ_OUTPUT, NUQ_MASK,            \
                                                                                            NUQ_INPUTS) {                    \
    return run(NUQ_OPERANDS(any_pair_bl, false, p, i, bl),                                                                   \
               {mask_nnz, mask_indices, mask_values, type_code<token::i>, type_code<token::m>, false, complement != 0}, nnz, \
               indices, values);                                                                                             \
  }
NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_DEFINE_PAIR)
NUQ_VALUES2(NUQ_WIDTHS1, NUQ_WIDTHS2, NUQ_DEFINE_MASKED_PAIR)
}

}  // namespace nuq::graph

using namespace nuq::graph;

#define NUQ_SLOT(reads, p, i, v) sparse_slot(reads, type_code<token::p>, type_code<token::i>, type_code<token::v>)
#define NUQ_MASK_BLOCK(m) sub_code(type_code<token::m>)
// This works only inside the initializers below, since it writes to their local `table` and
// `block`. They are evaluated at compile time, where a slot beyond the end of the array stops the
// build.
#define NUQ_ENTER(over, variant, reads, p, i, v) \
  table[block + NUQ_SLOT(reads, p, i, v)] = nuq_graph_mxspv_##over##_thr##variant##_##p##_##i##_##v##_##i##_##v;
// A mask type takes 400 slots, so five of them make up the 2000 of a result type. In the second
// block, a mask code of 2 and a slot of 37 give 2000 + 800 + 37 = 2837.
#define NUQ_ENTER_MASKED(over, variant, reads, m, p, i, v)            \
  table[block + 400 * NUQ_MASK_BLOCK(m) + NUQ_SLOT(reads, p, i, v)] = \
      nuq_graph_mxspv_masked_##over##_thr##variant##_##m##_##p##_##i##_##v##_##i##_##v;

// One block for each result type.
#define NUQ_TABLES(name, blocks, entries)                                                                              \
  constexpr std::array<sparse_product*, 400 * blocks> nuq_graph_mxspv_thr_##name##_funcptr_table = [] {                \
    std::array<sparse_product*, 400 * blocks> table{};                                                                 \
    int block = 0;                                                                                                     \
    entries(NUQ_RING, NUQ_ENTER, 400) return table;                                                                    \
  }();                                                                                                                 \
  constexpr std::array<masked_sparse_product*, 2000 * blocks> nuq_graph_mxspv_masked_thr_##name##_funcptr_table = [] { \
    std::array<masked_sparse_product*, 2000 * blocks> table{};                                                         \
    int block = 0;                                                                                                     \
    entries(NUQ_MASKED_RING, NUQ_ENTER_MASKED, 2000) return table;                                                     \
  }();
// The order of the rings is the layout of the table: fp32 starts at 0, i32 at 400, or at 2000 with
// a mask. Exchanging them would make lookups return the function of the wrong type.
#define NUQ_PLUS_TIMES(RING, X, length)     \
  RING(X, plus_times_fp32) block += length; \
  RING(X, plus_times_i32)
#define NUQ_ANY_TIMES(RING, X, length)     \
  RING(X, any_times_fp32) block += length; \
  RING(X, any_times_i32)
// With a single result type, `block` stays 0 and the length isn't needed.
#define NUQ_MIN_PLUS(RING, X, length) RING(X, min_plus_i32)
// The number of blocks must equal the number of rings in the list: two give 800 plain and 4000
// masked slots. Slots that no function enters stay null.
NUQ_TABLES(plus_times, 2, NUQ_PLUS_TIMES)
NUQ_TABLES(any_times, 2, NUQ_ANY_TIMES)
NUQ_TABLES(min_plus, 1, NUQ_MIN_PLUS)

constexpr std::array<sparse_product*, 8> nuq_graph_mxspv_thr_any_pair_funcptr_table = [] {
  // Types of values play no part, so the pointer and index types alone choose the slot.
  std::array<sparse_product*, 8> table{};
#define NUQ_ENTER_PAIR(p, i) \
  table[pair_slot(type_code<token::p>, type_code<token::i>)] = nuq_graph_mxspv_any_pair_bl_thr_##p##_##i##_##i;
  NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_ENTER_PAIR)
  return table;
}();
constexpr std::array<masked_sparse_product*, 40> nuq_graph_mxspv_masked_thr_any_pair_funcptr_table = [] {
  std::array<masked_sparse_product*, 40> table{};
// Eight slots for each of five mask types make 40: a mask code of 3 and a pair slot of 2 give 26.
#define NUQ_ENTER_MASKED_PAIR(m, p, i)                                                 \
  table[8 * NUQ_MASK_BLOCK(m) + pair_slot(type_code<token::p>, type_code<token::i>)] = \
      nuq_graph_mxspv_masked_any_pair_bl_thr_##m##_##p##_##i##_##i;
  NUQ_VALUES2(NUQ_WIDTHS1, NUQ_WIDTHS2, NUQ_ENTER_MASKED_PAIR)
  return table;
}();
