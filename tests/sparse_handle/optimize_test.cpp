/*
 * Checks which data `optimize` prepares for a hint and that products stay right with it. A handle
 * gets its hints first, `optimize` then acts on them, and `data_on` reads from the handle's
 * records what was made. Products are compared with a dense matrix or with their own result from
 * before the hint, also with other thread counts and after failed allocations. One test calls a
 * procedure for sliced storage directly, with arrays of its own.
 */
#include "sparse_handle/optimize/sliced.hpp"
#include "sparse_handle/support/products.hpp"
#include "support/teams.hpp"

// The parameters must agree with the definition by hand, as names with C linkage carry no types
// for the linker to compare.
extern "C" int nuq_sparse_d_xesb0ng___mv_i4(int rows, int columns, int height, int slices, const int* starts,
                                            const int* indices, double alpha, double beta, const double* values,
                                            const double* x, double* y, const int* partition);

// What a hint buys: the ways that `optimize` prepares, and that products don't change by them.

namespace nuq::test {
namespace {

template <class Pair>
class HandleHints : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;
  using call = typename handle_test<Pair>::call;

  // Returns the first status that isn't 0. For `mm` both layouts get the hint, with 3 columns
  // each.
  static int hint(sparse_matrix_handle<I>* a, hint_kind kind, int operation, const nuq_sparse_descriptor& of, int calls) {
    if (kind == mv_hint) return call::set_mv_hint(a, operation, of, calls);
    if (kind == dotmv_hint) return call::set_dotmv_hint(a, operation, of, calls);
    for (const int layout : {NUQ_SPARSE_COLUMN_MAJOR, NUQ_SPARSE_ROW_MAJOR})
      if (const int status = call::set_mm_hint(a, operation, of, layout, 3, calls)) return status;
    return 0;
  }
  // The diagonal is set to 2 whatever `some_entries` left there, so no row or column is empty and
  // triangular descriptors find a diagonal.
  static matrix<T> square(index_t order, unsigned seed) {
    auto stored = some_entries<T>(order, order, seed);
    for (index_t i = 0; i < order; ++i) stored(i, i) = T{2};
    return stored;
  }
};
TYPED_TEST_SUITE(HandleHints, handle_types);

// The data that products read.
enum class found {
  nothing,
  rows,
  transposed,
  lower_copy,
  upper_copy,
  lower_blocks,
  upper_blocks,
  esb,
  transposed_esb,
  sliced_copy,
  dia
};

// Takes the first record with prepared data, in the order stored matrix, transpose, lower copy,
// upper copy. It names just one, which is enough for a handle with a single hint.
template <class T, class I>
found data_on(const typed_handle<T, I>& a) {
  // The partition comes last, so it counts only where no special storage exists. The symmetric
  // copies report `esb` and `dia` alike as `sliced_copy`.
  const auto kind_of = [](const auto& record, found partition, found esb, found dia = found::dia) {
    if (!record || !record->optimized) return found::nothing;
    if (record->optimized->esb) return esb;
    if (record->optimized->dia) return dia;
    if (record->optimized->lower_blocks) return found::lower_blocks;
    if (record->optimized->upper_blocks) return found::upper_blocks;
    return record->optimized->partition ? partition : found::nothing;
  };
  for (const found which :
       {kind_of(a.storage, found::rows, found::esb), kind_of(a.transposed[0], found::transposed, found::transposed_esb),
        kind_of(a.general_for(NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER), found::lower_copy, found::sliced_copy, found::sliced_copy),
        kind_of(a.general_for(NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER), found::upper_copy, found::sliced_copy, found::sliced_copy)})
    if (which != found::nothing) return which;
  return found::nothing;
}

TYPED_TEST(HandleHints, LeadToTheirWay) {
  NUQ_HANDLE_TYPES;
  const int as_is = NUQ_SPARSE_AS_IS, flipped = NUQ_SPARSE_TRANSPOSED;
  const int none = NUQ_SPARSE_MEMORY_NONE, aggressive = NUQ_SPARSE_MEMORY_AGGRESSIVE;
  const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0},
      lower{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT},
      unit{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_UNIT},
      full{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_FULL, NUQ_SPARSE_NON_UNIT},
      triangle{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT},
      block_diagonal{NUQ_SPARSE_BLOCK_DIAGONAL, 0, NUQ_SPARSE_NON_UNIT};
  const storage_case csr{}, gaps{.gaps = true}, csc{.format = storage_format::csc},
      bsr{.format = storage_format::bsr, .block_size = 3};
  struct hint_case {
    storage_case storage;
    hint_kind kind;
    nuq_sparse_descriptor of;
    int operation, memory, calls;
    found data;
    // This is separate from `data` because a hint can have a procedure and no prepared data, as
    // `mm` with a CSR triangle does.
    bool served = true;
  };
  // For `mv` with a general CSR matrix, 199 calls give a partition of the rows under `none` and
  // `esb` under `aggressive`, and 299 calls give `dia`. `dotmv` and `mm` stay with the rows even
  // under `aggressive`. The lower symmetric copy is made under `none` too, but sliced only under
  // `aggressive`. A lower block triangle becomes an upper one when flipped.
  const hint_case cases[] = {
      {csr, mv_hint, general, as_is, none, 199, found::rows},
      {csr, mv_hint, general, as_is, aggressive, 199, found::esb},
      {csr, mv_hint, general, flipped, aggressive, 199, found::transposed_esb},
      {csr, mv_hint, general, as_is, aggressive, 299, found::dia},
      {csr, dotmv_hint, general, as_is, aggressive, 299, found::rows},
      {csr, dotmv_hint, general, flipped, none, 10, found::transposed},
      {csr, mm_hint, general, as_is, aggressive, 199, found::rows},
      {csr, mv_hint, lower, flipped, none, 10, found::lower_copy},
      {csr, mv_hint, lower, flipped, aggressive, 10, found::sliced_copy},
      {csr, mm_hint, full, as_is, aggressive, 10, found::upper_copy},
      {csr, mv_hint, unit, as_is, aggressive, 10, found::nothing, false},
      {csr, mv_hint, triangle, as_is, aggressive, 10, found::nothing, false},
      {csr, mm_hint, triangle, as_is, aggressive, 10, found::nothing},
      {csr, mm_hint, block_diagonal, as_is, aggressive, 10, found::nothing, false},
      {gaps, mv_hint, general, as_is, aggressive, 10, found::nothing, false},
      {csc, mv_hint, general, as_is, aggressive, 10, found::nothing, false},
      {bsr, mv_hint, general, flipped, aggressive, 199, found::transposed},
      {bsr, mv_hint, triangle, as_is, aggressive, 10, found::lower_blocks},
      {bsr, mv_hint, triangle, flipped, aggressive, 10, found::upper_blocks},
      {bsr, dotmv_hint, general, as_is, aggressive, 10, found::nothing, false},
      {bsr, mm_hint, full, as_is, aggressive, 10, found::upper_copy},
  };
  const auto stored = this->square(30, 3);
  for (const hint_case& c : cases) {
    SCOPED_TRACE(testing::Message() << "case " << &c - cases);
    // Each case has a new handle, so data from an earlier hint can't be found in its place.
    const matrix_under_test<T, I> a(stored, c.storage);
    call::set_memory_hint(a.handle(), c.memory);
    ASSERT_EQ(this->hint(a.handle(), c.kind, c.operation, c.of, c.calls), 0);
    for (int time = 0; time < 2; ++time) {  // the second changes nothing
      const auto allocations = controls().allocations;
      ASSERT_EQ(call::optimize(a.handle()), 0);
      if (time) EXPECT_EQ(controls().allocations, allocations);
      EXPECT_EQ(data_on(a.records()), c.data);
      EXPECT_EQ(a.handle()->hints[c.kind]->procedure != nullptr, c.served);
    }
  }
}

// All hints on one handle, prepared by one team and used by others.
TYPED_TEST(HandleHints, LeaveProductsAsTheyWere) {
  NUQ_HANDLE_TYPES;
  const auto stored = this->square(30, 3);
  std::vector<storage_case> cases = compressed_cases();
  cases.push_back({.format = storage_format::csr, .pattern = true});
  cases.push_back({.format = storage_format::bsr, .base = 1, .block_size = 6, .block_layout = NUQ_SPARSE_COLUMN_MAJOR});
  for (const storage_case& c : cases)
    for (const int calls : {10, 199, 299})
      for (const nuq_sparse_descriptor& of : every_descriptor()) {
        const bool has_slices = c.format == storage_format::csr && of.type == NUQ_SPARSE_GENERAL;
        if (calls != 10 && !has_slices) continue;  // the number names a storage for these alone
        SCOPED_TRACE(testing::Message() << c << ", " << calls << " calls, type " << of.type << ", fill " << of.fill
                                        << ", diagonal " << of.diagonal);
        const matrix_under_test<T, I> a(stored, c);
        // The reference is taken before any hint, so it can't depend on what `optimize` prepares.
        const matrix<T> dense = dense_of<T>(a.handle());
        // The status is ignored on purpose of the check below: products must work whether or not a
        // hint is served.
        for (const int operation : every_operation)
          for (const hint_kind kind : {mv_hint, dotmv_hint, mm_hint}) this->hint(a.handle(), kind, operation, of, calls);
        {
          // Prepared with 3 threads, the data is then used with 1 and 8, so products can't count
          // on one part for each thread.
          const with_threads count(3);
          ASSERT_EQ(call::optimize(a.handle()), 0);
        }
        // For BSR, index base 0 goes with blocks stored by rows and base 1 with blocks stored by
        // columns. With other pairs `dotmv` must return that it isn't supported, and `mm` isn't
        // tried.
        const bool pairs = c.format != storage_format::bsr || (c.base == 1) == (c.block_layout == NUQ_SPARSE_COLUMN_MAJOR);
        for (const int threads : {1, 8}) {
          const with_threads count(threads);
          for (const int operation : every_operation) {
            const product_call<T, I> product(a, dense, operation, of);
            // With `pattern`, only a general matrix without gaps, used as it is, has products; the
            // rest must return that they aren't supported.
            const bool counts_ones = !c.gaps && of.type == NUQ_SPARSE_GENERAL && operation == NUQ_SPARSE_AS_IS;
            const int status = c.pattern && !counts_ones ? NUQ_SPARSE_NOT_SUPPORTED : 0;
            for (const scale<T>& s : {scale<T>{T{1}, T{}}, scale<T>{T{-1}, make_value<T>(3, 1)}}) {
              product.expect_mv(s, status);
              product.expect_dotmv(s, pairs ? status : NUQ_SPARSE_NOT_SUPPORTED);
              // The comparison relies on the numbers of the descriptor types: those above the
              // symmetric one are left out.
              if (pairs && !c.pattern && c.format != storage_format::csc && of.type <= NUQ_SPARSE_SYMMETRIC)
                product.expect_mm(s, c.base ? NUQ_SPARSE_COLUMN_MAJOR : NUQ_SPARSE_ROW_MAJOR, 3);
            }
          }
        }
      }
}

// Storages with places that no entry fills must not let them meet an infinite element.
TYPED_TEST(HandleHints, SpreadNoInfinity) {
  NUQ_HANDLE_TYPES;
  // In slices of 8 rows, 43 rows leave 3 for the last slice, so it has places for 5 rows that
  // don't exist.
  const auto stored = this->square(43, 5);
  // A filler of value 0 that points at the infinite element would give 0 * infinity = NaN, even in
  // a row with no entry there.
  for (const int infinite : {0, 20, 42})
    for (const int calls : {199, 299})
      for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED}) {
        if (is_complex<T> && operation != NUQ_SPARSE_AS_IS) continue;  // the usual way multiplies by alpha first
        // Repeated entries could meet the infinity with opposite signs, and infinity - infinity is
        // NaN in the usual way too. NaN doesn't equal itself, so the comparison would fail.
        const matrix_under_test<T, I> a(stored, {.repeated = false});
        const product_call<T, I> product(a, stored, operation, {NUQ_SPARSE_GENERAL, 0, 0});
        auto x = operand<T>(43, 1, 'f', 5);
        x(infinite, 0) = std::numeric_limits<real_of<T>>::infinity();
        const auto before = product.mv(x);
        this->hint(a.handle(), mv_hint, operation, {NUQ_SPARSE_GENERAL, 0, 0}, calls);
        ASSERT_EQ(call::optimize(a.handle()), 0);
        EXPECT_EQ(product.mv(x), before) << "element " << infinite << ", " << calls << " calls, operation " << operation;
      }
}

// `optimize` makes slices of 8 rows; callers with their own ones may have others.
TEST(PaddedSlices, HaveAnyHeight) {
  const int rows = 10, width = 2;
  std::vector<double> x(rows), y(rows, 1), expected(rows);
  for (int i = 0; i < rows; ++i) x[i] = i + 1;
  // Row i has i + 1 on the diagonal and -1 three columns on, wrapping round. With alpha 2 and beta
  // 3, row 0 gives 3 + 2 * (1 * 1 - 4) = -3. Such small whole numbers are exact in double, so
  // equality can be asked for.
  for (int i = 0; i < rows; ++i) expected[i] = 3 + 2 * ((i + 1) * x[i] - x[(i + 3) % rows]);
  for (const int height : {4, 5, 8}) {
    // This rounds up: height 4 needs 3 slices and height 8 needs 2, each with 2 rows in the last
    // one, while height 5 fills both of its slices.
    const int slices = (rows + height - 1) / height;
    std::vector<int> starts(slices + 1), columns(slices * width * height), partition(esb_partition_size);
    // Places past the last row keep column 0 and value -0.0. Times the positive x[0] that is -0.0,
    // which changes no sum.
    std::vector<double> values(columns.size(), -0.0);
    for (int slice = 0; slice <= slices; ++slice) starts[slice] = slice * width * height;
    for (int i = 0; i < rows; ++i) {
      // A slice is stored column by column, so a row's second entry lies `height` places after its
      // first. For i = 9 and height 4, slice 2 starts at 16 and the entries are at 17 and 21.
      const int place = starts[i / height] + i % height;
      columns[place] = i, values[place] = i + 1;
      columns[place + height] = (i + 3) % rows, values[place + height] = -1;
    }
    // A single part takes all slices, from the 0 left in partition[0] up to `slices`.
    partition[1] = slices, partition.back() = 1;
    auto result = y;
    nuq_sparse_d_xesb0ng___mv_i4(rows, rows, height, slices, starts.data(), columns.data(), 2, 3, values.data(), x.data(),
                                 result.data(), partition.data());
    EXPECT_EQ(result, expected) << height << " rows a slice";
  }
}

TYPED_TEST(HandleHints, MissingMemoryLeavesTheUsualWay) {
  NUQ_HANDLE_TYPES;
  const auto stored = this->square(30, 3);
  for (const storage_case& c : {storage_case{}, storage_case{.format = storage_format::bsr, .block_size = 3}})
    for (const nuq_sparse_descriptor& of :
         {nuq_sparse_descriptor{NUQ_SPARSE_GENERAL, 0, 0},
          nuq_sparse_descriptor{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT},
          nuq_sparse_descriptor{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT}})
      for (const int calls : {10, 199, 299}) {
        with_each_allocation_failing([&] {
          // The failure is switched off while the handle is made and hinted, so that it can strike
          // only in `optimize`. That must still return 0 and leave products that match the dense
          // matrix.
          const int failing = std::exchange(controls().fail_allocation, 0);
          const matrix_under_test<T, I> a(stored, c);
          const matrix<T> dense = dense_of<T>(a.handle());
          for (const int operation : every_operation) this->hint(a.handle(), mv_hint, operation, of, calls);
          controls().fail_allocation = failing;
          EXPECT_EQ(call::optimize(a.handle()), 0);
          // What `optimize` left of the setting is kept and put back at the end, so the products
          // neither fail by it nor change it for `with_each_allocation_failing`.
          const int left = std::exchange(controls().fail_allocation, 0);
          for (const int operation : every_operation) product_call<T, I>(a, dense, operation, of).expect_mv({T{1}, T{}});
          controls().fail_allocation = left;
        });
      }
}

}  // namespace
}  // namespace nuq::test
