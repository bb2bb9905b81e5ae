// Least-squares problems on grids: the differences between neighbours and a small diagonal. Analysis, factorization and solve,
// beside SPQR on the same kind of order, with as many threads in its BLAS.

#include <nuq/sparse.h>

#include <memory>

#include "support/turns.hpp"

#if __has_include(<suitesparse/SuiteSparseQR_C.h>)
// clang-format off
#include <suitesparse/cholmod.h>
#include <suitesparse/SuiteSparseQR_C.h>
#include <suitesparse/SuiteSparseQR_definitions.h>
// clang-format on
#define NUQ_HAS_SPQR 1
#endif

namespace nuq::bench {
namespace {

// Times one step of a sparse QR at a time: analysis, numeric factorization or solve. `grid` builds
// the matrix in compressed rows, and both solver classes run analysis and factorization in their
// constructors, so that `compare_step` can repeat a single step on an object whose earlier steps
// are done. In each iteration our step goes first and the reference takes its turn afterwards; the
// medians become counters. Without the SPQR headers only our own times are reported.
struct difference_rows {
  std::int32_t points = 0;
  std::vector<std::int32_t> starts{0}, columns;
  std::vector<double> values;

  std::int32_t rows() const { return static_cast<std::int32_t>(starts.size()) - 1; }
  void add(std::initializer_list<std::pair<std::int32_t, double>> row) {
    for (const auto& [column, value] : row) columns.push_back(column), values.push_back(value);
    starts.push_back(static_cast<std::int32_t>(columns.size()));
  }
};

// Each point adds up to three differences, then its diagonal row. A width of 2 with height and
// depth 1 gives the rows (-1, 1), (0.01, 0) and (0, 0.01). The diagonal rows give full column
// rank; differences alone vanish for a constant vector.
difference_rows grid(int width, int height, int depth) {
  difference_rows a;
  a.points = width * height * depth;
  for (int z = 0, i = 0; z < depth; ++z)
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x, ++i) {
        if (x + 1 < width) a.add({{i, -1}, {i + 1, 1}});
        if (y + 1 < height) a.add({{i, -1}, {i + width, 1}});
        if (z + 1 < depth) a.add({{i, -1}, {i + width * height, 1}});
        a.add({{i, 0.01}});
      }
  return a;
}

class our_qr {
 public:
  explicit our_qr(const difference_rows& a) : a_(a), b_(a.rows(), 1.0), x_(a.points) {
    // The interface takes the begin and the end of each row as two arrays. As the rows lie back to
    // back, both are views of `starts`, one element apart.
    std::int32_t* const starts = a_.starts.data();
    nuq_sparse_d_create_csr_i4(&handle_, 0, a_.rows(), a_.points, starts, starts + 1, a_.columns.data(), a_.values.data());
    analyse();
    factor();
  }
  ~our_qr() { nuq_sparse_destroy_i4(handle_); }
  // A copy would hold the same handle, and both destructors would destroy it.
  our_qr(const our_qr&) = delete;
  our_qr& operator=(const our_qr&) = delete;

  void analyse() { nuq_sparse_qr_reorder_i4(handle_, {NUQ_SPARSE_GENERAL, 0, 0}); }
  void factor() { nuq_sparse_d_qr_factorize_i4(handle_, nullptr); }
  void solve() {
    nuq_sparse_d_qr_solve_i4(NUQ_SPARSE_AS_IS, handle_, nullptr, NUQ_SPARSE_COLUMN_MAJOR, 1, x_.data(), a_.points, b_.data(),
                             a_.rows());
  }

 private:
  difference_rows a_;
  std::vector<double> b_, x_;
  nuq_sparse_matrix_i4* handle_ = nullptr;
};

#ifdef NUQ_HAS_SPQR
class spqr {
 public:
  explicit spqr(const difference_rows& a) : library_("libspqr.so.2", "libspqr2"), cholmod_("libcholmod.so.3", "libcholmod3") {
    cholmod_.get<decltype(cholmod_l_start)>("cholmod_l_start")(&common_);
    // Turns compressed rows into compressed columns through one list per column. Rows are visited
    // in ascending order, so each list is already sorted, as `sorted` claims below. The 2-point
    // grid gives the row numbers 0, 1 and 0, 2, and `starts_` becomes 0, 2, 4.
    std::vector<std::vector<std::pair<std::int64_t, double>>> by_column(a.points);
    for (std::int32_t row = 0; row < a.rows(); ++row)
      for (std::int32_t p = a.starts[row]; p < a.starts[row + 1]; ++p) by_column[a.columns[p]].emplace_back(row, a.values[p]);
    for (const auto& column : by_column) {
      for (const auto& [row, value] : column) rows_.push_back(row), values_.push_back(value);
      starts_.push_back(static_cast<std::int64_t>(rows_.size()));
    }
    matrix_.nrow = a.rows();
    matrix_.ncol = a.points;
    matrix_.nzmax = rows_.size();
    // These pointers are taken after the last push_back, since growth would move the storage of
    // the vectors.
    matrix_.p = starts_.data();
    matrix_.i = rows_.data();
    matrix_.x = values_.data();
    matrix_.itype = CHOLMOD_LONG;
    matrix_.xtype = CHOLMOD_REAL;
    matrix_.dtype = CHOLMOD_DOUBLE;
    matrix_.sorted = matrix_.packed = 1;
    ones_.assign(a.rows(), 1.0);
    vector_.nrow = vector_.nzmax = vector_.d = a.rows();
    vector_.ncol = 1;
    vector_.x = ones_.data();
    vector_.xtype = CHOLMOD_REAL;
    vector_.dtype = CHOLMOD_DOUBLE;
    analyse();
    factor();
  }
  void analyse() {
    // A repeated analysis makes a new factorization object, so the previous one is freed first.
    if (factor_) library_.get<decltype(SuiteSparseQR_C_free)>("SuiteSparseQR_C_free")(&factor_, &common_);
    factor_ = library_.get<decltype(SuiteSparseQR_C_symbolic)>("SuiteSparseQR_C_symbolic")(SPQR_ORDERING_METIS, 0, &matrix_,
                                                                                           &common_);
  }
  void factor() { library_.get<decltype(SuiteSparseQR_C_numeric)>("SuiteSparseQR_C_numeric")(-1, &matrix_, factor_, &common_); }
  void solve() {
    auto* product =
        library_.get<decltype(SuiteSparseQR_C_qmult)>("SuiteSparseQR_C_qmult")(SPQR_QTX, factor_, &vector_, &common_);
    auto* x =
        library_.get<decltype(SuiteSparseQR_C_solve)>("SuiteSparseQR_C_solve")(SPQR_RETX_EQUALS_B, factor_, product, &common_);
    const auto release = cholmod_.get<decltype(cholmod_l_free_dense)>("cholmod_l_free_dense");
    release(&product, &common_);
    release(&x, &common_);
  }

 private:
  reference_library library_, cholmod_;
  cholmod_common common_{};
  std::vector<std::int64_t> starts_{0}, rows_;
  std::vector<double> values_, ones_;
  // The braces zero the fields that the constructor leaves alone, such as `stype`, where 0 means
  // an unsymmetric matrix.
  cholmod_sparse matrix_{};
  cholmod_dense vector_{};
  SuiteSparseQR_C_factorization* factor_ = nullptr;
};
#endif

template <auto own_step, auto their_step>
void compare_step(benchmark::State& state, difference_rows (*make)()) {
  const difference_rows a = make();
  const int threads = static_cast<int>(state.range(0));
  spin_briefly();
  nuq_serv_set_num_threads(threads);
#ifdef NUQ_HAS_SPQR
  reference_process reference([&] {
    // Set before the libraries are loaded, because an OpenMP runtime reads this variable when it
    // starts.
    setenv("OMP_NUM_THREADS", std::to_string(threads).c_str(), 1);
    auto other = std::make_shared<spqr>(a);
    return [other] { ((*other).*their_step)(); };
  });
#endif
  our_qr ours(a);
  std::vector<double> own, theirs;
  for (auto _ : state) {
    own.push_back(burst([&] { (ours.*own_step)(); }));
    state.SetIterationTime(own.back());
    settle();
#ifdef NUQ_HAS_SPQR
    theirs.push_back(reference.turn());
#endif
  }
  state.counters["ms"] = median(own) * 1e3;
  if (theirs.empty()) return;
  state.counters["reference_ms"] = median(theirs) * 1e3;
  // Above 1 when our step is the faster one: 30 ms against 10 ms gives 3.
  state.counters["times_reference"] = median(theirs) / median(own);
}

void rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(3)->Unit(benchmark::kMillisecond)->ArgName("threads")->Arg(1)->Arg(8);
}

#ifdef NUQ_HAS_SPQR
// The step's name goes into both classes, so their methods must keep the same names.
#define NUQ_STEP(step) compare_step<&our_qr::step, &spqr::step>
#else
#define NUQ_STEP(step) compare_step<&our_qr::step, nullptr>
#endif
// BENCHMARK_CAPTURE builds an identifier and the reported name from its first argument, which a
// template with its arguments could not provide.
constexpr auto* analysis = NUQ_STEP(analyse);
constexpr auto* numbers = NUQ_STEP(factor);
constexpr auto* solution = NUQ_STEP(solve);
constexpr auto plane = [] { return grid(200, 200, 1); };
constexpr auto space = [] { return grid(24, 24, 24); };
BENCHMARK_CAPTURE(analysis, plane, plane)->Apply(rows);
BENCHMARK_CAPTURE(analysis, space, space)->Apply(rows);
BENCHMARK_CAPTURE(numbers, plane, plane)->Apply(rows);
BENCHMARK_CAPTURE(numbers, space, space)->Apply(rows);
BENCHMARK_CAPTURE(solution, plane, plane)->Apply(rows);
BENCHMARK_CAPTURE(solution, space, space)->Apply(rows);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
