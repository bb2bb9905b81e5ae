/*
 * Multiplies with one matrix under different loads and demands the very same numbers each time.
 * `entries` lays out the matrix so that its arrays serve as CSR, as coordinates and as blocks of
 * one element. check takes the first run of each routine as the expected result and repeats the
 * call in every load. Floating-point sums depend on the order of adding, so work divided in
 * another way could show.
 */
#include <gtest/gtest.h>
#include <nuq/sparse_blas.h>

#include <functional>
#include <string>

#include "support/loads.hpp"
#include "support/numbers.hpp"

// A product's sums are the same whoever adds them.
namespace nuq::test {
namespace {

using integer = std::int64_t;

struct entries {
  integer order;
  std::vector<integer> rows, columns, starts;
  std::vector<double> values;

  // Nine in each row, `step` apart around the diagonal.
  entries(integer order, integer step, integer base) : order(order) {
    // Columns outside the matrix are skipped, so rows near an edge are shorter: with step 90, row
    // 0 has 0, 90, 180, 270 and 360.
    for (integer i = 0; i < order; ++i) {
      starts.push_back(base + static_cast<integer>(rows.size()));
      for (integer j = i - 4 * step; j <= i + 4 * step; j += step) {
        if (j >= 0 && j < order) rows.push_back(i + base), columns.push_back(j + base);
      }
    }
    // Closes the last row, so that starts + 1 can serve as the array of ends.
    starts.push_back(base + static_cast<integer>(rows.size()));
    values = fractions<double>(static_cast<integer>(rows.size()), 1);
  }
};

void check(const char* op, const char* descriptor, const entries& a) {
  constexpr integer n = 24, one_by_one = 1;
  const double alpha = 0.3, beta = 0.7, *const values = a.values.data();
  // The descriptor's last letter also sets the layout: C has rows of n elements, F columns of m.
  const integer stored = static_cast<integer>(a.values.size()), m = a.order, ld = descriptor[3] == 'C' ? n : m;
  const integer *const rows = a.rows.data(), *const columns = a.columns.data(), *const starts = a.starts.data();
  const std::vector<double> all_of_x = fractions<double>(m * n, 2), before = fractions<double>(m * n, 3);
  const double* const x = all_of_x.data();
  const std::pair<const char*, std::function<void(double*)>> products[] = {
      {"csrmv",
       [&](double* y) {
         nuq_spblas_nuq_dcsrmv(op, &m, &m, &alpha, descriptor, values, columns, starts, starts + 1, x, &beta, y);
       }},
      {"csrmm",
       [&](double* y) {
         nuq_spblas_nuq_dcsrmm(op, &m, &n, &m, &alpha, descriptor, values, columns, starts, starts + 1, x, &ld, &beta, y, &ld);
       }},
      {"bsrmv",
       [&](double* y) {
         nuq_spblas_nuq_dbsrmv(op, &m, &m, &one_by_one, &alpha, descriptor, values, columns, starts, starts + 1, x, &beta, y);
       }},
      {"coomv",
       [&](double* y) { nuq_spblas_nuq_dcoomv(op, &m, &m, &alpha, descriptor, values, rows, columns, &stored, x, &beta, y); }},
      {"coomm",
       [&](double* y) {
         nuq_spblas_nuq_dcoomm(op, &m, &n, &m, &alpha, descriptor, values, rows, columns, &stored, x, &ld, &beta, y, &ld);
       }},
  };
  for (const auto& [name, multiply] : products) {
    // The routine is compared with itself, so this says nothing about whether the product is
    // right. Both runs must begin with the same old contents, as beta is not zero.
    std::vector<double> expected = before;
    multiply(expected.data());
    in_every_load([&] {
      std::vector<double> y = before;
      multiply(y.data());
      EXPECT_TRUE(y == expected) << name;
    });
  }
}

TEST(ClassicSparseProducts, GiveEqualBitsWhateverTeamComes) {
  const with_threads count(8);
  for (const integer base : {0, 1}) {
    for (const integer step : {1, 90}) {
      const entries a(1500, step, base);
      for (const std::string kind : {"GLN", "SLN", "SUN", "TLN", "TUU", "ALN"}) {
        for (const char* const op : {"N", "T"}) {
          SCOPED_TRACE(kind + ' ' + op + ", from " + std::to_string(base) + ", step " + std::to_string(step));
          // The last letter has to agree with the base that a was built with.
          check(op, (kind + (base == 0 ? 'C' : 'F')).c_str(), a);
        }
      }
    }
  }
}

}  // namespace
}  // namespace nuq::test
