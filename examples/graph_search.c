/* The lengths of the shortest ways from one vertex of a graph to all others. */
#include <nuq/graph.h>
#include <stdio.h>

enum { vertices = 5, far = 1000000 };

int main(void) {
  /* Row i has the edges that leave vertex i: 0 - 1 (4), 0 - 2 (1), 2 - 1 (2), 1 - 3 (5), and none that leads to 4. */
  int64_t starts[] = {0, 2, 3, 4, 4, 4};
  int32_t targets[] = {1, 2, 3, 1}, lengths[] = {4, 1, 5, 2};
  int32_t distances[vertices] = {0, far, far, far, far}, next[vertices];

  nuq_graph_matrix_t a;
  nuq_graph_vector_t x, y;
  if (nuq_graph_matrix_create_internal(&a) || nuq_graph_vector_create_internal(&x) || nuq_graph_vector_create_internal(&y))
    return 1;
  nuq_graph_matrix_set_csr_internal(a, vertices, vertices, starts, NUQ_GRAPH_INDEX_INT64, targets, NUQ_GRAPH_INDEX_INT32,
                                    lengths, NUQ_GRAPH_INT32);
  nuq_graph_status status = NUQ_GRAPH_SUCCESS;
  for (int step = 1; step < vertices && status == NUQ_GRAPH_SUCCESS; ++step) {
    for (int i = 0; i < vertices; ++i) next[i] = distances[i];
    nuq_graph_vector_set_dense_internal(x, vertices, distances, NUQ_GRAPH_INT32);
    nuq_graph_vector_set_dense_internal(y, vertices, next, NUQ_GRAPH_INT32);
    /* Each distance becomes the least of itself and of distance + length over the edges that come in. */
    status = nuq_graph_vxm_internal(y, NULL, NUQ_GRAPH_KEEP_LESS, NUQ_GRAPH_MIN_PLUS_INT32, x, a, NULL, 0, 0);
    for (int i = 0; i < vertices; ++i) distances[i] = next[i];
  }
  for (int i = 0; i < vertices; ++i) printf(distances[i] < far ? "%d: %d\n" : "%d: no way\n", i, distances[i]);
  nuq_graph_vector_destroy_internal(&y);
  nuq_graph_vector_destroy_internal(&x);
  nuq_graph_matrix_destroy_internal(&a);
  return status;
}
