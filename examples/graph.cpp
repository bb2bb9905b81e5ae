// Searches a graph, finds shortest paths in it and counts its triangles:
//   example_graph            a generated graph, as networks of people are
//   example_graph FILE       edges as lines "from to [length]", numbers from 0 on

#include <nuq/graph.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <random>
#include <tuple>
#include <vector>

namespace {

using std::int32_t;
using std::int64_t;
using edge = std::tuple<int32_t, int32_t, int32_t>;  // from, to, length

// The graph's matrix by rows: row i has an entry for each edge that leaves i.
struct graph {
  explicit graph(std::vector<edge> edges) {
    std::sort(edges.begin(), edges.end());
    // The sort has put edges between the same two vertices side by side, the shortest first, and
    // unique keeps the first: of (0, 2, 5) and (0, 2, 4) the length 4 stays.
    edges.erase(std::unique(edges.begin(), edges.end(),
                            [](const edge& a, const edge& b) {
                              return std::get<0>(a) == std::get<0>(b) && std::get<1>(a) == std::get<1>(b);
                            }),
                edges.end());
    // The highest number at either end sets the size, so a vertex without leaving edges still has
    // its row, an empty one. Without edges the size stays 0.
    for (const auto& [from, to, length] : edges) vertices = std::max<int64_t>({vertices, from + int64_t{1}, to + int64_t{1}});
    starts.resize(vertices + 1);
    for (const auto& [from, to, length] : edges) {
      // Counted one place further on, so that the sums below make row starts of the counts: edges
      // 0-1, 0-2 and 2-0 give {0, 2, 0, 1}, then {0, 2, 2, 3}.
      ++starts[from + 1];
      targets.push_back(to);
      lengths.push_back(length);
    }
    for (int64_t i = 0; i < vertices; ++i) starts[i + 1] += starts[i];
  }

  int64_t vertices = 0;
  std::vector<int64_t> starts;
  std::vector<int32_t> targets, lengths;
};

std::vector<edge> read_edges(const char* name) {
  std::FILE* const file = std::fopen(name, "r");
  if (!file) std::perror(name), std::exit(1);
  std::vector<edge> edges;
  char line[200];
  // The length returns to 1 before each line, because sscanf leaves it as it was when a line has
  // only two numbers.
  for (int32_t from, to, length = 1; std::fgets(line, sizeof line, file); length = 1)
    if (std::sscanf(line, "%d %d %d", &from, &to, &length) >= 2 && from >= 0 && to >= 0) edges.push_back({from, to, length});
  std::fclose(file);
  return edges;
}

// Edges in both directions; most of them meet few vertices.
std::vector<edge> generated_edges() {
  constexpr int bits = 17, count = 1 << 20;
  std::mt19937 random(1);
  std::vector<edge> edges;
  for (int e = 0; e < count; ++e) {
    int32_t from = 0, to = 0;
    for (int bit = 0; bit < bits; ++bit) {
      // Each round chooses a quarter of the matrix and adds a bit to both numbers: of 100 places
      // 57 set neither bit, 19 only that of `to`, 19 only that of `from`, and 5 both. So low
      // numbers gather the edges.
      const unsigned place = random() % 100;
      from = from * 2 + (place >= 76);
      to = to * 2 + ((place >= 57 && place < 76) || place >= 95);
    }
    const int32_t length = static_cast<int32_t>(random() % 100 + 1);
    if (from == to) continue;
    // Both directions get the same length. If a pair is drawn again, the graph then keeps the same
    // shortest length each way, and its matrix stays symmetric.
    edges.push_back({from, to, length});
    edges.push_back({to, from, length});
  }
  return edges;
}

void check(nuq_graph_status status) {
  if (status != NUQ_GRAPH_SUCCESS) std::fprintf(stderr, "the library answers %d\n", status), std::exit(1);
}

template <class Work>
void timed(const char* name, const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  const long long found = work();
  const double taken = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  std::printf("%-22s %12lld   %8.1f ms\n", name, found, taken * 1e3);
}

// The type tags must match the vectors in graph: 64 bits for starts, 32 for targets and lengths.
// The caller destroys the matrix.
nuq_graph_matrix_t matrix_of(graph& g) {
  nuq_graph_matrix_t a;
  check(nuq_graph_matrix_create_internal(&a));
  check(nuq_graph_matrix_set_csr_internal(a, g.vertices, g.vertices, g.starts.data(), NUQ_GRAPH_INDEX_INT64, g.targets.data(),
                                          NUQ_GRAPH_INDEX_INT32, g.lengths.data(), NUQ_GRAPH_INT32));
  return a;
}

// From one set of vertices to the next: those that an edge reaches and that have no level yet.
long long reached(nuq_graph_matrix_t a, int64_t vertices, int32_t source) {
  std::vector<int32_t> level(vertices);
  int32_t first = source;
  unsigned char yes = 1;  // as in the fronts that follow
  nuq_graph_vector_t front, levels;
  nuq_graph_descriptor_t d;
  check(nuq_graph_vector_create_internal(&front));
  check(nuq_graph_vector_create_internal(&levels));
  check(nuq_graph_descriptor_create_internal(&d));
  check(nuq_graph_vector_set_sparse_internal(front, vertices, 1, &first, NUQ_GRAPH_INDEX_INT32, &yes, NUQ_GRAPH_BOOL));
  check(nuq_graph_vector_set_dense_internal(levels, vertices, level.data(), NUQ_GRAPH_INT32));
  // Row i has the edges that leave i, so only the transposed matrix leads from the front to the
  // targets of its edges.
  check(nuq_graph_descriptor_set_field_internal(d, NUQ_GRAPH_INPUT0, NUQ_GRAPH_TRANSPOSE));
  check(nuq_graph_descriptor_set_field_internal(d, NUQ_GRAPH_INPUT0, NUQ_GRAPH_STRUCTURE));
  // Level 0 means not reached, and the complement lets just those vertices through. The mask must
  // count by value: levels is dense, so by structure its complement would be empty.
  check(nuq_graph_descriptor_set_field_internal(d, NUQ_GRAPH_MASK, NUQ_GRAPH_COMPLEMENT));
  long long found = 0;
  for (int32_t depth = 1;; ++depth) {
    int64_t count;
    void* at;
    check(nuq_graph_vector_get_sparse_internal(front, nullptr, &count, &at, nullptr, nullptr, nullptr));
    if (count == 0) break;
    // Written before the product, which has levels as its mask: otherwise vertices of this front
    // could come back in the next one and be counted twice.
    for (int64_t k = 0; k < count; ++k) level[static_cast<int32_t*>(at)[k]] = depth;
    found += count;
    check(nuq_graph_mxv_internal(front, levels, NUQ_GRAPH_REPLACE, NUQ_GRAPH_ANY_PAIR_BOOL, a, front, d, 0, 0));
  }
  check(nuq_graph_descriptor_destroy_internal(&d));
  check(nuq_graph_vector_destroy_internal(&levels));
  check(nuq_graph_vector_destroy_internal(&front));
  return found;
}

// All distances at once, until none gets shorter. The answer is the longest of them.
long long farthest(nuq_graph_matrix_t a, int64_t vertices, int32_t source) {
  constexpr int32_t unreached = std::numeric_limits<int32_t>::max();
  std::vector<int32_t> now(vertices, unreached), next;
  now[source] = 0;
  nuq_graph_vector_t x, y;
  check(nuq_graph_vector_create_internal(&x));
  check(nuq_graph_vector_create_internal(&y));
  // After round k, paths of up to k edges are accounted for. With edges 0-1 of 4, 1-2 of 3 and 0-2
  // of 9, the distances from 0 are {0, 4, 9}, then {0, 4, 7}; the third round changes nothing and
  // ends the loop.
  for (bool shorter = true; shorter; now.swap(next)) {
    next = now;
    // Set anew in each round, because the swap exchanges the arrays behind now and next.
    check(nuq_graph_vector_set_dense_internal(x, vertices, now.data(), NUQ_GRAPH_INT32));
    check(nuq_graph_vector_set_dense_internal(y, vertices, next.data(), NUQ_GRAPH_INT32));
    check(nuq_graph_vxm_internal(y, nullptr, NUQ_GRAPH_KEEP_LESS, NUQ_GRAPH_MIN_PLUS_INT32, x, a, nullptr, 0, 0));
    shorter = next != now;
  }
  check(nuq_graph_vector_destroy_internal(&x));
  check(nuq_graph_vector_destroy_internal(&y));
  long long longest = 0;
  for (int32_t d : now)
    if (d != unreached) longest = std::max<long long>(longest, d);
  return longest;
}

// With each edge once, from the higher to the lower vertex: the vertices that both its ends have an edge to.
long long triangles(const graph& g) {
  std::vector<edge> lower;
  for (int64_t i = 0; i < g.vertices; ++i)
    for (int64_t j = g.starts[i]; j < g.starts[i + 1]; ++j)
      if (g.targets[j] != i)
        lower.push_back({std::max<int32_t>(static_cast<int32_t>(i), g.targets[j]),
                         std::min<int32_t>(static_cast<int32_t>(i), g.targets[j]), 1});
  if (lower.empty()) return 0;
  // An edge that stood in both directions came in twice; the constructor leaves one.
  graph half(lower);
  nuq_graph_matrix_t l = matrix_of(half), c;
  nuq_graph_descriptor_t d;
  check(nuq_graph_matrix_create_internal(&c));
  check(nuq_graph_descriptor_create_internal(&d));
  check(nuq_graph_descriptor_set_field_internal(d, NUQ_GRAPH_INPUT1, NUQ_GRAPH_TRANSPOSE));
  check(nuq_graph_descriptor_set_field_internal(d, NUQ_GRAPH_MASK, NUQ_GRAPH_STRUCTURE));
  // Entry (i, j) counts the k below both i and j that have an edge to each, and the mask keeps
  // only pairs that are joined themselves. A triangle 0, 1, 2 is counted once, at (2, 1) with k =
  // 0; rows 0 and 1 share nothing, nor do 0 and 2.
  check(nuq_graph_mxm_internal(c, l, NUQ_GRAPH_REPLACE, NUQ_GRAPH_PLUS_PAIR_INT64, l, l, d, 0, 0));
  int64_t entries;
  void* values;
  check(nuq_graph_matrix_get_property_internal(c, NUQ_GRAPH_ENTRIES, &entries));
  check(nuq_graph_matrix_get_csr_internal(c, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &values, nullptr));
  long long count = 0;
  // The 64-bit type is that of the semiring in the product above.
  for (int64_t k = 0; k < entries; ++k) count += static_cast<int64_t*>(values)[k];
  check(nuq_graph_descriptor_destroy_internal(&d));
  check(nuq_graph_matrix_destroy_internal(&c));
  check(nuq_graph_matrix_destroy_internal(&l));
  return count;
}

}  // namespace

int main(int argc, char** argv) {
  graph g(argc > 1 ? read_edges(argv[1]) : generated_edges());
  if (g.vertices == 0) return std::fprintf(stderr, "no edges\n"), 1;
  int32_t source = 0;  // the vertex with the most edges
  // Among equals the lowest number wins, as only a larger count replaces it.
  for (int64_t i = 0; i < g.vertices; ++i)
    if (g.starts[i + 1] - g.starts[i] > g.starts[source + 1] - g.starts[source]) source = static_cast<int32_t>(i);
  std::printf("%lld vertices, %lld edges, from vertex %d\n", static_cast<long long>(g.vertices),
              static_cast<long long>(g.targets.size()), source);
  nuq_graph_matrix_t a = matrix_of(g);
  timed("vertices reached", [&] { return reached(a, g.vertices, source); });
  timed("farthest distance", [&] { return farthest(a, g.vertices, source); });
  timed("triangles", [&] { return triangles(g); });
  check(nuq_graph_matrix_destroy_internal(&a));
}
