/*
 * Writes an operand into the caller's buffer, either as a plain matrix or as panels cut for the
 * kernels, and records the choice in the buffer's header. The pack function decides by kernel
 * interface, processor, threads and shape, while the v1 exports go straight to pack_plain. For
 * panels, product_of makes up a call with one operand, from which the kernels, the block sizes and
 * the layout follow before threads fill the blocks.
 */
#include "blas/packed/panels.hpp"
#include "blas/packed/plain.hpp"
#include "threading/processor.hpp"

// Packs an operand once, for any number of products.
namespace nuq::packed {
namespace {

// Small and thin products are multiplied faster from a plain matrix.
template <class T>
bool suits_plain_format(const pack_call<T>& p, int cpu_class, index_t threads) {
  if (is_low_precision<T> || (cpu_class != processor::avx2 && cpu_class != processor::avx512)) return false;
  constexpr index_t large = 8192 / sizeof(T);
  const index_t m = *p.m, n = *p.n, k = *p.k;
  const auto two_or_four = [](index_t length) { return length == 2 || length == 4; };
  if (m == 1 || n == 1) return true;
  // The side that the packed operand lacks is treated apart when it is 2 or 4. For A of 1000 x 50,
  // n = 5 gives the plain format, but n = 4 goes on to the tests below and ends with panels.
  if (threads == 1) {
    if (m < 8 && !p.is_a() && two_or_four(m)) {
      if (n < 8) return true;
    } else if (m < 8 && (n <= large || k <= large)) {
      return true;
    } else if (n < 8 && !(p.is_a() && two_or_four(n)) && (m <= large || k <= large)) {
      return true;
    }
  }
  const bool deep = m <= 378 && n <= 378 && k >= 378 * threads;
  const bool tall_and_deep = m >= 96 * threads && k >= 96 * threads;
  // With 4 threads and m = n = k = 100 no test holds, so the matrix stays plain; m = 200 exceeds
  // 128 while n and k exceed 4, which means panels.
  return !deep && !tall_and_deep && !((m > 128 || n > 128) && n > threads && k > threads);
}

// The product that the operand is for, as far as it is known.
template <class T>
product_call<T> product_of(const pack_call<T>& p) {
  // Static, because the returned record keeps its address.
  static constexpr scalar_of<T> one = 1;
  // Only one operand exists, so its leading dimension can stand for both; C has a shape but no
  // memory.
  gemm_call<T> g{nullptr, nullptr, p.m, p.n, p.k, p.alpha, nullptr, p.ld, nullptr, p.ld, &one, nullptr, p.m};
  if (p.is_a()) {
    g.transa = p.trans;
    g.a = static_cast<const typename elements<T>::a*>(p.source);
  } else {
    g.transb = p.trans;
    g.b = static_cast<const typename elements<T>::b*>(p.source);
  }
  if constexpr (is_low_precision<T>)
    return {g, "F", nullptr, nullptr, nullptr};
  else
    return g;
}

template <class T>
void pack_panels(const pack_call<T>& p, int cpu_class, int threads) {
  const product_call<T> g = product_of(p);
  const blas_matrix a = operand_a(g), b = operand_b(g), c = operand_c(g);
  packed_kernels<T> kernels(g, a, b, c, threads);
  const bool is_a = p.is_a();
  const index_t length = is_a ? *p.m : *p.n, k = *p.k;
  stored_panels packed(kernels, is_a, p.buffer, length, k);
  packed.head->kind = format::panels;
  packed.head->blocks = choose_blocks({*p.m, *p.n, k}, is_low_precision<T>, cpu_class, threads, kernels.info.map,
                                      {kernels.buffer.mb, kernels.buffer.nb, kernels.buffer.kb});
  const block_sizes& block = packed.head->blocks.block;
  // Must come before panel(), which divides by the block length that this constructor of
  // stored_panels leaves unset.
  packed.set_block(block.kb);
  const index_t step = is_a ? block.mb : block.nb, steps = quotient_up(length, step);
  // Tiles run along the length first, then through the blocks of k. With length 1000, step 300, k
  // 500 and kb 256 there are 4 steps and 8 tiles; tile 5 starts at column 300 and row 256, and has
  // 300 columns and 244 rows.
  run_parts(threads, steps * quotient_up(k, block.kb), [&](index_t tile) {
    const range columns = clipped(tile % steps * step, step, length), rows = clipped(tile / steps * block.kb, block.kb, k);
    const blas_matrix target = packed.panel(rows, columns);
    if (is_a) {
      const blas_matrix source = block_of(a, columns.start, rows.start, columns.length, rows.length);
      // Alpha has to go in here, since gemm_compute later multiplies by 1.
      kernels.info.pack_a(&source, &target, g.alpha, &detail::zero_word, nullptr);
    } else {
      const blas_matrix source = block_of(b, rows.start, columns.start, rows.length, columns.length);
      kernels.info.pack_b(&source, &target, g.alpha, &detail::zero_word, nullptr);
    }
  });
  packed.head->operand = is_a ? 0 : 1;
}

template <class T>
void pack(const pack_call<T>& p) {
  if (kernel_interface<T>() != 2) return pack_plain(p);
  if (!p.is_a() && !same_letter(p.identifier, 'B')) return;
  // At least 1, as choose_blocks could otherwise divide a side into 0 parts.
  const int cpu_class = nuq_serv_cpu_detect(), threads = std::max(threads_for(p), 1);
  if (suits_plain_format(p, cpu_class, threads)) return pack_plain(p);
  pack_panels(p, cpu_class, threads);
}

template <class T, void (*routine)(const pack_call<T>&)>
void with_record(auto... arguments) {
  // Arguments fill pack_call by position, so exported functions must take them in the order of its
  // fields.
  routine({arguments...});
}

template <class T, void (*routine)(const pack_call<T>&)>
void with_record_without_alpha(const char* identifier, const char* trans, const index_t* m, const index_t* n, const index_t* k,
                               const void* source, const index_t* ld, void* packed) {
  constexpr float alpha = 1;
  routine({identifier, trans, m, n, k, &alpha, source, ld, packed});
}

}  // namespace
}  // namespace nuq::packed

#define NUQ_EXPORT_PACK(name, T, take)                                              \
  NUQ_EXPORT_AS(nuq_blas_##name##_pack, nuq::packed::take<T, nuq::packed::pack<T>>) \
  NUQ_EXPORT_AS(nuq_blas_##name##_pack_v1, nuq::packed::take<T, nuq::packed::pack_plain<T>>)
NUQ_EXPORT_PACK(sgemm, float, with_record)
NUQ_EXPORT_PACK(dgemm, double, with_record)
NUQ_EXPORT_PACK(gemm_s8u8s32, nuq::s8u8s32, with_record_without_alpha)
NUQ_EXPORT_PACK(gemm_s16s16s32, nuq::s16s16s32, with_record_without_alpha)
NUQ_EXPORT_PACK(gemm_bf16bf16f32, nuq::bf16bf16f32, with_record_without_alpha)
