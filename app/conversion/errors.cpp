#include "app/conversion/errors.h"

#include <cctype>

#include "kernel/runtime/errors.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

void Convert_AddErrorTexts() {
    static constexpr QVERRORROW Rows[] = {
        {CONVERT_E_SOURCECHANGED, "\n\nThe file was changed while it was converted."},
        {CONVERT_E_EFFECTFORMAT, "\n\nAn effect of the script can't work on the sound of this file."},
        {CONVERT_E_PATHTOOLONG, "\n\nThe path of the file is too long. Choose a shorter name or another folder."},
        {QV_E_NORENDERER, "\n\nFiles of this type can't keep their format. Choose another one below \"File format\"."},
        {QV_E_SAMPLES, "\n\nA part of the file is missing or damaged. Copy or download it again."},
        {CONVERT_E_PROTECTED, "\n\nThe file is protected. Files that need a licence can't be converted."},
        {CONVERT_E_FOLDERGONE, "\n\nThe folder for the results is gone. Was its disk removed?"},
        {CONVERT_E_NOTHINGWANTED,
         "\n\nThe template includes neither audio nor video. Choose one of them in its settings."},
        {CONVERT_E_FATFULL,
         "\n\nThe disk is full, or the film is too large for it: disks formatted with FAT hold no files above 4 GB."},
        {CONVERT_E_NOFORMAT, "\n\nThe format that the script converts to isn't installed."},
        {CONVERT_E_READFORWARD,
         "\n\nFiles can't be converted straight from places that only the file manager reads, such as a phone, a "
         "server or an archive. Copy them to a disk first."},
        {CONVERT_E_UNFINISHED,
         "\n\nThe file isn't complete. If it is still being copied or recorded, add it again when that is done."},
        {CONVERT_E_INUSE, "\n\nAnother program is using the file. Close it there, and add it again."},
        {CONVERT_E_FILEMISSING, "\n\nThe film keeps its pictures or sound in another file."},
        {CONVERT_E_SEVERALFILES, "\n\nThe details name each of them and its reason."},
    };
    static const HRESULT added = QvErrorHandler_AddErrorTable(Rows, std::size(Rows));
    static_cast<void>(added);
}

/// The texts begin with line breaks.
std::string Convert_ErrorText(HRESULT error) {
    const char* text = QvErrorHandler_GetHresultString(error);
    while (text && *text) {
        int length = 0;
        const char32_t character = DecodeCharacter(text, &length);
        if (character > 0x7F || std::isalnum(static_cast<int>(character))) return text;
        text += length;
    }
    return {};
}

/// Editing programs keep a film to themselves, also those of other computers that share the disk.
HRESULT Convert_OpenFailure(const std::string& source) {
    const UniqueFile file(
        CreateFile(source.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    return !file && GetLastError() == ERROR_SHARING_VIOLATION ? CONVERT_E_INUSE : QV_E_OPEN;
}
