#include "kernel/image/xchg_select.h"

#include "kernel/image/xchg_blend.h"
#include "kernel/image/xchg_pixels.h"

namespace {

/// The quality modes 1 to 4 stand for sets of options; everything else comes as the caller chose it.
DWORD EffectiveFlags(DWORD flags) {
    constexpr DWORD Carried = 0x07FFF1F0;
    constexpr DWORD Mode = 0x100 | QVDIB_FLOORBLEND;
    switch (flags & QVDIB_QUALITY) {
        case 1:
            return (flags & Carried) | Mode;
        case 2:
            return (flags & Carried) | Mode | QVDIB_FINEBLEND;
        case 3:
            return (flags & Carried) | Mode | QVDIB_FINEBLEND | QVDIB_INTERPOLATE;
        case 4:
            return (flags & Carried) | Mode | QVDIB_FINEBLEND | QVDIB_INTERPOLATE | QVDIB_WIDE;
        default:
            return flags;
    }
}

}  // namespace

void SetSource(QVXCHGFUNCS& exchange, const BYTE* row, LONGLONG x) {
    const LONGLONG bits = x * BitsPerPixel(exchange.sourceType);
    exchange.source = row + bits / 8;
    exchange.sourceBit = static_cast<LONG>(bits % 8);
}

void SetDestination(QVXCHGFUNCS& exchange, BYTE* row, LONGLONG x) {
    const LONGLONG bits = x * BitsPerPixel(exchange.destinationType);
    exchange.destination = row + bits / 8;
    exchange.destinationBit = static_cast<LONG>(bits % 8);
}

HRESULT QvXCHGGetFunctionPointers(QVPIXELTYPE destinationType, QVPIXELTYPE sourceType, DWORD flags,
                                  QVXCHGFUNCS* exchange, const QVXCHGPARAMS* parameters) {
    *exchange = {};
    if (!IsPixelType(sourceType) || !IsPixelType(destinationType)) return E_INVALIDARG;
    if (parameters && (parameters->operation < 0 || parameters->operation >= BlendOperations)) return E_INVALIDARG;

    flags = EffectiveFlags(flags);
    if (!HasNarrowKernels(sourceType) || !HasNarrowKernels(destinationType)) flags |= QVDIB_WIDE;
    exchange->flags = flags;
    exchange->sourceType = sourceType;
    exchange->destinationType = destinationType;
    exchange->flagByte = (flags >> 16) & 0xFF;

    if (parameters) {
        exchange->parameters = *parameters;
        const BlendKernels blend = BlendKernelsOf(parameters->operation, flags);
        exchange->blendOne = blend.one;
        exchange->blendFour = blend.four;
        exchange->keyMask = blend.keyMask;
        exchange->keySample = blend.keySample;
    }

    const bool narrow = !(flags & QVDIB_WIDE);
    const PixelReaders& readers = ReadersOf(sourceType, narrow, flags & QVDIB_INTERPOLATE);
    exchange->readOne = readers.one;
    exchange->readInterpolated = readers.interpolated;
    exchange->readShrinking = readers.shrinking;
    exchange->readVertical = readers.vertical;
    exchange->readBlock = readers.block;
    exchange->readFour = readers.four;
    const PixelWriters& writers = WritersOf(destinationType, narrow);
    exchange->writeOne = writers.one;
    exchange->writeFour = writers.four;
    return S_OK;
}
