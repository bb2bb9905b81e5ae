#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <stdexcept>
#include <string>
#include <type_traits>

// For state that a process reads once, and for calls that end it.
namespace nuq::test {

// Runs `body` in a forked process and returns its result. The caller must not have used what the body is to find unused.
template <class Body>
auto in_new_process(Body&& body) {
  using result = std::invoke_result_t<Body>;
  static_assert(std::is_trivially_copyable_v<result>);
  int ends[2];
  if (pipe(ends) != 0) throw std::runtime_error("no pipe");
  const pid_t child = fork();
  if (child == 0) {
    alarm(60);  // a process that hangs fails its test
    const result answer = body();
    std::fflush(nullptr);
    _exit(write(ends[1], &answer, sizeof answer) == sizeof answer ? 0 : 1);
  }
  close(ends[1]);
  result answer{};
  const bool complete = read(ends[0], &answer, sizeof answer) == sizeof answer;
  close(ends[0]);
  int status = 0;
  waitpid(child, &status, 0);
  if (!complete || status != 0) throw std::runtime_error("the process failed with status " + std::to_string(status));
  return answer;
}

}  // namespace nuq::test
