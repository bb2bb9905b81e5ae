#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <utility>

#include "threading/work_array.hpp"

namespace nuq::sparse {

// Puts the columns of a row in order, of which no two are equal. Comparing them would take longer than the products that they
// come from. Instead each sets a bit, and one in a summary that leads to the words with bits: reading them back takes as long
// as there are columns.
template <class I>
class column_sorter {
 public:
  void sort(I* columns, std::int64_t count) {
    if (count <= few) return std::sort(columns, columns + count);
    I lowest = columns[0], highest = columns[0];
    for (std::int64_t i = 1; i < count; ++i) {
      lowest = std::min(lowest, columns[i]);
      highest = std::max(highest, columns[i]);
    }
    const std::int64_t summaries = (static_cast<std::int64_t>(highest) - lowest) / (64 * 64) + 1;
    if (summaries > 32 * count || !has_room_for(summaries)) return std::sort(columns, columns + count);

    std::uint64_t *const summary = words_.get(), *const bits = summary + summaries_;
    for (std::int64_t i = 0; i < count; ++i) {
      const std::uint64_t place = static_cast<std::uint64_t>(columns[i] - lowest);
      bits[place / 64] |= std::uint64_t{1} << place % 64;
      summary[place / 64 / 64] |= std::uint64_t{1} << place / 64 % 64;
    }
    for (std::int64_t i = 0; i < summaries; ++i)
      take_bits(summary[i], [&](std::int64_t word) {
        take_bits(bits[64 * i + word],
                  [&](std::int64_t bit) { *columns++ = static_cast<I>(64 * (64 * i + word) + bit + lowest); });
      });
  }

 private:
  static constexpr std::int64_t few = 24;

  // Leaves none, for the next row.
  template <class F>
  static void take_bits(std::uint64_t& word, const F& f) {
    for (std::uint64_t left = std::exchange(word, 0); left != 0; left &= left - 1) f(std::countr_zero(left));
  }

  bool has_room_for(std::int64_t summaries) {
    if (summaries <= summaries_) return true;
    const std::int64_t wanted = 2 * summaries;
    words_ = make_work<std::uint64_t>(wanted * 65);
    summaries_ = words_ ? wanted : 0;
    std::fill_n(words_.get(), summaries_ * 65, std::uint64_t{0});
    return summaries_ > 0;
  }

  work_array<std::uint64_t> words_;
  std::int64_t summaries_ = 0;
};

}  // namespace nuq::sparse
