/*
 * Declares the threading layer's transform workers and sorts them into two constant tables, one
 * for each precision. A caller reaches a worker by direction, then by grid and axis, then by the
 * pair of ends. Names are pasted together by macros, so the order within these macros decides what
 * an index means.
 */
#pragma once

#include <array>

#include "poisson/block.hpp"

// The threading layer's transforms between open ends, each for some of the lines.
extern "C" {
#define NUQ_DECLARE_WORKERS(prefix)                                                                                       \
  nuq::pdepl_worker_fn nuq_pdepl_##prefix##_dd_with_mp, nuq_pdepl_##prefix##_dn_with_mp, nuq_pdepl_##prefix##_nd_with_mp, \
      nuq_pdepl_##prefix##_nn_with_mp
#define NUQ_DECLARE_PRECISION(p)        \
  NUQ_DECLARE_WORKERS(p##_ft_2d);       \
  NUQ_DECLARE_WORKERS(p##_inv_ft_2d);   \
  NUQ_DECLARE_WORKERS(p##_ft_3d_x);     \
  NUQ_DECLARE_WORKERS(p##_inv_ft_3d_x); \
  NUQ_DECLARE_WORKERS(p##_ft_3d_y);     \
  NUQ_DECLARE_WORKERS(p##_inv_ft_3d_y)
NUQ_DECLARE_PRECISION(s);
NUQ_DECLARE_PRECISION(d);
// The single precision table takes this name for its inverse in two dimensions between dd ends,
// where the double one has the prefixed name.
nuq::pdepl_worker_fn s_inv_ft_2d_dd_with_mp;
}

namespace nuq::poisson {

using workers = std::array<pdepl_worker_fn*, 4>;  // in the order of `ends`
// The second index is the pair: `double_workers.forward[2][1]` is nuq_pdepl_d_ft_3d_y_dn_with_mp.
struct worker_table {
  workers forward[3], backward[3];  // x of two dimensions, x and y of three
};
// Separate from the dd entry, so that a row can start with a worker of another name.
#define NUQ_BUT_DD(name) nuq_pdepl_##name##_dn_with_mp, nuq_pdepl_##name##_nd_with_mp, nuq_pdepl_##name##_nn_with_mp
#define NUQ_PAIRS(name) {nuq_pdepl_##name##_dd_with_mp, NUQ_BUT_DD(name)}
#define NUQ_WORKER_TABLE(p, inverse_2d_dd)                                                               \
  {                                                                                                      \
    {NUQ_PAIRS(p##_ft_2d), NUQ_PAIRS(p##_ft_3d_x), NUQ_PAIRS(p##_ft_3d_y)}, {                            \
      {inverse_2d_dd, NUQ_BUT_DD(p##_inv_ft_2d)}, NUQ_PAIRS(p##_inv_ft_3d_x), NUQ_PAIRS(p##_inv_ft_3d_y) \
    }                                                                                                    \
  }
inline constexpr worker_table single_workers = NUQ_WORKER_TABLE(s, s_inv_ft_2d_dd_with_mp);
inline constexpr worker_table double_workers = NUQ_WORKER_TABLE(d, nuq_pdepl_d_inv_ft_2d_dd_with_mp);

}  // namespace nuq::poisson
