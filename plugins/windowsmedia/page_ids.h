#pragma once

#include "platform/base/types.h"

// The dialogs of the settings pages, and their controls.

constexpr UINT AudioDialog = 791;
constexpr UINT VideoDialog = 792;
constexpr UINT BitrateDialog = 793;
constexpr UINT SummaryDialog = 794;

constexpr int QualityBar = 1003;
constexpr int FormatBox = 1004;
constexpr int AttributesBox = 1005;
constexpr int FramesEdit = 1006;
constexpr int KeyFrameEdit = 1007;
constexpr int QualityText = 1008;
constexpr int SizeBox = 1013;
constexpr int WidthEdit = 1015;
constexpr int HeightEdit = 1016;
constexpr int BufferCheck = 1024;
constexpr int BufferEdit = 1025;

constexpr int ModemCheck = 248;
constexpr int FastModemCheck = 249;
constexpr int IsdnCheck = 250;
constexpr int BroadbandCheck = 251;
constexpr int LanCheck = 252;
constexpr int ModemEdit = 212;
constexpr int FastModemEdit = 213;
constexpr int IsdnEdit = 245;
constexpr int BroadbandEdit = 246;
constexpr int LanEdit = 247;

constexpr int AuthorEdit = 30924;
constexpr int TitleEdit = 30925;
constexpr int DescriptionEdit = 30926;
constexpr int CopyrightEdit = 30927;
constexpr int RatingEdit = 30928;

// The pages of the wizard, in their order, and the window that chooses a template.
constexpr UINT WizardNameDialog = 429;
constexpr UINT WizardRatesDialog = 248;
constexpr UINT WizardBandsDialog = 247;
constexpr UINT WizardNetworkDialog = 249;
constexpr UINT WizardSoundDialog = 106;
constexpr UINT WizardResampleDialog = 452;
constexpr UINT WizardVideoDialog = 796;
constexpr UINT WizardPicturesDialog = 795;
constexpr UINT ChooserDialog = 426;

constexpr int WizardNameEdit = 2027;
constexpr int WizardDescriptionEdit = 2028;
constexpr int ManyRatesButton = 2029;
constexpr int OneRateButton = 2030;
constexpr int FirstNetworkButton = 2031;  ///< and four more
constexpr int ResampleCheck = 2036;
constexpr int ResampleLabel = 2037;
constexpr int ResampleBox = 2038;
constexpr int StoreVideoCheck = 2039;

constexpr int TemplateBox = 303;
constexpr int CustomButton = 304;
constexpr int EditButton = 306;
