#pragma once

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <random>
#include <vector>

#include "graph/types.hpp"

// Arrays of any element type by its code, as records hold them, and a sparse matrix to fill them from.
namespace nuq::test {

inline constexpr std::uint32_t index_types[] = {1, 2}, value_types[] = {0, 1, 2, 3, 4};

class typed_array {
 public:
  template <class T>
  typed_array(std::uint32_t type, const std::vector<T>& numbers) : type(type), size_(numbers.size()) {
    bytes_.resize(size_ * graph::element_size(type) + 1);  // a null array would mean none
    graph::with_value_type(type, [&]<class E>(E) {
      for (std::size_t i = 0; i < size_; ++i) {
        const E element = static_cast<E>(numbers[i]);
        std::memcpy(&bytes_[i * sizeof(E)], &element, sizeof(E));
      }
    });
  }
  void* data() { return bytes_.data(); }
  std::size_t size() const { return size_; }

  std::uint32_t type;

 private:
  std::size_t size_;
  std::vector<std::byte> bytes_;
};

// The elements of an array as numbers.
template <class T = std::int64_t>
std::vector<T> numbers_of(std::uint32_t type, const void* data, std::int64_t count) {
  std::vector<T> numbers;
  graph::with_value_type(type, [&]<class E>(E) {
    for (std::int64_t i = 0; i < count; ++i) {
      E element;
      std::memcpy(&element, static_cast<const char*>(data) + i * sizeof(E), sizeof(E));
      numbers.push_back(static_cast<T>(element));
    }
  });
  return numbers;
}

// Lines with unsorted positions and some of them twice, lines and positions without entries, one line with many, and pointers
// that don't start at 0. What lies before them in the other arrays would show as a wrong result.
struct sparse_lines {
  sparse_lines(std::int64_t lines, std::int64_t positions, unsigned seed) : lines(lines), positions(positions) {
    std::mt19937 random(seed);
    const auto up_to = [&](std::int64_t last) { return std::uniform_int_distribution<std::int64_t>(0, last)(random); };
    pointer.push_back(3);
    index.assign(3, 0);
    for (std::int64_t line = 0; line < lines; ++line) {
      const std::int64_t length = line == lines / 2 ? positions : line % 3 == 1 ? 0 : up_to(7);
      for (std::int64_t k = 0; k < length; ++k) index.push_back(up_to(positions - 1) / 4 * 4 % positions);
      pointer.push_back(static_cast<std::int64_t>(index.size()));
    }
    for (std::size_t j = 0; j < index.size(); ++j) value.push_back(j < 3 ? 100 : up_to(9));
  }
  std::int64_t nnz() const { return pointer.back() - pointer.front(); }

  std::int64_t lines, positions;
  std::vector<std::int64_t> pointer, index, value;
};

// visit(function, slot) for each function of a table; other slots are null. Answers how many there are.
template <class Table, class Visit>
int for_each_function(const Table& table, const Visit& visit) {
  int filled = 0;
  for (std::size_t slot = 0; slot < table.size(); ++slot) {
    if (!table[slot]) continue;
    ++filled;
    SCOPED_TRACE(testing::Message() << "slot " << slot);
    visit(table[slot], static_cast<int>(slot));
  }
  return filled;
}

}  // namespace nuq::test
