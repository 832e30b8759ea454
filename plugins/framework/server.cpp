#include "plugins/framework/server.h"

#include <utility>

#include "kernel/kernel.h"
#include "platform/base/module.h"
#include "platform/base/text.h"

namespace {

constexpr LANGID UserLanguage = 2;

HINSTANCE module = nullptr;
HQVLANG language = nullptr;
}  // namespace

HINSTANCE PlugInModule() { return module; }
HQVLANG PlugInLanguage() { return language; }
std::string PlugInText(UINT id) { return QvGetString(language, id); }
std::u16string WidePlugInText(UINT id) { return ToWide(PlugInText(id)); }

void PutText(const std::u16string& text, LPWSTR out, LONG size) {
    if (out && size > 0) lstrcpynW(out, text.c_str(), size);
}

BOOL AttachPlugIn(HINSTANCE instance, void* reserved) {
    module = instance;
    return KernelMain(instance, DLL_PROCESS_ATTACH, reserved) &&
           SUCCEEDED(QvLang_Open(&language, instance, UserLanguage, 0));
}

BOOL DetachPlugIn(void* reserved) {
    QvLang_Close(std::exchange(language, nullptr));
    return KernelMain(module, DLL_PROCESS_DETACH, reserved);
}

void TakeLanguageFrom(IUnknown* site) {
    ComPtr<IQvFileIOSite> preferences;
    DWORD wanted = 0;
    if (!site || FAILED(site->QueryInterface(InterfaceId<IQvFileIOSite>, preferences.OutVoid()))) return;
    if (preferences->GetProperty(QVSITE_LANGUAGE, &wanted, sizeof wanted) == sizeof wanted)
        QvLang_UpdateKernelLCID(language, static_cast<LANGID>(wanted), 0);
}
