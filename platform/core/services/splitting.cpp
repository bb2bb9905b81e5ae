// Parts of a range for the threads of a team: contiguous, in order, covering it all.

#include <algorithm>
#include <cmath>

#include "platform/core/services.h"

namespace {

// Longer parts come first; lengths differ by at most one.
int64_t even_part(int64_t index, int64_t count, int64_t total, int64_t* length) {
  const int64_t share = total / count, rest = total % count;
  *length = share + (index < rest);
  return index * share + std::min(index, rest);
}

// Where the first `part` of `count` equal areas of a triangle ends, whose columns grow by one element each.
int64_t growing_border(int64_t part, int64_t count, int64_t total) {
  const double columns = std::sqrt(static_cast<double>(part) / static_cast<double>(count)) * static_cast<double>(total);
  return std::clamp<int64_t>(std::llround(columns), 0, total);
}

}  // namespace

extern "C" {

int64_t nuq_serv_divbythreads(const int64_t* index, const int64_t* count, const int64_t* total, int64_t* length) {
  if (*total < 1 || *count < 1) return *length = 0;
  return even_part(*index, *count, *total, length);
}

// Whole blocks, but for the last part that has any.
int64_t nuq_serv_divbythreadsnb(const int64_t* index, const int64_t* count, const int64_t* total, const int64_t* block,
                                int64_t* length) {
  if (*total < 1 || *count < 1) return *length = 0;
  const int64_t size = std::max<int64_t>(*block, 1);
  int64_t blocks;
  const int64_t start = std::min(*total, even_part(*index, *count, (*total + size - 1) / size, &blocks) * size);
  *length = std::min(blocks * size, *total - start);
  return start;
}

// Either triangle grows by one element from column to column, counted from its short end.
int64_t nuq_serv_divbythreadstr(const int64_t* index, const int64_t* count, const int64_t* total, const char*, int64_t* length,
                                int) {
  if (*total < 1 || *count < 1) return *length = 0;
  const int64_t first = growing_border(*index, *count, *total);
  *length = growing_border(*index + 1, *count, *total) - first;
  return first;
}

}  // extern "C"
