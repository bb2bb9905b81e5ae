/*
 * Gives the argument lists of BLAS kernels as function types that depend on the element type, so
 * that pointers and declarations of a whole family share one description. Most follow Fortran:
 * arguments go by address, and for each letter an int with its length stands at the end of the
 * list. The compact kernels take their arguments by value and have no lengths. A change to an
 * alias has to match the kernels behind it, as C symbols carry no argument types that a linker
 * could compare.
 */
#pragma once

#include "blas/kernels/shared/families.hpp"
#include "blas/low_precision.hpp"

// Records of the engine and of the older interface, which few users of this file look into.
namespace nuq {
// Incomplete types are enough here, because the signatures below only pass pointers to them. Who
// reads a field needs the definition.
struct blas_matrix;
struct buffer_info;
struct kernel_map;
struct thread_info;
template <class T> struct gemm_params;
template <class T> struct kernel_info;
template <class T> struct gemm_kernel_desc;
}  // namespace nuq

// The function types of the other BLAS kernels, by the same rules unless a family says otherwise.
namespace nuq::family {

// The result is double whatever T is: products of single precision numbers are summed up in
// double. sdsdot adds sb to such a sum and rounds only at the end.
template <class T> using dsdot_f = double(ints n, const T* x, ints incx, const T* y, ints incy);
template <class T> using sdsdot_f = float(ints n, const T* sb, const T* x, ints incx, const T* y, ints incy);
// a is overwritten with the length of the rotated vector. The cosine is real even for complex T,
// the sine is not.
template <class T> using rotg_f = void(T* a, T* b, real_of<T>* c, T* s);
// y1 is only read; d1, d2 and x1 are updated, and param receives a flag followed by the four
// elements of the matrix.
template <class T> using rotmg_f = void(T* d1, T* d2, T* x1, const T* y1, T* param);
// The sum of the absolute values of both parts, not the modulus: 3 - 4i gives 7, not 5.
template <class T> using cabs1_f = real_of<T>(const T* value);
// The source comes first here and in sctr: this one collects the listed elements of y into x, the
// other one spreads x over y.
template <class T> using gthr_f = void(ints nz, T* y, T* x, ints indx);
template <class T> using sctr_f = void(ints nz, const T* x, ints indx, T* y);
// Indices must be distinct, as a vectorised update may read an element before its earlier change
// is stored. With indices 2 and 5 and alpha = 3, y(2) grows by 3·x(1) and y(5) by 3·x(2).
template <class T> using axpyi_f = void(ints nz, const T* alpha, const T* x, ints indx, T* y);
template <class T> using doti_f = T(ints nz, const T* x, ints indx, const T* y);
// Compilers differ in how a function returns a complex number, so the result goes through a
// pointer ahead of the other arguments.
template <class T> using complex_doti_f = void(T* result, ints nz, const T* x, ints indx, const T* y);
template <class T> using roti_f = void(ints nz, T* x, ints indx, T* y, const T* c, const T* s);

// x and y have increments in place of leading dimensions, while the letters, beta and C stand as
// in gemm.
template <class T> using gemmger_f = void(letter transa, letter transb, ints m, ints n, const T* alpha, const T* x, ints incx,
                                          const T* y, ints incy, const T* beta, T* c, ints ldc, int, int);
// A is an array of real numbers and the vectors are complex, so A mustn't be passed as T.
template <class T> using mixed_gemv_f = void(letter trans, ints m, ints n, const T* alpha, const real_of<T>* a, ints lda,
                                             const T* x, ints incx, const T* beta, T* y, ints incy, int);
// One alpha and one beta serve both pairs of vectors. There is no letter, hence no length at the
// end.
template <class T> using gem2v_f = void(ints m, ints n, const T* alpha, const T* a, ints lda, const T* x1, ints incx1, const T* x2,
                                        ints incx2, const T* beta, T* y1, ints incy1, T* y2, ints incy2);
// Columns c1 to c2 of the stored triangle, counted from 1; flag 1 overwrites the positions of `out` that they reach.
template <class T> using symv_kernel_f = void(letter uplo, ints n, ints c1, ints c2, const T* alpha, const T* a, ints lda,
                                              const T* xs, ints flag, T* out, int);
// A packed triangle has no leading dimension: its columns follow each other without gaps, n(n+1)/2
// elements in all, 10 for n = 4.
template <class T> using spmv_f = void(letter uplo, ints n, const T* alpha, const T* ap, const T* x, ints incx, const T* beta, T* y,
                                       ints incy, int);
// Only one triangle's band is stored, the diagonal and k others, so lda is at least k + 1.
template <class T> using sbmv_f = void(letter uplo, ints n, ints k, const T* alpha, const T* a, ints lda, const T* x, ints incx,
                                       const T* beta, T* y, ints incy, int);
// The band takes kl + ku + 1 rows of storage, which is the least lda: 4 for kl = 1 and ku = 2.
template <class T> using gbmv_f = void(letter trans, ints m, ints n, ints kl, ints ku, const T* alpha, const T* a, ints lda,
                                       const T* x, ints incx, const T* beta, T* y, ints incy, int);
// Alpha is real, since a complex factor would make the diagonal complex and the result no longer
// Hermitian. The same holds for hpr.
template <class T> using her_f = void(letter uplo, ints n, const real_of<T>* alpha, const T* x, ints incx, T* a, ints lda, int);
template <class T> using syr_in_thread_f = void(letter uplo, ints block, const T* alpha, const T* x, ints incx, T* a, ints lda,
                                                ints offset, int);
template <class T> using syr2_in_thread_f = void(letter uplo, ints block, const T* alpha, const T* x, ints incx, const T* y,
                                                 ints incy, T* a, ints lda, ints offset, int);
template <class T> using hpr_f = void(letter uplo, ints n, const real_of<T>* alpha, const T* x, ints incx, T* ap, int);
template <class T> using spr2_f = void(letter uplo, ints n, const T* alpha, const T* x, ints incx, const T* y, ints incy, T* ap, int);
// `block` entries of op(A)·xc into x.
template <class T> using trmv_in_thread_f = void(letter uplo, letter trans, letter diag, ints length, const T* a, ints lda, T* x,
                                                 ints incx, ints block, const T* xc, int, int, int);
// x is both input and result, which is why there is neither beta nor y as in sbmv.
template <class T> using tbmv_f = void(letter uplo, letter trans, letter diag, ints n, ints k, const T* a, ints lda, T* x, ints incx,
                                       int, int, int);

// A is real, everything else complex.
template <class T> using mixed_gemm_f = void(letter transa, letter transb, ints m, ints n, ints k, const T* alpha,
                                             const real_of<T>* a, ints lda, const T* b, ints ldb, const T* beta, T* c, ints ldc, int,
                                             int);
// The packed triangle has order m when it stands on the left and n on the right. B is overwritten
// with the product.
template <class T> using ptrmm_f = void(letter side, letter uplo, letter transa, letter diag, ints m, ints n, const T* alpha,
                                        const T* ap, T* b, ints ldb, int, int, int, int);
// The two untyped addresses stand between ldc and the lengths, because the lengths have to stay
// last.
template <class T> using gemm_internal_f = void(letter transa, letter transb, ints m, ints n, ints k, const T* alpha, const T* a,
                                                ints lda, const T* b, ints ldb, const T* beta, T* c, ints ldc, void*, void*, int,
                                                int);
// Unlike gemm_internal this one returns a value, takes pack_code by value and names the type of
// its descriptor.
template <class T> using gemm_par_f = index_t(letter transa, letter transb, ints m, ints n, ints k, const T* alpha, const T* a,
                                              ints lda, const T* b, ints ldb, const T* beta, T* c, ints ldc, index_t pack_code,
                                              gemm_kernel_desc<T>* desc, int, int);

// Alpha and beta are float whatever the elements are. The offsets ao and bo are untyped, so the
// compiler can't notice an address of the wrong width; only co is checked against the elements of
// C.
template <class T> using low_gemm_f = void(letter transa, letter transb, letter offsetc, ints m, ints n, ints k, const float* alpha,
                                           const typename elements<T>::a* a, ints lda, const void* ao,
                                           const typename elements<T>::b* b, ints ldb, const void* bo, const float* beta,
                                           typename elements<T>::c* c, ints ldc, const typename elements<T>::c* co, int,
                                           int, int);
// The 16-bit numbers travel as plain bit patterns in std::uint16_t, while scalars and result are
// float. T has no influence on the type.
template <class T> using gemv_bf16_f = void(letter trans, ints m, ints n, const float* alpha, const std::uint16_t* a, ints lda,
                                            const std::uint16_t* x, ints incx, const float* beta, float* y, ints incy, int);
// The last address-wide argument goes by value: 1 when the caller has exchanged the operands.
template <class T> using gemv_s8u8_f = void(letter trans, letter offsetc, ints m, ints n, const float* alpha, const void* a, ints lda,
                                            const void* ao, const void* x, ints incx, const void* bo, const float* beta,
                                            std::int32_t* y, ints incy, const std::int32_t* co, index_t swapped, int, int);
// Alpha is given at packing and has the scalar type, whereas source and packed block are untyped
// for all element types.
template <class T> using gemm_pack_f = void(letter identifier, letter trans, ints m, ints n, ints k, const scalar_of<T>* alpha,
                                            const void* source, ints ld, void* packed, ints ldp, int, int);
template <class T> using pack_size_f = index_t(letter identifier, ints m, ints n, ints k, int);
template <class T> using gemm_free_f = void(void* packed);

// Options are integers instead of letters and T's scalars go by value. The matrices are passed as
// real numbers even for complex T, because the compact format keeps real and imaginary parts in
// separate groups.
template <class T> using gemm_compact_f = void(int layout, int transa, int transb, index_t m, index_t n, index_t k, T alpha,
                                               const real_of<T>* a, index_t lda, const real_of<T>* b, index_t ldb, T beta,
                                               real_of<T>* c, index_t ldc, int format, index_t count);
// A is only read and B is overwritten with the solution.
template <class T> using trsm_compact_f = void(int layout, int side, int uplo, int transa, int diag, index_t m, index_t n, T alpha,
                                               const real_of<T>* a, index_t lda, real_of<T>* b, index_t ldb, int format,
                                               index_t count);
// Here a is an array of pointers, one for each matrix, while ap is one block for them all.
// geunpack_compact_f goes the other way, so const moves from the matrices to ap.
template <class T> using gepack_compact_f = void(int layout, index_t rows, index_t columns, const real_of<T>* const* a, index_t lda,
                                                 real_of<T>* ap, index_t ldap, int format, index_t count);
template <class T> using geunpack_compact_f = void(int layout, index_t rows, index_t columns, real_of<T>* const* a, index_t lda,
                                                   const real_of<T>* ap, index_t ldap, int format, index_t count);

// The map is written here and only read by the two types that follow, so this call has to come
// first.
template <class T> using map_thread_f = void(const thread_info* thread, kernel_map* map);
template <class T> using kernel_info_f = void(const gemm_params<T>* params, const blas_matrix* a, const blas_matrix* b,
                                              const blas_matrix* c, const kernel_map* map, kernel_info<T>* info);
template <class T> using buffers_f = void(const blas_matrix* a, const blas_matrix* b, const kernel_map* map, buffer_info* buffer);

template <class T> using desc_f = void(gemm_kernel_desc<T>* desc);
// T doesn't appear in such a type, so the aliases for float and double are the same type and a
// mix-up compiles without complaint.
template <class T> using get_kernel_f = index_t(void*, void*);
template <class T> using get_bufs_f = index_t(void*, void*, void*);
// Block sizes go in by value and come back through pointers in get_blocks_f; both work on the same
// descriptor.
template <class T> using set_blocks_f = void(index_t mb, index_t nb, index_t kb, gemm_kernel_desc<T>* desc);
template <class T> using get_blocks_f = void(index_t* mb, index_t* nb, index_t* kb, gemm_kernel_desc<T>* desc);
template <class T> using bufs_size_f = index_t(index_t code, index_t type, index_t* m, index_t* n, index_t* k,
                                                        gemm_kernel_desc<T>* desc);
template <class T> using mscale_f = void(ints m, ints n, const T* beta, T* c, ints ldc);
// This and the next three differ only in the number of arguments: seven, eight or nine addresses,
// and nine with an int. That number is all the compiler can check.
template <class T> using copy_panel_f = void(void*, void*, void*, void*, void*, void*, void*);
template <class T> using mixed_bufs_f = void(void*, void*, void*, void*, void*, void*, void*, void*);
template <class T> using copy_3m_f = void(void*, void*, void*, void*, void*, void*, void*, void*, void*);
template <class T> using mixed_copy_f = void(void*, void*, void*, void*, void*, void*, void*, void*, void*, int);
// Three sizes go in, and six results come back through pointers: block sizes first, then the
// unrolling along each dimension.
template <class T> using block_info_f = void(ints m, ints n, ints k, index_t* mb, index_t* nb, index_t* kb, index_t* m_unroll,
                                             index_t* n_unroll, index_t* k_unroll);

// The handle is written through its address. Alpha and beta are needed already at creation,
// because the generated code depends on their values.
template <class T> using jit_create_layout_f = index_t(void** handle, letter layout, letter transa, letter transb, ints m, ints n,
                                                       ints k, const T* alpha, ints lda, ints ldb, const T* beta, ints ldc, int, int,
                                                       int);
template <class T> using jit_create_f = index_t(void** handle, letter transa, letter transb, ints m, ints n, ints k, const T* alpha,
                                                ints lda, ints ldb, const T* beta, ints ldc, int, int);
// Sizes, leading dimensions and scalars are fixed in the generated code, so a call passes just the
// handle and three matrices.
template <class T> using jit_kernel_f = void(void* handle, T* a, T* b, T* c);
// Returns the function, not a result. The handle is still the first argument of each call through
// that pointer.
template <class T> using jit_pointer_f = jit_kernel_f<T>*(const void* handle);
// Releases the generated code as well, so a pointer obtained from the handle mustn't be called
// afterwards.
template <class T> using jit_destroy_f = index_t(void* handle);

}  // namespace nuq::family
