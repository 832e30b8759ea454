#pragma once

#include "platform/base/types.h"

// Which kernel string says what went wrong, and what was being done.

struct ErrorText {
    HRESULT hr;
    UINT stringId;
};
struct OperationText {
    DWORD operation;
    UINT stringId;
};
struct FaultName {
    DWORD code;
    const char* name;
};

constexpr int ErrorTextCount = 97;
constexpr int OperationTextCount = 43;
constexpr int FaultNameCount = 24;

extern const ErrorText ErrorTexts[ErrorTextCount];
extern const OperationText OperationTexts[OperationTextCount];
extern const FaultName FaultNames[FaultNameCount];
