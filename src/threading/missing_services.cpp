// Until the core layer has them.

#include <cstdlib>
#include <cstring>

#include "platform/core/services.h"

#pragma GCC visibility push(hidden)
extern "C" {
// Weak, so a strong definition in the same link replaces it without a clash.
__attribute__((weak)) int nuq_serv_getenv(const char* name, char* buffer, int size) {
  const char* value = std::getenv(name);
  if (!value) return 0;
  std::strncpy(buffer, value, size - 1);
  // strncpy writes no terminator when the value fills its limit: of 300 characters, a 256-byte
  // buffer keeps 255.
  buffer[size - 1] = 0;
  // The length after cutting; an empty variable gives 0, like an absent one.
  return static_cast<int>(std::strlen(buffer));
}
__attribute__((weak)) int nuq_serv_strncpy_s(char* destination, size_t, const char* source, size_t count) {
  std::strncpy(destination, source, count);
  return 0;
}
__attribute__((weak)) size_t nuq_serv_strnlen_s(const char* text, size_t limit) { return strnlen(text, limit); }
__attribute__((weak)) void nuq_serv_cpu_topology(int* packages, int* physical, int* logical) {
  *packages = 1;
  *physical = *logical = 8;
}
}
