/*
 * Declares the COM interfaces through which property pages and hosts read and change the effects'
 * settings, and the ids they are found by. A shared template base moves a whole settings structure
 * at once. Two further templates add the format query and change notice, one for effects with a
 * single format and one for those whose input and output may differ. The finished interfaces add a
 * getter and setter for single values, and each is tied to its id by a specialisation of
 * InterfaceId. Class ids come from one pattern, from which the id of an effect's page is computed.
 */
#pragma once

#include "platform/com/object.h"
#include "plugins/effects/auto_trim_crop.h"
#include "plugins/effects/bit_depth.h"
#include "plugins/effects/channel_converter.h"
#include "plugins/effects/dc_offset.h"
#include "plugins/effects/normalize.h"
#include "plugins/effects/resample.h"

// How pages and hosts reach the settings of an effect. Values beyond their limits become the nearest one within.

template <typename Params>
struct IEffectParams : IUnknown {
    // The structure travels without a size or version, so caller and effect must be built with the
    // same layout of Params.
    virtual HRESULT GetParams(Params* params) = 0;
    // Hands over all fields together; a caller that wants to change one field this way has to
    // fetch the others with GetParams first, or use the single setter.
    virtual HRESULT SetParams(const Params* params) = 0;
};

/// Of effects whose output is like their input.
template <typename Params>
struct IInPlaceEffectParams : IEffectParams<Params> {
    // No direction is needed, because input and output share the format.
    virtual HRESULT GetFormat(WAVEFORMATEX* format) = 0;
    /// The window gets WM_COMMAND with the id when somebody else changes the effect; 0 takes it out again.
    virtual HRESULT RegisterNotify(HWND window, WORD id) = 0;
};

// For effects whose output format may differ from the input's. It is no substitute for
// IInPlaceEffectParams: GetFormat sits in the same place of the method table but takes one
// argument more.
template <typename Params>
struct ITransformEffectParams : IEffectParams<Params> {
    virtual HRESULT GetFormat(WAVEFORMATEX* format, int direction) = 0;  ///< a PIN_DIRECTION
    virtual HRESULT RegisterNotify(HWND window, WORD id) = 0;
};

// Callers reach these methods by their place in the table: three of IUnknown, two of
// IEffectParams, two of the middle template, then GetMode as the eighth. Inserting or reordering
// methods, here or in a base, breaks callers built earlier unless the interface id changes too.
struct IQvDCOffsetParams : IInPlaceEffectParams<DCOffsetParams> {
    virtual HRESULT GetMode(LONG* value) = 0;
    virtual HRESULT SetMode(LONG value) = 0;
    virtual HRESULT GetOffset8(LONG* value) = 0;
    virtual HRESULT SetOffset8(LONG value) = 0;
    virtual HRESULT GetOffset16(LONG* value) = 0;
    virtual HRESULT SetOffset16(LONG value) = 0;
    virtual HRESULT GetOffset(LONG* value) = 0;
    virtual HRESULT SetOffset(LONG value) = 0;
};

struct IQvNormalizeParams : IInPlaceEffectParams<NormalizeParams> {
    virtual HRESULT GetMode(LONG* value) = 0;
    virtual HRESULT SetMode(LONG value) = 0;
    virtual HRESULT GetLevel(LONG* value) = 0;
    virtual HRESULT SetLevel(LONG value) = 0;
};

// ResampleParams::Limit sets the ranges: rate 2000 to 192000, accuracy 1 to 4, the two switches 0
// or 1. A rate of 1000 thus becomes 2000.
struct IQvResampleParams : ITransformEffectParams<ResampleParams> {
    virtual HRESULT GetRate(LONG* value) = 0;
    virtual HRESULT SetRate(LONG value) = 0;
    // The steps 1 to 4 weigh 2, 9, 25 or 77 source frames for each output frame, so a higher step
    // costs more time and holds back more sound until later frames arrive.
    virtual HRESULT GetAccuracy(LONG* value) = 0;
    virtual HRESULT SetAccuracy(LONG value) = 0;
    // Matters only when the output rate is below the input rate; otherwise ResampleCore sets up no
    // filter.
    virtual HRESULT GetAntiAlias(LONG* value) = 0;
    virtual HRESULT SetAntiAlias(LONG value) = 0;
    // While this is set, the frames pass unchanged and just the rate in the output format differs,
    // so accuracy and anti-aliasing have no effect.
    virtual HRESULT GetRateOnly(LONG* value) = 0;
    virtual HRESULT SetRateOnly(LONG value) = 0;
    virtual HRESULT GetInputRate(LONG* rate) = 0;  ///< 44100 and E_FAIL without an input
};

struct IQvBitDepthParams : ITransformEffectParams<BitDepthParams> {
    virtual HRESULT GetSampleType(LONG* value) = 0;
    virtual HRESULT SetSampleType(LONG value) = 0;
    virtual HRESULT GetDither(LONG* value) = 0;
    virtual HRESULT SetDither(LONG value) = 0;
    virtual HRESULT GetNoiseShaping(LONG* value) = 0;
    virtual HRESULT SetNoiseShaping(LONG value) = 0;
};

struct IQvChannelConverterParams : ITransformEffectParams<ChannelConverterParams> {
    virtual HRESULT GetStereo(LONG* value) = 0;
    virtual HRESULT SetStereo(LONG value) = 0;
    virtual HRESULT GetInvertLeft(LONG* value) = 0;
    virtual HRESULT SetInvertLeft(LONG value) = 0;
    virtual HRESULT GetInvertRight(LONG* value) = 0;
    virtual HRESULT SetInvertRight(LONG value) = 0;
    virtual HRESULT GetNoMix(LONG* value) = 0;
    virtual HRESULT SetNoMix(LONG value) = 0;
    virtual HRESULT GetLeftFromLeft(LONG* value) = 0;
    virtual HRESULT SetLeftFromLeft(LONG value) = 0;
    virtual HRESULT GetLeftFromRight(LONG* value) = 0;
    virtual HRESULT SetLeftFromRight(LONG value) = 0;
    virtual HRESULT GetRightFromLeft(LONG* value) = 0;
    virtual HRESULT SetRightFromLeft(LONG value) = 0;
    virtual HRESULT GetRightFromRight(LONG* value) = 0;
    virtual HRESULT SetRightFromRight(LONG value) = 0;
};

struct IQvAutoTrimCropParams : ITransformEffectParams<AutoTrimCropParams> {
    virtual HRESULT GetFunction(LONG* value) = 0;
    virtual HRESULT SetFunction(LONG value) = 0;
    virtual HRESULT GetFadeIn(LONG* value) = 0;
    virtual HRESULT SetFadeIn(LONG value) = 0;
    virtual HRESULT GetFadeOut(LONG* value) = 0;
    virtual HRESULT SetFadeOut(LONG value) = 0;
    virtual HRESULT GetAttack(LONG* value) = 0;
    virtual HRESULT SetAttack(LONG value) = 0;
    virtual HRESULT GetRelease(LONG* value) = 0;
    virtual HRESULT SetRelease(LONG value) = 0;
    virtual HRESULT GetSilence(LONG* value) = 0;
    virtual HRESULT SetSilence(LONG value) = 0;
    virtual HRESULT GetLength(LONG* value) = 0;
    virtual HRESULT SetLength(LONG value) = 0;
};

// The interface ids differ in their first number alone, so a new interface needs a first number
// that no other here has.
constexpr IID EffectParamsId(DWORD first) {
    return {first, 0xC7A6, 0x4C79, {0x9C, 0xBA, 0x36, 0xFC, 0x56, 0x1A, 0x0D, 0xA5}};
}
// Lets code that knows the interface type get its id at compile time. The templates above get no
// id here, so an effect is asked for its finished interface.
template <>
inline constexpr IID InterfaceId<IQvDCOffsetParams> = EffectParamsId(0x236EEBCF);
template <>
inline constexpr IID InterfaceId<IQvNormalizeParams> = EffectParamsId(0x236EEBDF);
template <>
inline constexpr IID InterfaceId<IQvResampleParams> = EffectParamsId(0x236EEBEF);
template <>
inline constexpr IID InterfaceId<IQvBitDepthParams> = EffectParamsId(0x236EEBFF);
template <>
inline constexpr IID InterfaceId<IQvChannelConverterParams> = EffectParamsId(0x236EEB1F);
template <>
inline constexpr IID InterfaceId<IQvAutoTrimCropParams> = EffectParamsId(0x236EEB2F);

// The effects and their pages.
constexpr CLSID EffectClassId(DWORD first) {
    // The last bytes differ from those of EffectParamsId, which keeps class ids and interface ids
    // apart whatever their first numbers are.
    return {first, 0xC7A6, 0x4C79, {0x9C, 0xBA, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
}
constexpr CLSID CLSID_QvDCOffset = EffectClassId(0x236EEBCC);
constexpr CLSID CLSID_QvNormalize = EffectClassId(0x236EEBDC);
constexpr CLSID CLSID_QvResample = EffectClassId(0x236EEBEC);
constexpr CLSID CLSID_QvBitDepth = EffectClassId(0x236EEBFC);
constexpr CLSID CLSID_QvChannelConverter = EffectClassId(0x236EEB1C);
constexpr CLSID CLSID_QvAutoTrimCrop = EffectClassId(0x236EEB2C);
// Adds one to the first number: the effect 0x236EEBCC has the page 0x236EEBCD. The number after
// each effect's must therefore stay free for its page. The other fields are filled in from the
// pattern, not copied, so the argument has to be an effect id of this family.
constexpr CLSID PageOfEffect(const CLSID& effect) { return EffectClassId(effect.Data1 + 1); }
