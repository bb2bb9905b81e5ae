// Fill-reducing order of a mesh on 1 to 8 threads, beside METIS on one.

#include <nuq/direct_solver.h>

#include <memory>

#include "support/turns.hpp"
#include "tests/direct_solver/graphs.hpp"

namespace nuq::bench {
namespace {

using graph = test::graph<std::int32_t>;
using list = std::vector<std::int32_t>;

// Built with 32-bit integers, as Debian does.
using metis_nodend = int(std::int32_t* count, std::int32_t* start, std::int32_t* neighbours, std::int32_t* weights,
                         std::int32_t* options, std::int32_t* vertex_at, std::int32_t* place_of);

// METIS takes pointers to data that is not const, so the object has its own copy of the graph.
// factor_entries() means something only after a call has filled both lists.
class metis_order {
 public:
  // count_ is declared before the two lists and so is set by the time they take it as their size.
  explicit metis_order(const graph& g)
      : library_("libmetis.so.5", "libmetis5"), graph_(g), count_(g.count()), vertex_at_(count_), place_of_(count_) {}
  void operator()() {
    // Null for weights and options stands for equal weights and METIS's defaults.
    library_.get<metis_nodend>("METIS_NodeND")(&count_, graph_.row_start.data(), graph_.neighbours.data(), nullptr, nullptr,
                                               vertex_at_.data(), place_of_.data());
  }
  std::int64_t factor_entries() const { return test::factor_entries(graph_, vertex_at_, place_of_); }

 private:
  reference_library library_;
  graph graph_;
  std::int32_t count_;
  list vertex_at_, place_of_;
};

void order(benchmark::State& state, test::pattern (*make)()) {
  const graph g(make());
  const std::int32_t count = g.count(), from_zero = 0, defaults = 0, threads = static_cast<std::int32_t>(state.range(0));
  spin_briefly();
  reference_process reference([&] { return [metis = std::make_shared<metis_order>(g)] { (*metis)(); }; });

  list vertex_at(count), place_of(count), tree(32);
  std::vector<double> own, theirs;
  for (auto _ : state) {
    own.push_back(burst([&] {
      // The call gets the address of parts, which is not const, so it is set to 8 again before
      // every call.
      std::int32_t parts = 8, error;
      nuq_pds_lp64_metis_nodend_zarelo_hcx(&count, g.row_start.data(), g.neighbours.data(), &from_zero, &defaults,
                                           vertex_at.data(), place_of.data(), &threads, tree.data(), &parts, &error);
    }));
    state.SetIterationTime(own.back());
    settle();
    theirs.push_back(reference.turn());
  }
  // reference.turn() gives only a time, so METIS orders the graph once more here, untimed, to have
  // an order whose fill can be counted.
  metis_order metis(g);
  metis();
  state.counters["ms"] = median(own) * 1e3;
  state.counters["reference_ms"] = median(theirs) * 1e3;
  // Above 1 is good here and bad in the next counter: 300 ms for METIS and 100 ms for ours give 3,
  // while 1.1 for the fill means a tenth more entries in our factor.
  state.counters["times_reference"] = median(theirs) / median(own);
  state.counters["fill_of_reference"] =
      static_cast<double>(test::factor_entries(g, vertex_at, place_of)) / static_cast<double>(metis.factor_entries());
}

void rows(benchmark::internal::Benchmark* benchmark) {
  benchmark->UseManualTime()->Iterations(2)->Unit(benchmark::kMillisecond)->ArgName("threads")->Arg(1)->Arg(2)->Arg(4)->Arg(8);
}
// A lambda without captures converts to the plain function pointer that order() takes. This mesh
// has 64000 vertices, the plane 90000.
BENCHMARK_CAPTURE(order, space, [] { return test::grid_pattern(40, 40, 40); })->Apply(rows);
BENCHMARK_CAPTURE(order, plane, [] { return test::grid_pattern(300, 300); })->Apply(rows);

}  // namespace
}  // namespace nuq::bench

BENCHMARK_MAIN();
