#include "app/conversion/list/media_names.h"

#include <algorithm>
#include <string_view>

#include "app/program.h"
#include "kernel/runtime/path.h"
#include "platform/base/text.h"

/// Readers are found by pieces of their extensions, too: ".a" is one of ".asf".
bool IsNamedForReader(const std::string& path) {
    ComPtr<IQvReadFileClass> reader;
    WCHAR extensions[MAX_PATH]{};
    const std::string extension = path.substr(ExtensionStart(path));
    return !extension.empty() &&
           SUCCEEDED(program.fileIO->FindReaderClassByExt(reader.Out(), ToWide(extension).c_str())) &&
           SUCCEEDED(reader->GetStrings(nullptr, 0, extensions, MAX_PATH, nullptr, 0)) &&
           FoldCase(';' + FromWide(extensions) + ';').find(FoldCase(";*" + extension + ';')) != std::string::npos;
}

bool IsNamedLikeMedia(const std::string& path) {
    constexpr std::string_view Extensions =
        ";.264;.265;.3gp;.aac;.ac3;.aif;.aiff;.amr;.ape;.avi;.caf;.cda;.dav;.divx;.ds2;.dss;.dvf;.flac;.flv;.h264;"
        ".h265;.m2t;.m2ts;.m4v;.mka;.mkv;.msv;.mts;.mxf;.oga;.ogg;.ogv;.opus;.ra;.rm;.rmvb;.tod;.tp;.trp;.ts;.w64;"
        ".wav;.webm;.wtv;.wv;";
    if (IsNamedForReader(path)) return true;
    const std::string extension = path.substr(ExtensionStart(path));
    return !extension.empty() && Extensions.find(';' + FoldCase(extension) + ';') != std::string_view::npos;
}

bool IsAddress(const std::string& path) {
    const std::string address = ReadablePath(path);
    return address.find(":/") < address.find('/');
}

bool IsKeptByDisk(const std::string& name) {
    constexpr std::string_view Names[] = {"$RECYCLE.BIN", "#recycle", "@Recycle", "@eaDir", "lost+found"};
    return std::ranges::any_of(Names, [&](std::string_view known) { return EqualNoCase(name, known); });
}
