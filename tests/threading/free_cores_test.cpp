#include "threading/free_cores.hpp"

#include <gtest/gtest.h>

namespace nuq {
namespace {

using namespace std::chrono_literals;

// Runs teams of up to eight threads that end in time if there are `free` cores for them, until one has `wanted` members.
bool comes_to(free_cores& cores, int wanted, int free) {
  const auto start = free_cores::clock::now();
  for (int in_a_row = 0; free_cores::clock::now() < start + 10s;) {
    const int size = cores.team(8);
    cores.note(size, size > free, 5us, size > free ? 30us : 1us, free_cores::clock::now());
    in_a_row = size == wanted ? in_a_row + 1 : 0;
    if (in_a_row > 100) return true;
  }
  return false;
}

TEST(FreeCores, TeamsFollowTheCoresThatOtherProgramsLeave) {
  free_cores cores;
  for (const int free : {8, 7, 3, 8, 1, 6}) EXPECT_TRUE(comes_to(cores, free, free)) << free;
}

TEST(FreeCores, OneLateRegionCostsNoMember) {
  free_cores cores;
  for (int region = 0; region < 100; ++region) {
    EXPECT_EQ(cores.team(8), 8);
    cores.note(8, false, 5us, region % 10 == 0 ? 4ms : 1us, free_cores::clock::now());
  }
}

// Unequal shares aren't taken for cores.
TEST(FreeCores, MembersMayWorkUnevenly) {
  free_cores cores;
  for (int region = 0; region < 100; ++region) {
    EXPECT_EQ(cores.team(8), 8);
    cores.note(8, false, 50us, 60us, free_cores::clock::now());
  }
}

}  // namespace
}  // namespace nuq
