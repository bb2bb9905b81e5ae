/*
 * Loads the reference library at run time and reaches its functions and objects by name, with
 * their types taken from the header by decltype. The constructor starts the library before it sets
 * the thread count, as GrB_init must come before other GraphBLAS calls. What goes through call()
 * ends the process on any status but success, so callers need no checks of their own.
 */
#pragma once

#include <GraphBLAS.h>

#include "graph/rmat.hpp"
#include "support/turns.hpp"

// SuiteSparse:GraphBLAS as the reference, for use in a reference process. Its header only tells the types.
namespace nuq::bench {

class graphblas {
 public:
  explicit graphblas(int threads) : library_("/usr/lib/x86_64-linux-gnu/libgraphblas.so.7", "libgraphblas7") {
    call<decltype(GrB_init)>("GrB_init", GrB_NONBLOCKING);
    call<decltype(GxB_Global_Option_set)>("GxB_Global_Option_set", GxB_GLOBAL_NTHREADS, threads);
  }

  // NUQ_GRB(library, GrB_wait)(...) calls it.
  template <class Function>
  Function* get(const char* name) const {
    return library_.get<Function>(name);
  }
  // A type, operator or semiring of the library's own.
  template <class Object>
  Object object(const char* name) const {
    // The library's types and semirings are global variables that hold handles. The symbol's
    // address is therefore read as a pointer to a handle, and the handle is returned.
    return *reinterpret_cast<Object*>(library_.get<char>(name));
  }

  GrB_Matrix matrix(const rmat_graph& graph, const char* type) const {
    std::vector<GrB_Index> rows, columns(graph.index.begin(), graph.index.end());
    // Spells out the row of each entry: growing to the row's end fills the new places with its
    // number. Pointers 0, 2, 2, 3 give rows 0, 0, 2, and the empty row 1 adds nothing.
    for (std::int64_t row = 0; row < graph.n; ++row) rows.resize(graph.pointer[row + 1], row);
    GrB_Matrix a = nullptr;
    call<decltype(GrB_Matrix_new)>("GrB_Matrix_new", &a, object<GrB_Type>(type), graph.n, graph.n);
    // The plus operator would add up duplicates, but the graph has none. Integer values are cast
    // to the matrix's type.
    call<decltype(GrB_Matrix_build_INT32)>("GrB_Matrix_build_INT32", a, rows.data(), columns.data(), graph.value.data(),
                                           rows.size(), object<GrB_BinaryOp>("GrB_PLUS_INT32"));
    call<decltype(GrB_Matrix_wait)>("GrB_Matrix_wait", a, GrB_MATERIALIZE);
    return a;
  }

  template <class Function, class... Arguments>
  void call(const char* name, Arguments... arguments) const {
    if (const GrB_Info info = get<Function>(name)(arguments...); info != GrB_SUCCESS) {
      std::fprintf(stderr, "%s: %d\n", name, static_cast<int>(info));
      // Leaves at once, without running destructors or exit handlers.
      std::_Exit(1);
    }
  }

 private:
  reference_library library_;
};

}  // namespace nuq::bench
