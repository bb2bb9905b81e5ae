#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <memory>

#include "graph/rings.hpp"

// Dot products of one compressed line with many others. Its entries are spread out by index, so that a product passes the other
// line once and neither needs to be sorted.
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

// Grows to the largest index met and stays with its thread. Between lines all entries are zero.
template <class T>
struct spread_entries {
  struct free_block {
    void operator()(void* block) const { std::free(block); }
  };
  template <class E>
  using zeros = std::unique_ptr<E[], free_block>;

  std::int64_t size = 0;
  zeros<std::uint8_t> counts;
  zeros<T> values;

  static spread_entries& of_this_thread() {
    thread_local spread_entries entries;
    return entries;
  }
  bool reach(std::int64_t wanted) {
    constexpr std::int64_t most = std::int64_t{1} << 36;
    if (wanted <= size) return true;
    if (wanted > most) return false;
    wanted = std::max(wanted, 2 * size);
    counts.reset(static_cast<std::uint8_t*>(std::calloc(wanted, 1)));
    values.reset(static_cast<T*>(std::calloc(wanted, sizeof(T))));
    size = counts && values ? wanted : 0;
    return size > 0;
  }
};

template <class T, class I, class V>
class spread_line {
 public:
  explicit spread_line(const line<I, V>& own) : own_(own), spread_(spread_entries<T>::of_this_thread()) {
    std::int64_t size = 0;
    for (std::int64_t j = 0; j < own.length; ++j) size = std::max<std::int64_t>(size, own.indices[j] + std::int64_t{1});
    placed_ = usable_ = spread_.reach(size);
    if (!placed_) return;
    for (std::int64_t j = 0; j < own.length; ++j) {
      const I i = own.indices[j];
      usable_ &= ++spread_.counts[i] != 0;
      spread_.values[i] = wrapping_sum(spread_.values[i], own.template value<T>(j));
    }
  }
  ~spread_line() {
    for (std::int64_t j = 0; j < own_.length && placed_; ++j) {
      spread_.counts[own_.indices[j]] = 0;
      spread_.values[own_.indices[j]] = T{};
    }
  }
  spread_line(const spread_line&) = delete;
  spread_line& operator=(const spread_line&) = delete;

  dot_product<T> operator*(const line<I, V>& other) const {
    if (!usable_) return searched(other);
    return own_.values || other.values ? with_values(other) : counted(other);
  }

 private:
  // Of 1 and 1: the entries in common are counted, which is all that a triangle count does.
  dot_product<T> counted(const line<I, V>& other) const {
    const std::uint8_t* const counts = spread_.counts.get();
    const std::int64_t size = spread_.size;
    std::int64_t common = 0;
    for (std::int64_t j = 0; j < other.length; ++j)
      if (const std::int64_t i = other.indices[j]; i < size) [[likely]]
        common += counts[i];
    return {static_cast<T>(common), common != 0};
  }

  dot_product<T> with_values(const line<I, V>& other) const {
    dot_product<T> product{};
    for (std::int64_t j = 0; j < other.length; ++j) {
      const std::int64_t i = other.indices[j];
      if (i >= spread_.size || spread_.counts[i] == 0) continue;
      product.sum = wrapping_sum(product.sum, wrapping_product(spread_.values[i], other.template value<T>(j)));
      product.found = true;
    }
    return product;
  }

  // Indices too large for memory, or one that a line has 256 times.
  dot_product<T> searched(const line<I, V>& other) const {
    dot_product<T> product{};
    for (std::int64_t j = 0; j < other.length; ++j)
      for (std::int64_t k = 0; k < own_.length; ++k) {
        if (own_.indices[k] != other.indices[j]) continue;
        product.sum = wrapping_sum(product.sum, wrapping_product(own_.template value<T>(k), other.template value<T>(j)));
        product.found = true;
      }
    return product;
  }

  const line<I, V> own_;
  spread_entries<T>& spread_;
  bool placed_, usable_;
};

}  // namespace nuq::graph
