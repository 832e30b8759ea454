#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "platform/base/sync.h"
#include "platform/filters/media_sample.h"
#include "platform/media/picture.h"

/// Samples of one size, whose memory is used again when the last reference goes.
class SamplePool : public std::enable_shared_from_this<SamplePool> {
public:
    explicit SamplePool(std::size_t bytes) : bytes_(bytes) {}

    class Sample final : public MediaSampleBase {
    public:
        explicit Sample(std::size_t bytes) : size_(bytes) {}
        HRESULT QueryInterface(REFIID iid, void** object) override;
        ULONG AddRef() override { return ++references_; }
        ULONG Release() override;
        HRESULT GetPointer(BYTE** data) override;
        LONG GetSize() override { return static_cast<LONG>(size_); }

        BYTE* Data() {
            if (!data_) data_ = std::make_unique_for_overwrite<BYTE[]>(size_);
            return data_.get();
        }
        /// The sample is this picture, and becomes a bitmap when somebody asks for bytes.
        void SetPicture(ComPtr<IMediaPicture> picture) {
            picture_ = std::move(picture);
            isBitmap_ = false;
        }
        void Set(LONG length, REFERENCE_TIME start, REFERENCE_TIME end) {
            SetActualDataLength(length);
            SetTime(&start, &end);
        }

    private:
        friend class SamplePool;
        std::unique_ptr<BYTE[]> data_;
        std::size_t size_;
        ComPtr<IMediaPicture> picture_;
        bool isBitmap_ = false;
        std::atomic<ULONG> references_{0};
        std::shared_ptr<SamplePool> pool_;  ///< while the sample is in use
    };

    ComPtr<Sample> Take();

private:
    const std::size_t bytes_;
    Lock lock_;
    std::vector<std::unique_ptr<Sample>> free_;
};
