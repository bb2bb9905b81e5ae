// Products and sums of sparse handles, with results as new handles: beside GraphBLAS and the classic product. "P" joins pairs
// of neighbouring points of a grid in each direction.

#include <nuq/sparse.h>

#include <memory>

#include "support/graphblas.hpp"
#include "support/sparse_matrices.hpp"

namespace nuq::bench {
namespace {

using rows = sparse_rows<std::int64_t>;

// Sets both the grid and the columns of P, which must agree for P A P' to exist: 48 cubed is
// 110592.
constexpr int side = 48;

rows coarsening() {
  constexpr std::int64_t half = side / 2;
  rows p{half * half * half, std::int64_t{side} * side * side, {0}, {}, {}};
  for (std::int64_t z = 0; z < half; ++z)
    for (std::int64_t y = 0; y < half; ++y)
      for (std::int64_t x = 0; x < half; ++x) {
        // The bits of k choose the offset in z, y and x. The first row gets the columns 0, 1, 48,
        // 49, 2304, 2305, 2352 and 2353, already in ascending order.
        for (int k = 0; k < 8; ++k) p.indices.push_back(((2 * z + k / 4) * side + 2 * y + k / 2 % 2) * side + 2 * x + k % 2);
        p.starts.push_back(static_cast<std::int64_t>(p.indices.size()));
      }
  p.values.assign(p.indices.size(), 1);
  return p;
}

class handle {
 public:
  explicit handle(rows& a) {
    nuq_sparse_d_create_csr_i8(&get_, 0, a.rows, a.columns, a.starts.data(), a.starts.data() + 1, a.indices.data(),
                               a.values.data());
  }
  ~handle() { nuq_sparse_destroy_i8(get_); }
  handle(const handle&) = delete;
  handle& operator=(const handle&) = delete;
  nuq_sparse_matrix_i8* get() const { return get_; }

 private:
  nuq_sparse_matrix_i8* get_ = nullptr;
};

// The values serve as benchmark arguments and as indices into `names`, so both lists must keep the
// same order.
enum kind { product, rank_k, triple, sum };
constexpr const char* names[] = {"A A", "A A'", "P A P'", "A + A'"};

// Expands the row starts into one row number per entry: resize fills only the places it adds, so
// starts {0, 2, 3} give i = {0, 0, 1}. Swapping i and j, along with the dimensions, yields the
// transpose.
graphblas::matrix copy(graphblas& library, const rows& a, bool transposed) {
  std::vector<graphblas::index> i, j(a.indices.begin(), a.indices.end());
  for (std::int64_t row = 0; row < a.rows; ++row) i.resize(a.starts[row + 1], row);
  return transposed ? library.build(a.columns, a.rows, j, i, a.values) : library.build(a.rows, a.columns, i, j, a.values);
}

void run(benchmark::State& state) {
  const auto what = static_cast<kind>(state.range(0));
  rows a = state.range(1) ? skewed<std::int64_t>(60000) : grid<std::int64_t>(side), p = coarsening();
  const handle x(a), left(p);
  const auto ours = [&] {
    // Each operation creates a new handle, so the timed call also includes destroying it.
    nuq_sparse_matrix_i8* c = nullptr;
    const nuq_sparse_descriptor symmetric{NUQ_SPARSE_SYMMETRIC, NUQ_SPARSE_UPPER, NUQ_SPARSE_NON_UNIT};
    if (what == product) nuq_sparse_spmm_i8(NUQ_SPARSE_AS_IS, x.get(), x.get(), &c);
    if (what == rank_k) nuq_sparse_syrk_i8(NUQ_SPARSE_AS_IS, x.get(), &c);
    if (what == triple) nuq_sparse_sypr_i8(NUQ_SPARSE_AS_IS, left.get(), x.get(), symmetric, &c, NUQ_SPARSE_WHOLE);
    if (what == sum) nuq_sparse_d_add_i8(NUQ_SPARSE_TRANSPOSED, x.get(), 1, x.get(), &c);
    nuq_sparse_destroy_i8(c);
  };
  const std::string label = std::string(names[what]) + (state.range(1) ? ", skewed" : ", grid");
  beside_graphblas(state, label.c_str(), ours, [&] {
    // The copies, transposes included, are made once during preparation and stay out of the
    // measured turns.
    const auto library = std::make_shared<graphblas>();
    const graphblas::matrix whole = copy(*library, a, false), other = copy(*library, a, true), joins = copy(*library, p, false),
                            spreads = copy(*library, p, true);
    return [=, n = a.rows, m = p.rows] {
      const graphblas::matrix c = what == triple ? library->make_empty(m, m) : library->make_empty(n, n);
      if (what == product) library->multiply(c, whole, whole);
      if (what == rank_k) library->multiply(c, whole, other);
      if (what == sum) library->add(c, whole, other);
      if (what == triple) {
        // The triple product goes from left to right: P A is m by n, and multiplying it by P'
        // gives m by m. The `multiply` wrapper waits for its result, so `middle` is complete
        // before it is used and freed.
        const graphblas::matrix middle = library->make_empty(m, n);
        library->multiply(middle, joins, whole);
        library->multiply(c, middle, spreads);
        library->free(middle);
      }
      library->free(c);
    };
  });
}
// The triple product runs on the grid alone, because the columns of P match that matrix. Together
// that makes 7 runs.
BENCHMARK(run)
    ->ArgsProduct({{product, rank_k, sum}, {0, 1}})
    ->Args({triple, 0})
    ->UseManualTime()
    ->Iterations(5)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
