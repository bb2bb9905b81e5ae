// The entries of the operations: what they refuse, and what they leave as it was.

#include <gtest/gtest.h>

#include "graph/arrays.hpp"
#include "graph/record.hpp"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

using std::int32_t;
using std::int64_t;
using std::uint32_t;
using numbers = std::vector<int64_t>;

constexpr uint32_t i32 = 1, fp32 = 3;

// A 4 x 3 matrix of int32 values with entries in every row, dense vectors of both lengths, and y with and without contents.
struct operations : testing::Test {
  // The records refer to the fixture's arrays, which therefore have to outlive them. y alone is
  // left without contents, so that products create its arrays.
  operations() {
    nuq_graph_matrix_create_internal(&a);
    nuq_graph_matrix_set_csr_internal(a, 4, 3, ptr.data(), i32, idx.data(), i32, val.data(), i32);
    for (auto* v : {&x3, &x4, &y, &real, &sparse}) nuq_graph_vector_create_internal(v);
    nuq_graph_vector_set_dense_internal(x3, 3, three.data(), i32);
    nuq_graph_vector_set_dense_internal(x4, 4, four.data(), i32);
    nuq_graph_vector_set_dense_internal(real, 4, reals.data(), fp32);
    nuq_graph_vector_set_sparse_internal(sparse, 4, 1, one.data(), i32, four.data(), i32);
  }
  ~operations() override {
    nuq_graph_matrix_destroy_internal(&a);
    for (auto* v : {&x3, &x4, &y, &real, &sparse}) nuq_graph_vector_destroy_internal(v);
    EXPECT_EQ(controls().allocations, before);
  }
  // Multiplies the fixture's matrix, with the operands in the order they are read: to = a x from.
  // What a test doesn't mention stays null or 0.
  nuq_graph_status mxv(nuq_graph_vector_t to, uint32_t semiring, nuq_graph_vector_t from, uint32_t accumulator = 0,
                       nuq_graph_descriptor_t d = nullptr, nuq_graph_vector_t mask = nullptr) {
    return nuq_graph_mxv_internal(to, mask, accumulator, semiring, a, from, d, 0, 0);
  }

  int64_t before = controls().allocations;
  // By rows the matrix is (1 0 0), (0 2 0), (3 0 4), (0 0 5). With x3 it gives 1, 20, 403, 500,
  // and x4 from the left gives 301, 20, 5400.
  typed_array ptr{i32, numbers{0, 1, 2, 4, 5}}, idx{i32, numbers{0, 1, 0, 2, 2}}, val{i32, numbers{1, 2, 3, 4, 5}};
  typed_array three{i32, numbers{1, 10, 100}}, four{i32, numbers{1, 10, 100, 1000}}, reals{fp32, numbers{7, 7, 7, 7}};
  typed_array one{i32, numbers{1}};
  nuq_graph_matrix_t a = nullptr;
  nuq_graph_vector_t x3 = nullptr, x4 = nullptr, y = nullptr, real = nullptr, sparse = nullptr;
  nuq_graph_descriptor words{};
};

TEST_F(operations, AnswerWrongCallsByTheirStatus) {
  // The third word belongs to the first input, and 8 in it asks for the transpose. That is 3 x 4,
  // so x3 no longer fits.
  nuq_graph_descriptor turned{0, 0, 8, 0, 0, 0};
  // The calls run while this array is being initialised, from top to bottom, and the loop only
  // compares. Their order matters: "x without contents" passes y as x and needs it still empty,
  // but "values of another type" succeeds and fills it.
  const struct {
    const char* name;
    uint32_t status, expected;
  } calls[] = {
      {"no y", mxv(nullptr, 2, x3), 1},
      {"x without contents", mxv(y, 2, y), 3},
      {"x of the wrong length", mxv(y, 2, x4), 3},
      {"x for the transpose", mxv(y, 2, x3, 0, &turned), 3},
      {"y of the wrong length", mxv(x3, 2, x3), 3},
      {"a mask on a dense product", mxv(y, 2, x3, 0, nullptr, sparse), 5},
      {"a y of another type", mxv(real, 2, x3), 5},
      {"an unknown semiring", mxv(y, 29, x3), 5},
      {"a semiring for matrices", mxv(y, 3, x3), 5},
      {"values of another type", mxv(y, 0, x3), 0},  // fp32 results of int32 operands
      {"adding to nothing", mxv(x4, 5, y, 1), 3},
      {"adding where there's no sum", mxv(x4, 2, x3, 1), 5},
      {"the least of what isn't compared", mxv(x4, 2, x3, 3), 5},
      {"mxm without B", nuq_graph_mxm_internal(a, nullptr, 0, 0, a, nullptr, nullptr, 0, 0), 1},
      {"mxm with an accumulator", nuq_graph_mxm_internal(a, nullptr, 1, 0, a, a, nullptr, 0, 0), 5},
      {"mxm over min-plus", nuq_graph_mxm_internal(a, nullptr, 0, 7, a, a, nullptr, 0, 0), 5},
      {"vxm without x", nuq_graph_vxm_internal(y, nullptr, 0, 0, nullptr, a, nullptr, 0, 0), 1},
      {"a transpose elsewhere", nuq_graph_transpose_internal(nullptr, nullptr, 0, a, nullptr), 1},
      {"preparing nothing", nuq_graph_optimize_mxv_internal(nullptr), 1},
  };
  for (const auto& call : calls) EXPECT_EQ(call.status, call.expected) << call.name;
}

TEST_F(operations, ProductsLeaveMatrixAndDescriptorAsTheyWere) {
  nuq_graph_descriptor_set_field_internal(&words, NUQ_GRAPH_INPUT0, NUQ_GRAPH_TRANSPOSE);
  // The first round succeeds and the second is refused, as int64 results don't go with int32
  // values. Either way the flags and the matrix must come back as they were, whatever the product
  // turned round meanwhile.
  for (int32_t wrong : {0, 1}) {
    const uint32_t semiring = wrong ? NUQ_GRAPH_PLUS_TIMES_INT64 : NUQ_GRAPH_MIN_SECOND_INT32;
    EXPECT_EQ(mxv(y, semiring, x4, 0, &words), wrong ? 5 : 0);
    EXPECT_TRUE(words.input0 == 8 && words.input1 == 0);
    EXPECT_TRUE(a->nrows == 4 && a->csr_ptr == ptr.data() && a->csr_idx == idx.data());
    nuq_graph_vector_set_to_default_thr(y, 0);
  }
  // x A, where the matrix is the second input: its flags are those of the second word.
  nuq_graph_descriptor second{0, 0, 0, 8, 0, 0};
  // Taking x's value for each entry and the least per column: column 0 has rows 0 and 2, so min(1,
  // 100) = 1, and column 2 has rows 2 and 3, so min(100, 1000) = 100.
  ASSERT_EQ(nuq_graph_vxm_internal(y, nullptr, 0, NUQ_GRAPH_MIN_FIRST_INT32, x4, a, nullptr, 0, 0), 0);
  EXPECT_EQ(numbers_of(i32, y->values, 3), (numbers{1, 10, 100}));
  nuq_graph_vector_set_to_default_thr(y, 0);
  // x times the transpose is the matrix times x, hence the shorter x3 and four results, the third
  // being 3 * 1 + 4 * 100 = 403.
  ASSERT_EQ(nuq_graph_vxm_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, x3, a, &second, 0, 0), 0);
  EXPECT_EQ(numbers_of(i32, y->values, 4), (numbers{1, 20, 403, 500}));
  EXPECT_EQ(second.input1, 8u);
}

// Writing into an array and handing it in again counts in every product, whatever the ones before have left on the matrix.
TEST_F(operations, CountWhatIsWrittenIntoTheCallersArrays) {
  // Pointers and columns are 64 bits wide, so that preparing the matrix can make narrow copies,
  // which later writes into these vectors don't reach.
  std::vector<int64_t> starts{0, 1, 2, 4, 5}, columns{0, 1, 0, 2, 2};
  std::vector<int32_t> values{1, 2, 3, 4, 5};
  nuq_graph_matrix m{};
  // A null leaves that array as it was last handed in. Handing an array in is what announces that
  // its contents have changed.
  const auto hand_in = [&](void* ptr, void* idx, void* val) {
    ASSERT_EQ(nuq_graph_matrix_set_csr_internal(&m, 4, 3, ptr, 2, idx, 2, val, i32), 0);
  };
  // Runs both directions, so that each later round starts with whatever the earlier products
  // stored on the matrix. Only y->nnz values are compared by rows, which works because the one row
  // that becomes empty is the last.
  const auto expect_products = [&](const numbers& by_rows, const numbers& by_columns) {
    nuq_graph_optimize_mxv_internal(&m);  // narrow copies of the indices
    ASSERT_EQ(nuq_graph_mxv_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, &m, x3, nullptr, 0, 0), 0);
    // Rows without entries have no value.
    EXPECT_EQ(numbers_of(i32, y->values, y->nnz), numbers(by_rows.begin(), by_rows.begin() + y->nnz));
    nuq_graph_vector_set_to_default_thr(y, 0);
    ASSERT_EQ(nuq_graph_vxm_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, x4, &m, nullptr, 0, 0), 0);
    EXPECT_EQ(numbers_of(i32, y->values, 3), by_columns);
    nuq_graph_vector_set_to_default_thr(y, 0);
  };
  hand_in(starts.data(), columns.data(), values.data());
  expect_products({1, 20, 403, 500}, {301, 20, 5400});
  values = {5, 4, 3, 2, 1};
  // Values kept in column order from the round before would still give 301 for column 0; the new
  // ones give 5 * 1 + 3 * 100 = 305.
  hand_in(nullptr, nullptr, values.data());
  expect_products({5, 40, 203, 100}, {305, 40, 1200});
  // Moves the first entry from column 0 to column 1. Row 0 becomes 5 * 10 = 50, where an outdated
  // narrow copy of the indices would still give 5. Column 1 becomes 5 * 1 + 4 * 10 = 45.
  columns[0] = 1;
  hand_in(nullptr, columns.data(), nullptr);
  expect_products({50, 40, 203, 100}, {300, 45, 1200});
  // Takes the last entry away by the pointers alone: row 3 then begins and ends at 4, and the
  // count of entries has to follow from the last pointer.
  starts[4] = 4;
  hand_in(starts.data(), nullptr, nullptr);
  EXPECT_EQ(m.nnz, 4);
  expect_products({50, 40, 203, 0}, {300, 45, 200});
  // The record is a local variable, but what the products stored on it is allocated; without this
  // the count in the fixture's destructor wouldn't match.
  nuq_graph_matrix_set_to_default_thr(&m, 0);
}

TEST_F(operations, AMatrixIsTransposedInPlace) {
  nuq_graph_matrix other{};
  // Only the matrix itself is accepted as the output; another record is answered with 5.
  EXPECT_EQ(nuq_graph_transpose_internal(&other, nullptr, 0, a, nullptr), 5);
  // The first round makes it 3 x 4 and the second 4 x 3 again. Both layouts are held from the
  // first round on, so the third call below starts from a matrix that has them already.
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(nuq_graph_transpose_internal(a, nullptr, 0, a, nullptr), 0);
    EXPECT_TRUE(a->csr_val && a->csc_val);
    EXPECT_EQ(a->nrows, round ? 4 : 3);
  }
  ASSERT_EQ(nuq_graph_transpose_internal(a, nullptr, 0, a, nullptr), 0);
  // The rows are now the former columns: column 0 held 1 and 3 in rows 0 and 2, so row 0 has two
  // entries with these indices and values.
  EXPECT_EQ(numbers_of(i32, a->csr_ptr, 4), (numbers{0, 2, 3, 5}));
  EXPECT_EQ(numbers_of(i32, a->csr_idx, 5), (numbers{0, 2, 1, 2, 3}));
  EXPECT_EQ(numbers_of(i32, a->csr_val, 5), (numbers{1, 3, 2, 4, 5}));
}

// Where values aren't read, a matrix without any gives what one with values gives.
TEST_F(operations, AMatrixNeedsNoValuesWhereNoneAreRead) {
  enum x_form { dense, sparse_x };
  // 1 means that only the structure counts, and 9 adds the 8 for the transpose.
  constexpr uint32_t by_structure = 1, turned_structure = 9;
  const struct {
    const char* name;
    uint32_t semiring, flags, type;
    x_form form;
    bool from_the_left = false;
  } calls[] = {{"plus-times by structure", NUQ_GRAPH_PLUS_TIMES_INT32, by_structure, i32, dense},
               {"the same, sparse x", NUQ_GRAPH_PLUS_TIMES_INT32, by_structure, i32, sparse_x},
               {"transposed", NUQ_GRAPH_PLUS_TIMES_INT32, turned_structure, i32, dense},
               {"transposed, sparse x", NUQ_GRAPH_PLUS_TIMES_INT32, turned_structure, i32, sparse_x},
               {"min-second", NUQ_GRAPH_MIN_SECOND_INT32, 0, i32, dense},
               {"any-second", NUQ_GRAPH_ANY_SECOND_FP32, 0, fp32, dense},
               {"any-second, sparse x", NUQ_GRAPH_ANY_SECOND_FP32, 0, fp32, sparse_x},
               {"any-first", NUQ_GRAPH_ANY_FIRST_FP32, 0, fp32, sparse_x, true},
               {"any-pair", NUQ_GRAPH_ANY_PAIR_BOOL, 0, i32, sparse_x}};
  // The places of a sparse x. 2 is the last one that fits both lengths that x can have, 3 and 4.
  typed_array places(i32, numbers{0, 2});
  for (const auto& call : calls)
    for (const bool by_columns : {false, true})
      for (const bool prepared : {false, true}) {
        SCOPED_TRACE(testing::Message() << call.name << (by_columns ? ", by columns" : "") << (prepared ? ", prepared" : ""));
        // The same five pointers describe four lines either way: four rows of a 4 x 3 matrix, or
        // four columns of a 3 x 4 one.
        const int64_t nrows = by_columns ? 3 : 4, ncols = 7 - nrows;
        typed_array values(call.type, numbers{1, 2, 3, 4, 5}), numbers_of_x(call.type, numbers{1, 10, 100, 1000});
        nuq_graph_descriptor flags{0, 0, call.flags, 0, 0, 0};
        // Matrix and x are new in each call, so the product without values can't profit from
        // anything stored by the one with them.
        const auto multiply = [&](void* matrix_values, nuq_graph_vector& to) {
          nuq_graph_matrix m{};
          nuq_graph_vector x{};
          const auto set = by_columns ? nuq_graph_matrix_set_csc_internal : nuq_graph_matrix_set_csr_internal;
          set(&m, nrows, ncols, ptr.data(), i32, idx.data(), i32, matrix_values, call.type);
          if (prepared) EXPECT_EQ(nuq_graph_optimize_mxv_internal(&m), 0);
          // x runs along the rows when it stands on the left or the matrix is transposed, and
          // along the columns otherwise. A transposed 4 x 3 matrix needs four elements.
          const int64_t length = call.from_the_left || call.flags == turned_structure ? nrows : ncols;
          nuq_graph_vector_set_dense_internal(&x, length, numbers_of_x.data(), call.type);
          if (call.form == sparse_x)
            nuq_graph_vector_set_sparse_internal(&x, length, 2, places.data(), i32, numbers_of_x.data(), call.type);
          EXPECT_EQ(call.from_the_left ? nuq_graph_vxm_internal(&to, nullptr, 0, call.semiring, &x, &m, &flags, 0, 0)
                                       : nuq_graph_mxv_internal(&to, nullptr, 0, call.semiring, &m, &x, &flags, 0, 0),
                    0);
          nuq_graph_matrix_set_to_default_thr(&m, 0);
        };
        nuq_graph_vector with{}, without{};
        multiply(values.data(), with);
        multiply(nullptr, without);
        EXPECT_EQ(with.format, without.format);
        // Both are read with the same type and compared by values alone; the formats are compared
        // above.
        EXPECT_EQ(numbers_of(with.value_type, with.values, with.nnz), numbers_of(with.value_type, without.values, without.nnz));
        // The results own their arrays, and a local record isn't cleaned up by the fixture.
        for (auto* v : {&with, &without}) nuq_graph_vector_set_to_default_thr(v, 0);
      }

  // Where they are read, or a transpose has to bring them along, there must be some.
  nuq_graph_matrix m{};
  nuq_graph_matrix_set_csr_internal(&m, 4, 3, ptr.data(), i32, idx.data(), i32, nullptr, i32);
  EXPECT_EQ(nuq_graph_mxv_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, &m, x3, nullptr, 0, 0), 5);
  // A plain transpose has values to move and answers 3 without them. With the structure flag below
  // it moves only the indices, with the same outcome as in AMatrixIsTransposedInPlace.
  EXPECT_EQ(nuq_graph_transpose_internal(&m, nullptr, 0, &m, nullptr), 3);
  words.input0 = by_structure;
  EXPECT_EQ(nuq_graph_transpose_internal(&m, nullptr, 0, &m, &words), 0);
  EXPECT_EQ(numbers_of(i32, m.csr_idx, 5), (numbers{0, 2, 1, 2, 3}));
  nuq_graph_matrix_set_to_default_thr(&m, 0);
}

// A caller's vectors without elements have no address.
TEST_F(operations, WithoutEntriesAMatrixNeedsPointersAtMost) {
  // Four equal pointers make three lines without entries, in either layout, so null can stand for
  // indices and values.
  typed_array zeros(i32, numbers(4));
  for (const auto set : {nuq_graph_matrix_set_csr_internal, nuq_graph_matrix_set_csc_internal}) {
    nuq_graph_matrix empty{}, product{};
    ASSERT_EQ(set(&empty, 3, 3, zeros.data(), i32, nullptr, i32, nullptr, i32), 0);
    void* values;
    // Asked for in both layouts whichever was handed in, and an empty matrix has to answer with
    // success each time.
    EXPECT_EQ(nuq_graph_matrix_get_csr_internal(&empty, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values, nullptr),
              0);
    EXPECT_EQ(nuq_graph_matrix_get_csc_internal(&empty, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values, nullptr),
              0);
    // The shape comes from the operands even if nothing is stored: 4 x 3 times 3 x 3 is 4 x 3.
    EXPECT_EQ(nuq_graph_mxm_internal(&product, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, a, &empty, nullptr, 0, 0), 0);
    EXPECT_TRUE(product.nrows == 4 && product.ncols == 3 && product.nnz == 0);
    EXPECT_EQ(nuq_graph_mxv_internal(y, nullptr, 0, NUQ_GRAPH_PLUS_TIMES_INT32, &empty, x3, nullptr, 0, 0), 0);
    EXPECT_EQ(nuq_graph_transpose_internal(&empty, nullptr, 0, &empty, nullptr), 0);
    // y is used again in the second round, and the two local records end here, so all three have
    // to give up what they hold.
    nuq_graph_vector_set_to_default_thr(y, 0);
    nuq_graph_matrix_set_to_default_thr(&product, 0);
    nuq_graph_matrix_set_to_default_thr(&empty, 0);
  }
}

}  // namespace
}  // namespace nuq::test
