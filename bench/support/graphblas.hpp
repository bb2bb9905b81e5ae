#pragma once

#include "support/turns.hpp"

// What the benchmarks use of Debian's GraphBLAS, loaded at run time: call it in the reference process alone.
namespace nuq::bench {

class graphblas {
 public:
  using matrix = void*;
  using index = std::uint64_t;

  graphblas() : library_("/usr/lib/x86_64-linux-gnu/libgraphblas.so.7", "libgraphblas7") {
    call<int(int)>("GrB_init", 1);  // blocking: every call does its work at once
  }

  matrix make_empty(index rows, index columns) {
    matrix a = nullptr;
    call<int(matrix*, void*, index, index)>("GrB_Matrix_new", &a, global("GrB_FP64"), rows, columns);
    return a;
  }
  matrix build(index rows, index columns, const std::vector<index>& i, const std::vector<index>& j,
               const std::vector<double>& x) {
    const matrix a = make_empty(rows, columns);
    call<int(matrix, const index*, const index*, const double*, index, void*)>("GrB_Matrix_build_FP64", a, i.data(), j.data(),
                                                                               x.data(), i.size(), global("GrB_PLUS_FP64"));
    return a;
  }
  void transpose(matrix c, matrix a) {
    call<int(matrix, void*, void*, matrix, void*)>("GrB_transpose", c, nullptr, nullptr, a, nullptr);
  }
  // C = A B, or C = A + B, with everything that the library likes to put off.
  void multiply(matrix c, matrix a, matrix b, bool transposed = false) {
    void* const descriptor = transposed ? global("GrB_DESC_T0") : nullptr;
    call<int(matrix, void*, void*, void*, matrix, matrix, void*)>("GrB_mxm", c, nullptr, nullptr,
                                                                  global("GrB_PLUS_TIMES_SEMIRING_FP64"), a, b, descriptor);
    finish(c);
  }
  void add(matrix c, matrix a, matrix b) {
    call<int(matrix, void*, void*, void*, matrix, matrix, void*)>("GrB_Matrix_eWiseAdd_BinaryOp", c, nullptr, nullptr,
                                                                  global("GrB_PLUS_FP64"), a, b, nullptr);
    finish(c);
  }
  void finish(matrix c) {
    constexpr int materialize = 1;
    call<int(matrix, int)>("GrB_Matrix_wait", c, materialize);
  }
  void free(matrix a) { call<int(matrix*)>("GrB_Matrix_free", &a); }

 private:
  void* global(const char* name) { return *library_.get<void*>(name); }
  template <class Function, class... Arguments>
  void call(const char* name, Arguments... arguments) {
    const int status = library_.get<Function>(name)(arguments...);
    if (status != 0) std::fprintf(stderr, "%s answers %d\n", name, status), std::_Exit(1);
  }

  reference_library library_;
};

// One row for a call and its like in the reference process, which `prepare` makes ready there.
template <class Ours, class Prepare>
void beside_graphblas(benchmark::State& state, const char* label, const Ours& ours, const Prepare& prepare) {
  spin_briefly();
  reference_process reference(prepare);
  regain_pages(ours);
  std::vector<double> taken[2];
  for (auto _ : state) {
    taken[0].push_back(burst(ours));
    state.SetIterationTime(taken[0].back());
    settle();
    taken[1].push_back(reference.turn());
  }
  state.SetLabel(label);
  state.counters["ms"] = median(taken[0]) * 1e3;
  state.counters["graphblas_ms"] = median(taken[1]) * 1e3;
  state.counters["times_graphblas"] = median(taken[1]) / median(taken[0]);
  state.counters["threads"] = nuq_serv_get_max_threads();
}

}  // namespace nuq::bench
