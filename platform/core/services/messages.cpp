// The message catalogue. A message is one line, written by one call, so that reports of several threads don't mix.

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <iterator>

#include "platform/core/services.h"
#include "platform/core/test_controls.h"

namespace {

// The format tells which arguments a message takes: a number (%d or %ld), then a name.
struct message {
  int id;
  const char* format;
};

constexpr message catalogue[] = {
    {0, "\n"},  // sets a report apart from the program's own output
    {6, "NUQ ERROR: Parameter %ld of %s has a value that is not allowed.\n"},
    {7, "NUQ ERROR: Error -%ld in %s.\n"},
    {8, "NUQ ERROR: Error 1000 in %s.\n"},
    {9, "NUQ ERROR: Error 1001 in %s.\n"},
    {758, "NUQ ERROR: The vector-math kernels can't be loaded.\n"},
    {759, "NUQ ERROR: The vector-math kernels have no function %s.\n"},
    {1089, "NUQ ERROR: There is not enough memory for %s.\n"},
    {1212, "NUQ ERROR: Error 1212 in %s.\n"},
    {1213, "NUQ ERROR: There are no kernels for processors of class %d.\n"},
    {1415, "NUQ WARNING: The interval holds no eigenvalues.\n"},
};

using recorder = decltype(nuq_test_controls::on_message);

int hand_over(recorder record, const message& row, va_list arguments) {
  int64_t number = 0;
  if (std::strstr(row.format, "%ld")) number = va_arg(arguments, int64_t);
  if (std::strstr(row.format, "%d")) number = va_arg(arguments, int);
  record(row.id, number, std::strstr(row.format, "%s") ? va_arg(arguments, const char*) : "");
  return 0;
}

}  // namespace

extern "C" int nuq_serv_print(int channel, int id, int count, ...) {
  const auto row = std::find_if(std::begin(catalogue), std::end(catalogue), [=](const message& m) { return m.id == id; });
  if (row == std::end(catalogue)) return -1;
  const recorder record = nuq_core_test_controls()->on_message;
  va_list arguments;
  va_start(arguments, count);
  const int result =
      record ? hand_over(record, *row, arguments) : std::vfprintf(channel == 1 ? stderr : stdout, row->format, arguments);
  va_end(arguments);
  return result;
}
