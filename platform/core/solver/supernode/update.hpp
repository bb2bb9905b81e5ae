#pragma once

#include "platform/core/solver/supernode/dense.hpp"
#include "platform/core/solver/supernode/factor.hpp"

// Takes from one panel what an earlier one, already factored, has in its columns. Where the source's rows stand together in the
// target too, the product goes straight there; else it is made in a buffer and spread by the row lists.
namespace nuq::solver {

// map(row) = -1 - place, for each row of a panel's list; places count from 0.
template <class I>
void map_rows(std::int64_t count, const I* rows, position* map) {
  for (std::int64_t i = 0; i < count; ++i) map[rows[i] - 1] = -1 - i;
}

// Numbers of buffer for an update from `width` columns by `rows` rows, of which `inside` are columns of the target.
constexpr position update_length(position rows, position inside, position width) { return inside * (rows + width); }

template <class T, class I>
class panel_update {
 public:
  // The source's last `count` rows take part. `map` is the target's, `places` has room for `count` numbers.
  panel_update(const panel<T, I>& target, const panel<T, I>& source, I count, const factor_rules& rules, const blocks& shape,
               const position* map, position* places, T* buffer)
      : target_(target),
        source_(source),
        rules_(rules),
        shape_(shape),
        rows_(source.rows + (source.row_count - count)),
        count_(count),
        places_(places),
        skipped_(source.offset(source.row_count - count, shape)),
        buffer_(buffer) {
    for (I i = 0; i < count; ++i) {
      places[i] = target.offset(-1 - map[rows_[i] - 1], shape);
      if (rows_[i] <= target.last_column()) ++columns_;
    }
    together_ = map[rows_[0] - 1] - map[rows_[count - 1] - 1] < count;
    height_ = source.height - skipped_;
    inside_ = columns_ == count ? height_ : source.offset(source.row_count - count + columns_, shape) - skipped_;
  }

  void run() {
    const T* own = source_.values + skipped_;
    if (!rules_.unsymmetric) {
      const char* op = rules_.hermitian || !is_complex<T> ? "C" : "T";
      if (rules_.positive) return subtract_l(own, source_.height, op);
      T* scaled = buffer_;
      buffer_ += inside_ * source_.width;
      times_diagonal(own, scaled);
      return subtract_l(scaled, inside_, op);
    }
    const position u_height = source_.below();
    const T* u = source_.u_values + (skipped_ + u_height - source_.height);
    subtract_l(u, u_height, "T");
    if (height_ > inside_) subtract_u(u, u_height, own);
  }

 private:
  // Into the lower part, and for LU the whole diagonal block. Strip by strip: of a symmetric product only the lower part is
  // wanted, and what is spread is still near the processor.
  void subtract_l(const T* right, position ldr, const char* op) {
    const T* left = source_.values + skipped_;
    const position ld = source_.height, width = source_.width;
    if (has_few_numbers()) return subtract_few(left, ld, 0, right, ldr, *op == 'C', target_.values, target_.height);
    if (together_ || !shape_.scalar()) {
      T* to = together_ ? target_.values + places_[0] * target_.height + places_[0] : buffer_;
      const position ldt = together_ ? target_.height : height_;
      for (position j = 0; j < inside_; j += strip) {
        dense::multiply("N", op, height_ - lower(j), std::min(strip, inside_ - j), width, together_ ? T(-1) : T(1),
                        left + lower(j), ld, right + j, ldr, together_ ? T(1) : T(0), to + j * ldt + lower(j), ldt);
      }
      if (!together_) spread(buffer_, height_, 0, columns_, 0, target_.values, target_.height, 0);
      return;
    }
    for (position j = 0; j < inside_; j += strip) {
      const position columns = std::min(strip, inside_ - j), rows = height_ - lower(j);
      dense::multiply("N", op, rows, columns, width, T(1), left + lower(j), ld, right + j, ldr, T(0), buffer_, rows);
      spread(buffer_, rows, static_cast<I>(j), static_cast<I>(j + columns), static_cast<I>(lower(j)), target_.values,
             target_.height, 0);
    }
  }
  static constexpr position strip = 32;
  position lower(position column) const { return rules_.unsymmetric ? 0 : column; }

  void subtract_u(const T* u, position ldu, const T* l) {
    const position rows = height_ - inside_, ld = target_.below();
    if (has_few_numbers())
      return subtract_few(u, ldu, columns_, l, source_.height, false, target_.u_values - target_.width, ld);
    u += inside_;
    if (together_) {
      T* to = target_.u_values + places_[0] * ld + (places_[columns_] - target_.width);
      return dense::multiply("N", "T", rows, inside_, source_.width, T(-1), u, ldu, l, source_.height, T(1), to, ld);
    }
    dense::multiply("N", "T", rows, inside_, source_.width, T(1), u, ldu, l, source_.height, T(0), buffer_, rows);
    spread(buffer_, rows, 0, columns_, columns_, target_.u_values, ld, target_.width);
  }

  // Most updates in a sparse factor: kernels would take longer to call than to work, and many of these numbers are zeros, which
  // came where supernodes were joined.
  bool has_few_numbers() const {
    constexpr position few = 256;
    return shape_.scalar() && (source_.width * count_ * columns_ <= few || (source_.width == 1 && !together_));
  }
  // The update's rows from `first` on, of a symmetric matrix those from the diagonal on.
  void subtract_few(const T* left, position ldl, I first, const T* right, position ldr, bool conjugates, T* to,
                    position ldt) const {
    for (I j = 0; j < columns_; ++j) {
      T* const column = to + places_[j] * ldt;
      for (position k = 0; k < source_.width; ++k) {
        const T factor = conjugates ? conjugate(right[k * ldr + j]) : right[k * ldr + j];
        if (factor == T(0)) continue;
        for (I i = rules_.unsymmetric ? first : j; i < count_; ++i) column[places_[i]] -= left[k * ldl + i] * factor;
      }
    }
  }

  // from: `ld` scalar rows, those of the update's blocks from `first` on, of columns `begin` to `end`. Places in the target
  // lose `shift`.
  void spread(const T* from, position ld, I begin, I end, I first, T* to, position ldt, position shift) const {
    if (shape_.scalar()) {
      for (I j = begin; j < end; ++j, from += ld) {
        T* column = to + places_[j] * ldt - shift;
        for (I i = rules_.unsymmetric ? first : j; i < count_; ++i) column[places_[i]] -= from[i - first];
      }
      return;
    }
    for (I j = begin; j < end; ++j) {
      for (position c = 0; c < shape_.in(rows_[j]); ++c, from += ld) {
        T* column = to + (places_[j] + c) * ldt - shift;
        const T* value = from;
        for (I i = first; i < count_; ++i) {
          const position rows = shape_.in(rows_[i]);
          for (position r = 0; r < rows; ++r) column[places_[i] + r] -= value[r];
          value += rows;
        }
      }
    }
  }

  // The source's rows inside the target's columns, times its D.
  void times_diagonal(const T* rows, T* scaled) const {
    const position ld = source_.height, ldd = source_.has_own_rows ? ld : rules_.bunch_kaufman() ? 1 : 0;
    const T* const block = source_.has_own_rows ? source_.values : source_.diagonal;
    for (position k = 0; k < source_.width; ++k) {
      const T* x = rows + k * ld;
      const T* d = block + k * ldd + k;
      T* to = scaled + k * inside_;
      if (!rules_.bunch_kaufman() || source_.pivots[k] > 0) {
        for (position i = 0; i < inside_; ++i) to[i] = x[i] * d[0];
        continue;
      }
      const T d21 = d[1], d12 = rules_.hermitian ? conjugate(d21) : d21, d22 = d[ldd + 1];
      for (position i = 0; i < inside_; ++i) {
        to[i] = x[i] * d[0] + x[i + ld] * d21;
        to[i + inside_] = x[i] * d12 + x[i + ld] * d22;
      }
      ++k;
    }
  }

  const panel<T, I>& target_;
  const panel<T, I>& source_;
  const factor_rules& rules_;
  const blocks& shape_;
  const I* rows_;
  I count_, columns_ = 0;  // blocks: all, and those inside the target's columns
  position* places_;       // scalar places in the target
  position skipped_;       // scalar rows of the source above the update's
  T* buffer_;
  bool together_;
  position height_, inside_;  // as `count_` and `columns_`, in scalars
};

template <class T, class I>
void update_panel(const panel<T, I>& target, const panel<T, I>& source, I count, const factor_rules& rules, const blocks& shape,
                  const position* map, position* places, T* buffer) {
  panel_update<T, I>(target, source, count, rules, shape, map, places, buffer).run();
}
#define NUQ_UPDATE_PANEL(T, I)                                                                                     \
  extern template void update_panel(const panel<T, I>&, const panel<T, I>&, I, const factor_rules&, const blocks&, \
                                    const position*, position*, T*);
NUQ_EACH_FACTOR(NUQ_UPDATE_PANEL)
#undef NUQ_UPDATE_PANEL

}  // namespace nuq::solver
