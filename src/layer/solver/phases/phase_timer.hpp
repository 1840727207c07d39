// Tells how long a phase of a solver has taken, however it ends.
#pragma once

#include <vok/service.h>

#include <cstdio>

namespace vok::solver {

class PhaseTimer {
public:
    PhaseTimer(const char* name, bool prints) : name_(name), prints_(prints), start_(prints ? vok_serv_dsecnd() : 0) {}
    PhaseTimer(const PhaseTimer&) = delete;
    ~PhaseTimer()
    {
        if (prints_) std::printf("Time of the %-13s : %.6f sec\n", name_, vok_serv_dsecnd() - start_);
    }

private:
    const char* const name_;
    const bool prints_;
    const double start_;
};

}  // namespace vok::solver
