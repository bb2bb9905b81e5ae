#pragma once

#include "direct_solver/processes/panels/kept_panels.hpp"
#include "direct_solver/processes/panels/level_groups.hpp"
#include "direct_solver/processes/panels/waiting_values.hpp"
#include "platform/core/processes/group.hpp"
#include "platform/core/solver/analysis/elimination.hpp"

namespace nuq::solver {

// A process's rows of a spread matrix, in its caller's arrays. Rows follow each other by rank; a process may have none. Of
// symmetric kinds there is one triangle.
template <class I>
struct own_rows {
  I first = 1;  // from 1
  I count = 0;
  const I* start = nullptr;  // count + 1
  const I* columns = nullptr;
  I base = 1;  // what `start` and `columns` count from
  const void* values = nullptr;

  std::int64_t entries() const { return count > 0 ? start[count] - start[0] : 0; }
};

// The way of the matrix's values to the processes that factor them. Each goes to one process, which knows its place: so a
// factorisation sends values only.
template <class I>
struct value_route {
  array<std::int64_t> send_count, send_start, receive_count, receive_start;  // one for each process, starts from 0
  array<I> entry;         // for each value that is sent the process's own entry, from 1; negative: its mirror image
  array<position> place;  // of each one received, from 0: first all of L, then those of U
};

// What the steps of the analysis pass on until the structure is there.
template <class I>
struct unfinished_structure {
  matrix_pattern<I> rows;  // without entries
  array<I> group;          // of each row, from 1, where similar rows form blocks
  row_groups<I> groups;
  symmetric_graph<I> graph;
  elimination<I> order;
};

// The vectors of a solve, column behind column; there are `whole.rhs_count`. All arrays belong to whoever solves.
struct solve_vectors {
  std::int64_t step = step::all;
  void *b = nullptr, *x = nullptr;  // whole on process 0 or everywhere, or each process's own rows, as parameter 39 says
  void* together = nullptr;         // on process 0, where they are in pieces: all of b, and later all of x
  void* inner = nullptr;            // on all processes, whole: in the factor's order
};

// What a process knows of a matrix whose rows are spread over several. All know the whole structure of the factor, each has
// only its own panels' values, and nobody ever has all values of the matrix.
template <class I>
struct distributed_record {
  // The structure is the same everywhere. `memory` counts for this record too, `factored` has the process's own panels, and
  // the map of entries is used up by the route.
  solver_record<I> whole;

  distributed::group processes{-1};
  I threads = 1;
  bool prints = false;           // on all or none: process 0 reports progress and missing memory
  bool prints_memory = false;    // the same: and what each process has before a factorisation
  analysis_settings settings;    // those of process 0 count
  const char* folder = nullptr;  // for factors on disk
  std::int64_t memory = 0;       // how much of one this process may have in memory, in bytes; 0: the usual part

  I order = 0;  // in rows
  own_rows<I> own;
  const I* last = nullptr;  // for each row of the matrix, on all processes: 1 marks those of a Schur complement
  array<I> group;           // the same: its group, from 1, where some rows have to stay together
  I group_count = 0;

  array<I> pattern_start, pattern_columns;  // of the whole matrix, from 0: each row increases and has its diagonal
  array<I> panels_by_process, ranks_by_node;
  process_shares<I> shares;
  std::optional<level_groups> groups;  // those who meet at each level
  unfinished_structure<I> unfinished;
  value_route<I> route;
  array<I> own_columns;  // whole rows of the pattern behind the columns that this process factors, one behind the other
  std::unique_ptr<panels_on_disk> on_disk;  // instead of the values in `factored`
  waiting_values<I> waiting;                // for a factorisation on disk
  bool lacks_last_rows = false;             // the factor has their panels as they are once all others are eliminated
  solve_vectors vectors;

  process_tree<I> tree() const { return {whole.dissection(), shares, whole.structure()}; }
  I rank() const { return static_cast<I>(processes.rank()); }

  // Where columns of L start in the values: they count scalars in any case.
  const position* value_start() const {
    return whole.block_value_start ? whole.block_value_start.data() : whole.column_start.data();
  }
  position value_count(I rank) const { return tree().length(value_start(), rank); }
  position u_value_count(I rank) const {
    return is_unsymmetric(whole.kind) ? tree().length(whole.u_column_start.data(), rank) : 0;
  }

  // The process's panels, as the steps of a shared factorisation take them.
  template <class T>
  kept_panels<T, I> kept() const {
    kept_panels<T, I> panels;
    panels.all = whole.template factor<T>(whole.factored);
    panels.shares = shares;
    panels.rank = rank();
    panels.all.on_disk = on_disk.get();
    for (I level = 0; level < shares.levels(); ++level) {
      panels.shift[level].l = tree().level_shift(value_start(), rank(), level);
      if (is_unsymmetric(whole.kind)) panels.shift[level].u = tree().level_shift(whole.u_column_start.data(), rank(), level);
    }
    return panels;
  }
};

}  // namespace nuq::solver
