/*
 * Compiles the analysis for real values with each index type.
 */
#include "common/instances.hpp"
#include "layer/sparse/triangular/analysis_impl.hpp"

#define VOK_INSTANCE(T, I) template class vok::sparse::Analysis<T, I>;
VOK_EACH_REAL_AND_INDEX(VOK_INSTANCE)
