// Each case runs in a process of its own: the environment and the topology are read once. The machine is a made-up one of
// two processors with eight cores and sixteen hardware threads, and the OpenMP runtime offers sixteen.

#include <gtest/gtest.h>
#include <nuq/service.h>
#include <omp.h>

#include <array>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "platform/core/services.h"
#include "support/new_process.hpp"
#include "threading/local_threads.hpp"

namespace {

int offered = 16;

}  // namespace

// Both are found before those of the libraries.
extern "C" NUQ_VISIBLE int omp_get_max_threads() { return offered; }
extern "C" void nuq_serv_cpu_topology(int* packages, int* physical, int* logical) {
  *packages = 2;
  *physical = 8;
  *logical = 16;
}

namespace nuq {
namespace {

using counts = std::array<int, 5>;  // by domain

counts same(int count) { return {count, count, count, count, count}; }

counts all_counts() {
  counts answers;
  // The index is the domain's number: 0 for all, then BLAS, FFT, VML and ZARELO, the order of the
  // expected arrays below.
  for (int domain = 0; domain < 5; ++domain) answers[domain] = nuq_serv_domain_get_max_threads(domain);
  return answers;
}

void set_environment(const std::vector<std::string>& assignments) {
  // An inherited OMP_NUM_THREADS would pass for a deliberate choice and end the division of cores
  // among processes.
  for (const char* name : {"OMP_NUM_THREADS", "OMP_THREAD_LIMIT"}) unsetenv(name);
  for (const std::string& assignment : assignments) {
    // Only the first equals sign divides, since values contain some too:
    // NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_ALL=4 sets the value NUQ_DOMAIN_ALL=4.
    const std::size_t equals = assignment.find('=');
    setenv(assignment.substr(0, equals).c_str(), assignment.substr(equals + 1).c_str(), 1);
  }
}

struct environment_case {
  const char* name;
  std::vector<std::string> environment;
  counts expected;
};

TEST(ThreadCount, FollowsTheEnvironment) {
  const std::string fixed = "NUQ_DYNAMIC=false";  // shows the count itself, without the limit of eight cores
  // Dynamic mode caps counts at the eight cores, so 12 becomes 8. A thread count of 0 is ignored,
  // a negative or malformed one becomes 1, and a domain without an entry takes the general count.
  // Processes divide the cores: 8 / 4 gives 2 threads at thread level 1 or 3, 8 / 16 is raised to
  // 1, and without a known level each process gets 1. A general count that was chosen ends this
  // division, while one chosen for a single domain holds for that domain alone.
  const environment_case cases[] = {
      {"nothing set: one thread a core", {}, same(8)},
      {"dynamic mode off: what the runtime offers", {fixed}, same(16)},
      {"quoted", {"NUQ_DYNAMIC=\"false\""}, same(16)},
      {"only false turns dynamic mode off", {"NUQ_DYNAMIC=False"}, same(8)},

      {"a count", {fixed, "NUQ_NUM_THREADS=12"}, same(12)},
      {"a count above the cores", {"NUQ_NUM_THREADS=12"}, same(8)},
      {"0 is no count", {fixed, "NUQ_NUM_THREADS=0"}, same(16)},
      {"a sign", {fixed, "NUQ_NUM_THREADS=-2"}, same(1)},
      {"a list", {fixed, "NUQ_NUM_THREADS=8,4"}, same(1)},

      {"domains", {"NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_ALL=4, NUQ_DOMAIN_BLAS=2"}, {4, 2, 4, 4, 4}},
      {"other separators", {"NUQ_DOMAIN_NUM_THREADS='NUQ_DOMAIN_ALL 4;NUQ_DOMAIN_FFT = 2:NUQ_DOMAIN_VML=3'"}, {4, 4, 2, 3, 4}},
      {"a colon belongs to the name", {"NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_BLAS:2"}, same(8)},
      {"no value", {"NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_VML"}, {8, 8, 8, 1, 8}},
      {"no number", {"NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_ZARELO=2x"}, {8, 8, 8, 8, 1}},
      {"the first one counts", {"NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_FFT=0,NUQ_DOMAIN_FFT=3,NUQ_DOMAIN_FFT=5"}, {8, 8, 3, 8, 8}},
      {"the list ends without a name", {"NUQ_DOMAIN_NUM_THREADS==4 NUQ_DOMAIN_BLAS=2"}, same(8)},
      {"the plain variable wins",
       {"NUQ_NUM_THREADS=6", "NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_ALL=2,NUQ_DOMAIN_BLAS=4"},
       {6, 4, 6, 6, 6}},

      {"processes that can't bear threads", {"NUQ_MPI_PPN=4"}, same(1)},
      {"processes share the cores", {"NUQ_MPI_PPN=4", "O_MPI_THREAD_LEVEL=3"}, same(2)},
      {"an unknown thread level", {"NUQ_MPI_PPN=4", "O_MPI_THREAD_LEVEL=4"}, same(1)},
      {"more processes than cores", {"NUQ_MPI_PPN=16", "O_MPI_THREAD_LEVEL=3"}, same(1)},
      {"0 processes: the next launcher", {"NUQ_MPI_PPN=0", "OMPI_COMM_WORLD_LOCAL_SIZE=4", "O_MPI_THREAD_LEVEL=1"}, same(2)},
      {"a pin mapping", {"O_MPI_PIN_MAPPING=2:0,1", "O_MPI_THREAD_LEVEL=1"}, same(4)},
      {"not a count of processes", {"NUQ_MPI_PPN=4x"}, same(8)},
      {"the runtime's count was chosen", {"NUQ_MPI_PPN=4", "OMP_NUM_THREADS=16"}, same(8)},
      {"our count was chosen", {"NUQ_MPI_PPN=4", "NUQ_NUM_THREADS=6"}, same(6)},
      {"one domain's count was chosen", {"NUQ_MPI_PPN=4", "NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_BLAS=3"}, {1, 3, 1, 1, 1}},
  };
  for (const environment_case& c : cases) {
    SCOPED_TRACE(c.name);
    const counts answers = test::in_new_process([&] {
      set_environment(c.environment);
      return all_counts();
    });
    EXPECT_EQ(answers, c.expected);
  }
}

TEST(ThreadCount, IsOneWhenTheRuntimeOffersNone) {
  const counts answers = test::in_new_process([] {
    offered = -7;
    return all_counts();
  });
  EXPECT_EQ(answers, same(1));
}

struct setter_case {
  const char* name;
  void (*set)();
  counts expected;
};

// Against an environment that asks for other values, before and after it was read.
TEST(ThreadCount, SettersWinOverTheEnvironment) {
  // The starting point is 7 for all and 5 for BLAS. A general count of 3 leaves BLAS at 5, for a
  // domain's own count goes first. A 0 for BLAS drops even the 5 from the environment, so BLAS
  // follows the 7. Processes without threads hold all domains at 1. With dynamic mode off, 32
  // passes both the eight cores and the sixteen threads offered.
  const setter_case cases[] = {
      {"all domains", [] { nuq_serv_set_num_threads(3); }, {3, 5, 3, 3, 3}},
      {"one domain", [] { nuq_serv_domain_set_num_threads(4, NUQ_DOMAIN_BLAS); }, {7, 4, 7, 7, 7}},
      {"0 gives a domain back to the others", [] { nuq_serv_domain_set_num_threads(0, NUQ_DOMAIN_BLAS); }, same(7)},
      {"bad values change nothing",
       [] {
         nuq_serv_set_num_threads(0);
         // Domains run from 0 to 4, so 5 and -1 name none, and -1 is no count either. Refused
         // calls return 0; any other sum ends the child before it can answer.
         if (nuq_serv_domain_set_num_threads(4, 5) + nuq_serv_domain_set_num_threads(4, -1) +
             nuq_serv_domain_set_num_threads(-1, NUQ_DOMAIN_BLAS)) {
           std::abort();
         }
       },
       {7, 5, 7, 7, 7}},
      {"processes without threads", [] { nuq_serv_mpi_safe(2); }, same(1)},
      {"processes with threads", [] { nuq_serv_mpi_safe(1); }, {7, 5, 7, 7, 7}},
      {"dynamic mode off",
       [] {
         nuq_serv_set_dynamic(0);
         nuq_serv_set_num_threads(32);
       },
       {32, 5, 32, 32, 32}},
  };
  for (const setter_case& c : cases) {
    for (const bool read_before : {false, true}) {
      SCOPED_TRACE(c.name + std::string(read_before ? ", after the first query" : ", before it"));
      const counts answers = test::in_new_process([&] {
        set_environment({"NUQ_NUM_THREADS=7", "NUQ_DOMAIN_NUM_THREADS=NUQ_DOMAIN_BLAS=5"});
        // This query makes the settings be read before the setter runs. In the other pass the
        // setter comes first, and the later reading must not overwrite its value.
        if (read_before) nuq_serv_get_dynamic();
        c.set();
        return all_counts();
      });
      EXPECT_EQ(answers, c.expected);
    }
  }
}

TEST(ThreadCount, StripesAndTopology) {
  const auto answers = [](const char* stripes, int set) {
    return test::in_new_process([=] {
      set_environment({std::string("NUQ_NUM_STRIPES=") + stripes});
      nuq_serv_set_num_stripes(set);
      return std::array{nuq_serv_get_num_stripes(), nuq_serv_get_ncpus(), nuq_serv_get_ncorespercpu(), nuq_serv_get_ht(),
                        nuq_serv_get_nlogicalcores()};
    });
  };
  // Eight cores on two processors make 4 each, and having more hardware threads than cores gives
  // the 1. Setting -1 leaves the stripes to the environment, where 0 is a valid count and a word
  // counts as unset. A 2 that is set wins over the 4 there.
  EXPECT_EQ(answers("", -1), (std::array{-1, 2, 4, 1, 16}));
  EXPECT_EQ(answers("0", -1)[0], 0);
  EXPECT_EQ(answers("word", -1)[0], -1);
  EXPECT_EQ(answers("4", 2)[0], 2);
}

TEST(ThreadCount, IsOneInsideAParallelRegion) {
  const auto answers_in_region = [](bool dynamic) {
    return test::in_new_process([=] {
      set_environment({});
      nuq_serv_set_dynamic(dynamic);
      std::array<int, 2> answers{};
#pragma omp parallel num_threads(2)
      // Each thread writes its own element, so they need no lock. An element that no thread fills
      // stays 0 and fails the comparison.
      answers[omp_get_thread_num()] = nuq_serv_get_max_threads();
      return answers;
    });
  };
  EXPECT_EQ(answers_in_region(true), (std::array{1, 1}));
  // Only dynamic mode reduces the count to one inside a region; without it both threads are told
  // sixteen.
  EXPECT_EQ(answers_in_region(false), (std::array{16, 16}));
}

// What users complain of most: a count that leaks out of the place where it was set.
TEST(ThreadCount, OverrideBelongsToOneThreadAndOneScope) {
  struct result {
    int inside, in_region, elsewhere, after_exception, none;
  };
  const result seen = test::in_new_process([] {
    set_environment({});
    result r{};
    try {
      const local_threads outer(12);
      r.inside = nuq_serv_get_max_threads();
#pragma omp parallel num_threads(2)
      // Thread 0 of the region is the one that made the override, so it still sees 12, where
      // dynamic mode alone would answer 1.
      if (omp_get_thread_num() == 0) r.in_region = nuq_serv_domain_get_max_threads(NUQ_DOMAIN_FFT);
      std::thread([&] { r.elsewhere = nuq_serv_get_max_threads(); }).join();
      const local_threads inner(1);
      // Unwinding destroys inner before outer, so the override goes from 1 over 12 to none, and
      // the general 8 shows again.
      throw 0;
    } catch (int) {
      r.after_exception = nuq_serv_get_max_threads();
    }
    nuq_serv_set_num_threads_local(-5);
    r.none = nuq_serv_get_max_threads();
    // A negative override is stored but counts as none: the query gives 8, yet the setter hands
    // back the -5 it replaces.
    if (nuq_serv_set_num_threads_local(0) != -5) std::abort();
    return r;
  });
  EXPECT_EQ(seen.inside, 12);
  EXPECT_EQ(seen.in_region, 12);
  EXPECT_EQ(seen.elsewhere, 8);
  EXPECT_EQ(seen.after_exception, 8);
  EXPECT_EQ(seen.none, 8);
}

}  // namespace
}  // namespace nuq
