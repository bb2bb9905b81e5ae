// How many rows each front has, and where the rows of its contribution wait for the parent. Each row of A brings a slot with
// it. A contribution takes the first slots of its front, and the parent inherits them: so the buffer has one slot for each row,
// as long as the longest row that ever lies there.

#include "sparse_handle/qr/panels.hpp"
#include "sparse_handle/qr/steps.hpp"

namespace nuq {
namespace {

// Any pivot may be rejected: then the front has fewer reflectors than with all, and each is as long as can be.
template <class I>
std::int64_t most_reflector_values(const qr_front<I>& front) {
  const std::int64_t m = front.num_rows, reflectors = std::min(front.num_rows, front.num_cols);
  return reflectors * m - reflectors * (reflectors - 1) / 2;
}

template <class I>
class contribution_map {
 public:
  contribution_map(qr_analysis<I>& qr, bool pivoting) : qr_(qr), pivoting_(pivoting) {}

  int make() {
    const auto local_column = make_work<I>(qr_.factored_cols());
    if (!local_column) return NUQ_SPARSE_NO_MEMORY;
    count_rows();
    if (const int status = provide_stage(qr_, qr_front_rows_stage)) return status;
    std::fill_n(qr_.cb_row_offset.get(), qr_.num_rows + 1, std::int64_t{0});
    for (I s = 0; s < qr_.num_fronts; ++s) {
      label_rows(s);
      if (!pivoting_) find_staircase(s, local_column.get());
      measure(qr_.fronts[s]);
    }
    for (std::int64_t label = 0; label < qr_.num_rows; ++label) qr_.cb_row_offset[label + 1] += qr_.cb_row_offset[label];
    qr_.cb_values_total = qr_.cb_row_offset[qr_.num_rows];
    return NUQ_SPARSE_SUCCESS;
  }

 private:
  range own_rows(I s) const { return qr_.rows_from(qr_.front_first_col[s], qr_.front_first_col[s + 1]); }

  // With pivoting, more rows are left over the more pivots are rejected. Without it only those are for which no row is left.
  void count_rows() {
    qr_.front_rows_total = qr_.max_front_rows = 0;
    for (I s = 0; s < qr_.num_fronts; ++s) {
      qr_front<I>& front = qr_.fronts[s];
      front.num_rows = static_cast<I>(own_rows(s).length);
      for (I c = 0; c < front.num_children; ++c) front.num_rows += qr_.fronts[front.children[c]].contribution_rows();
      front.num_accepted = pivoting_ ? 0 : std::min(front.num_pivots, front.num_rows);
      for (I p = 0; p < front.num_pivots; ++p) front.pivot_rejected[p] = p >= front.num_accepted;
      qr_.front_rows_total += front.num_rows;
      qr_.max_front_rows = std::max<std::int64_t>(qr_.max_front_rows, front.num_rows);
    }
  }

  void label_rows(I s) {
    qr_front<I>& front = qr_.fronts[s];
    front.row_labels = qr_.front_row_label.get() + next_row_;
    front.row_sources = qr_.front_row_source.get() + next_row_;
    next_row_ += front.num_rows;
    I* next = front.row_labels;
    for (index_t i = 0; i < own_rows(s).length; ++i) *next++ = next_label_++;
    for (I c = 0; c < front.num_children; ++c) {
      const qr_front<I>& child = qr_.fronts[front.children[c]];
      next = std::copy_n(child.row_labels, child.contribution_rows(), next);
    }
    for (I i = 0; i < front.contribution_rows(); ++i) {
      std::int64_t& size = qr_.cb_row_offset[front.row_labels[i] + 1];
      const I first = pivoting_ ? front.num_pivots : front.first_column_of(i);
      size = std::max<std::int64_t>(size, front.num_cols - first);
    }
  }

  void find_staircase(I s, I* local_column) {
    const qr_front<I>& front = qr_.fronts[s];
    for (I j = 0; j < front.num_cols; ++j) {
      local_column[front.cols[j]] = j;
      front.staircase[j] = j < front.num_pivots ? static_cast<I>(qr_.rows_from(front.cols[j], front.cols[j] + 1).length) : 0;
    }
    for (I c = 0; c < front.num_children; ++c) {
      const qr_front<I>& child = qr_.fronts[front.children[c]];
      for (I i = 0; i < child.contribution_rows(); ++i) ++front.staircase[local_column[child.cols[child.first_column_of(i)]]];
    }
    for (I j = 1; j < front.num_cols; ++j) front.staircase[j] += front.staircase[j - 1];
  }

  void measure(qr_front<I>& front) {
    front.v_size = 0;
    if (pivoting_) {
      front.v_size = most_reflector_values(front);
    } else {
      front.for_each_reflector([&](I column, I, I height) {
        front.v_size += height;
        qr_.operations += 4.0 * static_cast<double>(height) * static_cast<double>(front.num_cols - column);
      });
    }
    qr_.r_values_total += front.r_size();
    qr_.v_values_total += front.v_size;
    const std::int64_t size = front.template leading_dimension<float>() * front.num_cols;
    qr_.max_front_size = std::max(qr_.max_front_size, size);
    qr_.max_front_room = std::max(qr_.max_front_room, size + front_factorization<float, I>::blocks_size(front));
  }

  qr_analysis<I>& qr_;
  const bool pivoting_;
  std::int64_t next_row_ = 0;
  I next_label_ = 0;
};

template <class I>
int make_map(qr_analysis<I>& qr, bool pivoting) {
  qr.max_front_size = qr.max_front_room = qr.r_values_total = qr.v_values_total = 0;
  if (!pivoting) qr.operations = 0;
  return contribution_map<I>(qr, pivoting).make();
}

}  // namespace

template <class I>
int find_cntr_map(qr_analysis<I>& qr) {
  return make_map(qr, false);
}
template <class I>
int find_cntr_map_piv(qr_analysis<I>& qr) {
  return make_map(qr, true);
}

}  // namespace nuq

NUQ_QR_EXPORT_PATTERN_STEP(find_cntr_map, find_cntr_map)
NUQ_QR_EXPORT_PATTERN_STEP(find_cntr_map_piv, find_cntr_map_piv)
