/* Linkage and visibility of the exported functions, for C and C++ callers. */
#ifndef NUQ_EXPORT_H
#define NUQ_EXPORT_H

#define NUQ_VISIBLE __attribute__((visibility("default")))

#ifdef __cplusplus
#define NUQ_EXTERN_C_BEGIN extern "C" {
#define NUQ_EXTERN_C_END }
#else
#define NUQ_EXTERN_C_BEGIN
#define NUQ_EXTERN_C_END
#endif

/* What stands between these two is exported, without an attribute at each function. */
#define NUQ_FUNCTIONS_BEGIN _Pragma("GCC visibility push(default)") NUQ_EXTERN_C_BEGIN
#define NUQ_FUNCTIONS_END NUQ_EXTERN_C_END _Pragma("GCC visibility pop")

#endif
