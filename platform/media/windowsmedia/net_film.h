#pragma once

#include <atomic>

#include "platform/media/windowsmedia/sample_supply.h"

/// Internal to this folder: a film that comes over the network, on one connection for all of its streams.
class NetFilm {
public:
    /// `isGivenUp` may become true at any time, and ends whatever hangs.
    NetFilm(const std::string& address, const std::atomic<bool>& isGivenUp);
    ~NetFilm();
    NetFilm(const NetFilm&) = delete;
    NetFilm& operator=(const NetFilm&) = delete;

    static bool IsAddress(const std::string& path) { return path.find("://") != std::string::npos; }

    const std::shared_ptr<const AsfFilm>& Facts() const { return facts_; }
    std::unique_ptr<SampleSupply> Play(LONGLONG time);

private:
    class Supply;
    void Connect(std::string address);

    const std::atomic<bool>& isGivenUp_;
    AVFormatContext* format_ = nullptr;
    std::shared_ptr<const AsfFilm> facts_;
};
