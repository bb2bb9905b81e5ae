#pragma once

#include "direct_solver/call/kept_system.hpp"
#include "platform/core/solver/analysis/matrix_pattern.hpp"

// Factors on disk. Two environment variables say how much memory their buffers get, in megabytes, and which folder: without the
// first one they take what saves reading anything back, without the second one they go where temporary files do.
namespace nuq::solver {

inline constexpr char memory_variable[] = "NUQ_SOLVER_MEMORY", folder_variable[] = "NUQ_SOLVER_FOLDER";

const char* folder_for_factors();
std::int64_t memory_for_buffers();  // bytes, 0 for the usual amount

// Many levels, so that a branch of the dissection is a small part of the factor, and panels that threads can share.
inline constexpr analysis_settings settings_for_disk{.leaf_domains = 16, .panel_width = 96};

// A factor of numbers of this type, made and used on disk. Null: no memory.
template <class T, class I>
std::unique_ptr<factor_elsewhere> new_factor_on_disk();

}  // namespace nuq::solver
