#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <type_traits>

#include "graph/product/long_lines.hpp"
#include "graph/rings.hpp"
#include "platform/kernels/graph/marked_entries.hpp"
#include "sparse_blas/index_table.hpp"
#include "threading/work_array.hpp"

// Dot products of one compressed line with many others, none of which is walked if the other one is far shorter: the entries of
// the shorter line are searched for in the longer one then. Else the line's entries are spread out by index, so that a product
// passes the other line once and neither needs to be sorted. Lines of a few entries are compared with all of the other one's,
// which costs less than to spread them.
namespace nuq::graph {

// A row of A, or a column of B. Without values each entry counts as 1.
template <class I, class V>
struct line {
  std::int64_t length;
  const I* indices;
  const V* values;

  template <class T>
  T value(std::int64_t j) const {
    return values ? convert<T>(values[j]) : T{1};
  }
};

template <class T>
struct dot_product {
  T sum;
  bool found;  // an index that both lines have
};

// Sums of real numbers are kept in double precision: lines may be long.
template <class T>
class product_sum {
 public:
  void add(T a, T b) {
    sum_ = wrapping_sum(sum_, wrapping_product(static_cast<wide>(a), static_cast<wide>(b)));
    found_ = true;
  }
  operator dot_product<T>() const { return {static_cast<T>(sum_), found_}; }

 private:
  using wide = std::conditional_t<std::is_same_v<T, float>, double, T>;
  wide sum_{};
  bool found_ = false;
};

// Which indices a line has, in one bit each, and its values where one needs them. The memory stays with the thread from line to
// line, until `give_back`; between lines all bits are zero. Indices beyond the last bit share those of others.
template <class T, class I>
class spread_entries {
 public:
  static spread_entries& of_this_thread() {
    thread_local spread_entries entries;
    return entries;
  }
  void give_back() { *this = {}; }

  // Values are wanted if either of the lines has some. False if memory is missing.
  template <class V>
  bool place(const line<I, V>& own, bool wants_values) {
    I highest = 0;
    for (std::int64_t j = 0; j < own.length; ++j) highest = std::max(highest, own.indices[j]);
    if (!reach(highest)) return false;
    bool all_differ = true;
    for (std::int64_t j = 0; j < own.length; ++j) {
      const bit_word bit = bit_word{1} << own.indices[j] % word_bits;
      bit_word& word = bits_[word_of(own.indices[j])];
      all_differ &= (word & bit) == 0;
      word |= bit;
    }
    has_values_ = wants_values || !all_differ || highest > last_;
    if (!has_values_ || place_values(own)) return true;
    clear(own);
    return false;
  }
  template <class V>
  void clear(const line<I, V>& own) {
    for (std::int64_t j = 0; j < own.length; ++j) bits_[word_of(own.indices[j])] = 0;
  }

  // Without values the bits tell all.
  bool has_values() const { return has_values_; }
  std::int64_t count_common(const I* indices, std::int64_t length) const {
    return count_marked(bits_.get(), last_, indices, length);
  }
  // body(place, value here) for each entry in common.
  template <class Body>
  void for_each_common(const I* indices, std::int64_t length, const Body& body) const {
    constexpr std::int64_t together = 512;
    std::int32_t places[together];
    for (std::int64_t start = 0; start < length; start += together) {
      const std::int64_t found = find_marked(bits_.get(), last_, indices + start, std::min(together, length - start), places);
      for (std::int64_t k = 0; k < found; ++k) {
        const std::int64_t j = start + places[k];
        const auto& candidate = values_[indices[j]];
        if (candidate.index == indices[j]) body(j, candidate.value);
      }
    }
  }

 private:
  static constexpr std::int64_t least_bits = std::int64_t{1} << 16, most_bits = std::int64_t{1} << 27;

  std::int64_t word_of(I index) const { return (index & last_) / word_bits; }

  bool reach(I highest) {
    const std::int64_t wanted = std::clamp(std::int64_t{highest} + (highest < most_bits), least_bits, most_bits);
    if (wanted <= last_ + 1) return true;
    const std::int64_t size = static_cast<std::int64_t>(std::bit_ceil(static_cast<std::uint64_t>(wanted)));
    const std::int64_t words = size / word_bits + 1;  // the last one answers for indices without a bit
    bits_ = make_work<bit_word>(words);
    last_ = bits_ ? size - 1 : -1;
    if (bits_) std::fill_n(bits_.get(), words, 0);
    return bits_ != nullptr;
  }

  // An index that the line has several times counts with the sum.
  template <class V>
  bool place_values(const line<I, V>& own) {
    if (!values_.clear(own.length, T{})) return false;
    for (std::int64_t j = 0; j < own.length; ++j) {
      auto& place = values_[own.indices[j]];
      place = {own.indices[j], wrapping_sum(place.value, own.template value<T>(j))};
    }
    return true;
  }

  work_array<bit_word> bits_;
  std::int64_t last_ = -1;  // bit
  index_table<I, T> values_;
  bool has_values_ = false;
};

template <class T, class I, class V>
class spread_line {
 public:
  // `products`: with how many others the line will be multiplied. Only lines that ascend are searched.
  spread_line(const line<I, V>& own, std::int64_t products, bool long_ones_ascend)
      : own_(own),
        is_short_(own.length <= most_compared),
        others_are_searched_(long_ones_ascend),
        is_searched_(long_ones_ascend && is_far_longer(own.length, products)) {}
  ~spread_line() {
    if (entries_) entries_->clear(own_);
  }
  spread_line(const spread_line&) = delete;
  spread_line& operator=(const spread_line&) = delete;

  dot_product<T> operator*(const line<I, V>& other) {
    if (others_are_searched_ && is_far_longer(other.length, own_.length)) return search(own_, other);
    if (is_short_) return compare(other);
    if (is_searched_ && !entries_ && is_far_longer(own_.length, other.length)) return search(other, own_);
    if (!entries_ && !place(own_.values || other.values)) return compare(other);
    if (entries_->has_values()) {
      product_sum<T> sum;
      entries_->for_each_common(other.indices, other.length,
                                [&](std::int64_t j, T value) { sum.add(value, other.template value<T>(j)); });
      return sum;
    }
    const std::int64_t common = entries_->count_common(other.indices, other.length);
    return {static_cast<T>(common), common != 0};
  }

 private:
  static constexpr std::int64_t most_compared = 8;

  bool place(bool wants_values) {
    auto& entries = spread_entries<T, I>::of_this_thread();
    if (entries.place(own_, wants_values)) entries_ = &entries;
    return entries_ != nullptr;
  }

  // Each entry with each.
  dot_product<T> compare(const line<I, V>& other) const {
    const bool has_values = own_.values || other.values;
    std::int64_t common = 0;
    product_sum<T> sum;
    for (std::int64_t k = 0; k < own_.length; ++k) {
      I same = 0;  // as wide as an index, so that a register holds many
      for (std::int64_t j = 0; j < other.length; ++j) same += other.indices[j] == own_.indices[k];
      common += same;
      for (std::int64_t j = 0; has_values && same > 0; ++j)
        if (other.indices[j] == own_.indices[k]) {
          sum.add(own_.template value<T>(k), other.template value<T>(j));
          --same;
        }
    }
    return has_values ? sum : dot_product<T>{static_cast<T>(common), common != 0};
  }

  static dot_product<T> search(const line<I, V>& few, const line<I, V>& many) {
    product_sum<T> sum;
    const I *from = many.indices, *const end = many.indices + many.length;
    for (std::int64_t k = 0; k < few.length; ++k) {
      const I index = few.indices[k];
      if (k > 0 && index < few.indices[k - 1]) from = many.indices;
      from = std::lower_bound(from, end, index);
      for (const I* at = from; at != end && *at == index; ++at)
        sum.add(few.template value<T>(k), many.template value<T>(at - many.indices));
    }
    return sum;
  }

  const line<I, V> own_;
  const bool is_short_, others_are_searched_, is_searched_;
  spread_entries<T, I>* entries_ = nullptr;  // once the line is spread out
};

}  // namespace nuq::graph
