#pragma once

#include <mpi.h>

#include <algorithm>
#include <vector>

namespace nuq::bench {

template <class Call>
double median_ms(const Call& call) {
  std::vector<double> taken;
  for (int i = 0; i < 7; ++i) {
    const double start = MPI_Wtime();
    call();
    taken.push_back(1e3 * (MPI_Wtime() - start));
  }
  std::nth_element(taken.begin(), taken.begin() + 3, taken.end());
  return taken[3];
}

// Until all processes have made a call that they make together.
template <class Call>
double median_ms_of_all(const Call& call) {
  MPI_Barrier(MPI_COMM_WORLD);
  return median_ms([&] {
    call();
    MPI_Barrier(MPI_COMM_WORLD);
  });
}

}  // namespace nuq::bench
