#include "plugins/effects/pack.h"

#include "kernel/kernel.h"
#include "kernel/runtime/strings.h"
#include "platform/filters/graph.h"
#include "plugins/effects/filters.h"
#include "plugins/effects/pack_texts.h"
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

constexpr ClassTableRow Classes[] = {
    Effect(DCOffsetSetup, CreateDCOffset),
    Effect(NormalizeSetup, CreateNormalize),
    Effect(ResampleSetup, CreateResample),
    Effect(BitDepthSetup, CreateBitDepth),
    Effect(ChannelConverterSetup, CreateChannelConverter),
    Effect(AutoTrimCropSetup, CreateAutoTrimCrop),
};

}  // namespace

std::span<const ClassTableRow> PackClasses() { return Classes; }

const FILTERSETUP* SetupOfEffect(REFCLSID clsid) {
    for (const ClassTableRow& row : Classes)
        if (row.clsid == clsid) return row.setup;
    return nullptr;
}

LPCSTR PackText(UINT id) { return QvGetString2(PlugInLanguage(), id); }

void AttachPack() { QvLang_AddStringTable(PlugInLanguage(), PackTexts, TEXT_COUNT, TEXT_FIRST); }

void DetachPack() { QvLang_DestroyStringTables(PlugInLanguage()); }
