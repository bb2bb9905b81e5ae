#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "support/switches.hpp"

// Tuning answers for the time of a scope, so that small matrices reach every way of the threaded LAPACK:
//   const with_tuning small_blocks({{"GETRF", 104, 16}, {"GETRF", 3, 0}});
// A name counts for all element types. The queries are those of platform/core/lapack/tuning.cpp.
namespace nuq::test {

struct tuning_answer {
  std::string routine;  // without the type's letter
  int query;
  std::int64_t answer;
};

class with_tuning {
 public:
  explicit with_tuning(std::vector<tuning_answer> answers) : before_(current()), switch_(controls().tuning, find) {
    current() = std::move(answers);
  }
  ~with_tuning() { current() = before_; }

 private:
  static std::vector<tuning_answer>& current() {
    static std::vector<tuning_answer> answers;
    return answers;
  }
  static int find(const char* routine, int query, std::int64_t* answer) {
    for (const tuning_answer& each : current()) {
      if (each.routine != routine + 1 || each.query != query) continue;
      *answer = each.answer;
      return 1;
    }
    return 0;
  }

  const std::vector<tuning_answer> before_;
  const with<int (*)(const char*, int, std::int64_t*)> switch_;
};

}  // namespace nuq::test
