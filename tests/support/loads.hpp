#pragma once

#include "support/switches.hpp"
#include "threading/paying_threads.hpp"

// Runs a call as a machine's load changes who works on it: some threads don't come, or none is called, because teams have begun
// late. Eight are asked for.
namespace nuq::test {

template <class Body>
void in_every_load(const Body& body) {
  for (const int threads : {1, 3, 8}) {
    SCOPED_TRACE(testing::Message() << threads << " threads come");
    const with_granted cap(threads);
    body();
  }
  SCOPED_TRACE("teams begin late");
  nuq_core_team_delay.note(team_delay::clock::now() - std::chrono::seconds(10));
  const with small_work_pays(nuq_core_least_share, 1);
  body();
}

}  // namespace nuq::test
