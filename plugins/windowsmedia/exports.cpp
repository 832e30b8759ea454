#include "plugins/windowsmedia/exports.h"

#include <cstdio>
#include <cstring>
#include <string>

#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/media/windowsmedia/editor.h"
#include "plugins/windowsmedia/index_callback.h"

namespace {

constexpr DWORD PositionsPerPercent = 100;  ///< as callers have always been told

HRESULT WriteMetadata(IWMHeaderInfo& header, const QVASF3_PARAMS& params) {
    HRESULT hr = E_NOTIMPL;
    const std::pair<LPCWSTR, const char*> texts[] = {{u"Title", params.title},
                                                     {u"Author", params.author},
                                                     {u"Copyright", params.copyright},
                                                     {u"Description", params.description},
                                                     {u"Rating", params.rating}};
    for (const auto& [name, text] : texts)
        if (*text) hr = header.SetAttribute(0, name, WMAttribute::Text(ToWide(text)));
    for (LONG i = 0; params.hasCommands && i < params.commandCount; ++i) {
        const QVWMF_COMMAND& command = params.commands[i];
        hr = header.AddScript({command.time * UnitsPerMs, ToWide(command.type), ToWide(command.parameter)});
    }
    for (LONG i = 0; params.hasMarkers && i < params.markerCount; ++i)
        hr = header.AddMarker({params.markers[i].time * UnitsPerMs, ToWide(params.markers[i].name)});
    return hr;
}

/// A film without new texts is still indexed.
void WriteMetadata(LPCSTR path, const QVASF3_PARAMS& params) {
    ComPtr<IWMMetadataEditor> editor;
    if (FAILED(WMCreateEditor(editor.Out())) || FAILED(editor->Open(ToWide(path).c_str()))) return;
    if (WriteMetadata(*editor.As<IWMHeaderInfo>().Get(), params) != E_NOTIMPL) editor->Flush();
}

std::string TimeText(DWORD ms) {
    const DWORD seconds = ms / 1000;
    char text[32];
    std::snprintf(text, sizeof text, "%02u:%02u:%02u.%02u", seconds / 3600, seconds / 60 % 60, seconds % 60,
                  ms / 10 % 100);
    return text;
}

/// A quote in the text would end it.
std::string Quoted(const std::string& text) {
    std::string quoted = "\"";
    for (const char c : text) quoted += c == '"' ? "&quot;" : std::string(1, c);
    return quoted + '"';
}

void AddSeparator(char (&base)[128]) {
    const std::size_t length = std::strlen(base);
    if (EqualNoCase(std::string(base).substr(0, 5), "file:"))
        QvAddSlashToPathName(base, sizeof base);
    else if (!std::string(base).ends_with('/') && length + 1 < sizeof base)
        lstrcat(base, "/");
}

std::string Entry(const QVASF3_ASX_PARAMS& params) {
    std::string text = "<Entry>\r\n";
    const auto add = [&](const char* element, const char* attribute, const std::string& value) {
        text += std::string("    <") + element + ' ' + attribute + " = " + Quoted(value) + " />\r\n";
    };
    if (params.hasDetails && !params.usesMarkers) {
        if (params.start) add("StartTime", "Value", TimeText(params.start));
        if (params.duration) add("Duration", "Value", TimeText(params.duration));
    }
    if (params.hasDetails && params.usesMarkers) {
        if (*params.startMarker) add("StartMarker", "Name", params.startMarker);
        if (*params.endMarker) add("EndMarker", "Name", params.endMarker);
    }
    if (params.hasBanner && params.hasMoreInformation)
        text += "    <Banner href = " + Quoted(params.banner) +
                ">\r\n         <MoreInfo href = " + Quoted(params.moreInformation) + " />\r\n    </Banner>\r\n";
    else if (params.hasBanner)
        add("Banner", "href", params.banner);
    add("Ref", "href", std::string(params.base) + params.fileName);
    return text + "</Entry>\r\n</ASX>\r\n";
}

}  // namespace

HRESULT QvWMF_SaveFile(HWND, LPCSTR, const QVASF3_PARAMS*) { return E_NOTIMPL; }
HRESULT QvWMF_GetFileInfo(LPCSTR, void*) { return E_NOTIMPL; }
void QvWMF_MakeTextFromParams(QVASF3_PARAMS, LPSTR, LONG) {}
BOOL QvWMF_MakeTextFromTemplate(const void*, LPSTR, LONG) { return FALSE; }

HRESULT QvWMF_ReindexFile(LPCSTR path, const QVASF3_PARAMS* params) {
    if (params) WriteMetadata(path, *params);
    IQvEncodeProgress* const progress = params ? params->progress : nullptr;
    bool hasBegun = false;
    return IndexFile(path, [&](DWORD percent) -> HRESULT {
        if (!progress) return S_OK;
        if (!std::exchange(hasBegun, true)) progress->Begin("ReIndexing..", 100);
        return progress->Progress(static_cast<LONG>(percent * PositionsPerPercent));
    });
}

HRESULT QvWMF_SaveASXFile(LPCSTR path, QVASF3_ASX_PARAMS* params) {
    const bool isNew = GetFileAttributes(path) == INVALID_FILE_ATTRIBUTES;
    const UniqueFile file(CreateFile(path, GENERIC_WRITE, 0, nullptr, OPEN_ALWAYS, 0, nullptr));
    if (!file || SeekFile(file.get(), 0, FILE_END) < 0) return QV_E_CREATE;
    AddSeparator(params->base);
    const std::string text = params->flags & QVASX_ONELINE
                                 ? std::string("ASF ") + params->base + params->fileName + "\r\n"
                                 : (isNew ? "<ASX version = \"3.0\">\r\n" : "") + Entry(*params);
    return WriteFile(file.get(), text.data(), static_cast<DWORD>(text.size()), nullptr, nullptr) ? S_OK : QV_E_WRITE;
}
