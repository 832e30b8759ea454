#pragma once

#include "platform/base/types.h"

// The dialogs of the settings pages, and their controls. Each page counts its own.

constexpr UINT SequenceDialog = 1003;
constexpr UINT MpegDialog = 1004;
constexpr UINT AudioDialog = 1005;
constexpr UINT BitrateDialog = 1006;

// MPEG
constexpr int Mpeg1Button = 1001;
constexpr int Mpeg2Button = 1002;
constexpr int SeparateCheck = 1005;
constexpr int ProfileBox = 1007;
constexpr int LevelBox = 1008;
constexpr int PixelAspectBox = 1009;
constexpr int DisplayAspectBox = 1010;
constexpr int VideoFormatBox = 1011;
constexpr int FrameRateBox = 1012;
constexpr int WidthEdit = 1013;
constexpr int HeightEdit = 1014;
constexpr int SizeBox = 1015;
constexpr int QualityBar = 1034;
constexpr int QualityText = 1041;

// Sequence
constexpr int PFramesEdit = 1000;
constexpr int BFramesEdit = 1001;
constexpr int AllOpenButton = 1002;
constexpr int AllClosedButton = 1003;
constexpr int SomeClosedButton = 1004;
constexpr int SomeClosedEdit = 1006;
constexpr int OneHeaderButton = 1005;
constexpr int AllHeadersButton = 1007;
constexpr int SomeHeadersButton = 1008;
constexpr int SomeHeadersEdit = 1009;

// Audio
constexpr int FrequencyBox = 1009;
constexpr int ModeBox = 1013;
constexpr int AudioRateBox = 1014;

// Bitrate Control
constexpr int ConstantButton = 1015;
constexpr int VariableButton = 1016;
constexpr int AverageModeButton = 1019;
constexpr int ScaleModeButton = 1020;
constexpr int OptimizedModeButton = 1021;
constexpr int AverageVbvCheck = 1023;
constexpr int ScaleVbvCheck = 1025;
constexpr int MaximumBox = 1035;
constexpr int LargestAverageBox = 1036;
constexpr int AverageBox = 1037;
constexpr int SmallestAverageBox = 1038;
constexpr int ScaleText = 1039;
constexpr int ScaleBar = 1040;
