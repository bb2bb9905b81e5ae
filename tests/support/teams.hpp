#pragma once

#include <gtest/gtest.h>

#include "support/switches.hpp"

// Runs a call under all the circumstances in which threads may be granted.
namespace nuq::test {

template <class Body>
void in_every_team(const Body& body) {
  for (int threads : {1, 2, 3, 8}) {
    SCOPED_TRACE(testing::Message() << threads << " threads");
    with_threads count(threads);
    body();
  }
  {
    SCOPED_TRACE("8 threads asked, 3 granted");
    with_threads count(8);
    with_granted cap(3);
    body();
  }
#pragma omp parallel num_threads(2)
  {
    SCOPED_TRACE("inside a region of the caller");
    with_threads count(3);
    body();
  }
}

}  // namespace nuq::test
