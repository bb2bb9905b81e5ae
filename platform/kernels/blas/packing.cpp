// Operands packed by the caller for later products: the plain copies of the older format, and the memory that either format
// needs.

#include "blas/packed/format.hpp"
#include "blas/round_up.hpp"
#include "platform/core/services.h"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/strips/strips.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

template <class T>
void pack(const char* identifier, const char* trans, const index_t* m, const index_t* n, const index_t* k,
          const scalar_of<T>* alpha, const void* source, const index_t* ld, void* packed, const index_t* ldp, int, int) {
  using S = typename elements<T>::a;  // A's and B's elements differ at most in their sign
  const bool first = same_letter(identifier, 'A');
  const index_t rows = first ? *m : *k, columns = first ? *k : *n;
  const S* from = static_cast<const S*>(source);
  S* to = static_cast<S*>(packed);
  if constexpr (is_low_precision<T>)
    copy_converted(!same_letter(trans, 'N'), rows, columns, from, *ld, to, *ldp, [](S x) { return x; });
  else
    copy_matrix(upper(*trans), rows, columns, *alpha, from, *ld, to, *ldp);
}

// Enough for a plain matrix, behind a boundary of huge pages, and for panels.
template <class T>
index_t pack_size(const char* identifier, const index_t* m, const index_t* n, const index_t* k, int) {
  using S = typename elements<T>::a;
  constexpr index_t header = 256, huge_page = 2 << 20, page = 4096;
  const bool is_a = same_letter(identifier, 'A');
  const index_t plain = is_a ? packed::padded<S>(*m) * *k : packed::padded<S>(*k) * *n;
  // In whole strips of any type, and whole words of narrow numbers.
  const index_t lanes = is_a ? round_up(*m, strip_rows<float>) : round_up(*n, strip_columns<float>);
  const index_t panels = lanes * round_up(*k, 4);
  return header + std::max<index_t>(huge_page + page + plain * sizeof(S), panels * sizeof(S));
}

// A buffer of that size; null where there is no memory.
template <class T>
index_t allocate_packed(const char* identifier, const index_t* m, const index_t* n, const index_t* k, int length) {
  constexpr int page = 4096;
  return reinterpret_cast<index_t>(nuq_serv_allocate(pack_size<T>(identifier, m, n, k, length), page));
}

#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_x##name##_pack, pack<T>), NUQ_KERNEL(nuq_blas_##name##_pack_get_size, pack_size<T>),
const kernel_rows rows = {NUQ_SD(, gemm, ) NUQ_LOW(gemm_, , )};
#undef K
#define K(name, T, family) \
  NUQ_KERNEL(nuq_blas_##name##_alloc, allocate_packed<T>), NUQ_KERNEL(nuq_blas_##name##_free, nuq_serv_deallocate),
const kernel_rows buffers = {NUQ_SD(, gemm, )};
#undef K

}  // namespace
}  // namespace nuq
