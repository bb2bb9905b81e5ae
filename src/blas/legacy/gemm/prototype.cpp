// Which strategy a team follows, and with which grid and block sizes. The limits were found by measuring, type by type and
// processor by processor; "lines" below is a split of C's longer side without copies.

#include "blas/legacy/gemm/prototype.hpp"

#include <algorithm>

#include "platform/core/services.h"
#include "threading/reproducibility.hpp"

namespace nuq {
namespace {

template <class T>
inline constexpr bool is_double = std::is_same_v<T, double>;
template <class T>
inline constexpr bool is_single = std::is_same_v<T, float>;

template <class T>
class chooser {
  using gemm = legacy_gemm<T>;

 public:
  chooser(index_t m, index_t n, index_t k, gemm_prototype<T>* proto) : m(m), n(n), k(k), t(proto->nthreads), proto(*proto) {}

  void choose_without_descriptor(gemm_kernel_desc<T>* desc);
  void choose();

 private:
  void lines() { proto.strategy = m > n ? gemm::by_rows : gemm::by_columns; }
  void even_team() { proto.nthreads = t = t / 2 * 2; }
  void use(gemm_strategy<T>* strategy, std::uint32_t pack_code, index_t grid_rows) {
    proto.strategy = strategy;
    proto.pack_code = pack_code;
    proto.grid_rows = grid_rows;
    proto.grid_cols = t / grid_rows;
  }
  index_t few_rows() const { return t % 4 == 0 && t > 12 ? 4 : 2; }
  void packed_b() {
    use(gemm::with_b_of_columns, 32, 2);
    proto.n_bufs_b = static_cast<std::int32_t>(t);
  }

  void square_grid();
  void first_generation();
  void own_copies();
  bool packs_both() const;
  bool copies_pay() const;
  bool cuts_lines() const;
  bool cuts_grid() const;
  void grid();
  void shared_a();

  const index_t m, n, k;
  index_t t;
  gemm_prototype<T>& proto;
};

// The grid whose tiles are closest to squares.
template <class T>
void chooser<T>::square_grid() {
  lines();
  constexpr index_t least_depth = sizeof(real_of<T>) == 8 ? 200 : 50;
  if (m > n * t || n > m * t || m <= n || k <= least_depth) return;
  index_t best = n * m * t + 1, rows = 1;
  for (index_t i = 1; i <= t / i; ++i) {
    if (t % i != 0) continue;
    for (const index_t candidate : {i, t / i}) {
      const index_t height = m * (t / candidate), width = n * candidate;
      const index_t ratio = std::max(height, width) / std::min(height, width);
      if (ratio >= best) continue;
      best = ratio;
      rows = candidate;
    }
  }
  if (rows > 1 && rows < t) use(gemm::on_balanced_grid, 128, rows);
}

template <class T>
void chooser<T>::first_generation() {
  even_team();
  if constexpr (is_complex<T>) return packed_b();
  if constexpr (is_single<T>) return use(gemm::on_grid, 4, 2);
  if (m >= 8000 && k <= 512 && n >= 3000 && m > n) {
    proto.strategy = gemm::with_shared_b;
    proto.pack_code = 32;
    proto.mb = 512;
    proto.n_bufs_b = 1;
    return;
  }
  const bool only_rows = m > 4 * n && (m > 800 || ((m == 128 || m >= 201) && k > 50));
  use(gemm::on_grid, 4, n > m * t ? 1 : only_rows ? t : 2);
}

// Sizes from which packing both operands pays. Shallow products need more columns.
struct packing_limits {
  index_t rows, deep, deep_columns;
  index_t tall, wide, wide_when_deep;  // for shallow products with many rows
  index_t least, depth;                // rows and columns of other shallow products, and the depth that all of them need
};
template <class T>
inline constexpr packing_limits limits_of{};
template <>
inline constexpr packing_limits limits_of<double>{1000, 150, 1000, 7000, 3000, 1200, 1200, 128};
template <>
inline constexpr packing_limits limits_of<cfloat>{800, 150, 800, 7000, 3000, 1000, 1000, 128};
template <>
inline constexpr packing_limits limits_of<cdouble>{400, 200, 400, 7000, 3000, 600, 600, 128};

template <class T>
bool chooser<T>::packs_both() const {
  const bool large_team = proto.cpu_kind == kind_small_cache_2 && t == 24;
  if constexpr (is_single<T>) {
    if (!large_team) return n <= m * t && m >= 2048 && (k >= 512 ? n >= 2048 : m >= 7000 && n >= 3000 && k >= 120);
    if (n > 24 * m || m < 700 || n < 700) return false;
    if (k < 512) return m >= 7000 && n >= 3000 && k >= 120;
    return m > 800 || n < 3000;
  }
  if (is_double<T> && large_team) {
    if (k < 150) return (m >= 7000 && n >= 3000) || (m >= 1200 && n >= 1200 && k >= 128);
    if (n > 24 * m || m < 500 || n < 500) return false;
    return m >= 14000 ? n > 512 : m > 600 || n < 2000;
  }
  constexpr packing_limits limit = limits_of<T>;
  if (is_complex<T> && n >= 16 * t && m > 2 * n) return true;
  if ((is_double<T> && n > m * t) || m < limit.rows) return false;
  if (k >= limit.deep) return n >= limit.deep_columns;
  if (m >= limit.tall) return n >= limit.wide || (n >= limit.wide_when_deep && k >= limit.depth);
  return m >= limit.least && n >= limit.least && k >= limit.depth;
}

// A team of 24 on processors with a small cache gains from copies for some shapes only.
template <class T>
bool chooser<T>::copies_pay() const {
  if (is_complex<T> || proto.cpu_kind != kind_small_cache_2 || t != 24) return true;
  const bool round_sizes = m % 5000 == 0 && n % 5000 == 0;
  if (is_double<T>) return k <= 256 || (m >= 10000 && k <= 512) || round_sizes || (m > 4700 && n >= 1000 && n <= 4000);
  if (m >= 7000 && n >= 3000 && k <= 512) return true;
  return round_sizes || (m >= 4800 && m <= 5400 && n >= 4000);
}

template <class T>
void chooser<T>::own_copies() {
  const bool small_cache = proto.cpu_kind == kind_small_cache_2;
  if (is_double<T> && t < 8 && t % 2 != 0) return lines();
  even_team();
  if (!packs_both()) {
    if constexpr (is_complex<T>) return packed_b();
    return use(gemm::on_grid, 4, m > n * t ? t : n > m * t ? 1 : 2);
  }
  if (!copies_pay()) {
    use(gemm::on_grid_in_blocks, 0, 2);
    proto.mb = 200;
    proto.nb = 800;
    proto.kb = 128;
    return;
  }
  proto.strategy = gemm::with_own_copies;
  proto.pack_code = 64;
  proto.nb = 8;
  if (is_single<T>)
    proto.mb = 1024;
  else if (std::is_same_v<T, cdouble>)
    proto.mb = small_cache ? 256 : 512;
  else if (small_cache)
    proto.mb = 448;
  else
    proto.mb = is_double<T> && m > 7000 && (k == 256 || k >= 512) ? 704 : 1024;
}

template <class T>
bool chooser<T>::cuts_lines() const {
  if (is_double<T>) return t < 8 && t % 2 != 0 && (m < n || m / t >= 32);
  if (t >= 12 || t % 2 == 0) return false;
  return (m / t > 160 && n / t > 160 && k / t > 160) || m >= n * t || n >= m * t ||
         ((m > 80 * t || n > 80 * t) && k >= 1600 * t);
}

template <class T>
bool chooser<T>::cuts_grid() const {
  if (!is_double<T> || t < 8 || m < 200) return true;
  const bool shallow_or_deep = k < 200 || 2 * m < k;
  if (m < 1000 && (t > 8 || shallow_or_deep)) return true;
  if (m == 1000 && shallow_or_deep) return true;
  return n < 128 || 5 * n <= k || (t > 8 && (t % 4 != 0 || (t > 32 && t % 8 != 0)));
}

template <class T>
void chooser<T>::grid() {
  const bool avx = proto.cpu_kind == kind_avx;
  even_team();
  if constexpr (!is_complex<T>) {
    return use(gemm::on_grid, !avx ? 4 : is_double<T> ? 128 : 2, m > 4 * n ? t : n > m * t ? 1 : few_rows());
  }
  const bool large = m >= 400 && n >= 400 && k >= 400;
  if (!large && (m > 2 * n || n > 2 * m)) return lines();
  if (avx) return use(gemm::on_grid, 2, few_rows());
  use(gemm::with_b_of_columns, 32, few_rows());
  proto.n_bufs_b = static_cast<std::int32_t>(t);
}

template <class T>
void chooser<T>::shared_a() {
  if constexpr (is_double<T>) {
    constexpr index_t megabyte = 1 << 20;
    even_team();
    const index_t side = t > 32 ? t / 8 : std::min<index_t>(t, 4);
    const bool avx = proto.cpu_kind == kind_avx;
    use(nuq_blas_dgemm_2D_acopy_n, avx ? 8 : 16, avx ? t / side : side);
    proto.n_bufs_a = static_cast<std::int32_t>(proto.grid_rows);
    proto.mb = std::min<index_t>(m, avx ? 5000 : proto.cache_size <= 4 * megabyte ? 384 : 1000);
    proto.nb = std::min<index_t>(n, avx ? 256 : 10000);
  }
}

template <class T>
void chooser<T>::choose() {
  switch (proto.cpu_kind) {
    case kind_avx2: return square_grid();
    case kind_plain_2: return first_generation();
    case kind_large_cache_2:
    case kind_small_cache_2: return own_copies();
    case kind_mc3:
    case kind_avx: return cuts_lines() ? lines() : cuts_grid() ? grid() : shared_a();
    default: return lines();
  }
}

// Kernels of other makers' processors, with the block sizes they want.
template <class T>
struct tuned_kernel {
  family::gemm_f<T>* kernel;
  family::block_info_f<T>* blocks;
};
template <class T>
struct tuned_kernels {
  static constexpr tuned_kernel<T> few_threads{}, many_threads{};
};
#define NUQ_TUNED_KERNELS(p, T)                                                                                            \
  template <>                                                                                                              \
  struct tuned_kernels<T> {                                                                                                \
    static constexpr tuned_kernel<T> few_threads{nuq_blas_x##p##gemm_bdz, nuq_blas_##p##gemm_blk_info_bdz};                \
    static constexpr tuned_kernel<T> many_threads{nuq_blas_x##p##gemm_hi_thr_bdz, nuq_blas_##p##gemm_blk_info_hi_thr_bdz}; \
  };
NUQ_TUNED_KERNELS(s, float)
NUQ_TUNED_KERNELS(d, double)
NUQ_TUNED_KERNELS(z, cdouble)

template <class T>
void chooser<T>::choose_without_descriptor(gemm_kernel_desc<T>* desc) {
  lines();
  const bool barcelona = proto.cpu_kind == kind_barcelona, bulldozer = proto.cpu_kind == kind_bulldozer;
  if constexpr (is_single<T>) {
    if (barcelona) proto.kernel = nuq_blas_xsgemm0_brc;
  }
  const bool has_tuned = (bulldozer && tuned_kernels<T>::few_threads.kernel) || (barcelona && is_double<T>);
  if (!has_tuned || (!is_double<T> && !reproducibility::is_off())) return;

  const bool square = t % 2 == 0 && m <= 2 * n && n <= 2 * m;
  use(gemm::on_grid, 4, square ? (t % 4 == 0 ? 4 : 2) : m > n ? t : 1);
  tuned_kernel<T> tuned = t < 16 ? tuned_kernels<T>::few_threads : tuned_kernels<T>::many_threads;
  if constexpr (is_double<T>) {
    const tuned_kernel<T> wide{nuq_blas_xdgemm0_brc, nuq_blas_dgemm_blk_info_0_brc};
    const tuned_kernel<T> narrow{nuq_blas_xdgemm1_1_brc, nuq_blas_dgemm_blk_info_1_brc};
    if (barcelona) tuned = n / proto.grid_cols > 384 ? wide : narrow;
  }
  proto.kernel = tuned.kernel;
  proto.blk_info = tuned.blocks;
  proto.blk_info(&m, &n, &k, &proto.mb, &proto.nb, &proto.kb, &desc->m_unroll, &desc->n_unroll, &desc->k_unroll);
}

template <class T>
void get_prototype(const index_t* m, const index_t* n, const index_t* k, gemm_kernel_desc<T>* desc, gemm_prototype<T>* proto) {
  chooser<T> choice(*m, *n, *k, proto);
  if (proto->api != 1) return choice.choose_without_descriptor(desc);
  choice.choose();
  legacy_gemm<T>::set_blks_size(proto->mb, proto->nb, proto->kb, desc);
}

}  // namespace
}  // namespace nuq

#define NUQ_PROTOTYPE(p, T)                                                                                      \
  void nuq_blas_##p##gemm_omp_get_prototype(const nuq::index_t* m, const nuq::index_t* n, const nuq::index_t* k, \
                                            nuq::gemm_kernel_desc<T>* desc, nuq::gemm_prototype<T>* proto) {     \
    nuq::get_prototype(m, n, k, desc, proto);                                                                    \
  }                                                                                                              \
  /* The record's first word is the address of its memory. */                                                    \
  void nuq_blas_##p##gemm_omp_free_prototype_memory(void* record) { nuq_serv_deallocate(*static_cast<void**>(record)); }
extern "C" {
NUQ_PROTOTYPE(s, float)
NUQ_PROTOTYPE(d, double)
NUQ_PROTOTYPE(c, nuq::cfloat)
NUQ_PROTOTYPE(z, nuq::cdouble)
}
