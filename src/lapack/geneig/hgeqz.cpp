/*
 * Finds the eigenvalues, and on request the Schur form, of a Hessenberg-triangular pair. After the
 * checks in hgeqz, run repeats next_step, which looks at the lowest unfinished block and chooses
 * between a sweep, a deflation and the treatment of a zero on the diagonal of T. A sweep takes a
 * shift, makes the first rotation and lets chase carry the bulge down with all threads. Rotations
 * for Q and Z gather in the batch, which has to be applied before anything turns or scales these
 * matrices directly, and before run returns.
 */
#include <nuq/service.h>

#include <cmath>
#include <limits>

#include "blas/magnitude.hpp"
#include "blas/round_up.hpp"
#include "lapack/common/exports.hpp"
#include "lapack/common/routine.hpp"
#include "lapack/common/workspace.hpp"
#include "lapack/drivers.hpp"
#include "lapack/geneig/rotations.hpp"
#include "threading/paying_threads.hpp"

// Eigenvalues of a pair (H, T) of a Hessenberg and a triangular matrix by the QZ iteration with single shifts: sweeps of
// rotations drive the subdiagonal elements of H to zero from the bottom up. The rotations of a sweep come out of each other in
// a narrow band along the diagonal; all others threads apply to the rest of H and T behind it, and to Q and Z in batches.
namespace nuq {
namespace {

template <class T>
struct schur_vectors {
  bool is_wanted;
  rotated_matrix<T> matrix;
};

template <class T>
class qz_iteration {
  using R = real_of<T>;

 public:
  // Eigenvalue j is alpha[j] / beta[j]. beta[j] is real and not negative, and zero stands for an
  // infinite eigenvalue.
  struct eigenvalues {
    T *alpha, *beta;
  };

  // Rows and columns `low` to `high` aren't triangular yet.
  qz_iteration(bool makes_schur_form, index_t n, range active, rotated_matrix<T> h, rotated_matrix<T> t, eigenvalues values,
               schur_vectors<T> q, schur_vectors<T> z, rotation_batch<T>& batch, index_t width, int threads, R* rwork)
      : makes_schur_form_(makes_schur_form),
        n_(n),
        low_(active.start),
        high_(active.end() - 1),
        width_(width),
        threads_(threads),
        h_(h),
        t_(t),
        values_(values),
        q_(q),
        z_(z),
        batch_(batch),
        h_size_(h, active, rwork),
        t_size_(t, active, rwork) {}

  // Returns LAPACK's info.
  index_t run() {
    // Columns outside the active range are triangular already and just need their diagonal made
    // real. The batch is still empty here, so Z can be scaled directly.
    for (index_t j = high_ + 1; j < n_; ++j) standardize_now(j);
    bottom_ = high_;
    // The Schur form needs each rotation across the whole matrices. Eigenvalues alone need just
    // the active block, which deflate and sweep narrow further.
    first_row_ = makes_schur_form_ ? 0 : low_;
    columns_end_ = makes_schur_form_ ? n_ : high_ + 1;
    // All eigenvalues share one budget of 30 steps per active row, and deflations count as well:
    // 200 rows have 6000 steps.
    for (index_t left = 30 * (high_ - low_ + 1); bottom_ >= low_; --left) {
      if (left == 0) {
        // Even after a failure Q and Z must match H and T. The result is the 1-based row of the
        // lowest eigenvalue not found; those below it are valid.
        apply_batch();
        return bottom_ + 1;
      }
      switch (next_step()) {
        case step::sweep: sweep(); break;
        // Once the subdiagonal element is zero, the last row is an eigenvalue of its own, so this
        // goes straight on to deflation.
        case step::clear_subdiagonal: clear_subdiagonal(); [[fallthrough]];
        case step::deflate: deflate(); break;
        case step::none: apply_batch(); return 2 * n_ + 1;
      }
    }
    apply_batch();
    for (index_t j = 0; j < low_; ++j) standardize_now(j);
    return 0;
  }

 private:
  enum class step { sweep, clear_subdiagonal, deflate, none };

  static constexpr R smallest = std::numeric_limits<R>::min();

  // Thresholds from the Frobenius norm of the active block. They are taken once, before the
  // iteration; rotations don't change this norm.
  struct size {
    size(rotated_matrix<T> matrix, range active, R* rwork) {
      const R norm =
          active.length > 0 ? core::lanhs("F", &active.length, &matrix(active.start, active.start), &matrix.ld, rwork) : 0;
      // The lower bound keeps both values usable for a zero matrix. In double precision a norm of
      // 100 gives about 2.2e-14 for negligible and 0.01 for scale.
      negligible = std::max(smallest, std::numeric_limits<R>::epsilon() * norm);
      scale = 1 / std::max(smallest, norm);
    }
    R negligible, scale;
  };

  void apply_batch() {
    batch_.apply(driver::hgeqz_applycr, q_.is_wanted, q_.matrix.start, &q_.matrix.ld, z_.is_wanted, z_.matrix.start,
                 &z_.matrix.ld);
  }
  // Applying a full batch right away leaves room for the next sequence, so batch_.left() and
  // batch_.right() can be written without a check.
  void keep(index_t first, index_t last, T scale = T{1}) {
    batch_.keep(first, last, scale);
    if (batch_.is_full()) apply_batch();
  }

  bool clear_if_negligible(T& element) const {
    const bool is_negligible = abs1(element) <= h_size_.negligible;
    if (is_negligible) element = T{};
    return is_negligible;
  }

  // What the lowest block that isn't triangular needs. The rows of a sweep begin at top_.
  step next_step() {
    // At low_ there is no subdiagonal element left to test, and the order of the conditions avoids
    // reading outside the active block.
    if (bottom_ == low_ || clear_if_negligible(h_(bottom_, bottom_ - 1))) return step::deflate;
    if (std::abs(t_(bottom_, bottom_)) <= t_size_.negligible) {
      t_(bottom_, bottom_) = T{};
      return step::clear_subdiagonal;
    }
    // Searches upwards for the first negligible subdiagonal element, which bounds the block, or a
    // negligible diagonal element of T, which has to go before a sweep may divide by it.
    for (index_t j = bottom_ - 1; j >= low_; --j) {
      const bool is_top = j == low_ || clear_if_negligible(h_(j, j - 1));
      if (std::abs(t_(j, j)) < t_size_.negligible) {
        t_(j, j) = T{};
        // Both treatments below turn Q and Z at once, so the rotations still waiting must reach
        // them first.
        apply_batch();
        // The block may also be split at j if the product of the two neighbouring subdiagonal
        // elements is negligible against h(j, j). One factor on each side is scaled to keep the
        // products in range.
        const bool splits = !is_top && abs1(h_(j, j - 1)) * (h_size_.scale * abs1(h_(j + 1, j))) <=
                                           abs1(h_(j, j)) * (h_size_.scale * h_size_.negligible);
        return is_top || splits ? split_off_top(j, splits) : push_zero_down(j);
      }
      if (is_top) {
        top_ = j;
        return step::sweep;
      }
    }
    return step::none;
  }

  // T has a zero at the top of a block: rotations of rows make an infinite eigenvalue of it.
  step split_off_top(index_t j, bool has_neighbour) {
    // With t(i, i) zero, the rotation that clears h(i + 1, i) leaves T triangular, and row i
    // splits off. The loop goes on while the next diagonal element of T is negligible too.
    for (index_t i = j; i < bottom_; ++i) {
      const rotations<T> left = batch_.left();
      left.make(i, h_(i, i), h_(i + 1, i));
      h_.turn_rows(left, i, i + 1, columns_end_);
      t_.turn_rows(left, i, i + 1, columns_end_);
      if (q_.is_wanted) q_.matrix.turn_columns_back(left, i, 0, n_);
      // The element left of the block is small but not zero, so it takes its share of the first
      // rotation. What that would add one row below is the product judged negligible before. Later
      // rows have a true zero there.
      if (has_neighbour) h_(i, i - 1) *= left.c[i];
      has_neighbour = false;
      if (abs1(t_(i + 1, i + 1)) >= t_size_.negligible) {
        top_ = i + 1;
        // If just the last row is left, it is an eigenvalue already and a sweep would have nothing
        // to turn.
        return top_ >= bottom_ ? step::deflate : step::sweep;
      }
      t_(i + 1, i + 1) = T{};
    }
    return step::clear_subdiagonal;
  }

  // T has a zero within a block: it goes down to the last row.
  step push_zero_down(index_t j) {
    // Each pass clears t(i + 1, i + 1) and so moves the zero one row down. j isn't the top of the
    // block, so column i - 1 exists.
    for (index_t i = j; i < bottom_; ++i) {
      const rotations<T> left = batch_.left(), right = batch_.right();
      left.make(i, t_(i, i + 1), t_(i + 1, i + 1));
      t_.turn_rows(left, i, i + 2, columns_end_);
      // Starts at column i - 1 because h(i, i - 1) isn't zero. This fills h(i + 1, i - 1), which
      // the rotation of columns i - 1 and i then removes.
      h_.turn_rows(left, i, i - 1, columns_end_);
      if (q_.is_wanted) q_.matrix.turn_columns_back(left, i, 0, n_);
      right.make(i - 1, h_(i + 1, i), h_(i + 1, i - 1));
      h_.turn_columns(right, i - 1, first_row_, i + 1);
      // Stops before row i, where T has zeros in both columns.
      t_.turn_columns(right, i - 1, first_row_, i);
      if (z_.is_wanted) z_.matrix.turn_columns(right, i - 1, 0, n_);
    }
    return step::clear_subdiagonal;
  }

  void clear_subdiagonal() {
    const index_t j = bottom_ - 1;
    const rotations<T> left = batch_.left(), right = batch_.right();
    // t(bottom_, bottom_) is zero, so mixing the last two columns clears the subdiagonal element
    // of H without disturbing the triangle.
    right.make(j, h_(bottom_, bottom_), h_(bottom_, j));
    h_.turn_columns(right, j, first_row_, bottom_);
    t_.turn_columns(right, j, first_row_, bottom_);
    // A sequence holds rotations for Q as well as Z. Q has none here, so it gets the identity in
    // place of old contents.
    left.c[j] = 1;
    left.s[j] = T{};
    keep(j, bottom_);
  }

  void deflate() {
    const T scale = standardize(bottom_, first_row_);
    // Column bottom_ of Z may still have rotations waiting, so the factor queues behind them as a
    // sequence with an empty range.
    if (z_.is_wanted && scale != T{1}) keep(bottom_ + 1, bottom_, scale);
    --bottom_;
    sweeps_ = 0;
    exceptional_shift_ = T{};
    // Without the Schur form the finished row and column drop out. If the block that sweeps were
    // confined to is used up, rows count from low_ again.
    if (makes_schur_form_) return;
    columns_end_ = bottom_ + 1;
    if (first_row_ > bottom_) first_row_ = low_;
  }

  // Makes the diagonal element of T real and positive. Returns the factor that column j of Z wants.
  T standardize(index_t j, index_t first_row) const {
    const R length = std::abs(t_(j, j));
    T scale = 1;
    if (length > smallest) {
      // For t(j, j) = 4i the factor is -i, which makes it 4. H takes the same factor, so the
      // quotient stays as it was.
      scale = std::conj(t_(j, j) / length);
      t_(j, j) = length;
      const index_t rows = j - first_row, unit = 1;
      // Elements above the diagonal matter for the Schur form alone.
      if (makes_schur_form_ && rows > 0) {
        xscal(&rows, &scale, &t_(first_row, j), &unit);
        xscal(&rows, &scale, &h_(first_row, j), &unit);
      }
      h_(j, j) *= scale;
    } else {
      t_(j, j) = T{};
    }
    values_.alpha[j] = h_(j, j);
    values_.beta[j] = t_(j, j);
    return scale;
  }
  // While no rotations wait for Z.
  void standardize_now(index_t j) const {
    const T scale = standardize(j, 0);
    if (z_.is_wanted) driver::scal(&n_, &scale, &z_.matrix(0, j), &one_);
  }

  void sweep() {
    ++sweeps_;
    // Rows above the block don't influence its eigenvalues, so they are left out if no Schur form
    // is wanted.
    if (!makes_schur_form_) first_row_ = top_;
    const T shift = next_shift();
    const index_t first = first_row_of_sweep(shift);
    const rotations<T> left = batch_.left(), right = batch_.right();
    // The first column of H - shift * T, in scaled form, determines the first rotation. These are
    // copies because the matrices themselves are turned in chase.
    T head = shifted(first, shift), below = h_size_.scale * h_(first + 1, first);
    left.make(first, head, below);
    chase(first, left, right);
    keep(first, bottom_);
  }

  T scaled_h(index_t i, index_t j) const { return h_size_.scale * h_(i, j); }
  T scaled_t(index_t i, index_t j) const { return t_size_.scale * t_(i, j); }
  T shifted(index_t j, T shift) const { return scaled_h(j, j) - shift * scaled_t(j, j); }

  // The eigenvalue of the last two rows that is nearer to the last element. Where that leads nowhere, every tenth shift is
  // another one.
  T next_shift() {
    const index_t l = bottom_, k = l - 1;
    // Sweeps 10, 20 and so on add to a shift that is kept until the next deflation resets it.
    if (sweeps_ % 10 == 0) return exceptional_shift_ += scaled_h(l, k) / scaled_t(k, k);
    const T a11 = scaled_h(k, k) / scaled_t(k, k), a21 = scaled_h(l, k) / scaled_t(k, k), a22 = scaled_h(l, l) / scaled_t(l, l);
    const T u12 = scaled_t(k, l) / scaled_t(l, l), b12 = (scaled_h(k, l) - scaled_t(k, l) * a11) / scaled_t(l, l);
    const T x = R(0.5) * (a11 - a22 + u12 * a21), y = std::sqrt(x * x + b12 * a21);
    const T first = a11 - (x + y), second = a11 - (x - y);
    return std::abs(first - a22) < std::abs(second - a22) ? first : second;
  }

  // Two small subdiagonal elements in a row are as good as a zero.
  index_t first_row_of_sweep(T shift) const {
    for (index_t j = bottom_ - 1; j > top_; --j) {
      R diagonal = abs1(shifted(j, shift)), below = h_size_.scale * abs1(h_(j + 1, j));
      const R larger = std::max(diagonal, below);
      // Dividing by the larger one keeps the products below from underflowing; the comparison
      // stays the same, as both sides shrink alike.
      if (larger < 1 && larger != 0) {
        diagonal /= larger;
        below /= larger;
      }
      // With a diagonal of 1, negligible at 1e-16 and subdiagonal elements of 1e-9 and 1e-8, the
      // product 1e-17 passes and the sweep starts at j.
      if (abs1(h_(j, j - 1)) * below <= diagonal * h_size_.negligible) return j;
    }
    return top_;
  }

  // The rotations of rows and columns i and i + 1 need column i + 1, which must have been through all rotations of rows before.
  // So blocks of columns give the rotations. Behind them, rows can go through the rotations of columns.
  void chase(index_t first, rotations<T> left, rotations<T> right) {
    // For first = 0, bottom_ = 9, columns_end_ = 20 and width 4 there are five blocks of columns,
    // from column 1 on. The first three give rotations 0 to 3, 4 to 7 and 8; the others just
    // receive them.
    const index_t giving = blocks_of(bottom_ - first), blocks = blocks_of(columns_end_ - 1 - first);
    const index_t row_blocks = blocks_of(bottom_ - first_row_);
    const auto columns_of = [&](index_t block) { return clipped(first + 1 + block * width_, width_, columns_end_); };
    // Rotation i belongs to the block that holds column i + 1, so the index starts one before the
    // block.
    const auto for_each_rotation = [&](index_t block, const auto& visit) {
      const range columns = columns_of(block);
      for (index_t i = columns.start - 1; i < std::min(columns.end() - 1, bottom_); ++i) visit(i);
    };
    rotation_chain chain;
    const double width = static_cast<double>(columns_end_ - first_row_);
    run_region(paying_threads(threads_, 80 * width * width, 0), [&](int rank, int size) {
      const auto see = [&](index_t block, index_t before) {
        const range columns = columns_of(block);
        for_each_rotation(before, [&](index_t i) {
          h_.turn_rows(left, i, columns.start, columns.end());
          t_.turn_rows(left, i, columns.start, columns.end());
        });
      };
      const auto give = [&](index_t block) {
        const index_t end = columns_of(block).end();
        for_each_rotation(block, [&](index_t i) {
          // Clears the bulge that the previous rotation of columns left in h(i + 1, i - 1). The
          // first rotation comes from the shift and is made in sweep.
          if (i > first) left.make(i, h_(i, i - 1), h_(i + 1, i - 1));
          // Column i may be the last one of the previous block. That block has given its rotations
          // by then and leaves rotation i of this column to the present one.
          h_.turn_rows(left, i, i, end);
          t_.turn_rows(left, i, i, end);
          // The rotation of rows filled t(i + 1, i); this one clears it again.
          right.make(i, t_(i + 1, i + 1), t_(i + 1, i));
          // Turns just rows i + 1 and i + 2, which the next rotation of rows needs. Row i + 2 is
          // where the new bulge appears, unless the matrix ends before it.
          h_.turn_columns(right, i, i + 1, std::min(i + 2, bottom_) + 1);
        });
      };
      chain.run(giving, rank, size, see, give);
      // Columns right of the block take part in rotations of rows but give none.
      for (index_t block = giving + rank; block < blocks; block += size) {
        chain.follow(giving, [&](index_t before) { see(block, before); });
      }
      for (index_t block = rank; block < row_blocks; block += size) {
        const range rows = clipped(first_row_ + block * width_, width_, bottom_);
        chain.follow(giving, [&](index_t before) {
          for_each_rotation(before, [&](index_t i) {
            // Rows up to i are past their last rotation of rows in these columns, so they can be
            // turned while the bulge moves on. The rows below were turned by the giving block, and
            // a second turn would spoil them.
            h_.turn_columns(right, i, rows.start, std::min(rows.end(), i + 1));
            t_.turn_columns(right, i, rows.start, std::min(rows.end(), i + 1));
          });
        });
      }
    });
  }
  index_t blocks_of(index_t lines) const { return quotient_up(lines, width_); }

  static constexpr index_t one_ = 1;
  const bool makes_schur_form_;
  const index_t n_, low_, high_, width_;
  const int threads_;
  const rotated_matrix<T> h_, t_;
  const eigenvalues values_;
  const schur_vectors<T> q_, z_;
  rotation_batch<T>& batch_;
  const size h_size_, t_size_;

  index_t bottom_ = 0, top_ = 0;             // the block that is iterated on
  index_t first_row_ = 0, columns_end_ = 0;  // what rotations reach in H and T
  int sweeps_ = 0;                           // since the last eigenvalue
  T exceptional_shift_ = {};
};

template <class T>
void hgeqz(const char* job, const char* compq, const char* compz, const index_t* n, const index_t* ilo, const index_t* ihi,
           T* h, const index_t* ldh, T* t, const index_t* ldt, T* alpha, T* beta, T* q, const index_t* ldq, T* z,
           const index_t* ldz, T* work, const index_t* lwork, real_of<T>* rwork, index_t* info) {
  constexpr routine<T> self("HGEQZ");
  int threads = nuq_serv_get_max_threads();
  if (nuq_serv_get_dynamic() != 0) {
    threads = static_cast<int>(std::min<index_t>(self.tuning(query::thread_cap, " ", *n, threads), threads));
  }
  const index_t order = *ihi - *ilo + 1;
  const auto on_one_thread = [&](const auto& whole) {
    whole(job, compq, compz, n, ilo, ihi, h, ldh, t, ldt, alpha, beta, q, ldq, z, ldz, work, lwork, rwork, info);
  };
  // Comes before the checks, so in this case the arguments, a workspace query included, are left
  // to the core routine.
  if (threads <= 1 || order < self.tuning(query::crossover, " ", *n, threads)) return on_one_thread(core::xhgeqz);

  const bool makes_schur_form = same_letter(job, 'S'), is_question = *lwork == -1;
  const bool makes_q = same_letter(compq, 'I'), has_q = makes_q || same_letter(compq, 'V');
  const bool makes_z = same_letter(compz, 'I'), has_z = makes_z || same_letter(compz, 'V');
  const index_t least = std::max<index_t>(1, *n);
  // The length is stored before the checks, so a query with lwork = -1 has its answer when it
  // returns below. It is at least 1 even for n = 0.
  answer_length(work, least);
  if (self.refuses(info, {{1, !makes_schur_form && !same_letter(job, 'E')},
                          {2, !has_q && !same_letter(compq, 'N')},
                          {3, !has_z && !same_letter(compz, 'N')},
                          {4, *n < 0},
                          {5, *ilo < 1},
                          {6, *ihi > *n || *ihi < *ilo - 1},
                          {8, *ldh < *n},
                          {10, *ldt < *n},
                          {14, *ldq < (has_q ? least : 1)},
                          {16, *ldz < (has_z ? least : 1)},
                          {18, *lwork < least && !is_question}}) ||
      is_question) {
    return;
  }
  const index_t width = std::max<index_t>(1, self.tuning(query::block, " ", *n, threads));
  rotation_batch<T> batch(*n, width, 0);
  // Without memory for the batch one thread does the work. Q and Z aren't set to the identity yet,
  // so the arguments can be passed on as they came.
  if (!batch) return on_one_thread(core::hgeqz2);

  const T zero = 0, one = 1;
  if (makes_q) driver::laset("F", n, n, &zero, &one, q, ldq);
  if (makes_z) driver::laset("F", n, n, &zero, &one, z, ldz);
  *info = qz_iteration<T>(makes_schur_form, *n, {*ilo - 1, order}, {h, *ldh}, {t, *ldt}, {alpha, beta}, {has_q, {q, *ldq}},
                          {has_z, {z, *ldz}}, batch, width, threads, rwork)
              .run();
  answer_length(work, *n);
}

}  // namespace
}  // namespace nuq

NUQ_LAPACK_EXPORT_COMPLEX(hgeqz)
