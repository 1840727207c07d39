// The reproducibility mode that the core keeps for the process.
#pragma once

#include <vok/core_service.h>

namespace vok {

// The same call must give the same bits again, whatever else the machine is doing.
inline bool strictly_reproducible() { return vok_serv_cbwr_get(-1) & VOK_CBWR_STRICT; }

}  // namespace vok
