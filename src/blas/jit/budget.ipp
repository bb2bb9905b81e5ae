// How many vector registers a block takes. Every block is shaped with this count before it is emitted; there is no spilling.

#include "blas/jit/generator.h"

// For a block of `rows` by `columns` of a part with m rows: the largest need of loading the preloaded operand, loading C into
// the accumulators, the k loop, and the update of C.
template <class T>
long long nuq_blas_jit_gemm_t<T>::inner_register_count(long long rows, long long columns, long long m, long long k,
                                                       const strategy_t& strategy, const state_t& state) const {
  using nuq::jit::special_scalar;
  const bool transposes_c = strategy.c_access == access_transposed;
  const long long vectors = strategy.vectors(rows);
  const long long alpha_registers = nuq::jit::has_imaginary(alpha_) ? 2 : 1;
  const long long beta_registers = nuq::jit::has_imaginary(beta_) ? 2 : 1;
  const bool scales_c = !(beta_ == T(0) || beta_ == T(1));
  const bool scales_product = !special_scalar(alpha_) && !strategy.alpha_on_load;

  const bool loads_a = strategy.preload_a && state.a_regs.empty(), loads_b = strategy.preload_b && state.b_regs.empty();
  const long long preloaded = (loads_a ? k * vectors : 0) + (loads_b ? k * columns : 0);
  const long long alpha_on_load = (loads_a || loads_b) && strategy.alpha_on_load ? alpha_registers : 0;

  const long long columns_of_a = strategy.preload_a ? 0 : strategy.shuffle_register_count() * (strategy.lookahead_a ? 2 : 1);
  const long long a = columns_of_a * vectors;
  const long long accumulators = vectors * columns * std::max(strategy.C_copies, 1LL) * nuq::jit::parts_of<T>;
  const long long shuffling_a = strategy.a_access != access_transposed ? 0 : strategy.shuffle_register_count() > 2 ? 2 : 1;
  const bool b_from_memory = !strategy.dot_form && strategy.broadcast_operand && std::min(vectors, strategy.vectors(m)) <= 1;
  long long product = 0;
  if (strategy.vecisa < vecisa_avx2)
    product = strategy.dot_form ? rows != 1 && columns != 1 : strategy.preload_b || vectors >= 2;

  const bool early = strategy.preload_c && (special_scalar(alpha_) || state.beta_scaled || strategy.alpha_on_load);
  const long long beta_early = early && scales_c ? beta_registers : 0, beta_late = !early && scales_c ? beta_registers : 0;
  const long long updating = std::max<long long>(may_copy_c(m, strategy), !transposes_c ? 0 : strategy.c_shuffle > 2 ? 2 : 1);

  long long need = std::max({preloaded + alpha_on_load, a + accumulators + beta_early,
                             shuffling_a + a + !b_from_memory + accumulators + product,
                             updating + accumulators + (scales_product ? alpha_registers : 0) + beta_late}) +
                   preloaded;
  const bool takes_mask = strategy.vecisa < vecisa_avx512 && strategy.mask_m_tail && !strategy.dot_form && state.mask.reg < 0;
  if (takes_mask) need += strategy.use_mask_work ? 2 : 1;
  return need;
}

// The update of C can't always take it from memory.
template <class T>
bool nuq_blas_jit_gemm_t<T>::may_copy_c(long long m, const strategy_t& strategy) const {
  if (beta_ == T(0)) return false;
  if (strategy.gathers_c() || nuq::jit::has_imaginary(beta_)) return true;
  if (strategy.vecisa < vecisa_avx512 && strategy.mask_m_tail && !strategy.dot_form) return true;
  if (strategy.c_access == access_transposed && strategy.c_shuffle < m) return true;
  if (strategy.vecisa < vecisa_avx2 && !nuq::jit::special_scalar(beta_)) return true;
  // Eight bytes of single precision: no arithmetic instruction reads so little.
  if constexpr (!nuq::jit::is_single<T>) return false;
  const long long eight_bytes = 8 / sizeof(T);
  return strategy.dot_form ? m >= eight_bytes : (m & eight_bytes) != 0;
}

// Sets of accumulators: as many as shorten the longest chain of additions into one register, and as fit.
template <class T>
void nuq_blas_jit_gemm_t<T>::adjust_C_copies(long long m, long long per_column, long long n, long long k, long long most,
                                             strategy_t& strategy, const state_t& state) const {
  const long long accumulators = std::max(per_column * n, 1LL), free = state.free_vectors();
  long long& copies = strategy.C_copies;
  const auto fits = [&] { return inner_register_count(m, n, m, k, strategy, state) <= free; };
  if (copies >= 1) {
    copies = std::max(1LL, std::min({copies, free / accumulators, most}));
    while (copies > 1 && !fits()) --copies;
    return;
  }
  copies = 1;
  const long long enough = (strategy.broadcast_operand && per_column == 1 ? 10 : 8) / nuq::jit::parts_of<T>;
  while (accumulators * copies < enough && copies < most) {
    const long long levels = std::bit_width(static_cast<std::uint64_t>(copies));
    if ((k + copies) / (copies + 1) + levels >= k) return;
    ++copies;
    if (fits()) continue;
    --copies;
    return;
  }
}
