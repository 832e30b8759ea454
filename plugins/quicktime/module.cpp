#include "plugins/framework/server.h"
#include "plugins/quicktime/class_ids.h"
#include "plugins/quicktime/read_class.h"
#include "plugins/quicktime/render_class.h"

namespace {

HRESULT CreateClassObject(REFIID iid, void** object) {
    if (iid == InterfaceId<IQvReadFileClass>) return HandOut(new (std::nothrow) CQTReadClass, iid, object);
    if (iid == InterfaceId<IQvRenderFileClass>) return HandOut(new (std::nothrow) CQTRenderClass, iid, object);
    return E_NOINTERFACE;
}

constexpr PlugInFormat Formats[] = {
    {CLSID_QTFileFormat, "Quorvane QuickTime 4 File Format", "*.mov;*.qt;*.dv;*.gif", "QuickTime",
     QVACCESS_READER | QVACCESS_RENDERER, QVSTREAM_AUDIO | QVSTREAM_VIDEO, CreateClassObject},
};

}  // namespace

constexpr PlugIn ThisPlugIn{Formats, nullptr};
