#include "kernel/controls/control_classes.h"

#include "kernel/controls/colour_picker.h"
#include "kernel/controls/done_bar.h"
#include "kernel/controls/envelope.h"
#include "kernel/controls/fader.h"
#include "kernel/controls/meter.h"
#include "kernel/controls/pan.h"
#include "kernel/controls/plexiglas.h"
#include "kernel/controls/spinner.h"
#include "kernel/controls/spread/spread.h"
#include "kernel/controls/static_control.h"
#include "kernel/controls/tab_control.h"
#include "kernel/controls/trackbar.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/ui/wheel.h"

namespace {

struct ControlClass {
    LPCSTR className;
    BOOL (*initialize)(HINSTANCE module, LPCSTR className);
    BOOL (*terminate)(HINSTANCE module, LPCSTR className);
};

constexpr ControlClass Controls[] = {
    {QVFADER_CLASS, FaderInitialize, FaderTerminate},
    {QVTRACKBAR_CLASS, TrackbarInitialize, TrackbarTerminate},
    {QVSPINNER_CLASS, SpinnerInitialize, SpinnerTerminate},
    {QVPAN_CLASS, PanInitialize, PanTerminate},
    {QVENVELOPE_CLASS, EnvelopeInitialize, EnvelopeTerminate},
    {QVTABCONTROL_CLASS, TabControlInitialize, TabControlTerminate},
    {QVMETER_CLASS,
     [](HINSTANCE module, LPCSTR className) { return MeterInitialize(module, KernelLanguage(), className); },
     MeterTerminate},
    {QVDONEBAR_CLASS, DoneBarInitialize, DoneBarTerminate},
    {QVSTATIC_CLASS, StaticInitialize, StaticTerminate},
    {QVPLEXIGLAS_CLASS, PlexiglasInitialize, PlexiglasTerminate},
    {QVSPREAD_CLASS, SpreadInitialize, SpreadTerminate},
    {QVCOLORPICK_CLASS, QvColorPickInitialize, QvColorPickTerminate},
};

}  // namespace

/// Where another module has registered a class already, that one serves.
BOOL QvControls_Initialize(HINSTANCE module) {
    for (const ControlClass& control : Controls) control.initialize(module, control.className);
    return TRUE;
}

BOOL QvControls_Terminate(HINSTANCE module) {
    for (const ControlClass& control : Controls) control.terminate(module, control.className);
    QvWheel_Terminate(0);
    return TRUE;
}

/// No control keeps pictures in system colours beyond its window, and windows hear of the change themselves.
void QvControls_UserPrefChanges(LONG, LONG) {}
