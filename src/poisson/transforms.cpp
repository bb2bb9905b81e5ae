// Transforms of all lines along one axis, forward before the sweeps and backward after them. Each line goes through a buffer,
// where the kernel finds it in the order that its boundary conditions ask for.

#include "poisson/kernels/stubs.hpp"
#include "poisson/line_solve.hpp"
#include "poisson/steps.hpp"

namespace nuq::poisson {
namespace {

enum class axis { x_of_2d, x, y, z };

template <class R>
using kernel = family::trig_transform_f<R>;
template <class R, bool inverse>
kernel<R>* transform_of() {
  if constexpr (sizeof(R) == sizeof(double))
    return inverse ? nuq_pdett_d_backward_trig_transform : nuq_pdett_d_forward_trig_transform;
  else
    return inverse ? nuq_pdett_s_backward_trig_transform : nuq_pdett_s_forward_trig_transform;
}

// Where the parameters of a transform begin in the block's arrays. Periodic lines have a second set, for their even part.
struct section {
  int integers, reals_at;
};
constexpr section main_section(axis a) { return a == axis::y ? section{60, 21} : section{40, 19}; }
constexpr section even_section(axis a) { return a == axis::y ? section{100, 27} : section{80, 25}; }

// Neighbouring lines that are gathered together; those along x are read one by one.
constexpr index_t most_together(axis a) { return a == axis::y || a == axis::z ? 8 : 1; }

template <class R, axis along, ends pair, bool inverse>
class line_transform {
  // In three dimensions single precision moves Dirichlet ends outward on request, and leaves the closing point of a period
  // alone.
  static constexpr bool moves = sizeof(R) == sizeof(float) && along != axis::x_of_2d && pair != ends::nn;

 public:
  explicit line_transform(pdepl_parallel_block& block)
      : block_(block),
        n_(along == axis::y   ? block.ny
           : along == axis::z ? block.nz
                              : block.nx),
        e_(moves ? block.end_ext : 0),
        stride_(along == axis::y   ? block.nx + 1
                : along == axis::z ? (block.nx + 1) * (block.ny + 1)
                                   : 1) {}

  index_t run(index_t first, index_t last) {
    if (first > last) return 0;
    if ((e_ != 0 && e_ != 1) || (pair == ends::pp && (n_ + e_) % 2 != 0) || block_.scratch[0].bytes < length() * size_of_value)
      return -1;
    const index_t row = block_.nx + 1, plane = row * (block_.ny + 1);
    R* const grid = block_.template grid<R>();
    for (index_t i = first; i <= last; ++i) {
      if constexpr (along == axis::x_of_2d) transform_lines(grid + i * row, 1, 0);
      if constexpr (along == axis::x) transform_lines(grid + i * plane, block_.ny + 1, row);
      if constexpr (along == axis::y) transform_lines(grid + i * plane, row, 1);
      if constexpr (along == axis::z) transform_lines(grid + i * row, row, 1);
    }
    return result_;
  }

  index_t length() const { return (pair == ends::pp ? (n_ + e_) / 2 : n_) + 3; }

 private:
  static constexpr index_t size_of_value = sizeof(R);

  void transform_lines(R* grid, index_t lines, index_t distance) {
    const index_t together = std::min(block_.scratch[0].bytes / (length() * size_of_value), most_together(along));
    for (index_t l = 0; l < lines; l += together) {
      const index_t count = std::min(together, lines - l);
      pair == ends::pp ? transform_periodic(grid + l * distance, count, distance)
                       : transform_open(grid + l * distance, count, distance);
    }
  }

  R* buffer(int k, index_t line) const { return static_cast<R*>(block_.scratch[k].at) + line * length(); }

  void call(R* line, section s) {
    index_t status = 0;
    const void* const* const handle = along == axis::x_of_2d ? &block_.transform_2d
                                      : along == axis::y     ? &block_.transform_y
                                                             : &block_.transform_x;
    const R* const reals = block_.template twin<R>(block_.reals, block_.reals_32) + block_.integers[s.reals_at] - 1;
    transform_of<R, inverse>()(line, const_cast<void* const*>(handle), block_.integers + s.integers, reals, &status);
    if (status != 0) result_ = -1;
  }

  // move(point, place): what stands at a point of the line and at a place of the buffer.
  template <class Move>
  void for_places(bool reversed, const Move& move) const {
    if (pair == ends::dd) {
      for (index_t i = 1 - e_; i <= n_ - 1 + e_; ++i) move(i, i + e_);
    } else {
      const index_t last = pair == ends::nn ? n_ : n_ - 1 + e_;
      for (index_t i = 0; i <= last; ++i) move(reversed ? n_ - i : i, i);
    }
  }

  // The Neumann end comes first: the line is turned round on the way in, and back after the inverse transform.
  void transform_open(R* grid, index_t lines, index_t distance) {
    for_places(pair == ends::dn && !inverse, [&](index_t point, index_t place) {
      for (index_t l = 0; l < lines; ++l) buffer(0, l)[place] = grid[point * stride_ + l * distance];
    });
    for (index_t l = 0; l < lines; ++l) {
      R* const b = buffer(0, l);
      if (!inverse && pair != ends::dd) b[0] *= 2;
      if (!inverse && pair == ends::nn) b[n_] *= 2;
      call(b, main_section(along));
    }
    for_places(pair == ends::dn && inverse, [&](index_t point, index_t place) {
      for (index_t l = 0; l < lines; ++l) grid[point * stride_ + l * distance] = buffer(0, l)[place];
    });
    if (pair == ends::dn && inverse && !moves) {
      for (index_t l = 0; l < lines; ++l) grid[l * distance] = 0;
    }
  }

  // A period is the sum of an even and an odd part of half its length. Their transforms share the line: the even one's from the
  // front, the odd one's from the back.
  void transform_periodic(R* grid, index_t lines, index_t distance) {
    const index_t period = n_ + e_, half = period / 2;
    const bool keeps_closing_point = moves;
    const auto at = [&](index_t point, index_t l) -> R& { return grid[point * stride_ + l * distance]; };
    const auto mirrored = [&](index_t j) { return j == 0 && keeps_closing_point ? 0 : period - j; };
    for (index_t j = 0; j <= half; ++j) {
      for (index_t l = 0; l < lines; ++l) {
        const bool has_odd = j > 0 && j < half;
        if (inverse) {
          buffer(0, l)[j] = at(j, l);
          buffer(1, l)[j] = has_odd ? at(period - j, l) : 0;
        } else {
          buffer(0, l)[j] = at(j, l) + at(mirrored(j), l);
          buffer(1, l)[j] = has_odd ? at(j, l) - at(period - j, l) : 0;
        }
      }
    }
    for (index_t l = 0; l < lines; ++l) {
      call(buffer(0, l), even_section(along));
      call(buffer(1, l), main_section(along));
    }
    for (index_t j = 0; j <= half; ++j) {
      for (index_t l = 0; l < lines; ++l) {
        const R even = buffer(0, l)[j], odd = j > 0 && j < half ? buffer(1, l)[j] : 0;
        at(j, l) = inverse ? even + odd : R(0.5) * even;
        if (j > 0 && j < half) at(period - j, l) = inverse ? even - odd : R(0.5) * odd;
      }
    }
    if (e_ == 0 && (inverse || !keeps_closing_point)) {
      for (index_t l = 0; l < lines; ++l) at(n_, l) = at(0, l);
    }
  }

  pdepl_parallel_block& block_;
  const index_t n_, e_, stride_;
  index_t result_ = 0;
};

template <class R, axis along, ends pair, bool inverse>
index_t transform(index_t first, index_t last, pdepl_parallel_block& block) {
  return line_transform<R, along, pair, inverse>(block).run(first, last);
}

template <class R, axis along, ends pair>
index_t start(const pdepl_parallel_block* b, pdepl_worker_fn* worker) {
  pdepl_parallel_block copy = *b;
  const index_t bytes =
      most_together(along) * line_transform<R, along, pair, false>(copy).length() * static_cast<index_t>(sizeof(R));
  const index_t count = (along == axis::x || along == axis::y ? b->nz : b->ny) + 1;
  if constexpr (pair == ends::pp)
    return run_step(b, worker, count, buffer{0, bytes}, buffer{1, bytes});
  else
    return run_step(b, worker, count, buffer{0, bytes});
}

}  // namespace
}  // namespace nuq::poisson

#define NUQ_TRANSFORM(p, R, name, along, pair) \
  NUQ_TRANSFORM_STEPS(p, R, name, along, pair, nuq_pdepl_##p##_inv_ft_##name##_##pair##_with_mp)
#define NUQ_TRANSFORM_STEPS(p, R, name, along, pair, inverse_worker)                                              \
  NUQ_POISSON_STEP(p##_ft_##name##_##pair,                                                                        \
                   (nuq::poisson::transform<R, nuq::poisson::axis::along, nuq::poisson::ends::pair, false>),      \
                   (nuq::poisson::start<R, nuq::poisson::axis::along, nuq::poisson::ends::pair>))                 \
  NUQ_POISSON_NAMED_STEP(p##_inv_ft_##name##_##pair, inverse_worker,                                              \
                         (nuq::poisson::transform<R, nuq::poisson::axis::along, nuq::poisson::ends::pair, true>), \
                         (nuq::poisson::start<R, nuq::poisson::axis::along, nuq::poisson::ends::pair>))
#define NUQ_TRANSFORMS_BUT_DD(p, R, name, along) \
  NUQ_TRANSFORM(p, R, name, along, dn)           \
  NUQ_TRANSFORM(p, R, name, along, nd) NUQ_TRANSFORM(p, R, name, along, nn) NUQ_TRANSFORM(p, R, name, along, pp)
#define NUQ_TRANSFORMS(p, R, name, along) NUQ_TRANSFORM(p, R, name, along, dd) NUQ_TRANSFORMS_BUT_DD(p, R, name, along)
NUQ_TRANSFORM_STEPS(s, float, 2d, x_of_2d, dd, s_inv_ft_2d_dd_with_mp)  // the name that callers know it by
NUQ_TRANSFORMS_BUT_DD(s, float, 2d, x_of_2d)
NUQ_TRANSFORMS(d, double, 2d, x_of_2d)
NUQ_TRANSFORMS(s, float, 3d_x, x)
NUQ_TRANSFORMS(d, double, 3d_x, x)
NUQ_TRANSFORMS(s, float, 3d_y, y)
NUQ_TRANSFORMS(d, double, 3d_y, y)
NUQ_TRANSFORMS(s, float, 3d_z, z)
