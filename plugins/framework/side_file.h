#pragma once

#include <string>
#include <vector>

#include "plugins/framework/summary_rows.h"

// Markers and texts for formats that can't hold them: a RIFF file beside the media file, named after it.

/// clip.mpg.qvl, or clip.qvl without `append`.
std::string QvMetadata_MakeSidecarPath(const std::string& media, bool append);
/// Into the side file, which goes away when there is nothing to say, or into the media file itself.
HRESULT QvMetadata_Write(const std::string& media, bool keepOldChunks, bool sideFile, DWORD sampleRate,
                         IQvSummaryInfo* summary);
bool QvMetadata_IsSidecarOf(const std::string& media, const std::string& sideFile);
HRESULT QvMetadata_ReadCuePoints(HANDLE file, DWORD sampleRate, std::vector<MarkerRow>* markers);
HRESULT QvMetadata_ReadInfoList(HANDLE file, std::vector<TextRow>* texts);
/// Names another media file as the one that the side file belongs to.
HRESULT QvMetadata_SetOwner(const std::string& sideFile, const std::string& media);

constexpr DWORD QVMETADATA_TEXTS = 1;
constexpr DWORD QVMETADATA_MARKERS = 4;
/// Writes what the mask asks for, when the summary has any of it. An old side file of the media file goes away first.
HRESULT QvMetadata_WriteMasked(const std::string& media, bool sideFile, DWORD sampleRate, IQvSummaryInfo* summary,
                               DWORD mask);
HRESULT QvMetadata_RemoveMarkers(const std::string& media);
HRESULT QvMetadata_HasMarkers(const std::string& media);
