/*
 * Fills the caller's record with the library's version, its kind of build and the kernels that
 * suit the detected processor.
 */
#include <cstring>

#include "platform/core/services.h"

namespace {

const char* kernels() {
  switch (nuq_serv_cpu_detect()) {
    case 7: return "with AVX-512";
    case 5: return "with AVX2";
    case 4: return "with AVX";
    default: return "with SSE4.2";
  }
}

}  // namespace

extern "C" void nuq_serv_get_version(void* record) {
#ifdef NDEBUG
  const char* kind = "Release";
#else
  const char* kind = "Debug";
#endif
  const nuq_version version = {NUQ_VERSION_MAJOR, NUQ_VERSION_MINOR, NUQ_VERSION_PATCH, kind, NUQ_VERSION, kernels(), "x86-64"};
  // The caller must have room for 48 bytes, since record has no type.
  static_assert(sizeof version == 48);
  std::memcpy(record, &version, sizeof version);
}
