/* Fast Fourier transforms of complex and of real data, in one to eight dimensions:
 *
 *   nuq_dft_handle transform;
 *   DftCreateDescriptor_d_1d(&transform, NUQ_DFT_COMPLEX, 1024);
 *   DftSetValue(transform, NUQ_DFT_TRANSFORMS, 100);             // whatever differs from the defaults
 *   DftCommitDescriptor(transform);
 *   DftComputeForward(transform, data);                          // any number of times, from any number of threads
 *   DftFreeDescriptor(&transform);
 *
 * Every function returns a status, 0 for success. Forward: y(j) = sum of x(k) exp(-2 pi i j k / n); backward with the other
 * sign. Neither divides by n: that is what the scales are for. */
#ifndef NUQ_FFT_H
#define NUQ_FFT_H

#include <nuq/export.h>

#include <stdint.h>
#ifdef __cplusplus
#include <type_traits>
#endif

typedef struct nuq_dft_transform* nuq_dft_handle;
typedef struct nuq_dft_spread_line* nuq_dft_spread_handle;

/* Domains. The frequencies of reals are complex numbers, of which the first length / 2 + 1 along the first dimension are
 * stored, unless NUQ_DFT_STORAGE says that they are packed into reals. */
enum { NUQ_DFT_COMPLEX = 32, NUQ_DFT_REAL = 33 };

/* Settings, with the type of their value. Strides and distances count elements: complex or real ones, as the array has them.
 * They describe the array with the data (input of the forward transform) and the array with the frequencies (its output);
 * backward transforms go from the latter to the former. In place, a row of reals has room for 2 * (length / 2 + 1) of them. */
enum {
  NUQ_DFT_FORWARD_SCALE = 1,  /* double, 1 */
  NUQ_DFT_BACKWARD_SCALE = 2, /* double, 1 */
  NUQ_DFT_TRANSFORMS = 3,     /* int64_t, 1: how many transforms one call makes */
  NUQ_DFT_PLACEMENT = 4,      /* int, NUQ_DFT_IN_PLACE */
  NUQ_DFT_STORAGE = 5,        /* int, NUQ_DFT_COMPLEX_STORAGE: how the frequencies of reals are stored */
  NUQ_DFT_PACKED_FORMAT = 6,  /* int, NUQ_DFT_PACKED_WITH_ZEROS */
  NUQ_DFT_INPUT_STRIDES = 7,  /* const int64_t*, one for each dimension; without gaps */
  NUQ_DFT_OUTPUT_STRIDES = 8, /* likewise; in place that of complex data follows the input's */
  NUQ_DFT_INPUT_DISTANCE = 9, /* int64_t: from one transform to the next; without gaps */
  NUQ_DFT_OUTPUT_DISTANCE = 10,
  NUQ_DFT_USER_THREADS = 11, /* int, 1: above 1, as many threads of the caller compute at once, each call on its own */
  NUQ_DFT_THREAD_LIMIT = 26  /* int: the most threads that a call uses */
};

enum { NUQ_DFT_IN_PLACE = 43, NUQ_DFT_NOT_IN_PLACE = 44 };
enum { NUQ_DFT_COMPLEX_STORAGE = 39, NUQ_DFT_REAL_STORAGE = 40 };
/* Frequencies r(k) + i·s(k) of n reals as reals, in one or two dimensions; for odd n without the highest one:
 *   with zeros  r0 0 r1 s1 r2 s2 ... r(n/2) 0    n + 2 elements
 *   dense       r0 r1 s1 r2 s2 ... r(n/2)        n elements
 *   permuted    r0 r(n/2) r1 s1 r2 s2 ...        n elements */
enum { NUQ_DFT_PACKED_WITH_ZEROS = 54, NUQ_DFT_PACKED_DENSE = 55, NUQ_DFT_PACKED_PERMUTED = 56 };

NUQ_FUNCTIONS_BEGIN

/* The first dimension is the one whose elements follow each other: a[4][8] has the lengths {8, 4}. */
int64_t DftCreateDescriptor_s_1d(nuq_dft_handle* handle, int domain, int64_t length);
int64_t DftCreateDescriptor_d_1d(nuq_dft_handle* handle, int domain, int64_t length);
int64_t DftCreateDescriptor_s_md(nuq_dft_handle* handle, int domain, int64_t rank, const int64_t* lengths);
int64_t DftCreateDescriptor_d_md(nuq_dft_handle* handle, int domain, int64_t rank, const int64_t* lengths);
int64_t DftSetValue(nuq_dft_handle handle, int setting, ...);
int64_t DftCommitDescriptor(nuq_dft_handle handle);
/* The second array follows unless the transform works in place. Without that an input is never written to. */
int64_t DftComputeForward(nuq_dft_handle handle, void* input, ...);
int64_t DftComputeBackward(nuq_dft_handle handle, void* input, ...);
int64_t DftFreeDescriptor(nuq_dft_handle* handle);

enum {
  NUQ_DFT_NO_ERROR = 0,
  NUQ_DFT_NO_MEMORY = 1,
  NUQ_DFT_WRONG_SETTING = 2,
  NUQ_DFT_NO_ARRAY = 3,
  NUQ_DFT_NOT_COMMITTED = 4,
  NUQ_DFT_NO_MESSAGE = 5 /* processes can't reach each other */
};
/* Whether the status belongs to the class, one of these. */
int64_t DftErrorClass(int64_t status, int64_t error_class);
const char* DftErrorMessage(int64_t status);

/* One long line of complex numbers, spread over the processes of a communicator: an MPI_Comm of MPICH, or -1 for this process
 * alone. Process p of P has the elements from p * length / P on, and the same range of the frequencies afterwards. All
 * processes call each function together, and all get an error if one of them does.
 *
 * Nine steps send the line three times. Windows send it once and a quarter, with errors of 1e-13 of the largest result: for
 * forward transforms of doubles. Lengths that they can't take, which are no multiple of 16 P * P or shorter than 144 P * P, go
 * in nine steps. */
enum { NUQ_DFT_NINE_STEPS = 0, NUQ_DFT_WINDOWS = 1 };

int64_t DftCreateSpreadLine_s(nuq_dft_spread_handle* handle, int64_t length, int method, int32_t communicator);
int64_t DftCreateSpreadLine_d(nuq_dft_spread_handle* handle, int64_t length, int method, int32_t communicator);
int64_t DftComputeSpreadForward(nuq_dft_spread_handle handle, void* data);
int64_t DftComputeSpreadBackward(nuq_dft_spread_handle handle, void* data);
int64_t DftFreeSpreadLine(nuq_dft_spread_handle* handle);

NUQ_FUNCTIONS_END

/* The type that DftSetValue reads depends on the setting, and compilers convert nothing there. So numbers take this way: 2 is
 * as good as 2.0. Pointers go as they are. */
static inline int64_t nuq_dft_set_number(nuq_dft_handle handle, int setting, double value) {
  switch (setting) {
    case NUQ_DFT_FORWARD_SCALE:
    case NUQ_DFT_BACKWARD_SCALE: return DftSetValue(handle, setting, value);
    case NUQ_DFT_TRANSFORMS:
    case NUQ_DFT_INPUT_DISTANCE:
    case NUQ_DFT_OUTPUT_DISTANCE: return DftSetValue(handle, setting, (int64_t)value);
    default: return DftSetValue(handle, setting, (int)value);
  }
}
#ifdef __cplusplus
template <class Number, class = typename std::enable_if<std::is_arithmetic<Number>::value>::type>
int64_t DftSetValue(nuq_dft_handle handle, int setting, Number value) {
  return nuq_dft_set_number(handle, setting, static_cast<double>(value));
}
#else
#define DftSetValue(handle, setting, value)                                                                         \
  __extension__ _Generic((value), int64_t*: DftSetValue, const int64_t*: DftSetValue, default: nuq_dft_set_number)( \
      handle, setting, value)
#endif

#endif
