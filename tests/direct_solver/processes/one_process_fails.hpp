#pragma once

#include "platform/core/processes/group.hpp"
#include "support/switches.hpp"

namespace nuq::test {

// Every process runs `call`, time and again: with the first allocation of process 0 failing, then its second, and so on until
// none fails any more; then the same for the last process. A larger step leaves out some of many.
template <class Call>
void with_each_allocation_failing_on_one(const distributed::group& processes, Call&& call, int step = 1) {
  for (const int victim : {0, processes.size() - 1}) {
    std::int64_t failed_one = 1;
    for (int n = 1; failed_one != 0; n += step) {
      if (processes.rank() == victim) controls().fail_allocation = n;
      call();
      failed_one = processes.rank() == victim && controls().fail_allocation <= 0;
      controls().fail_allocation = 0;
      processes.broadcast(&failed_one, 1, victim);
    }
  }
}

}  // namespace nuq::test
