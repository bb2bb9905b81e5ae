/*
 * Checks the list of functions that nuq_serv_thr_cleanup runs and empties. The list outlasts a
 * test, so the test that fills it empties it before and after.
 */
#include <gtest/gtest.h>
#include <nuq/service.h>

#include <string>

namespace {

std::string order;

void note(void* name) { order += static_cast<const char*>(name); }

void* name(const char* text) { return const_cast<char*>(text); }

TEST(Cleanup, RunsLastFirstAndEachOnce) {
  order.clear();
  const auto registers_another = [](void*) { nuq_serv_thr_register_cleanup(note, name("new ")); };
  nuq_serv_thr_register_cleanup(note, name("first "));
  // Runs second and registers "new " while "first " still waits, so "new " goes before it.
  nuq_serv_thr_register_cleanup(registers_another, nullptr);
  nuq_serv_thr_register_cleanup(note, name("last "));
  nuq_serv_thr_cleanup();
  nuq_serv_thr_cleanup();
  EXPECT_EQ(order, "last new first ");
}

TEST(Cleanup, EndsTheProcessWhenTheListIsFull) {
  nuq_serv_thr_cleanup();
  for (int i = 0; i < 8; ++i) EXPECT_EQ(nuq_serv_thr_register_cleanup(note, name("")), 0);
  // The ninth registration happens in a child process; the eight here remain for the last call.
  EXPECT_EXIT(nuq_serv_thr_register_cleanup(note, name("")), testing::ExitedWithCode(3), "");
  nuq_serv_thr_cleanup();
}

TEST(Cleanup, ForgetsTheThreadsOwnCounts) {
  nuq_serv_set_num_threads_local(12);
  nuq_serv_thr_cleanup();
  // The setter returns the count before it: 0 shows that the 12 is gone.
  EXPECT_EQ(nuq_serv_set_num_threads_local(5), 0);
  EXPECT_EQ(nuq_serv_set_num_threads_local(0), 5);
}

}  // namespace
