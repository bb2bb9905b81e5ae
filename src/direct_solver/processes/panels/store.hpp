#pragma once

#include "threading/work_array.hpp"

// What a process other than 0 keeps between factorisations: its parts of the structure and its factor, behind the pointers of a
// store that the caller owns. Later solves read the same places.
namespace nuq::solver {

class process_store {
 public:
  enum : int {
    tree = 0,
    update_source = 3,
    has_updates = 4,
    column_panel = 5,
    target_column = 6,
    update_rows = 7,
    target_rows = 8,
    first_column = 9,
    map_column_start = 10,
    column_start = 11,
    row_start = 12,  // there as soon as, and as long as, the process has the whole structure
    target_start = 14,
    update_start = 15,
    panels = 18,
    map_target = 20,
    values = 21,  // for each matrix of this structure; the table is the caller's, like that of u_values
    rows = 22,
    sizes = 23,
    pivots = 28,
    ranks = 29,
    column_pivots = 30,
    u_map_column_start = 31,
    u_map_target = 32,
    u_values = 33,
    u_column_start = 34,
    blocks = 55,              // another record: where blocks differ in size
    block_value_start = 100,  // its words
    scalar_start = 101,
    row_offset = 103,
    count = 56,
    block_count = 5,
    size_count = 100,
  };

  explicit process_store(void** words) : words_(words) {}

  bool is_filled() const { return words_[row_start] != nullptr; }
  void*& operator[](int place) const {
    return place < count ? words_[place] : static_cast<void**>(words_[blocks])[place - block_value_start];
  }

  // What later solves want to know of the process's storage.
  enum : int {
    own_length = 1,
    leaf_rows = 2,
    first_value = 4,
    first_row = 5,
    pivots_diagonally = 21,
    own_u_length = 22,
    first_u_value = 23
  };
  std::int64_t& size(int word) const { return static_cast<std::int64_t*>(words_[sizes])[word]; }

  // All but the tables of factors. `factors`: so many matrices have one.
  void release(std::int64_t factors) const {
    for (int table : {+values, +u_values}) {
      void** const entries = static_cast<void**>(words_[table]);
      for (std::int64_t i = 0; entries != nullptr && i < factors; ++i) free(entries[i]);
    }
    if (words_[blocks] != nullptr) {
      for (int word = 0; word < block_count; ++word) free((*this)[block_value_start + word]);
    }
    for (int word = 0; word < count; ++word) {
      if (word != values && word != u_values) free(words_[word]);
    }
  }

 private:
  static void free(void*& block) {
    core_free()(block);
    block = nullptr;
  }

  void** words_;
};

}  // namespace nuq::solver
