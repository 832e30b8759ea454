#pragma once

#include "platform/base/types.h"

// The dialogs of this plug-in, and their controls.

constexpr UINT VideoDialog = 792;
constexpr UINT AudioDialog = 793;
constexpr UINT StreamingDialog = 794;
constexpr UINT NoticeDialog = 795;
constexpr UINT TwoPassDialog = 1002;

constexpr UINT MoviePicture = 1001;  ///< a bitmap

constexpr int NoticePicture = 1004;
constexpr int NoticeLink = 1014;
constexpr int NoticeCheck = 1024;
