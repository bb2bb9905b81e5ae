#include <nuq/service.h>

#include <cmath>
#include <limits>
#include <optional>

#include "blas/drivers.hpp"
#include "blas/gemm/engine/reduce.hpp"
#include "blas/gemm/thread_count.hpp"
#include "blas/low_precision/gemm.hpp"
#include "blas/low_precision/rounding.hpp"
#include "blas/packed/tile.hpp"
#include "threading/barrier.hpp"
#include "threading/team.hpp"

// C := alpha * op(A) * op(B) + beta * C, where the letter P says of an operand that its caller has packed it.
namespace nuq::packed {
namespace {

bool is_packed(const char* trans) { return trans && same_letter(trans, 'P'); }

template <class T>
struct operands {
  int threads;  // that the product is worth
  blas_matrix a;
  blas_matrix b;
  packed_kernels<T> kernels;
  std::optional<stored_panels> panels_a;  // none: copies are made
  std::optional<stored_panels> panels_b;
  packed_blocks blocks;  // of A, if that is packed

  operands(const product_call<T>& g, const blas_matrix& c)
      : threads(choose_team<T>(nuq_serv_cpu_detect(), nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS), *g.m, *g.n, *g.k).team),
        a(operand_a(g)),
        b(operand_b(g)),
        kernels(g, a, b, c, threads) {
    find_panels(false, g.transb, b, *g.n, *g.k, &panels_b);
    find_panels(true, g.transa, a, *g.m, *g.k, &panels_a);
  }

  panel_source<T> source_a() const {
    if (panels_a) return panel_source<T>(*panels_a);
    return panel_source<T>(kernels, a, true, blocks.block.kb, blocks.block.mb, a.rows);
  }
  panel_source<T> source_b() const {
    if (panels_b) return panel_source<T>(*panels_b);
    return panel_source<T>(kernels, b, false, blocks.block.kb, blocks.block.nb, b.cols);
  }

 private:
  void find_panels(bool is_a, const char* trans, const blas_matrix& x, index_t length, index_t k,
                   std::optional<stored_panels>* panels) {
    if (is_packed(trans)) {
      panels->emplace(kernels, is_a, x.base, length, k);
      blocks = (*panels)->head->blocks;
      (*panels)->set_block(blocks.block.kb);
    } else if (kernels.info.map.m_unroll == 1 && (!trans || same_letter(trans, 'N')) != is_a) {
      // These kernels' panels are plain matrices, and x lies in memory like them.
      panels->emplace(x, length, k);
    }
  }
};

// The product cut into tiles of C, and these into layers of k. Tasks go down the columns first and through the layers last.
struct task_grid {
  product_size size;
  block_sizes task;

  index_t rows() const { return quotient_up(size.m, task.mb); }
  index_t tiles() const { return rows() * quotient_up(size.n, task.nb); }
  index_t layers() const { return at_least_one(quotient_up(size.k, task.kb)); }
  index_t tasks() const { return tiles() * layers(); }

  tile operator[](index_t number) const {
    const index_t place = number % tiles(), layer = number / tiles();
    return {clipped(place % rows() * task.mb, task.mb, size.m), clipped(place / rows() * task.nb, task.nb, size.n),
            clipped(layer * task.kb, task.kb, size.k)};
  }
};

blas_matrix tile_of(const blas_matrix& c, const tile& t) {
  return block_of(c, t.rows.start, t.columns.start, t.rows.length, t.columns.length);
}

// The tasks are those of the time when the operand was packed. If some of today's threads would be idle, they get tasks of
// their own, cut between any two strips; but not at the price of sums that depend on the number of threads.
template <class T>
task_grid choose_tasks(const operands<T>& x, const product_size& size) {
  const task_grid packed{size, x.blocks.task};
  const index_t tasks = packed.tasks(), threads = x.threads;
  if (10 * tasks >= 9 * threads * quotient_up(tasks, threads)) return packed;
  const kernel_map& map = x.kernels.info.map;
  const block_sizes strips{map.m_block, map.nr, x.blocks.block.kb};
  const task_grid today{size, choose_blocks(size, is_low_precision<T>, nuq_serv_cpu_detect(), threads, map, strips).task};
  return tasks < threads || today.layers() == packed.layers() ? today : packed;
}

// Each layer but the first works in memory of its own, which all threads then add to C.
template <class T>
void multiply_tasks(const operands<T>& x, const blas_matrix& c, const task_grid& grid, scalar_of<T> alpha, scalar_of<T> beta,
                    std::int32_t offset_code) {
  using R = typename summand<T>::type;
  const index_t tiles = grid.tiles(), layers = grid.layers(), size_of_tile = grid.task.mb * grid.task.nb;
  work_array<R> later_layers;
  if (layers > 1) {
    later_layers = make_work<R>(tiles * (layers - 1) * size_of_tile, 4096);
    if (!later_layers) {
      return multiply_tasks(x, c, {grid.size, {grid.task.mb, grid.task.nb, grid.size.k}}, alpha, beta, offset_code);
    }
  }
  nuq_barrier complete;
  run_team(static_cast<int>(std::min<index_t>(x.threads, grid.tasks())), [&](int rank, int size) {
    const panel_source<T> a = x.source_a(), b = x.source_b();
    const auto later_layers_of = [&](index_t task) { return later_layers.get() + task % tiles * (layers - 1) * size_of_tile; };
    for (index_t task = rank; task < grid.tasks(); task += size) {
      const tile t = grid[task];
      if (task < tiles) {
        multiply_tile(x.kernels, a, b, t, tile_of(c, t), alpha, beta, offset_code);
      } else {
        R* const sums = later_layers_of(task) + (task / tiles - 1) * size_of_tile;
        const blas_matrix target = work_view(c, reinterpret_cast<char*>(sums), t.rows.length, t.columns.length, grid.task.mb);
        multiply_tile(x.kernels, a, b, t, target, alpha, scalar_of<T>{}, offset_none);
      }
    }
    if (!later_layers) return;
    nuq_barrier_wait(&complete, rank, size);
    for (index_t task = rank; task < grid.tasks(); task += size) {
      const tile t = grid[task];
      add_partial_results(t.rows.length, split::balanced(t.columns.length, layers, task / tiles),
                          reinterpret_cast<R*>(tile_of(c, t).base), c.ld,
                          partial_results<R>{later_layers_of(task), grid.task.mb, size_of_tile, layers - 1});
    }
  });
}

// Whether 32 bits hold every sum of these products.
template <class T>
bool stays_in_range(const product_call<T>& g) {
  const auto largest = []<class E>(const E*, const auto* offset) {
    const double magnitude =
        std::max<double>(std::numeric_limits<E>::max(), -static_cast<double>(std::numeric_limits<E>::min()));
    return magnitude + (offset ? std::abs(static_cast<double>(*offset)) : 0);
  };
  return static_cast<double>(*g.k) * largest(g.a, g.ao) * largest(g.b, g.bo) <= std::numeric_limits<std::int32_t>::max();
}

// Integers are rounded, and brought into their range, when their sum is complete. C's offsets wrap around.
inline void round_column(index_t rows, const double* sums, double alpha, double beta, std::int32_t* c, std::uint32_t offset,
                         const std::uint32_t* row_offsets) {
  const auto put = [=](index_t i, double value) { c[i] = static_cast<std::int32_t>(rounded(value) + offset); };
  if (beta == 0)
    for (index_t i = 0; i < rows; ++i) put(i, alpha * sums[i]);
  else
    for (index_t i = 0; i < rows; ++i) put(i, alpha * sums[i] + beta * c[i]);
  if (row_offsets)
    for (index_t i = 0; i < rows; ++i) c[i] = static_cast<std::int32_t>(c[i] + row_offsets[i]);
}

// A thread keeps the sums of one tile. An operand that isn't packed is copied anew for each tile, so the tiles are as long
// beside it as they can be without leaving threads idle.
template <class T>
void multiply_and_round(const operands<T>& x, const blas_matrix& c, const product_size& size, double alpha, double beta,
                        std::int32_t offset_code) {
  static constexpr index_t rows = 240, columns = 64, longer = 4;  // whole strips
  const index_t depth = at_least_one(size.k);
  task_grid grid{size, {rows / 5, columns / 4, depth}};
  work_array<double> memory;
  const auto enlarge = [&](index_t mb, index_t nb) {
    const task_grid larger{size, {mb, nb, depth}};
    if (larger.tiles() < 2 * x.threads) return;
    if (mb * nb > rows * columns && !(memory = make_work<double>(x.threads * mb * nb, 64))) return;
    grid = larger;
  };
  enlarge(2 * rows / 5, columns);
  enlarge(rows, columns);
  x.panels_a ? enlarge(longer * rows, columns) : enlarge(rows, longer * columns);
  run_team(static_cast<int>(std::min<index_t>(x.threads, grid.tiles())), [&](int rank, int team) {
    const panel_source<T> a = x.source_a(), b = x.source_b();
    double few[rows * columns];
    double* const sums = memory ? &memory[rank * grid.task.mb * grid.task.nb] : few;
    const index_t ld = grid.task.mb;
    for (index_t task = rank; task < grid.tiles(); task += team) {
      const tile t = grid[task];
      const blas_matrix target = tile_of(c, t);
      blas_matrix wide = work_view(c, reinterpret_cast<char*>(sums), t.rows.length, t.columns.length, ld);
      wide.element_size = sizeof(double);
      multiply_tile(x.kernels, a, b, t, wide, 1, 0, offset_none);
      const std::uint32_t* const co = offset_code == offset_none ? nullptr : reinterpret_cast<std::uint32_t*>(target.offsets);
      for (index_t j = 0; j < t.columns.length; ++j) {
        const bool by_column = offset_code == offset_by_column;
        const std::uint32_t offset = !co || by_column ? 0 : co[offset_code == offset_by_row ? j : 0];
        round_column(t.rows.length, sums + j * ld, alpha, beta, reinterpret_cast<std::int32_t*>(target.at(0, j)), offset,
                     by_column ? co : nullptr);
      }
    }
  });
}

template <class T>
void multiply_panels(product_call<T> g) {
  if (*g.m < 1 || *g.n < 1) return;
  // The leading dimension of a packed operand may be missing.
  if (is_packed(g.transa)) g.lda = g.m;
  if (is_packed(g.transb)) g.ldb = g.k;
  const blas_matrix c = operand_c(g);
  const operands<T> x(g, c);
  // With alpha 0 nothing is read of A and B.
  const product_size size{*g.m, *g.n, *g.alpha == 0 ? 0 : *g.k};
  std::int32_t offset_code = offset_none;
  if constexpr (is_low_precision<T>) offset_code = g.offset();
  if constexpr (is_integer_product<T>) {
    // To the old C it's added as integers are, also by the fast way.
    if (*g.alpha != 1 || (*g.beta != 0 && *g.beta != 1) || !stays_in_range<T>(g))
      return multiply_and_round(x, c, size, *g.alpha, *g.beta, offset_code);
  }
  multiply_tasks(x, c, choose_tasks(x, size), *g.alpha, *g.beta, offset_code);
}

// Reads an operand in the plain format as the matrix that it is.
template <class E>
void open_plain(const char** trans, const E** x, const index_t** ld, index_t rows, index_t* padded_rows) {
  if (!is_packed(*trans) || header_of(*x)->kind != format::plain) return;
  *padded_rows = padded<E>(rows);
  *trans = "N";
  *x += header_of(*x)->plain_offset;
  *ld = padded_rows;
}

template <class Call>
void compute(Call g) {
  index_t lda, ldb;
  open_plain(&g.transa, &g.a, &g.lda, *g.m, &lda);
  open_plain(&g.transb, &g.b, &g.ldb, *g.k, &ldb);
  if (is_packed(g.transa) || is_packed(g.transb)) return multiply_panels<typename Call::type>(g);
  if constexpr (is_low_precision<typename Call::type>)
    gemm_low_precision(g);
  else
    driver::gemm(g.transa, g.transb, g.m, g.n, g.k, g.alpha, g.a, g.lda, g.b, g.ldb, g.beta, g.c, g.ldc);
}

template <class T>
void gemm_compute(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* a,
                  const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc) {
  constexpr T one = 1;
  compute(gemm_call<T>{transa, transb, m, n, k, &one, a, lda, b, ldb, beta, c, ldc});
}

template <class T>
void compute_low_precision(const low_precision_call<T>& g) {
  compute(g);
}

}  // namespace
}  // namespace nuq::packed

// The buffer tells its format, so both functions of each type do the same.
#define NUQ_EXPORT_COMPUTE(suffix)                     \
  NUQ_EXPORT_SD(, gemm_##suffix, packed::gemm_compute) \
  NUQ_EXPORT_LOW_PRECISION(_##suffix, packed::compute_low_precision)
NUQ_EXPORT_COMPUTE(compute)
NUQ_EXPORT_COMPUTE(compute_v1)
