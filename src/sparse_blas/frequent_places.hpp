#pragma once

#include "sparse_blas/index_table.hpp"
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
    // One from each stretch of the lines, but never at equal distances: the busiest lines of a graph often have round numbers.
    constexpr index_t odd = 40503;
    const auto for_each_sample = [&](const auto& note) {
      for (index_t s = 0; s < samples; ++s) {
        const range stretch = split::proportional(lines.length, samples, s);
        for_each_place(lines.start + stretch.start + s * odd % stretch.length, [&](index_t place) { note(place, s); });
      }
    };
    index_t met = 0;
    for_each_sample([&](index_t, index_t) { ++met; });
    meetings table;
    if (!table.clear(met, {})) return;
    for_each_sample([&](index_t place, index_t line) { add(table, place, line); });
    keep_frequent(table, often);
  }
  index_t count() const { return count_; }
  index_t operator[](index_t i) const { return places_[i]; }

 private:
  struct meeting {
    index_t last_line, lines;
  };
  using meetings = index_table<index_t, meeting>;

  [[gnu::noinline]] static void add(meetings& table, index_t place, index_t line) {
    auto& [index, met] = table[place];
    index = place;
    if (met.lines == 0 || met.last_line != line) met = {line, met.lines + 1};
  }
  [[gnu::noinline]] void keep_frequent(const meetings& table, index_t often) {
    const auto for_each_frequent = [&](const auto& body) {
      table.for_each([&](const meetings::slot& entry) {
        if (entry.value.lines >= often) body(entry.index);
      });
    };
    index_t frequent = 0;
    for_each_frequent([&](index_t) { ++frequent; });
    places_ = make_work<index_t>(frequent);
    if (!places_) return;
    for_each_frequent([&](index_t place) { places_[count_++] = place; });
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
