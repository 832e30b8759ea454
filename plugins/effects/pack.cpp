#include "plugins/effects/pack.h"

#include "kernel/controls/envelope.h"
#include "kernel/controls/fader.h"
#include "kernel/controls/spinner.h"
#include "kernel/controls/static_control.h"
#include "kernel/controls/trackbar.h"
#include "kernel/kernel.h"
#include "kernel/runtime/strings.h"
#include "platform/filters/graph.h"
#include "plugins/effects/filters.h"
#include "plugins/effects/logo_control.h"
#include "plugins/effects/pack_texts.h"
#include "plugins/effects/pages.h"
#include "plugins/effects/parameter_interfaces.h"

namespace {

constexpr REGPINTYPES AnySound{&MEDIATYPE_Audio, &GUID_NULL};
constexpr REGFILTERPINS EffectPins[] = {
    {u"Input", FALSE, FALSE, FALSE, FALSE, 1, &AnySound},
    {u"Output", FALSE, TRUE, FALSE, FALSE, 1, &AnySound},
};
constexpr FILTERSETUP Setup(const CLSID& clsid, LPCWSTR name) {
    return {&clsid, name, MERIT_DO_NOT_USE, std::size(EffectPins), EffectPins};
}
constexpr FILTERSETUP DCOffsetSetup = Setup(CLSID_QvDCOffset, u"Quorvane DC Offset");
constexpr FILTERSETUP NormalizeSetup = Setup(CLSID_QvNormalize, u"Quorvane Normalize");
constexpr FILTERSETUP ResampleSetup = Setup(CLSID_QvResample, u"Quorvane Resample");
constexpr FILTERSETUP BitDepthSetup = Setup(CLSID_QvBitDepth, u"Quorvane Bit Depth");
constexpr FILTERSETUP ChannelConverterSetup = Setup(CLSID_QvChannelConverter, u"Quorvane Channel Converter");
constexpr FILTERSETUP AutoTrimCropSetup = Setup(CLSID_QvAutoTrimCrop, u"Quorvane Auto Trim-Crop");

constexpr ClassTableRow Effect(const FILTERSETUP& setup, IUnknown* (*create)()) {
    return {setup.strName, *setup.clsID, create, &setup};
}
constexpr ClassTableRow Page(LPCWSTR name, const CLSID& effect, IUnknown* (*create)()) {
    return {name, PageOfEffect(effect), create, nullptr};
}

constexpr ClassTableRow Classes[] = {
    Effect(DCOffsetSetup, CreateDCOffset),
    Page(u"QvTarvexDC Property Page", CLSID_QvDCOffset, CreateDCOffsetPage),
    Effect(NormalizeSetup, CreateNormalize),
    Page(u"QvTarvexNORM Property Page", CLSID_QvNormalize, CreateNormalizePage),
    Effect(ResampleSetup, CreateResample),
    Page(u"QvTarvexSR Property Page", CLSID_QvResample, CreateResamplePage),
    Effect(BitDepthSetup, CreateBitDepth),
    Page(u"QvTarvexBIT Property Page", CLSID_QvBitDepth, CreateBitDepthPage),
    Effect(ChannelConverterSetup, CreateChannelConverter),
    Page(u"QvTarvexCHAN Property Page", CLSID_QvChannelConverter, CreateChannelConverterPage),
    Effect(AutoTrimCropSetup, CreateAutoTrimCrop),
    Page(u"QvTarvexCROP Property Page", CLSID_QvAutoTrimCrop, CreateAutoTrimCropPage),
};

/// The kernel's controls under names of the pack: its pages work in programs that have other versions of them.
struct ControlClass {
    LPCSTR name;
    BOOL (*initialize)(HINSTANCE module, LPCSTR className);
    BOOL (*terminate)(HINSTANCE module, LPCSTR className);
};
constexpr ControlClass Controls[] = {
    {"TarvexfxBld214_Fader_Class", FaderInitialize, FaderTerminate},
    {"TarvexfxBld214_Trackbar_Class", TrackbarInitialize, TrackbarTerminate},
    {"TarvexfxBld214_Spinner_Class", SpinnerInitialize, SpinnerTerminate},
    {"TarvexfxBld214_Static_Class", StaticInitialize, StaticTerminate},
    {"TarvexfxBld214_Envelope_Class", EnvelopeInitialize, EnvelopeTerminate},
};

}  // namespace

std::span<const ClassTableRow> PackClasses() { return Classes; }

const FILTERSETUP* SetupOfEffect(REFCLSID clsid) {
    for (const ClassTableRow& row : Classes)
        if (row.clsid == clsid) return row.setup;
    return nullptr;
}

LPCSTR PackText(UINT id) { return QvGetString2(PlugInLanguage(), id); }

void AttachPack() {
    QvLang_AddStringTable(PlugInLanguage(), PackTexts, TEXT_COUNT, TEXT_FIRST);
    if (IsRunnerProcess()) return;
    for (const ControlClass& control : Controls) control.initialize(PlugInModule(), control.name);
    LogoInitialize(PlugInModule());
}

void DetachPack() {
    if (!IsRunnerProcess()) {
        for (const ControlClass& control : Controls) control.terminate(PlugInModule(), control.name);
        LogoTerminate(PlugInModule());
    }
    QvLang_DestroyStringTables(PlugInLanguage());
}
