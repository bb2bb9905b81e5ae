#include <nuq/sparse.h>

#include "support/numbers.hpp"
#include "support/switches.hpp"

// Handles from their creation to their end, over arrays that stay the caller's.
namespace nuq::test {
namespace {

class HandleLife : public testing::Test {
 protected:
  void SetUp() override { before_ = controls().allocations; }
  void TearDown() override { EXPECT_EQ(controls().allocations, before_); }

  int starts[4] = {1, 2, 4, 4}, indices[3] = {2, 3, 1};
  double values[3] = {5, 6, 7};

 private:
  std::int64_t before_;
};

TEST_F(HandleLife, WrongArgumentsMakeNoHandle) {
  nuq_sparse_matrix_i4* a;
  const auto csr = [&](int base, int rows, int* from, int* columns) {
    a = reinterpret_cast<nuq_sparse_matrix_i4*>(this);
    return nuq_sparse_d_create_csr_i4(&a, base, rows, 3, from, from + 1, columns, values);
  };
  const auto bsr = [&](int layout, int size) {
    a = reinterpret_cast<nuq_sparse_matrix_i4*>(this);
    return nuq_sparse_d_create_bsr_i4(&a, 1, layout, 3, 3, size, starts, starts + 1, indices, values);
  };
  EXPECT_EQ(csr(2, 3, starts, indices), NUQ_SPARSE_INVALID);
  EXPECT_EQ(csr(1, -1, starts, indices), NUQ_SPARSE_INVALID);
  EXPECT_EQ(csr(1, 3, starts, nullptr), NUQ_SPARSE_MISSING);
  EXPECT_EQ(a, nullptr);
  EXPECT_EQ(bsr(0, 1), NUQ_SPARSE_INVALID);
  EXPECT_EQ(bsr(NUQ_SPARSE_ROW_MAJOR, 0), NUQ_SPARSE_INVALID);
  EXPECT_EQ(a, nullptr);
  EXPECT_EQ(nuq_sparse_d_create_csr_i4(nullptr, 1, 3, 3, starts, starts + 1, indices, values), NUQ_SPARSE_MISSING);
}

TEST_F(HandleLife, MissingMemoryLeavesNothingBehind) {
  with_each_allocation_failing([&] {
    const bool fails = controls().fail_allocation <= 2;
    nuq_sparse_matrix_i4 *a, *b;
    EXPECT_EQ(nuq_sparse_d_create_csr_i4(&a, 1, 3, 3, starts, starts + 1, indices, values), fails ? NUQ_SPARSE_NO_MEMORY : 0);
    EXPECT_EQ(a == nullptr, fails);
    EXPECT_EQ(nuq_sparse_destroy_i4(a), 0);
    nuq_sparse_d_create_coo_i4(&b, 1, 3, 3, 3, indices, indices, values);
    EXPECT_EQ(nuq_sparse_destroy_i4(b), 0);
  });
}

}  // namespace
}  // namespace nuq::test
