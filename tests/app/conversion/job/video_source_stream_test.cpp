#include "app/conversion/job/video_source_stream.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

constexpr LONG Side = 4;
constexpr LONGLONG Frames = 50;
constexpr IID OwnInterface{0x1B0F2C11, 0x5A0E, 0x4C1D, {0x9B, 0x21, 0x6E, 0x3D, 0x52, 0x0A, 0x7C, 0x44}};
constexpr BITMAPINFOHEADER FormatOf(WORD bits) { return {sizeof(BITMAPINFOHEADER), Side, Side, 1, bits}; }

struct Picture final : ComObject<IMediaPicture> {
    explicit Picture(LONGLONG frame) : number(frame) {}
    HRESULT CopyBits(BYTE*, int) override { return E_NOTIMPL; }
    LONGLONG number;
};

/// Each picture is grey by its number.
class Film final : public ComObject<IQvVideoStream, IQvPictureStream> {
public:
    explicit Film(bool hasPictures) : hasPictures_(hasPictures) {}

    HRESULT ReadPicture(LONGLONG frame, IMediaPicture** picture) override {
        if (frame >= Frames) return S_FALSE;
        return *picture = new Picture(frame), S_OK;
    }
    HRESULT ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format, const QVVIDEO_FORMAT_EXTRA**,
                      LONGLONG*, DWORD, const QVVIDEO_COMPRESSED_FORMAT*) override {
        if (frame >= Frames) return S_FALSE;
        std::fill(std::begin(bits_), std::end(bits_), static_cast<BYTE>(frame));
        *bits = bits_;
        if (pitch) *pitch = 0;
        if (format) *format = nullptr;
        return S_OK;
    }
    HRESULT GetFormat(BITMAPINFO* format, DWORD, DWORD* size, QVVIDEO_FORMAT_EXTRA*, DWORD, DWORD* extra) override {
        if (format) format->bmiHeader = FormatOf(32);
        if (size) *size = sizeof(BITMAPINFOHEADER);
        if (extra) *extra = 0;
        return S_OK;
    }
    HRESULT GetFrameRate(double* rate) override { return *rate = 25, S_OK; }
    HRESULT GetFrameCount(LONGLONG* frames) override { return *frames = Frames, S_OK; }
    HRESULT UnlockFrame(DWORD) override { return S_OK; }
    HRESULT QueryCodec() override { return S_OK; }
    HRESULT ReservedVideo(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT**, DWORD*) override { return E_NOTIMPL; }
    HRESULT GetCompressedFrameInfo(LONGLONG, void**) override { return E_NOTIMPL; }
    HRESULT ReadCompressed(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetAspect(double*) override { return E_NOTIMPL; }
    HRESULT GetClass(IQvReadFileClass**) override { return E_NOTIMPL; }
    IQvReadFile* GetReadFile() override { return nullptr; }
    HRESULT GetFlags(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetStreamId(DWORD*, LONG*, LONG*) override { return E_NOTIMPL; }
    HRESULT GetDuration(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT GetStart(LONGLONG*) override { return E_NOTIMPL; }
    HRESULT SetOwnerThread(DWORD) override { return S_OK; }
    HRESULT Close() override { return S_OK; }

private:
    void* FindInterface(REFIID iid) override {
        if (iid == OwnInterface) return static_cast<IQvVideoStream*>(this);
        return iid == InterfaceId<IQvPictureStream> && !hasPictures_ ? nullptr : ComObject::FindInterface(iid);
    }

    bool hasPictures_;
    BYTE bits_[Side * Side * 4];
};

/// The range of a job holds for pictures as for bitmaps, and who can't have pictures gets bitmaps.
TEST(VideoSourceStream, GivesPicturesWhereItCan) {
    struct {
        bool hasPictures;
        WORD bits;
        bool givesPictures;
    } const cases[] = {{true, 32, true}, {true, 24, true}, {true, 8, false}, {false, 24, false}};
    for (const auto& test : cases) {
        SCOPED_TRACE(test.bits);
        const auto film = ComPtr<Film>::Adopt(new Film(test.hasPictures));
        const auto stream = ComPtr<VideoSourceStream>::Adopt(new VideoSourceStream);
        ASSERT_EQ(stream->SetSource(film.Get(), 10, 5), S_OK);
        const BITMAPINFOHEADER output = FormatOf(test.bits);
        ASSERT_EQ(stream->SetOutputFormat(&output, 1), S_OK);

        const ComPtr<IQvPictureStream> pictures = stream.As<IQvPictureStream>();
        EXPECT_EQ(static_cast<bool>(pictures), test.givesPictures);
        ComPtr<IUnknown> own;
        const bool isConverted = test.bits != 32;
        EXPECT_EQ(stream->QueryInterface(OwnInterface, own.OutVoid()), isConverted ? E_NOINTERFACE : S_OK);
        ComPtr<IMediaPicture> picture;
        if (pictures) {
            ASSERT_EQ(pictures->ReadPicture(3, picture.Out()), S_OK);
            EXPECT_EQ(static_cast<Picture*>(picture.Get())->number, 13);
            EXPECT_EQ(pictures->ReadPicture(5, picture.Out()), S_FALSE);
        }
        void* bits = nullptr;
        ASSERT_EQ(stream->ReadFrame(3, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr), S_OK);
        if (test.bits >= 24) {  // the others are numbers of colours
            EXPECT_EQ(*static_cast<BYTE*>(bits), 13);
        }
        stream->UnlockFrame(1);
        EXPECT_EQ(stream->ReadFrame(5, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr), S_FALSE);
    }
}

TEST(VideoSourceStream, GivesBitmapsTheShapeOfTheFilm) {
    const auto film = ComPtr<Film>::Adopt(new Film(false));
    const auto stream = ComPtr<VideoSourceStream>::Adopt(new VideoSourceStream);
    ASSERT_EQ(stream->SetSource(film.Get(), 10, 5), S_OK);
    BITMAPINFOHEADER output = FormatOf(32);
    output.biWidth = 2 * Side;
    for (const double pixelAspect : {1.0, 0.5}) {
        ASSERT_EQ(stream->SetOutputFormat(&output, pixelAspect), S_OK);
        void* bits = nullptr;
        ASSERT_EQ(stream->ReadFrame(0, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr), S_OK);
        for (int x = 0; x < 2 * Side; ++x) {
            const bool isBorder = pixelAspect == 1 && (x < Side / 2 || x >= Side / 2 + Side);
            EXPECT_NEAR(static_cast<const BYTE*>(bits)[x * 4], isBorder ? 0 : 10, 1) << x;
        }
        stream->UnlockFrame(1);
    }
}

}  // namespace
