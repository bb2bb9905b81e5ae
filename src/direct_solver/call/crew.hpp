#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "platform/core/processes/group.hpp"
#include "platform/core/solver/analysis/matrix_pattern.hpp"

// Factors that several processes share, of matrices that stand whole on process 0. It runs the phases of a call as if it were
// alone, and calls the others wherever it factors or solves.
namespace nuq::solver {

struct crew_task {
  enum : std::int64_t { go_home, begin, factor, solve };

  std::int64_t what = go_home;
  std::int64_t factor_number = 1, factor_count = 1;
  std::int64_t kind = 0, is_single = 0;                                        // to begin
  std::int64_t pivoting = 0, prints = 0;                                       // to factor
  std::int64_t columns = 1, step = step::all, transposed = 0, conjugated = 0;  // to solve
};

// What another process than 0 has of a factor.
class crew_member {
 public:
  virtual ~crew_member() = default;
  virtual void work(const crew_task& task) = 0;
};

// How many this process may use.
int crew_threads();

template <class I>
class crew {
 public:
  const distributed::group& processes() const { return all_; }
  // How process 0 analyses a matrix that all will factor.
  analysis_settings settings(int threads) const;

  // All processes begin a call together. An analysis makes the factors useless that they have.
  void meet(std::int64_t communicator, bool analyses) {
    all_ = distributed::group(communicator);
    if (analyses) members_.reset();
    is_met_ = true;
    is_awake_ = false;
  }

  // Process 0: whether the others wait for tasks, how it gives them one, and the end of the call.
  bool is_met() const { return is_met_; }
  void ask(const crew_task& task) { pass_on(task); }
  void go_home() {
    ask({});
    is_met_ = false;
  }

  // The others: work until they may go home.
  void help();

 private:
  // From process 0 to all. The first task may be a long time coming.
  crew_task pass_on(crew_task task) {
    if (!is_awake_) all_.wait_for(0);
    is_awake_ = true;
    all_.broadcast(&task.what, sizeof task / sizeof task.what);
    return task;
  }
  bool begin(const crew_task& task);

  distributed::group all_{-1};
  std::unique_ptr<std::unique_ptr<crew_member>[]> members_;  // one for each factor
  bool is_met_ = false, is_awake_ = false;
};

// Process 0's part of a factor of numbers of this type. Null: no memory.
template <class T, class I>
std::unique_ptr<factor_elsewhere> new_factor_of_crew();

}  // namespace nuq::solver
