// The beginning of a file that tells something of the machine, such as /proc/cpuinfo. It needs no memory, which may be
// short when a program makes its first call.
#pragma once

#include <fcntl.h>
#include <unistd.h>

namespace vok {

class SystemFile {
public:
    explicit SystemFile(const char* name)
    {
        const int file = open(name, O_RDONLY | O_CLOEXEC);
        if (file < 0) return;
        const ssize_t length = read(file, text_, sizeof text_ - 1);
        text_[length > 0 ? length : 0] = '\0';
        close(file);
    }

    const char* text() const { return text_; }  // empty when it can't be read

private:
    char text_[4096] = "";  // as much as a file in /sys can hold, and a processor's entry in /proc/cpuinfo
};

}  // namespace vok
