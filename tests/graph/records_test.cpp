// The records of the graph domain: their answers, and who releases which array.

#include <gtest/gtest.h>

#include <vector>

#include "graph/record.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using std::int32_t;
using std::int64_t;
using std::uint32_t;

// Installs callers' arrays in matrix, vector and descriptor records and checks the status of wrong
// calls, the answers the records give, and which arrays they release. Each test starts with three
// newly created records. The fixture's destructor destroys them and compares the allocation count
// with the one taken before their creation, so an owned array that was kept would show there.
// Arrays lent by a test are only pointed to and have to outlive that use.
constexpr uint32_t i32 = 1, i64 = 2, fp32 = 3;

struct records : testing::Test {
  records() {
    nuq_graph_matrix_create_internal(&m);
    nuq_graph_vector_create_internal(&v);
    nuq_graph_descriptor_create_internal(&d);
  }
  ~records() override {
    nuq_graph_matrix_destroy_internal(&m);
    nuq_graph_vector_destroy_internal(&v);
    nuq_graph_descriptor_destroy_internal(&d);
    EXPECT_EQ(controls().allocations, before);
  }
  int64_t number(uint32_t property) const {
    int64_t answer = -7;
    EXPECT_EQ(nuq_graph_matrix_get_property_internal(m, property, &answer), 0);
    return answer;
  }
  bool yes(uint32_t property) const {
    // A yes is exactly 1 in a single byte; the preset 7 keeps an unwritten answer from reading as
    // one.
    std::uint8_t answer = 7;
    EXPECT_EQ(nuq_graph_matrix_get_property_internal(m, property, &answer), 0);
    return answer == 1;
  }

  int64_t before = controls().allocations;
  nuq_graph_matrix_t m = nullptr;
  nuq_graph_vector_t v = nullptr;
  nuq_graph_descriptor_t d = nullptr;
  // The row pointers start at 3, so the entries are idx[3] to idx[5], and the rows hold 1, 0 and 2
  // of them. The three 9s in front are no columns of a matrix with two, and must not be taken for
  // entries.
  std::vector<int32_t> ptr{3, 4, 4, 6}, idx{9, 9, 9, 1, 0, 1};
  std::vector<int64_t> wide_ptr{0, 1, 1, 4}, wide_idx{1, 0, 1, 1};
  std::vector<float> val{1, 2, 3, 4, 5, 6};
  int64_t none = 0;
};

TEST_F(records, AnswerWrongCallsByTheirStatus) {
  void* const a = val.data();
  // The calls run in order while this array is filled; the loop afterwards only compares statuses.
  // Setting, asking or copying a missing record gives 1, while creating, destroying or resetting
  // at a null address gives 3.
  const struct {
    const char* name;
    uint32_t status, expected;
  } calls[] = {
      {"create matrix nowhere", nuq_graph_matrix_create_internal(nullptr), 3},
      {"create vector nowhere", nuq_graph_vector_create_internal(nullptr), 3},
      {"destroy nowhere", nuq_graph_matrix_destroy_internal(nullptr), 3},
      {"reset nothing", nuq_graph_matrix_set_to_default_thr(nullptr, 0), 3},
      {"set no matrix", nuq_graph_matrix_set_csr_internal(nullptr, 1, 1, a, i32, a, i32, a, fp32), 1},
      {"no rows", nuq_graph_matrix_set_csr_internal(m, 0, 1, a, i32, a, i32, a, fp32), 3},
      {"no columns", nuq_graph_matrix_set_csc_internal(m, 1, 0, a, i32, a, i32, a, fp32), 3},
      {"ask no matrix", nuq_graph_matrix_get_property_internal(nullptr, 0, a), 1},
      {"answer nowhere", nuq_graph_matrix_get_property_internal(m, 0, nullptr), 3},
      {"a vector's question", nuq_graph_matrix_get_property_internal(m, 5, a), 5},
      {"copy from nothing", nuq_graph_matrix_shallow_copy_internals_thr(m, nullptr), 1},
      {"dense without values", nuq_graph_vector_set_dense_internal(v, 4, nullptr, fp32), 3},
      {"dense without length", nuq_graph_vector_set_dense_internal(v, 0, a, fp32), 3},
      {"more entries than positions", nuq_graph_vector_set_sparse_internal(v, 4, 5, a, i32, a, fp32), 3},
      {"sparse without entries", nuq_graph_vector_set_sparse_internal(v, 4, 0, a, i32, a, fp32), 3},
      {"sparse without indices", nuq_graph_vector_set_sparse_internal(v, 4, 2, nullptr, i32, a, fp32), 3},
      {"unset as dense", nuq_graph_vector_get_dense_internal(v, nullptr, nullptr, nullptr), 5},
      {"unset as sparse", nuq_graph_vector_get_sparse_internal(v, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 5},
      {"a matrix's question", nuq_graph_vector_get_property_internal(v, 3, a), 5},
      {"structure of the second input", nuq_graph_descriptor_set_field_internal(d, 2, 4), 5},
      {"no descriptor", nuq_graph_descriptor_set_field_internal(nullptr, 0, 5), 1},
  };
  for (const auto& call : calls) EXPECT_EQ(call.status, call.expected) << call.name;
  // The refused calls must leave no trace: m still has no rows, and an empty matrix counts as
  // present by rows and by columns alike.
  EXPECT_EQ(number(0), 0);
  EXPECT_TRUE(yes(3) && yes(4));
}

TEST_F(records, TakeBothWidthsAndKeepTheViewOfNarrowIndices) {
  ASSERT_EQ(nuq_graph_matrix_set_csr_internal(m, 3, 2, ptr.data(), i32, idx.data(), i32, val.data(), fp32), 0);
  EXPECT_EQ(number(2), 3);  // the pointers start at 3
  EXPECT_TRUE(yes(3));
  EXPECT_FALSE(yes(4));
  EXPECT_EQ(m->csr_idx32, idx.data());
  // Null values with type 0 keep the ones installed before, while wide indices end the 32-bit
  // view. The entries are now 4 - 0 = 4.
  EXPECT_EQ(nuq_graph_matrix_set_csr_internal(m, 3, 2, wide_ptr.data(), i64, wide_idx.data(), i64, nullptr, 0), 0);
  EXPECT_EQ(number(2), 4);
  EXPECT_EQ(m->csr_idx32, nullptr);
  EXPECT_EQ(m->csr_val, val.data());
  EXPECT_EQ(nuq_graph_matrix_set_csr_internal(m, 3, 2, ptr.data(), 7, nullptr, 0, nullptr, 0), 3);
}

TEST_F(records, ReleaseTheirOwnArraysOnceAndNobodyElses) {
  const auto own = [](size_t bytes) { return nuq_serv_malloc(bytes, 4096); };
  for (const bool transposed : {false, true}) {
    nuq_graph_matrix_set_csr_internal(m, 3, 2, ptr.data(), i32, idx.data(), i32, val.data(), fp32);
    // The other half as a conversion leaves it, and what preparations add.
    m->csc_ptr = own(12), m->csc_idx = m->csc_idx32 = own(24), m->csc_val = own(24);
    // csc_idx and csc_idx32 share one array and both are marked as owned, so a release that
    // followed each flag by itself would free it twice.
    m->csc_ptr_owned = m->csc_idx_owned = m->csc_idx32_owned = m->csc_val_owned = m->csc_derived = 1;
    m->csr_balancing = static_cast<int64_t*>(own(16));
    m->csc_balancing = static_cast<int64_t*>(own(16));
    m->nempty_rows = 1;
    nuq_graph_internal_vbsr_create_internal(&m->csr_vbsr);
    m->csr_vbsr->row_blocks = own(8);
    if (transposed) {
      // Each half must take its arrays and preparations along to the other side. The second swap
      // brings everything back, so the checks below hold for both turns of the loop.
      nuq_graph_swap_with_transpose_thr(m);
      EXPECT_EQ(number(0), 2);
      EXPECT_EQ(m->csc_idx, idx.data());
      EXPECT_EQ(m->nempty_cols, 1);
      nuq_graph_swap_with_transpose_thr(m);
    }
    // New values make everything that came from the old ones wrong.
    std::vector<float> others(val);
    // Null pointers and indices keep the installed ones, and just the values change. The vector
    // others ends with this turn of the loop, so the reset below has to come first.
    nuq_graph_matrix_set_csr_internal(m, 3, 2, nullptr, 0, nullptr, 0, others.data(), fp32);
    EXPECT_EQ(m->nempty_rows, -1);
    EXPECT_EQ(m->csr_balancing, nullptr);
    EXPECT_EQ(m->csc_ptr, nullptr);
    EXPECT_FALSE(yes(4));
    nuq_graph_matrix_set_to_default_thr(m, 0);
    EXPECT_TRUE(yes(3));
  }
}

TEST_F(records, VectorsChangeBetweenDenseAndSparse) {
  ASSERT_EQ(nuq_graph_vector_set_dense_internal(v, 6, val.data(), fp32), 0);
  // It holds values but no indices.
  EXPECT_EQ(nuq_graph_vector_set_sparse_internal(v, 9, 2, nullptr, 0, nullptr, 0), 3);
  EXPECT_EQ(v->format, 0);
  ASSERT_EQ(nuq_graph_vector_set_sparse_internal(v, 9, 2, idx.data(), i32, nullptr, 0), 0);
  int64_t length, nnz;
  void *indices, *values;
  uint32_t index_type, value_type;
  ASSERT_EQ(nuq_graph_vector_get_sparse_internal(v, &length, &nnz, &indices, &index_type, &values, &value_type), 0);
  EXPECT_TRUE(length == 9 && nnz == 2 && indices == idx.data() && values == val.data());
  EXPECT_TRUE(index_type == i32 && value_type == fp32);
  EXPECT_EQ(nuq_graph_vector_get_dense_internal(v, nullptr, nullptr, nullptr), 5);

  // Its own array, installed again, becomes the caller's.
  void* const result = nuq_serv_malloc(24, 4096);
  nuq_graph_vector_set_dense_internal(v, 6, result, fp32);
  v->values_owned = 1;
  // The record owns result at this point. Installing the same address again must neither free it
  // nor leave it owned, or the nuq_serv_free below would release it a second time. Six 4-byte
  // values and three 8-byte ones both fill its 24 bytes.
  nuq_graph_vector_set_dense_internal(v, 3, result, i64);
  nuq_graph_vector_set_to_default_thr(v, 0);
  nuq_serv_free(result);
}

TEST_F(records, FieldsOfADescriptorAddUp) {
  // Field 1 is set twice, and the settings join instead of replacing each other: input0 becomes 1
  // + 8 = 9. Field 2 gets only the value 2 and ends with 8.
  for (const auto& [field, value] : {std::pair{0, 5}, {1, 4}, {1, 2}, {2, 2}, {3, 1}})
    EXPECT_EQ(nuq_graph_descriptor_set_field_internal(d, field, value), 0);
  nuq_graph_descriptor copy{};
  EXPECT_EQ(nuq_graph_descriptor_copy_thr(&copy, d), 0);
  EXPECT_TRUE(copy.output == 2 && copy.mask == 5 && copy.input0 == 9 && copy.input1 == 8);
}

}  // namespace
}  // namespace nuq::test
