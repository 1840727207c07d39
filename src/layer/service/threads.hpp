// The thread count as the layer's own code uses it.
#pragma once

#include <vok/service.h>

namespace vok {

// Caps the calling thread's count until the end of the scope. Only for sequential code: a region that
// waits inside the scope may run other work on this thread, under this cap.
class ThreadCap {
public:
    explicit ThreadCap(i32 threads) : before_(vok_serv_set_num_threads_local(threads)) {}
    ~ThreadCap() { vok_serv_set_num_threads_local(before_); }
    ThreadCap(const ThreadCap&) = delete;
    ThreadCap& operator=(const ThreadCap&) = delete;

private:
    i32 before_;
};

}  // namespace vok
