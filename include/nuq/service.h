/* Thread settings, thread-count queries, replaceable handlers, verbose report and clean-up of the threading layer. */
#ifndef NUQ_SERVICE_H
#define NUQ_SERVICE_H

#include <nuq/export.h>

#include <stdint.h>

NUQ_EXTERN_C_BEGIN

enum { NUQ_DOMAIN_ALL = 0, NUQ_DOMAIN_BLAS = 1, NUQ_DOMAIN_FFT = 2, NUQ_DOMAIN_VML = 3, NUQ_DOMAIN_ZARELO = 4 };

/* Settings. A value set before the first query wins over the environment; one set later replaces it. */
NUQ_VISIBLE void nuq_serv_set_num_threads(int count);
NUQ_VISIBLE int nuq_serv_domain_set_num_threads(int count, int domain); /* 1 when taken, 0 when refused */
NUQ_VISIBLE int nuq_serv_set_num_threads_local(int count); /* for the calling thread; returns its previous value */
NUQ_VISIBLE void nuq_serv_set_dynamic(int flag);
NUQ_VISIBLE void nuq_serv_set_num_stripes(int count);
NUQ_VISIBLE void nuq_serv_mpi_safe(int flag);
NUQ_VISIBLE int nuq_serv_mpi_get_ppn(void);

/* Queries. */
NUQ_VISIBLE int nuq_serv_get_max_threads(void);
NUQ_VISIBLE int nuq_serv_domain_get_max_threads(int domain);
NUQ_VISIBLE int nuq_serv_get_dynamic(void);
NUQ_VISIBLE int nuq_serv_get_num_stripes(void);
NUQ_VISIBLE int nuq_serv_get_ncpus(void);
NUQ_VISIBLE int nuq_serv_get_ncorespercpu(void);
NUQ_VISIBLE int nuq_serv_get_ht(void);
NUQ_VISIBLE int nuq_serv_get_nlogicalcores(void);
NUQ_VISIBLE int nuq_serv_omp_in_parallel(void);
NUQ_VISIBLE int nuq_serv_get_thread_layer(void);

/* Handlers. A setter returns the handler that it replaces; an `_interface` setter only fills an empty slot. */
typedef void (*nuq_xerbla_handler)(const char* name, const int64_t* code, int name_length);
typedef int (*nuq_progress_handler)(const void* first, const void* second, const char* stage, int stage_length);
typedef int (*nuq_zarelo_pivot_handler)(const void* first, double* pivot, const double* eps);

NUQ_VISIBLE void nuq_serv_xerbla(const char* name, const int64_t* code, int name_length);
NUQ_VISIBLE void nuq_serv_default_xerbla(const char* name, const int64_t* code, int name_length);
NUQ_VISIBLE nuq_xerbla_handler nuq_serv_set_xerbla(nuq_xerbla_handler handler);
NUQ_VISIBLE void nuq_serv_set_xerbla_interface(nuq_xerbla_handler handler);
NUQ_VISIBLE int nuq_serv_check_ptr(const void* pointer, const char* name);
NUQ_VISIBLE int nuq_serv_check_ptr_and_warn(const void* pointer, const char* name);
NUQ_VISIBLE int nuq_serv_progress(const void* first, const void* second, const char* stage, int stage_length);
NUQ_VISIBLE int nuq_serv_default_progress(const void* first, const void* second, const char* stage, int stage_length);
NUQ_VISIBLE nuq_progress_handler nuq_serv_set_progress(nuq_progress_handler handler);
NUQ_VISIBLE void nuq_serv_set_progress_interface(nuq_progress_handler handler);
NUQ_VISIBLE int nuq_serv_zarelo_pivot(const void* first, double* pivot, const double* eps);
NUQ_VISIBLE int nuq_serv_default_zarelo_pivot(const void* first, double* pivot, const double* eps);
NUQ_VISIBLE nuq_zarelo_pivot_handler nuq_serv_set_zarelo_pivot(nuq_zarelo_pivot_handler handler);
NUQ_VISIBLE void nuq_serv_set_zarelo_pivot_interface(nuq_zarelo_pivot_handler handler);

/* Verbose report and clean-up. */
NUQ_VISIBLE void nuq_serv_print_verbose_info(int interface_code, const char* call_text, double seconds);
NUQ_VISIBLE int nuq_serv_thr_register_cleanup(void (*function)(void*), void* argument);
NUQ_VISIBLE void nuq_serv_thr_cleanup(void);

NUQ_EXTERN_C_END

#endif
