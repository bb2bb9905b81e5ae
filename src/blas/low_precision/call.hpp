/*
 * Keeps the arguments of a narrow matrix product in one record, so that threaded code can pass a
 * call around and cut it into blocks. An exported function goes through with_record, which builds
 * the record with integer_call or bfloat16_call and hands it to the routine given as a template
 * argument. The record holds pointers to sizes and factors instead of their values, so what they
 * point to must outlive it. run_kernel() multiplies all of C on the calling thread, its overload
 * with ranges just one block.
 */
#pragma once

#include "blas/exports.hpp"
#include "blas/gemm/call.hpp"
#include "blas/gemm/engine/records.hpp"
#include "blas/split.hpp"

// C := alpha * (op(A) + ao) * (op(B) + bo) + beta * C + co, the offsets being added to every element. Bfloat16 products have no
// offsets: theirs are zero.
namespace nuq {

template <class T>
inline constexpr bool is_integer_product = std::is_integral_v<typename elements<T>::c>;

// The interface that the loaded kernels of this product speak: 2, or an older one.
template <class T>
int kernel_interface() {
  // Integer and Bfloat16 kernels report their versions separately, so the answer for one says
  // nothing about the other.
  if constexpr (!is_low_precision<T>)
    return nuq_blas_get_kernel_api_version();
  else
    return is_integer_product<T> ? nuq_blas_get_ikernel_api_version() : nuq_blas_get_bkernel_api_version();
}

// The kernel on the calling thread.
inline constexpr detail::kernel_family<nuq_blas_xgemm_s8u8s32, nuq_blas_xgemm_s16s16s32, nuq_blas_xgemm_bf16bf16f32>
    xgemm_low_precision;

template <class T>
struct low_precision_call : gemm_call<T> {
  using typename gemm_call<T>::A;
  using typename gemm_call<T>::C;

  const char* offsetc;
  const A* ao;
  const A* bo;
  const C* co;

  offset_kind offset() const { return offset_code(offsetc); }
  // The offsets of the block of C that starts there.
  const C* offsets_at(index_t row, index_t column) const {
    // By row, co has an entry for each column of C, so a block that starts at column 8 reads from
    // co + 8; by column it is the starting row that counts. A single offset stays at co for every
    // block.
    return co + (offset() == offset_by_row ? column : offset() == offset_by_column ? row : 0);
  }

  void run_kernel() const {
    xgemm_low_precision(this->transa ? this->transa : "N", this->transb ? this->transb : "N", offsetc, this->m, this->n,
                        this->k, this->alpha, this->a, this->lda, ao, this->b, this->ldb, bo, this->beta, this->c, this->ldc,
                        co);
  }
  void run_kernel(range rows, range columns) const {
    if (rows.length < 1 || columns.length < 1) return;
    // The copy points at the lengths of rows and columns, which are parameters of this function,
    // so it mustn't be kept after the call.
    low_precision_call block = *this;
    block.m = &rows.length;
    block.n = &columns.length;
    block.a = this->a_row(rows.start);
    block.b = this->b_column(columns.start);
    block.c = this->c + rows.start + columns.start * *this->ldc;
    block.co = offsets_at(rows.start, columns.start);
    block.run_kernel();
  }
};

template <class T>
low_precision_call<T> integer_call(const char* transa, const char* transb, const char* offsetc, const index_t* m,
                                   const index_t* n, const index_t* k, const float* alpha, const typename elements<T>::a* a,
                                   const index_t* lda, const typename elements<T>::a* ao, const typename elements<T>::b* b,
                                   const index_t* ldb, const typename elements<T>::a* bo, const float* beta, int32_t* c,
                                   const index_t* ldc, const int32_t* co) {
  return {{transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, offsetc, ao, bo, co};
}
inline low_precision_call<bf16bf16f32> bfloat16_call(const char* transa, const char* transb, const index_t* m, const index_t* n,
                                                     const index_t* k, const float* alpha, const std::uint16_t* a,
                                                     const index_t* lda, const std::uint16_t* b, const index_t* ldb,
                                                     const float* beta, float* c, const index_t* ldc) {
  // Static, since the returned record points at them.
  static constexpr std::uint16_t no_offset = 0;
  static constexpr float no_offset_of_c = 0;
  return {{transa, transb, m, n, k, alpha, a, lda, b, ldb, beta, c, ldc}, "F", &no_offset, &no_offset, &no_offset_of_c};
}

template <class T, void (*routine)(const low_precision_call<T>&)>
void with_record(auto... arguments) {
  // The argument lists differ, 17 against 13, so the branch has to be chosen at compile time: the
  // other call wouldn't compile.
  if constexpr (is_integer_product<T>)
    routine(integer_call<T>(arguments...));
  else
    routine(bfloat16_call(arguments...));
}

}  // namespace nuq

// nuq_blas_gemm_s8u8s32 and its siblings call nuq::routine<T> with the call's record.
#define NUQ_EXPORT_LOW_PRECISION(suffix, routine)                                                                        \
  NUQ_EXPORT_AS(nuq_blas_gemm_s8u8s32##suffix, ::nuq::with_record<::nuq::s8u8s32, ::nuq::routine<::nuq::s8u8s32>>)       \
  NUQ_EXPORT_AS(nuq_blas_gemm_s16s16s32##suffix, ::nuq::with_record<::nuq::s16s16s32, ::nuq::routine<::nuq::s16s16s32>>) \
  NUQ_EXPORT_AS(nuq_blas_gemm_bf16bf16f32##suffix, ::nuq::with_record<::nuq::bf16bf16f32, ::nuq::routine<::nuq::bf16bf16f32>>)
