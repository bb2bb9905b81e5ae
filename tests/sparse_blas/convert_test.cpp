/*
 * Turns 6 x 6 CSR matrices into coordinates, columns, blocks, diagonals, skylines and dense
 * arrays, with indices from 0 and from 1. Most new storages are judged by use: a product with them
 * has to equal one with the dense matrix behind the CSR arrays. Diagonals, skylines and dense
 * arrays are also turned back into CSR, whose entries are summed up and compared. The fixture
 * holds both checks and hands each test a new matrix, CSR copy and job. The lambdas of a test
 * share that job by reference, so a change to it reaches the next conversion.
 */
#include <nuq/sparse_blas.h>

#include "sparse_blas/reference.hpp"

// Converters between storages: what a product makes of the new arrays, and what comes back.
namespace nuq::test {
namespace {

template <class T, class I>
struct routines;
// `name` is the prefix up to the letter of the type, and the routine is pasted to it:
// nuq_spblas_nuq_d and csrcoo give nuq_spblas_nuq_dcsrcoo.
#define NUQ_TABLE(name, T, I)                       \
  template <>                                       \
  struct routines<T, I> {                           \
    using value = T;                                \
    using index = I;                                \
    static constexpr auto* to_coo = name##csrcoo;   \
    static constexpr auto* to_csc = name##csrcsc;   \
    static constexpr auto* to_bsr = name##csrbsr;   \
    static constexpr auto* to_dia = name##csrdia;   \
    static constexpr auto* to_sky = name##csrsky;   \
    static constexpr auto* of_dense = name##dnscsr; \
    static constexpr auto* coomv = name##coomv;     \
    static constexpr auto* cscmv = name##cscmv;     \
    static constexpr auto* bsrmv = name##bsrmv;     \
    static constexpr auto* diamv = name##diamv;     \
    static constexpr auto* skymv = name##skymv;     \
  };
NUQ_TABLE(nuq_spblas_nuq_d, double, std::int64_t)
NUQ_TABLE(nuq_spblas_lp64_nuq_c, cfloat, std::int32_t)

enum { direction, base_of_rows, base_of_others, triangle, capacity, selection };

// expect_rows changes direction and capacity in the job it is given, so a test calls it after
// everything that needs the old ones.
template <class Routines>
class SparseConverters : public testing::Test {
 public:
  using T = typename Routines::value;
  using I = typename Routines::index;
  // room is 108, three entries for each of the 36 places, because CSR arrays may hold one place
  // several times.
  static constexpr I m = 6, room = 3 * m * m;

  // body(stored entries, CSR arrays, job) for both bases of each storage.
  template <class Body>
  void for_each_matrix(const Body& body) {
    for (const int own : {0, 1})
      for (const int other : {0, 1}) {
        SCOPED_TRACE(testing::Message() << "CSR from " << own << ", the other from " << other);
        // Made anew in every pass, since bodies change job and may even overwrite the arrays of a.
        const matrix<T> stored = some_entries<T>(m, m, 3);
        csr<T, I> a(stored, own);
        // In the order of the enum. A direction of 0 leads away from CSR, except for of_dense,
        // which counts the other way.
        std::array<I, 6> job{0, static_cast<I>(own), static_cast<I>(other), 0, room, 1};
        body(stored, a, job);
      }
  }

  // call(x, alpha, beta, y) is a product with the new storage.
  template <class Call>
  static void expect_product(const matrix<T>& a, const Call& call) {
    const operand<T> x(m, 1, 'f', 5);
    // expected starts as a copy of y, so that beta times the old contents is part of both results.
    operand<T> y(m, 1, 'f', 6), expected = y;
    const T alpha{2}, beta{3};
    add_product(alpha, a, x, beta, expected);
    call(x.data(), &alpha, &beta, y.data());
    EXPECT_EQ(y, expected);
  }

  // back(values, columns, pointers) makes CSR again; without room for an entry it must say so.
  template <class Back>
  void expect_rows(const matrix<T>& a, std::array<I, 6>& job, const Back& back) {
    std::vector<T> values(room);
    std::vector<I> columns(room), starts(m + 1);
    // `back` reads the same job, so this turns its next call round.
    job[direction] = 1;
    EXPECT_EQ(back(values.data(), columns.data(), starts.data()), 0);
    const I base = job[base_of_rows];
    matrix<T> found(m, m);
    // Entries for one place add up, as in a product. Taking off the base gives positions: with
    // base 1 and starts 1 and 3, row 0 reads positions 0 and 1.
    for (I i = 0; i < m; ++i)
      for (I p = starts[i] - base; p < starts[i + 1] - base; ++p) found(i, columns[p] - base) += values[p];
    for (I i = 0; i < m; ++i)
      for (I j = 0; j < m; ++j) EXPECT_EQ(found(i, j), a(i, j)) << i << ", " << j;
    // One less than was just counted: 20 entries leave room for 19. The call then has to give
    // status 1 without storing anything, as both arrays are null.
    job[capacity] = starts[m] - base - 1;
    EXPECT_EQ(back(nullptr, nullptr, starts.data()), 1);
  }
};
using converter_types = testing::Types<routines<double, std::int64_t>, routines<cfloat, std::int32_t>>;
TYPED_TEST_SUITE(SparseConverters, converter_types);

// The fourth letter carries the base: C counts from 0, F from 1.
constexpr const char* general(int base) { return base == 0 ? "GLNC" : "GLNF"; }

TYPED_TEST(SparseConverters, DiagonalsAreFound) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // One more than the rows, so that taking m for the distance between two stored diagonals would
  // hit the wrong elements.
  const I m = this->m, ld = m + 1;
  this->for_each_matrix([&](const matrix<T>& stored, csr<T, I>& a, std::array<I, 6>& job) {
    // count must be below the real number of diagonals, or the first call would not return 1.
    I status, count = 2;
    // Room for 12 diagonals of 7 elements; a 6 x 6 matrix has at most 11, from -5 to 5.
    std::vector<T> values(ld * 2 * m);
    std::vector<I> distances(2 * m);
    // Serves both ways: job[direction] decides whether v, ja and ia are read or written.
    const auto convert = [&](T* v, I* ja, I* ia) {
      TypeParam::to_dia(job.data(), &m, v, ja, ia, values.data(), &ld, distances.data(), &count, nullptr, nullptr, nullptr,
                        &status);
      return status;
    };
    EXPECT_EQ(convert(a.values.data(), a.columns.data(), a.starts.data()), 1);  // the count says now how many there are
    EXPECT_EQ(convert(a.values.data(), a.columns.data(), a.starts.data()), 0);
    this->expect_product(stored, [&](const T* x, const T* alpha, const T* beta, T* y) {
      // A distance is column minus row and thus the same for either base, so the descriptor need
      // not change.
      TypeParam::diamv("N", &m, &m, alpha, "GLNF", values.data(), &ld, distances.data(), &count, x, beta, y);
    });
    this->expect_rows(stored, job, convert);
  });
}

TYPED_TEST(SparseConverters, WhatStandsOnOtherDiagonalsRemains) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I m = this->m;
  this->for_each_matrix([&](const matrix<T>& stored, csr<T, I>& a, std::array<I, 6>& job) {
    // With 0 the distances are the caller's choice, and entries elsewhere go to a CSR matrix of
    // their own.
    job[selection] = 0;
    // The order here is the order in values: the diagonal above the main one takes elements 0 to
    // 5, the main one 6 to 11.
    I status, count = 2, distances[] = {1, 0};
    std::vector<T> values(2 * m), rest(this->room);
    std::vector<I> rest_columns(this->room), rest_starts(m + 1);
    const auto convert = [&](I* starts) {
      TypeParam::to_dia(job.data(), &m, a.values.data(), a.columns.data(), a.starts.data(), values.data(), &m, distances,
                        &count, rest.data(), rest_columns.data(), starts, &status);
      return status;
    };
    // In this mode the starts of the rest are required; status 2 reports that they are null.
    EXPECT_EQ(convert(nullptr), 2);
    EXPECT_EQ(convert(rest_starts.data()), 0);
    matrix<T> sum(m, m);
    for (I i = 0; i < m; ++i) {
      // Set before the rest is added, so an entry that went to a diagonal and also stayed in the
      // rest would count twice and fail.
      sum(i, i) = values[m + i];
      // Elements are filed by row: values[2] belongs to (2, 3). The last row has no place right of
      // the main diagonal.
      if (i + 1 < m) sum(i, i + 1) = values[i];
      for (I p = rest_starts[i] - job[base_of_rows]; p < rest_starts[i + 1] - job[base_of_rows]; ++p)
        sum(i, rest_columns[p] - job[base_of_rows]) += rest[p];
      for (I j = 0; j < m; ++j) EXPECT_EQ(sum(i, j), stored(i, j));
    }
  });
}

TYPED_TEST(SparseConverters, SkylinesHaveOneTriangle) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I m = this->m;
  for (const bool upper : {false, true})
    this->for_each_matrix([&](const matrix<T>& stored, csr<T, I>& a, std::array<I, 6>& job) {
      // The converter takes one triangle and leaves out the other, so the product and the way back
      // are both compared with that triangle alone.
      const matrix<T> expected = meant<T>({.kind = 't', .upper = upper}, stored);
      job[triangle] = upper;
      I status;
      std::vector<T> values(this->room);
      std::vector<I> pointers(m + 1);
      const auto convert = [&](T* v, I* ja, I* ia) {
        TypeParam::to_sky(job.data(), &m, v, ja, ia, values.data(), pointers.data(), &status);
        return status;
      };
      EXPECT_EQ(convert(a.values.data(), a.columns.data(), a.starts.data()), 0);
      EXPECT_EQ(pointers[0], job[base_of_others]);
      this->expect_product(expected, [&](const T* x, const T* alpha, const T* beta, T* y) {
        TypeParam::skymv("N", &m, &m, alpha, upper ? "TUNF" : "TLNF", values.data(), pointers.data(), x, beta, y);
      });
      this->expect_rows(expected, job, convert);
    });
}

TYPED_TEST(SparseConverters, DenseMatricesStandAsProductsHaveThem) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  const I m = this->m;
  this->for_each_matrix([&](const matrix<T>& stored, csr<T, I>& a, std::array<I, 6>& job) {
    // The base also decides the layout: from 0 the dense matrix lies by rows, from 1 by columns.
    operand<T> dense(m, m, job[base_of_rows] == 0 ? 'c' : 'f', 5);
    const I ld = static_cast<I>(dense.ld());
    I status;
    const auto convert = [&](T* v, I* ja, I* ia) {
      TypeParam::of_dense(job.data(), &m, &m, dense.data(), &ld, v, ja, ia, &status);
      return status;
    };
    // For this converter 1 leads from CSR to dense.
    job[direction] = 1;
    EXPECT_EQ(convert(a.values.data(), a.columns.data(), a.starts.data()), 0);
    for (I i = 0; i < m; ++i)
      for (I j = 0; j < m; ++j) EXPECT_EQ(dense(i, j), stored(i, j));
    this->expect_rows(stored, job, [&](T* v, I* ja, I* ia) {
      // expect_rows has set 1, which would fill dense again instead of reading it.
      job[direction] = 0;
      return convert(v, ja, ia);
    });
  });
}

TYPED_TEST(SparseConverters, CoordinatesColumnsAndBlocksServeProducts) {
  using T = typename TestFixture::T;
  using I = typename TestFixture::I;
  // Three block rows of 2 x 2 blocks cover the 6 rows; stride is the 4 elements from one block to
  // the next.
  const I m = this->m, lb = 2, blocks = m / lb, stride = lb * lb;
  this->for_each_matrix([&](const matrix<T>& stored, csr<T, I>& a, std::array<I, 6>& job) {
    std::vector<T> values(this->room);
    std::vector<I> rows(this->room), columns(this->room), pointers(m + 1);
    // Starting from 9, the 0 checked below must have been written by to_coo.
    I status = 9, count = 0;
    job[selection] = 3;
    TypeParam::to_coo(job.data(), &m, a.values.data(), a.columns.data(), a.starts.data(), &count, values.data(), rows.data(),
                      columns.data(), &status);
    EXPECT_EQ(status, 0);
    const char* const descriptor = general(static_cast<int>(job[base_of_others]));
    this->expect_product(stored, [&](const T* x, const T* alpha, const T* beta, T* y) {
      TypeParam::coomv("N", &m, &m, alpha, descriptor, values.data(), rows.data(), columns.data(), &count, x, beta, y);
    });

    job[selection] = 1;
    TypeParam::to_csc(job.data(), &m, a.values.data(), a.columns.data(), a.starts.data(), values.data(), rows.data(),
                      pointers.data(), &status);
    EXPECT_EQ(status, 0);
    this->expect_product(stored, [&](const T* x, const T* alpha, const T* beta, T* y) {
      // Each column ends where the next begins, so the starts moved on by one serve as ends.
      TypeParam::cscmv("N", &m, &m, alpha, descriptor, values.data(), rows.data(), pointers.data(), &pointers[1], x, beta, y);
    });

    // Blocks keep the last of several entries for one place: there must be one for each.
    operand<T> dense(m, m, job[base_of_rows] == 0 ? 'c' : 'f', 5);
    for (I i = 0; i < m; ++i)
      for (I j = 0; j < m; ++j) dense(i, j) = stored(i, j);
    const I ld = static_cast<I>(dense.ld());
    // direction is still 0, here from dense to CSR: the arrays of a are filled again, now without
    // repeated places.
    TypeParam::of_dense(job.data(), &m, &m, dense.data(), &ld, a.values.data(), a.columns.data(), a.starts.data(), &status);
    job[base_of_others] = job[base_of_rows];  // which is the layout of the blocks, too
    // The call with 1 has to come last, since the product below reads the arrays it fills.
    for (const I step : {-1, 1}) {
      job[selection] = step;
      TypeParam::to_bsr(job.data(), &m, &lb, &stride, a.values.data(), a.columns.data(), a.starts.data(), values.data(),
                        columns.data(), pointers.data(), &status);
      EXPECT_EQ(status, 0);
    }
    this->expect_product(stored, [&](const T* x, const T* alpha, const T* beta, T* y) {
      TypeParam::bsrmv("N", &blocks, &blocks, &lb, alpha, general(static_cast<int>(job[base_of_rows])), values.data(),
                       columns.data(), pointers.data(), &pointers[1], x, beta, y);
    });
  });
}

// The last row ends before the one in front of it does, which would go beyond the arrays.
TEST(SparseCoordinates, RowsThatDoNotRiseStayWithinTheArrays) {
  // In the first case rows 0 and 2 both claim position 1, and row 0 keeps it. In the second, row 0
  // claims nine positions but gets the three that exist. In the third, row 1 would begin at
  // position 3, already past the end.
  struct {
    std::vector<std::int64_t> starts, rows;
  } const cases[] = {{{0, 2, 1, 3}, {0, 0, 2}}, {{0, 9, 1, 3}, {0, 0, 0}}, {{0, 3, 9, 3}, {0, 0, 0}}};
  for (const auto& each : cases) {
    const std::int64_t job[] = {0, 0, 0, 0, 3, 1}, m = 3;
    // Twelve places are there but only three may be written; a 77 that changes further on betrays
    // a write beyond the capacity in job.
    std::vector<std::int64_t> starts = each.starts, rows(12, 77), expected = each.rows;
    expected.resize(12, 77);
    std::int64_t count = 0, status = 9;
    nuq_spblas_nuq_dcsrcoo(job, &m, nullptr, nullptr, starts.data(), &count, nullptr, rows.data(), nullptr, &status);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(rows, expected);
  }
}

}  // namespace
}  // namespace nuq::test
