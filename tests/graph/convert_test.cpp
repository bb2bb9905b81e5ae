// The missing half of a matrix: every typed conversion against plain loops, and what a record does with the new arrays.

#include "graph/convert.hpp"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "graph/arrays.hpp"
#include "support/teams.hpp"

namespace nuq::test {
namespace {

using std::int64_t;
using std::uint32_t;
using numbers = std::vector<int64_t>;

sparse_lines transposed(const sparse_lines& a) {
  sparse_lines t(a);
  std::swap(t.lines, t.positions);
  // The copy only supplies the sizes. The result starts at 0 even though the input's pointers
  // start at 3, and the expected arrays of the tests rely on that.
  t.pointer = {0}, t.index.clear(), t.value.clear();
  for (int64_t position = 0; position < a.positions; ++position) {
    for (int64_t line = 0; line < a.lines; ++line)
      for (int64_t j = a.pointer[line]; j < a.pointer[line + 1]; ++j)
        if (a.index[j] == position) {
          t.index.push_back(line);
          t.value.push_back(a.value[j]);
        }
    t.pointer.push_back(static_cast<int64_t>(t.index.size()));
  }
  return t;
}

TEST(conversion, EveryTypeMovesEveryEntry) {
  const sparse_lines a(60, 50, 1), few(2, 300, 2);  // the second has more positions than entries
  sparse_lines mesh(60, 60, 3);                     // threads meet positions of their own
  for (int64_t line = 0; line < mesh.lines; ++line)
    for (int64_t j = mesh.pointer[line]; j < mesh.pointer[line + 1]; ++j) mesh.index[j] = (line + mesh.index[j] % 3) % 60;
  for (const sparse_lines* m : {&a, &few, static_cast<const sparse_lines*>(&mesh)}) {
    const sparse_lines expected = transposed(*m);
    in_every_team([&] {
      for (int slot = 0; slot < 40; ++slot) {
        SCOPED_TRACE(testing::Message() << "slot " << slot);
        // The slot number encodes the types: its upper half picks the pointer type, the tens the
        // index type, each pair of slots a value type, and odd slots carry no values. Slot 33 has
        // pointer type 1, index type 2 and value type (16 % 5 + 1) % 5 = 2.
        const uint32_t ptr_type = slot / 20 ? 1 : 2, idx_type = slot / 10 % 2 ? 2 : 1, val_type = (slot / 2 % 5 + 1) % 5;
        typed_array ptr(ptr_type, m->pointer), idx(idx_type, m->index), val(val_type, m->value);
        void *new_ptr, *new_idx, *new_val = nullptr;
        ASSERT_EQ(
            nuq_graph_create_transposed_format_thr_funcptr_table[slot](
                m->lines, m->positions, ptr.data(), idx.data(), slot % 2 ? nullptr : val.data(), &new_ptr, &new_idx, &new_val),
            0);
        EXPECT_EQ(numbers_of(ptr_type, new_ptr, m->positions + 1), expected.pointer);
        EXPECT_EQ(numbers_of(idx_type, new_idx, m->nnz()), expected.index);
        if (slot % 2)
          EXPECT_EQ(new_val, nullptr);
        else
          EXPECT_EQ(numbers_of(val_type, new_val, m->nnz()), expected.value);
        // The new arrays belong to the caller, who must release them with the library's own
        // function.
        for (void* array : {new_ptr, new_idx, new_val}) nuq_serv_free(array);
      }
    });
  }
}

// Very many positions in no order are sorted in another way. Three entries in a row often share their position and keep their
// order.
TEST(conversion, EntriesGoFarApart) {
  constexpr int64_t lines = 1000, positions = 600'000, entries = 30'000;
  std::mt19937 random(5);
  numbers pointer(lines + 1, 3 + entries), index(3 + entries), value(3 + entries);
  for (int64_t line = 0; line < lines; ++line) pointer[line] = 3 + line * line * entries / (lines * lines);
  for (int64_t j = 3; j < 3 + entries; ++j) {
    // The first j is 3, a multiple of 3, so each group of three begins with a random position and
    // the unused entries before it are never copied.
    index[j] = j % 3 ? index[j - 1] : static_cast<int64_t>(random() % positions);
    // A value is the number of its entry, so the moved values can be compared with order directly.
    value[j] = j;
  }
  numbers order(entries), expected_lines, expected_pointer(positions + 1);
  std::iota(order.begin(), order.end(), int64_t{3});
  // Equal positions are ordered by entry number, which makes the result stable although std::sort
  // isn't.
  std::sort(order.begin(), order.end(), [&](int64_t a, int64_t b) { return std::pair(index[a], a) < std::pair(index[b], b); });
  for (const int64_t j : order) {
    expected_lines.push_back(std::upper_bound(pointer.begin(), pointer.end(), j) - pointer.begin() - 1);
    // Counting one place further on makes the running sum below give the number of entries before
    // each position.
    ++expected_pointer[index[j] + 1];
  }
  std::partial_sum(expected_pointer.begin(), expected_pointer.end(), expected_pointer.begin());
  const with_threads use(3);
  for (const int slot : {2, 33}) {  // 64 bits with values, 32 bits without
    SCOPED_TRACE(testing::Message() << "slot " << slot);
    const uint32_t ptr_type = slot / 20 ? 1 : 2, idx_type = slot / 10 % 2 ? 2 : 1, val_type = (slot / 2 % 5 + 1) % 5;
    typed_array ptr(ptr_type, pointer), idx(idx_type, index), val(val_type, value);
    void *new_ptr, *new_idx, *new_val = nullptr;
    ASSERT_EQ(nuq_graph_create_transposed_format_thr_funcptr_table[slot](lines, positions, ptr.data(), idx.data(), val.data(),
                                                                         &new_ptr, &new_idx, &new_val),
              0);
    EXPECT_EQ(numbers_of(ptr_type, new_ptr, positions + 1), expected_pointer);
    EXPECT_EQ(numbers_of(idx_type, new_idx, entries), expected_lines);
    if (slot % 2 == 0) EXPECT_EQ(numbers_of(val_type, new_val, entries), order);
    for (void* array : {new_ptr, new_idx, new_val}) nuq_serv_free(array);
  }
}

struct converted : testing::Test {
  converted() { nuq_graph_matrix_create_internal(&m); }
  // A test's local arrays are gone by now, so destroying the record must not touch arrays it was
  // given. The count must then return to what it was before the record was created.
  ~converted() override {
    nuq_graph_matrix_destroy_internal(&m);
    EXPECT_EQ(controls().allocations, before);
  }
  // Makes new pointers and indices from a but leaves val alone, so a test that changes a must
  // replace val first. The old two arrays are released before the record gets the new ones.
  void set(uint32_t type = 1) {
    ptr = typed_array(type, a.pointer), idx = typed_array(type, a.index);
    nuq_graph_matrix_set_csr_internal(m, a.lines, a.positions, ptr.data(), type, idx.data(), type, val.data(), 1);
  }
  nuq_graph_status build(uint32_t direction, uint32_t wide, uint32_t structure) {
    return nuq_graph_create_transposed_format_thr(m, direction, wide, structure);
  }
  void expect_columns(const sparse_lines& expected) {
    EXPECT_EQ(numbers_of(m->csc_ptr_type, m->csc_ptr, expected.lines + 1), expected.pointer);
    EXPECT_EQ(numbers_of(m->csc_idx_type, m->csc_idx, expected.nnz()), expected.index);
    EXPECT_EQ(numbers_of(m->csc_val_type, m->csc_val, expected.nnz()), expected.value);
  }

  // Members are initialized in this order: the count is taken before the constructor creates the
  // record, and a must exist before the arrays made from it.
  int64_t before = controls().allocations;
  sparse_lines a{40, 30, 3};
  typed_array ptr{1, a.pointer}, idx{1, a.index}, val{1, a.value};
  nuq_graph_matrix_t m = nullptr;
};

TEST_F(converted, AStructureGetsItsValuesLater) {
  set();
  void *columns, *values;
  // Without a place for values only the structure is built; the second call has to add the values
  // to it.
  ASSERT_EQ(nuq_graph_matrix_get_csc_internal(m, 0, 0, &columns, 0, 0, 0, nullptr, 0), 0);
  EXPECT_EQ(m->csc_val, nullptr);
  ASSERT_EQ(nuq_graph_matrix_get_csc_internal(m, 0, 0, &columns, 0, 0, 0, &values, 0), 0);
  EXPECT_EQ(m->csc_idx32, m->csc_idx);
  expect_columns(transposed(a));

  // Other rows: the columns made from the old ones are wrong.
  a = sparse_lines(40, 30, 4);
  typed_array new_val(1, a.value);
  // Swapping keeps the old values alive until the test ends, while set passes on the new ones.
  std::swap(val, new_val);
  set(2);
  ASSERT_EQ(build(0, 1, 0), 0);
  expect_columns(transposed(a));
}

TEST_F(converted, TheRowsComeFromTheColumns) {
  set();
  // The given rows of a 40 by 30 matrix are now the columns of a 30 by 40 one, so asking for rows
  // has to build them.
  nuq_graph_swap_with_transpose_thr(m);
  int64_t nrows, ncols;
  void *rows, *indices;
  ASSERT_EQ(nuq_graph_matrix_get_csr_internal(m, &nrows, &ncols, &rows, 0, &indices, 0, 0, 0), 0);
  EXPECT_TRUE(nrows == 30 && ncols == 40 && rows == m->csr_ptr && indices == m->csr_idx32);
  EXPECT_EQ(numbers_of(1, indices, a.nnz()), transposed(a).index);
}

TEST_F(converted, AnswersWhatItCantBuild) {
  EXPECT_EQ(build(0, 0, 0), 0);  // no entries, no arrays
  EXPECT_EQ(m->csc_ptr, nullptr);
  set();
  EXPECT_EQ(build(2, 0, 0), 3);
  EXPECT_EQ(build(0, 1, 0), 3);  // wide indices of a matrix that has narrow ones
  // Values are asked for, but the rows have none to move.
  m->csr_val = nullptr;
  EXPECT_EQ(build(0, 0, 0), 3);
  EXPECT_EQ(nuq_graph_matrix_get_csr_internal(nullptr, 0, 0, 0, 0, 0, 0, 0, 0), 1);
  m->csr_val = val.data();
  with_each_allocation_failing([&] {
    const nuq_graph_status status = build(0, 0, 0);
    // A build succeeds as a whole or leaves nothing: after a failed allocation neither pointers
    // nor values may remain in the record.
    EXPECT_EQ(status, m->csc_ptr ? 0 : 2);
    EXPECT_EQ(!m->csc_ptr, !m->csc_val);
  });
  expect_columns(transposed(a));
}

// Whatever callers and operations do to a record, its halves describe one matrix, and each array is released once.
TEST_F(converted, AnyOrderOfCallsLeavesAWholeRecord) {
  std::mt19937 random(5);
  std::vector<sparse_lines> matrices;
  std::vector<typed_array> arrays;  // three for each matrix and width
  for (unsigned i = 0; i < 4; ++i) {
    matrices.emplace_back(20, 20, i);
    for (uint32_t type : index_types)
      for (const numbers* n : {&matrices[i].pointer, &matrices[i].index, &matrices[i].value}) arrays.emplace_back(type, *n);
  }
  // These two model the record: held is the matrix whose arrays it was given, and turned tells
  // that they serve as its columns, not its rows.
  const sparse_lines* held = nullptr;
  bool turned = false;
  for (int step = 0; step < 2000; ++step) {
    const int choice = static_cast<int>(random() % 6);
    if (choice == 0 || !held) {
      const unsigned i = random() % 4, type = random() % 2 + 1;
      // Six arrays for each matrix, three for each type: matrix 2 with type 2 starts at 2 * 6 + 3
      // = 15, with pointers, indices and values in a row.
      typed_array* const a = &arrays[i * 6 + (type - 1) * 3];
      // turned is drawn anew, so the new arrays may go to the other half than the old ones; the
      // record is reset first.
      nuq_graph_matrix_set_to_default_thr(m, 0);
      turned = random() % 2;
      held = &matrices[i];
      ASSERT_EQ((turned ? nuq_graph_matrix_set_csc_internal : nuq_graph_matrix_set_csr_internal)(
                    m, 20, 20, a[0].data(), type, a[1].data(), type, a[2].data(), type),
                0);
    } else if (choice == 1) {
      nuq_graph_swap_with_transpose_thr(m);
      // The arrays stay the same and only change sides, so held is kept.
      turned = !turned;
    } else if (choice == 2 && (turned ? m->csc_derived : m->csr_derived) == 0) {
      const unsigned i = random() % 4, type = random() % 2 + 1;  // other arrays in the place of the caller's own
      typed_array* const a = &arrays[i * 6 + (type - 1) * 3];
      held = &matrices[i];
      ASSERT_EQ((turned ? nuq_graph_matrix_set_csc_internal : nuq_graph_matrix_set_csr_internal)(
                    m, 20, 20, a[0].data(), type, a[1].data(), type, a[2].data(), type),
                0);
    } else {
      // A 0 lets all allocations succeed. Failing is switched off again right after the call,
      // before any other step can run into it.
      controls().fail_allocation = random() % 8;
      void *p, *i, *v;
      const bool columns = random() % 2, values = random() % 2;
      const auto get = columns ? nuq_graph_matrix_get_csc_internal : nuq_graph_matrix_get_csr_internal;
      uint32_t ptr_type, idx_type, val_type;
      const nuq_graph_status status = get(m, 0, 0, &p, &ptr_type, &i, &idx_type, values ? &v : nullptr, &val_type);
      controls().fail_allocation = 0;
      // Running out of memory is a valid answer. The model stays as it is, so later steps check
      // that the record is still whole.
      if (status == 2) continue;
      ASSERT_EQ(status, 0);
      // The half that was given must come back unchanged, the other one as its transpose.
      const sparse_lines expected = columns == turned ? *held : transposed(*held);
      // Given arrays start at 3 and built ones at 0. Adding start to the number of entries covers
      // the whole expected array in both cases, including the three unused entries of a given one.
      const int64_t start = numbers_of(ptr_type, p, 1)[0];
      EXPECT_EQ(numbers_of(ptr_type, p, 21), expected.pointer);
      EXPECT_EQ(numbers_of(idx_type, i, start + held->nnz()), expected.index);
      if (values) EXPECT_EQ(numbers_of(val_type, v, start + held->nnz()), expected.value);
    }
  }
}

}  // namespace
}  // namespace nuq::test
