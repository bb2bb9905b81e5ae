#pragma once

#include "graph/types.hpp"

// Exported names of function families whose members differ in their element types, one token a type:
//   nuq_graph_create_transposed_format_thr_i32_i64_fp32
// Each list hands every one of its tokens on to the next one, the last one hands them all to a macro:
//   NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_VALUES1, X, any, arguments)   gives X(any, arguments, i32, i32, i32) and 19 more.
// A list can't stand within itself: hence the copies. Use X once to define the functions, once to enter them in their table.
#define NUQ_WIDTHS1(next, ...) next(__VA_ARGS__ __VA_OPT__(, ) i32) next(__VA_ARGS__ __VA_OPT__(, ) i64)
#define NUQ_WIDTHS2(next, ...) next(__VA_ARGS__ __VA_OPT__(, ) i32) next(__VA_ARGS__ __VA_OPT__(, ) i64)
#define NUQ_WIDTHS3(next, ...) next(__VA_ARGS__ __VA_OPT__(, ) i32) next(__VA_ARGS__ __VA_OPT__(, ) i64)
#define NUQ_WIDTHS4(next, ...) next(__VA_ARGS__ __VA_OPT__(, ) i32) next(__VA_ARGS__ __VA_OPT__(, ) i64)
#define NUQ_VALUES1(next, ...)                                                                                    \
  next(__VA_ARGS__ __VA_OPT__(, ) i32) next(__VA_ARGS__ __VA_OPT__(, ) i64) next(__VA_ARGS__ __VA_OPT__(, ) fp32) \
      next(__VA_ARGS__ __VA_OPT__(, ) fp64) next(__VA_ARGS__ __VA_OPT__(, ) bl)
#define NUQ_VALUES2(next, ...)                                                                                    \
  next(__VA_ARGS__ __VA_OPT__(, ) i32) next(__VA_ARGS__ __VA_OPT__(, ) i64) next(__VA_ARGS__ __VA_OPT__(, ) fp32) \
      next(__VA_ARGS__ __VA_OPT__(, ) fp64) next(__VA_ARGS__ __VA_OPT__(, ) bl)

// X(..., pointer, index, value) for the 20 combinations that every kernel family has.
#define NUQ_GRAPH_TUPLES(X, ...) NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_VALUES1, X __VA_OPT__(, ) __VA_ARGS__)
// The same for families with int32 values only.
#define NUQ_GRAPH_WIDTHS(X, ...) NUQ_WIDTHS1(NUQ_WIDTHS2, NUQ_VALUE_I32, X __VA_OPT__(, ) __VA_ARGS__)
#define NUQ_VALUE_I32(next, ...) next(__VA_ARGS__, i32)

// The tables are read by type codes. Each one's slot is a sum over its types, in which index arrays count when they have 64
// bits, pointer arrays when they have 32, and values by their `sub_code`.
namespace nuq::graph {

constexpr int wide_index(std::uint32_t index_type) { return index_type == type_code<std::int64_t>; }
constexpr int narrow_pointer(std::uint32_t index_type) { return index_type == type_code<std::int32_t>; }

}  // namespace nuq::graph
