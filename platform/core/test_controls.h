/* Switches that only tests include and set: without them most threaded and fallback paths can't be reached by small
 * problems. Every field's zero means "as usual". Set them before the call under test, from one thread. */
#ifndef NUQ_CORE_TEST_CONTROLS_H
#define NUQ_CORE_TEST_CONTROLS_H

#include <nuq/export.h>

#include <stdint.h>

NUQ_EXTERN_C_BEGIN

/* Operations of the GEMM engine's kernel records. */
typedef enum nuq_kernel_slot {
  slot_scale,
  slot_pack_a,
  slot_pack_b,
  slot_unit_diagonal,
  slot_multiply,
  slot_triangle,
  slot_entry,
  slot_whole,
  slot_rank_k,
  slot_count
} nuq_kernel_slot;

typedef struct nuq_test_controls {
  int cpu_class;             /* answer of nuq_serv_cpu_detect */
  int foreign_cpu;           /* 1: nuq_serv_orvex_cpu answers 0 */
  int cbwr_mode;             /* answer of nuq_serv_cbwr_get(1), with bit 0x10000 for strict */
  const char* system_root;   /* folder whose /proc and /sys tell the processor topology */
  int kernel_interface;      /* answer of the kernel interface version queries */
  int64_t fail_allocation;   /* the n-th allocation from now on fails (counts down to zero) */
  int64_t fail_transfer;     /* the n-th read or write of a factor on disk comes short (counts down) */
  int64_t fail_every_larger; /* every allocation of more bytes than this fails */
  int64_t allocations;       /* blocks handed out and not released yet, for leak tests */
  void (*on_message)(int id, int64_t number, const char* text); /* gets catalogue messages instead of the output */
  int (*tuning)(const char* routine, int query, int64_t* answer); /* nonzero: use this tuning answer */
  int (*load_kernel)(const char* name, void** kernel); /* nonzero: `kernel` is the answer to a stub's look-up, null included */
  int64_t* kernel_calls; /* slot_count numbers that grow with the calls of each operation: which strategy ran? */
} nuq_test_controls;

NUQ_VISIBLE nuq_test_controls* nuq_core_test_controls(void);

/* The most threads that a parallel region is granted; INT_MAX as a rule. */
extern NUQ_VISIBLE int nuq_core_region_cap;

/* Nanoseconds of work that each thread of a team must get, or it isn't woken. Test programs start with 0, so that small
 * problems reach the threaded paths. */
extern NUQ_VISIBLE int nuq_core_least_share;

NUQ_EXTERN_C_END

#endif
