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

#endif
