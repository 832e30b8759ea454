#include "kernel/image/xchg_blend.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "kernel/image/fixed.h"

namespace {

/// The 16-bit working form and its half of the parameters. Mixing rounds towards minus infinity.
struct Wide {
    using Pixel = QVRGBA16;
    using Channel = WORD;
    static constexpr LONG Full = 65535;
    static constexpr LONG Steps = 65536;

    explicit Wide(const QVXCHGFUNCS& exchange)
        : key(exchange.parameters.key),
          threshold(exchange.parameters.threshold),
          factor(exchange.parameters.factor),
          secondFactor(exchange.parameters.secondFactor),
          table(exchange.table16) {}

    static Pixel& Slot(QVXCHGFUNCS* exchange, int index) { return exchange->pixels[index].wide; }
    static LONG Mix(LONGLONG from, LONGLONG to, LONG share) {
        return static_cast<LONG>(from + ((to - from) * share >> 16));
    }

    Pixel key;
    LONG threshold, factor, secondFactor;
    const Channel* table;
};

/// The 8-bit working form. Mixing rounds towards zero.
struct Narrow {
    using Pixel = QVRGBA;
    using Channel = BYTE;
    static constexpr LONG Full = 255;
    static constexpr LONG Steps = 256;

    explicit Narrow(const QVXCHGFUNCS& exchange)
        : key(exchange.parameters.key8),
          threshold(exchange.parameters.threshold8),
          factor(exchange.parameters.factor8),
          secondFactor(exchange.parameters.secondFactor8),
          table(exchange.table8) {}

    static Pixel& Slot(QVXCHGFUNCS* exchange, int index) { return exchange->pixels[index].narrow; }
    static LONG Mix(LONG from, LONG to, LONG share) { return from + (to - from) * share / 256; }

    Pixel key;
    LONG threshold, factor, secondFactor;
    const Channel* table;
};

template <class Form>
typename Form::Channel Limited(LONGLONG value) {
    return static_cast<typename Form::Channel>(std::clamp<LONGLONG>(value, 0, Form::Full));
}

template <class Form, class Change>
void ChangeColour(typename Form::Pixel& a, const typename Form::Pixel& b, const typename Form::Pixel& key,
                  Change change) {
    a.blue = Limited<Form>(change(a.blue, b.blue, key.blue));
    a.green = Limited<Form>(change(a.green, b.green, key.green));
    a.red = Limited<Form>(change(a.red, b.red, key.red));
}

template <class Form, class Change>
void ChangeAll(typename Form::Pixel& a, const typename Form::Pixel& b, Change change) {
    const auto withoutKey = [&](LONG ofA, LONG ofB, LONG) { return change(ofA, ofB); };
    ChangeColour<Form>(a, b, {}, withoutKey);
    a.alpha = Limited<Form>(change(a.alpha, b.alpha));
}

template <class Form>
bool IsKeyColoured(const typename Form::Pixel& pixel, const Form& form) {
    return std::abs(pixel.red - form.key.red) + std::abs(pixel.green - form.key.green) +
               std::abs(pixel.blue - form.key.blue) <=
           form.threshold;
}

template <class Pixel>
LONG Brightest(const Pixel& pixel) {
    return std::max({pixel.blue, pixel.green, pixel.red});
}

template <class Form>
void SetGrey(typename Form::Pixel& pixel, LONG value, const Form& form) {
    const auto grey = static_cast<typename Form::Channel>(value);
    pixel.blue = pixel.green = pixel.red = form.table ? form.table[grey] : grey;
}

// ---- The operations: `a` becomes the combination of `a` and `b`

template <class Form>
void Copy(typename Form::Pixel& a, const typename Form::Pixel& b, const Form&) {
    a = b;
}

template <class Form>
void MixByAlpha(typename Form::Pixel& a, const typename Form::Pixel& b, const Form&) {
    ChangeAll<Form>(a, b, [&](LONG ofA, LONG ofB) { return Form::Mix(ofA, ofB, b.alpha); });
}

/// `b` holds colours that are already multiplied by their alpha.
template <class Form>
void LayOver(typename Form::Pixel& a, const typename Form::Pixel& b, const Form&) {
    ChangeAll<Form>(a, b,
                    [&](LONGLONG ofA, LONGLONG ofB) { return ofA * (Form::Steps - b.alpha) / Form::Steps + ofB; });
}

template <class Form>
void MixByFactor(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    ChangeAll<Form>(a, b, [&](LONG ofA, LONG ofB) { return Form::Mix(ofA, ofB, form.factor); });
}

template <class Form>
void CopyUnlessKey(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    if (!IsKeyColoured(b, form)) a = b;
}

template <class Form>
void MixUnlessKey(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    if (!IsKeyColoured(b, form)) MixByFactor(a, b, form);
}

/// The key area of `b` throws its shadows on `a`.
template <class Form>
void MixWithShadow(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    if (!IsKeyColoured(b, form)) return MixByFactor(a, b, form);
    const LONGLONG brightness = Brightest(b) + 1;
    ChangeColour<Form>(a, b, {}, [&](LONG ofA, LONG, LONG) {
        return Form::Mix(ofA, static_cast<LONG>(ofA * brightness / Form::Full), form.secondFactor);
    });
}

template <class Form>
void TransferBrightness(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    if (IsKeyColoured(b, form)) return;
    const LONGLONG brightnessOfA = Brightest(a) + 1, brightnessOfB = Brightest(b) + 1;
    ChangeColour<Form>(a, b, {}, [&](LONG ofA, LONG ofB, LONG) {
        return Form::Mix(ofB, Limited<Form>(ofA * brightnessOfA / brightnessOfB), form.secondFactor);
    });
}

template <class Form>
void Difference(typename Form::Pixel& a, const typename Form::Pixel& b, const Form&) {
    ChangeAll<Form>(a, b, [](LONG ofA, LONG ofB) { return std::abs(ofA - ofB); });
}

template <class Form>
void Tint(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    ChangeColour<Form>(a, b, form.key, [&](LONG, LONG ofB, LONG key) { return Form::Mix(ofB, key, form.factor); });
}

template <class Form>
void MixInverse(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    ChangeAll<Form>(a, b, [&](LONG ofA, LONG ofB) { return Form::Mix(ofA, Form::Full - ofB, form.factor); });
}

template <class Form>
void MixGrey(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    const auto grey = static_cast<typename Form::Channel>((LONG{b.red} + b.green + b.blue) / 3);
    MixByFactor(a, {grey, grey, grey, b.alpha}, form);
}

template <class Form>
void OffsetByKey(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    ChangeColour<Form>(a, b, form.key, [&](LONGLONG ofA, LONG ofB, LONG key) {
        return ofB + ofA - key + (key - ofA) * b.alpha / Form::Steps;
    });
}

template <class Form>
void DistanceMatte(typename Form::Pixel& a, const typename Form::Pixel&, const Form& form) {
    const double blue = a.blue - form.key.blue, green = a.green - form.key.green, red = a.red - form.key.red;
    SetGrey(a, static_cast<LONG>(std::sqrt((blue * blue + green * green + red * red) / 3)), form);
}

/// Black below the second factor, white from the threshold's width above it.
template <class Form>
void BrightnessRamp(typename Form::Pixel& a, const typename Form::Pixel&, const Form& form) {
    const LONGLONG above = LONGLONG{a.blue} + a.green + a.red - 3 * form.secondFactor;
    const LONGLONG width = LONGLONG{3} * form.threshold;
    LONG value = 0;
    if (above >= 0) value = above >= width ? Form::Full : static_cast<LONG>(above * Form::Full / width);
    SetGrey(a, value, form);
}

template <class Form>
void Add(typename Form::Pixel& a, const typename Form::Pixel& b, const Form& form) {
    ChangeAll<Form>(a, b, [&](LONGLONG ofA, LONGLONG ofB) { return ofA + ofB * form.factor / Form::Steps; });
}

template <class Form>
void Keep(typename Form::Pixel&, const typename Form::Pixel&, const Form&) {}

/// All four bytes at once with 4 bits each: quick and coarse.
void MixNibbles(QVRGBA& a, const QVRGBA& b, const Narrow& form) {
    const DWORD share = static_cast<DWORD>(form.factor) >> 4;
    DWORD first, second;
    std::memcpy(&first, &a, sizeof first);
    std::memcpy(&second, &b, sizeof second);
    first = (first >> 4 & 0x0F0F0F0F) * (15 - share) + (second >> 4 & 0x0F0F0F0F) * share;
    std::memcpy(&a, &first, sizeof first);
}

void MixRoundingDown(QVRGBA& a, const QVRGBA& b, const Narrow& form) {
    ChangeAll<Narrow>(a, b, [&](LONG ofA, LONG ofB) { return ofA + ((ofB - ofA) * form.factor >> 8); });
}

// ---- The kernels, made from those

template <class Form, auto Operation>
void One(QVXCHGFUNCS* exchange) {
    Operation(Form::Slot(exchange, 0), Form::Slot(exchange, 1), Form(*exchange));
}

template <class Form, auto Operation>
void Four(QVXCHGFUNCS* first, QVXCHGFUNCS* second) {
    const Form form(*second);
    for (int i = 0; i < 4; ++i) Operation(Form::Slot(first, i), Form::Slot(second, i), form);
}

template <class Form>
void KeyMask(QVXCHGFUNCS* exchange) {
    constexpr auto Full = static_cast<typename Form::Channel>(Form::Full);
    const bool isKey = IsKeyColoured(Form::Slot(exchange, 1), Form(*exchange));
    Form::Slot(exchange, 0) = isKey ? typename Form::Pixel{} : typename Form::Pixel{Full, Full, 0, 0};
}

/// Samples between the four pixels of a block, but never mixes a key-coloured one with others.
template <class Form>
void KeySample(QVXCHGFUNCS* exchange) {
    const Form form(*exchange);
    auto& pixel = Form::Slot(exchange, 0);
    for (int i = 0; i < 4; ++i) {
        if (!IsKeyColoured(Form::Slot(exchange, i), form)) continue;
        pixel = Form::Slot(exchange, i);
        return;
    }
    const auto right = Form::Slot(exchange, 1), below = Form::Slot(exchange, 2), belowRight = Form::Slot(exchange, 3);
    const BilinearWeights weights(exchange->fractionX, exchange->fractionY);
    const auto mix = [&](auto channel) {
        return static_cast<typename Form::Channel>(
            weights.Mix(pixel.*channel, right.*channel, below.*channel, belowRight.*channel));
    };
    using Pixel = typename Form::Pixel;
    pixel = {mix(&Pixel::blue), mix(&Pixel::green), mix(&Pixel::red), mix(&Pixel::alpha)};
}

template <class Form, auto Operation>
constexpr BlendKernels Both = {One<Form, Operation>, Four<Form, Operation>, nullptr, nullptr};
template <class Form, auto Operation>
constexpr BlendKernels Keyed = {One<Form, Operation>, Four<Form, Operation>, KeyMask<Form>, KeySample<Form>};
// The mattes have no form for four pixels.
template <class Form, auto Operation>
constexpr BlendKernels Matte = {One<Form, Operation>, Four<Form, Keep<Form>>, nullptr, nullptr};

template <class Form>
constexpr BlendKernels Operations[BlendOperations] = {
    Both<Form, Copy<Form>>,           Both<Form, MixByAlpha<Form>>,
    Both<Form, LayOver<Form>>,        Both<Form, MixByFactor<Form>>,
    Keyed<Form, CopyUnlessKey<Form>>, Keyed<Form, MixUnlessKey<Form>>,
    Both<Form, MixWithShadow<Form>>,  Both<Form, TransferBrightness<Form>>,
    Both<Form, Difference<Form>>,     Both<Form, Copy<Form>>,
    Both<Form, Copy<Form>>,           Both<Form, Tint<Form>>,
    Both<Form, MixInverse<Form>>,     Both<Form, MixGrey<Form>>,
    Both<Form, OffsetByKey<Form>>,    Matte<Form, DistanceMatte<Form>>,
    Both<Form, Keep<Form>>,           Matte<Form, BrightnessRamp<Form>>,
    Both<Form, Keep<Form>>,           Both<Form, Add<Form>>,
};

}  // namespace

BlendKernels BlendKernelsOf(LONG operation, DWORD flags) {
    if (flags & QVDIB_WIDE) return Operations<Wide>[operation];
    if (operation != BlendMix) return Operations<Narrow>[operation];

    const bool fine = flags & QVDIB_FINEBLEND;
    if (!(flags & QVDIB_FLOORBLEND)) return fine ? Operations<Narrow>[BlendMix] : Both<Narrow, MixNibbles>;
    return {One<Narrow, MixRoundingDown>, fine ? Four<Narrow, MixRoundingDown> : Four<Narrow, MixNibbles>, nullptr,
            nullptr};
}
