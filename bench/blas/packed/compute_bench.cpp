// Products with an A that was packed before, against the ordinary call. Both use all threads.

#include "blas/low_precision/call.hpp"
#include "support/turns.hpp"

namespace nuq::bench {
namespace {

// Compares a product whose A was packed beforehand with the same product on a plain A, for
// ordinary and low-precision types. This helper hides the three different signatures of the
// compute routines, so the benchmark can call it with the packed buffer and "P" or with the matrix
// and "N". The benchmark packs once, before anything is timed, and both callables then write to
// the same c. A macro supplies the type and the three entry points of each routine.
template <class T, auto* compute>
void multiply(const char* transa, const void* x, const index_t& m, const index_t& n, const index_t& k,
              const typename elements<T>::b* b, typename elements<T>::c* c) {
  using A = typename elements<T>::a;
  // Static constants, because the routines take these values by address. The zero beta makes every
  // call overwrite c.
  static constexpr scalar_of<T> one = 1, zero = 0;
  static constexpr A no_offset = 0;
  static constexpr std::int32_t no_offset_of_c = 0;
  // x is either a matrix or an opaque packed buffer; the cast only satisfies the parameter's type.
  const A* a = static_cast<const A*>(x);
  // The ordinary routines take no alpha here, as it was applied when A was packed. The
  // low-precision ones pack without alpha and so receive it now, and the integer ones also need
  // offsets for A, B and C.
  if constexpr (!is_low_precision<T>)
    compute(transa, "N", &m, &n, &k, a, &m, b, &k, &zero, c, &m);
  else if constexpr (is_integer_product<T>)
    compute(transa, "N", "F", &m, &n, &k, &one, a, &m, &no_offset, b, &k, &no_offset, &zero, c, &m, &no_offset_of_c);
  else
    compute(transa, "N", &m, &n, &k, &one, a, &m, b, &k, &zero, c, &m);
}

template <class T, auto* pack_size, auto* pack, auto* compute>
void packed_a(benchmark::State& state) {
  using elements = nuq::elements<T>;
  const index_t m = state.range(0), n = state.range(1), k = state.range(2);
  const std::vector<typename elements::a> a(m * k, 1);
  const std::vector<typename elements::b> b(k * n, 1);
  std::vector<typename elements::c> c(m * n);
  // The size counts bytes, hence a vector of char.
  std::vector<char> packed(pack_size("A", &m, &n, &k, 1));
  const scalar_of<T> one = 1;
  if constexpr (is_low_precision<T>)
    pack("A", "N", &m, &n, &k, a.data(), &m, packed.data());
  else
    pack("A", "N", &m, &n, &k, &one, a.data(), &m, packed.data());
  // The leading 2.0 makes the whole count a double: 2000 by 8 by 500 gives 1.6e7 operations.
  compare_kernels(
      state, 2.0 * m * n * k, [&] { multiply<T, compute>("P", packed.data(), m, n, k, b.data(), c.data()); },
      [&] { multiply<T, compute>("N", a.data(), m, n, k, b.data(), c.data()); });
  // The number of threads is only reported here, not set.
  state.counters["threads"] = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_BLAS);
}

// Arguments are m, n and k. Each element of A takes part in n multiplications, so packing it
// weighs far more in the rows with n = 8 than in the one with n = 2000.
#define NUQ_PACKED_A(T, name)                                                                                \
  BENCHMARK(packed_a<T, nuq_blas_##name##_pack_get_size, nuq_blas_##name##_pack, nuq_blas_##name##_compute>) \
      ->Name(#name)                                                                                          \
      ->Args({2000, 2000, 500})                                                                              \
      ->Args({2000, 8, 2000})                                                                                \
      ->Args({2000, 8, 500})                                                                                 \
      ->Apply(in_turns);
NUQ_PACKED_A(double, dgemm)
NUQ_PACKED_A(float, sgemm)
NUQ_PACKED_A(s8u8s32, gemm_s8u8s32)
NUQ_PACKED_A(s16s16s32, gemm_s16s16s32)
NUQ_PACKED_A(bf16bf16f32, gemm_bf16bf16f32)

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
