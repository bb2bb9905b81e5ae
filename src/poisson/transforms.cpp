// Transforms of all lines along one axis, forward before the sweeps and backward after them. Each line goes through a buffer,
// where the kernel finds it in the order that its boundary conditions ask for.

#include "platform/kernels/vectors.hpp"
#include "poisson/kernels/stubs.hpp"
#include "poisson/steps.hpp"

namespace nuq::poisson {

// Up to a group of rows of the grid, at least as long as a vector, and the same points of all side by side: to there or back.
// With a negative step the rows are read or written from their end on.
template <class R>
NUQ_INLINE_IN_CLONES void turn_group(R* rows, index_t step, index_t distance, index_t lines, R* points, index_t count,
                                     bool from_points) {
  constexpr index_t w = group_of_lines<R>;
  for (index_t next = 0; next < count; next += w) {
    const index_t first = std::min(next, count - w);  // the last block meets some points again
    R* const start = step > 0 ? rows + first : rows - first - (w - 1);
    vectors::vec<R> v[w];
    const auto place = [&](index_t i)
                           __attribute__((always_inline)) { return points + (first + (step > 0 ? i : w - 1 - i)) * w; };
#pragma clang loop unroll(full)
    for (index_t i = 0; i < w; ++i) v[i] = vectors::load(from_points ? place(i) : start + std::min(i, lines - 1) * distance);
    vectors::transpose<R>(v);
#pragma clang loop unroll(full)
    for (index_t i = 0; i < w; ++i) {
      if (!from_points || i < lines) vectors::store(from_points ? start + i * distance : place(i), v[i]);
    }
  }
}
#define NUQ_TURN_ROWS(R)                                                                                                \
  NUQ_PROCESSOR_CLONES void turn_rows(R* rows, index_t step, index_t distance, index_t lines, R* points, index_t count, \
                                      bool from_points) {                                                               \
    from_points ? turn_group(rows, step, distance, lines, points, count, true)                                          \
                : turn_group(rows, step, distance, lines, points, count, false);                                        \
  }
NUQ_TURN_ROWS(float)
NUQ_TURN_ROWS(double)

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

// In three dimensions single precision moves Dirichlet ends outward on request, and leaves the closing point of a period alone.
template <class R>
constexpr bool moves(axis along, ends pair) {
  return sizeof(R) == sizeof(float) && along != axis::x_of_2d && pair != ends::nn;
}

template <class R, axis along, ends pair, bool inverse>
class line_transform {
  static constexpr bool moves = poisson::moves<R>(along, pair);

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
    if ((e_ != 0 && e_ != 1) || (pair == ends::pp && (n_ + e_) % 2 != 0) || width_ < 1) return -1;
    const index_t row = block_.nx + 1, plane = row * (block_.ny + 1);
    R* const grid = block_.template grid<R>();
    if constexpr (along == axis::x_of_2d) transform_lines(grid + first * row, last + 1 - first, row);
    for (index_t i = first; i <= last; ++i) {
      if constexpr (along == axis::x) transform_lines(grid + i * plane, block_.ny + 1, row);
      if constexpr (along == axis::y) transform_lines(grid + i * plane, row, 1);
      if constexpr (along == axis::z) transform_lines(grid + i * row, row, 1);
    }
    return result_;
  }

 private:
  void transform_lines(R* grid, index_t lines, index_t distance) {
    for (index_t l = 0; l < lines; l += width_) {
      const index_t count = std::min(width_, lines - l);
      pair == ends::pp ? transform_periodic(grid + l * distance, count, distance)
                       : transform_open(grid + l * distance, count, distance);
    }
  }

  R& buffered(int k, index_t place, index_t line) const { return static_cast<R*>(block_.scratch[k].at)[place * width_ + line]; }

  void call(int k, section s) {
    index_t status = 0;
    const void* const* const handle = along == axis::x_of_2d ? &block_.transform_2d
                                      : along == axis::y     ? &block_.transform_y
                                                             : &block_.transform_x;
    const R* const reals = block_.template twin<R>(block_.reals, block_.reals_32) + block_.integers[s.reals_at] - 1;
    const index_t* integers = block_.integers + s.integers;
    trig_section group;
    if (width_ > 1) {
      group = {static_cast<trig_kind>(integers[0]), integers[1], 1};
      integers = reinterpret_cast<const index_t*>(&group);
    }
    transform_of<R, inverse>()(&buffered(k, 0, 0), const_cast<void* const*>(handle), integers, reals, &status);
    if (status != 0) result_ = -1;
  }

  // Points of a line that follow each other, and the place of the first one in the buffer.
  struct run_of_points {
    index_t place, point, count, step;
  };
  run_of_points points(bool reversed) const {
    if (pair == ends::dd) return {1, 1 - e_, n_ - 1 + 2 * e_, 1};
    const index_t count = pair == ends::nn ? n_ + 1 : n_ + e_;
    return reversed ? run_of_points{0, n_, count, -1} : run_of_points{0, 0, count, 1};
  }

  struct layout {
    index_t step, line;  // from element to element, from line to line
  };
  void copy(R* from, layout in, R* to, layout out, index_t count, index_t lines) const {
    constexpr index_t group = group_of_lines<R>;
    const bool are_groups = width_ == group && count >= group;
    if (are_groups && std::abs(in.step) == 1) return turn_rows(from, in.step, in.line, lines, to, count, false);
    if (are_groups && std::abs(out.step) == 1) return turn_rows(to, out.step, out.line, lines, from, count, true);
    if (lines == 1 && in.step == 1 && out.step == 1) {
      std::copy_n(from, std::max<index_t>(count, 0), to);
    } else if (lines == group && in.line == 1 && out.line == 1) {
      for (index_t i = 0; i < count; ++i) std::copy_n(from + i * in.step, group, to + i * out.step);
    } else {
      for (index_t i = 0; i < count; ++i) {
        for (index_t l = 0; l < lines; ++l) to[i * out.step + l * out.line] = from[i * in.step + l * in.line];
      }
    }
  }

  // The Neumann end comes first: the line is turned round on the way in, and back after the inverse transform.
  void transform_open(R* grid, index_t lines, index_t distance) {
    const run_of_points in = points(pair == ends::dn && !inverse), out = points(pair == ends::dn && inverse);
    copy(grid + in.point * stride_, {in.step * stride_, distance}, &buffered(0, in.place, 0), {width_, 1}, in.count, lines);
    for (index_t l = 0; l < lines; ++l) {
      if (!inverse && pair != ends::dd) buffered(0, 0, l) *= 2;
      if (!inverse && pair == ends::nn) buffered(0, n_, l) *= 2;
    }
    call(0, main_section(along));
    copy(&buffered(0, out.place, 0), {width_, 1}, grid + out.point * stride_, {out.step * stride_, distance}, out.count, lines);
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
          buffered(0, j, l) = at(j, l);
          buffered(1, j, l) = has_odd ? at(period - j, l) : 0;
        } else {
          buffered(0, j, l) = at(j, l) + at(mirrored(j), l);
          buffered(1, j, l) = has_odd ? at(j, l) - at(period - j, l) : 0;
        }
      }
    }
    call(0, even_section(along));
    call(1, main_section(along));
    for (index_t j = 0; j <= half; ++j) {
      for (index_t l = 0; l < lines; ++l) {
        const R even = buffered(0, j, l), odd = j > 0 && j < half ? buffered(1, j, l) : 0;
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
  const index_t room_ = block_.lines_in(0, places(pair, n_, e_) * static_cast<index_t>(sizeof(R)));
  const index_t width_ = room_ >= group_of_lines<R> ? group_of_lines<R> : std::min<index_t>(room_, 1);  // lines together
  index_t result_ = 0;
};

template <class R, axis along, ends pair, bool inverse>
index_t transform(index_t first, index_t last, pdepl_parallel_block& block) {
  return line_transform<R, along, pair, inverse>(block).run(first, last);
}

template <class R, axis along, ends pair>
index_t start(const pdepl_parallel_block* b, pdepl_worker_fn* worker) {
  const index_t intervals = along == axis::y ? b->ny : along == axis::z ? b->nz : b->nx;
  const index_t outward = moves<R>(along, pair) ? b->end_ext : 0;
  const index_t count = (along == axis::x || along == axis::y ? b->nz : b->ny) + 1;
  return run_step(b, worker, count, transform_buffers<R>(pair, intervals, outward));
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
