#pragma once

#include <nuq/export.h>

#include "blas/kernels/shared/families.hpp"

// What the threaded LAPACK asks the core layer besides its routines: tuning answers, and the brackets of its regions.

namespace nuq::query {
enum : int {
  block = 1,
  smallest_block = 2,
  crossover = 3,    // the order from which threads pay, unless the row says something else
  thread_cap = 7,   // more threads than this don't help
  leaf = 9,         // order of the problems at the bottom of a recursion
  head_start = 12,  // 32nds of its share that the thread with the next panel gives away
  scheme = 19,      // which of several algorithms, 0 for the first
  packing = 20,     // rows from which panels are packed for the products of several teams
  team = 21,        // threads that share a task, 0 to let the routine decide
  by_number = 100,  // queries of the forms that name their routine by number count from here
  // Factorizations by column panels ask these by number. Team sizes: those that factor a panel, and those that apply it.
  smallest_factoring_team = 0,
  largest_factoring_team = 1,
  panel_width = 4,
  smallest_panel_width = 5,
  smallest_updating_team = 11,
  largest_updating_team = 12,
};
}  // namespace nuq::query

extern "C" {

// Tuning answers by routine name in capitals, the type's letter first. The table stands in tuning.cpp, where new answers
// belong. Names end at their zero; `name` "CPU" asks for the processor class.
NUQ_VISIBLE nuq::index_t nuq_lapack_ilaenv(nuq::family::ints query, const char* name, const char* options, nuq::family::ints n1,
                                           nuq::family::ints n2, nuq::family::ints n3, nuq::family::ints n4);
NUQ_VISIBLE nuq::index_t nuq_lapack_ilaenv_dttrsb(nuq::family::ints query, const char* name, const char* options,
                                                  nuq::family::ints n, nuq::family::ints nrhs, nuq::family::ints threads,
                                                  nuq::family::ints unused);
NUQ_VISIBLE nuq::index_t nuq_lapack_ilaenv_gbbrdm(nuq::family::ints query, const char* name, const char* side,
                                                  nuq::family::ints size, nuq::family::ints threads, nuq::family::ints unused1,
                                                  nuq::family::ints unused2);

// The same by number. precision: 0 s, 1 d, 2 c, 3 z. routine: 0 compact layout, 1 getsqr, 2 geqrf, 3 getrf, 4 potrf, 5 tptrs.
NUQ_VISIBLE nuq::index_t nuq_lapack_ilaenv_dt(nuq::index_t precision, nuq::index_t routine, nuq::index_t query, nuq::index_t m,
                                              nuq::index_t n);
NUQ_VISIBLE nuq::index_t nuq_lapack_ilaenv_dt_f(nuq::family::ints precision, nuq::family::ints routine, nuq::family::ints query,
                                                nuq::family::ints n1, nuq::family::ints n2);

// Every thread of a region calls the first at the start of its body and the second at its end. In between, threaded BLAS
// routines that it calls stay on the calling thread.
NUQ_VISIBLE void nuq_lapack_omp_parallel_enter(void);
NUQ_VISIBLE void nuq_lapack_omp_parallel_exit(void);

// One pause of a wait; the caller sets the counter to 0 before the first.
NUQ_VISIBLE void nuq_lapack_busy_wait(nuq::index_t* counter);
}
