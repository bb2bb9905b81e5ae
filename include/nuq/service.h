/* Thread settings, thread-count queries, replaceable handlers, a line about a call, and clean-up of the threading layer. */
#ifndef NUQ_SERVICE_H
#define NUQ_SERVICE_H

#include <nuq/export.h>

#include <stdint.h>

NUQ_FUNCTIONS_BEGIN

enum { NUQ_DOMAIN_ALL = 0, NUQ_DOMAIN_BLAS = 1, NUQ_DOMAIN_FFT = 2, NUQ_DOMAIN_VML = 3, NUQ_DOMAIN_ZARELO = 4 };

/* Settings. The environment is read at the first query and fills what was not set before; a count that is no number is 1:
 *   NUQ_NUM_THREADS=8  NUQ_DOMAIN_NUM_THREADS="NUQ_DOMAIN_BLAS=4, NUQ_DOMAIN_FFT=2"  NUQ_DYNAMIC=false  NUQ_NUM_STRIPES=2
 *   NUQ_MPI_PPN=4 (message-passing processes on this machine, where their launcher doesn't tell) */
void nuq_serv_set_num_threads(int count);
int nuq_serv_domain_set_num_threads(int count, int domain); /* 1 when taken, 0 when refused */
/* For the calling thread, above all other settings; 0 for none. Returns the previous value, to be restored. */
int nuq_serv_set_num_threads_local(int count);
/* On as a rule: never more threads than the cores that other programs leave, one in parallel regions. Dense matrix results may
 * then differ in last bits. */
void nuq_serv_set_dynamic(int flag);
void nuq_serv_set_num_stripes(int count); /* rows of the grid in which threads share a product; 0: as it suits */
void nuq_serv_mpi_safe(int flag);         /* 1: message passing bears threads; otherwise calls use one */
int nuq_serv_mpi_get_ppn(void);           /* message-passing processes on this machine, -1 when unknown */

/* Queries: the threads that a call may use, the settings, the machine. */
int nuq_serv_get_max_threads(void);
int nuq_serv_domain_get_max_threads(int domain);
int nuq_serv_get_dynamic(void);
int nuq_serv_get_num_stripes(void);
int nuq_serv_get_ncpus(void); /* packages */
int nuq_serv_get_ncorespercpu(void);
int nuq_serv_get_ht(void);
int nuq_serv_get_nlogicalcores(void);
int nuq_serv_omp_in_parallel(void);
int nuq_serv_get_thread_layer(void);

/* Handlers, described below. A setter returns the one that it replaces; an `_interface` setter only fills an empty slot. */
typedef void (*nuq_xerbla_handler)(const char* name, const int64_t* code, int name_length);
typedef int (*nuq_progress_handler)(const void* first, const void* second, const char* stage, int stage_length);
typedef int (*nuq_zarelo_pivot_handler)(const void* first, double* pivot, const double* eps);

void nuq_serv_xerbla(const char* name, const int64_t* code, int name_length);
void nuq_serv_default_xerbla(const char* name, const int64_t* code, int name_length);
nuq_xerbla_handler nuq_serv_set_xerbla(nuq_xerbla_handler handler);
void nuq_serv_set_xerbla_interface(nuq_xerbla_handler handler);
int nuq_serv_check_ptr(const void* pointer, const char* name);
int nuq_serv_check_ptr_and_warn(const void* pointer, const char* name);
int nuq_serv_progress(const void* first, const void* second, const char* stage, int stage_length);
int nuq_serv_default_progress(const void* first, const void* second, const char* stage, int stage_length);
nuq_progress_handler nuq_serv_set_progress(nuq_progress_handler handler);
void nuq_serv_set_progress_interface(nuq_progress_handler handler);
int nuq_serv_zarelo_pivot(const void* first, double* pivot, const double* eps);
int nuq_serv_default_zarelo_pivot(const void* first, double* pivot, const double* eps);
nuq_zarelo_pivot_handler nuq_serv_set_zarelo_pivot(nuq_zarelo_pivot_handler handler);
void nuq_serv_set_zarelo_pivot_interface(nuq_zarelo_pivot_handler handler);

/* Prints a line about a call that you timed; the library never does. interface_code: 1 for 32-bit integers, 2 for 64, or 0. */
void nuq_serv_print_verbose_info(int interface_code, const char* call_text, double seconds);
int nuq_serv_thr_register_cleanup(void (*function)(void*), void* argument);
/* Work arrays stay for the next calls; what nobody has used for some seconds goes back to the system. This gives them back at
 * once, after it has run the functions that were registered. */
void nuq_serv_thr_cleanup(void);

NUQ_FUNCTIONS_END

/* What handlers are told. Names come with their length, without an end mark; a null handler brings back the built-in one.
 *   xerbla:   a routine, such as DGETRF, refuses argument number `code`, or lacks memory: 1089. The built-in one prints that
 *   progress: `first` points to an int, the thread, `second` to one, the columns that are factored, in the solver per cent.
 *             The factorization stops when the answer isn't 0: info is -1002, the solver's error NUQ_PDS_STOPPED
 *   pivot:    a pivot no larger than eps is to be replaced; `first` points to it. 1: `pivot` is to take its place */

#endif
