#include "plugins/mpeg1/grabber.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr DWORD LongestWait = 2000;
constexpr DWORD WaitStep = 50;
constexpr ULONG SmallestFormat = 16;

/// Waits for the mutex as long as it may take, and leaves it at the end of the block.
class MutexHold {
public:
    explicit MutexHold(const UniqueHandle& mutex, DWORD milliseconds = INFINITE)
        : mutex_(mutex.get()), isHeld_(WaitForSingleObject(mutex_, milliseconds) != WAIT_TIMEOUT) {}
    ~MutexHold() {
        if (isHeld_) ReleaseMutex(mutex_);
    }
    MutexHold(const MutexHold&) = delete;
    MutexHold& operator=(const MutexHold&) = delete;

private:
    HANDLE mutex_;
    bool isHeld_;
};

const WAVEFORMATEX* SoundOf(const AM_MEDIA_TYPE& type) {
    const bool isSound = type.majortype == MEDIATYPE_Audio && type.cbFormat >= SmallestFormat;
    return isSound ? reinterpret_cast<const WAVEFORMATEX*>(type.pbFormat) : nullptr;
}

bool IsPlainSound(const WAVEFORMATEX& format) {
    return format.wFormatTag == WAVE_FORMAT_PCM && (format.wBitsPerSample == 8 || format.wBitsPerSample == 16);
}

/// 0 for pictures that aren't plain pixels.
int PixelBits(REFGUID subtype) {
    constexpr std::pair<GUID, int> known[] = {{MEDIASUBTYPE_RGB1, 1},   {MEDIASUBTYPE_RGB4, 4},
                                              {MEDIASUBTYPE_RGB8, 8},   {MEDIASUBTYPE_RGB555, 16},
                                              {MEDIASUBTYPE_RGB24, 24}, {MEDIASUBTYPE_RGB32, 32}};
    const auto found =
        std::find_if(std::begin(known), std::end(known), [&](const auto& entry) { return entry.first == subtype; });
    return found == std::end(known) ? 0 : found->second;
}

}  // namespace

CAxGrabber::CAxGrabber()
    : mutex_(CreateMutex(nullptr, FALSE, nullptr)),
      dataReady_(CreateEvent(nullptr, TRUE, FALSE, nullptr)),
      stop_(CreateEvent(nullptr, TRUE, FALSE, nullptr)) {}

CAxGrabber::~CAxGrabber() { SetEvent(stop_.get()); }

void* CAxGrabber::FindInterface(REFIID iid) {
    return iid == InterfaceId<IAxGrabber> ? static_cast<IAxGrabber*>(this) : Renderer::FindInterface(iid);
}

HRESULT CAxGrabber::SetWanted(DWORD type, const AM_MEDIA_TYPE* format) {
    const MutexHold hold(mutex_);
    wantedType_ = type;
    wantedFormat_ = {};
    if (!format) return S_OK;
    const WAVEFORMATEX* sound = SoundOf(*format);
    const bool isPlain = sound ? IsPlainSound(*sound) : PixelBits(format->subtype) != 0;
    if (isPlain) wantedFormat_ = MediaType(*format);
    return S_OK;
}

HRESULT CAxGrabber::CheckMediaType(const AM_MEDIA_TYPE& type) {
    const bool isAudio = type.majortype == MEDIATYPE_Audio, isVideo = type.majortype == MEDIATYPE_Video;
    const bool isWanted = (isAudio && wantedType_ != 2) || (isVideo && wantedType_ != 1);
    if (!isWanted || type.cbFormat < SmallestFormat || type.bTemporalCompression) return VFW_E_TYPE_NOT_ACCEPTED;
    const AM_MEDIA_TYPE& wanted = wantedFormat_.Get();
    const bool hasWanted = wanted.majortype == type.majortype;
    if (isVideo) {
        const bool isTaken = hasWanted ? type.subtype == wanted.subtype : PixelBits(type.subtype) != 0;
        return isTaken ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
    }
    const WAVEFORMATEX& format = *SoundOf(type);
    const bool isTaken =
        IsPlainSound(format) && (!hasWanted || format.wBitsPerSample == SoundOf(wanted)->wBitsPerSample);
    return isTaken ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
}

// On the graph's threads

HRESULT CAxGrabber::DoRender(IMediaSample& sample) {
    const HANDLE handles[] = {stop_.get(), mutex_.get()};
    if (WaitForMultipleObjects(2, handles, FALSE, INFINITE) == WAIT_OBJECT_0) return E_INVALIDARG;
    HRESULT hr = E_FAIL;
    if (!pending_.sample && !isStopped_) {
        pending_.sample = ComPtr(&sample);
        if (!arePicturesTaken_) sample.GetPointer(&pending_.data);
        pending_.bytesLeft = static_cast<DWORD>(sample.GetActualDataLength());
        SetEvent(dataReady_.get());
        DenySample();  // it may have been wanted twice while it was on its way
        hr = S_OK;
    }
    ReleaseMutex(mutex_.get());
    return hr;
}

void CAxGrabber::OnEndOfStream() {
    const MutexHold hold(mutex_);
    hasEnded_ = true;
    SetEvent(dataReady_.get());
}

void CAxGrabber::OnStartStreaming() {
    const MutexHold hold(mutex_, LongestWait);
    hasEnded_ = isStopped_ = false;
    ResetEvent(stop_.get());
    ResetEvent(dataReady_.get());
}

void CAxGrabber::OnStopStreaming() {
    const MutexHold hold(mutex_, LongestWait);
    isStopped_ = true;
    SetEvent(dataReady_.get());
}

void CAxGrabber::OnFlush() {
    const MutexHold hold(mutex_, LongestWait);
    pending_ = current_ = {};
    PulseEvent(stop_.get());
    hasEnded_ = false;
    if (!isStopped_) ResetEvent(dataReady_.get());
}

// On the caller's thread

/// S_OK when a sample is pending, S_FALSE at the end. A disk may take its time to wake up, and a film to be searched:
/// only a source that does nothing at all has failed.
HRESULT CAxGrabber::AwaitSample() {
    for (DWORD idle = 0; idle < LongestWait;) {
        {
            const MutexHold hold(mutex_);
            if (pending_.sample) return S_OK;
            if (isStopped_) return E_FAIL;
            if (hasEnded_) return S_FALSE;
            AllowSample();
        }
        if (WaitForSingleObject(dataReady_.get(), WaitStep) == WAIT_OBJECT_0) continue;
        const HRESULT state = SourceState();
        if (FAILED(state)) return state;
        idle = state == S_OK ? 0 : idle + WaitStep;
    }
    return E_FAIL;
}

/// The source may go on with the next sample at once.
CAxGrabber::Slot CAxGrabber::TakePending() {
    ResetEvent(dataReady_.get());
    Slot taken = std::exchange(pending_, {});
    if (!hasEnded_) AllowSample();
    return taken;
}

HRESULT CAxGrabber::ReadBytes(void* buffer, DWORD bytes, DWORD* read) {
    *read = 0;
    while (*read < bytes) {
        const HRESULT hr = AwaitSample();
        if (FAILED(hr)) return hr;
        if (hr == S_FALSE) return *read > 0 ? S_OK : S_FALSE;
        const MutexHold hold(mutex_);
        if (!pending_.sample) continue;
        const DWORD count = std::min(pending_.bytesLeft, bytes - *read);
        std::memcpy(static_cast<BYTE*>(buffer) + *read, pending_.data, count);
        *read += count;
        pending_.data += count;
        pending_.bytesLeft -= count;
        if (pending_.bytesLeft == 0) TakePending();
    }
    return S_OK;
}

HRESULT CAxGrabber::ReadNext(bool asPicture) {
    current_ = {};
    arePicturesTaken_ = asPicture;
    const HRESULT hr = AwaitSample();
    if (hr != S_OK) return hr;
    const MutexHold hold(mutex_);
    if (!pending_.sample) return E_FAIL;  // flushed meanwhile
    current_ = TakePending();
    return S_OK;
}

HRESULT CAxGrabber::ReadPicture(IMediaPicture** picture) {
    const HRESULT hr = ReadNext(true);
    return hr == S_OK ? current_.sample->QueryInterface(InterfaceId<IMediaPicture>, reinterpret_cast<void**>(picture))
                      : hr;
}

HRESULT CAxGrabber::ReadFrame(void** bits, DWORD* size, REFERENCE_TIME* start, REFERENCE_TIME* stop) {
    HRESULT hr = ReadNext(false);
    if (hr == S_OK && !current_.data) hr = current_.sample->GetPointer(&current_.data);
    if (hr != S_OK) return hr;
    *bits = current_.data;
    if (size) *size = current_.bytesLeft;
    current_.sample->GetTime(start, stop);  // not every sample has one
    return S_OK;
}
