#pragma once

#include <gtest/gtest.h>
#include <nuq/service.h>

#include <algorithm>
#include <string>
#include <vector>

namespace nuq::test {

// What the user hears from one routine for the time of a scope: how many columns are done. At some of these the answer is
// "stop". For routines that report from one thread at a time.
class with_progress {
 public:
  explicit with_progress(const char* routine, std::vector<int> stops = {}) : before_(nuq_serv_set_progress(hear)) {
    routine_ = routine, stops_ = std::move(stops), steps_.clear();
  }
  ~with_progress() { nuq_serv_set_progress(before_); }

  const std::vector<int>& steps() const { return steps_; }

 private:
  static int hear(const void*, const void* columns, const char* routine, int length) {
    EXPECT_EQ(std::string(routine + 1, length - 1), routine_);
    steps_.push_back(*static_cast<const int*>(columns));
    return std::count(stops_.begin(), stops_.end(), steps_.back()) > 0;
  }
  static inline std::string routine_;
  static inline std::vector<int> stops_, steps_;
  const nuq_progress_handler before_;
};

}  // namespace nuq::test
