/* The temperature inside of a square plate that is kept at 100 degrees along one edge and at 0 along the others. */
#include <nuq/poisson.h>
#include <stdio.h>

enum { intervals = 64, points = intervals + 1 };

int main(void) {
  static double plate[points * points]; /* the temperatures at its edges; no heat comes from inside */
  for (int x = 1; x < intervals; ++x) plate[x] = 100;

  nuq_poisson_handle solver;
  const int64_t size[] = {intervals, intervals};
  const double lengths[] = {1, 1};
  int status = nuq_poisson_create(&solver, 2, size, lengths, "DDDD", 0);
  if (status == NUQ_POISSON_DONE) status = nuq_poisson_d_solve(solver, plate, NULL);
  nuq_poisson_free(&solver);
  if (status != NUQ_POISSON_DONE) return 1;
  printf("in the middle: %.2f degrees\n", plate[intervals / 2 * points + intervals / 2]);
  return 0;
}
