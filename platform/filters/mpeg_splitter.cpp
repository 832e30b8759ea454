/*
 * Offers the streams of an MPEG file as output pins. Connecting the input pin sets this up:
 * BeginConnection calls Open, which asks the source's filter for its path, opens that file as an
 * MpegFilm and makes a pin for each stream. The connection thus serves to find the file, and Open
 * takes no data through it. Run, Pause and Stop are passed on to the output pins.
 */
#include <iterator>

#include "platform/filters/stream_pin.h"

namespace {

/// Stands for the pictures, or the sound, of a film that has some and none that can be read. It tells that they are
/// there, and nobody can connect it.
class UnreadablePin final : public Pin {
public:
    UnreadablePin(IBaseFilter& filter, bool arePictures)
        : Pin(filter, PINDIR_OUTPUT, arePictures ? u"Video" : u"Audio"), arePictures_(arePictures) {}
    HRESULT Connect(IPin*, const AM_MEDIA_TYPE*) override { return VFW_E_NO_DECOMPRESSOR; }

private:
    std::vector<MediaType> Types() override {
        // Only the major type is set, which is enough to tell pictures from sound.
        AM_MEDIA_TYPE type{};
        type.majortype = arePictures_ ? MEDIATYPE_Video : MEDIATYPE_Audio;
        return {MediaType(type)};
    }

    const bool arePictures_;
};

/// Takes a file and has an output pin for each stream in it.
class MpegSplitter final : public Filter<> {
public:
    HRESULT Run(REFERENCE_TIME) override {
        for (const auto& pin : outputs_) pin->Start();
        return S_OK;
    }
    // Pausing starts the pins just as running does, so a Run after it calls Start on them again.
    HRESULT Pause() override { return Run(0); }
    HRESULT Stop() override {
        for (const auto& pin : outputs_) pin->Stop();
        return S_OK;
    }

private:
    class InputPin final : public Pin {
    public:
        explicit InputPin(MpegSplitter& splitter) : Pin(splitter, PINDIR_INPUT, u"In"), splitter_(splitter) {}

    private:
        HRESULT CheckType(const AM_MEDIA_TYPE& type) override {
            // The subtype isn't looked at; whether the file can be used shows when Open opens it.
            return type.majortype == MEDIATYPE_Stream ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
        }
        HRESULT BeginConnection(IPin& source) override { return splitter_.Open(source); }

        MpegSplitter& splitter_;
    };

    std::vector<IPin*> Pins() override {
        std::vector<IPin*> pins{&input_};
        for (const auto& pin : outputs_) pins.push_back(pin.get());
        // The unreadable pins exist all the time but are listed only when the current film calls
        // for them.
        if (hasUnreadablePictures_) pins.push_back(&unreadablePictures_);
        if (hasUnreadableSound_) pins.push_back(&unreadableSound_);
        return pins;
    }
    HRESULT Open(IPin& source);

    InputPin input_{*this};
    std::vector<std::unique_ptr<StreamPin>> outputs_;
    UnreadablePin unreadablePictures_{*this, true};
    UnreadablePin unreadableSound_{*this, false};
    bool hasUnreadablePictures_ = false;
    bool hasUnreadableSound_ = false;
    std::vector<std::unique_ptr<StreamPin>> former_;  ///< of other files: somebody may still hold them
};

HRESULT MpegSplitter::Open(IPin& source) {
    PIN_INFO information;
    HRESULT hr = source.QueryPinInfo(&information);
    if (FAILED(hr)) return hr;
    // Adopt takes over the reference that came with the pin's information, so each return below
    // releases it. A source that can't name a file is refused.
    const auto file = ComPtr<IBaseFilter>::Adopt(information.pFilter).As<IFileSourceFilter>();
    if (!file) return VFW_E_TYPE_NOT_ACCEPTED;
    LPWSTR path = nullptr;
    hr = file->GetCurFile(&path, nullptr);
    if (FAILED(hr)) return hr;
    std::shared_ptr<MpegFilm> film;
    hr = MpegFilm::Open(FromWide(path).c_str(), film);
    // Freed before the result is tested, so a failure doesn't leak it. Up to here no member has
    // changed, and a failed Open keeps the earlier pins.
    CoTaskMemFree(path);
    if (FAILED(hr)) return hr;
    // The pins are moved, not destroyed, so pointers to them stay valid. After a film with two
    // streams and then one with three, former_ holds two and outputs_ three.
    former_.insert(former_.end(), std::make_move_iterator(outputs_.begin()), std::make_move_iterator(outputs_.end()));
    outputs_.clear();
    hasUnreadablePictures_ = film->HasUnreadable(true);
    hasUnreadableSound_ = film->HasUnreadable(false);
    for (std::size_t i = 0; i < film->Streams().size(); ++i) outputs_.push_back(MakeStreamPin(*this, film, i));
    return S_OK;
}

[[maybe_unused]] const bool isRegistered = RegisterFilterClass<MpegSplitter>(CLSID_MpegSplitterDecoder);

}  // namespace
