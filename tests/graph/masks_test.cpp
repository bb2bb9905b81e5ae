// Masks on sparse vectors and on matrices, for every element type.

#include "graph/masks.hpp"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "graph/arrays.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using std::int64_t;
using std::uint32_t;
using numbers = std::vector<int64_t>;

// Values of a mask that alternately let through and don't, the doubtful ones of each type among them.
template <class E>
std::vector<E> alternating() {
  // NaN and the smallest denormal differ from zero and let through, while -0.0 equals zero and
  // doesn't. The int64 values 2^32 and the minimum have a low half of zeros, so a test of 32 bits
  // alone would miss them.
  if constexpr (std::is_floating_point_v<E>)
    return {std::numeric_limits<E>::quiet_NaN(), E{-0.0}, std::numeric_limits<E>::denorm_min(), 0, -1, 0};
  else if constexpr (std::is_same_v<E, int64_t>)
    return {int64_t{1} << 32, 0, std::numeric_limits<E>::min(), 0, -1, 0};
  else
    return {E(1), E(0), E(128), E(0), E(255), E(0)};
}

// Element i lets through exactly when i is even, as the pattern's period of 6 is even too. The
// elements are written in their own type because NaN and denormals can't pass through the whole
// numbers that typed_array is built from.
typed_array mask_values(uint32_t type, std::size_t count) {
  typed_array values(type, numbers(count));
  graph::with_value_type(type, [&]<class E>(E) {
    for (std::size_t i = 0; i < count; ++i) static_cast<E*>(values.data())[i] = alternating<E>()[i % 6];
  });
  return values;
}

TEST(vector_mask, EveryTypeSelectsTheSameEntries) {
  const int64_t far = int64_t{1} << 32;
  // Each value is its index plus 10, except the last, where both are 40. The expected values are
  // worked out below from the indices by this rule.
  const numbers index{1, 2, 3, 5, 7, 9, 40}, value{11, 12, 13, 15, 17, 19, 40};
  const struct {
    const char* name;
    int64_t length;
    numbers at, kept, others;
  } cases[] = {
      {"full", 42, numbers(42), {2, 40}, {1, 3, 5, 7, 9}},
      {"sparse", 100, {0, 2, 4, 5, 7, 8, 20, 30, 31, 32, 40, 41}, {7, 40}, {1, 2, 3, 5, 9}},
      {"behind the last entry", 100, {50, 51}, {}, index},
      {"without entries", 100, {}, {}, index},
  };
  for (const auto& c : cases) {
    // The 100 slots are 2 mask index types x 5 mask types x 2 index types x 5 value types. Slot 73
    // gives mask index 2, mask type 3, index type 1 and value type 4.
    for (int slot = 0; slot < 100; ++slot) {
      SCOPED_TRACE(testing::Message() << c.name << ", slot " << slot);
      const uint32_t mask_index = slot / 50 + 1, mask_type = (slot / 10 % 5 + 1) % 5;
      const uint32_t index_type = slot / 5 % 2 + 1, value_type = (slot % 5 + 1) % 5;
      typed_array at(mask_index, c.at), set = mask_values(mask_type, c.at.size());
      typed_array indices(index_type, index), values(value_type, value);
      for (const uint32_t complemented : {0, 2}) {
        // With the complement, entries the mask doesn't mention stay as well as those where it
        // holds zero: in the sparse case 2 and 5 meet a zero, and 1, 3 and 9 meet nothing.
        const numbers& expected = complemented ? c.others : c.kept;
        // Seven entries go in. The count and both pointers are passed by address for the results
        // and by value for the operands; the copies are made before the call, so writing the
        // results can't change the operands' addresses.
        int64_t nnz = 7;
        void *new_indices = indices.data(), *new_values = values.data();  // the same variables in and out
        ASSERT_EQ(nuq_graph_apply_vector_mask_thr_funcptr_table[slot](&nnz, &new_indices, &new_values, complemented, c.length,
                                                                      c.at.size(), at.data(), set.data(), nnz, new_indices,
                                                                      new_values),
                  0);
        EXPECT_EQ(numbers_of(index_type, new_indices, nnz), expected);
        numbers expected_values(expected);
        for (int64_t& v : expected_values) v += v < 40 ? 10 : 0;
        EXPECT_EQ(numbers_of(value_type, new_values, nnz), expected_values);
        // The results are new arrays that belong to the caller, while the operands stay with their
        // typed_array, so the two have to be freed in each round.
        nuq_serv_free(new_indices);
        nuq_serv_free(new_values);
      }
    }
  }
  // Indices of different widths are equal only where the numbers are.
  typed_array at(2, numbers{5, far + 7}), set(0, numbers{1, 1}), indices(1, numbers{5, 7}), values(1, numbers{1, 2});
  int64_t nnz;
  void *new_indices, *new_values;
  with_each_allocation_failing([&] {
    const int64_t before = controls().allocations;
    // The arguments are the types of the four arrays in the order of the slot's digits. Of the two
    // mask entries only 5 may match: far + 7 cut to 32 bits would be 7 and let the second entry
    // through, giving a count of 2.
    if (nuq_graph_apply_vector_mask_thr_funcptr_table[graph::vector_mask_slot(2, 0, 1, 1)](
            &nnz, &new_indices, &new_values, 0, 100, 2, at.data(), set.data(), 2, indices.data(), values.data()) == 0) {
      EXPECT_EQ(nnz, 1);
      nuq_serv_free(new_indices);
      nuq_serv_free(new_values);
    }
    // Holds after a failed call too, where there are no results to free: whatever was allocated
    // before the failure must have been given back.
    EXPECT_EQ(controls().allocations, before);
  });
}

struct masked_matrix : testing::Test {
  masked_matrix() {
    for (auto* m : {&result, &mask}) nuq_graph_matrix_create_internal(m);
  }
  ~masked_matrix() override {
    for (auto* m : {&result, &mask}) nuq_graph_matrix_destroy_internal(m);
    EXPECT_EQ(controls().allocations, before);
  }
  // Hands the matrix in afresh, since applying a mask changes result. It is reset before the
  // arrays it refers to are replaced. The mask has no pointers or indices: it is dense, with one
  // value for each of the 20 x 15 places, row by row.
  void set(uint32_t ptr_type, uint32_t idx_type, uint32_t val_type) {
    nuq_graph_matrix_set_to_default_thr(result, 0);
    ptr = typed_array(ptr_type, a.pointer), idx = typed_array(idx_type, a.index), val = typed_array(val_type, a.value);
    nuq_graph_matrix_set_csr_internal(result, 20, 15, ptr.data(), ptr_type, idx.data(), idx_type, val.data(), val_type);
    values = mask_values(val_type, 300);
    mask->nrows = 20, mask->ncols = 15, mask->csr_val = values.data(), mask->csr_val_type = val_type;
  }

  // Declared first, so it is read before the constructor's body creates the two records.
  int64_t before = controls().allocations;
  sparse_lines a = [] {
    sparse_lines lines(20, 15, 1);  // products start at 0
    // Moving the pointers back by 3 and dropping the first three entries belong together: a
    // pointer that was 3 becomes 0 and still names the same entry.
    for (int64_t& p : lines.pointer) p -= 3;
    for (numbers* n : {&lines.index, &lines.value}) n->erase(n->begin(), n->begin() + 3);
    return lines;
  }();
  typed_array ptr{1, a.pointer}, idx{1, a.index}, val{1, a.value}, values{1, numbers{}};
  nuq_graph_matrix_t result = nullptr, mask = nullptr;
  nuq_graph_descriptor words{};
};

TEST_F(masked_matrix, EveryTypeSelectsTheSameEntries) {
  for (uint32_t ptr_type : index_types)
    for (uint32_t idx_type : index_types)
      for (uint32_t val_type : value_types)
        for (uint32_t complemented : {0, 4}) {
          SCOPED_TRACE(testing::Message() << ptr_type << idx_type << val_type << complemented);
          set(ptr_type, idx_type, val_type);
          // In the descriptor's mask word 4 asks for the complement, whereas the function for
          // vectors above is given 2.
          words.mask = complemented;
          ASSERT_EQ(nuq_graph_apply_matrix_mask_thr(result, mask, 0, &words, 1), 0);
          numbers pointer{0}, index, value;
          for (int64_t row = 0; row < 20; ++row) {
            // The place row * 15 + column picks the mask's value, and even places let through. Row
            // 1, column 3 is place 18 and stays; with the complement it goes.
            for (int64_t j = a.pointer[row]; j < a.pointer[row + 1]; ++j)
              if ((row * 15 + a.index[j]) % 2 == (complemented ? 1 : 0)) {
                index.push_back(a.index[j]);
                value.push_back(a.value[j]);
              }
            pointer.push_back(static_cast<int64_t>(index.size()));
          }
          EXPECT_EQ(result->nnz, pointer.back());
          EXPECT_EQ(numbers_of(ptr_type, result->csr_ptr, 21), pointer);
          EXPECT_EQ(numbers_of(idx_type, result->csr_idx, result->nnz), index);
          EXPECT_EQ(numbers_of(val_type, result->csr_val, result->nnz), value);
          // Indices of 32 bits serve as their own narrow form. For wider ones there must be none,
          // as a copy from before would list entries that are gone.
          EXPECT_EQ(result->csr_idx32, idx_type == 1 ? result->csr_idx : nullptr);
        }
}

TEST_F(masked_matrix, RefusesWhatItCantReadAndEmptiesWhatNothingIsLeftOf) {
  const auto apply = [&](int check = 0) { return nuq_graph_apply_matrix_mask_thr(result, mask, 0, &words, check); };
  set(1, 1, 1);
  const int64_t nnz = result->nnz;
  mask->nrows = 19;
  EXPECT_EQ(apply(), 3);
  mask->nrows = 20;
  // Values in both layouts at once are refused with 3; with those by columns alone, as left by the
  // swap below, the answer is 5.
  mask->csc_val = mask->csr_val;
  EXPECT_EQ(apply(), 3);
  std::swap(mask->csr_val, mask->csc_val), mask->csr_val = nullptr;
  EXPECT_EQ(apply(1), 5);
  set(1, 1, 1);
  mask->csc_val = nullptr;
  words.mask = 1;
  EXPECT_EQ(apply(1), 5);
  EXPECT_EQ(result->nnz, nnz);

  words.mask = 0;
  values = typed_array(1, numbers(300));
  // The assignment above replaced the array, so the mask must be pointed at the new one. All its
  // values are zero and nothing gets through; the result then drops its arrays but keeps its
  // shape.
  mask->csr_val = values.data();
  EXPECT_EQ(apply(), 0);
  EXPECT_TRUE(result->nnz == 0 && !result->csr_ptr && result->nrows == 20 && result->ncols == 15);
}

}  // namespace
}  // namespace nuq::test
