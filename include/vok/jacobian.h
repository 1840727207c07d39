/* The Jacobian of a caller's function by central differences:
 *
 *   int64_t vok_trs_djacobi(function, &n, &m, fjac, x, &eps);
 *   int64_t vok_trs_djacobix(function, &n, &m, fjac, x, &eps, user_data);
 *
 * The function computes m values f at the n variables x. It is called twice for each variable, with that
 * one moved by eps, or by eps times itself where it is larger than eps. fjac has m rows, and a column for
 * each variable. x changes during the call and is as before afterwards. */
#ifndef VOK_JACOBIAN_H
#define VOK_JACOBIAN_H

#include <vok/types.h>

#define VOK_TRS_SUCCESS 1501
#define VOK_TRS_INVALID_OPTION 1502
#define VOK_TRS_OUT_OF_MEMORY 1503

#ifdef __cplusplus
extern "C" {
#endif

typedef void (*vok_trs_sfunction)(const int64_t* m, const int64_t* n, const float* x, float* f);
typedef void (*vok_trs_dfunction)(const int64_t* m, const int64_t* n, const double* x, double* f);
typedef void (*vok_trs_sfunctionx)(const int64_t* m, const int64_t* n, const float* x, float* f, void* user_data);
typedef void (*vok_trs_dfunctionx)(const int64_t* m, const int64_t* n, const double* x, double* f, void* user_data);

/* Fills fjac, and returns one of the statuses above. The names that end in x hand user_data to the function. */
int64_t vok_trs_sjacobi(vok_trs_sfunction fcn, const int64_t* n, const int64_t* m, float* fjac, float* x,
                        const float* eps);
int64_t vok_trs_djacobi(vok_trs_dfunction fcn, const int64_t* n, const int64_t* m, double* fjac, double* x,
                        const double* eps);
int64_t vok_trs_sjacobix(vok_trs_sfunctionx fcn, const int64_t* n, const int64_t* m, float* fjac, float* x,
                         const float* eps, void* user_data);
int64_t vok_trs_djacobix(vok_trs_dfunctionx fcn, const int64_t* n, const int64_t* m, double* fjac, double* x,
                         const double* eps, void* user_data);

#ifdef __cplusplus
}
#endif

#endif
