// Text and copies that never go beyond their destination.

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>

#include "platform/core/services.h"

extern "C" {

// Copies, joins, formats and compares text within sizes that the caller gives. Copying and
// formatting text cuts what doesn't fit and still ends it with a zero: ten characters for a size
// of 4 leave three, and nuq_serv_strncpy_s returns ERANGE. The memory copies all go through
// nuq_serv_memmove_s, which copies everything or nothing.
int nuq_serv_strncpy_s(char* destination, size_t size, const char* source, size_t count) {
  if (!destination || size == 0) return EINVAL;
  const size_t length = source ? strnlen(source, count) : 0;
  const size_t kept = std::min(length, size - 1);
  std::memcpy(destination, source ? source : "", kept);
  destination[kept] = '\0';
  return kept < length ? ERANGE : 0;
}

// A count of 0 succeeds before the pointers are looked at, so they may be null then. Source and
// destination may overlap.
int nuq_serv_memmove_s(void* destination, size_t size, const void* source, size_t count) {
  if (count == 0) return 0;
  if (!destination || !source) return EINVAL;
  if (count > size) return ERANGE;
  std::memmove(destination, source, count);
  return 0;
}

int nuq_serv_memcpy_s(void* destination, size_t size, const void* source, size_t count) {
  return nuq_serv_memmove_s(destination, size, source, count);
}

int nuq_serv_memcpy_unbounded_s(void* destination, size_t size, const void* source, size_t count) {
  return nuq_serv_memmove_s(destination, size, source, count);
}

size_t nuq_serv_strnlen_s(const char* text, size_t limit) { return text ? strnlen(text, limit) : 0; }

int nuq_serv_vsnprintf_s(char* destination, size_t size, size_t count, const char* format, va_list arguments) {
  if (!destination || size == 0) return -1;
  // A count of 3 gives room for 4, with the zero. Comparing first keeps count + 1 from
  // overflowing, and INT_MAX keeps the result within an int.
  const size_t room = std::min<size_t>(count < size ? count + 1 : size, INT_MAX);
  const int length = std::vsnprintf(destination, room, format, arguments);
  if (length < 0) destination[0] = '\0';
  // vsnprintf returns the full length even if it cut the text; the caller gets what was written,
  // or a negative value on failure.
  return std::min(length, static_cast<int>(room - 1));
}

int nuq_serv_sprintf_s(char* buffer, size_t size, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = nuq_serv_vsnprintf_s(buffer, size, size, format, arguments);
  va_end(arguments);
  return length;
}

// Fills exactly length characters, with blanks at the end and no zero. For length 6, parts of 4
// and 5 give 4 and 2 characters.
void nuq_serv_strcat2(char* destination, const char* first, const char* second, int length, int first_length,
                      int second_length) {
  const int head = std::min(first_length, length), tail = std::min(second_length, length - head);
  std::memcpy(destination, first, head);
  std::memcpy(destination + head, second, tail);
  std::memset(destination + head + tail, ' ', length - head - tail);
}

int nuq_serv_lsame(const char* a, const char* b, int, int) {
  return std::toupper(static_cast<unsigned char>(*a)) == std::toupper(static_cast<unsigned char>(*b));
}

}  // extern "C"
