/* Rows of the LAPACK tables. All stand for three general ones, which the includer of a table defines. In these, `real` and
 * `complex` are the routine's names behind the type's letter, and the archive's routines may have other names:
 *   ALL_TYPES(prefix, real, complex, real_archive, complex_archive, real_family, complex_family)
 *   REAL_TYPES(prefix, routine, archive, family)
 *   COMPLEX_TYPES(prefix, routine, archive, family)
 * The exported name is nuq_lapack_, the prefix, the type's letter and the routine. */
#define NUQ_ROW_SDCZ(prefix, routine, family) ALL_TYPES(prefix, routine, routine, routine, routine, family, family)
#define NUQ_ROW_SD(prefix, routine, family) REAL_TYPES(prefix, routine, routine, family)
#define NUQ_ROW_CZ(prefix, routine, family) COMPLEX_TYPES(prefix, routine, routine, family)
/* Symmetric or orthogonal for real elements, Hermitian or unitary for complex ones. */
#define NUQ_ROW_TWINS(prefix, real, complex, family) ALL_TYPES(prefix, real, complex, real, complex, family, family)
/* One routine, two argument lists. */
#define NUQ_ROW_LISTS(prefix, routine, real_family, complex_family) \
  ALL_TYPES(prefix, routine, routine, routine, routine, real_family, complex_family)
