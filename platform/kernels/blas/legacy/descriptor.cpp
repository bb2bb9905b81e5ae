// The older interface of the GEMM kernels: a descriptor with packing routines, and the product of packed blocks. All unrolls
// are one, which makes every panel a plain matrix as deep as the block.

#include "blas/legacy/gemm/descriptor.hpp"
#include "blas/kernels/stubs.hpp"
#include "platform/kernels/blas/copy.hpp"
#include "platform/kernels/blas/products.hpp"
#include "platform/kernels/registry.hpp"

namespace nuq {
namespace {

// Fills the descriptor by which a caller cuts a product into blocks, packs them and multiplies
// them. The block sizes and copy routines are put in first, and the buffer sizes are computed from
// those block sizes by a later call. The copies let the depth run down each packed column: op(A)
// lies transposed and already multiplied by alpha, op(B) lies as it is. The multiplication then
// gives such blocks to the ordinary gemm with letters that fit this layout, so layout, letters and
// the place of alpha can only change together.
constexpr index_t rows_of_block = 1024, columns_of_block = 512, depth_of_block = 256;

// `letter` makes a panel of the stored block: R conjugates without transposition.
template <class T, char letter>
void copy_a(const index_t* rows, const index_t* depth, const T* source, const index_t* ld, T* packed, const index_t* packed_ld,
            const T* alpha) {
  copy_matrix(letter, *depth, *rows, *alpha, source, *ld, packed, *packed_ld);
}
// The unnamed last argument is alpha. It is left out here because copy_a has applied it, and a
// second time would put its square into the product.
template <class T, char letter>
void copy_b(const index_t* depth, const index_t* columns, const T* source, const index_t* ld, T* packed,
            const index_t* packed_ld, const T*) {
  copy_matrix(letter, *depth, *columns, T{1}, source, *ld, packed, *packed_ld);
}

// Real parts, imaginary parts and their sums, of which three real products make a complex one.
template <class T, bool is_a>
void split_copy(index_t, const char* trans, index_t, index_t, index_t, const index_t* rows, const index_t* columns,
                const T* source, const index_t* real_ld, T* const* parts, index_t* packed_ld, index_t) {
  const index_t depth = is_a ? *columns : *rows, width = is_a ? *rows : *columns;
  const auto* numbers = reinterpret_cast<const std::complex<T>*>(source);
  // 'N' has the depth of A along its rows, so A is transposed then and B is not. For the other
  // letters it is the other way round.
  const bool transposed = same_letter(trans, 'N') == is_a;
  const T sign = same_letter(trans, 'C') ? -1 : 1;
  const auto copy = [&](int part, auto&& convert) {
    // The leading dimension counts real numbers, two for each complex one: 200 means a step of 100
    // elements.
    copy_converted(transposed, depth, width, numbers, *real_ld / 2, parts[part], depth, convert);
  };
  copy(0, [](std::complex<T> x) { return x.real(); });
  copy(1, [=](std::complex<T> x) { return sign * x.imag(); });
  // The imaginary part of the product is (Ar + Ai)(Br + Bi) - ArBr - AiBi, so this sum needs the
  // same sign as the part before it.
  copy(2, [=](std::complex<T> x) { return x.real() + sign * x.imag(); });
  *packed_ld = std::max<index_t>(depth, 1);
}

template <class T>
void set_up(const index_t*, const index_t*, const index_t*, gemm_kernel_desc<T>* desc) {
  desc->mb_proposed = rows_of_block;
  desc->nb_proposed = columns_of_block;
  desc->kb_proposed = depth_of_block;
}

template <class T>
void set_block_sizes(index_t mb, index_t nb, index_t kb, gemm_kernel_desc<T>* desc) {
  desc->mb = mb;
  desc->nb = nb;
  desc->kb = kb;
}

template <class T>
index_t get_buffer_sizes(index_t, index_t, index_t*, index_t*, index_t*, gemm_kernel_desc<T>* desc) {
  // Sizes are in bytes and follow the current mb, nb and kb, so the block sizes must be set
  // before. For double and the proposed sizes, A takes 1024 * 256 * 8 = 2097152 bytes and B takes
  // 512 * 256 * 8 = 1048576.
  desc->a_buf_size = desc->mb * desc->kb * index_t{sizeof(T)};
  desc->b_buf_size = desc->nb * desc->kb * index_t{sizeof(T)};
  desc->a_buf_align = desc->b_buf_align = 7;
  return 0;
}

template <class T>
void clear(gemm_kernel_desc<T>* desc) {
  *desc = {};
}

template <class T>
void get_optimal_kernel(gemm_kernel_desc<T>* desc) {
  set_up(nullptr, nullptr, nullptr, desc);
  set_block_sizes(desc->mb_proposed, desc->nb_proposed, desc->kb_proposed, desc);
  desc->m_unroll = desc->n_unroll = desc->k_unroll = 1;
  desc->setup_routine = set_up<T>;
  desc->buffer_size_routine = get_buffer_sizes<T>;
  // The letters for A are turned round because its panel holds the transpose of op(A): a plain A
  // is transposed, a transposed one is copied as it stands, and a conjugate transposed one is only
  // conjugated.
  desc->copy_a_n = copy_a<T, 'T'>;
  desc->copy_a_t = copy_a<T, 'N'>;
  desc->copy_a_c = copy_a<T, 'R'>;
  desc->copy_b_n = copy_b<T, 'N'>;
  desc->copy_b_t = copy_b<T, 'T'>;
  desc->copy_b_c = copy_b<T, 'C'>;
  // T is the real type of the parts here. For complex T the flags and the split routines keep what
  // the descriptor held before.
  if constexpr (!is_complex<T>) {
    desc->flags = desc_has_split_copies;
    desc->split_copy_a = split_copy<T, true>;
    desc->split_copy_b = split_copy<T, false>;
  }
}

template <class T>
index_t multiply(const char* transa, const char* transb, const index_t* m, const index_t* n, const index_t* k, const T* alpha,
                 const T* a, const index_t* lda, const T* b, const index_t* ldb, const T* beta, T* c, const index_t* ldc,
                 index_t pack_code, gemm_kernel_desc<T>*, int, int) {
  const bool packed_a = a_is_packed(pack_code);
  // A packed A is read with 'T', which undoes the transposition of its panel, and with a factor of
  // one, since alpha is already in it. If only B is packed, alpha still has to be applied here.
  // Conjugation was done while packing, so neither packed factor needs 'C'.
  gemm(packed_a ? 'T' : *transa, b_is_packed(pack_code) ? 'N' : *transb, *m, *n, *k, packed_a ? T{1} : *alpha, a, *lda, b, *ldb,
       *beta, c, *ldc);
  return 0;
}

template <class T>
void scale(const index_t* m, const index_t* n, const T* beta, T* c, const index_t* ldc) {
  scale_matrix(*m, *n, *beta, c, *ldc);
}

int has_descriptor() { return 1; }

#define K(name, T, family)                                                                                              \
  NUQ_KERNEL(nuq_blas_##name##gemm_api_support, has_descriptor), NUQ_KERNEL(nuq_blas_##name##gemm_zero_desc, clear<T>), \
      NUQ_KERNEL(nuq_blas_##name##gemm_get_optimal_kernel, get_optimal_kernel<T>),                                      \
      NUQ_KERNEL(nuq_blas_##name##gemm_set_blks_size, set_block_sizes<T>),                                              \
      NUQ_KERNEL(nuq_blas_##name##gemm_get_bufs_size, get_buffer_sizes<T>),                                             \
      NUQ_KERNEL(nuq_blas_##name##gemm_mscale, scale<T>), NUQ_KERNEL(nuq_blas_x##name##gemm_par, multiply<T>),
const kernel_rows rows = {NUQ_SDCZ(, , )};
#undef K

// Without the descriptor, some processor branches tell their block sizes by name.
void get_block_info(const index_t*, const index_t*, const index_t*, index_t* mb, index_t* nb, index_t* kb, index_t* m_unroll,
                    index_t* n_unroll, index_t* k_unroll) {
  *mb = rows_of_block;
  *nb = columns_of_block;
  *kb = depth_of_block;
  *m_unroll = *n_unroll = *k_unroll = 1;
}
// One function serves all these names, since the sizes depend on neither type nor shape. They are
// the constants that the descriptor proposes.
const kernel_rows block_info = {
    NUQ_KERNEL(nuq_blas_dgemm_blk_info_0_brc, get_block_info),
    NUQ_KERNEL(nuq_blas_dgemm_blk_info_1_brc, get_block_info),
    NUQ_KERNEL(nuq_blas_sgemm_blk_info_bdz, get_block_info),
    NUQ_KERNEL(nuq_blas_dgemm_blk_info_bdz, get_block_info),
    NUQ_KERNEL(nuq_blas_zgemm_blk_info_bdz, get_block_info),
    NUQ_KERNEL(nuq_blas_sgemm_blk_info_hi_thr_bdz, get_block_info),
    NUQ_KERNEL(nuq_blas_dgemm_blk_info_hi_thr_bdz, get_block_info),
    NUQ_KERNEL(nuq_blas_zgemm_blk_info_hi_thr_bdz, get_block_info),
};

}  // namespace
}  // namespace nuq
