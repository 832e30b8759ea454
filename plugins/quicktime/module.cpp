#include "plugins/framework/server.h"
#include "plugins/quicktime/class_ids.h"
#include "plugins/quicktime/read_class.h"

namespace {

HRESULT CreateClassObject(REFIID iid, void** object) {
    if (iid == InterfaceId<IQvReadFileClass>) return HandOut(new (std::nothrow) CQTReadClass, iid, object);
    return E_NOINTERFACE;
}

constexpr PlugInFormat Formats[] = {
    {CLSID_QTFileFormat, "Quorvane QuickTime 4 File Format", "*.mov;*.qt;*.dv;*.gif", "QuickTime", QVACCESS_READER,
     QVSTREAM_AUDIO | QVSTREAM_VIDEO, CreateClassObject},
};

}  // namespace

constexpr PlugIn ThisPlugIn{Formats, nullptr};
