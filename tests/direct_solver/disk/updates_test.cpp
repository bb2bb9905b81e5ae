/*
 * Checks the exported routines that update one panel from another against update_panel, and
 * expects exactly equal values. The last panel of a factor made in memory is the target, and each
 * of its sources is applied to a fresh copy of it by both ways. The routines find the panels by
 * positions in joined arrays, counted from 1, so the test puts the source behind the target and
 * computes where it begins. Each source is given whole and then cut to the rows that take part.
 */
#include "direct_solver/exports/disk/updates.hpp"

#include "direct_solver/disk/system_on_disk.hpp"

namespace nuq::solver {
namespace {

// A factored system in memory, one of whose panels is updated again by each of its sources.
template <class T, class I, std::size_t count>
void expect_update(matrix_kind kind, int pivoting, family::addresses<count>* by_name) {
  SCOPED_TRACE(testing::Message() << "kind " << static_cast<int>(kind) << ", pivoting " << pivoting);
  system_on_disk<T, I> s(test::grid_pattern(8, 8, 6), static_cast<int>(kind), 4);
  ASSERT_EQ(s.in_core(pivoting).status, status::done);
  solver_record<I>& r = s.system;
  const factor<T, I> all = r.template factor<T>(r.factored);
  const factor_rules rules(kind, pivoting);
  // This panel is already factored, so updating it again gives no meaningful factor. Only the
  // agreement of the two results counts.
  const I target_number = r.supernode_count;
  const panel<T, I> target = panel_of(all, target_number);
  const bool has_u = is_unsymmetric(kind);
  std::vector<position> map(r.order), places(r.order), by_row(r.order);
  std::vector<T> work(r.work_length), pivot_values(2 * r.order);
  map_rows(target.row_count, target.rows, map.data());
  // Positions count from 1 and 0 marks a row the target lacks: target rows 10 and 14 set by_row[9]
  // = 1 and by_row[13] = 2.
  for (I i = 0; i < target.row_count; ++i) by_row[target.rows[i] - 1] = i + 1;

  for (position u = r.update_start[target_number - 1]; u < r.update_start[target_number]; ++u) {
    const panel<T, I> source = panel_of(all, r.update_source[u]);
    const I rows = r.update_rows[u];
    for (position c = 0; c < source.width; ++c) {
      // A step of height + 1 goes down the diagonal. The element below it, d[1], exists even in
      // the last column, because a source has rows below its diagonal block.
      const T* const d = source.values + c * (source.height + 1);
      // Bunch-Kaufman pivoting stores two numbers a column. For first_column 5 and c = 1 they go
      // to 10 and 11; with one number a column it goes to 5.
      T* const to = pivot_values.data() + (rules.bunch_kaufman() ? 2 : 1) * (source.first_column - 1 + c);
      to[0] = d[0];
      if (rules.bunch_kaufman()) to[1] = d[1];
    }
    for (const bool is_cut : {false, true}) {
      // The target, then the source or only the rows that take part.
      const auto skipped = [&](position height) { return is_cut ? height - rows : 0; };
      // The target is the last panel and has nothing below its diagonal block, hence no U values.
      // The single element in front makes the source's U begin at position 2.
      std::vector<T> values(target.values, target.values + target.height * target.width), u_values(1);
      std::vector<I> lists(target.rows, target.rows + target.row_count);
      const position second = values.size() + 1, second_list = lists.size() + 1;
      const auto append = [&](std::vector<T>& to, const T* from, position height) {
        for (position c = 0; c < source.width; ++c) {
          to.insert(to.end(), from + c * height + skipped(height), from + (c + 1) * height);
        }
      };
      append(values, source.values, source.height);
      if (has_u) append(u_values, source.u_values, source.below());
      lists.insert(lists.end(), source.rows + skipped(source.height), source.rows + source.row_count);
      position ld = source.height - skipped(source.height), ldu = source.below() - skipped(source.below());
      // These point at the first row that takes part. With 12 rows of which the last 5 count, the
      // whole source starts 7 further on; the cut one has ld = 5 and starts at second itself.
      position first = 1, source_at = second + ld - rows, list_at = second_list + ld - rows, u_at = 2 + ldu - rows;
      I height = target.row_count, width = target.column_count, begin = target.first_column, count_given = rows,
        source_width = source.column_count, source_first = source.first_column, kind_word = pivoting;
      void* a[34] = {};
      const auto put = [&](int place, auto*... given) {
        ((a[place++] = const_cast<void*>(static_cast<const void*>(given))), ...);
      };
      put(1, &height, &width, &begin);
      put(6, &first, &first, &count_given, &source_width, &source_at, &list_at, &ld, &kind_word, r.factored.pivots.data(),
          &source_first, pivot_values.data());
      if (has_u) put(17, &first, &u_at);
      if (has_u) put(20, u_values.data(), &ldu);
      // Counted from the end, because the U arguments come before these: the values are at place
      // 19 of 27 arguments and at 25 of 33.
      put(count - 8, values.data(), lists.data());
      put(count - 5, by_row.data(), places.data());
      put(count - 2, work.data());
      [&]<std::size_t... i>(std::index_sequence<i...>) { by_name(a[i + 1]...); }(std::make_index_sequence<count>());

      std::vector<T> expected(target.values, target.values + target.height * target.width);
      panel<T, I> again = target;
      // Same shape and rows as the target but its own values, so the factor stays as it was for
      // the next source.
      again.values = expected.data();
      update_panel(again, source, rows, rules, blocks{}, map.data(), places.data(), work.data());
      // Drops the source behind the target, which expected doesn't have.
      values.resize(expected.size());
      EXPECT_EQ(values, expected) << "cut " << is_cut;
    }
  }
}

TEST(PanelUpdates, TakeWholeSourcesAndTheirLastRows) {
  expect_update<double, std::int64_t, 27>(matrix_kind::real_positive, pivoting::diagonal, nuq_pds_kmodj);
  expect_update<cdouble, std::int32_t, 27>(matrix_kind::hermitian_positive, pivoting::diagonal, nuq_pds_lp64_ch_kmodj);
  for (int pivoting : {pivoting::bunch_kaufman, pivoting::diagonal}) {
    expect_update<double, std::int64_t, 29>(matrix_kind::real_indefinite, pivoting, nuq_pds_kmodjdl);
    expect_update<cfloat, std::int64_t, 29>(matrix_kind::complex_symmetric, pivoting, nuq_pds_sp_c_kmodj);
    expect_update<cdouble, std::int64_t, 29>(matrix_kind::hermitian_indefinite, pivoting, nuq_pds_ch_kmodjdl);
  }
  expect_update<double, std::int64_t, 33>(matrix_kind::real_unsymmetric, pivoting::diagonal, nuq_pds_kmodju);
  expect_update<cdouble, std::int32_t, 33>(matrix_kind::complex_unsymmetric, pivoting::diagonal, nuq_pds_lp64_c_kmodju);
}

}  // namespace
}  // namespace nuq::solver
