/*
 * Checks the bounded text and memory helpers, the numbered messages and the name of the verbose
 * output file. Text calls write into a buffer filled with a marker, so they are judged by what
 * they return and by what they leave in memory. Messages are read either from the captured
 * standard output or from a callback put into the shared controls, which gets number and text
 * before they are formatted.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>

#include "platform/core/services.h"
#include "support/switches.hpp"

namespace nuq::test {
namespace {

// Makes the va_list that nuq_serv_vsnprintf_s takes, so that a test can give size and count
// separately.
int print_into(char* buffer, std::size_t size, std::size_t count, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const int length = nuq_serv_vsnprintf_s(buffer, size, count, format, arguments);
  va_end(arguments);
  return length;
}

TEST(Text, IsCutAtTheBufferAndTerminated) {
  char buffer[8];
  const auto after = [&](auto&& write) {
    // With the buffer full of marks, the terminator must come from the call itself, and a write
    // beyond the 6 bytes shows in buffer[6].
    std::memset(buffer, '#', sizeof buffer);
    write();
    EXPECT_EQ(buffer[6], '#') << "written behind the size given";
    return std::string(buffer);
  };
  EXPECT_EQ(after([&] { nuq_serv_strncpy_s(buffer, 6, "DGETRF", 3); }), "DGE");
  // One of the 6 bytes goes to the terminator, so five letters stay, although the count allows
  // 100.
  EXPECT_EQ(after([&] { nuq_serv_strncpy_s(buffer, 6, "DGETRF", 100); }), "DGETR");
  EXPECT_EQ(after([&] { EXPECT_EQ(nuq_serv_sprintf_s(buffer, 6, "?%x", 30), 3); }), "?1e");
  // The result is the number of characters kept, 5, where snprintf would tell the 7 that it wanted
  // to write.
  EXPECT_EQ(after([&] { EXPECT_EQ(nuq_serv_sprintf_s(buffer, 6, "%d", 1234567), 5); }), "12345");
  // Here the count is the tighter limit: two characters are written though five would fit.
  EXPECT_EQ(after([&] { EXPECT_EQ(print_into(buffer, 6, 2, "%s", "abc"), 2); }), "ab");
  EXPECT_EQ(after([&] { EXPECT_EQ(print_into(buffer, 1, 0, "%s", "abc"), 0); }), "");
  setenv("NUQ_TEXT_TEST", "123456789", 1);
  EXPECT_EQ(after([&] { EXPECT_EQ(nuq_serv_getenv("NUQ_TEXT_TEST", buffer, 6), 5); }), "12345");
  EXPECT_EQ(after([&] { EXPECT_EQ(nuq_serv_getenv("NUQ_TEXT_TEST_ABSENT", buffer, 6), 0); }), "");
}

TEST(Text, CopiesThatDoNotFitAreRefused) {
  char destination[4] = {'a', 'a', 'a', 'a'};
  // Four bytes for three places are refused as a whole: not even the first one is copied.
  EXPECT_NE(nuq_serv_memcpy_s(destination, 3, "xyzw", 4), 0);
  EXPECT_EQ(destination[0], 'a');
  EXPECT_EQ(nuq_serv_memcpy_s(destination, 4, "xyzw", 4), 0);
  // Source and destination overlap. Moving xyz one place up in xyzw must give xxyz, which a plain
  // copy forward could spoil.
  EXPECT_EQ(nuq_serv_memmove_s(destination + 1, 3, destination, 3), 0);
  EXPECT_EQ(std::string(destination, 4), "xxyz");
  EXPECT_EQ(nuq_serv_memcpy_s(nullptr, 0, nullptr, 0), 0);
}

TEST(Text, OptionsJoinAsInFortran) {
  char options[5] = "####";
  // One letter is taken from each text and the result is 2 long. No terminator is written, so the
  // marks behind it stay.
  nuq_serv_strcat2(options, "Left", "Trans", 2, 1, 1);
  EXPECT_STREQ(options, "LT##");
  // With a length of 4 the two letters are padded with blanks, as Fortran does. The terminator is
  // still the one from the array's initial text.
  nuq_serv_strcat2(options, "LU", "T", 4, 1, 1);
  EXPECT_STREQ(options, "LT  ");
  EXPECT_TRUE(nuq_serv_lsame("u", "Upper", 1, 1));
  EXPECT_FALSE(nuq_serv_lsame("U", "L", 1, 1));
}

TEST(Messages, NameTheRoutineAndTheParameter) {
  struct message_case {
    int id;
    const char* text;
  };
  const auto printed = [](auto&&... arguments) {
    testing::internal::CaptureStdout();
    nuq_serv_print(0, arguments...);
    std::fflush(stdout);
    return testing::internal::GetCapturedStdout();
  };
  EXPECT_NE(printed(6, 2, std::int64_t{4}, "DGETRF").find("Parameter 4 of DGETRF "), std::string::npos);
  // Message 7 shows its number behind a minus sign, so 3 is read as -3.
  EXPECT_NE(printed(7, 2, std::int64_t{3}, "DGETRF").find("-3 in DGETRF"), std::string::npos);
  EXPECT_NE(printed(1213, 1, 6).find("class 6"), std::string::npos);
  EXPECT_EQ(printed(0, 0), "\n");
  for (const int id : {8, 9, 759, 1089, 1212})
    EXPECT_NE(printed(id, 1, "GEMM_PACK").find("GEMM_PACK"), std::string::npos) << id;
  for (const int id : {758, 1415}) EXPECT_EQ(printed(id, 0).back(), '\n') << id;
}

// It stands outside the test because the recorder is a plain function pointer, made from a lambda
// that can't capture anything.
std::string recorded;

TEST(Messages, GoToTheRecorderOfATest) {
  recorded.clear();
  const with recorder(
      controls().on_message, +[](int id, std::int64_t number, const char* text) {
        recorded += std::to_string(id) + " " + std::to_string(number) + " " + text + ";";
      });
  // 2^40 doesn't fit in 32 bits, so it shows that the number arrives whole. A message without text
  // is recorded with an empty one, and a message without a number with 0.
  nuq_serv_print(0, 6, 2, std::int64_t{1} << 40, "DGETRF");
  nuq_serv_print(0, 1213, 1, -6);
  nuq_serv_print(1, 759, 1, "_vmlSetMode");
  EXPECT_EQ(recorded, "6 1099511627776 DGETRF;1213 -6 ;759 0 _vmlSetMode;");
}

TEST(Output, VerboseFileNameStaysValidWhenItChanges) {
  EXPECT_STREQ(nuq_serv_verbose_output_file_mode(), "");
  nuq_core_set_verbose_output_file("first");
  const char* first = nuq_serv_verbose_output_file_mode();
  nuq_core_set_verbose_output_file("second");
  // A caller may still hold the earlier pointer, so a new name must not overwrite or free the text
  // behind it.
  EXPECT_STREQ(first, "first");
  EXPECT_STREQ(nuq_serv_verbose_output_file_mode(), "second");
  // A null name means no file, which reads as the empty text again.
  nuq_core_set_verbose_output_file(nullptr);
  EXPECT_STREQ(nuq_serv_verbose_output_file_mode(), "");
}

}  // namespace
}  // namespace nuq::test
