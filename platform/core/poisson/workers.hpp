#pragma once

#include <array>

#include "poisson/block.hpp"

// The threading layer's steps of a solve, each for some of the lines.
extern "C" {
#define NUQ_DECLARE_WORKER(name) nuq::pdepl_worker_fn name;
#define NUQ_WORKERS(prefix, suffix)       \
  NUQ_DECLARE_WORKER(prefix##_dd##suffix) \
  NUQ_DECLARE_WORKER(prefix##_dn##suffix) \
  NUQ_DECLARE_WORKER(prefix##_nd##suffix) NUQ_DECLARE_WORKER(prefix##_nn##suffix) NUQ_DECLARE_WORKER(prefix##_pp##suffix)
#define NUQ_PRECISION_WORKERS(p)                                                                        \
  NUQ_WORKERS(nuq_pdepl_##p##_lu_2d, _with_mp)                                                          \
  NUQ_WORKERS(nuq_pdepl_##p##_lu_3d, _with_mp)                                                          \
  NUQ_WORKERS(nuq_pdepl_##p##_ft_2d, _with_mp)                                                          \
  NUQ_WORKERS(nuq_pdepl_##p##_inv_ft_2d, _with_mp) NUQ_WORKERS(nuq_pdepl_##p##_ft_3d_x, _with_mp)       \
      NUQ_WORKERS(nuq_pdepl_##p##_inv_ft_3d_x, _with_mp) NUQ_WORKERS(nuq_pdepl_##p##_ft_3d_y, _with_mp) \
          NUQ_WORKERS(nuq_pdepl_##p##_inv_ft_3d_y, _with_mp)
NUQ_PRECISION_WORKERS(s)
NUQ_PRECISION_WORKERS(d)
NUQ_DECLARE_WORKER(s_inv_ft_2d_dd_with_mp)
}

namespace nuq::poisson {

using workers = std::array<pdepl_worker_fn*, 5>;  // in the order of `ends`
struct worker_table {
  workers sweep_2d, sweep_3d, forward[3], backward[3];  // x of two dimensions, x and y of three
};
#define NUQ_BUT_DD(name) \
  nuq_pdepl_##name##_dn_with_mp, nuq_pdepl_##name##_nd_with_mp, nuq_pdepl_##name##_nn_with_mp, nuq_pdepl_##name##_pp_with_mp
#define NUQ_PAIRS(name) {nuq_pdepl_##name##_dd_with_mp, NUQ_BUT_DD(name)}
#define NUQ_WORKER_TABLE(p, inverse_2d_dd)                                                                                \
  {                                                                                                                       \
    NUQ_PAIRS(p##_lu_2d), NUQ_PAIRS(p##_lu_3d), {NUQ_PAIRS(p##_ft_2d), NUQ_PAIRS(p##_ft_3d_x), NUQ_PAIRS(p##_ft_3d_y)}, { \
      {inverse_2d_dd, NUQ_BUT_DD(p##_inv_ft_2d)}, NUQ_PAIRS(p##_inv_ft_3d_x), NUQ_PAIRS(p##_inv_ft_3d_y)                  \
    }                                                                                                                     \
  }
inline constexpr worker_table single_workers = NUQ_WORKER_TABLE(s, s_inv_ft_2d_dd_with_mp);
inline constexpr worker_table double_workers = NUQ_WORKER_TABLE(d, nuq_pdepl_d_inv_ft_2d_dd_with_mp);

}  // namespace nuq::poisson
