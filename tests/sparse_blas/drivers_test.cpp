/*
 * Pairs the name of each driver with its address and a check, in one table for each index width,
 * both expanded from kernels.def. check_all parses the name into a form, from which the check
 * learns what matrix to make, what it means and how the operands lie. products, block_products and
 * solves build the inputs and the expected result; check_everywhere then runs the call in
 * different teams and with failing allocations. The sizes and the band are globals that tests set
 * to other values, so that the same checks reach other ways through the drivers.
 */
#include "sparse_blas/drivers.hpp"

#include <functional>

#include "sparse_blas/product_case.hpp"
#include "support/teams.hpp"

// Every threaded driver against the dense matrix that is meant, whatever threads it is granted. The table of the names gives
// the cases: each row calls the check of its family with its driver.
namespace nuq::test {
namespace {

index_t band = 0;  // if not 0: how far from the diagonal entries stand at most

// Few entries a row, so that large matrices are quickly made.
template <class T>
matrix<T> scattered_entries(index_t m, index_t k) {
  matrix<T> stored = some_entries<T>(m, k, 1);
  // Small matrices keep what some_entries gave. In larger ones, without a band, places up to 2
  // from the diagonal stay and a few stray ones with them: (10, 29) stays, as 10 + 3 * 29 is 97.
  // With a band nothing outside it stays.
  if (m * k > 1000)
    for (index_t j = 0; j < k; ++j)
      for (index_t i = 0; i < m; ++i)
        if (std::abs(i - j) > (band ? band : 2) && (band || (i + 3 * j) % 97 != 0)) stored(i, j) = T{};
  return stored;
}

// call(c) must make `expected` of `before`. In dynamic mode only the larger matrices get threads.
template <class T, class Call>
void check_everywhere(const operand<T>& before, const operand<T>& expected, const Call& call) {
  // A driver overwrites its output, so each run needs a fresh copy.
  const auto body = [&] {
    operand<T> c = before;
    call(c);
    EXPECT_EQ(c, expected);
  };
  // Of the sizes below, results of 9 or 12 rows skip this run, while 30, 110 and 210 take it.
  if (before.rows() > 20) in_every_team(body);
  SCOPED_TRACE("dynamic mode off");
  // Holds until the function returns, so the runs with failing allocations have dynamic mode off,
  // too.
  const with_dynamic off(false);
  in_every_team(body);
  const with_threads count(3);
  // body still compares: a driver that is refused memory has to reach the same result some other
  // way.
  with_each_allocation_failing(body);
}

// 210 is a little above the 200 rows from which with_own_outputs grants a second thread.
index_t vector_length = 210, matrix_length = 110;

template <class T, class I>
struct checks {
  // m and k are the shape of the stored matrix, before any transposition; n counts the columns of
  // the operands and does not matter for vectors.
  struct size {
    index_t m, k, n;
  };
  // The larger ones lie above the limits below which dynamic mode uses one thread.
  static std::vector<size> sizes(const form& f, bool vectors) {
    const index_t longest = vectors ? vector_length : matrix_length;
    // Only the general kind is tried with rectangular matrices. A size of zero is among the cases
    // for every kind, and there the result may not change in any way but by beta.
    if (f.kind == 'g') return {{7, 5, 3}, {2, 9, 20}, {0, 3, 2}, {longest, longest + 9, 20}};
    return {{9, 9, 3}, {1, 1, 20}, {0, 0, 2}, {longest, longest, 20}};
  }

  // run(stored, p, m, k, n) returns the call to check, for a product with one vector or with a matrix.
  template <class Run>
  static void products(const form& f, bool vectors, char layout, const std::vector<T>& some_betas, const Run& run) {
    for (const size s : sizes(f, vectors))
      for (const T beta : some_betas) {
        const matrix<T> stored = scattered_entries<T>(s.m, s.k);
        const product_case<T> p(f, stored, vectors ? 1 : s.n, layout, beta);
        SCOPED_TRACE(testing::Message() << s.m << " rows");
        run(stored, p, static_cast<I>(s.m), static_cast<I>(s.k), static_cast<I>(s.n), beta);
      }
  }

  static void csr_mv_range(const form& f, void* driver) {
    // The table keeps the address as void*. The cast has to name the very type the driver was
    // declared with, or the call is undefined.
    const auto call = reinterpret_cast<family::spblas::driver::csr_mv_range<T, I>*>(driver);
    products(f, true, 'f', {T{}, make_value<T>(-1, 3)},
             [&](const matrix<T>& stored, const product_case<T>& p, I m, I, I, T beta) {
               // The flag is true for beta zero and false for the other beta, so each driver meets
               // both ways of making the arrays.
               const csr<T, I> a(stored, f.base, beta == T{});
               // The length of the result, not of the stored matrix: transposed, a 7 x 5 matrix
               // has m = 7 but a length of 5.
               const I length = static_cast<I>(p.c.rows());
               const T alpha = alpha_of<T>();
               check_everywhere(p.c, p.expected, [&](operand<T>& y) {
                 call(&m, &length, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends(), p.b.data(), y.data(),
                      &beta);
               });
             });
  }
  static void csr_mm_range(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::csr_mm_range<T, I>*>(driver);
    // A band is tried with beta zero, scattered entries with another one.
    products(f, false, f.layout, {band ? T{} : make_value<T>(-1, 3)},
             [&](const matrix<T>& stored, const product_case<T>& p, I m, I k, I n, T beta) {
               // n is 3 in the first size only, so the flag is true just there.
               const csr<T, I> a(stored, f.base, n == 3);
               const I ldb = static_cast<I>(p.b.ld()), ldc = static_cast<I>(p.c.ld());
               const T alpha = alpha_of<T>();
               check_everywhere(p.c, p.expected, [&](operand<T>& c) {
                 call(&m, &n, &k, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends(), p.b.data(), &ldb,
                      c.data(), &ldc, &beta);
               });
             });
  }
  static void coo_gemv(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::coo_gemv<T, I>*>(driver);
    // The driver takes no beta and adds to y, which the expected result expresses with a beta of
    // 1.
    products(f, true, 'f', {T{1}}, [&](const matrix<T>& stored, const product_case<T>& p, I m, I k, I, T) {
      const coo<T, I> a(stored, f.base);
      const T alpha = alpha_of<T>();
      check_everywhere(p.c, p.expected, [&](operand<T>& y) {
        call(&m, &k, &alpha, a.values.data(), a.rows.data(), a.columns.data(), &a.count, p.b.data(), y.data());
      });
    });
  }
  static void coo_mm_range(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::coo_mm_range<T, I>*>(driver);
    products(f, false, f.layout, {T{}}, [&](const matrix<T>& stored, const product_case<T>& p, I m, I k, I n, T beta) {
      const coo<T, I> a(stored, f.base);
      const I ldb = static_cast<I>(p.b.ld()), ldc = static_cast<I>(p.c.ld());
      const T alpha = alpha_of<T>();
      check_everywhere(p.c, p.expected, [&](operand<T>& c) {
        call(&m, &n, &k, &alpha, a.values.data(), a.rows.data(), a.columns.data(), &a.count, p.b.data(), &ldb, c.data(), &ldc,
             &beta);
      });
    });
  }
  static void dia_mm_range(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::dia_mm_range<T, I>*>(driver);
    products(f, false, f.layout, {T{1}}, [&](const matrix<T>& stored, const product_case<T>& p, I, I, I n, T beta) {
      const dia<T, I> a(stored);
      // This driver wants the shape after the operation, where those for CSR and coordinates get
      // the stored one: a transposed 7 x 5 matrix gives m = 5 and k = 7.
      const I m = static_cast<I>(p.c.rows()), k = static_cast<I>(p.b.rows());
      const I ldb = static_cast<I>(p.b.ld()), ldc = static_cast<I>(p.c.ld());
      const T alpha = alpha_of<T>();
      check_everywhere(p.c, p.expected, [&](operand<T>& c) {
        call(&m, &n, &k, &alpha, a.values.data(), &a.ld, a.distances.data(), &a.count, p.b.data(), &ldb, &beta, c.data(), &ldc);
      });
    });
  }

  // run(m, lb, a, p, beta) for blocks of three elements.
  template <class Run>
  static void block_products(const form& f, const std::vector<T>& some_betas, const Run& run) {
    for (const index_t m : {index_t{4}, index_t{1}, index_t{0}, vector_length}) {
      for (const T beta : some_betas) {
        SCOPED_TRACE(testing::Message() << m << " block rows");
        // Beyond a thousand block rows a block is one element: 1030 block rows make 1030 rows
        // instead of 3090, while 210 make 630.
        const I lb = m > 1000 ? 1 : 3;
        const matrix<T> stored = scattered_entries<T>(m * lb, m * lb);
        // The two temporaries live until run returns, and by then the check is done. A run that
        // kept references to them would break this.
        run(static_cast<I>(m), lb, bsr<T, I>(stored, lb, f.base), product_case<T>(f, stored, 1, 'f', beta), beta);
      }
    }
  }
  static void bsr_mv_range(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::bsr_mv_range<T, I>*>(driver);
    block_products(f, {T{}, make_value<T>(-1, 3)}, [&](I m, I lb, const bsr<T, I>& a, const product_case<T>& p, T beta) {
      const T alpha = alpha_of<T>();
      check_everywhere(p.c, p.expected, [&](operand<T>& y) {
        call(&m, &lb, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends(), p.b.data(), &beta, y.data());
      });
    });
  }
  static void bsr_symv_range(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::bsr_symv_range<T, I>*>(driver);
    // As with coo_gemv, there is no beta to pass, and 1 stands for adding to y.
    block_products(f, {T{1}}, [&](I m, I lb, const bsr<T, I>& a, const product_case<T>& p, T) {
      const T alpha = alpha_of<T>();
      check_everywhere(p.c, p.expected, [&](operand<T>& y) {
        call(&m, &lb, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends(), p.b.data(), y.data());
      });
    });
  }

  // run(stored, m, n, alpha) returns the solve in place of c = A * x. Only a diagonal CSR matrix is solved with alpha.
  template <class Run>
  static void solves(const form& f, const Run& run) {
    for (const size s : {size{9, 9, 3}, size{1, 1, 20}, size{0, 0, 2}, size{30, 30, 40}}) {
      const matrix<T> stored = some_entries<T>(s.m, s.m, 4);
      // The solution is chosen first and the right-hand side made from it, so no other solver is
      // needed to know the answer.
      const operand<T> x(s.m, s.n, f.layout, 7);
      operand<T> before = x;
      // With beta zero, before has only its shape from x; its old contents do not count.
      add_product(T{1}, meant(f, stored), x, T{}, before);
      check_everywhere(before, x, run(stored, static_cast<I>(s.m), static_cast<I>(s.n), static_cast<I>(x.ld())));
    }
  }
  static void csr_sm_range(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::csr_sm_range<T, I>*>(driver);
    solves(f, [&](const matrix<T>& stored, I m, I n, I ld) {
      // The closure is called after the lambda around it has returned. It therefore owns the
      // matrix and copies m, n and ld, as references to them would dangle.
      return [=, a = csr<T, I>(stored, f.base)](operand<T>& c) {
        const T alpha{1};
        const I same_base = 0;
        call(&m, &n, &alpha, a.values.data(), a.columns.data(), a.starts.data(), a.ends(), c.data(), &ld, &same_base);
      };
    });
  }
  static void coo_sm_range(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::coo_sm_range<T, I>*>(driver);
    solves(f, [&](const matrix<T>& stored, I m, I n, I ld) {
      return [=, a = coo<T, I>(stored, f.base)](operand<T>& c) {
        const T alpha{1};
        // m is passed for the rows and the columns, since a matrix to solve with is square.
        call(&m, &n, &m, &alpha, a.values.data(), a.rows.data(), a.columns.data(), &a.count, c.data(), &ld);
      };
    });
  }
  static void dia_sm_range(const form& f, void* driver) {
    const auto call = reinterpret_cast<family::spblas::driver::dia_sm_range<T, I>*>(driver);
    solves(f, [&](const matrix<T>& stored, I m, I n, I ld) {
      return [=, a = dia<T, I>(stored)](operand<T>& c) {
        const I found = a.count, unused = 0;
        call(&m, &n, a.values.data(), &a.ld, a.distances.data(), &a.count, c.data(), &ld, &found, &unused, &unused, &unused);
      };
    });
  }
};

struct named {
  const char* name;
  void (*check)(const form&, void*);
  void* driver;
};

void check_all(const std::vector<named>& drivers, const std::function<bool(std::string_view)>& chosen) {
  // Half of all names, because a table covers one index width. A driver added to kernels.def
  // changes this number and the 2322 in the test of the table.
  EXPECT_EQ(drivers.size(), 2322u / 2);
  for (const named& each : drivers) {
    if (!chosen(each.name)) continue;
    SCOPED_TRACE(each.name);
    // The name is the only source of the form, so its letters must describe what the driver does.
    each.check(parse(each.name), each.driver);
    if (testing::Test::HasFailure()) return;  // the others would say the same a thousand times
  }
}
bool all(std::string_view) { return true; }

// Rows for plain kernels vanish here, while K_DRIVER rows are treated like K_RANGE rows, so that
// both kinds become entries.
#define K(name, type, family)
#define K_DRIVER K_RANGE
const std::vector<named> drivers{
#define K_RANGE(stem, type, family) \
  {#stem, checks<type, std::int64_t>::family, reinterpret_cast<void*>(nuq_spblas_##stem##_omp)},
#include "sparse_blas/kernels/kernels.def"
};
// K is still empty from above; the other two are defined again, with the lp64 prefix and 32-bit
// indices.
#define K_DRIVER K_RANGE
const std::vector<named> drivers_with_narrow_indices{
#define K_RANGE(stem, type, family) \
  {#stem, checks<type, std::int32_t>::family, reinterpret_cast<void*>(nuq_spblas_lp64_##stem##_omp)},
#include "sparse_blas/kernels/kernels.def"
};

TEST(ClassicSparseDrivers, AgreeWithTheMatrixThatIsMeant) { check_all(drivers, all); }
TEST(ClassicSparseDrivers, AgreeWithNarrowIndices) {
  // The first letter is that of the type: s for single precision, z for double precision complex.
  check_all(drivers_with_narrow_indices, [](std::string_view name) { return name[0] == 's' || name[0] == 'z'; });
}

// Above a thousand rows the team adds up what its threads have left in outputs of their own.
TEST(ClassicSparseDrivers, AddLongOutputsTogether) {
  // vector_length has no effect on products with matrices, so the filter leaves mmout names out.
  // In block_products this length also brings blocks of one element.
  const with longer(vector_length, index_t{1030});
  check_all(drivers, [](std::string_view name) {
    return name.find("mmout") == name.npos &&
           (name.starts_with("dcsr0nsl") || name.starts_with("dcsr0nsu") || name.starts_with("dcsr1tg") ||
            name.starts_with("dbsr1ns") || name == "dcoo1ng__f__gemvout");
  });
}

// There, threads share out the rows, because they reach few rows of the result. Long ones go to the kernel in several calls.
TEST(ClassicSparseDrivers, ShareTheRowsOfABand) {
  const with narrow(band, index_t{5});
  check_all(drivers, [](std::string_view name) {
    // Position 9 holds the letter of the layout: in dcsr0tg__c__mmout the c comes after four
    // letters, the base, two more letters and two underscores.
    return (name.starts_with("dcsr0") || name.starts_with("zcsr1")) && name.find("c__mm") == 9;
  });
  // Replaces the band of 5 for the rest of the test: now a row has up to 41 entries, and there are
  // 500 rows.
  const with wide(band, index_t{20}), longer(matrix_length, index_t{500});
  check_all(drivers, [](std::string_view name) { return name == "dcsr0tg__c__mmout" || name == "dcsr1nsuuc__mmout"; });
}

}  // namespace
}  // namespace nuq::test
