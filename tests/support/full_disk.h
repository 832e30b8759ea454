#pragma once

#include <sys/resource.h>

#include <csignal>

/// While it lives, the disk has no room for files above a size.
class FullDisk {
public:
    explicit FullDisk(rlim_t largestFile) {
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit limit{largestFile, before_.rlim_max};
        handler_ = std::signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() {
        setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_);
    }
    FullDisk(const FullDisk&) = delete;
    FullDisk& operator=(const FullDisk&) = delete;

private:
    rlimit before_{};
    void (*handler_)(int) = SIG_DFL;
};
