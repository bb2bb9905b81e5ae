/*
 * Checks triangular and diagonal solves, for one vector (trsv) and for several right-hand sides
 * (trsm), against dense arithmetic. solve_call builds the dense system that a descriptor names,
 * multiplies a chosen solution by it, hands the product to the library and compares the answer
 * with alpha times that solution. for_each_call takes this through storages, operations and
 * descriptors, with or without hints followed by optimize. Several later tests take their expected
 * values from the same handle before it is prepared, so there the order is solve, hint, optimize,
 * solve again. Others call routines below the handle directly, let allocations fail, or pass
 * unusable diagonals and arguments.
 */
#include "sparse_handle/products/entry.hpp"
#include "sparse_handle/solve/levels.hpp"
#include "sparse_handle/solve/prepare_rows.hpp"
#include "sparse_handle/solve/row_drivers.hpp"
#include "sparse_handle/support/products.hpp"
#include "support/teams.hpp"

// BlockDiagonals calls this routine directly with the arrays of a storage record, so its answer
// doesn't depend on which way a handle would choose.
extern "C" int nuq_sparse_d_bsr_ntd_sv_i8(std::int64_t rows, std::int64_t block_size, std::int64_t block_layout,
                                          const double* values, const std::int64_t* columns, const std::int64_t* starts,
                                          const std::int64_t* ends, const double* x, double* y, int diagonal, std::int64_t base,
                                          const nuq::diagonal_data<double, std::int64_t>* data, double alpha);

// Triangular solves. Each solution is chosen first and the right-hand side made from it.

namespace nuq::test {
namespace {

// The matrix whose system is solved. Symmetric ones count by the triangle that is named; blocks only count in their own format.
template <class T>
matrix<T> system_of(int operation, nuq_sparse_descriptor of, const matrix<T>& stored, const storage_case& c) {
  const bool blocks = c.format == storage_format::bsr;
  // Only this copy of the descriptor is rewritten; the call itself keeps its own. A symmetric
  // matrix with fill lower is thus solved as its lower triangle alone, not as the mirrored whole.
  if (of.type == NUQ_SPARSE_SYMMETRIC || of.type == NUQ_SPARSE_HERMITIAN) of.type = NUQ_SPARSE_TRIANGULAR;
  // Compares the constants by value, so a type at or above NUQ_SPARSE_BLOCK_TRIANGULAR counts as a
  // plain triangle when the storage has no blocks.
  if (!blocks && of.type >= NUQ_SPARSE_BLOCK_TRIANGULAR) of.type = NUQ_SPARSE_TRIANGULAR;
  if (of.fill != NUQ_SPARSE_LOWER) of.fill = NUQ_SPARSE_UPPER;
  return meant(operation, of, stored, blocks ? c.block_size : 1);
}

// The bound is absolute, not relative to the expected number, so it suits solutions of moderate
// size. A NaN left in x fails too, since a comparison with NaN is false. The first bad element
// ends this function, but not the test that called it.
template <class T>
void expect_close(const operand<T>& x, const operand<T>& expected, T factor) {
  const double tolerance = sizeof(real_of<T>) == 4 ? 2e-4 : 1e-12;
  for (index_t j = 0; j < x.columns(); ++j)
    for (index_t i = 0; i < x.rows(); ++i)
      ASSERT_LT(std::abs(x(i, j) - factor * expected(i, j)), tolerance) << "row " << i << ", column " << j;
}

// Outputs start as NaN so that an element which the library doesn't write, or reads before writing
// it, shows up in the comparison.
template <class T>
operand<T> without_numbers(index_t rows, index_t columns, char layout) {
  return {rows, columns, layout, std::vector<T>(rows * columns, std::numeric_limits<real_of<T>>::quiet_NaN())};
}

// One call together with the dense system it should solve. The handle is only borrowed, so the
// matrix_under_test must outlive this object.
template <class T, class I>
class solve_call {
 public:
  solve_call(const matrix_under_test<T, I>& a, const matrix<T>& stored, const storage_case& c, int operation,
             nuq_sparse_descriptor of)
      : handle_(a.handle()), operation_(operation), of_(of), system_(system_of(operation, of, stored, c)) {}

  // The library solves for alpha times the right-hand side. With system * solution = b, the answer
  // must be alpha * solution, so for alpha = 2 each element is twice the chosen one. A nonzero
  // status means that the call must be refused and must leave y as it was.
  void expect_trsv(T alpha, int status = 0) const {
    const operand<T> solution(*system_.rows(), 1, 'f', 5);
    const auto right_hand_side = times_system(solution, 'f');
    auto y = without_numbers<T>(solution.rows(), 1, 'f');
    const auto before = y;
    ASSERT_EQ(call::trsv(operation_, alpha, handle_, of_, right_hand_side.data(), y.data()), status);
    if (status)
      EXPECT_EQ(y, before);
    else
      expect_close(y, solution, alpha);
  }
  // Like expect_trsv, with 21 sides at once. The letter tells operand how its elements lie, 'c' by
  // rows and 'f' by columns, and has to agree with the layout passed to the call, as do the two
  // leading dimensions.
  void expect_trsm(T alpha, int layout, int status = 0) const {
    constexpr I columns = 21;
    const char letter = layout == NUQ_SPARSE_ROW_MAJOR ? 'c' : 'f';
    const operand<T> solution(*system_.rows(), columns, letter, 5);
    const auto right_hand_side = times_system(solution, letter);
    auto y = without_numbers<T>(solution.rows(), columns, letter);
    const auto before = y;
    ASSERT_EQ(call::trsm(operation_, alpha, handle_, of_, layout, right_hand_side.data(), columns,
                         static_cast<I>(right_hand_side.ld()), y.data(), static_cast<I>(y.ld())),
              status);
    if (status)
      EXPECT_EQ(y, before);
    else
      expect_close(y, solution, alpha);
  }

 private:
  using call = api<T, I>;

  // Multiplies by the dense system_ and not through the handle, so an error common to the sparse
  // products and the sparse solves can't cancel out.
  operand<T> times_system(const operand<T>& solution, char layout) const {
    auto product = without_numbers<T>(solution.rows(), solution.columns(), layout);
    add_product(T{1}, system_, solution, T{}, product);
    return product;
  }

  const sparse_matrix_handle<I>* handle_;
  int operation_;
  nuq_sparse_descriptor of_;
  matrix<T> system_;
};

// Small numbers beside a large diagonal: no solve loses digits, whichever triangle counts.
template <class T>
matrix<T> some_system(index_t order) {
  auto stored = some_entries<T>(order, order, 3);
  // The diagonal is set in every row, even where some_entries left it empty, so each triangle has
  // a solution. Off it, an entry of 2 becomes 0.25 and a zero stays zero, which keeps the pattern.
  for (index_t i = 0; i < order; ++i)
    for (index_t j = 0; j < order; ++j) stored(i, j) = i == j ? make_value<T>(3, 1) : stored(i, j) / real_of<T>(8);
  return stored;
}

template <class Pair>
class HandleSolves : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;

  // What nothing can prepare is no failure.
  static void prepare_every_call(const matrix_under_test<T, I>& a) {
    using call = api<T, I>;
    // All hints go in before the one optimize, so the preparations for many descriptors lie side
    // by side in one handle and each later solve has to find its own.
    for (const int operation : every_operation)
      for (const nuq_sparse_descriptor& of : every_descriptor()) {
        ASSERT_EQ(call::set_sv_hint(a.handle(), operation, of, 100), 0);
        for (const int layout : {NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_COLUMN_MAJOR})
          ASSERT_EQ(call::set_sm_hint(a.handle(), operation, of, layout, 5, 100), 0);
      }
    ASSERT_EQ(call::optimize(a.handle()), 0);
  }

  // body(solve, storage, operation, descriptor) for everything that a call may name.
  template <class Body>
  static void for_each_call(bool prepared, const Body& body) {
    const auto stored = some_system<T>(12);
    std::vector<storage_case> cases = every_case();
    cases.push_back({.format = storage_format::bsr, .block_size = 3, .block_layout = NUQ_SPARSE_COLUMN_MAJOR});
    for (const storage_case& c : cases) {
      // The matrix lives through both inner loops, since solve_call only keeps a pointer to its
      // handle. As one handle serves them all, each solve also has to work after the ones before
      // it.
      const matrix_under_test<T, I> a(stored, c);
      if (prepared) prepare_every_call(a);
      for (const int operation : every_operation)
        for (const nuq_sparse_descriptor& of : every_descriptor()) {
          SCOPED_TRACE(testing::Message() << c << (prepared ? ", prepared" : "") << ", operation " << operation << ", type "
                                          << of.type << ", fill " << of.fill << ", diagonal " << of.diagonal);
          body(solve_call<T, I>(a, stored, c, operation, of), c, operation, of);
        }
    }
  }
};
TYPED_TEST_SUITE(HandleSolves, handle_types);

// True for a pairing of base and block layout that the solves refuse. Base 0 belongs with
// row-major blocks and another base with column-major ones: base 0 with columns gives true !=
// false, so unusual, while base 1 with columns gives false != false, so usual.
bool has_unusual_blocks(const storage_case& c) {
  return c.format == storage_format::bsr && (c.base == 0) != (c.block_layout == NUQ_SPARSE_ROW_MAJOR);
}

TYPED_TEST(HandleSolves, FindTheVectorThatGivesTheRightHandSide) {
  NUQ_HANDLE_TYPES;
  for (const bool prepared : {false, true})
    this->for_each_call(prepared, [](const auto& solve, const storage_case& c, int, const nuq_sparse_descriptor& of) {
      // Neither the operation nor `prepared` enters here: hints may change how a vector is solved,
      // but not whether it is.
      const bool served = of.type != NUQ_SPARSE_GENERAL && !has_unusual_blocks(c) && !c.pattern;
      for (const T alpha : {T{1}, make_value<T>(2, -1)}) solve.expect_trsv(alpha, served ? 0 : NUQ_SPARSE_NOT_SUPPORTED);
    });
}

// The status that trsm should return, which depends on more than that of trsv does. The order of
// the tests matters, because the calls that are served as exceptions have to be picked out before
// the broader refusals.
int status_of_trsm(bool prepared, const storage_case& c, int operation, const nuq_sparse_descriptor& of, int layout) {
  if (of.type == NUQ_SPARSE_GENERAL || has_unusual_blocks(c) || c.pattern) return NUQ_SPARSE_NOT_SUPPORTED;
  if (c.format == storage_format::csr) return 0;
  const bool blocks = c.format == storage_format::bsr;
  // Preparation makes a difference only for this case. It has to come before the pairing of base
  // and layout below: base 0 with column-major sides would be refused there, though a prepared
  // block diagonal serves it.
  if (prepared && blocks && of.type == NUQ_SPARSE_BLOCK_DIAGONAL && layout == NUQ_SPARSE_COLUMN_MAJOR)
    return operation == NUQ_SPARSE_CONJUGATED ? NUQ_SPARSE_NOT_SUPPORTED : 0;
  // Formats other than csr tie the base to the layout of the sides: base 0 goes with rows, another
  // base with columns. Base 1 with row-major sides gives false != true and is refused.
  if ((c.base == 0) != (layout == NUQ_SPARSE_ROW_MAJOR)) return NUQ_SPARSE_NOT_SUPPORTED;
  if (!blocks || of.type == NUQ_SPARSE_DIAGONAL) return 0;
  // Blocks in base 1 with column-major sides get this far. Solved as a transposed triangle they
  // are served; conjugated, or as an unprepared block diagonal, they aren't.
  return operation == NUQ_SPARSE_CONJUGATED || of.type == NUQ_SPARSE_BLOCK_DIAGONAL ? NUQ_SPARSE_NOT_SUPPORTED : 0;
}

TYPED_TEST(HandleSolves, FindTheMatrixThatGivesTheRightHandSides) {
  NUQ_HANDLE_TYPES;
  for (const int threads : {1, 3}) {
    // Threads and preparation vary together: one thread solves unprepared handles, three solve
    // prepared ones. The handles are made inside for_each_call, so three threads also prepare
    // them.
    const with_threads count(threads);
    const bool prepared = threads == 3;
    this->for_each_call(prepared, [&](const auto& solve, const storage_case& c, int operation, const auto& of) {
      for (const int layout : {NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_COLUMN_MAJOR})
        solve.expect_trsm(make_value<T>(2, -1), layout, status_of_trsm(prepared, c, operation, of, layout));
    });
  }
}

// Rows of a grid `width` points wide, joined to those next to them and `apart` rows away.
template <class T>
matrix<T> some_grid(index_t order, index_t width, index_t apart) {
  matrix<T> stored(order, order);
  const auto numbers = whole_numbers<T>(4 * order, 3, 3);
  for (index_t i = 0; i < order; ++i) {
    stored(i, i) = make_value<T>(8, 1);
    // For distance 1 the second condition keeps the lines of the grid apart: with width 4, row 3
    // gives 3 + 1 == 4 and isn't joined to row 4.
    for (const index_t distance : {index_t{1}, apart})
      if (i + distance < order && i % width + distance != width) {
        // The pattern is symmetric, but each side takes a number of its own, so that reading the
        // wrong triangle can change the result.
        stored(i, i + distance) = numbers[i] / real_of<T>(4);
        stored(i + distance, i) = numbers[i + distance] / real_of<T>(4);
      }
  }
  return stored;
}

// The rows of each half are joined to many of the other half, and to none of their own.
template <class T>
matrix<T> some_halves(index_t order) {
  matrix<T> stored(order, order);
  const auto numbers = whole_numbers<T>(order, 3, 3);
  for (index_t i = 0; i < order; ++i) stored(i, i) = make_value<T>(8, 1);
  // In the lower triangle the first half waits for nothing and the second half only for the first,
  // so order 400 makes two levels of 200 rows. In the upper triangle the halves change places.
  for (index_t i = 0; i < order / 2; ++i)
    for (index_t j = order / 2; j < order; ++j) {
      // A row has up to order / 2 of these entries. Even 200 of them add up to less than the
      // largest single number, as 200 / 256 < 1, so long rows don't weigh more against the
      // diagonal.
      stored(i, j) = numbers[j] / real_of<T>(256);
      stored(j, i) = numbers[i] / real_of<T>(256);
    }
  return stored;
}

// Systems in which threads may share the solve, and whether they do so by a task graph, as on wide grids, or by levels.
struct wide_system {
  storage_case storage;
  index_t order, width, apart;  // the last two of a grid, or 0
  bool by_graph;
  int threads;  // while the handle is prepared
  std::vector<int> types = {NUQ_SPARSE_TRIANGULAR};

  // The parameter hides the member of the same name, because MissingMemoryLeavesAHandleThatSolves
  // asks for a smaller matrix of the same kind. A width of 0 selects the halves.
  template <class T>
  matrix<T> make(index_t order) const {
    return width > 0 ? some_grid<T>(order, width, apart) : some_halves<T>(order);
  }
};
inline const storage_case blocks_of_4{.format = storage_format::bsr, .block_size = 4};
inline const storage_case with_gaps{.base = 1, .gaps = true};
// The last system has 1600 / 4 = 400 block rows. Links at distance 1 stay inside a group of four,
// hence inside one block, and those at distance 800 lead 200 block rows on. That makes two levels
// of 200 block rows, and it is expected to be solved by levels.
inline const wide_system wide_systems[] = {
    {{}, 1600, 100, 100, true, 1},
    {with_gaps, 400, 0, 0, false, 8, {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_DIAGONAL}},
    {blocks_of_4, 1600, 400, 400, true, 8},
    {blocks_of_4,
     1600,
     4,
     800,
     false,
     1,
     {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_BLOCK_TRIANGULAR, NUQ_SPARSE_DIAGONAL, NUQ_SPARSE_BLOCK_DIAGONAL}}};

// Whatever their number was when the handle was prepared.
TYPED_TEST(HandleSolves, TeamsOfAllSizesFindTheSameBits) {
  NUQ_HANDLE_TYPES;
  for (const wide_system& system : wide_systems) {
    const storage_case& c = system.storage;
    const index_t order = system.order;
    const auto x = fractions<T>(order, 1);
    const matrix_under_test<T, I> a(system.make<T>(order), c);
    // Both passes below go through this one loop: expected is filled and read by position, so the
    // order of visits must stay the same.
    const auto for_each_triangle = [&](const auto& body) {
      for (const int type : system.types)
        for (const int operation : every_operation)
          for (const int fill : {NUQ_SPARSE_LOWER, NUQ_SPARSE_UPPER})
            for (const int diagonal : {NUQ_SPARSE_NON_UNIT, NUQ_SPARSE_UNIT})
              body(operation, nuq_sparse_descriptor{type, fill, diagonal});
    };
    std::vector<operand<T>> expected;  // by the usual way, before anything is prepared
    for_each_triangle([&](int operation, nuq_sparse_descriptor of) {
      operand<T> y(order, 1, 'f', 1);
      ASSERT_EQ(call::trsv(operation, T{1}, a.handle(), of, x.data(), y.data()), 0);
      expected.push_back(y);
    });
    {
      // This number of threads holds only while the hints are set and optimize runs; the solves
      // below use other teams.
      const with_threads count(system.threads);
      for_each_triangle(
          [&](int operation, nuq_sparse_descriptor of) { ASSERT_EQ(call::set_sv_hint(a.handle(), operation, of, 100), 0); });
      ASSERT_EQ(call::optimize(a.handle()), 0);
    }
    // Looks at what optimize really built, so that the comparisons below can't pass by taking the
    // usual way twice. For row storage `made` may be null without failing the test, hence it is
    // tested first.
    const auto& made = a.records().storage->optimized;
    if (c.format == storage_format::bsr) {
      EXPECT_EQ(static_cast<bool>(made->lower_levels->graph), system.by_graph);
      EXPECT_TRUE(system.by_graph || made->lower_levels->widest > 1);
    } else {
      EXPECT_EQ(made && made->lower_rows && made->upper_rows, !system.by_graph);
    }
    auto next = expected.begin();
    for_each_triangle([&](int operation, nuq_sparse_descriptor of) {
      SCOPED_TRACE(testing::Message() << c << ", operation " << operation << ", type " << of.type << ", fill " << of.fill
                                      << ", diagonal " << of.diagonal);
      const bool by_rows = c.format == storage_format::csr && of.type == NUQ_SPARSE_DIAGONAL;
      // Among these systems, a conjugated solve with complex numbers is prepared only for the
      // diagonal of csr rows. For real numbers conjugation changes nothing, so there it is served
      // like the others.
      const bool served = by_rows || !is_complex<T> || operation != NUQ_SPARSE_CONJUGATED;
      EXPECT_EQ(find_prepared(*a.handle(), sv_hint, operation, of) != nullptr, served);
      // Still has to step past its expected vector, or the later triangles would be compared with
      // the results of others.
      if (!served) return static_cast<void>(++next);  // the usual way, as before
      std::vector<T> first(order);
      ASSERT_EQ(call::trsv(operation, T{2}, a.handle(), of, x.data(), first.data()), 0);
      in_every_team([&] {
        // The equality with `first` has no tolerance, so the rounding mustn't depend on the team.
        // An element left as NaN equals nothing and fails as well.
        std::vector<T> y(order, std::numeric_limits<real_of<T>>::quiet_NaN());
        EXPECT_EQ(call::trsv(operation, T{2}, a.handle(), of, x.data(), y.data()), 0);
        EXPECT_TRUE(y == first);
      });
      // expected was solved with alpha 1 and first with 2, hence the factor. A tolerance is
      // allowed here, as the usual way may round differently.
      expect_close(operand<T>(order, 1, 'f', first), *next++, T{2});
    });
  }
}

// Seven entries a row, in place of a dense matrix: threads only gain on so many rows.
template <class T, class I>
struct cube {
  I side;
  std::vector<I> starts{0}, columns;
  std::vector<T> values;

  // Builds csr arrays in base 0, where row r lies from starts[r] to starts[r + 1]. The distances
  // ascend, so the columns of each row do too.
  explicit cube(I length) : side(length) {
    const I distances[] = {-side * side, -side, -1, 0, 1, side, side * side};
    for (I row = 0; row < rows(); ++row) {
      for (const I distance : distances) {
        const I along = std::abs(distance), column = row + distance;
        // Two points are neighbours along an axis only if they lie in the same stretch of along *
        // side rows. With side 14, row 13 and column 14 give 0 and 1, so they aren't joined. The
        // test for along == 0 comes first, as the division would be by zero.
        const bool is_inside = along == 0 || row / (along * side) == column / (along * side);
        // The check for negative columns is needed besides is_inside: for row 0 at distance -1,
        // both -1 / 14 and 0 / 14 are 0, so is_inside is true.
        if (column < 0 || column >= rows() || !is_inside) continue;
        columns.push_back(column);
        values.push_back(distance == 0 ? make_value<T>(8, 1) : make_value<T>(1 + row % 3, column % 2) / real_of<T>(64));
      }
      starts.push_back(static_cast<I>(columns.size()));
    }
  }
  I rows() const { return side * side * side; }
};

TYPED_TEST(HandleSolves, TeamsSolveWithSeveralSides) {
  NUQ_HANDLE_TYPES;
  struct sides {
    int layout;
    I columns;  // full groups, and others
  };
  const sides cases[] = {{NUQ_SPARSE_ROW_MAJOR, 12}, {NUQ_SPARSE_ROW_MAJOR, 3}, {NUQ_SPARSE_COLUMN_MAJOR, 13}};
  // Needs a handle without preparations, since expected comes from the solves made before the
  // hints are set. alpha is 2 in both rounds, so the results are compared with factor 1.
  const auto check = [&](sparse_matrix_handle<I>* a, index_t order, int operation, nuq_sparse_descriptor of) {
    const auto solve = [&](const sides& c) {
      const char letter = c.layout == NUQ_SPARSE_ROW_MAJOR ? 'c' : 'f';
      const operand<T> x(order, c.columns, letter, 5);
      auto y = without_numbers<T>(order, c.columns, letter);
      EXPECT_EQ(call::trsm(operation, T{2}, a, of, c.layout, x.data(), c.columns, static_cast<I>(x.ld()), y.data(),
                           static_cast<I>(y.ld())),
                0);
      return y;
    };
    std::vector<operand<T>> expected;  // by the usual way
    for (const sides& c : cases) expected.push_back(solve(c));
    for (const int layout : {NUQ_SPARSE_ROW_MAJOR, NUQ_SPARSE_COLUMN_MAJOR})
      ASSERT_EQ(call::set_sm_hint(a, operation, of, layout, 12, 100), 0);
    ASSERT_EQ(call::optimize(a), 0);
    auto next = expected.begin();
    for (const sides& c : cases) {
      SCOPED_TRACE(testing::Message() << "order " << order << ", operation " << operation << ", fill " << of.fill
                                      << ", diagonal " << of.diagonal << ", " << c.columns << " columns");
      // Without this the usual way could be compared with itself.
      EXPECT_TRUE(find_prepared(*a, sm_hint, operation, of, c.layout));
      const with_threads count(5);  // fewer don't take levels
      expect_close(solve(c), *next++, T{1});
    }
  };
  cube<T, I> grid(14);
  const auto random = some_halves<T>(300);
  for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED})
    for (const int fill : {NUQ_SPARSE_LOWER, NUQ_SPARSE_UPPER}) {
      const int diagonal = fill == NUQ_SPARSE_LOWER ? NUQ_SPARSE_NON_UNIT : NUQ_SPARSE_UNIT;
      const nuq_sparse_descriptor of{NUQ_SPARSE_TRIANGULAR, fill, diagonal};
      sparse_matrix_handle<I>* a = nullptr;
      call::create_csr(&a, 0, grid.rows(), grid.rows(), grid.starts.data(), &grid.starts[1], grid.columns.data(),
                       grid.values.data());
      check(a, grid.rows(), operation, of);
      call::destroy(a);
      // Made anew for each descriptor, as check leaves its handle prepared.
      const matrix_under_test<T, I> b(random, with_gaps);
      check(b.handle(), 300, operation, of);
    }
}

// The drivers for callers with levels of their own: rows stay where they lie.
TYPED_TEST(HandleSolves, RowsAreSolvedLevelByLevel) {
  NUQ_HANDLE_TYPES;
  constexpr index_t order = 120;
  const auto x = fractions<T>(order, 1);
  // The lower triangle can have five levels: within a group of four each row waits for the one
  // before it, and rows from 60 on wait for those 60 back. Row 63 waits for rows 62 and 3 and so
  // comes in the last level.
  const matrix_under_test<T, I> a(some_grid<T>(order, 4, 60), with_gaps);
  storage_record<T, I>& rows = *a.records().storage;
  for (const bool upper : {false, true})
    for (const int diagonal : {NUQ_SPARSE_NON_UNIT, NUQ_SPARSE_UNIT}) {
      const nuq_sparse_descriptor of{NUQ_SPARSE_TRIANGULAR, upper ? NUQ_SPARSE_UPPER : NUQ_SPARSE_LOWER, diagonal};
      operand<T> expected(order, 1, 'f', 1);
      ASSERT_EQ(call::trsv(NUQ_SPARSE_AS_IS, T{2}, a.handle(), of, x.data(), expected.data()), 0);
      // The driver is handed the diagonal and the levels out of the record, so both have to be
      // provided before it runs.
      ASSERT_EQ(provide_usable_diagonal(a.records(), rows, of), 0);
      ASSERT_EQ(provide_levels(rows, upper), 0);
      const auto solve = upper ? level_solve<true>::solve<T, I> : level_solve<false>::solve<T, I>;
      const auto run = [&](const triangular_structure<I>* levels, operand<T>& y) {
        // Rows with gaps between them don't end where the next one starts, so the ends are passed
        // on their own.
        return solve(rows.rows, rows.values.get(), rows.indices.get(), rows.starts.get(), rows.ends(), x.data(), y.data(),
                     diagonal, rows.base, levels, rows.diagonal.get(), T{2});
      };
      auto y = without_numbers<T>(order, 1, 'f');
      // Without levels the driver must report an error rather than solve in some other order.
      EXPECT_EQ(run(nullptr, y), NUQ_SPARSE_INTERNAL);
      in_every_team([&] {
        EXPECT_EQ(run(levels_of(rows, upper).get(), y), 0);
        expect_close(y, expected, T{1});
      });
    }
}

TEST(BlockDiagonals, EitherLayoutIsSolvedAsItStands) {
  constexpr index_t order = 12;
  const auto stored = some_system<double>(order);
  const nuq_sparse_descriptor of{NUQ_SPARSE_BLOCK_DIAGONAL, 0, NUQ_SPARSE_NON_UNIT};
  const auto x = fractions<double>(order, 1);
  // Needs no known solution: the answer is multiplied by the dense block diagonal, and the product
  // must be 2 * x, as alpha is 2.
  const auto solve = [&](const storage_case& c) {
    const matrix_under_test<double, std::int64_t> a(stored, c);
    storage_record<double, std::int64_t>& rows = *a.records().storage;
    EXPECT_EQ(provide_usable_diagonal(a.records(), rows, of), 0);
    auto y = without_numbers<double>(order, 1, 'f');
    EXPECT_EQ(nuq_sparse_d_bsr_ntd_sv_i8(rows.rows, rows.block_size, rows.block_layout, rows.values.get(), rows.indices.get(),
                                         rows.starts.get(), rows.ends(), x.data(), y.data(), of.diagonal, rows.base,
                                         rows.diagonal.get(), 2),
              0);
    const auto system = meant(NUQ_SPARSE_AS_IS, of, stored, c.block_size);
    for (index_t i = 0; i < order; ++i) {
      double sum = 0;
      for (index_t j = 0; j < order; ++j) sum += system(i, j) * y(j, 0);
      EXPECT_NEAR(sum, 2 * x[i], 1e-12) << c;
    }
  };
  solve({.format = storage_format::bsr, .block_size = 3, .block_layout = NUQ_SPARSE_ROW_MAJOR});
  solve({.format = storage_format::bsr, .base = 1, .block_size = 3, .block_layout = NUQ_SPARSE_COLUMN_MAJOR});
}

TYPED_TEST(HandleSolves, MissingMemoryLeavesAHandleThatSolves) {
  NUQ_HANDLE_TYPES;
  constexpr index_t order = 300;
  const with_threads count(1);
  const auto x = fractions<T>(order, 1);
  for (const wide_system& system : wide_systems) {
    const int operation = system.by_graph ? NUQ_SPARSE_AS_IS : NUQ_SPARSE_TRANSPOSED;
    const auto stored = system.make<T>(order);
    const nuq_sparse_descriptor of{system.types.front(), NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT};
    const auto solve = [&](const matrix_under_test<T, I>& a) {
      auto y = without_numbers<T>(order, 1, 'f');
      EXPECT_EQ(call::trsv(operation, T{2}, a.handle(), of, x.data(), y.data()), 0);
      return y;
    };
    const matrix_under_test<T, I> a(stored, system.storage);
    // Taken before the hint is set and while allocations work. Each later answer must match it,
    // whatever optimize managed to build.
    const operand<T> expected = solve(a);
    ASSERT_EQ(call::set_sv_hint(a.handle(), operation, of, 100), 0);
    bool failed = false;
    with_each_allocation_failing([&] {
      ASSERT_EQ(call::update_values(a.handle(), 0, nullptr, nullptr, nullptr), 0);  // drops what was prepared
      const int status = call::optimize(a.handle());
      // Failing is switched off while the solve runs, and the counter is put back afterwards so
      // that with_each_allocation_failing can go on. NUQ_SPARSE_NO_MEMORY is accepted only if the
      // counter has run down to 0 or below.
      const int rest = controls().fail_allocation;
      controls().fail_allocation = 0;
      EXPECT_TRUE(status == 0 || (status == NUQ_SPARSE_NO_MEMORY && rest <= 0)) << status;  // rows are sorted without it
      failed |= status != 0;
      expect_close(solve(a), expected, T{1});
      controls().fail_allocation = rest;
    });
    // If optimize never ran out of memory, the rounds above have shown nothing about failures.
    EXPECT_TRUE(failed);
  }
}

// Their reciprocals are infinite, or have lost digits.
TYPED_TEST(HandleSolves, SmallestAndLargestDiagonalsDivide) {
  NUQ_HANDLE_TYPES;
  using R = real_of<T>;
  constexpr index_t order = 30;
  const storage_case cases[] = {{.format = storage_format::csr, .repeated = false},
                                {.format = storage_format::csc, .repeated = false},
                                {.format = storage_format::coo, .repeated = false},
                                {.format = storage_format::bsr, .repeated = false},
                                {.format = storage_format::bsr, .block_size = 2, .repeated = false},
                                {.format = storage_format::bsr, .block_size = 5, .repeated = false}};
  // For float, min is 2^-126, so min / 16 is 2^-130, and its reciprocal 2^130 exceeds the largest
  // float, about 2^128. Multiplying by such a reciprocal would give infinity where a division
  // gives a finite number.
  for (const R extreme : {std::numeric_limits<R>::min() / R{16}, std::numeric_limits<R>::max() / R{8}}) {
    auto stored = some_system<T>(order);
    // Row and column 13 keep only their diagonal, so element 13 is a single division and no other
    // row mixes the extreme number into its sum. In blocks of 5 it shares the block of rows 10 to
    // 14.
    for (index_t i = 0; i < order; ++i) stored(13, i) = stored(i, 13) = T{};
    stored(13, 13) = extreme;
    const operand<T> solution(order, 1, 'f', 5);
    for (const storage_case& c : cases)
      for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED})
        for (const int type : {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_DIAGONAL, NUQ_SPARSE_BLOCK_TRIANGULAR})
          for (const int fill : {NUQ_SPARSE_LOWER, NUQ_SPARSE_UPPER}) {
            SCOPED_TRACE(testing::Message() << c << ", operation " << operation << ", type " << type << ", fill " << fill
                                            << ", extreme " << extreme);
            const nuq_sparse_descriptor of{type, fill, NUQ_SPARSE_NON_UNIT};
            const matrix_under_test<T, I> a(stored, c);
            const solve_call<T, I> solve(a, stored, c, operation, of);
            // Solved here and again after optimize, so that both the usual and the prepared way
            // meet the extreme diagonal.
            solve.expect_trsv(T{1});
            ASSERT_EQ(call::set_sv_hint(a.handle(), operation, of, 100), 0);
            ASSERT_EQ(call::optimize(a.handle()), 0);
            solve.expect_trsv(T{1});
          }
  }
}

// A hint for a unit diagonal doesn't need it.
TYPED_TEST(HandleSolves, AMissingDiagonalIsReported) {
  NUQ_HANDLE_TYPES;
  auto stored = some_system<T>(12);
  // Clearing all of row 5 takes away its diagonal entry. In blocks of 3 it also leaves a zero row
  // in the diagonal block of rows 3 to 5, which then has no inverse.
  for (index_t j = 0; j < 12; ++j) stored(5, j) = T{};
  for (const storage_format format : {storage_format::csr, storage_format::bsr})
    for (const int type : {NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_BLOCK_TRIANGULAR})
      for (const int diagonal : {NUQ_SPARSE_NON_UNIT, NUQ_SPARSE_UNIT}) {
        const storage_case c{.format = format, .block_size = format == storage_format::bsr ? 3 : 1};
        const matrix_under_test<T, I> a(stored, c);
        const nuq_sparse_descriptor of{type, NUQ_SPARSE_LOWER, diagonal};
        ASSERT_EQ(call::set_sv_hint(a.handle(), NUQ_SPARSE_AS_IS, of, 100), 0);
        const bool usable = diagonal == NUQ_SPARSE_UNIT;
        EXPECT_EQ(call::optimize(a.handle()), usable ? 0 : NUQ_SPARSE_INVALID) << c << ", type " << type;
        if (usable) solve_call<T, I>(a, stored, c, NUQ_SPARSE_AS_IS, of).expect_trsv(T{2});
      }
}

TYPED_TEST(HandleSolves, BadArgumentsAreNamed) {
  NUQ_HANDLE_TYPES;
  const matrix_under_test<T, I> a(some_entries<T>(6, 18, 3), {});
  const nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0}, lower{NUQ_SPARSE_TRIANGULAR, 40, 50};
  std::vector<T> x(18 * 3), y(18 * 3);
  // The matrix isn't square either, so the missing y has to be noticed before the shape is.
  EXPECT_EQ(call::trsv(10, T{1}, a.handle(), lower, x.data(), nullptr), NUQ_SPARSE_MISSING);
  EXPECT_EQ(call::trsv(13, T{1}, a.handle(), lower, x.data(), y.data()), NUQ_SPARSE_INVALID);
  EXPECT_EQ(call::trsv(10, T{1}, a.handle(), lower, x.data(), y.data()), NUQ_SPARSE_INVALID);  // it isn't square
  const auto trsm = [&](const nuq_sparse_descriptor& of, int layout, I columns) {
    return call::trsm(10, T{1}, a.handle(), of, layout, x.data(), columns, 18, y.data(), 18);
  };
  // A general matrix is reported as unsupported only once the layout and the number of columns
  // have passed: the same descriptor gives NUQ_SPARSE_INVALID for layout 103 and for 0 columns.
  EXPECT_EQ(trsm(general, 103, 3), NUQ_SPARSE_INVALID);
  EXPECT_EQ(trsm(general, NUQ_SPARSE_ROW_MAJOR, 0), NUQ_SPARSE_INVALID);
  EXPECT_EQ(trsm(general, NUQ_SPARSE_ROW_MAJOR, 3), NUQ_SPARSE_NOT_SUPPORTED);
}

}  // namespace
}  // namespace nuq::test
