/*
 * Keeps a number of child processes busy with endless arithmetic while its object lives, then
 * kills them and waits for each, so that none stays behind as a zombie.
 */
#pragma once

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <vector>

namespace nuq::bench {

// Other programs that compute, for as long as this lives.
class other_work {
 public:
  explicit other_work(unsigned programs) {
    for (unsigned i = 0; i < programs; ++i) {
      const pid_t child = fork();
      if (child == 0) {
        // The destructor doesn't run if the parent dies early, and the loop below never ends by
        // itself.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        for (volatile double x = 1;;) x = x * 0.5 + 1;
      }
      if (child > 0) children_.push_back(child);
    }
  }
  ~other_work() {
    for (const pid_t child : children_) kill(child, SIGKILL), waitpid(child, nullptr, 0);
  }
  other_work(const other_work&) = delete;
  other_work& operator=(const other_work&) = delete;

 private:
  std::vector<pid_t> children_;
};

}  // namespace nuq::bench
