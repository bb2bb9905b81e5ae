#include "threading/shared_pieces.hpp"

#include <gtest/gtest.h>

#include <array>

#include "threading/team.hpp"

namespace nuq {
namespace {

// Every rank offers a round's pieces and then takes its neighbours' too. What describes them is plain memory, written anew for
// each round.
TEST(SharedPieces, AreDoneOnceAndFinishedBeforeTheNextRound) {
  static constexpr int most = 8, rounds = 300;
  struct offer {
    shared_pieces pieces;
    int round = -1;
    std::array<int, 5> done{};
  };
  std::array<offer, most> offers;
  run_team(most, [&](int rank, int size) {
    offer& mine = offers[rank];
    for (int round = 0; round < rounds; ++round) {
      const int count = (rank + round) % 6;
      mine.round = round;
      mine.done = {};
      mine.pieces.offer(count);
      for (int i = 0; i < size; ++i) {
        offer& theirs = offers[(rank + i) % size];
        for (int piece; (piece = theirs.pieces.take()) >= 0; theirs.pieces.finish()) theirs.done.at(piece) += 1 + theirs.round;
      }
      mine.pieces.wait_for_all();
      for (int piece = 0; piece < 5; ++piece) ASSERT_EQ(mine.done[piece], piece < count ? 1 + round : 0);
    }
  });
}

}  // namespace
}  // namespace nuq
