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
NUQ_VISIBLE int64_t nuq_serv_get_cache_size(int level);
NUQ_VISIBLE uint64_t nuq_serv_check_fast_memory_size(void); /* bytes of fast on-package memory, 0 without */
NUQ_VISIBLE double nuq_serv_get_max_cpu_frequency(void);    /* GHz */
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
NUQ_VISIBLE int nuq_serv_core_register_cleanup(void (*function)(void*), void* argument);

/* Reproducibility: 1 gives the branch (1 = off), -1 the whole mode word (bit 0x10000 = strict). */
NUQ_VISIBLE int nuq_serv_cbwr_get(int which);
NUQ_VISIBLE int nuq_serv_cbwr_get_auto_branch(void);

/* Parts of a range: the 0-based start of part `index` of `count`, its length through the last argument. */
NUQ_VISIBLE int64_t nuq_serv_divbythreads(const int64_t* index, const int64_t* count, const int64_t* total, int64_t* length);
NUQ_VISIBLE int64_t nuq_serv_divbythreadsnb(const int64_t* index, const int64_t* count, const int64_t* total,
                                            const int64_t* block, int64_t* length);
NUQ_VISIBLE int64_t nuq_serv_divbythreadstr(const int64_t* index, const int64_t* count, const int64_t* total,
                                            const char* uplo, int64_t* length);

/* Messages and text. */
NUQ_VISIBLE int nuq_serv_print(int channel, int id, int count, ...);
NUQ_VISIBLE int nuq_serv_format_print(int channel, const char* format, int count, ...);
NUQ_VISIBLE int nuq_serv_printf_s(const char* format, ...);
NUQ_VISIBLE void* nuq_serv_fopen(const char* name, const char* mode);
NUQ_VISIBLE int nuq_serv_file_format_print(void* file, const char* format, int count, ...);
NUQ_VISIBLE int nuq_serv_fclose(void* file);
NUQ_VISIBLE char* nuq_serv_verbose_output_file_mode(void);
NUQ_VISIBLE void nuq_serv_get_version(void* record);
NUQ_VISIBLE int nuq_serv_getenv(const char* name, char* buffer, int size);
NUQ_VISIBLE int nuq_serv_strncpy_s(char* destination, size_t size, const char* source, size_t count);
NUQ_VISIBLE int nuq_serv_memcpy_s(void* destination, size_t size, const void* source, size_t count);
NUQ_VISIBLE int nuq_serv_memmove_s(void* destination, size_t size, const void* source, size_t count);
NUQ_VISIBLE int nuq_serv_memcpy_unbounded_s(void* destination, size_t size, const void* source, size_t count);
NUQ_VISIBLE size_t nuq_serv_strnlen_s(const char* text, size_t limit);
NUQ_VISIBLE int nuq_serv_sprintf_s(char* buffer, size_t size, const char* format, ...);
NUQ_VISIBLE int nuq_serv_vsnprintf_s(char* destination, size_t size, size_t count, const char* format, va_list arguments);
NUQ_VISIBLE void nuq_serv_strcat2(char* destination, const char* first, const char* second);
NUQ_VISIBLE int nuq_serv_lsame(const char* a, const char* b, int a_length, int b_length);

/* Whole numbers as floating values that are never below them, for workspace answers. */
NUQ_VISIBLE float nuq_serv_int2f_ceil(const int64_t* value);
NUQ_VISIBLE double nuq_serv_int2d_ceil(const int64_t* value);

NUQ_EXTERN_C_END

#endif
