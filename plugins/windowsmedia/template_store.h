#pragma once

#include "kernel/runtime/list.h"
#include "platform/media/wave_format.h"
#include "platform/window/window.h"
#include "plugins/windowsmedia/encoding_records.h"

// Streaming templates in the registry, for programs that load this library alone. Those of the "System" key come with
// it; users have theirs below "Custom".

constexpr DWORD QVWMFLIST_EDITABLE = 2;
constexpr DWORD QVWMFLIST_AUDIOONLY = 4;

constexpr DWORD QVWMFINFO_NAME = 1;
constexpr DWORD QVWMFINFO_DESCRIPTION = 2;
constexpr DWORD QVWMFINFO_DETAILS = 4;

/// Texts are global blocks.
struct QVWMF_TEMPLATE_ITEM {
    GUID id;
    DWORD hasVideo;
    DWORD isEditable;
    DWORD isLocked;
    LPSTR name;
    LPSTR description;
    LPSTR further;
};

struct QVFIND_TEMPLATE {
    DWORD hasSound;
    DWORD hasPictures;
    DWORD bandwidth;  ///< 1, 2, 4, 16 or 32
    DWORD soundKind;
    DWORD pictureKind;
};

extern "C" {
BOOL QvWMF_Initialize(HINSTANCE module);
void QvWMF_Terminate();
/// The caller frees the global block.
HRESULT QvWMF_GetTemplateData(const GUID* id, void** block, DWORD* size);
HRESULT QvWMF_RestoreTemplateData(const void* block, DWORD size);
HRESULT QvWMF_DoesTemplateExist(const void* block, DWORD size);
LONG QvWMF_GetResampleRate(const GUID* id);  ///< -1 when the template has none
/// The caller frees the global block.
HRESULT QvWMF_GetTemplateWfx(const GUID* id, WAVEFORMATEX** format);
BOOL QvWMF_IsWMA(const GUID* id);
HRESULT QvWMF_GetTemplateInfo(const GUID* id, QVASF3_TEMPLATE_INFO* information, DWORD flags);
HRESULT QvWMF_GetMatchingTemplate(const QVFIND_TEMPLATE* wanted, GUID* id);
HRESULT QvWMF_GetTemplateList(tQVLIST* list, DWORD flags);
HRESULT QvWMF_GetTemplateListEx(tQVLIST** list, DWORD flags);
HRESULT QvWMF_FreeTemplateList(tQVLIST* list);
HRESULT QvWMF_FreeTemplateListEx(tQVLIST** list);
HRESULT QvWMF_FillTemplatesCombo(HWND combo, BOOL withSystem, BOOL withCustom, BOOL editableOnly);
HRESULT QvWMF_FreeTemplatesCombo(HWND combo);
GUID QvWMF_GetTemplatesComboUUID(HWND combo, LONG index);
}
