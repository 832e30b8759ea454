/*
 * Keeps the times, flags, format change and data length that go with a media sample, while a
 * derived class supplies the buffer and its size. Times and type are optional, and the getters
 * report a missing one by their result instead of by zeros. Forget puts everything back to the
 * initial state between two uses.
 */
#pragma once

#include <optional>

#include "platform/filters/media_type.h"

/// What a sample says of its data. Derived classes have the data and count the references.
class MediaSampleBase : public IMediaSample {
public:
    HRESULT GetTime(REFERENCE_TIME* start, REFERENCE_TIME* end) override {
        // Without a time the caller's variables stay untouched; with one, either pointer may be
        // null.
        if (!time_) return VFW_E_SAMPLE_TIME_NOT_SET;
        if (start) *start = time_->start;
        if (end) *end = time_->end;
        return S_OK;
    }
    HRESULT SetTime(const REFERENCE_TIME* start, const REFERENCE_TIME* end) override {
        // Half a span is never kept: one null is enough to clear the time, the earlier one
        // included.
        time_.reset();
        if (start && end) time_ = {*start, *end};
        return S_OK;
    }
    HRESULT IsSyncPoint() override { return isSyncPoint_ ? S_OK : S_FALSE; }
    HRESULT SetSyncPoint(BOOL isSyncPoint) override {
        isSyncPoint_ = isSyncPoint != FALSE;
        return S_OK;
    }
    HRESULT IsPreroll() override { return isPreroll_ ? S_OK : S_FALSE; }
    HRESULT SetPreroll(BOOL isPreroll) override {
        isPreroll_ = isPreroll != FALSE;
        return S_OK;
    }
    LONG GetActualDataLength() override { return length_; }
    HRESULT SetActualDataLength(LONG bytes) override {
        // With a buffer of 4096 bytes, 4096 is accepted, while 4097 and -1 are refused and leave
        // the old length.
        if (bytes < 0 || bytes > GetSize()) return E_INVALIDARG;
        length_ = bytes;
        return S_OK;
    }
    // The caller gets a copy of its own, to be freed with FreeMediaType.
    HRESULT GetMediaType(AM_MEDIA_TYPE** type) override {
        if (!type) return E_POINTER;
        *type = newType_ ? GiveOut(*newType_) : nullptr;
        return *type ? S_OK : S_FALSE;
    }
    HRESULT SetMediaType(const AM_MEDIA_TYPE* type) override {
        newType_.reset();
        // MediaType copies the format block, so the caller's type needn't outlive the call.
        if (type) newType_ = MediaType(*type);
        return S_OK;
    }
    HRESULT IsDiscontinuity() override { return isDiscontinuity_ ? S_OK : S_FALSE; }
    HRESULT SetDiscontinuity(BOOL isDiscontinuity) override {
        isDiscontinuity_ = isDiscontinuity != FALSE;
        return S_OK;
    }
    HRESULT GetMediaTime(LONGLONG* start, LONGLONG* end) override {
        if (!mediaTime_) return VFW_E_SAMPLE_TIME_NOT_SET;
        if (start) *start = mediaTime_->start;
        if (end) *end = mediaTime_->end;
        return S_OK;
    }
    HRESULT SetMediaTime(const LONGLONG* start, const LONGLONG* end) override {
        mediaTime_.reset();
        if (start && end) mediaTime_ = {*start, *end};
        return S_OK;
    }

protected:
    // Protected and not virtual: nobody can delete a sample through this base.
    ~MediaSampleBase() = default;
    /// Before the sample is used for something else.
    void Forget() {
        time_.reset();
        mediaTime_.reset();
        // A type left here would announce a format change again with the next data.
        newType_.reset();
        isSyncPoint_ = isPreroll_ = isDiscontinuity_ = false;
        length_ = 0;
    }

private:
    struct Span {
        LONGLONG start, end;
    };
    std::optional<Span> time_;
    std::optional<Span> mediaTime_;
    std::optional<MediaType> newType_;
    bool isSyncPoint_ = false;
    bool isPreroll_ = false;
    bool isDiscontinuity_ = false;
    LONG length_ = 0;
};
