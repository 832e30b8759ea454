#include "app/shell/command_description.h"

#include "app/program.h"

std::string CommandDescription(UINT command) {
    DWORD size = 0;
    const void* text = QvLoadResourceCustom(program.language, MAKEINTRESOURCE(command), "DESCRIPTION", &size);
    return text ? FormatProgramText(static_cast<LPCSTR>(text)) : std::string();
}
