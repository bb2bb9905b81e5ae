/* What the core layer offers to the threading layer, the kernel library and itself: memory, processor detection, kernel
 * loading, locks, work splitting, messages and bounded text functions. Both sides of every call compile against it. */
#ifndef NUQ_CORE_SERVICES_H
#define NUQ_CORE_SERVICES_H

#include <nuq/export.h>

#include <stdarg.h>
#include <stddef.h>
#include <stdint.h>

NUQ_EXTERN_C_BEGIN

/* Memory. One allocator serves both name pairs: a block may be released through either, 0 bytes give a block, null may be
 * released. A null result means that memory ran out. */
NUQ_VISIBLE void* nuq_serv_allocate(size_t bytes, size_t alignment);
NUQ_VISIBLE void nuq_serv_deallocate(void* block);
NUQ_VISIBLE void* nuq_serv_malloc(size_t bytes, size_t alignment);
NUQ_VISIBLE void* nuq_serv_calloc(size_t count, size_t size, size_t alignment);
NUQ_VISIBLE void* nuq_serv_realloc(void* block, size_t bytes);
NUQ_VISIBLE void nuq_serv_free(void* block);
NUQ_VISIBLE size_t nuq_serv_block_size(const void* block);
NUQ_VISIBLE int nuq_serv_get_fast_mm_status(void); /* 0: freed blocks are kept for the next call */
NUQ_VISIBLE void nuq_core_release_memory(void);    /* what is kept, and what the calling thread keeps for itself */
NUQ_VISIBLE void* nuq_serv_jit_alloc(size_t bytes, size_t alignment);
NUQ_VISIBLE void nuq_serv_jit_free(void* region, size_t bytes);
NUQ_VISIBLE int nuq_serv_jit_set_exec(void* region, size_t bytes, int executable); /* nonzero on success */

/* Processor. */
NUQ_VISIBLE int nuq_serv_cpu_detect(void); /* class: 3 mc3, 4 avx, 5 avx2, 7 avx512 */
NUQ_VISIBLE int nuq_serv_orvex_cpu(void);  /* 1 on every processor that has a kernel branch */
NUQ_VISIBLE int nuq_serv_cpuiszen(void);
NUQ_VISIBLE int nuq_serv_cpuisbulldozer(void);
NUQ_VISIBLE int nuq_serv_cpuisitbarcelona(void);
NUQ_VISIBLE int nuq_serv_cpuisqxm(void);
NUQ_VISIBLE int nuq_serv_cpuhasruz(void);
/* Has the processor the instructions of that class, whatever a test has forced? */
NUQ_VISIBLE int nuq_core_runs_class(int cpu_class);
NUQ_VISIBLE int64_t nuq_serv_get_cache_size(int level); /* bytes of one cache of that level; 0: of the last level */
NUQ_VISIBLE uint64_t nuq_serv_check_fast_memory_size(void); /* bytes of fast on-package memory, 0 without */
NUQ_VISIBLE double nuq_serv_get_max_cpu_frequency(void);    /* GHz, 0 where the system doesn't tell */
/* What this process may use now: its affinity mask and its container's share of processor time count. Each at least 1. */
NUQ_VISIBLE void nuq_serv_cpu_topology(int* packages, int* physical, int* logical);

/* Kernel libraries. */
NUQ_VISIBLE void nuq_serv_load_dll(void);
NUQ_VISIBLE void* nuq_serv_load_fun(const char* name);
NUQ_VISIBLE void nuq_serv_load_lapack_dll(void);
NUQ_VISIBLE void* nuq_serv_load_lapack_fun(const char* name);

/* Locks, time, end of the process. A lock word is zero when free. */
NUQ_VISIBLE void nuq_serv_lock(int32_t* word);
NUQ_VISIBLE void nuq_serv_unlock(int32_t* word);
NUQ_VISIBLE void nuq_serv_thread_yield(void);
NUQ_VISIBLE double nuq_serv_dsecnd(void);
NUQ_VISIBLE void nuq_serv_exit(int code);
/* Runs when this library is unloaded, last registered first: after the libraries that stand on it have run their own
 * destructors. May be called before any of this library's initialisers has run. 0 on success. */
NUQ_VISIBLE int nuq_serv_core_register_cleanup(void (*function)(void*), void* argument);

/* Reproducibility: 1 gives the branch (1 = off), -1 the whole mode word (bit 0x10000 = strict). */
NUQ_VISIBLE int nuq_serv_cbwr_get(int which);
NUQ_VISIBLE int nuq_serv_cbwr_get_auto_branch(void); /* what the branch 2, "automatic", stands for on this processor */

/* Parts of a range: the 0-based start of part `index` of `count`, its length through `length`. `divbythreadstr` cuts the
 * columns of a triangle, counted from its short end, into parts with about the same number of elements. */
NUQ_VISIBLE int64_t nuq_serv_divbythreads(const int64_t* index, const int64_t* count, const int64_t* total, int64_t* length);
NUQ_VISIBLE int64_t nuq_serv_divbythreadsnb(const int64_t* index, const int64_t* count, const int64_t* total,
                                            const int64_t* block, int64_t* length);
NUQ_VISIBLE int64_t nuq_serv_divbythreadstr(const int64_t* index, const int64_t* count, const int64_t* total,
                                            const char* uplo, int64_t* length, int uplo_length);

/* Output. Channel 0 is standard output, 1 takes warnings to standard error; `count` is the number of arguments behind it.
 * Catalogue messages take: 6, 7 an int64_t and a routine name; 8, 9, 1089, 1212 a routine name; 759 a function name;
 * 1213 an int; 0, 758, 1415 nothing. */
NUQ_VISIBLE int nuq_serv_print(int channel, int id, int count, ...);
NUQ_VISIBLE int nuq_serv_format_print(int channel, const char* format, int count, ...);
NUQ_VISIBLE int nuq_serv_printf_s(const char* format, ...);
NUQ_VISIBLE void* nuq_serv_fopen(const char* name, const char* mode);
NUQ_VISIBLE int nuq_serv_file_format_print(void* file, const char* format, int count, ...);
NUQ_VISIBLE int nuq_serv_fclose(void* file);

/* Where the verbose report goes: empty for standard output. The text stays valid when another name is set. */
NUQ_VISIBLE const char* nuq_serv_verbose_output_file_mode(void);
NUQ_VISIBLE void nuq_core_set_verbose_output_file(const char* name);

typedef struct nuq_version {
  int32_t major, minor, update;
  const char *kind, *build, *kernels, *architecture; /* read as "<kind> build <build> for <architecture> <kernels>" */
} nuq_version;
NUQ_VISIBLE void nuq_serv_get_version(void* record);

/* Text. Nothing is written beyond `size`; text that doesn't fit is cut and always terminated. Copies of memory that don't
 * fit aren't made: the answer is then not 0. The printing functions return the number of characters written. */
NUQ_VISIBLE int nuq_serv_getenv(const char* name, char* buffer, int size); /* length of the value, 0 without one */
NUQ_VISIBLE int nuq_serv_strncpy_s(char* destination, size_t size, const char* source, size_t count);
NUQ_VISIBLE int nuq_serv_memcpy_s(void* destination, size_t size, const void* source, size_t count);
NUQ_VISIBLE int nuq_serv_memmove_s(void* destination, size_t size, const void* source, size_t count);
NUQ_VISIBLE int nuq_serv_memcpy_unbounded_s(void* destination, size_t size, const void* source, size_t count);
NUQ_VISIBLE size_t nuq_serv_strnlen_s(const char* text, size_t limit);
NUQ_VISIBLE int nuq_serv_sprintf_s(char* buffer, size_t size, const char* format, ...);
NUQ_VISIBLE int nuq_serv_vsnprintf_s(char* destination, size_t size, size_t count, const char* format, va_list arguments);
/* Joins two options as Fortran does: blanks up to the length, no terminating zero. */
NUQ_VISIBLE void nuq_serv_strcat2(char* destination, const char* first, const char* second, int length, int first_length,
                                  int second_length);
NUQ_VISIBLE int nuq_serv_lsame(const char* a, const char* b, int a_length, int b_length); /* equal but for case */

/* Whole numbers as floating values that are never below them, for workspace answers. */
NUQ_VISIBLE float nuq_serv_int2f_ceil(const int64_t* value);
NUQ_VISIBLE double nuq_serv_int2d_ceil(const int64_t* value);

NUQ_EXTERN_C_END

#endif
