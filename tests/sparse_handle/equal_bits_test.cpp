/*
 * Checks that each product or solve of a handle gives exactly the numbers of a first run on that
 * handle, inside whatever `in_every_load` sets up. The entries of a matrix are built once for each
 * step and passed to four creators. Each pair of storage and product gets a handle of its own,
 * which is checked as created, then given its hint, optimized and checked again. Both checks take
 * their own expected values, so results from before and after `optimize` are not compared with
 * each other.
 */
#include <gtest/gtest.h>
#include <nuq/sparse.h>

#include <functional>
#include <string>

#include "support/loads.hpp"
#include "support/numbers.hpp"

// A product's sums are the same whoever adds them.
namespace nuq::test {
namespace {

using integer = std::int64_t;
using handle = nuq_sparse_matrix_i8;

constexpr integer order = 1500, n = 24;
constexpr nuq_sparse_descriptor general{NUQ_SPARSE_GENERAL, 0, 0},
    symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_LOWER, NUQ_SPARSE_NON_UNIT},
    triangular{NUQ_SPARSE_TRIANGULAR, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT};

// Nine entries in each line, `step` apart around a diagonal that outweighs them.
struct entries {
  // Line i ends where line i + 1 starts. The pattern is symmetric, so the same arrays can be read
  // by rows or by columns; read by columns they mean the transpose.
  std::vector<integer> indices, starts{0};
  std::vector<double> values;
  struct {
    std::vector<integer> rows, columns;
    std::vector<double> values;
  } coordinates;  // the upper triangle, then the lower one

  explicit entries(integer step) {
    const std::vector<double> numbers = fractions<double>(9 * order, 1);
    for (integer i = 0; i < order; ++i) {
      for (integer j = i - 4 * step; j <= i + 4 * step; j += step)
        if (j >= 0 && j < order) indices.push_back(j), values.push_back(i == j ? 16 : numbers[values.size()]);
      starts.push_back(static_cast<integer>(indices.size()));
    }
    for (const bool upper : {true, false})
      for (integer i = 0; i < order; ++i)
        for (integer p = starts[i]; p < starts[i + 1]; ++p)
          if ((indices[p] >= i) == upper) {
            coordinates.rows.push_back(i);
            coordinates.columns.push_back(indices[p]);
            coordinates.values.push_back(values[p]);
          }
  }
};

struct product {
  const char* name;
  std::function<int(const handle*, const double* x, double* y)> multiply;  // y has a place more than the result
  std::function<int(handle*)> hint;
};

// With a beta of 0.7 the result depends on what y held before. Only the first `order` places
// belong to the result, but the comparison covers the whole of y, so a write beyond them shows as
// well.
product vector_product(const char* name, int operation, nuq_sparse_descriptor of, double beta = 0.7) {
  return {name,
          [=](const handle* a, const double* x, double* y) { return nuq_sparse_d_mv_i8(operation, 0.3, a, of, x, beta, y); },
          [=](handle* a) { return nuq_sparse_set_mv_hint_i8(a, operation, of, 1000); }};
}
// The dot product goes to the spare place at the end, index 1500 * 24 = 36000, so comparing y
// compares it too.
product dot_product(const char* name, int operation, nuq_sparse_descriptor of) {
  return {name,
          [=](const handle* a, const double* x, double* y) {
            return nuq_sparse_d_dotmv_i8(operation, 0.3, a, of, x, 0.7, y, y + order * n);
          },
          [=](handle* a) { return nuq_sparse_set_dotmv_hint_i8(a, operation, of, 1000); }};
}
product dense_product(const char* name, int operation, nuq_sparse_descriptor of) {
  return {name,
          [=](const handle* a, const double* x, double* y) {
            return nuq_sparse_d_mm_i8(operation, 0.3, a, of, NUQ_SPARSE_ROW_MAJOR, x, n, n, 0.7, y, n);
          },
          [=](handle* a) { return nuq_sparse_set_mm_hint_i8(a, operation, of, NUQ_SPARSE_ROW_MAJOR, n, 1000); }};
}

const product products[] = {
    vector_product("mv", NUQ_SPARSE_AS_IS, general),
    vector_product("transposed mv", NUQ_SPARSE_TRANSPOSED, general),
    vector_product("transposed mv, y unread", NUQ_SPARSE_TRANSPOSED, general, 0),
    vector_product("symmetric mv", NUQ_SPARSE_AS_IS, symmetric),
    dot_product("dotmv", NUQ_SPARSE_AS_IS, general),
    dot_product("transposed dotmv", NUQ_SPARSE_TRANSPOSED, general),
    dot_product("symmetric dotmv", NUQ_SPARSE_AS_IS, symmetric),
    dense_product("mm", NUQ_SPARSE_AS_IS, general),
    dense_product("transposed mm", NUQ_SPARSE_TRANSPOSED, general),
    dense_product("symmetric mm", NUQ_SPARSE_AS_IS, symmetric),
    {"trsv",
     [](const handle* a, const double* x, double* y) {
       return nuq_sparse_d_trsv_i8(NUQ_SPARSE_AS_IS, 0.3, a, triangular, x, y);
     },
     [](handle* a) { return nuq_sparse_set_sv_hint_i8(a, NUQ_SPARSE_AS_IS, triangular, 1000); }},
    {"symgs",
     [](const handle* a, const double* b, double* x) {
       return nuq_sparse_d_symgs_i8(NUQ_SPARSE_AS_IS, a, symmetric, 0.3, b, x);
     },
     [](handle* a) { return nuq_sparse_set_symgs_hint_i8(a, NUQ_SPARSE_AS_IS, symmetric, 1000); }},
};

struct storage {
  const char* name;
  int (*create)(handle**, entries&);
};
const storage storages[] = {
    {"csr",
     [](handle** a, entries& e) {
       return nuq_sparse_d_create_csr_i8(a, 0, order, order, e.starts.data(), e.starts.data() + 1, e.indices.data(),
                                         e.values.data());
     }},
    {"csc",
     [](handle** a, entries& e) {
       return nuq_sparse_d_create_csc_i8(a, 0, order, order, e.starts.data(), e.starts.data() + 1, e.indices.data(),
                                         e.values.data());
     }},
    {"bsr",
     [](handle** a, entries& e) {
       // Blocks of one entry make the block arrays the same as those by rows.
       return nuq_sparse_d_create_bsr_i8(a, 0, NUQ_SPARSE_ROW_MAJOR, order, order, 1, e.starts.data(), e.starts.data() + 1,
                                         e.indices.data(), e.values.data());
     }},
    {"coo",
     [](handle** a, entries& e) {
       auto& [rows, columns, values] = e.coordinates;
       return nuq_sparse_d_create_coo_i8(a, 0, order, order, e.starts[order], rows.data(), columns.data(), values.data());
     }},
};

void check(const product& p, const handle* a) {
  const std::vector<double> x = fractions<double>(order * n, 2), before = fractions<double>(order * n + 1, 3);
  std::vector<double> expected = before;
  // This run is the reference. The status of later runs isn't looked at: they are judged by their
  // numbers alone.
  ASSERT_EQ(p.multiply(a, x.data(), expected.data()), NUQ_SPARSE_SUCCESS);
  in_every_load([&] {
    // Each run needs the first y again, or a product with beta would go on from the last result.
    // The comparison has no tolerance, so sums added in another order fail as soon as they round
    // differently.
    std::vector<double> y = before;
    p.multiply(a, x.data(), y.data());
    EXPECT_TRUE(y == expected);
  });
}

TEST(HandleProducts, GiveEqualBitsWhateverTeamComes) {
  const with_threads count(8);
  for (const integer step : {1, 90}) {
    // The creators get pointers to these arrays, so they have to last longer than the handles made
    // in the loops below.
    entries stored(step);
    for (const storage& s : storages)
      for (const product& p : products) {
        if (p.name == std::string("symgs") && s.name != std::string("csr")) continue;  // for rows alone
        SCOPED_TRACE(std::string(p.name) + ", " + s.name + ", step " + std::to_string(step));
        handle* a = nullptr;
        ASSERT_EQ(s.create(&a, stored), NUQ_SPARSE_SUCCESS);
        check(p, a);
        p.hint(a);
        nuq_sparse_optimize_i8(a);
        SCOPED_TRACE("optimized");
        check(p, a);
        nuq_sparse_destroy_i8(a);
      }
  }
}

}  // namespace
}  // namespace nuq::test
