#pragma once

#include <fstream>
#include <string>

#include "platform/core/test_controls.h"

namespace nuq {

// A file of /proc or /sys, or the one with which a test stands in for it.
inline std::ifstream system_file(const std::string& path) {
  const char* root = nuq_core_test_controls()->system_root;
  return std::ifstream((root ? root : "") + path);
}

}  // namespace nuq
