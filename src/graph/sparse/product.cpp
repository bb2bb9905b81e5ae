// A matrix times a sparse vector, for every semiring and type.
//
// The entries of A that meet an entry of x are numbered through and cut into equal shares. Each share is added up in a table of
// its own; then the tables are joined, in their order, for a range of rows by each thread. A mask is asked only about rows that
// the product reaches. Where any product of a row will do and there are many, rows are searched instead (by_rows.hpp).

#include "graph/sparse/product.hpp"

#include <nuq/service.h>

#include <array>
#include <bit>
#include <limits>
#include <numeric>

#include "blas/round_up.hpp"
#include "blas/split.hpp"
#include "graph/kernels/stubs.hpp"
#include "graph/mask_test.hpp"
#include "graph/sparse/by_rows.hpp"
#include "graph/sparse/selected.hpp"
#include "graph/sparse/tables.hpp"
#include "sparse_blas/frequent_places.hpp"
#include "sparse_blas/span_of_indices.hpp"
#include "threading/paying_threads.hpp"
#include "threading/team.hpp"

namespace nuq::graph::sparse {
namespace {

using std::int64_t;

// body(Ring{}) for a semiring.
template <class Body>
auto with_ring(ring over, Body&& body) {
  switch (over) {
    case ring::plus_times_fp32: return body(plus_times<float>{});
    case ring::plus_times_i32: return body(plus_times<std::int32_t>{});
    case ring::any_times_fp32: return body(any_times<float>{});
    case ring::any_times_i32: return body(any_times<std::int32_t>{});
    case ring::min_plus_i32: return body(min_plus{});
    case ring::any_pair_bl: break;
  }
  return body(any_pair{});
}

// The columns that x selects, with x's values as the result's type: nothing after this knows the types of pointers or of x.
template <class R>
struct selection {
  work_array<int64_t> before, begin;
  work_array<R> x;
  selected_columns<R> columns;

  bool find(const operands& given, bool converts) {
    const int64_t count = given.x_nnz;
    before = make_work<int64_t>(count + 1);
    begin = make_work<int64_t>(count);
    if (converts) x = make_work<R>(count);
    if (!before || !begin || (converts && !x)) return false;
    constexpr double bytes_per_entry = 100;  // columns lie anywhere
    const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes_per_entry * static_cast<double>(count));
    run_parts(threads, threads, [&](long part) {
      const range mine = split::balanced(count, threads, part);
      with_index_type(given.pointer_type, [&]<class P>(P) {
        with_index_type(given.index_type, [&]<class I>(I) {
          const P* const col_ptr = static_cast<const P*>(given.col_ptr);
          for (int64_t e = mine.start; e < mine.end(); ++e) {
            const I column = static_cast<const I*>(given.x_indices)[e];
            begin[e] = col_ptr[column];
            before[e + 1] = col_ptr[column + 1] - col_ptr[column];
          }
        });
      });
      if constexpr (!std::is_same_v<R, bl>)
        if (converts)
          with_value_type(given.value_type, [&]<class V>(V) {
            for (int64_t e = mine.start; e < mine.end(); ++e) x[e] = convert<R>(static_cast<const V*>(given.x_values)[e]);
          });
    });
    before[0] = 0;
    for (int64_t e = 0; e < count; ++e) before[e + 1] += before[e];
    columns = {count, before.get(), begin.get(), x.get()};
    return true;
  }
  int64_t products() const { return columns.before[columns.count]; }
};

template <class Ring, class I, class Table>
void add_products(const operands& given, const selected_columns<typename Ring::result>& columns, int64_t first, int64_t last,
                  Table table) {
  using R = typename Ring::result;
  const I* const rows = static_cast<const I*>(given.row_idx);
  // Columns are short: they take up to twice as long where a loop's code begins in the middle of what processors fetch at once.
  const auto walk = [&](const auto& product) {
    if constexpr (any_product_will_do<Ring>)
      columns.for_each_piece_backward(first, last, [&](R x, int64_t begin, int64_t end) {
        [[clang::code_align(32)]] while (begin < end--)
          table.add(rows[end], product(end, x));
      });
    else
      columns.for_each_piece(first, last, [&](R x, int64_t begin, int64_t end) {
        [[clang::code_align(32)]] for (int64_t k = begin; k < end; ++k)
          table.add(rows[k], product(k, x));
      });
  };
  if constexpr (has_values<Ring>)
    if (given.reads_values)
      return with_value_type(given.value_type, [&]<class V>(V) {
        const V* const values = static_cast<const V*>(given.values);
        walk([&](int64_t k, R x) { return Ring::product(convert<R>(values[k]), x); });
      });
  walk([](int64_t, R x) { return x; });
}

// Calls body(test) with the mask's types.
template <class Body>
void with_mask(const mask_view& mask, const Body& body) {
  with_index_type(mask.index_type, [&]<class I>(I) {
    with_value_type(mask.value_type, [&]<class V>(V) {
      body(mask_test<I, V>(mask.full, mask.nnz, mask.indices, mask.values, mask.complemented));
    });
  });
}
bool asks(const mask_view& mask) { return mask.nnz >= 0; }

// All rows of y in memory of their final size.
template <class Ring, class I>
struct output {
  using R = typename Ring::result;
  work_array<I> indices;
  work_array<R> values;

  bool make(int64_t nnz) {
    indices = make_work<I>(nnz, 4096);
    values = make_work<R>(nnz, 4096);
    return indices && values;
  }
  void put(int64_t place, int64_t row, R value) {
    indices[place] = static_cast<I>(row);
    values[place] = has_values<Ring> ? value : R{1};
  }
  nuq_graph_status hand_over(int64_t nnz, result& y) {
    y = {nnz, indices.release(), values.release()};
    return NUQ_GRAPH_SUCCESS;
  }
};

template <class Ring, class I>
nuq_graph_status multiply_few(const operands& given, const mask_view& mask,
                              const selected_columns<typename Ring::result>& columns, int64_t products, result& y) {
  few_rows<Ring, I> table(products);
  if (!table.ready()) return NUQ_GRAPH_NO_MEMORY;
  add_products<Ring, I, few_rows<Ring, I>&>(given, columns, 0, products, table);
  I* const rows = table.rows();
  int64_t count = table.count();
  const int failure = [&] {
    if constexpr (sizeof(I) == 4)
      return nuq_graph_sort1_def_i64_i32_fp32(count, rows);
    else
      return nuq_graph_sort1_def_i64_i64_fp32(count, rows);
  }();
  if (failure) {
    nuq_serv_printf_s("Failed to sort the output indices \n");
    return NUQ_GRAPH_FAILED;
  }
  if (asks(mask))
    with_mask(mask, [&](auto test) {
      count = std::remove_if(rows, rows + count, [&](I row) { return !test.lets_through(row); }) - rows;
    });
  count = std::remove_if(rows, rows + count, [](I row) { return row < 0; }) - rows;
  output<Ring, I> out;
  if (!out.make(count)) return NUQ_GRAPH_NO_MEMORY;
  for (int64_t i = 0; i < count; ++i) out.put(i, rows[i], table.value(rows[i]));
  return out.hand_over(count, y);
}

// The tables of all shares: `reached` and `values` of each stand one behind the other. Rows are looked at eight at a time.
template <class Ring>
struct row_tables {
  using R = typename Ring::result;
  static constexpr int64_t together = 8;

  int count;
  int64_t rows;  // a multiple of 8
  work_array<std::uint8_t> reached;
  work_array<R> values;

  row_tables(int count, int64_t nrows)
      : count(count),
        rows(round_up(nrows, together)),
        reached(make_work<std::uint8_t>(count * rows)),
        values(make_work<R>(has_values<Ring> ? count * rows : 0)) {}

  std::uint64_t eight(int table, int64_t row) const {
    std::uint64_t word;
    std::memcpy(&word, reached.get() + table * rows + row, together);
    return word;
  }
  row_table<Ring> cleared(int table) {
    std::fill_n(reached.get() + table * rows, rows, std::uint8_t{0});
    return {reached.get() + table * rows, has_values<Ring> ? values.get() + table * rows : nullptr};
  }

  // Joins all tables in the first one, from the last one on as the products of a table.
  void join(int64_t first, int64_t last) {
    for (int64_t row = first; row < last && count > 1; row += together) {
      std::uint64_t any = eight(0, row);
      for (int table = 1; table < count; ++table) any |= eight(table, row);
      if (!any) continue;
      if constexpr (has_values<Ring>) {
        R sums[together];
        std::fill_n(sums, together, R{Ring::nothing});
        for (int table = count - 1; table >= 0; --table)
          for (int64_t i = 0; i < together; ++i) {
            const int64_t at = table * rows + row + i;
            const R sum = Ring::add(sums[i], values[at]);
            sums[i] = reached[at] ? sum : sums[i];
          }
        std::copy_n(sums, together, values.get() + row);
      }
      std::memcpy(reached.get() + row, &any, together);
    }
  }

  // body(row) for each row reached.
  template <class Body>
  void for_each(int64_t first, int64_t last, const Body& body) const {
    for (int64_t row = first; row < last; row += together)
      for (std::uint64_t left = eight(0, row); left; left &= left - 1) body(row + std::countr_zero(left) / 8);
  }
  int64_t reached_in(int64_t first, int64_t last) const {
    int64_t found = 0;
    for (int64_t row = first; row < last; row += together) found += std::popcount(eight(0, row));
    return found;
  }
};

// Joins the tables, and makes y of the rows that they have reached and the mask lets through.
template <class Ring, class I>
nuq_graph_status join(row_tables<Ring>& tables, int threads, const mask_view& mask, result& y) {
  const work_array<int64_t> places = make_work<int64_t>(threads + 1);
  if (!places) return NUQ_GRAPH_NO_MEMORY;
  const auto rows_of = [&](int64_t part) {
    const range eights = split::balanced(tables.rows / tables.together, threads, part);
    return range{eights.start * tables.together, eights.length * tables.together};
  };
  run_parts(threads, threads, [&](long part) {
    const range mine = rows_of(part);
    tables.join(mine.start, mine.end());
    if (asks(mask))
      with_mask(mask, [&](auto test) {
        tables.for_each(mine.start, mine.end(), [&](int64_t row) {
          if (!test.lets_through(row)) tables.reached[row] = 0;
        });
      });
    places[part + 1] = tables.reached_in(mine.start, mine.end());
  });
  places[0] = 0;
  std::partial_sum(places.get(), places.get() + threads + 1, places.get());

  output<Ring, I> out;
  if (!out.make(places[threads])) return NUQ_GRAPH_NO_MEMORY;
  run_parts(threads, threads, [&](long part) {
    const range mine = rows_of(part);
    int64_t next = places[part];
    tables.for_each(mine.start, mine.end(), [&](int64_t row) {
      if constexpr (has_values<Ring>)
        out.put(next++, row, tables.values[row]);
      else
        out.put(next++, row, {});
    });
  });
  return out.hand_over(places[threads], y);
}

template <class Ring, class I>
nuq_graph_status multiply_many(const operands& given, const mask_view& mask,
                               const selected_columns<typename Ring::result>& columns, int64_t products, int64_t nrows,
                               result& y) {
  // A share costs a table, which must not be more work than its products.
  constexpr double bytes_per_product = 30, tables_per_product_and_row = 8;
  const double affordable = 1 + tables_per_product_and_row * static_cast<double>(products) / static_cast<double>(nrows);
  const int shares = paying_threads(static_cast<int>(std::min<double>(nuq_serv_get_max_threads(), affordable)), 0,
                                    bytes_per_product * static_cast<double>(products));
  row_tables<Ring> tables(shares, nrows);
  if (!tables.reached || !tables.values) return NUQ_GRAPH_NO_MEMORY;
  constexpr bool rounds = std::is_same_v<Ring, plus_times<float>>;
  const int64_t usual = products / std::max<int64_t>(columns.count, 1) + 1;
  const frequent_places often({0, rounds ? columns.count : 0}, [&](int64_t column, const auto& note) {
    const int64_t length = columns.before[column + 1] - columns.before[column];
    if (length > 8 * usual) return;  // it says little about the others
    const I* const rows = static_cast<const I*>(given.row_idx) + columns.begin[column];
    std::for_each_n(rows, length, note);
  });
  run_parts(shares, shares, [&](long share) {
    const row_table<Ring> table = tables.cleared(static_cast<int>(share));
    const auto add = [&](range some) { add_products<Ring, I>(given, columns, some.start, some.end(), table); };
    const range mine = split::balanced(products, shares, share);
    if constexpr (rounds)
      add_in_slices<float>(mine, often, 1, add, [&](int64_t row, int64_t) { return table.sum(row); });
    else
      add(mine);
  });
  return join<Ring, I>(tables, shares, mask, y);
}

// About how many rows a mask with a value for each lets through, by some of them.
int64_t rows_let_through(const mask_view& mask) {
  const int64_t step = mask.nnz / 256 + 1;
  int64_t found = 0;
  with_mask(mask, [&](auto test) {
    for (int64_t row = 0; row < mask.nnz; row += step) found += test.lets_through_at(row);
  });
  return found * step;
}

// Whether rows are found sooner by reading them than by adding up the columns. Their mask has a value for each.
bool searches_rows(const operands& given, const mask_view& mask, int64_t products) {
  constexpr int64_t least_share = 20;  // of the matrix: for less it isn't worth asking the mask
  if (!given.rows || !mask.full || products <= given.rows->nnz / least_share) return false;
  // In nanoseconds. No processor foresees where a column ends, nor how far a row is read.
  constexpr double for_product = 1, for_column = 6, for_row = 1.5, for_row_read = 8;
  return for_row * static_cast<double>(given.nrows) + for_row_read * static_cast<double>(rows_let_through(mask)) <
         for_product * static_cast<double>(products) + for_column * static_cast<double>(given.x_nnz);
}

template <class Ring, class I>
nuq_graph_status search_rows(const operands& given, const mask_view& mask, const typename Ring::result* x, result& y) {
  const row_search<Ring, I> search(given, x);
  row_tables<Ring> tables(1, given.nrows);
  if (!search.ready() || !tables.reached || !tables.values) return NUQ_GRAPH_NO_MEMORY;
  std::fill_n(tables.reached.get() + given.nrows, tables.rows - given.nrows, std::uint8_t{0});
  constexpr double bytes_per_row = 50;
  const int threads = paying_threads(nuq_serv_get_max_threads(), 0, bytes_per_row * static_cast<double>(given.nrows));
  search.run(threads, tables.reached.get(), tables.values.get(), [&](int64_t first, int64_t last) {
    std::uint8_t* const reached = tables.reached.get();
    with_mask(mask, [=](auto test) {
      for (int64_t row = first; row < last; ++row) reached[row] = test.lets_through_at(row);
    });
  });
  return join<Ring, I>(tables, threads, {}, y);
}

// Of rows below 0, which y doesn't have, only hashing knows what to do: it is chosen for very many rows.
template <class I>
int64_t rows_needed(const operands& given, const int64_t* begin, const int64_t* before) {
  constexpr int64_t long_column = sizeof(I) == sizeof(int64_t) ? 0 : 64;
  index_span<I> span{0, 0};
  std::uint64_t last = 0;  // a row below 0 comes after all others
  for (int64_t e = 0; e < given.x_nnz; ++e) {
    const I* const rows = static_cast<const I*>(given.row_idx) + begin[e];
    const int64_t length = before[e + 1] - before[e];
    if (length >= long_column)
      span = widened(span, rows, length);
    else  // in short columns narrow numbers are faster as wide ones
      for (int64_t k = 0; k < length; ++k) last = std::max(last, static_cast<std::uint64_t>(int64_t{rows[k]}));
  }
  if (span.lowest < 0 || static_cast<int64_t>(last) < 0) return std::numeric_limits<int64_t>::max();
  return std::max<int64_t>(span.highest, static_cast<int64_t>(last)) + 1;
}

}  // namespace

nuq_graph_status multiply(const operands& given, const mask_view& mask, result& y) {
  return with_ring(given.over, [&]<class Ring>(Ring) {
    selection<typename Ring::result> selected;
    if (!selected.find(given, has_values<Ring>)) return NUQ_GRAPH_NO_MEMORY;
    return with_index_type(given.index_type, [&]<class I>(I) {
      const int64_t products = selected.products();
      if constexpr (any_product_will_do<Ring>)
        if (searches_rows(given, mask, products)) return search_rows<Ring, I>(given, mask, selected.x.get(), y);
      const int64_t nrows = given.nrows >= 0 ? given.nrows : rows_needed<I>(given, selected.begin.get(), selected.before.get());
      constexpr int64_t rows_per_product = 64;  // below, clearing and reading a byte for each row takes longer than hashing
      return products < nrows / rows_per_product ? multiply_few<Ring, I>(given, mask, selected.columns, products, y)
                                                 : multiply_many<Ring, I>(given, mask, selected.columns, products, nrows, y);
    });
  });
}

}  // namespace nuq::graph::sparse
