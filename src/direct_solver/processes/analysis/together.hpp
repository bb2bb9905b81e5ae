#pragma once

#include "direct_solver/processes/record.hpp"
#include "platform/core/processes/agreement.hpp"

namespace nuq::solver {

// Process 0 tells who had no memory.
template <class I>
void report_refused_memory(const distributed_record<I>& record, bool is_short) {
  constexpr double per_gb = 1.0 / (1 << 30);
  const distributed::group& all = record.processes;
  const std::int64_t own[] = {is_short, record.whole.memory.refused, record.whole.memory.now};
  std::int64_t each[3 * 64];  // of as many processes at a time
  const int size = all.size();
  for (int first = 0; first < size; first += 64) {
    std::fill(std::begin(each), std::end(each), 0);
    const int count = std::min(size - first, 64), place = all.rank() - first;
    if (place >= 0 && place < count) std::copy_n(own, 3, each + 3 * place);
    all.sum(each, 3 * count);
    for (int i = 0; i < count && all.rank() == 0 && record.prints; ++i) {
      const std::int64_t* const of = each + 3 * i;
      if (of[0] == 0) continue;
      nuq_serv_printf_s("RANK #%3d failed to allocate %4.4f Gb (%lld). Memory already allocated %4.4f Gb\n", first + i,
                        static_cast<double>(of[1]) * per_gb, static_cast<long long>(of[1]),
                        static_cast<double>(of[2]) * per_gb);
    }
  }
}

// One status for all, after a part of a step that sends no messages.
template <class I>
int agree_on(const distributed_record<I>& record, int status) {
  const int all = static_cast<int>(distributed::agree(record.processes, status));
  if (all == status::out_of_memory) report_refused_memory(record, status == status::out_of_memory);
  return all;
}
template <class I>
int agree_on_memory(const distributed_record<I>& record, bool has_memory) {
  return agree_on(record, has_memory ? status::done : status::out_of_memory);
}

// Everyone gets the pattern of the whole matrix, from the rows that each has.
template <class I>
int gather_pattern(distributed_record<I>& record);

}  // namespace nuq::solver
