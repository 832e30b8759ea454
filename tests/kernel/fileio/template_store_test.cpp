#include "kernel/fileio/template_store.h"

#include <gtest/gtest.h>

#include <cstring>
#include <stdexcept>

#include "kernel/fileio/render_settings.h"
#include "kernel/runtime/registry.h"
#include "kernel/runtime/results.h"
#include "platform/base/fault.h"
#include "platform/base/text.h"
#include "tests/support/test_folder.h"

namespace {

constexpr CLSID Class{0x12345678, 0x1234, 0x1234, {1, 2, 3, 4, 5, 6, 7, 8}};

constexpr BYTE Strange = 0xEE;

/// Its settings are a name and as many further bytes as the test wants. It crashes over strange ones.
class Renderer final : public ComObject<IQvRenderFileClass> {
public:
    void Set(const std::u16string& name, std::size_t size, BYTE content) {
        settings.assign(size, content);
        std::memcpy(&settings[SavedNameOffset], name.c_str(), (name.size() + 1) * sizeof(WCHAR));
    }
    std::vector<BYTE> settings;

    HRESULT GetClassID(CLSID* clsid) override { return *clsid = Class, S_OK; }
    HRESULT SaveSettings(IStream* stream, BOOL) override {
        return stream->Write(settings.data(), static_cast<ULONG>(settings.size()), nullptr);
    }
    HRESULT LoadSettings(IStream* stream) override {
        ULONG read = 0;
        settings.resize(10000);
        const HRESULT hr = stream->Read(settings.data(), static_cast<ULONG>(settings.size()), &read);
        settings.resize(read);
        if (settings.back() == Strange) throw std::runtime_error("broken");
        return FAILED(hr) ? hr : S_OK;
    }

    HRESULT SetIndex(LONG) override { return E_NOTIMPL; }
    LONG GetIndex() override { return 0; }
    HRESULT SetSite(IQvFileIOManager*) override { return E_NOTIMPL; }
    HRESULT GetSite(IUnknown**) override { return E_NOTIMPL; }
    HRESULT GetStreamType(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetCaps(DWORD*) override { return E_NOTIMPL; }
    HRESULT GetReaderClass(IQvReadFileClass**) override { return E_NOTIMPL; }
    HRESULT GetStrings(LPWSTR, LONG, LPWSTR, LONG, LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT ReservedRenderer1(DWORD_PTR, DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT CreateInstance(IQvRenderFile**, LPCWSTR, LONG, IQvFileStream**) override { return E_NOTIMPL; }
    HRESULT TemplateCount(LONG*) override { return E_NOTIMPL; }
    HRESULT TemplateName(LONG, LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT TemplateDescription(LONG, LPWSTR, LONG) override { return E_NOTIMPL; }
    HRESULT SelectTemplate(LONG) override { return E_NOTIMPL; }
    HRESULT TemplateFlags(LONG, DWORD*) override { return E_NOTIMPL; }
    HRESULT EditSettings(HWND, LONG*) override { return E_NOTIMPL; }
    HRESULT IsDirty() override { return E_NOTIMPL; }
    HRESULT SetDefaultSettings(const QVRENDER_SETTINGS*) override { return E_NOTIMPL; }
    HRESULT GetSettings(QVRENDER_SETTINGS**) override { return E_NOTIMPL; }
    HRESULT SetSettings(const QVRENDER_SETTINGS*) override { return E_NOTIMPL; }
    HRESULT FreeSettings(QVRENDER_SETTINGS*) override { return E_NOTIMPL; }
    LONG PageCount() override { return 0; }
    HRESULT CreatePage(LONG, IPropertyPage**) override { return E_NOTIMPL; }
    HRESULT ReservedRenderer2(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT HasAbout() override { return E_NOTIMPL; }
    HRESULT ShowAbout(HWND) override { return E_NOTIMPL; }
};

class TemplateStore : public testing::Test {
protected:
    TemplateStore() {
        QvRegDeleteKey(HKEY_CURRENT_USER, "Software\\Quorvane\\FileIO\\Templates");
        const UniqueKey key = CreateKey(HKEY_CURRENT_USER, "Software\\Quorvane\\FileIO\\Templates");
        RegSetValueEx(key.get(), "DefLocation", 0, REG_EXPAND_SZ, reinterpret_cast<const BYTE*>(folder.Path().c_str()),
                      static_cast<DWORD>(folder.Path().size() + 1));
    }
    ~TemplateStore() override { renderer->Release(); }

    HRESULT Save(const std::u16string& name, std::size_t size, BYTE content = 0x11) {
        renderer->Set(name, size, content);
        return SaveStoredTemplate(renderer, nullptr);
    }
    std::vector<BYTE> Load(const std::string& name) {
        renderer->settings.clear();
        EXPECT_EQ(LoadStoredTemplate(renderer, nullptr, name), S_OK) << name;
        return renderer->settings;
    }
    std::vector<std::string> Names() {
        std::vector<std::string> names;
        ListStoredTemplates(renderer, &names);
        return names;
    }
    bool HasFile(const std::string& name) const { return folder.Has(BracedGuid(Class) + '/' + name); }

    const TestFolder folder;
    Renderer* renderer = new Renderer;
};

}  // namespace

TEST_F(TemplateStore, LargeTemplatesLieInFilesOfTheirOwn) {
    EXPECT_EQ(Save(u"small", 1024), S_OK);
    EXPECT_FALSE(HasFile("small.qvt"));
    EXPECT_EQ(Save(u"a/b", 1025, 1), S_OK);
    EXPECT_EQ(Save(u"a:b", 5000, 2), S_OK);
    EXPECT_EQ(Save(u"a/b", 2000, 3), S_OK);
    EXPECT_EQ(Names(), (std::vector<std::string>{"small", "a/b", "a:b"}));
    EXPECT_EQ(Load("small").size(), 1024u);
    EXPECT_EQ(Load("a/b").size(), 2000u);
    EXPECT_EQ(Load("a:b").back(), 2);
    EXPECT_TRUE(HasFile("a_b.qvt") && HasFile("a_b 2.qvt"));

    EXPECT_EQ(Save(u"a/b", 600), S_OK);
    EXPECT_FALSE(HasFile("a_b.qvt"));
    EXPECT_EQ(DeleteStoredTemplate(renderer, "a:b"), S_OK);
    EXPECT_FALSE(HasFile("a_b 2.qvt"));
    EXPECT_EQ(Names(), (std::vector<std::string>{"small", "a/b"}));
    EXPECT_EQ(DeleteStoredTemplate(renderer, "never there"), S_OK);
}

TEST_F(TemplateStore, LargeTemplatesMayHaveNamesThatNoFileCanHave) {
    for (const std::u16string& name : {std::u16string(86, u'\u6620'), std::u16string(u"pasted\tname")}) {
        EXPECT_EQ(Save(name, 2000), S_OK) << FromWide(name);
        EXPECT_EQ(Load(FromWide(name)).size(), 2000u);
    }
}

TEST_F(TemplateStore, SettingsWithoutANameStayThoseOfThisWindow) {
    ASSERT_EQ(Save(u"(Untitled)", 600, 1), S_OK);
    const UniqueKey key = OpenKey(HKEY_CURRENT_USER, "Software\\Quorvane\\FileIO\\Templates\\" + BracedGuid(Class));
    const std::vector<BYTE> another(600, 2);
    RegSetValueEx(key.get(), "(Untitled)", 0, REG_BINARY, another.data(), static_cast<DWORD>(another.size()));
    EXPECT_EQ(Load("(Untitled)").back(), 1);
    EXPECT_EQ(Save(u"(Untitled)", 600, 3), S_OK);
    EXPECT_EQ(Load("(Untitled)").back(), 3);
    EXPECT_EQ(DeleteStoredTemplate(renderer, "(Untitled)"), S_OK);
    EXPECT_TRUE(FAILED(LoadStoredTemplate(renderer, nullptr, "(Untitled)")));
}

TEST_F(TemplateStore, SettingsThatCrashTheirWriterFail) {
    ASSERT_EQ(Save(u"of an older version", 600, Strange), S_OK);
    EXPECT_EQ(LoadStoredTemplate(renderer, nullptr, "of an older version"), GuardedFault);
}

TEST_F(TemplateStore, OtherFilesAreNeverDeleted) {
    ASSERT_EQ(Save(u"small", 600), S_OK);
    folder.Write("song.wav", "only copy");
    const std::string path = folder.Path("song.wav");
    const UniqueKey key = OpenKey(HKEY_CURRENT_USER, "Software\\Quorvane\\FileIO\\Templates\\" + BracedGuid(Class));
    RegSetValueEx(key.get(), "small", 0, REG_SZ, reinterpret_cast<const BYTE*>(path.c_str()),
                  static_cast<DWORD>(path.size() + 1));
    EXPECT_EQ(Save(u"small", 2000), S_OK);
    EXPECT_EQ(folder.Read("song.wav"), "only copy");
    RegSetValueEx(key.get(), "small", 0, REG_SZ, reinterpret_cast<const BYTE*>(path.c_str()),
                  static_cast<DWORD>(path.size() + 1));
    EXPECT_EQ(DeleteStoredTemplate(renderer, "small"), S_OK);
    EXPECT_TRUE(folder.Has("song.wav"));
    RegSetValueEx(key.get(), "odd", 0, REG_DWORD, reinterpret_cast<const BYTE*>("1234"), 4);
    EXPECT_TRUE(FAILED(LoadStoredTemplate(renderer, nullptr, "odd")));
}
