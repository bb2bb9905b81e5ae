#pragma once

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <utility>

#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

// Where another program holds a core, a team of all threads waits for the one that shares it: 25 us a region on eight cores,
// longer than most vector routines take. Without that thread the others begin and end in time. So the teams of a calling thread
// lose a member while regions end late, and try now and then whether there is a core for one more. That is for short work that
// follows its like. Regions in between want all threads: the runtime forms each team of another size anew, which takes longer
// than to wait for a late member, and would itself be taken for one.
namespace nuq {

class free_cores {
 public:
  using clock = std::chrono::steady_clock;

  int team(int threads) {
    if (threads <= most_ && !one_leaves_) return threads;
    const auto now = clock::now();
    most_asked_ = std::max(most_asked_, threads);
    if (threads > most_ && !is_trial_ && !one_leaves_ && now >= next_trial_) begin_trial(now);
    // Whoever has no place in the next team spins for a while, and disturbs those who have: it goes to sleep at once.
    if (one_leaves_) spins_for_ = let_members_sleep();
    return std::min(threads, most_);
  }

  // Whether the next region is to be measured, which takes a tenth of a microsecond: as long as all is well, some are enough.
  bool watches() { return most_ < INT_MAX || late_ > 0 || one_leaves_ || ++unwatched_ % 8 == 0; }

  // After a region: whether a member began late, how long the caller worked, and how long it waited for the others then.
  void note(int size, bool began_late, clock::duration worked, clock::duration waited, clock::time_point now) {
    using namespace std::chrono_literals;
    const clock::duration pause = now - waited - worked - std::exchange(last_, now);
    if (one_leaves_) return dismiss_one(now);
    if (pause > std::min<clock::duration>(spinning_time(), 50ms)) return keep_all(now);
    if (unsettled_ > 0) return void(--unsettled_);
    ++regions_;
    // Equal shares may take some members twice as long as others also where nobody else runs: their caches hold less of them.
    late_ += began_late || waited > late_start + 2 * worked;
    if (late_ >= 4) {
      if (is_trial_ && now < trial_end_) return void(late_ = regions_ = 0);
      one_leaves_ = true;
      late_team_ = size;
    } else if (regions_ >= 10) {
      keep_all(now);
    }
  }

  // Whether one thread had better do work of less than a time slice alone.
  bool are_all_taken(int threads, bool teams_start_too_late) {
    if (teams_start_too_late) {
      if (!is_alone_) begin_alone(threads);
      return true;
    }
    if (is_alone_ && may_follow_the_load() && clock::now() < next_team_) return true;
    // Members that have slept begin late on free cores, too: they would never come back.
    if (std::exchange(is_alone_, false)) call_all(threads);
    return false;
  }

  unsigned last_region = 0;  // by the calling thread's count

  static constexpr clock::duration late_start = std::chrono::microseconds(8);  // on free cores it takes one or two

 private:
  static constexpr clock::duration first_pause = std::chrono::milliseconds(20);
  // The fewer threads are left, the more another one would bring.
  static constexpr clock::duration longest_pause(int size) { return size * std::chrono::milliseconds(125); }

  // The system may wake the new member on a core where another one runs, and often finds the free core after 25 ms only. Where
  // there is none, trials take a twentieth of the time.
  void begin_trial(clock::time_point now) {
    is_trial_ = true;
    trial_end_ = now + std::min<clock::duration>((now - last_failure_) / 20, std::chrono::milliseconds(60));
    set_most(most_ + 1);
  }
  void keep_all(clock::time_point now) {
    if (is_trial_) is_trial_ = false, pause_ = first_pause, next_trial_ = now + std::chrono::milliseconds(2);
    if (most_ >= most_asked_) most_ = INT_MAX;
    late_ = regions_ = 0;
  }
  void dismiss_one(clock::time_point now) {
    let_members_spin(spins_for_);
    one_leaves_ = false;
    pause_ = is_trial_ ? std::min(2 * pause_, longest_pause(late_team_)) : first_pause;
    if (is_trial_) last_failure_ = now;
    is_trial_ = false;
    next_trial_ = now + pause_;
    set_most(std::max(late_team_ - 1, 1));
  }
  // On free cores, too, a team starts too late now and then. Where the next one does so again, all cores are taken: members
  // that spin compete with the caller, whose work takes twice as long, and each of these teams costs some milliseconds. So they
  // go to sleep, for longer each time.
  void begin_alone(int threads) {
    using namespace std::chrono_literals;
    is_alone_ = true;
    const auto now = clock::now();
    if (now > next_team_ + 200ms) {
      alone_for_ = 40ms;
      next_team_ = now;
      return;
    }
    send_to_sleep(std::min(threads, most_));
    last_region = regions_begun;
    alone_for_ = std::min<clock::duration>(2 * alone_for_, 1s);
    next_team_ = clock::now() + alone_for_;
  }
  void call_all(int threads) {
    run_empty_region(std::min(threads, most_));
    last_region = regions_begun;
  }
  void set_most(int threads) {
    most_ = threads;
    late_ = regions_ = 0;
    unsettled_ = 2;  // a team of another size is formed anew, which takes longer
  }

  int most_ = INT_MAX;  // threads that found a core lately; no limit is known as long as all do
  int most_asked_ = 0;
  int regions_ = 0, late_ = 0, late_team_ = 0, unsettled_ = 0, spins_for_ = 0;
  unsigned unwatched_ = 0;
  bool is_trial_ = false, one_leaves_ = false, is_alone_ = false;
  clock::duration pause_ = first_pause, alone_for_{};
  clock::time_point next_trial_, trial_end_, last_failure_, last_, next_team_;
};

inline free_cores& free_cores_of_this_thread() {
  thread_local free_cores cores;
  return cores;
}

// How many of `threads` one region of short work pays for that runs on free cores: a third of the usual time is enough.
inline int paying_parts(int threads, double bytes) {
  return threads_by_size(threads, time_for(bytes), 0.35 * nuq_core_least_share);
}

// Beside a few programs a team begins some microseconds late. If it took this long, all cores are taken: to find that out by
// losing one member after the other would take a fifth of a second. Work that takes longer than the delay uses the team anyway.
inline constexpr double all_are_late = 1e6, time_slice = 4e6;

// For short work that any number of threads can share alike: body(rank, size) must give the same results for every size. It
// reads and writes about `bytes`. Where members have to be woken, more work is needed until they pay.
template <class Body>
void run_on_free_cores(int threads, double bytes, const Body& body) {
  threads = cores_left(threads);
  if (threads <= 1) return body(0, 1);
  if (members_sleep_at_once() && paying_threads(threads, 0, bytes) <= 1) return body(0, 1);
  free_cores& cores = free_cores_of_this_thread();
  if (cores.last_region != regions_begun) cores = {};
  const double time = std::max(all_are_late, time_for(bytes));
  if (time < time_slice && cores.are_all_taken(threads, starts_too_late(time))) return body(0, 1);
  const int size = cores.team(threads);
  if (size <= 1) return body(0, 1);
  cores.last_region = regions_begun + 1;
  if (!cores.watches()) return run_team(size, body);
  using clock = free_cores::clock;
  const auto called = clock::now();
  auto done = called;
  int came = size;
  std::atomic<bool> began_late = false;
  run_team(size, [&](int rank, int granted) {
    if (rank != 0 && clock::now() - called > free_cores::late_start) began_late.store(true, std::memory_order_relaxed);
    body(rank, granted);
    if (rank == 0) done = clock::now(), came = granted;
  });
  const auto end = clock::now();
  cores.note(came, began_late, done - called, end - done, end);
}

}  // namespace nuq
