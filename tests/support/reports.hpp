#pragma once

#include <gtest/gtest.h>
#include <nuq/service.h>

#include <string>

// Wrong arguments that the library reports while a with_reports object lives.
namespace nuq::test {

class with_reports {
 public:
  with_reports() : before_(nuq_serv_set_xerbla(record)) {}
  ~with_reports() { nuq_serv_set_xerbla(before_); }
  with_reports(const with_reports&) = delete;
  with_reports& operator=(const with_reports&) = delete;

  // Those of the calling thread since the last question: "DPOTRF 4;"
  std::string take() const {
    if (!reported.empty()) EXPECT_EQ(count_at_report, own_count()) << "stays, if the handler leaves by longjmp";
    return std::exchange(reported, "");
  }

 private:
  static void record(const char* name, const std::int64_t* code, int length) {
    reported += std::string(name, length) + " " + std::to_string(*code) + ";";
    count_at_report = own_count();
  }
  static int own_count() {
    const int count = nuq_serv_set_num_threads_local(0);
    nuq_serv_set_num_threads_local(count);
    return count;
  }
  static inline thread_local std::string reported;
  static inline thread_local int count_at_report = 0;
  const nuq_xerbla_handler before_;
};

}  // namespace nuq::test
