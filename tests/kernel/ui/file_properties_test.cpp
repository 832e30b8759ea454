#include "kernel/ui/file_properties.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/window/headless.h"
#include "platform/window/window.h"
#include "tests/support/test_folder.h"

namespace {

using testing::HasSubstr;
using testing::Not;

/// What a plug-in says of one stream and of its loop.
class OneStream : public ComObject<IQvReadFile, IQvSummaryInfo, IQvZolvMetadata> {
public:
    DWORD kind = 1;
    DWORD sampleRate = 44100;
    double frameRate = 0;
    LONGLONG count = 88200;
    std::vector<BYTE> loop;

    HRESULT GetClass(IQvReadFileClass**) override { return E_FAIL; }
    HRESULT GetInfoText(LPWSTR, LONG, LONG) override { return S_OK; }
    HRESULT GetStreamText(LPWSTR, LONG, LONG, LONG) override { return E_FAIL; }
    HRESULT GetAverageRate(void*, DWORD, LONG) override { return E_FAIL; }
    HRESULT GetStreamInfo(void*, DWORD, LONG, LONG) override { return E_FAIL; }
    HRESULT ReservedRead(DWORD_PTR) override { return E_FAIL; }
    HRESULT Close() override { return S_OK; }
    HRESULT IsClosed() override { return S_OK; }
    HRESULT Open(DWORD, DWORD) override { return S_OK; }
    HRESULT SetPath(LPCWSTR) override { return S_OK; }
    HRESULT GetPath(LPWSTR, LONG) override { return S_OK; }
    HRESULT GetDuration(LONGLONG*) override { return E_FAIL; }
    HRESULT GetStreamCount(LONG* streams) override {
        *streams = 1;
        return S_OK;
    }
    HRESULT GetStreamType(DWORD*) override { return E_FAIL; }
    HRESULT GetStreamFormats(QVSTREAM_FORMAT_ENTRY* entry, LONG, LONG) override {
        if (entry->format) static_cast<WAVEFORMATEX*>(entry->format)->nSamplesPerSec = sampleRate;
        if (entry->extra) static_cast<QVVIDEO_FORMAT_EXTRA*>(entry->extra)->frameRate = frameRate;
        entry->count = count;
        return S_OK;
    }
    HRESULT GetStreamKind(LONG, DWORD* out, LONG*) override {
        *out = kind;
        return S_OK;
    }
    HRESULT FindStream(LONG, DWORD, LONG*) override { return E_FAIL; }
    HRESULT GetStream(IQvFileStream**, LONG, LONG, DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_FAIL; }
    HRESULT SetStreamOutput(LONG, DWORD_PTR, DWORD_PTR, const QVRENDER_SETTINGS*) override { return E_FAIL; }
    HRESULT GetSummary(IQvSummaryInfo** summary) override {
        AddRef();
        *summary = this;
        return S_OK;
    }
    HRESULT GetMarkers(IStream**) override { return E_FAIL; }
    HRESULT GetCommands(IStream**) override { return E_FAIL; }
    HRESULT GetThirdList(IStream**) override { return E_FAIL; }
    HRESULT GetText(DWORD, LPWSTR, LONG) override { return E_FAIL; }
    HRESULT GetTextItems(IStream**) override { return E_FAIL; }
    HRESULT GetChunk(void* chunk) override {
        std::copy(loop.begin(), loop.end(), static_cast<BYTE*>(chunk));
        return loop.empty() ? S_FALSE : S_OK;
    }
    HRESULT GetStretchChunk(void*) override { return E_FAIL; }
    HRESULT GetStretchList(IStream**) override { return E_FAIL; }
};

std::vector<BYTE> Loop(DWORD flags, BYTE note, BYTE beats) {
    std::vector<BYTE> record(24);
    record[0] = static_cast<BYTE>(flags);
    record[4] = note;
    record[12] = beats;
    return record;
}

}  // namespace

TEST(FileProperties, SayWhatTheDiskKnows) {
    const TestFolder disk;
    const std::string name = "song: \"one\".wav";
    disk.Write(name, "12345");
    const std::string path = FromNativePath(disk.Native(name)), folder = disk.Path();
    const std::string file = FilePropertiesText({.path = path.c_str()});
    EXPECT_THAT(file, testing::StartsWith("Name:\t\t" + name + "\r\nType:\t\t"));
    EXPECT_THAT(file, HasSubstr("\r\nLocation:\t" + disk.Native() + "\r\nSize:"));
    EXPECT_THAT(file, HasSubstr("\r\nModified:\t"));
    EXPECT_THAT(file, Not(HasSubstr("Streams")));
    const std::string about = FilePropertiesText({.path = folder.c_str()});
    EXPECT_THAT(about, HasSubstr("\tSubdirectory"));
    EXPECT_THAT(about, Not(HasSubstr("Modified")));

    user::StartHeadless();
    user::Then([] { user::SavePicture(GetForegroundWindow(), "file_properties"); });
    user::Key(VK_ESCAPE);
    const tPQVFILEPROPINFO info{.path = path.c_str(), .title = "Properties"};
    QvFileProperties(nullptr, &info, sizeof info);
}

TEST(FileProperties, SayWhatThePlugInKnows) {
    ComPtr<OneStream> file;
    *file.Out() = new OneStream;
    const auto text = [&] { return FilePropertiesText({.file = file.Get()}); };
    EXPECT_THAT(text(), HasSubstr("Stream 1:\tAudio\r\n\t\t00:00:02"));
    file->loop = Loop(2, 60, 8);
    EXPECT_THAT(text(), HasSubstr("Stream 1:\tAudio: Loop\r\n\t\t8 beats at 240.0 BPM\r\n\t\tRoot note: C4"));
    file->sampleRate = 0;
    EXPECT_THAT(text(), HasSubstr("8 beats at 0.0 BPM")) << "a damaged file";
    file->loop = Loop(1, 0, 0);
    EXPECT_THAT(text(), testing::EndsWith("Audio: One-Shot"));
    file->kind = 2;
    EXPECT_THAT(text(), HasSubstr("Stream 1:\tStill"));
    file->frameRate = 25;
    EXPECT_THAT(text(), HasSubstr("25.000 fps\r\n\t\t"));
}
