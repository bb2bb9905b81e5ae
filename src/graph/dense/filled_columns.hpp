#pragma once

#include <cstring>
#include <numeric>

#include "blas/split.hpp"
#include "graph/slices.hpp"
#include "threading/team.hpp"
#include "threading/work_array.hpp"

namespace nuq::graph {

// The columns that have entries, one behind the other, with their elements of x.
struct filled_columns {
  work_array<std::byte> pointers, x;
  std::int64_t count = 0;

  // False: no memory.
  bool find(const product_types& types, const void* col_ptr, const void* all_x, range columns, int threads) {
    const work_array<std::int64_t> places = make_work<std::int64_t>(threads + 1);
    if (!places) return false;
    const auto for_each_filled = [&](long part, const auto& visit) {
      const range mine = split::balanced(columns.length, threads, part);
      const std::int64_t first = columns.start + mine.start;
      const auto walk = [&](const auto* pointer) {
        for (std::int64_t column = first; column < first + mine.length; ++column)
          if (pointer[column] != pointer[column + 1]) visit(column);
      };
      types.pointer == 4 ? walk(static_cast<const std::int32_t*>(col_ptr)) : walk(static_cast<const std::int64_t*>(col_ptr));
    };
    run_parts(threads, threads, [&](long part) {
      std::int64_t found = 0;
      for_each_filled(part, [&](std::int64_t) { ++found; });
      places[part + 1] = found;
    });
    places[0] = 0;
    std::partial_sum(places.get(), places.get() + threads + 1, places.get());
    count = places[threads];
    const auto size = [](std::size_t element) { return static_cast<std::int64_t>(element); };
    pointers = make_work<std::byte>((count + 1) * size(types.pointer));
    x = make_work<std::byte>(count * size(types.value));
    if (!pointers || !x) return false;
    const auto copy = [&](const void* from, std::int64_t place, std::byte* to, std::int64_t next, std::size_t element) {
      std::memcpy(to + next * size(element), advanced(from, place, element), element);
    };
    run_parts(threads, threads, [&](long part) {
      std::int64_t next = places[part];
      for_each_filled(part, [&](std::int64_t column) {
        copy(col_ptr, column, pointers.get(), next, types.pointer);
        copy(all_x, column, x.get(), next++, types.value);
      });
    });
    copy(col_ptr, columns.end(), pointers.get(), count, types.pointer);
    return true;
  }
};

}  // namespace nuq::graph
