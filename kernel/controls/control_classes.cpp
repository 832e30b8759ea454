#include "kernel/controls/control_classes.h"

#include "kernel/controls/done_bar.h"
#include "kernel/controls/fader.h"
#include "kernel/controls/plexiglas.h"
#include "kernel/controls/spinner.h"
#include "kernel/controls/spread/spread.h"
#include "kernel/controls/trackbar.h"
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
    {QVDONEBAR_CLASS, DoneBarInitialize, DoneBarTerminate},
    {QVPLEXIGLAS_CLASS, PlexiglasInitialize, PlexiglasTerminate},
    {QVSPREAD_CLASS, SpreadInitialize, SpreadTerminate},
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
