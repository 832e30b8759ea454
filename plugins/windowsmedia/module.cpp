#include "plugins/framework/server.h"
#include "plugins/windowsmedia/editor.h"
#include "plugins/windowsmedia/reader_class.h"
#include "plugins/windowsmedia/render_class.h"

namespace {

constexpr CLSID CLSID_WMVFileFormat{0x52EEE45E, 0xD508, 0x11D3, {0x8A, 0xC5, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
constexpr CLSID CLSID_WMAFileFormat{0xD6C9703A, 0x3257, 0x11D4, {0x8B, 0x2F, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};

template <WMFormat Format>
HRESULT CreateClassObject(REFIID iid, void** object) {
    if (iid == InterfaceId<IQvReadFileClass>) return HandOut(new (std::nothrow) CWMReadClass(Format), iid, object);
    if (iid == InterfaceId<IQvRenderFileClass>) return HandOut(new (std::nothrow) CWMRenderClass(Format), iid, object);
    if (iid == InterfaceId<IQvEditFileClass>) return HandOut(new (std::nothrow) CWMEditClass, iid, object);
    return E_NOINTERFACE;
}

constexpr PlugInFormat Formats[] = {
    {CLSID_WMVFileFormat, "Quorvane Windows Media File Format (WMV)", "*.wmv;*.asf", "Windows Media Video",
     QVACCESS_READER | QVACCESS_RENDERER | QVACCESS_NETREADER, QVSTREAM_AUDIO | QVSTREAM_VIDEO,
     CreateClassObject<WMFormat::Video>},
    {CLSID_WMAFileFormat, "Quorvane Windows Media File Format (WMA)", "*.wma", "Windows Media Audio",
     QVACCESS_READER | QVACCESS_RENDERER | QVACCESS_EDITOR, QVSTREAM_AUDIO, CreateClassObject<WMFormat::Audio>},
};

}  // namespace

constexpr PlugIn ThisPlugIn{Formats, nullptr};
