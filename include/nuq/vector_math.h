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

/* Runs a function over long vectors by giving a kernel a run of elements at a time, on one or
   several threads. The caller loads the library, looks up or writes a kernel, and picks the
   threader whose parameter list fits it. The numbers in the threader's name count inputs and
   outputs. Control then passes to the kernel, possibly on several threads at once, and the results
   land in the caller's vectors. Kernel and threader both return nothing, so a kernel has to report
   trouble in some other way. */
NUQ_FUNCTIONS_BEGIN

/* One vector in, one out. An I means that each vector has an increment. */
void nuq_vml_serv_threader_s_1i_1o(void (*kernel)(int n, const float* a, float* r), int n, const float* a, float* r, float cost,
                                   void* library);
/* The kernel's n is the length of its run, not that of the whole vector, and its pointers are
   already moved: a run that starts at element 500 gets a + 500 and r + 500. A kernel therefore
   cannot tell where it stands in the vector, and a result must depend only on the element at the
   same place. n goes by value as an int, unlike the 64-bit addresses of the BLAS headers. */
void nuq_vml_serv_threader_d_1i_1o(void (*kernel)(int n, const double* a, double* r), int n, const double* a, double* r,
                                   float cost, void* library);
/* dlsym returns a void*, so the compiler cannot check that a kernel's type letter and shape fit
   the threader. nuq_vml_kernel_cexp belongs here, nuq_vml_kernel_zexp with the z threader. */
void nuq_vml_serv_threader_c_1i_1o(void (*kernel)(int n, const nuq_cfloat* a, nuq_cfloat* r), int n, const nuq_cfloat* a,
                                   nuq_cfloat* r, float cost, void* library);
void nuq_vml_serv_threader_z_1i_1o(void (*kernel)(int n, const nuq_cdouble* a, nuq_cdouble* r), int n, const nuq_cdouble* a,
                                   nuq_cdouble* r, float cost, void* library);

void nuq_vml_serv_threader_s_1iI_1oI(void (*kernel)(int n, const float* a, int inca, float* r, int incr), int n, const float* a,
                                     int inca, float* r, int incr, float cost, void* library);
/* With positive increments a vector of n elements spans (n - 1) * inc + 1 places: 4 elements with
   an increment of 3 need 10. Work this out in 64 bits for long vectors, because the product may
   not fit an int even if both factors do. */
void nuq_vml_serv_threader_d_1iI_1oI(void (*kernel)(int n, const double* a, int inca, double* r, int incr), int n,
                                     const double* a, int inca, double* r, int incr, float cost, void* library);
/* An increment for a complex vector counts whole complex numbers, so 2 skips one number and not
   just an imaginary part. */
void nuq_vml_serv_threader_c_1iI_1oI(void (*kernel)(int n, const nuq_cfloat* a, int inca, nuq_cfloat* r, int incr), int n,
                                     const nuq_cfloat* a, int inca, nuq_cfloat* r, int incr, float cost, void* library);
void nuq_vml_serv_threader_z_1iI_1oI(void (*kernel)(int n, const nuq_cdouble* a, int inca, nuq_cdouble* r, int incr), int n,
                                     const nuq_cdouble* a, int inca, nuq_cdouble* r, int incr, float cost, void* library);

/* The same with results of another type: real ones from complex elements, and complex ones from real elements. */
void nuq_vml_serv_threader_c_1i_s_1o(void (*kernel)(int n, const nuq_cfloat* a, float* r), int n, const nuq_cfloat* a, float* r,
                                     float cost, void* library);
/* Fits nuq_vml_kernel_zabs: 3 + 4i gives 5. Results are half as wide as the elements, so r should
   not share memory with a. r[500] would lie on a[250], which may be part of another thread's run
   and still unread. */
void nuq_vml_serv_threader_z_1i_d_1o(void (*kernel)(int n, const nuq_cdouble* a, double* r), int n, const nuq_cdouble* a,
                                     double* r, float cost, void* library);
/* Fits nuq_vml_kernel_scis, where x = 0 gives 1 + 0i. r needs room for n complex numbers, twice
   the memory of a. Here too r must lie apart from a, as r[1] would cover a[2] and a[3] before they
   are read. */
void nuq_vml_serv_threader_s_1i_c_1o(void (*kernel)(int n, const float* a, nuq_cfloat* r), int n, const float* a, nuq_cfloat* r,
                                     float cost, void* library);
void nuq_vml_serv_threader_d_1i_z_1o(void (*kernel)(int n, const double* a, nuq_cdouble* r), int n, const double* a,
                                     nuq_cdouble* r, float cost, void* library);

/* inca counts complex numbers and incr real ones. Passing incr = 2 thus writes the absolute values
   into every other real place and leaves the places between them alone. */
void nuq_vml_serv_threader_c_1iI_s_1oI(void (*kernel)(int n, const nuq_cfloat* a, int inca, float* r, int incr), int n,
                                       const nuq_cfloat* a, int inca, float* r, int incr, float cost, void* library);
void nuq_vml_serv_threader_z_1iI_d_1oI(void (*kernel)(int n, const nuq_cdouble* a, int inca, double* r, int incr), int n,
                                       const nuq_cdouble* a, int inca, double* r, int incr, float cost, void* library);
void nuq_vml_serv_threader_s_1iI_c_1oI(void (*kernel)(int n, const float* a, int inca, nuq_cfloat* r, int incr), int n,
                                       const float* a, int inca, nuq_cfloat* r, int incr, float cost, void* library);
void nuq_vml_serv_threader_d_1iI_z_1oI(void (*kernel)(int n, const double* a, int inca, nuq_cdouble* r, int incr), int n,
                                       const double* a, int inca, nuq_cdouble* r, int incr, float cost, void* library);

/* One in, two out. */
void nuq_vml_serv_threader_s_1i_2o(void (*kernel)(int n, const float* a, float* r1, float* r2), int n, const float* a,
                                   float* r1, float* r2, float cost, void* library);
/* The shape of nuq_vml_kernel_dsincos, which gets both results from one pass over a. r1 and r2
   must be separate vectors of n elements, for the kernel fills both over the same run. */
void nuq_vml_serv_threader_d_1i_2o(void (*kernel)(int n, const double* a, double* r1, double* r2), int n, const double* a,
                                   double* r1, double* r2, float cost, void* library);
void nuq_vml_serv_threader_c_1i_2o(void (*kernel)(int n, const nuq_cfloat* a, nuq_cfloat* r1, nuq_cfloat* r2), int n,
                                   const nuq_cfloat* a, nuq_cfloat* r1, nuq_cfloat* r2, float cost, void* library);
void nuq_vml_serv_threader_z_1i_2o(void (*kernel)(int n, const nuq_cdouble* a, nuq_cdouble* r1, nuq_cdouble* r2), int n,
                                   const nuq_cdouble* a, nuq_cdouble* r1, nuq_cdouble* r2, float cost, void* library);

/* r1 and r2 may have different increments, and they can interleave in one array. With r1 = p, r2 =
   p + 1 and both increments 2, the results alternate as p[0], p[1], p[2], p[3], and no place is
   written twice. */
void nuq_vml_serv_threader_s_1iI_2oI(void (*kernel)(int n, const float* a, int inca, float* r1, int incr1, float* r2,
                                                    int incr2),
                                     int n, const float* a, int inca, float* r1, int incr1, float* r2, int incr2, float cost,
                                     void* library);
void nuq_vml_serv_threader_d_1iI_2oI(void (*kernel)(int n, const double* a, int inca, double* r1, int incr1, double* r2,
                                                    int incr2),
                                     int n, const double* a, int inca, double* r1, int incr1, double* r2, int incr2, float cost,
                                     void* library);
void nuq_vml_serv_threader_c_1iI_2oI(void (*kernel)(int n, const nuq_cfloat* a, int inca, nuq_cfloat* r1, int incr1,
                                                    nuq_cfloat* r2, int incr2),
                                     int n, const nuq_cfloat* a, int inca, nuq_cfloat* r1, int incr1, nuq_cfloat* r2, int incr2,
                                     float cost, void* library);
void nuq_vml_serv_threader_z_1iI_2oI(void (*kernel)(int n, const nuq_cdouble* a, int inca, nuq_cdouble* r1, int incr1,
                                                    nuq_cdouble* r2, int incr2),
                                     int n, const nuq_cdouble* a, int inca, nuq_cdouble* r1, int incr1, nuq_cdouble* r2,
                                     int incr2, float cost, void* library);

/* Two in, one out. */
void nuq_vml_serv_threader_s_2i_1o(void (*kernel)(int n, const float* a, const float* b, float* r), int n, const float* a,
                                   const float* b, float* r, float cost, void* library);
/* Both inputs move on together, so a run that starts at element 500 gets a + 500, b + 500 and r +
   500. Both vectors need n elements; a shorter one is not repeated. With nuq_vml_kernel_dmul, a =
   {2, 3} and b = {4, 5} give r = {8, 15}. */
void nuq_vml_serv_threader_d_2i_1o(void (*kernel)(int n, const double* a, const double* b, double* r), int n, const double* a,
                                   const double* b, double* r, float cost, void* library);
/* nuq_vml_kernel_cmul multiplies as complex numbers, not part by part: 2 + i times 1 + 3i is -1 +
   7i. */
void nuq_vml_serv_threader_c_2i_1o(void (*kernel)(int n, const nuq_cfloat* a, const nuq_cfloat* b, nuq_cfloat* r), int n,
                                   const nuq_cfloat* a, const nuq_cfloat* b, nuq_cfloat* r, float cost, void* library);
void nuq_vml_serv_threader_z_2i_1o(void (*kernel)(int n, const nuq_cdouble* a, const nuq_cdouble* b, nuq_cdouble* r), int n,
                                   const nuq_cdouble* a, const nuq_cdouble* b, nuq_cdouble* r, float cost, void* library);

/* The three increments are independent, which lets a row of a column-major matrix (increment lda)
   meet a plain vector (increment 1). */
void nuq_vml_serv_threader_s_2iI_1oI(void (*kernel)(int n, const float* a, int inca, const float* b, int incb, float* r,
                                                    int incr),
                                     int n, const float* a, int inca, const float* b, int incb, float* r, int incr, float cost,
                                     void* library);
void nuq_vml_serv_threader_d_2iI_1oI(void (*kernel)(int n, const double* a, int inca, const double* b, int incb, double* r,
                                                    int incr),
                                     int n, const double* a, int inca, const double* b, int incb, double* r, int incr,
                                     float cost, void* library);
void nuq_vml_serv_threader_c_2iI_1oI(void (*kernel)(int n, const nuq_cfloat* a, int inca, const nuq_cfloat* b, int incb,
                                                    nuq_cfloat* r, int incr),
                                     int n, const nuq_cfloat* a, int inca, const nuq_cfloat* b, int incb, nuq_cfloat* r,
                                     int incr, float cost, void* library);
void nuq_vml_serv_threader_z_2iI_1oI(void (*kernel)(int n, const nuq_cdouble* a, int inca, const nuq_cdouble* b, int incb,
                                                    nuq_cdouble* r, int incr),
                                     int n, const nuq_cdouble* a, int inca, const nuq_cdouble* b, int incb, nuq_cdouble* r,
                                     int incr, float cost, void* library);

/* A vector and a number b. */
void nuq_vml_serv_threader_s_cs_2i_s_1o(void (*kernel)(int n, const float* a, float b, float* r), int n, const float* a,
                                        float b, float* r, float cost, void* library);
/* b has the same value in each run and goes by value, so no thread shares it. It counts as an
   input, hence 2i. nuq_vml_kernel_dshift with b = 0.5 turns {1, 2} into {1.5, 2.5}. */
void nuq_vml_serv_threader_d_cd_2i_d_1o(void (*kernel)(int n, const double* a, double b, double* r), int n, const double* a,
                                        double b, double* r, float cost, void* library);
/* b is a complex number handed over by value, while the vectors go by address. A kernel of your
   own should thus take nuq_cfloat itself; a pointer or two separate floats would be another
   parameter list. */
void nuq_vml_serv_threader_c_cc_2i_c_1o(void (*kernel)(int n, const nuq_cfloat* a, nuq_cfloat b, nuq_cfloat* r), int n,
                                        const nuq_cfloat* a, nuq_cfloat b, nuq_cfloat* r, float cost, void* library);
void nuq_vml_serv_threader_z_cz_2i_z_1o(void (*kernel)(int n, const nuq_cdouble* a, nuq_cdouble b, nuq_cdouble* r), int n,
                                        const nuq_cdouble* a, nuq_cdouble b, nuq_cdouble* r, float cost, void* library);

/* b has no increment of its own: inca stands before it and belongs to a. The order in the kernel
   is n, a, inca, b, r, incr. */
void nuq_vml_serv_threader_s_cs_2iI_s_1oI(void (*kernel)(int n, const float* a, int inca, float b, float* r, int incr), int n,
                                          const float* a, int inca, float b, float* r, int incr, float cost, void* library);
void nuq_vml_serv_threader_d_cd_2iI_d_1oI(void (*kernel)(int n, const double* a, int inca, double b, double* r, int incr),
                                          int n, const double* a, int inca, double b, double* r, int incr, float cost,
                                          void* library);
void nuq_vml_serv_threader_c_cc_2iI_c_1oI(void (*kernel)(int n, const nuq_cfloat* a, int inca, nuq_cfloat b, nuq_cfloat* r,
                                                         int incr),
                                          int n, const nuq_cfloat* a, int inca, nuq_cfloat b, nuq_cfloat* r, int incr,
                                          float cost, void* library);
void nuq_vml_serv_threader_z_cz_2iI_z_1oI(void (*kernel)(int n, const nuq_cdouble* a, int inca, nuq_cdouble b, nuq_cdouble* r,
                                                         int incr),
                                          int n, const nuq_cdouble* a, int inca, nuq_cdouble b, nuq_cdouble* r, int incr,
                                          float cost, void* library);

/* Two vectors and four numbers. */
void nuq_vml_serv_threader_s_6i_1o(void (*kernel)(int n, const float* a, const float* b, float s1, float s2, float s3, float s4,
                                                  float* r),
                                   int n, const float* a, const float* b, float s1, float s2, float s3, float s4, float* r,
                                   float cost, void* library);
/* s1 to s4 are the same for the whole vector, while a and b change from element to element. With
   nuq_vml_kernel_dfraction, s1 = 4, s2 = 1, s3 = 1, s4 = 3, a = 2 and b = 3 give (4 * 2 + 1) / (1
   * 3 + 3) = 1.5. A divisor s3 * b + s4 of 0 is for the caller to avoid. */
void nuq_vml_serv_threader_d_6i_1o(void (*kernel)(int n, const double* a, const double* b, double s1, double s2, double s3,
                                                  double s4, double* r),
                                   int n, const double* a, const double* b, double s1, double s2, double s3, double s4,
                                   double* r, float cost, void* library);

/* The four numbers stand between incb and r, in the kernel as in the threader. They are floats by
   value, so a kernel written with double parameters does not fit and needs the d threader. */
void nuq_vml_serv_threader_s_6iI_1oI(void (*kernel)(int n, const float* a, int inca, const float* b, int incb, float s1,
                                                    float s2, float s3, float s4, float* r, int incr),
                                     int n, const float* a, int inca, const float* b, int incb, float s1, float s2, float s3,
                                     float s4, float* r, int incr, float cost, void* library);
/* Setting s3 = 0 and s4 = 1 makes the divisor 1 and leaves s1 * a + s2, but b and incb still have
   to describe a readable vector of n elements. With incb = 0 a single element would stand for all
   of b only if the kernel handles that increment. */
void nuq_vml_serv_threader_d_6iI_1oI(void (*kernel)(int n, const double* a, int inca, const double* b, int incb, double s1,
                                                    double s2, double s3, double s4, double* r, int incr),
                                     int n, const double* a, int inca, const double* b, int incb, double s1, double s2,
                                     double s3, double s4, double* r, int incr, float cost, void* library);

NUQ_FUNCTIONS_END

#endif
