#pragma once

#include <sys/sysinfo.h>

#include <limits>

#include "threading/found_once.hpp"

// Whether arrays can be had at all. Whoever hands over 32-bit lengths as 64-bit ones asks for 10^12 elements and more: that has
// to end before anything is planned for them, or it takes minutes and all memory.
namespace nuq {

inline constexpr double address_space = 0x1p47;  // of a process, in bytes

// Bytes that the machine can hold, whoever uses them now. To ask the system takes longer than to plan a short transform.
inline double memory_size() {
  static constinit found_once<double> size;
  return size.get([] {
    struct sysinfo machine;
    if (sysinfo(&machine) != 0) return std::numeric_limits<double>::infinity();
    return (static_cast<double>(machine.totalram) + static_cast<double>(machine.totalswap)) * machine.mem_unit;
  });
}

}  // namespace nuq
