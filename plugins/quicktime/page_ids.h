#pragma once

#include "platform/base/types.h"

// The dialogs of this plug-in, and their controls.

constexpr UINT VideoDialog = 792;
constexpr UINT AudioDialog = 793;
constexpr UINT StreamingDialog = 794;
constexpr UINT NoticeDialog = 795;
constexpr UINT TwoPassBox = 1002;

constexpr UINT MoviePicture = 1001;  ///< a bitmap

constexpr int NoticePicture = 1004;
constexpr int NoticeLink = 1014;
constexpr int NoticeCheck = 1024;

constexpr int ConfigureButton = 1014;  ///< of all pages

constexpr int VideoCheck = 2009;
constexpr int VideoFormatBox = 1001;
constexpr int VideoFormatLabel = 2015;
constexpr int QualityBar = 1003;
constexpr int QualityLabel = 2013;
constexpr int QualityText = 2025;
constexpr int KeyFrameCheck = 1008;
constexpr int KeyFrameEdit = 1009;
constexpr int ControlBox = 1080;
constexpr int ControlLabel = 1013;
constexpr int TargetEdit = 1007;
constexpr int TargetLabel = 1015;
constexpr int PeakEdit = 1010;
constexpr int PeakCheck = 1016;
constexpr int SizeBox = 2017;
constexpr int SizeLabel = 2026;
constexpr int WidthEdit = 2018;
constexpr int WidthLabel = 2020;
constexpr int HeightEdit = 2019;
constexpr int HeightLabel = 2021;
constexpr int RateBox = 2022;
constexpr int RateLabel = 2023;
constexpr int OrderBox = 1078;
constexpr int OrderLabel = 2028;
constexpr int AspectBox = 1079;
constexpr int AspectLabel = 1022;
constexpr int AlphaCheck = 2024;

constexpr int AudioCheck = 2000;
constexpr int AudioFormatBox = 1002;
constexpr int AudioFormatLabel = 1005;
constexpr int SoundRateBox = 2004;
constexpr int SoundRateLabel = 2003;
constexpr int BitsBox = 2005;
constexpr int BitsLabel = 2007;
constexpr int ChannelsBox = 2006;
constexpr int ChannelsLabel = 2008;

constexpr int StreamedCheck = 1017;
constexpr int StyleBox = 1019;
constexpr int StyleLabel = 1020;
constexpr int OptimizeCheck = 1021;
constexpr int NoHintsText = 1023;

constexpr int SourceGraph = 1028;
constexpr int ResultGraph = 1029;
constexpr int IntegralGraph = 1030;
constexpr int DerivativeGraph = 1031;
constexpr int PositionBar = 1032;
constexpr int ZoomBar = 1033;
constexpr int EccentricityBar = 1034;
constexpr int SourceNow = 1040;
constexpr int ResultNow = 1041;
constexpr int ZoomText = 1042;
constexpr int PositionText = 1043;
constexpr int SourceHighest = 1044;
constexpr int SourceLowest = 1045;
constexpr int ResultHighest = 1046;
constexpr int ResultLowest = 1047;
constexpr int EccentricityText = 1048;
