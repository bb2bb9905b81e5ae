// Small products through generated kernels: by a handle that the caller keeps, or by the table of all that were asked for.

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <memory>

#include "blas/jit/entry.h"
#include "blas/jit/generator.h"
#include "blas/jit/kernel_table.h"
#include "blas/kernels.hpp"
#include "platform/core/services.h"
#include "platform/kernels/registry.hpp"
#include "threading/processor.hpp"

namespace nuq {
namespace {

// The table never shrinks, and a kernel keeps two regions of 100,000 bytes.
constexpr std::int64_t most_kernels = 1024;

// Stands in where no kernel was generated.
template <class T>
void ordinary_product(void* handle, T* a, T* b, T* c) {
  // The kernel is called with three pointers only, so everything else about the product has to
  // come from the handle.
  const auto& g = *static_cast<const nuq_blas_jit_gemm_t<T>*>(handle);
  const char transa = static_cast<char>(g.get_transa()), transb = static_cast<char>(g.get_transb());
  const index_t m = g.get_m(), n = g.get_n(), k = g.get_k(), lda = g.get_lda(), ldb = g.get_ldb(), ldc = g.get_ldc();
  const T alpha = g.get_alpha(), beta = g.get_beta();
  // Only a handle of another layout swaps its operands; `generate` below asks for 'C'.
  if (g.get_layout() != 'C') std::swap(a, b);
  xgemm(&transa, &transb, &m, &n, &k, &alpha, a, &lda, b, &ldb, &beta, c, &ldc);
}

// -1: vectors are too short for generated code, so the object holds the ordinary product.
vecisa target() {
  switch (nuq_serv_cpu_detect()) {
    case processor::avx: return vecisa_avx;
    case processor::avx2: return vecisa_avx2;
    case processor::avx512: return vecisa_avx512;
    default: return static_cast<vecisa>(-1);
  }
}

// Letters that mean nothing mean "not transposed": some callers pass them.
char operation(const char* letter) {
  // So 't' becomes 'T', while 'n' and 'x' both become 'N'. Equal products thus share one key in
  // the table, however their letters were written.
  const char wanted = upper(*letter);
  return wanted == 'T' || wanted == 'C' ? wanted : 'N';
}

// What a kernel is made for. The operands aren't part of it, so one kernel serves any matrices of
// the same shape and factors.
template <class T>
struct product {
  char transa, transb;
  index_t m, n, k;
  T alpha;
  index_t lda, ldb;
  T beta;
  index_t ldc;

  bool is_valid() const {
    // With transa 'T', m = 3 and k = 5, A is stored as 5 rows by 3 columns, so lda must be at
    // least 5. Leading dimensions of 0 are refused even for empty matrices.
    const index_t rows_a = transa == 'N' ? m : k, rows_b = transb == 'N' ? k : n;
    return m >= 0 && n >= 0 && k >= 0 && lda >= std::max<index_t>(rows_a, 1) && ldb >= std::max<index_t>(rows_b, 1) &&
           ldc >= std::max<index_t>(m, 1);
  }
  // 0 when there is a kernel, 1 when the ordinary product stands in for it.
  index_t generate(void** handle) const {
    return jit::generate_kernel<T>(handle, 'C', transa, transb, m, n, k, &alpha, lda, ldb, &beta, ldc, target(),
                                   reinterpret_cast<std::uint64_t>(&ordinary_product<T>));
  }
};

template <class T>
index_t create(void** handle, const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k,
               const T* alpha, const index_t* lda, const index_t* ldb, const T* beta, const index_t* ldc, int, int) {
  *handle = nullptr;
  // The handle was set to null first, so that arguments refused with -1 leave nothing that looks
  // like a kernel.
  const product<T> wanted{operation(transa), operation(transb), *m, *n, *k, *alpha, *lda, *ldb, *beta, *ldc};
  return wanted.is_valid() ? wanted.generate(handle) : -1;
}

template <class T>
std::uint64_t entry_of(const void* handle) {
  // The cast is unchecked: T must be the type that the handle was created for.
  return static_cast<const nuq_blas_jit_gemm_t<T>*>(handle)->kernel_entry;
}
template <class T>
family::jit_kernel_f<T>* kernel_of_handle(const void* handle) {
  return reinterpret_cast<family::jit_kernel_f<T>*>(entry_of<T>(handle));
}

// Only for handles that `create` gave out, or that `insert` didn't keep. Those in the table stay
// there, and other threads may be running them.
index_t destroy(void* handle) {
  delete static_cast<nuq_blas_jit_code*>(handle);
  return 0;
}

using table_key = std::array<std::uint64_t, 12>;

template <class T>
table_key key_of(const product<T>& p) {
  // The words not named here become 0, which the comparison of whole keys relies on: a float fills
  // only half of its first word. Letters 'T' and 'N' give 0x544E in the low 16 bits.
  table_key key = {static_cast<std::uint64_t>(type_letter<T>) << 16 | p.transa << 8 | p.transb};
  const index_t sizes[] = {p.m, p.n, p.k, p.lda, p.ldb, p.ldc};
  std::copy(std::begin(sizes), std::end(sizes), key.begin() + 1);
  // Two words for each factor, enough for a complex double. Factors are compared by their bits, so
  // 0.0 and -0.0 get separate kernels.
  std::memcpy(&key[7], &p.alpha, sizeof(T));
  std::memcpy(&key[9], &p.beta, sizeof(T));
  return key;
}

std::int64_t bucket_of(const table_key& key) {
  std::uint64_t hash = 0;
  // The rotation makes the position of a word matter, and the multiplication carries differences
  // up to the high bits, which choose the bucket.
  for (const std::uint64_t word : key) hash = (std::rotl(hash, 23) ^ word) * 0x9e3779b97f4a7c15;
  return static_cast<std::int64_t>(hash >> 52);
}
// The shift by 52 leaves 12 bits, hence buckets 0 to 4095. Another table size needs another shift.
static_assert(nuq__blas_jit_buckets == 1 << 12);

// Different keys can share a bucket, so whole keys are compared. The chain may be walked after the
// lock is released: new entries go in front, and nothing here changes or removes one that is
// linked.
void* find(const jit_hashtable_entry* entry, const table_key& key) {
  while (entry && !std::equal(key.begin(), key.end(), entry->key)) entry = entry->next;
  return entry ? entry->kernel : nullptr;
}

// The handle that is in the table now: `made`, or one that another thread has made meanwhile.
void* insert(void* made, const table_key& key, std::int64_t bucket) {
  // Allocated before the lock is taken, to keep the time under it short.
  auto* entry = static_cast<jit_hashtable_entry*>(nuq_serv_malloc(sizeof(jit_hashtable_entry), 64));
  nuq__blas_write_lock_jit_hashtable(bucket);
  jit_hashtable_entry* head;
  nuq__blas_read_no_lock_jit_hashtable(&head, bucket);
  // Searched again under the write lock, since another thread may have added the key after
  // `find_or_make` looked.
  void* handle = find(head, key);
  // If there was no memory for an entry, the handle stays null; the new kernel is then destroyed
  // and the caller takes the ordinary way.
  if (!handle && entry) {
    std::copy(key.begin(), key.end(), entry->key);
    entry->next = head;
    entry->kernel = handle = made;
    // Linked last, when key, kernel and successor are in place, so that readers never meet a
    // half-filled entry.
    nuq__blas_write_jit_hashtable(entry, bucket);
  }
  nuq__blas_write_unlock_jit_hashtable(bucket);
  if (handle != made) {
    destroy(made);
    nuq_serv_free(entry);
    return handle;
  }
  nuq__blas_lock_total_jits();
  nuq__blas_incr_number_jits();
  nuq__blas_unlock_total_jits();
  return handle;
}

// Null when the table is full or memory ran out.
template <class T>
void* find_or_make(const product<T>& wanted) {
  const table_key key = key_of(wanted);
  const std::int64_t bucket = bucket_of(key);
  jit_hashtable_entry* head;
  nuq__blas_read_with_lock_jit_hashtable(&head, bucket);
  if (void* handle = find(head, key)) return handle;
  // Checked after the search, so that a full table still serves the products it knows.
  if (nuq__blas_get_total_jits() >= most_kernels) return nullptr;
  void* made;
  // The result isn't looked at: a handle that holds the ordinary product is kept too, which saves
  // trying to generate it again.
  wanted.generate(&made);
  return made ? insert(made, key, bucket) : nullptr;
}

template <class T>
void gemm_jit(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
              const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc, int,
              int) {
  // Refused arguments and a null handle both end in `xgemm`, which gets the caller's own letters
  // instead of the normalized ones.
  const product<T> wanted{operation(transa), operation(transb), *m, *n, *k, *alpha, *lda, *ldb, *beta, *ldc};
  void* handle = wanted.is_valid() ? find_or_make(wanted) : nullptr;
  if (handle)
    jit::run_kernel(entry_of<T>(handle), handle, a, b, c);
  else
    xgemm(transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc);
}

#define NUQ_JIT_ROWS(p, T)                                  \
  NUQ_KERNEL(nuq_blas_nuq_jit_create_##p##gemm, create<T>), \
      NUQ_KERNEL(nuq_blas_nuq_jit_get_##p##gemm_ptr, kernel_of_handle<T>), NUQ_KERNEL(nuq_blas_nuq_##p##gemm_jit, gemm_jit<T>)
const kernel_rows rows = {
    NUQ_JIT_ROWS(s, float),
    NUQ_JIT_ROWS(d, double),
    NUQ_JIT_ROWS(c, cfloat),
    NUQ_JIT_ROWS(z, cdouble),
    NUQ_KERNEL(nuq_blas_nuq_jit_destroy, destroy),
};

}  // namespace
}  // namespace nuq
