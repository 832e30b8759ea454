#include "plugins/framework/server.h"
#include "plugins/windowsmedia/editor.h"
#include "plugins/windowsmedia/encode_driver.h"
#include "plugins/windowsmedia/net_reader.h"
#include "plugins/windowsmedia/reader_class.h"
#include "plugins/windowsmedia/render_class.h"

namespace {

template <WMFormat Format>
HRESULT CreateClassObject(REFIID iid, void** object) {
    if (iid == InterfaceId<IQvReadFileClass>) return HandOut(new (std::nothrow) CWMReadClass(Format), iid, object);
    if (iid == InterfaceId<IQvRenderFileClass>) return HandOut(new (std::nothrow) CWMRenderClass(Format), iid, object);
    if (iid == InterfaceId<IQvEditFileClass>) return HandOut(new (std::nothrow) CWMEditClass, iid, object);
    if (iid == InterfaceId<IQvEncodeDriver>) return HandOut(new (std::nothrow) CWMEncodeDriver, iid, object);
    if (iid == InterfaceId<IQvNetReadFileClass>) return HandOut(new (std::nothrow) CWMNetReadClass, iid, object);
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
