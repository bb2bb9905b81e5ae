// Two runs of the emitters make one kernel.

#include "blas/jit/generator.h"
#include "platform/core/services.h"

template <class T>
nuq_blas_jit_gemm_t<T>::nuq_blas_jit_gemm_t(long long m, long long n, long long k, long long lda, long long ldb, long long ldc,
                                            T alpha, T beta, char transa, char transb, char layout, std::size_t max_code_size)
    : nuq_blas_jit_code(max_code_size),
      m_(m),
      n_(n),
      k_(k),
      alpha_(alpha),
      beta_(beta),
      lda_(lda),
      ldb_(ldb),
      ldc_(ldc),
      transa_(nuq::jit::upper_case(transa)),
      transb_(nuq::jit::upper_case(transb)),
      layout_(nuq::jit::upper_case(layout)) {}

template <class T>
nuq_blas_jit_gemm_t<T>::~nuq_blas_jit_gemm_t() = default;

template <class T>
std::uint32_t nuq_blas_jit_gemm_t<T>::getErrorState() const {
  return error_;
}
template <class T>
void nuq_blas_jit_gemm_t<T>::setErrorState(std::uint32_t state) const {
  error_ = state;
}

template <class T>
void* nuq_blas_jit_gemm_t<T>::operator new(std::size_t bytes) noexcept {
  return nuq_serv_malloc(bytes, 64);
}
template <class T>
void nuq_blas_jit_gemm_t<T>::operator delete(void* object) {
  nuq_serv_free(object);
}

// Describes the transposed product, for which the operands change places: 'N' becomes 'T' and 'C' becomes 'Y', which is
// conjugated but not transposed. Doing it again undoes it.
template <class T>
void nuq_blas_jit_gemm_t<T>::exchange_operands() {
  constexpr char flip = 'N' ^ 'T';
  std::swap(m_, n_);
  std::swap(lda_, ldb_);
  std::swap(transa_, transb_);
  transa_ ^= flip;
  transb_ ^= flip;
}

template <class T>
bool nuq_blas_jit_gemm_t<T>::generate(strategy_t& strategy) {
  if (!strategy.transposed_form) return generate_inner(strategy);
  struct exchanged {
    nuq_blas_jit_gemm_t& generator;
    ~exchanged() { generator.exchange_operands(); }
  };
  exchange_operands();
  const exchanged back{*this};
  return generate_inner(strategy);
}

template <class T>
bool nuq_blas_jit_gemm_t<T>::generate_inner(strategy_t& strategy) {
  const auto run = [&](state_t& state, bool dry_run) {
    start_pass();
    gemm(strategy, state, dry_run);
    finish_pass();
  };
  const std::uint64_t start = code_position();
  state_t dry(strategy.vecisa, true, false, *this);
  run(dry, true);
  if (code_position() != start || dry.out_of_registers || dry.pass_failed) return false;

  state_t real(strategy.vecisa, true, false, *this);
  static_cast<nuq_blas_register_allocator&>(real) = dry;
  real.work_bytes = dry.work_bytes;
  run(real, false);
  install_code();
  return real.vec_free == dry.vec_free && real.vec_used == dry.vec_used && real.gpr_free == dry.gpr_free &&
         real.gpr_used == dry.gpr_used && !real.out_of_registers && !real.pass_failed;
}

template <class T>
nuq_blas_jit_gemm_state::nuq_blas_jit_gemm_state(::vecisa vecisa, bool x64, bool win64, const nuq_blas_jit_gemm_t<T>& generator)
    : nuq_blas_jit_gemm_state(vecisa, x64, win64) {
  a.ld = generator.get_lda();
  a.trans = nuq::jit::is_trans(static_cast<char>(generator.get_transa()));
  b.ld = generator.get_ldb();
  b.trans = nuq::jit::is_trans(static_cast<char>(generator.get_transb()));
  c.ld = generator.get_ldc();
  a.element_bytes = b.element_bytes = c.element_bytes = sizeof(T);
}

template <class T>
void nuq_blas_jit_gemm_strategy::sanity_check(const nuq_blas_jit_gemm_t<T>& g) {
  using namespace nuq::jit;
  normalise(*this, {g.get_m(), g.get_n(), g.get_k(), g.get_lda(), g.get_ldb(), g.get_ldc(),
                    is_trans(static_cast<char>(g.get_transa())), is_trans(static_cast<char>(g.get_transb())),
                    kind_of(g.get_alpha()), kind_of(g.get_beta()), sizeof(T), nuq::is_complex<T>});
}

// Rows that one register covers: whole vectors, then the tail as one masked vector or as shorter whole ones.
template <class T>
void nuq_blas_jit_gemm_t<T>::get_m_vector_lengths(long long m, const strategy_t& strategy, length_list& pieces) {
  const long long whole = strategy.dot_form ? 1 : strategy.vl;
  for (; m >= whole; m -= whole) pieces.push_back(whole);
  for (long long piece; m > 0; m -= piece) {
    piece = strategy.mask_m_tail ? m : nuq::jit::prev_pow2(m);
    pieces.push_back(piece);
  }
}
