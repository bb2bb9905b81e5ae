#pragma once

#include <initializer_list>

#include "threading/team.hpp"

// Algorithms on square tiles as OpenMP tasks. One thread tells all tasks in the order of the unthreaded algorithm, each with
// the tiles that it reads and the one that it changes. The threads of the team run them as soon as the tiles are ready.
namespace nuq {

// A tile is named by its first element. The work must call nothing that has threads of its own.
template <class T, class Work>
void add_task(std::initializer_list<const T*> read, T* changed, const Work& work) {
  const T* const* const tiles = read.begin();
  const int count = static_cast<int>(read.size());
#pragma omp task depend(iterator(i = 0 : count), in : tiles[i][0]) depend(inout : changed[0]) firstprivate(work)
  work();
}

// For algorithms that also run on one thread: they get one of these and give it each step, in place of `add_task`.
struct as_tasks {
  template <class T, class Work>
  void operator()(std::initializer_list<const T*> read, T* changed, const Work& work) const {
    add_task(read, changed, work);
  }
};
struct at_once {
  template <class T, class Work>
  void operator()(std::initializer_list<const T*>, T*, const Work& work) const {
    work();
  }
};

// Returns when all tasks that `tell` adds have run. A team of one has no region, where tasks would go to the threads of one
// that the caller is in: `alone` does the whole work then.
template <class Tell, class Alone>
void run_tasks(int threads, const Tell& tell, const Alone& alone) {
  run_team(threads, [&](int rank, int size) {
    if (size == 1) {
      alone();
    } else if (rank == 0) {
      tell();
    }
  });
}

}  // namespace nuq
