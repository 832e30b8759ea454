#include "plugins/windowsmedia/codec_lists.h"

#include "platform/base/text.h"
#include "platform/controls/combo_box.h"

void WmCodec_FillCodecCombo(HWND combo, WMCodecKind kind) {
    SendMessage(combo, CB_RESETCONTENT, 0, 0);
    const ComPtr<IWMCodecInfo> codecs = InstalledCodecs();
    std::u16string name;
    for (DWORD i = 0; SUCCEEDED(codecs->GetCodecName(kind, i, &name)); ++i) {
        WM_STREAM_CONFIG stream;
        codecs->GetCodecFormat(kind, i, 0, &stream, nullptr);
        const LRESULT item = SendMessage(combo, CB_ADDSTRING, 0, FromWide(name).c_str());
        const DWORD data = stream.isSound ? stream.sound.wFormatTag : stream.compression;
        SendMessage(combo, CB_SETITEMDATA, static_cast<WPARAM>(item), static_cast<LPARAM>(data));
    }
}

std::vector<WAVEFORMATEX> WmCodec_FillAudioFormatCombo(HWND combo, WORD tag) {
    SendMessage(combo, CB_RESETCONTENT, 0, 0);
    const ComPtr<IWMCodecInfo> codecs = InstalledCodecs();
    std::vector<WAVEFORMATEX> formats;
    WM_STREAM_CONFIG stream;
    std::u16string text;
    for (DWORD codec = 0; codec < codecs->GetCodecInfoCount(WMCodecKind::Sound); ++codec)
        for (DWORD i = 0; SUCCEEDED(codecs->GetCodecFormat(WMCodecKind::Sound, codec, i, &stream, &text)); ++i) {
            if (stream.sound.wFormatTag != tag) continue;
            formats.push_back(stream.sound);
            SendMessage(combo, CB_ADDSTRING, 0, FromWide(text).c_str());
        }
    return formats;
}
