#pragma once

#include <memory>
#include <vector>

#include "platform/base/sync.h"
#include "platform/filters/graph.h"

/// A fixed number of samples of one size, used again and again.
class MemoryAllocator final : public ComObject<IMemAllocator> {
public:
    MemoryAllocator();
    HRESULT SetProperties(const ALLOCATOR_PROPERTIES* request, ALLOCATOR_PROPERTIES* actual) override;
    HRESULT GetProperties(ALLOCATOR_PROPERTIES* properties) override;
    HRESULT Commit() override;
    HRESULT Decommit() override;
    HRESULT GetBuffer(IMediaSample** sample, const REFERENCE_TIME* start, const REFERENCE_TIME* end,
                      DWORD flags) override;
    HRESULT ReleaseBuffer(IMediaSample* sample) override;

private:
    class Sample;

    ~MemoryAllocator() override;
    void TakeBack(std::unique_ptr<Sample> sample);

    Lock lock_;
    ALLOCATOR_PROPERTIES properties_{0, 0, 1, 0};
    bool isCommitted_ = false;
    LONG made_ = 0;  ///< samples that exist, here or with others
    std::vector<std::unique_ptr<Sample>> free_;
    UniqueHandle change_{CreateEvent(nullptr, TRUE, FALSE, nullptr)};  ///< a sample is free, or none will come
};
