#pragma once

namespace nuq {

struct foreign_runtime;

// The OpenMP runtimes of the process. A caller built with another compiler may bring a runtime of its own, whose regions
// and settings ours doesn't see: both are asked, or each thread of the caller would start a whole team of ours.
// An object is made where the questions are asked: another runtime may come with any library that the process loads.
class openmp_runtimes {
 public:
  openmp_runtimes();
  bool in_parallel() const;
  bool allows_nested() const;  // whether a region of the caller may have others in it
  int max_threads() const;     // the smaller of the runtimes' answers
  int thread_number() const;   // in the region of either
  void meet() const;           // the barrier of that region's team

 private:
  const foreign_runtime* foreign_;
};

// Starts our runtime. Its threads may run wherever those of the caller's runtime may: where that one binds its threads, it has
// bound the calling one to a single core, which ours would take for the whole machine.
void start_openmp_runtime();

}  // namespace nuq
