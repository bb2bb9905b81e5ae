/* The derivatives of a function of several variables, by central differences on several threads.
 *
 *   void f(int64_t* m, int64_t* n, double* x, double* values);      // m values, at the point x of n variables
 *   nuq_trs_djacobi(f, &n, &m, derivatives, x, &eps);               // with an eps such as 1e-6
 *
 * Column j of the m x n matrix has the derivatives with respect to variable j, which moves by eps times its value, or by eps
 * where it is smaller than that. Several threads call the function at once. */
#ifndef NUQ_JACOBIAN_H
#define NUQ_JACOBIAN_H

#include <nuq/export.h>

#include <stdint.h>

enum { NUQ_JACOBIAN_DONE = 1501, NUQ_JACOBIAN_INVALID = 1502, NUQ_JACOBIAN_NO_MEMORY = 1503 };

NUQ_FUNCTIONS_BEGIN

int nuq_trs_sjacobi(void (*function)(int64_t* m, int64_t* n, float* x, float* values), const int64_t* n, const int64_t* m,
                    float* derivatives, const float* x, const float* eps);
int nuq_trs_djacobi(void (*function)(int64_t* m, int64_t* n, double* x, double* values), const int64_t* n, const int64_t* m,
                    double* derivatives, const double* x, const double* eps);

/* The same for a function that also takes `context`, which may not be null. */
int nuq_trs_sjacobix(void (*function)(int64_t* m, int64_t* n, float* x, float* values, void* context), const int64_t* n,
                     const int64_t* m, float* derivatives, const float* x, const float* eps, void* context);
int nuq_trs_djacobix(void (*function)(int64_t* m, int64_t* n, double* x, double* values, void* context), const int64_t* n,
                     const int64_t* m, double* derivatives, const double* x, const double* eps, void* context);

NUQ_FUNCTIONS_END

#endif
