/* Exponentials of a million numbers, on all threads that are worth their start. */
#include <dlfcn.h>
#include <nuq/vector_math.h>
#include <stdio.h>

enum { count = 1000000 };

int main(void) {
  static double x[count], y[count];
  for (int i = 0; i < count; ++i) x[i] = (double)i / count;

  void* const library = dlopen("libnuq_vector_math.so", RTLD_NOW);
  if (!library) return puts(dlerror()), 1;
  void (*exponentials)(int, const double*, double*);
  *(void**)&exponentials = dlsym(library, "nuq_vml_kernel_dexp");
  nuq_vml_serv_threader_d_1i_1o(exponentials, count, x, y, 20, library); /* an element costs about 20 clock cycles */
  printf("exp(0.5) = %.15g\n", y[count / 2]);
  return 0;
}
