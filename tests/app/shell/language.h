#pragma once

#include <gtest/gtest.h>

#include "app/program.h"
#include "app/program_texts.h"
#include "platform/base/module.h"

// The program's texts, for what shows them.

inline void OpenLanguage() {
    ASSERT_EQ(QvLang_Open(&program.language, GetModuleHandle(nullptr), 0x409, 0), S_OK);
    QvLang_AddStringTable(program.language, ProgramTexts(), PROGRAMTEXT_COUNT, FIRST_PROGRAMTEXT);
}

inline void CloseLanguage() {
    QvLang_DestroyStringTables(program.language);
    QvLang_Close(program.language);
}
