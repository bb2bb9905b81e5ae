#pragma once

#include <sched.h>

#include <bitset>
#include <vector>

// Which of the machine's processors threads may run on.
namespace nuq {

// Larger than any machine's mask, whose whole size the system wants to see covered.
inline constexpr int most_processors = 1 << 14;

class processor_mask : public std::bitset<most_processors> {
 public:
  static processor_mask of_this_thread() {
    static_assert(sizeof(processor_mask) == most_processors / 8);
    processor_mask allowed;
    sched_getaffinity(0, sizeof allowed, reinterpret_cast<cpu_set_t*>(&allowed));
    return allowed;
  }
  void bind_this_thread() const { sched_setaffinity(0, sizeof *this, reinterpret_cast<const cpu_set_t*>(this)); }
};

// The places to which an OpenMP runtime binds its threads. The runtime has bound the thread that started it as well: the mask
// of that thread alone would show one core.
struct openmp_places {
  int (*count)();
  int (*size)(int place);
  void (*processors)(int place, int* ids);

  void add_to(processor_mask& mask) const {
    for (int place = 0; place < count(); ++place) {
      std::vector<int> ids(size(place));
      processors(place, ids.data());
      for (const int id : ids) mask.set(id);
    }
  }
};

processor_mask allowed_processors();  // for this process, as our own runtime knows them

}  // namespace nuq
