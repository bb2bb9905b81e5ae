#pragma once

#include <new>
#include <utility>

#include "blas/gemm/engine/cost_model.hpp"
#include "blas/gemm/engine/pack.hpp"
#include "blas/kernels.hpp"
#include "blas/round_up.hpp"
#include "threading/service_locks.hpp"
#include "threading/shared_pieces.hpp"
#include "threading/work_array.hpp"

// Multiplies C tile by tile while the next panel of A is already being packed, so that no step makes the whole team wait.
//
// C is cut into tiles of mb x nb elements and kb depth. Their numbers run along the columns first, then the depth, then the
// rows: all tiles of one panel of A follow each other, and the panels use two shared buffers in turn. The team consists of
// groups. A group's leader takes a piece of work from the queue and all members carry it out together: a piece of the next
// panel to pack, or a tile, for which the group packs its block of B first.
namespace nuq {

// What a group is to do; from 0 on, the number of the tile to multiply.
enum lookahead_code : std::int64_t {
  no_more_work = -999,  // also: a group that holds no tile
  nothing_now = -998,
  pack_block_of_b = -2,
  pack_piece_of_a = -1,
};

struct lookahead_task {
  std::int64_t code = no_more_work;
  index_t tile = 0;   // where the step belongs
  index_t piece = 0;  // of the panel to pack
};

// A leader's notice board. Steps are counted and never taken back, so that no follower can miss one.
struct alignas(64) lookahead_mailbox {
  std::atomic<std::uint64_t> posted{0};
  lookahead_task task;
  shared_pieces pieces;                                // of a tile
  alignas(64) std::atomic<std::uint64_t> finished{0};  // followers' shares of all steps
  alignas(64) std::int64_t tile = no_more_work;        // in work; belongs to the queue
};

// The queue. It stands in the shared area of the caller's thread_info and changes under its lock only.
struct lookahead_info {
  std::uint32_t ngroups;
  index_t panel_tiles;  // equal to nblocks
  index_t m;
  index_t n;
  index_t k;
  index_t mb;
  index_t nb;
  index_t kb;
  index_t mblocks;
  index_t nblocks;
  index_t kblocks;
  index_t total_tiles;
  index_t next_tile;    // to hand out
  index_t ready_tiles;  // all tiles below have their panel
  lookahead_mailbox* mailboxes;
  std::int32_t pieces;  // of a panel
  std::int32_t pieces_issued;
  std::int32_t pieces_done;
  std::int32_t lock;
  std::uint64_t finished;  // tasks; a leader for whom there was nothing to do waits for another one

  int panel_buffer(index_t tile) const { return static_cast<int>(tile / panel_tiles % 2); }

  // All tiles below are finished: tiles are handed out in order.
  index_t low_tile() const {
    index_t low = next_tile;
    for (std::uint32_t g = 0; g < ngroups; ++g) {
      if (mailboxes[g].tile >= 0) low = std::min(low, mailboxes[g].tile);
    }
    return low;
  }
};
static_assert(sizeof(lookahead_info) <= sizeof(thread_info::shared_area));
static_assert(offsetof(lookahead_info, mb) == block_sizes_offset);

// Where a tile lies.
struct tile_place {
  range rows;
  range columns;
  range depth;
};

inline tile_place place_of(index_t tile, const lookahead_info& queue) {
  const index_t i = tile / (queue.nblocks * queue.kblocks), j = tile % queue.nblocks, l = tile / queue.nblocks % queue.kblocks;
  return {split::chunks(queue.m, queue.mblocks, i, queue.mb), split::chunks(queue.n, queue.nblocks, j, queue.nb),
          split::chunks(queue.k, queue.kblocks, l, queue.kb)};
}

// A panel is handed out for packing when its buffer has no readers left, and before any tile: the next panel must be there when
// the last tile of this one is taken. A tile waits until the one above it in the same block of C is finished.
inline lookahead_task take_task(lookahead_info* queue) {
  if (queue->next_tile == queue->total_tiles) return {no_more_work};
  const index_t low = queue->low_tile(), width = queue->panel_tiles;
  if (queue->ready_tiles < queue->total_tiles && queue->pieces_issued < queue->pieces && queue->ready_tiles - low <= width) {
    return {pack_piece_of_a, queue->ready_tiles, queue->pieces_issued++};
  }
  if (queue->next_tile - low >= width || queue->next_tile >= queue->ready_tiles) return {nothing_now};
  const index_t tile = queue->next_tile++;
  return {tile, tile};
}

inline void finish_task(const lookahead_task& task, lookahead_info* queue) {
  if (task.code != pack_piece_of_a || ++queue->pieces_done < queue->pieces) return;
  queue->pieces_issued = queue->pieces_done = 0;
  queue->ready_tiles += queue->panel_tiles;
}

// One member of a group. All records but the queue, the mailbox and the panels are its own.
template <class T>
struct lookahead_member {
  const gemm_params<T>& params;
  const blas_matrix& a;
  const blas_matrix& b;
  const blas_matrix& c;
  const kernel_info<T>& ki;
  lookahead_info* queue;
  const buffer_info* panels;  // of A, two
  blas_matrix packed_b;       // the group's block
  lookahead_mailbox* mailbox;
  int rank;  // 0 leads
  int size;

  // One thread alone applies alpha to the sums, and a team gives the same bits.
  static constexpr bool scaled = is_low_precision<T>;

  blas_matrix panel_of(index_t tile, const tile_place& at) const {
    return block_of(panels[queue->panel_buffer(tile)].packed_a, 0, 0, at.depth.length, at.rows.length);
  }
  void pack_a(index_t tile, index_t parts, index_t part) const {
    const tile_place at = place_of(tile, *queue);
    const blas_matrix source = block_of(a, at.rows.start, at.depth.start, at.rows.length, at.depth.length);
    pack_a_part(params, ki, source, panel_of(tile, at), parts, part, scaled);
  }

  // The first pieces are one half of the tile's rows, one for each member. The others let fast cores do more; they have half
  // of the columns each, so that members with equal cores finish together, although rows are only cut between whole strips.
  static constexpr int small_pieces = 6;
  int pieces_of_tile() const { return size == 1 ? 1 : size * (1 + small_pieces); }
  std::pair<range, range> piece_of_tile(index_t rows, index_t columns, int piece) const {
    if (size == 1) return {{0, rows}, {0, columns}};
    const index_t half = balanced_granules(rows, 2, 0, ki.map.mr).length;
    if (piece < size) return {balanced_granules(half, size, piece, ki.map.mr), {0, columns}};
    piece -= size;
    const range part = balanced_granules(rows - half, size * small_pieces / 2, piece / 2, ki.map.mr);
    return {{half + part.start, part.length}, balanced_granules(columns, 2, piece % 2, ki.map.nr)};
  }

  void do_work(const lookahead_task& task) const {
    if (task.code == pack_piece_of_a) return pack_a(task.tile, queue->pieces * size, task.piece * size + rank);
    const tile_place at = place_of(task.tile, *queue);
    const blas_matrix block = block_of(packed_b, 0, 0, at.depth.length, at.columns.length);
    if (task.code == pack_block_of_b) {
      const blas_matrix source = block_of(b, at.depth.start, at.columns.start, at.depth.length, at.columns.length);
      return pack_b_part(params, ki, source, block, size, rank);
    }
    for (int piece; (piece = mailbox->pieces.take()) >= 0;) {
      const auto [rows, columns] = piece_of_tile(at.rows.length, at.columns.length, piece);
      if (rows.length < 1 || columns.length < 1) continue;
      const blas_matrix result =
          block_of(c, at.rows.start + rows.start, at.columns.start + columns.start, rows.length, columns.length);
      multiply_packed(params, ki, columns_of(panel_of(task.tile, at), rows), columns_of(block, columns), result,
                      at.depth.start == 0, scaled);
    }
  }

  // The leader's side of a step: returns when all members have finished.
  void run_step(const lookahead_task& task) const {
    mailbox->task = task;
    mailbox->pieces.offer(pieces_of_tile());
    const std::uint64_t step = mailbox->posted.load(std::memory_order_relaxed) + 1;
    mailbox->posted.store(step, std::memory_order_release);
    if (task.code == no_more_work) return;
    do_work(task);
    spin_until([&] { return mailbox->finished.load(std::memory_order_acquire) == step * (size - 1); });
  }

  // Reports a task and takes another one.
  lookahead_task next_task(lookahead_task task) const {
    const std::atomic_ref finished(queue->finished);
    for (;;) {
      std::uint64_t before;
      {
        const lock_scope locked(queue->lock);
        finish_task(task, queue);
        mailbox->tile = no_more_work;
        before = finished.load(std::memory_order_relaxed) + (task.code != nothing_now);
        finished.store(before, std::memory_order_relaxed);
        task = take_task(queue);
        if (task.code >= 0) mailbox->tile = task.code;
      }
      if (task.code != nothing_now) return task;
      // Asking again and again would keep those from the lock who have something to report.
      spin_until([&] { return finished.load(std::memory_order_relaxed) != before; });
    }
  }

  void lead() const {
    lookahead_task task;
    for (;;) {
      task = next_task(task);
      if (task.code >= 0) {
        lookahead_task first = task;
        first.code = pack_block_of_b;
        run_step(first);
      }
      run_step(task);
      if (task.code == no_more_work) return;
    }
  }

  void wait_for_work() const {
    for (std::uint64_t step = 1;; ++step) {
      spin_until([&] { return mailbox->posted.load(std::memory_order_acquire) == step; });
      const lookahead_task task = mailbox->task;
      if (task.code == no_more_work) return;
      do_work(task);
      mailbox->finished.fetch_add(1, std::memory_order_release);
    }
  }
};

// Interleaved groups take every n-th thread of a square of them, for processors whose neighbouring cores share a cache.
inline void place_in_groups(const thread_info& ti, int* group, int* rank) {
  const int size = ti.lookahead_group, t = ti.index, square = size * size, interleaved = ti.team / square * square;
  const bool contiguous = ti.group_layout != 1 || t >= interleaved;
  *group = contiguous ? t / size : t / square * size + t % size;
  *rank = contiguous ? t % size : t % square / size;
}

inline index_t slice_bytes(const buffer_info& b) {
  const index_t bytes = b.kb * b.nb * b.packed_b.element_size + b.slice_extra_b;
  return round_up(bytes, b.slice_alignment_b);
}

// Whole granules, so that all parts are about as long.
constexpr index_t length_of_part(index_t total, index_t parts, index_t granule) {
  return std::max(round_up(quotient_up(total, parts), granule), granule);
}

// All groups get as many tiles of a panel, and at least two: with one each they would wait for the slowest at every panel.
constexpr index_t tile_width(index_t columns, index_t widest, int groups, index_t granule) {
  return length_of_part(columns, groups * std::max<index_t>(quotient_up(columns, groups * widest), 2), granule);
}

// Buffers 0 and 1 hold panels of A, buffer 2 a block of B for each group.
template <class T>
void allocate_panels(const blas_matrix& a, const blas_matrix& b, const kernel_info<T>& ki, const thread_info& ti, int groups,
                     buffer_info* buffers) {
  for (int i = 0; i < 3; ++i) {
    buffer_info& buffer = buffers[i];
    engine_stubs<T>::initialize_buffers(&a, &b, &ki.map, &buffer);
    const index_t height = ti.lookahead_height ? buffer.mb * std::min(ti.team, 64) : ti.panel_height;
    buffer.mb = length_of_part(a.rows, quotient_up(a.rows, height), ki.map.mr);
    buffer.nb = tile_width(b.cols, std::max<index_t>(buffer.nb / ti.lookahead_divisor, 1), groups, ki.map.nr);
    buffer.kind = i < 2 ? buffer_panel_a : buffer_slices_b;
    buffer.count = groups;
    buffer.allocate(&buffer);
  }
}

inline void start_queue(index_t m, index_t n, index_t k, const buffer_info& panel, lookahead_mailbox* mailboxes, int groups,
                        lookahead_info* queue) {
  *queue = {};
  queue->ngroups = groups;
  queue->m = m;
  queue->n = n;
  queue->k = k;
  queue->mb = panel.mb;
  queue->nb = panel.nb;
  queue->kb = panel.kb;
  queue->mblocks = quotient_up(m, panel.mb);
  queue->nblocks = queue->panel_tiles = queue->ready_tiles = quotient_up(n, panel.nb);
  queue->kblocks = quotient_up(k, panel.kb);
  queue->total_tiles = queue->mblocks * queue->nblocks * queue->kblocks;
  queue->mailboxes = mailboxes;
  queue->pieces = std::max(groups, 8);
}

template <class T>
void with_lookahead(gemm_params<T>* params, const blas_matrix& a, const blas_matrix& b, const blas_matrix& c, thread_info* ti,
                    const kernel_info<T>& ki) {
  const thread_subset team = subset_of(*ti, 0);
  buffer_info* const buffers = ti->subset0_buffers;
  const int groups = ti->team / ti->lookahead_group;
  work_array<lookahead_mailbox> mailboxes;
  if (team.rank == 0) {
    allocate_panels(a, b, ki, *ti, groups, buffers);
    mailboxes = make_work<lookahead_mailbox>(groups);
    if (!buffers[0].base || !buffers[1].base || !buffers[2].base || !mailboxes) {
      report_failure(*ti);
    } else {
      std::uninitialized_default_construct_n(mailboxes.get(), groups);
      start_queue(c.rows, c.cols, a.cols, buffers[0], mailboxes.get(), groups, ti->lookahead);
    }
  }
  team.meet();
  if (!any_failed(*ti)) {
    int group, rank;
    place_in_groups(*ti, &group, &rank);
    blas_matrix packed_b = buffers[2].packed_b;
    packed_b.base += buffers[2].slice_extra_b + group * slice_bytes(buffers[2]);
    const lookahead_member<T> member{
        *params, a, b, c, ki, ti->lookahead, buffers, packed_b, ti->lookahead->mailboxes + group, rank, ti->lookahead_group};
    member.pack_a(0, ti->a_sharers, ti->index);
    team.meet();
    if (rank == 0)
      member.lead();
    else
      member.wait_for_work();
    team.meet();
  } else if (team.rank == 0) {
    ki.whole(params, &a, &b, &c);
  }
  if (team.rank == 0) {
    for (int i = 0; i < 3; ++i) buffers[i].release(buffers + i);
  }
}

}  // namespace nuq
