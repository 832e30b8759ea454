#include "kernel/runtime/registry.h"
#include "plugins/framework/server.h"
#include "plugins/mpeg1/reader.h"
#include "plugins/mpeg1/render_class.h"

namespace {

constexpr CLSID CLSID_MpegFileFormat{0xC70B096E, 0x3E7E, 0x4F62, {0x8E, 0x1A, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};

HRESULT CreateClassObject(REFIID iid, void** object) {
    if (iid == InterfaceId<IQvReadFileClass>) return HandOut(new (std::nothrow) CMpegReadClass, iid, object);
    if (iid != InterfaceId<IQvRenderFileClass>) return E_NOINTERFACE;
    const HRESULT hr = HandOut(new (std::nothrow) CMpegRenderClass, iid, object);
    return hr == S_OK ? S_FALSE : hr;
}

constexpr PlugInFormat Formats[] = {
    {CLSID_MpegFileFormat, "Quorvane MPEG File Format", "*.mpg;*.mp2;*.mpeg;*.m1v;*.m1a;*.m2v;*.m2a", "MPEG",
     QVACCESS_READER | QVACCESS_RENDERER, QVSTREAM_AUDIO | QVSTREAM_VIDEO, CreateClassObject},
};

/// How the splitter of this program is to behave where several programs share one.
void WriteSplitterSettings() {
    const UniqueKey key = CreateKey(HKEY_CURRENT_USER, "Software\\Ligos\\LSX-MPEG Player");
    constexpr std::pair<LPCSTR, DWORD> Values[] = {{"LIGOSSplitterOnly", 1}, {"MPEG2Only", 0}, {"GDIMode", 0}};
    for (const auto& [name, value] : Values) StoreNumber(key.get(), name, value);
}

}  // namespace

constexpr PlugIn ThisPlugIn{Formats, WriteSplitterSettings};
