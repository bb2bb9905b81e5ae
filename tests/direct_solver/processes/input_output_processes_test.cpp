/*
 * Checks the functions that move a matrix and its vectors between processes: assembling rows on
 * process 0, handing out solutions, multiplying, summing parts of a row and counting the entries
 * of a factor. The local input comes from formulas that take the process number, so process 0 can
 * work out what the others hold and compare without any messages of its own. The exported
 * functions are called by the processes together, so they have to run the same cases in the same
 * order. Some tests repeat this while one allocation after another fails.
 */
#include <gtest/gtest.h>
#include <mpi.h>

#include <map>

#include "direct_solver/exports/processes/structure.hpp"
#include "direct_solver/matrices.hpp"
#include "direct_solver/processes/one_process_fails.hpp"
#include "platform/core/services.h"

namespace nuq::test {
namespace {

using distributed::group;

// The exported functions of each build.
template <class R, class I>
struct build;
// Gluing the prefix to each name gives the exported function, which the typed tests then reach
// through one type.
#define NUQ_BUILD(prefix, R_, I_)                                     \
  template <>                                                         \
  struct build<R_, I_> {                                              \
    using R = R_;                                                     \
    using I = I_;                                                     \
    static constexpr auto assemble = prefix##assemble_csr_full;       \
    static constexpr auto assemble_rhs = prefix##assemble_rhs_full;   \
    static constexpr auto hand_out = prefix##distr_sol;               \
    static constexpr auto multiply = prefix##amuxy_czarelo;           \
    static constexpr auto multiply_complex = prefix##c_amuxy_czarelo; \
    static constexpr auto sum_row = prefix##consrt_string;            \
  };
// The general template has no definition, so a type in builds that this list lacks does not
// compile.
NUQ_FOR_EACH_SPREAD_BUILD(NUQ_BUILD)
using builds = testing::Types<build<double, std::int64_t>, build<float, std::int64_t>, build<double, std::int32_t>,
                              build<float, std::int32_t>>;

struct rows {
  int first, count;  // from 0
};
// The function takes the process as an argument, so that a process can also work out the rows of
// the others.
struct layout {
  const char* name;
  rows (*of)(int process, int processes);
};
constexpr int n = 23;
// Tests pick layouts by index, so new ones belong at the end. Three processes in order get rows 0
// to 6, 7 to 14 and 15 to 22. Where neighbours overlap they get 0 to 11, 7 to 18 and 15 to 22; the
// minimum keeps the last range inside the matrix.
constexpr layout layouts[] = {
    {"in order", [](int p, int size) { return rows{n * p / size, n * (p + 1) / size - n * p / size}; }},
    {"last rows first", [](int p, int size) { return rows{n - n * (p + 1) / size, n * (p + 1) / size - n * p / size}; }},
    {"gaps, and a process without rows", [](int p, int size) { return p == 0 ? rows{5, 0} : rows{n * p / size, 2}; }},
    {"neighbours overlap", [](int p, int size) { return rows{n * p / size, std::min(n / size + 5, n - n * p / size)}; }},
    {"whole copies", [](int, int) { return rows{0, n}; }},
    {"one row for all", [](int p, int) { return p == 0 ? rows{0, 0} : rows{7, 1}; }},
};

// Makes the share of one process, passes it to the library and owns the arrays that come back.
// expect_all_entries() looks at the result of the latest assemble(); move_vectors() needs neither.
// The group and the layout are held by reference and must outlive the object.
template <class B, class T>
class spread {
 public:
  using I = typename B::I;

  spread(const group& all, const layout& form, int matrix_type, int base, int block)
      : all_(all), form_(form), type_(matrix_type), base_(base), block_(block), mine_(form.of(all.rank(), all.size())) {
    parameters_[34] = base == 0;
    parameters_[36] = block == 1 ? -50 : block;  // negative: something else
    // The first and the last row, both from 1 and included. Rows {7, 8} give 8 and 15; rows {5, 0}
    // give 6 and 5, so a last row before the first means none.
    parameters_[40] = mine_.first + 1;
    parameters_[41] = mine_.first + mine_.count;
  }

  // The number at (a, b) in the block of row i and column j that process p has.
  T number(int p, int i, int j, int a, int b) const {
    // Small whole numbers, so that sums are exact even in single precision and can be compared
    // with ==. Adding p tells processes apart: at i = 1, j = 2 process 0 has 8 and process 1 has
    // 9, and only 17 is right for both.
    const auto value = static_cast<typename B::R>((17 * i + 5 * j + 3 * a + b) % 19 + p);
    if constexpr (is_complex<T>) return {value, static_cast<typename B::R>(i - j + a)};
    return value;
  }
  // Rows of several processes have some columns in common. The last process doesn't sort them.
  template <class Visit>
  void for_each_entry(int p, const Visit& visit) const {
    const rows r = form_.of(p, all_.size());
    for (int i = r.first; i < r.first + r.count; ++i) {
      for (int k = 0; k < n; ++k) {
        const int j = p == all_.size() - 1 ? n - 1 - k : k;
        // Where 7i + 3j leaves 0 on division by 5, even and odd processes both have an entry; 1 is
        // for even ones only and 4 for odd ones only. Rows 4, 10, 16 and 22 stay empty.
        if ((i * 7 + j * 3 + p % 2) % 5 < 2 && i % 6 != 4) visit(i, j);
      }
    }
  }

  I assemble(int phase, int shifted_columns = 0) {
    std::vector<I> start{static_cast<I>(base_)}, columns;
    std::vector<T> values;
    for_each_entry(all_.rank(), [&](int i, int j) {
      // The first entry of a row sets its start and that of empty rows just before it; further
      // entries change nothing. From row 3 to row 5 the size grows from 4 to 6, and rows 4 and 5
      // start at the same place. Rows must therefore come in ascending order.
      start.resize(i - mine_.first + 1, static_cast<I>(columns.size() + base_));
      columns.push_back(static_cast<I>(j + base_ + shifted_columns));
      for (int a = 0; a < block_; ++a)
        for (int b = 0; b < block_; ++b) values.push_back(number(all_.rank(), i, j, a, b));
    });
    // Closes the last row and any empty ones after it, also when there are no entries at all.
    start.resize(mine_.count + 1, static_cast<I>(columns.size() + base_));

    const I order = n, type = type_, in_phase = phase;
    const std::int32_t communicator = MPI_COMM_WORLD;
    I error = 77;
    release();
    B::assemble(nullptr, &order, &type, parameters_, start.data(), columns.data(), values.data(), &start_, &columns_, &values_,
                nullptr, nullptr, nullptr, &in_phase, &communicator, &error);
    return error;
  }

  void expect_all_entries(bool has_values) const {
    if (all_.rank() != 0) {
      EXPECT_EQ(start_, nullptr);
      return;
    }
    std::map<std::pair<int, int>, std::vector<T>> expected;
    for (int p = 0; p < all_.size(); ++p) {
      for_each_entry(p, [&](int i, int j) {
        std::vector<T>& sum = expected[{i, j}];
        sum.resize(block_ * block_);
        // Blocks of a matrix that counts from 0 arrive transposed in the result, which counts from
        // 1 either way. In blocks of 3, position 1 then holds number (1, 0) instead of (0, 1).
        for (int a = 0; a < block_; ++a)
          for (int b = 0; b < block_; ++b) sum[a * block_ + b] += base_ == 1 ? number(p, i, j, a, b) : number(p, i, j, b, a);
      });
    }
    ASSERT_EQ(start_[0], 1);
    ASSERT_EQ(start_[n], static_cast<I>(expected.size() + 1));
    EXPECT_EQ(values_ != nullptr, has_values);
    for (int i = 0; i < n; ++i) {
      for (I e = start_[i] - 1; e < start_[i + 1] - 1; ++e) {
        // Taking the entry out of the map makes a repeated column fail. As the number of entries
        // is right as well, none can be missing.
        const auto entry = expected.extract({i, static_cast<int>(columns_[e] - 1)});
        ASSERT_FALSE(entry.empty()) << i << ' ' << columns_[e];
        if (!has_values) continue;
        const T* const block = static_cast<const T*>(values_) + e * block_ * block_;
        EXPECT_EQ(std::vector<T>(block, block + block_ * block_), entry.mapped()) << i << ' ' << columns_[e];
      }
    }
  }

  // Sends two vectors to process 0 and back. Elements that several processes have are added up,
  // and each of these processes gets the sum.
  I move_vectors() {
    constexpr I columns = 2;
    const int length = mine_.count * block_;
    std::vector<T> b, x(columns * length);
    for (int k = 0; k < columns; ++k)
      for (int e = 0; e < length; ++e) b.push_back(number(all_.rank(), mine_.first * block_ + e, k, 0, 0));
    const I order = n, type = type_;
    const std::int32_t communicator = MPI_COMM_WORLD;
    I error = 77;
    void* whole = nullptr;
    B::assemble_rhs(nullptr, &order, &columns, &type, parameters_, nullptr, b.data(), &whole, &communicator, &error);
    if (error != 0) {
      EXPECT_EQ(whole, nullptr);
      return error;
    }
    // Here e counts single numbers, not blocks: rows {7, 2} in blocks of 3 cover 21 to 26.
    // Elements that nobody has are 0.
    const auto sum_at = [&](int e, int k) {
      T sum{};
      for (int p = 0; p < all_.size(); ++p) {
        const rows r = form_.of(p, all_.size());
        if (e >= r.first * block_ && e < (r.first + r.count) * block_) sum += number(p, e, k, 0, 0);
      }
      return sum;
    };
    for (int e = 0; whole != nullptr && e < n * block_ * columns; ++e)
      EXPECT_EQ(static_cast<T*>(whole)[e], sum_at(e % (n * block_), e / (n * block_))) << e;
    B::hand_out(nullptr, &order, &columns, &type, parameters_, whole, x.data(), &communicator, &error);
    for (int e = 0; error == 0 && e < columns * length; ++e)
      EXPECT_EQ(x[e], sum_at(mine_.first * block_ + e % length, e / length)) << e;
    nuq_serv_free(whole);
    return error;
  }

  ~spread() { release(); }

 private:
  // Setting the pointers to null prevents a second release, and lets expect_all_entries() see that
  // processes other than 0 received nothing.
  void release() {
    nuq_serv_free(std::exchange(start_, nullptr));
    nuq_serv_free(std::exchange(columns_, nullptr));
    nuq_serv_free(std::exchange(values_, nullptr));
  }

  const group& all_;
  const layout& form_;
  int type_, base_, block_;
  rows mine_;
  I parameters_[64] = {};
  I *start_ = nullptr, *columns_ = nullptr;
  void* values_ = nullptr;
};

template <class B>
class Spread : public testing::Test {
 protected:
  group all{MPI_COMM_WORLD};

  template <class T>
  void check(const layout& form, int type, int base, int block) {
    SCOPED_TRACE(testing::Message() << form.name << ", type " << type << ", from " << base << ", blocks of " << block);
    spread<B, T> system(all, form, type, base, block);
    EXPECT_EQ(system.assemble(22), 0);
    system.expect_all_entries(true);
    EXPECT_EQ(system.move_vectors(), 0);
  }
};
TYPED_TEST_SUITE(Spread, builds);

TYPED_TEST(Spread, SystemsMeetOnTheFirstProcess) {
  for (const layout& form : layouts) {
    for (const auto& [base, block] : {std::pair(0, 1), std::pair(1, 1), std::pair(0, 3), std::pair(1, 3)}) {
      this->template check<typename TypeParam::R>(form, 11, base, block);
      this->template check<std::complex<typename TypeParam::R>>(form, block == 1 ? 13 : 3, base, block);
    }
  }
}

TEST(SpreadMatrix, SharedRowsHaveNoValuesInTheAnalysis) {
  const group all(MPI_COMM_WORLD);
  spread<build<double, std::int64_t>, double> system(all, layouts[4], 11, 1, 1);
  EXPECT_EQ(system.assemble(11), 0);
  // One process alone shares no rows, so it does get its values.
  system.expect_all_entries(all.size() == 1);
}

TEST(SpreadMatrix, RowsWithoutEntriesNeedNoColumnsOrValues) {
  const group all(MPI_COMM_WORLD);
  const std::int32_t communicator = MPI_COMM_WORLD;
  const std::int64_t order = 2 * all.size(), type = 11, phase = 22;
  for (const bool overlap : {false, true}) {
    SCOPED_TRACE(overlap);
    // Process 0 has a 1 on the diagonal of all its rows.
    const std::int64_t first = overlap ? 1 : 2 * all.rank() + 1, count = overlap ? order : 2;
    std::int64_t parameters[64] = {};
    parameters[40] = first;
    parameters[41] = first + count - 1;
    // Starts that are all 1 describe rows without entries. Process 0 overwrites them with 1, 2, 3
    // and so on, one entry for each row; its first row is 1 in both cases, so the columns 1, 2, 3
    // are the diagonal.
    std::vector<std::int64_t> starts(count + 1, 1), columns(count);
    const std::vector<double> values(count, 1.0);
    const bool has_entries = all.rank() == 0;
    if (has_entries) std::iota(starts.begin(), starts.end(), 1);
    std::iota(columns.begin(), columns.end(), 1);
    std::int64_t *all_starts = nullptr, *all_columns = nullptr, error = 77;
    void* all_values = nullptr;
    nuq_pds_assemble_csr_full(nullptr, &order, &type, parameters, starts.data(), has_entries ? columns.data() : nullptr,
                              has_entries ? values.data() : nullptr, &all_starts, &all_columns, &all_values, nullptr, nullptr,
                              nullptr, &phase, &communicator, &error);
    EXPECT_EQ(error, 0);
    if (error != 0 || !has_entries) continue;
    EXPECT_EQ(all_starts[order], count + 1);
    ASSERT_TRUE(all_values);
    EXPECT_EQ(std::vector<double>(static_cast<double*>(all_values), static_cast<double*>(all_values) + count), values);
    nuq_serv_free(all_starts), nuq_serv_free(all_columns), nuq_serv_free(all_values);
  }
}

TEST(SpreadMatrix, EveryoneLearnsOfAColumnThatDoesNotExist) {
  const group all(MPI_COMM_WORLD);
  if (all.size() == 1) return;  // the solver looks at columns that nobody had to add up
  spread<build<double, std::int64_t>, double> system(all, layouts[4], 11, 1, 1);
  // Process 1 shifts its columns from 1 to 23 up to 2 to 24, one too far. In the next call process
  // 0 shifts its own down to -22 to 0. The error has to reach the processes whose columns are
  // right, too.
  EXPECT_EQ(system.assemble(22, all.rank() == 1 ? 1 : 0), -1);
  EXPECT_EQ(system.assemble(22, all.rank() == 0 ? -n : 0), -1);
}

TEST(SpreadMatrix, EveryoneLearnsOfAFailedAllocation) {
  const group all(MPI_COMM_WORLD);
  for (int form : {0, 3}) {
    spread<build<float, std::int32_t>, float> system(all, layouts[form], 2, 1, 1);
    const std::int64_t before = controls().allocations;
    std::int64_t last = -2;
    with_each_allocation_failing_on_one(all, [&] {
      last = system.assemble(13);
      EXPECT_TRUE(last == 0 || last == -2) << last;
      // After a failure nothing may stay allocated, on the process that failed or on the others.
      if (last != 0) EXPECT_EQ(controls().allocations, before);
      const auto moved = system.move_vectors();
      EXPECT_TRUE(moved == 0 || moved == -2) << moved;
    });
    EXPECT_EQ(last, 0);
  }
}

// b has the upper triangle, or everything; each row begins with its diagonal.
template <class B, class T>
void check_product(int kind, int vectors) {
  using I = typename B::I;
  SCOPED_TRACE(testing::Message() << "type " << kind << ", " << vectors << " vectors");
  const group all(MPI_COMM_WORLD);
  const auto a = make_matrix<T, I>(grid_pattern(7, 6), kind), given = a.one_based();
  const I columns = vectors, type = kind, processes = all.size();
  std::vector<T> x(a.n * (vectors + 1)), y(x.size(), T(99)), expected(x.size());
  for (int e = 0; e < a.n * vectors; ++e) x[e] = T(static_cast<real_of<T>>(e % 5 - 1));
  for (int k = 0; k < vectors; ++k)
    for_each_entry(a, [&](I i, I j, T value) { expected[k * a.n + i] += value * x[k * a.n + j]; });
  if (all.rank() != 0) {
    // Wrong on purpose: the product comes out right only if the vectors of process 0 are used.
    std::fill(x.begin(), x.end(), T(77));
    I word = 1;
    // Process 0 makes no such call here; its side of this broadcast is inside multiply. The others
    // must take the word before they enter multiply themselves, or the messages would no longer
    // match. The build for double and 64-bit indices sends none.
    if constexpr (!std::is_same_v<B, build<double, std::int64_t>>) all.broadcast(&word, 1);
    EXPECT_EQ(word, 1);
  }
  const std::int32_t communicator = MPI_COMM_WORLD;
  I status = 77;
  const auto multiply = is_complex<T> ? B::multiply_complex : B::multiply;
  multiply(&status, &a.n, &columns, &type, &processes, nullptr, given.row_start.data(), given.columns.data(),
           given.values.data(), x.data(), y.data(), nullptr, &communicator);
  EXPECT_EQ(status, 0);
  for (int e = 0; all.rank() == 0 && e < a.n * vectors; ++e)
    ASSERT_LT(std::abs(y[e] - expected[e]), 100 * std::numeric_limits<real_of<T>>::epsilon()) << e;
}

TYPED_TEST(Spread, ProductsAreThoseOfTheWholeMatrix) {
  using R = typename TypeParam::R;
  for (int vectors : {1, 2, 7}) {
    for (int kind : {-2, 11}) check_product<TypeParam, R>(kind, vectors);
    for (int kind : {-4, 6, 13}) check_product<TypeParam, std::complex<R>>(kind, vectors);
  }
}

// A row of two parts; the first is neither sorted nor free of repeats. The strip has more room, which is cleared.
TYPED_TEST(Spread, PartsOfARowAreSummedInPlace) {
  using I = typename TypeParam::I;
  using T = std::complex<typename TypeParam::R>;
  // Row 1 is the second row. Its first part is entries 1 to 3, columns 7, 4, 7; its second part
  // begins at parts[1] = 4 and has columns 2, 7, 5, 8. The 99 is not used, and column 9 belongs to
  // row 0.
  const std::vector<I> columns{9, 7, 4, 7, 2, 7, 5, 8}, starts{0, 1, 4, 0, 0, 4}, parts{99, 4};
  std::vector<T> values;
  // Powers of two show which entries went into a sum, and the imaginary part counts them.
  for (int e = 0; e < 8; ++e) values.push_back(T(static_cast<typename TypeParam::R>(1 << e), 1));
  const I row = 1, count = 2, stride = 3, type = 13;
  std::vector<I> strip(6);
  std::vector<T> sums(8, T(77));
  I length = 8;
  TypeParam::sum_row(&row, nullptr, strip.data(), sums.data(), &length, parts.data(), starts.data(), columns.data(),
                     values.data(), &count, &stride, &type, 1);
  EXPECT_EQ(length, 6);
  EXPECT_EQ(strip, (std::vector<I>{2, 7, 4, 5, 7, 8}));
  // 40 is 8 + 32, entries 3 and 5, so the second 7 of the first part took the 7 of the other part
  // while the first 7 kept its 2. A merge from the back gives this order. The last two places held
  // 77 and must be cleared.
  EXPECT_EQ(sums, (std::vector<T>{{16, 1}, {2, 1}, {4, 1}, {64, 1}, {40, 2}, {128, 1}, 0, 0}));
}

template <class I, class Count, class Help>
void check_fill_count(const Count& count, const Help& help) {
  const group all(MPI_COMM_WORLD);
  const pattern grid = grid_pattern(19, 17);  // several hundred rows, so that all processes count some
  const I n = static_cast<I>(grid.size());
  const std::int32_t communicator = MPI_COMM_WORLD;
  // Eliminated in another order, on a dense matrix.
  std::vector<I> start{1}, columns, permutation(n), inverse(n), parent(n, 0);
  for (const auto& row : grid) {
    for (std::int64_t j : row) columns.push_back(static_cast<I>(j + 1));
    start.push_back(static_cast<I>(columns.size() + 1));
  }
  // A permutation only because 10 and n = 323 have no common divisor; a grid with an even number
  // of rows would break it. Place 33 gets row 330 - 323 = 7.
  for (I i = 0; i < n; ++i) inverse[permutation[i] = (i * 10) % n] = i;
  std::vector<std::vector<char>> below(n, std::vector<char>(n));
  for (I i = 0; i < n; ++i)
    for (std::int64_t j : grid[permutation[i]]) below[std::min(i, inverse[j])][std::max(i, inverse[j])] = 1;
  std::vector<I> row_counts(n), column_counts(n), rows(n, 7), in_columns(n, 7);
  std::int64_t expected = 0, total = 77;
  for (I k = 0; k < n; ++k) {
    // Column k is complete by now, as earlier columns have passed on their entries. Its first
    // entry below the diagonal is the parent, counted from 1; 0 means there is none.
    const auto first = std::find(below[k].begin() + k + 1, below[k].end(), 1);
    if (first != below[k].end()) parent[k] = static_cast<I>(first - below[k].begin() + 1);
    for (I i = k; i < n; ++i) {
      if (!below[k][i]) continue;
      ++expected;
      ++column_counts[k];
      if (i == k) continue;
      ++row_counts[i];
      // Passing the entries to the parent is enough, because it passes them on in turn. The
      // diagonal is in the column counts but not in the row counts.
      below[parent[k] - 1][i] = 1;
    }
  }
  for (I i = 0; i < n; ++i) ++permutation[i], ++inverse[i];

  std::int64_t last = 77;
  with_each_allocation_failing_on_one(all, [&] {
    // The other processes only serve the count of process 0, so each pass needs both calls.
    if (all.rank() != 0) return help(&n, &communicator);
    I error = 0;
    count(&n, start.data(), columns.data(), permutation.data(), inverse.data(), parent.data(), &total, rows.data(),
          in_columns.data(), nullptr, &error, &communicator);
    last = error;
    EXPECT_TRUE(last == 0 || last == -2) << last;
  });
  if (all.rank() != 0) return;
  EXPECT_EQ(last, 0);
  EXPECT_EQ(total, expected);
  EXPECT_EQ(rows, row_counts);
  EXPECT_EQ(in_columns, column_counts);
}

TEST(FillCount, IsThatOfAnElimination) {
  check_fill_count<std::int64_t>(nuq_pds_lnnt_czarelo, nuq_pds_lnnt_czarelo_slave);
  check_fill_count<std::int32_t>(nuq_pds_lp64_lnnt_czarelo, nuq_pds_lp64_lnnt_czarelo_slave);
}

}  // namespace
}  // namespace nuq::test
