#pragma once

// Products from what the analysis for Gauss-Seidel steps keeps on a handle.
namespace nuq {

inline constexpr int not_served = -1;

// Take the arguments of the entries and answer with a status, or with `not_served` for calls that take their usual way. That is
// every call: no analysis leaves such data yet.
template <class... Arguments>
int mv_from_symgs_data(const Arguments&...) {
  return not_served;
}
template <class... Arguments>
int dotmv_from_symgs_data(const Arguments&...) {
  return not_served;
}

}  // namespace nuq
