/*
 * Checks that a sparse matrix handle can transpose, pack, copy or sort its arrays without changing
 * the matrix they stand for. The usual path is to build a matrix over the caller's arrays, take
 * its dense form, run one call on the handle and compare the dense form of the storage afterwards.
 * Who holds the arrays matters as much as what they hold: order sorts the caller's arrays in
 * place, while pack, own and sort_if_required move the record to arrays of its own. Tests keep a
 * reference to the record across such calls, so facts like gaps or sortedness have to be read
 * beforehand.
 */
#include "sparse_handle/storage/general_copy.hpp"
#include "sparse_handle/support/matrix_under_test.hpp"
#include "support/teams.hpp"

// What operations ask of a handle's storage: its transpose, packed lines, arrays of its own, sorted lines.

namespace nuq::test {
namespace {

template <class Pair>
class HandleStorage : public handle_test<Pair> {
 public:
  using T = typename Pair::T;
  using I = typename Pair::I;

  // body(matrix under test, the dense matrix that its entries make) for each kind of storage.
  template <class Body>
  void for_each_storage(const Body& body) {
    for (const storage_case& c : compressed_cases()) {
      SCOPED_TRACE(c);
      // A new matrix for each case, so what one body does to its storage can't reach the next.
      // With 12 rows and 18 columns, a mix-up of the two dimensions shows.
      matrix_under_test<T, I> a(some_entries<T>(12, 18, 3), c);
      // The dense form is taken before the body runs, and so serves as the expected value after
      // any change the body makes.
      body(a, dense_of(*a.records().storage));
    }
  }
};
TYPED_TEST_SUITE(HandleStorage, handle_types);

// Looks at the indices themselves, not at the record's sorted flag, so that tests can check one
// against the other. Equal neighbours pass, as do empty lines.
template <class T, class I>
bool is_sorted(const storage_record<T, I>& record) {
  for (index_t i = 0; i < record.lines(); ++i)
    if (const auto lines = view_of(record); !std::is_sorted(lines.indices + lines.first(i), lines.indices + lines.last(i)))
      return false;
  return true;
}

TYPED_TEST(HandleStorage, TransposedRecordHasWhatTheOperationNeeds) {
  NUQ_HANDLE_TYPES;
  in_every_team([&] {
    this->for_each_storage([](auto& a, const matrix<T>& dense) {
      for (const int first : {NUQ_SPARSE_TRANSPOSED, NUQ_SPARSE_CONJUGATED}) {
        // Starts each round without a transposed record. The first operation then has to make one
        // from the storage, and the second is asked for while the first one's result may still be
        // there.
        a.records().drop_derived(matrix_change::entries);
        // Gives both orders of the two operations. 23 - first is the other one only as long as
        // their codes add up to 23.
        for (const int operation : {first, 23 - first}) {
          ASSERT_EQ(call::transposed(a.handle(), operation), 0);
          const auto& made = *a.records().transposed_for(operation);
          EXPECT_TRUE(is_sorted(made) && made.sorted);
          EXPECT_EQ(dense_of(made), transposed(dense, operation == NUQ_SPARSE_CONJUGATED));
        }
      }
    });
  });
}

TYPED_TEST(HandleStorage, ArraysOfItsOwnHoldTheSameMatrix) {
  NUQ_HANDLE_TYPES;
  in_every_team([&] {
    this->for_each_storage([](auto& a, const matrix<T>& dense) {
      const auto& record = *a.records().storage;
      // Read before packing, because record refers to the storage that pack changes.
      const bool had_gaps = !record.is_packed();
      ASSERT_EQ(call::pack(a.handle()), 0);
      EXPECT_TRUE(record.is_packed());
      // Packing copies only if there are gaps to close; otherwise the record goes on using the
      // caller's arrays, and the call of own below is what replaces them.
      EXPECT_EQ(record.indices.is_owned(), had_gaps);
      ASSERT_EQ(call::own(a.handle()), 0);
      EXPECT_TRUE(record.indices.is_owned());
      EXPECT_EQ(record.starts[0], record.base);
      EXPECT_EQ(dense_of(record), dense);
    });
  });
}

// Once the handle has arrays of its own, callers may release theirs, whether a sorted copy was in use or not. What they got by
// an export stays where it is.
TYPED_TEST(HandleStorage, CallersArraysAreLeftForGood) {
  NUQ_HANDLE_TYPES;
  // The defaulted comparison compares the pointers, not what they point to. Two exports are equal
  // only if they gave the same addresses.
  struct lent {
    I rows, columns, *starts, *indices, is_lent;
    T* values;
    bool operator==(const lent&) const = default;
  };
  const auto export_all = [](sparse_matrix_handle<I>* a) {
    std::vector<lent> all;
    // Block storage isn't exported by rows here, so for it the comparison of exports is between
    // two empty lists.
    if (a->format == storage_format::bsr) return all;
    for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED, NUQ_SPARSE_CONJUGATED}) {
      lent& l = all.emplace_back();
      EXPECT_EQ(call::export_rows(a, operation, &l.rows, &l.columns, &l.starts, &l.indices, &l.values, &l.is_lent), 0);
    }
    return all;
  };
  struct way {
    const char* name;
    // Set for the calls that leave the caller's arrays in use when there are no gaps. Overwriting
    // those arrays would then change the matrix itself, so such cases are skipped.
    bool only_copies_gaps;
    int (*run)(sparse_matrix_handle<I>*);
  };
  const way ways[] = {{"all copied", false, [](sparse_matrix_handle<I>* a) { return call::own(a); }},
                      {"packed", true, [](sparse_matrix_handle<I>* a) { return call::pack(a); }},
                      {"exported", true, [](sparse_matrix_handle<I>* a) {
                         lent l;
                         const int status = call::export_rows(a, NUQ_SPARSE_AS_IS, &l.rows, &l.columns, &l.starts, &l.indices,
                                                              &l.values, &l.is_lent);
                         // Arrays that aren't lent belong to whoever asked for the export and are
                         // freed here. The status is tested first, since l is uninitialised until
                         // the call succeeds.
                         if (status == 0 && !l.is_lent)
                           nuq_serv_free(l.starts), nuq_serv_free(l.indices), nuq_serv_free(l.values);
                         return status;
                       }}};
  for (const storage_case& c : compressed_cases())
    for (const way& copies : ways)
      for (const bool sorted_before : {false, true}) {
        if (copies.only_copies_gaps && !c.gaps) continue;
        SCOPED_TRACE(testing::Message() << c << ", " << copies.name << (sorted_before ? ", sorted before" : ""));
        matrix_under_test<T, I> a(some_entries<T>(12, 18, 3), c);
        const matrix<T> dense = dense_of<T>(a.handle());
        if (sorted_before) ASSERT_TRUE(sort_if_required(a.records()));
        ASSERT_EQ(copies.run(a.handle()), 0);
        // Exported before the caller's arrays are spoilt, so that the addresses can be compared
        // after all the sorting below.
        const std::vector<lent> exported = export_all(a.handle());
        // Indices this large lie far outside a 12 by 18 matrix, so anything that still reads the
        // caller's arrays gives a wrong result or none.
        for (auto* const array : {&a.starts, &a.ends, &a.indices}) std::fill(array->begin(), array->end(), I{1} << 30);
        std::fill(a.values.begin(), a.values.end(), T(99));
        a.accept_changes();

        EXPECT_TRUE(sort_if_required(a.records()));
        EXPECT_EQ(dense_of<T>(a.handle()), dense);
        EXPECT_EQ(call::order(a.handle()), 0);
        EXPECT_TRUE(is_sorted(*a.records().storage));
        // Neither sorting on demand nor order may have moved the exported arrays. The entries
        // themselves are covered by the dense comparisons.
        EXPECT_EQ(export_all(a.handle()), exported);
        // Conjugated values exist only for some cases. Where they do, they have to be in the same
        // order as the values, also after sorting.
        if (const auto& conjugates = a.records().conjugated_values)
          EXPECT_EQ(conjugates[0], conjugate(a.records().storage->values[0]));
        EXPECT_EQ(call::update_values(a.handle(), 0, nullptr, nullptr, nullptr), 0);
        EXPECT_EQ(dense_of<T>(a.handle()), dense);
      }
}

// Entries of one place keep their order: a plain stable sort says where each value goes.
TYPED_TEST(HandleStorage, OrderMovesEntriesWithTheirValues) {
  NUQ_HANDLE_TYPES;
  in_every_team([&] {
    this->for_each_storage([](auto& a, const matrix<T>& dense) {
      const auto& record = *a.records().storage;
      // Made before order runs, so that there is a transposed record which order could wrongly
      // drop.
      ASSERT_EQ(call::transposed(a.handle(), NUQ_SPARSE_TRANSPOSED), 0);
      ASSERT_EQ(call::order(a.handle()), 0);
      EXPECT_TRUE(a.records().transposed[0]);  // callers may have got its arrays
      EXPECT_FALSE(record.indices.is_owned());
      EXPECT_TRUE(is_sorted(record));
      EXPECT_EQ(dense_of(record), dense);
      // Sorting in place has changed the arrays that the caller lent, which this test intends.
      a.accept_changes();
    });
  });
}

TYPED_TEST(HandleStorage, OrderKeepsTheOrderOfRepeatedEntries) {
  NUQ_HANDLE_TYPES;
  for (const I rows : {2, 20}) {  // a few rows are sorted all at once
    // Row 0 holds the first five entries and row 1 the other three; with 20 rows, the remaining
    // ones start and end at 8 and are empty.
    std::vector<I> starts(rows + 1, 8), columns = {3, 1, 3, 1, 2, 1, 2, 0};
    std::vector<T> values = {T(1), T(2), T(3), T(4), T(5), T(6), T(7), T(8)};
    starts[0] = 0, starts[1] = 5;
    sparse_matrix_handle<I>* a;
    ASSERT_EQ(call::create_csr(&a, 0, rows, 4, starts.data(), starts.data() + 1, columns.data(), values.data()), 0);
    EXPECT_EQ(call::order(a), 0);
    // In row 0, column 1 occurs with values 2 and 4 and column 3 with 1 and 3, and each pair keeps
    // that order. The vectors passed to create_csr are compared directly, since order works on
    // them in place.
    EXPECT_EQ(columns, (std::vector<I>{1, 1, 2, 3, 3, 0, 1, 2}));
    EXPECT_EQ(values, (std::vector<T>{T(2), T(4), T(5), T(1), T(3), T(8), T(6), T(7)}));
    call::destroy(a);
  }
}

TYPED_TEST(HandleStorage, SortingOnDemandSparesTheCallersArrays) {
  NUQ_HANDLE_TYPES;
  in_every_team([&] {
    this->for_each_storage([](auto& a, const matrix<T>& dense) {
      auto& record = *a.records().storage;
      // Has to be known beforehand: lines already in order stay in the caller's arrays, and only
      // others are copied.
      const bool was_sorted = is_sorted(record);
      EXPECT_TRUE(sort_if_required(a.records()));
      EXPECT_TRUE(record.sorted && is_sorted(record));
      EXPECT_EQ(record.indices.is_owned(), !was_sorted);
      EXPECT_EQ(dense_of(record), dense);
    });
  });
}

TYPED_TEST(HandleStorage, GeneralCopyMirrorsTheTriangleThatCounts) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(12, 12, 3);
  in_every_team([&] {
    for (const storage_case& c : compressed_cases())
      for (const int choice : {0, 1, 2, 3, 4, 5, 6, 7}) {
        // The three bits of choice set the three flags, so 0 to 7 covers every combination; 5, for
        // example, sets the first and the third.
        const triangle_meaning meaning{(choice & 1) != 0, (choice & 2) != 0, (choice & 4) != 0};
        SCOPED_TRACE(testing::Message() << c << ", choice " << choice);
        const matrix_under_test<T, I> a(stored, c);
        record_ptr<storage_record<T, I>> copy;
        const int status = make_general_copy(*a.records().storage, meaning, copy);
        // A pattern has no values to copy and is refused, so copy isn't looked at in that case.
        EXPECT_EQ(status, c.pattern ? NUQ_SPARSE_NOT_SUPPORTED : 0);
        if (c.pattern) continue;
        EXPECT_TRUE(is_sorted(*copy) && copy->sorted);
        // Expected values come from the full dense matrix, whose other triangle is filled too. An
        // entry taken from the wrong triangle would therefore show.
        EXPECT_EQ(dense_of(*copy), meant(NUQ_SPARSE_AS_IS,
                                         {meaning.hermitian ? NUQ_SPARSE_HERMITIAN : NUQ_SPARSE_SYMMETRIC,
                                          meaning.upper ? NUQ_SPARSE_UPPER : NUQ_SPARSE_LOWER,
                                          meaning.unit ? NUQ_SPARSE_UNIT : NUQ_SPARSE_NON_UNIT},
                                         stored));
      }
  });
}

TYPED_TEST(HandleStorage, LinesThatEndBeforeTheyStartAreEmpty) {
  NUQ_HANDLE_TYPES;
  auto stored = some_entries<T>(12, 12, 3);
  // Clears rows and columns alike, so that lines are empty whether storage goes by rows or by
  // columns. The choice covers the first and last line, and neighbours at the start and in the
  // middle.
  for (const index_t empty : {0, 1, 6, 7, 11})
    for (index_t i = 0; i < 12; ++i) stored(i, empty) = stored(empty, i) = T{};
  for (storage_case c : compressed_cases()) {
    SCOPED_TRACE(c);
    if (c.pattern) continue;
    c.gaps = true;
    matrix_under_test<T, I> a(stored, c);
    // Takes over the made handle and destroys it. A failed ASSERT_EQ leaves just this lambda,
    // without reading or destroying the handle, and the test goes on.
    const auto expect_made = [&](int status, sparse_matrix_handle<I>* made, const matrix<T>& expected) {
      ASSERT_EQ(status, 0);
      EXPECT_EQ(dense_of<T>(made), expected);
      call::destroy(made);
    };
    sparse_matrix_handle<I>* made = nullptr;
    for (const int operation : {NUQ_SPARSE_AS_IS, NUQ_SPARSE_TRANSPOSED, NUQ_SPARSE_CONJUGATED}) {
      const bool conjugated = operation == NUQ_SPARSE_CONJUGATED;
      const auto meant = operation == NUQ_SPARSE_AS_IS ? stored : transposed(stored, conjugated);
      expect_made(call::convert_csr(a.handle(), operation, &made), made, meant);
      expect_made(call::convert_bsr(a.handle(), 3, NUQ_SPARSE_ROW_MAJOR, operation, &made), made, meant);
      if (c.format == storage_format::csc) continue;
      matrix<T> sum = stored;
      // Counts through the 12 by 12 entries in one loop: i = 30 is row 2, column 6.
      for (index_t i = 0; i < 144; ++i) sum(i / 12, i % 12) += meant(i / 12, i % 12);
      expect_made(call::add(operation, a.handle(), T{1}, a.handle(), &made), made, sum);
    }
    expect_made(call::copy(a.handle(), {}, &made), made, stored);
    EXPECT_EQ(call::order(a.handle()), 0);
    EXPECT_TRUE(is_sorted(*a.records().storage));
    a.accept_changes();
    EXPECT_EQ(call::own(a.handle()), 0);
    EXPECT_EQ(dense_of<T>(a.handle()), stored);
  }
}

// Rows of the conjugate transpose are the columns, here the later ones of a larger matrix.
TYPED_TEST(HandleStorage, ConjugatedValuesFollowTheirArrays) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(12, 18, 3);
  const matrix_under_test<T, I> whole(stored, {.format = storage_format::csc, .base = 1, .repeated = false});
  sparse_matrix_handle<I>* later;
  auto& arrays = const_cast<matrix_under_test<T, I>&>(whole);
  // Columns 10 to 17 of the larger matrix, whose first entry needn't be at the start of the index
  // and value arrays. Conjugated values have to keep the same offset as the indices.
  ASSERT_EQ(
      call::create_csc(&later, 1, 12, 8, &arrays.starts[10], &arrays.starts[11], arrays.indices.data(), arrays.values.data()),
      0);
  // First with the caller's arrays, then with the handle's own, where the starts begin at the base
  // again.
  for (const bool own : {false, true}) {
    if (own) ASSERT_EQ(call::own(later), 0);
    I rows, columns, *starts, *indices, is_lent;
    T* values;
    ASSERT_EQ(call::export_rows(later, NUQ_SPARSE_CONJUGATED, &rows, &columns, &starts, &indices, &values, &is_lent), 0);
    for (index_t row = 0; row < 8; ++row)
      for (I p = starts[row] - 1; p < starts[row + 1] - 1; ++p)
        EXPECT_EQ(values[p], conjugate(stored(indices[p] - 1, 10 + row)));
  }
  call::destroy(later);
}

// Lines of few different indices, near each other or as far apart as they can be, with each way to sort them.
TYPED_TEST(HandleStorage, LinesOfAnyLengthAreSortedStably) {
  NUQ_HANDLE_TYPES;
  for (const index_t length : {0, 1, 2, 30, 128, 129, 5000})
    for (const I distance : {I{1}, std::numeric_limits<I>::max() / 50}) {
      SCOPED_TRACE(testing::Message() << length << " entries, " << distance << " apart");
      std::mt19937 engine(1);
      std::vector<std::pair<I, int>> expected;
      std::vector<I> indices;
      std::vector<int> places;
      for (int i = 0; i < length; ++i) {
        indices.push_back(static_cast<I>(engine() % 50) * distance);
        places.push_back(i);
        expected.emplace_back(indices.back(), i);
      }
      // Sorting pairs of index and original place gives the one order that a stable sort by index
      // can have, since places are all different.
      std::sort(expected.begin(), expected.end());
      for (const bool in_place : {false, true}) {
        std::vector<I> line = indices;
        std::vector<int> carried = places;
        line_sorter<int, I> sorter;
        if (in_place)
          sorter.sort_in_place(line.data(), carried.data(), length);
        else
          sorter.sort(line.data(), carried.data(), length);
        std::vector<std::pair<I, int>> found;
        for (int i = 0; i < length; ++i) found.emplace_back(line[i], carried[i]);
        EXPECT_EQ(found, expected);
      }
    }
}

// Whatever allocation fails, the matrix stays what it was, and the next call succeeds.
TYPED_TEST(HandleStorage, MissingMemoryLeavesTheMatrixAsItWas) {
  NUQ_HANDLE_TYPES;
  const auto stored = some_entries<T>(12, 18, 3);
  const storage_case with_gaps{.base = 1, .gaps = true};
  // The plus signs turn the lambdas into function pointers, which gives the list a single element
  // type. The last call reports failure as 2, which has to equal NUQ_SPARSE_NO_MEMORY for the
  // check below.
  const auto calls = {+[](sparse_matrix_handle<I>* a) { return call::transposed(a, NUQ_SPARSE_TRANSPOSED); },
                      +[](sparse_matrix_handle<I>* a) { return call::transposed(a, NUQ_SPARSE_CONJUGATED); },
                      +[](sparse_matrix_handle<I>* a) { return call::pack(a); },
                      +[](sparse_matrix_handle<I>* a) { return call::own(a); },
                      +[](sparse_matrix_handle<I>* a) { return sort_if_required(*typed<T>(a)) ? 0 : 2; }};
  for (const auto each : calls) {
    // One matrix goes through all the rounds of a call, so damage from an early failure would
    // still be seen in later ones.
    matrix_under_test<T, I> a(stored, with_gaps);
    const std::int64_t before = controls().allocations;
    with_each_allocation_failing([&] {
      const int status = each(a.handle());
      if (status == 0) return;  // the last round: none failed
      EXPECT_EQ(status, NUQ_SPARSE_NO_MEMORY);
      // A call that fails at a later allocation has to release what it got from the earlier ones.
      EXPECT_EQ(controls().allocations, before);
      // The flag may not be set before sorting has succeeded, or later calls would rely on an
      // order that isn't there.
      EXPECT_FALSE(a.records().storage->sorted);
    });
    EXPECT_EQ(dense_of<T>(a.handle()), stored);
    EXPECT_EQ(each(a.handle()), 0);
  }
}

}  // namespace
}  // namespace nuq::test
