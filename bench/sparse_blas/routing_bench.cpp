// The classic sparse routines as callers see them, beside the bare driver or kernel that each calls, and librsb. On a few rows
// the difference is the price of the letters.

#include <nuq/sparse_blas.h>

#include <memory>

#include "sparse_blas/drivers.hpp"
#include "support/librsb.hpp"

namespace nuq::bench {
namespace {

using integer = std::int64_t;

// The lower triangle with its diagonal, for solves.
sparse_rows<> lower(const sparse_rows<>& a) {
  // Offsets count from 0. The list opens with 0 and gains one entry a row, so it ends with rows +
  // 1 of them and an empty row repeats the offset before it.
  sparse_rows<> l{a.rows, a.columns, {0}, {}, {}};
  for (integer i = 0; i < a.rows; ++i) {
    // The scan stops at the first column beyond the diagonal, so columns must ascend within a row;
    // in an unsorted row, entries after that point would be lost.
    for (int p = a.starts[i]; p < a.starts[i + 1] && a.indices[p] <= i; ++p)
      l.indices.push_back(a.indices[p]), l.values.push_back(a.values[p]);
    l.starts.push_back(static_cast<int>(l.indices.size()));
  }
  return l;
}

// One matrix in three storages, and operands of n columns by rows.
struct problem {
  problem(const sparse_rows<>& a, integer columns_beside)
      : order(a.rows),
        n(columns_beside),
        entries(a.entries()),
        values(a.values),
        columns(a.indices.begin(), a.indices.end()),
        starts(a.starts.begin(), a.starts.end()),
        b(order * n, 0.5),
        c(order * n, 0.25) {
    // The outer loop spreads the row offsets into one row number for each entry, which the
    // coordinate form needs. The distance is column minus row: an entry in row 5 and column 3 lies
    // on diagonal -2.
    for (integer i = 0; i < order; ++i)
      for (integer p = starts[i]; p < starts[i + 1]; ++p) rows.push_back(i), distances.push_back(columns[p] - i);
    std::vector<integer> known = distances;
    std::sort(known.begin(), known.end());
    known.erase(std::unique(known.begin(), known.end()), known.end());
    // One column of `order` values for each distinct distance. Places where a diagonal has no
    // entry stay zero and are multiplied like the others.
    diagonals.assign(known.size() * order, 0);
    for (integer p = 0; p < entries; ++p) {
      // The rank of the distance among the sorted ones picks the column. With order 4 and
      // distances -1, 0, 1, the entry in row 2 and column 3 has rank 2 and goes to place 2 * 4 + 2
      // = 10.
      const integer d = std::lower_bound(known.begin(), known.end(), distances[p]) - known.begin();
      diagonals[d * order + rows[p]] = values[p];
    }
    // Until here there was a distance for each entry, which the loop above needed; from now on
    // there is one for each diagonal, as the diagonal routines expect.
    distances = known;
    count = static_cast<integer>(known.size());
  }

  // The routines take scalars by address, so even constants live here as members. `order` and `n`
  // must stay ahead of `b` and `c`, whose sizes are computed from them.
  const integer order, n, entries, one = 1, same_base = 0;
  const double alpha = 1, beta = 0;
  std::vector<double> values;
  std::vector<integer> columns, starts, rows, distances;
  std::vector<double> diagonals, b, c;
  integer count;
};

// `side` sizes the grid and `n` is the number of operand columns. `solves` cuts the matrix to its
// lower triangle and makes librsb solve instead of multiply.
struct row {
  const char* name;
  int side;
  integer n;
  bool solves;
  void (*routine)(problem&);
  void (*target)(problem&);
};

const auto csrmv = [](problem& p) {
  // The C in the letters says that indices count from 0, as they do in `problem`. Row ends are the
  // row starts shifted by one, since rows lie next to each other.
  nuq_spblas_nuq_dcsrmv("N", &p.order, &p.order, &p.alpha, "GLNC", p.values.data(), p.columns.data(), p.starts.data(),
                        &p.starts[1], p.b.data(), &p.beta, p.c.data());
};
const auto csrmv_driver = [](problem& p) {
  nuq_spblas_dcsr0ng__c__mvout_omp(&p.order, &p.order, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(),
                                   &p.starts[1], p.b.data(), p.c.data(), &p.beta);
};

const row table[] = {
    {"csrmv", 64, 1, false, csrmv, csrmv_driver},
    {"csrmv of 8 rows", 2, 1, false, csrmv, csrmv_driver},
    {"coomv", 64, 1, false,
     [](problem& p) {
       nuq_spblas_nuq_dcoomv("N", &p.order, &p.order, &p.alpha, "GLNC", p.values.data(), p.rows.data(), p.columns.data(),
                             &p.entries, p.b.data(), &p.beta, p.c.data());
     },
     [](problem& p) {
       // The bounds 1 and `entries` hand the kernel the whole matrix as a single part. It gets no
       // beta, so handling beta is work of the routine alone.
       nuq_spblas_dcoo0ng__c__mvout_par(&p.one, &p.entries, &p.order, &p.order, &p.alpha, p.values.data(), p.rows.data(),
                                        p.columns.data(), &p.entries, p.b.data(), p.c.data());
     }},
    {"diamv", 64, 1, false,
     [](problem& p) {
       // F in place of C: the diagonals are stored by columns, with `order` as their leading
       // dimension.
       nuq_spblas_nuq_ddiamv("N", &p.order, &p.order, &p.alpha, "GLNF", p.diagonals.data(), &p.order, p.distances.data(),
                             &p.count, p.b.data(), &p.beta, p.c.data());
     },
     [](problem& p) {
       nuq_spblas_ddia1ng__f__mvout_par(&p.one, &p.order, &p.order, &p.order, &p.alpha, p.diagonals.data(), &p.order,
                                        p.distances.data(), &p.count, p.b.data(), p.c.data());
     }},
    {"csrsv", 64, 1, true,
     [](problem& p) {
       nuq_spblas_nuq_dcsrsv("N", &p.order, &p.alpha, "TLNC", p.values.data(), p.columns.data(), p.starts.data(), &p.starts[1],
                             p.b.data(), p.c.data());
     },
     [](problem& p) {
       nuq_spblas_dcsr0ntlnc__svout_seq(&p.order, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(), &p.starts[1],
                                        p.c.data());
     }},
    {"csrsm, 4 columns", 64, 4, true,
     [](problem& p) {
       // The operands lie by rows, so their leading dimension is the number of columns, and `n`
       // serves for both.
       nuq_spblas_nuq_dcsrsm("N", &p.order, &p.n, &p.alpha, "TLNC", p.values.data(), p.columns.data(), p.starts.data(),
                             &p.starts[1], p.b.data(), &p.n, p.c.data(), &p.n);
     },
     [](problem& p) {
       nuq_spblas_dcsr0ntlnc__smout_omp(&p.order, &p.n, &p.alpha, p.values.data(), p.columns.data(), p.starts.data(),
                                        &p.starts[1], p.c.data(), &p.n, &p.same_base);
     }},
};

void run(benchmark::State& state) {
  const row& r = table[state.range(0)];
  const auto a = r.solves ? lower(grid(r.side)) : grid(r.side);
  problem p(a, r.n);
  state.SetLabel(r.name);
  compare(
      state, [&] { r.routine(p); }, [&] { r.target(p); },
      [&] {
        // Built in the outer function, so the conversion to librsb's format is no part of a
        // multiplication or solve. The shared pointer keeps the inner function copyable and the
        // library alive as long as it is.
        const auto library = std::make_shared<librsb>(a, r.solves ? librsb::lower_triangular : librsb::general);
        return [&, library] {
          // A single vector is passed by columns with the order as leading dimension; several go
          // by rows, so 4 columns give 4.
          const int n = static_cast<int>(r.n), ld = r.n == 1 ? static_cast<int>(p.order) : n;
          if (r.solves)
            library->solve(n, n > 1, p.b.data(), ld, p.c.data(), ld);
          else
            library->multiply(false, n, n > 1, p.b.data(), ld, p.c.data(), ld);
        };
      });
}
// The upper end of DenseRange is included, hence the size less one.
BENCHMARK(run)->DenseRange(0, std::size(table) - 1)->Apply(in_turns);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
