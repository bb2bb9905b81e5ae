#pragma once

#include <bit>
#include <cstdint>

#include "sparse_blas/slices.hpp"
#include "sparse_blas/split.hpp"
#include "threading/work_array.hpp"

// Where lines add to any place of a result, a place that many of them meet gets a long sum, though nobody forms it in one go: a
// full column, or each column of a tall matrix. Such places are set aside after each slice of the lines and begin at zero
// again.
namespace nuq {

// Some lines tell which places these are: for_each_place(line, note) calls note(place). A place is frequent if several of them
// meet it: two lines soon share one by chance, and a line that meets one again and again says nothing about the others.
class frequent_places {
 public:
  static constexpr index_t fewest_lines = 1 << 16;  // shorter sums lose little

  template <class ForEachPlace>
  frequent_places(range lines, const ForEachPlace& for_each_place) {
    if (lines.length < fewest_lines) return;
    const index_t samples = std::clamp<index_t>(lines.length / 2048, 32, 1 << 14),
                  often = std::clamp<index_t>(samples / 128, 4, 16);
    const auto for_each_sample = [&](const auto& note) {
      for (index_t s = 0; s < samples; ++s)
        for_each_place(lines.start + split::proportional(lines.length, samples, s).start,
                       [&](index_t place) { note(place, s); });
    };
    index_t met = 0;
    for_each_sample([&](index_t, index_t) { ++met; });
    const index_t room = std::bit_ceil(2 * static_cast<std::uint64_t>(met) + 1);
    const work_array<meeting> table = make_work<meeting>(room);
    if (!table) return;
    std::fill_n(table.get(), room, meeting{});
    for_each_sample([&](index_t place, index_t line) { add(table.get(), room, place, line); });
    keep_frequent(table.get(), room, often);
  }
  index_t count() const { return count_; }
  index_t operator[](index_t i) const { return places_[i]; }

 private:
  struct meeting {
    index_t place, last_line, lines;
  };

  // A place stands in the table where its hash says, or in the next free element.
  [[gnu::noinline]] static void add(meeting* table, index_t room, index_t place, index_t line) {
    std::uint64_t i = (static_cast<std::uint64_t>(place) * 0x9e3779b97f4a7c15) >> 32;
    while (table[i &= room - 1].lines > 0 && table[i].place != place) ++i;
    if (table[i].lines == 0 || table[i].last_line != line) table[i] = {place, line, table[i].lines + 1};
  }
  [[gnu::noinline]] void keep_frequent(const meeting* table, index_t room, index_t often) {
    const auto is_frequent = [&](const meeting& m) { return m.lines >= often; };
    places_ = make_work<index_t>(std::count_if(table, table + room, is_frequent));
    if (!places_) return;
    for (index_t i = 0; i < room; ++i)
      if (is_frequent(table[i])) places_[count_++] = table[i].place;
    std::sort(places_.get(), places_.get() + count_);
  }

  work_array<index_t> places_;
  index_t count_ = 0;
};

// add(slice) adds some lines to the result. sum_at(place, j) is where that has the sums of a frequent place, of which there are
// `width`, or null where it has none. Loops over entries are functions of their own, as in cut_long_lines.
template <class T, class Add, class SumAt>
void add_in_slices(range lines, const frequent_places& places, index_t width, const Add& add, const SumAt& sum_at) {
  const index_t count = places.count() * width;
  const work_array<T> earlier = count > 0 ? make_work<T>(count) : nullptr;
  // Without lines the result keeps what it holds.
  if (!earlier || lines.length < 1) return add(lines);
  std::fill_n(earlier.get(), count, T{});
  const auto for_each_sum = [&](const auto& use) {
    for (index_t i = 0; i < count; ++i)
      if (T* const sum = sum_at(places[i / width], i % width)) use(*sum, earlier[i]);
  };
  constexpr index_t lines_a_place = 64;  // so that it costs nothing
  for_each_block(lines, std::max(slice_length, lines_a_place * places.count()), false, [&](range slice) {
    add(slice);
    for_each_sum([](T& sum, T& before) { before += std::exchange(sum, T{}); });
  });
  for_each_sum([](T& sum, const T& before) { sum = before; });
}

}  // namespace nuq
