/* Functions of long vectors on several threads. What a function computes is a kernel's work, which takes consecutive elements:
 * your own, or one of libnuq_vector_math.so.
 *
 *   void* library = dlopen("libnuq_vector_math.so", RTLD_NOW);
 *   void (*exponentials)(int, const double*, double*);
 *   *(void**)&exponentials = dlsym(library, "nuq_vml_kernel_dexp");
 *   nuq_vml_serv_threader_d_1i_1o(exponentials, n, x, y, 20, library);
 *
 * The last number but one is what an element costs, in about clock cycles: short and cheap vectors stay on the calling thread.
 * The library is always needed: it keeps each thread's state.
 *
 * Its kernels are nuq_vml_kernel_ with the type's letter (s, d, c, z) and exp, sincos (two results), mul (of two vectors) or
 * shift (adds a number); cabs and zabs; scis and dcis, for cos x + i sin x; sfraction and dfraction, for (s1 a + s2) / (s3 b +
 * s4). With an I at the end they take an increment after each vector. */
#ifndef NUQ_VECTOR_MATH_H
#define NUQ_VECTOR_MATH_H

#include <nuq/export.h>
#include <nuq/types.h>

/* The forms: inputs, outputs, and whether each vector has an increment. A is the type of the inputs, R that of the outputs. */
#define NUQ_ARGS_1i_1o(A, R) const A *a, R *r
#define NUQ_ARGS_1iI_1oI(A, R) const A *a, int inca, R *r, int incr
#define NUQ_ARGS_1i_2o(A, R) const A *a, R *r1, R *r2
#define NUQ_ARGS_1iI_2oI(A, R) const A *a, int inca, R *r1, int incr1, R *r2, int incr2
#define NUQ_ARGS_2i_1o(A, R) const A *a, const A *b, R *r
#define NUQ_ARGS_2iI_1oI(A, R) const A *a, int inca, const A *b, int incb, R *r, int incr
#define NUQ_ARGS_scalar(A, R) const A *a, A b, R *r
#define NUQ_ARGS_scalarI(A, R) const A *a, int inca, A b, R *r, int incr
#define NUQ_ARGS_6i_1o(A, R) const A *a, const A *b, A s1, A s2, A s3, A s4, R *r
#define NUQ_ARGS_6iI_1oI(A, R) const A *a, int inca, const A *b, int incb, A s1, A s2, A s3, A s4, R *r, int incr

/* X(name, form, A, R) */
#define NUQ_VML_EACH_FORM(X, t, T)        \
  X(t##_1i_1o, 1i_1o, T, T)               \
  X(t##_1iI_1oI, 1iI_1oI, T, T)           \
  X(t##_1i_2o, 1i_2o, T, T)               \
  X(t##_1iI_2oI, 1iI_2oI, T, T)           \
  X(t##_2i_1o, 2i_1o, T, T)               \
  X(t##_2iI_1oI, 2iI_1oI, T, T)           \
  X(t##_c##t##_2i_##t##_1o, scalar, T, T) \
  X(t##_c##t##_2iI_##t##_1oI, scalarI, T, T)
#define NUQ_VML_EACH_MIXED_FORM(X, t, T, u, U) \
  X(t##_1i_##u##_1o, 1i_1o, T, U)              \
  X(t##_1iI_##u##_1oI, 1iI_1oI, T, U)
#define NUQ_VML_THREADERS(X)                            \
  NUQ_VML_EACH_FORM(X, s, float)                        \
  NUQ_VML_EACH_FORM(X, d, double)                       \
  NUQ_VML_EACH_FORM(X, c, nuq_cfloat)                   \
  NUQ_VML_EACH_FORM(X, z, nuq_cdouble)                  \
  NUQ_VML_EACH_MIXED_FORM(X, c, nuq_cfloat, s, float)   \
  NUQ_VML_EACH_MIXED_FORM(X, z, nuq_cdouble, d, double) \
  NUQ_VML_EACH_MIXED_FORM(X, s, float, c, nuq_cfloat)   \
  NUQ_VML_EACH_MIXED_FORM(X, d, double, z, nuq_cdouble) \
  X(s_6i_1o, 6i_1o, float, float)                       \
  X(s_6iI_1oI, 6iI_1oI, float, float)                   \
  X(d_6i_1o, 6i_1o, double, double)                     \
  X(d_6iI_1oI, 6iI_1oI, double, double)

#define NUQ_VML_DECLARE(name, form, A, R)                                                                                   \
  NUQ_VISIBLE void nuq_vml_serv_threader_##name(void (*kernel)(int n, NUQ_ARGS_##form(A, R)), int n, NUQ_ARGS_##form(A, R), \
                                                float cost, void* library);

NUQ_EXTERN_C_BEGIN
NUQ_VML_THREADERS(NUQ_VML_DECLARE)
NUQ_EXTERN_C_END

#endif
