#include <gmock/gmock.h>

#include <cstring>
#include <random>

#include "kernel/fxchain/filter_presets.h"
#include "kernel/fxchain/fx_packages.h"
#include "kernel/fxchain/graph_persistence.h"
#include "kernel/fxchain/streams.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "tests/kernel/fxchain/test_effects.h"
#include "tests/support/test_folder.h"

namespace {

ComPtr<IQvAudioGraph> NewGraph(std::initializer_list<CLSID> effects) {
    RegisterTestEffects();
    ComPtr<IQvAudioGraph> graph;
    QvAudio_CreateGraphObject(graph.Out());
    graph->InitNew();
    for (const CLSID& clsid : effects) EXPECT_EQ(graph->AddPlugIn(clsid, u"Adder", nullptr), S_OK);
    return graph;
}

std::vector<ComPtr<IQvFilterWrapper>> EffectsOf(IQvAudioGraph* graph) {
    std::vector<ComPtr<IQvFilterWrapper>> all;
    ComPtr<IQvEnumFilterWrappers> list;
    graph->EnumPlugIns(list.Out());
    for (ComPtr<IQvFilterWrapper> next; list->Next(1, next.Out(), nullptr) == S_OK;) all.push_back(next);
    return all;
}

ComPtr<IPersistStream> SettingsOf(const ComPtr<IQvFilterWrapper>& wrapper) {
    ComPtr<IPersistStream> settings;
    EXPECT_EQ(wrapper->QueryPlugIn(IID_IPersistStream, settings.OutVoid()), S_OK);
    return settings;
}

int Setting(const ComPtr<IQvFilterWrapper>& wrapper) {
    ComPtr<IStream> stream;
    CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    SettingsOf(wrapper)->Save(stream.Get(), FALSE);
    int value = -1;
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    stream->Read(&value, sizeof value, nullptr);
    return value;
}

void SetSetting(const ComPtr<IQvFilterWrapper>& wrapper, int value) {
    ComPtr<IStream> stream;
    CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    stream->Write(&value, sizeof value, nullptr);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    SettingsOf(wrapper)->Load(stream.Get());
}

std::vector<BYTE> BytesOf(IQvAudioGraph* graph) {
    void* block = nullptr;
    DWORD size = 0;
    EXPECT_EQ(QvGraph_SaveToMem(graph, &block, &size), S_OK);
    const UniqueGlobal<> owned(block);
    return {static_cast<BYTE*>(block), static_cast<BYTE*>(block) + size};
}

HRESULT Read(std::vector<BYTE> bytes, ComPtr<IQvAudioGraph>& graph) {
    const UniqueGlobal<> block(GlobalAlloc(GMEM_FIXED, bytes.size()));
    std::memcpy(block.get(), bytes.data(), bytes.size());
    return QvGraph_CreateFromMem(graph.Out(), block.get(), 0, FALSE);
}

TEST(EffectChainStream, ComesBackAsItWas) {
    const auto graph = NewGraph({AddOneClass, MonoClass});
    const auto effects = EffectsOf(graph.Get());
    SetSetting(effects[0], 7);
    effects[1]->SetBypass(TRUE);
    graph->SetProperty(QVGRAPHPROPERTY_NAME, u"Louder");
    const std::vector<BYTE> bytes = BytesOf(graph.Get());
    ULONGLONG size = 0;
    EXPECT_EQ(graph->GetSizeMax(&size), S_OK);
    EXPECT_EQ(bytes.size(), size + 20);

    ComPtr<IQvAudioGraph> read;
    ASSERT_EQ(Read(bytes, read), S_OK);
    const auto again = EffectsOf(read.Get());
    ASSERT_EQ(again.size(), 2u);
    EXPECT_EQ(Setting(again[0]), 7);
    EXPECT_EQ(again[0]->IsBypassed(), S_FALSE);
    EXPECT_EQ(again[1]->IsBypassed(), S_OK);
    EXPECT_EQ(BytesOf(read.Get()), bytes);
    char name[32];
    const UniqueGlobal<> block(GlobalAlloc(GMEM_FIXED, bytes.size()));
    std::memcpy(block.get(), bytes.data(), bytes.size());
    EXPECT_EQ(QvGraph_GetNameFromMem(block.get(), 0, name, sizeof name), S_OK);
    EXPECT_STREQ(name, "Louder");
}

TEST(EffectChainStream, WithoutAnEffectThatIsntInstalled) {
    const auto graph = NewGraph({AddOneClass, MonoClass});
    std::vector<BYTE> bytes = BytesOf(graph.Get());
    // The class stands in the entry, and once more in the record of its settings.
    for (std::size_t i = 0; i + sizeof(CLSID) <= bytes.size(); ++i)
        if (std::memcmp(&bytes[i], &AddOneClass, sizeof(CLSID)) == 0)
            std::memcpy(&bytes[i], &MissingClass, sizeof(CLSID));
    ComPtr<IQvAudioGraph> read;
    EXPECT_EQ(Read(bytes, read), QV_E_NOPLUGIN);
    ComPtr<IStream> stream;
    CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    stream->Write(bytes.data() + 20, static_cast<ULONG>(bytes.size() - 20), nullptr);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    QvAudio_CreateGraphObject(read.Out());
    read->SetFailOnLoadError(FALSE);
    EXPECT_EQ(read->Load(stream.Get()), S_OK);
    EXPECT_EQ(EffectsOf(read.Get()).size(), 1u);
}

TEST(EffectChainStream, SurvivesDamage) {
    const std::vector<BYTE> whole = BytesOf(NewGraph({AddOneClass, MonoClass, HalfRateClass}).Get());
    std::mt19937 random(1);
    int refused = 0;
    for (int i = 0; i < 3000; ++i) {
        std::vector<BYTE> bytes = whole;
        for (unsigned change = random() % 4; change <= 3; ++change)
            bytes[random() % bytes.size()] =
                std::array<BYTE, 4>{0, 0x7F, 0xFF, static_cast<BYTE>(random())}[random() % 4];
        if (random() % 3 == 0) bytes.resize(4 + random() % (bytes.size() - 4));
        ComPtr<IQvAudioGraph> read;
        refused += FAILED(Read(bytes, read));
        if (read) read->Connect();
    }
    EXPECT_GT(refused, 500);
}

TEST(EffectPresets, KeepSettingsUnderNames) {
    const auto graph = NewGraph({HalfRateClass});
    const auto effect = EffectsOf(graph.Get())[0];
    int count = 0, current = 0;
    EXPECT_EQ(effect->GetCurrentPreset(&current), S_FALSE);
    SetSetting(effect, 30);
    EXPECT_EQ(effect->SavePreset(u"a:b"), S_OK);
    SetSetting(effect, 40);
    EXPECT_EQ(effect->SavePreset(u"a?b"), S_OK);
    EXPECT_EQ(effect->SavePreset(u"(Untitled)"), E_ACCESSDENIED);
    EXPECT_EQ(effect->GetPresetCount(&count), S_OK);
    ASSERT_EQ(count, 2);
    WCHAR name[16];
    EXPECT_EQ(effect->GetPresetName(0, name, 16), S_OK);
    EXPECT_EQ(std::u16string_view(name), u"a:b");
    EXPECT_EQ(effect->SelectPreset(0), S_OK);
    EXPECT_EQ(Setting(effect), 30);
    EXPECT_EQ(effect->SelectPreset(2), S_FALSE);
    EXPECT_EQ(effect->DeletePreset(u"a:b"), S_OK);
    EXPECT_EQ(effect->GetPresetCount(&count), S_OK);
    EXPECT_EQ(count, 1);
}

TEST(EffectPackages, KeepWholeChains) {
    const auto graph = NewGraph({AddOneClass, MonoClass, AddOneClass, AddOneClass});  // more than the registry keeps
    SetSetting(EffectsOf(graph.Get())[0], 9);
    TestFolder folder;
    EXPECT_EQ(FXPackage_SetDefaultSavePath(folder.Path("new\\sounds").c_str()), S_OK);
    tQVFXPACKAGEINFO package{GUID_NULL, "Voice: loud", 3, 1};
    ASSERT_EQ(FXPackage_SavePackage(graph.Get(), &package), S_OK);
    char place[MAX_PATH];
    EXPECT_EQ(FXPackage_BuildPath(package.id, place), S_OK);
    EXPECT_THAT(place, testing::StartsWith(folder.Path("new\\sounds\\")));
    EXPECT_TRUE(IsFolder(place));
    EXPECT_NE(package.id, GUID_NULL);
    lstrcpyn(package.name, "voice? LOUD", sizeof package.name);  // the same file
    EXPECT_EQ(FXPackage_RenamePackage(&package), S_OK);
    lstrcpyn(package.name, "Speech", sizeof package.name);
    EXPECT_EQ(FXPackage_RenamePackage(&package), S_OK);

    ComPtr<IQvFXPackageEnum> list;
    tQVFXPACKAGEINFO found[3]{};
    ULONG count = 0;
    ASSERT_EQ(FXPackage_CreateEnumerator(list.Out()), S_OK);
    EXPECT_EQ(list->Next(3, found, &count), S_OK);
    ASSERT_EQ(count, 1u);
    EXPECT_STREQ(found[0].name, "Speech");
    EXPECT_EQ(found[0].type, 3u);

    const auto other = NewGraph({MonoClass});
    ASSERT_EQ(FXPackage_LoadPackage(other.Get(), found, TRUE, FALSE), S_OK);
    ASSERT_EQ(EffectsOf(other.Get()).size(), 4u);
    EXPECT_EQ(Setting(EffectsOf(other.Get())[0]), 9);

    const char damaged[] = "no chain";
    ASSERT_EQ(FXPackage_SavePackageData(damaged, sizeof damaged, &package, ".dat"), S_OK);
    EXPECT_TRUE(FAILED(FXPackage_LoadPackage(other.Get(), &package, TRUE, FALSE)));
    EXPECT_EQ(EffectsOf(other.Get()).size(), 4u) << "as it was before";
    EXPECT_EQ(FXPackage_DeletePackage(package.id), S_OK);
    EXPECT_EQ(FXPackage_DeletePackage(package.id), S_FALSE);
}

std::string ReadText(IStream& stream, ULONG bytes, HRESULT expected) {
    std::string text(bytes, '-');
    ULONG read = 0;
    EXPECT_EQ(stream.Read(text.data(), bytes, &read), expected);
    text.resize(read);
    return text;
}

TEST(EffectStreams, ShowAPartOfAnother) {
    char block[] = "0123456789abcdef";
    ComPtr<IQvWindowStream> window;
    ASSERT_EQ(MakeWindowStream(block, 16, 16, window.Out()), S_OK);
    window->SetWindow(TRUE, FALSE, 4, 6);
    ULONGLONG position = 0;
    EXPECT_EQ(window->Seek(0, STREAM_SEEK_SET, &position), S_OK);
    EXPECT_EQ(window->Seek(-1, STREAM_SEEK_CUR, nullptr), STG_E_INVALIDFUNCTION);
    EXPECT_EQ(ReadText(*window.Get(), 8, S_FALSE), "456789");
    EXPECT_EQ(window->Seek(7, STREAM_SEEK_SET, nullptr), STG_E_INVALIDFUNCTION);
    window->SetMode(WINDOWMODE_ZEROS);
    window->Seek(0, STREAM_SEEK_SET, nullptr);
    EXPECT_EQ(ReadText(*window.Get(), 8, S_OK), std::string("456789\0\0", 8));
    EXPECT_EQ(window->Seek(0, STREAM_SEEK_END, &position), S_OK);
    EXPECT_EQ(position, 6u);
}

TEST(EffectStreams, FillABlockAndAFile) {
    char block[9] = "ab......";
    ComPtr<IStream> stream;
    ULONG written = 0;
    ASSERT_EQ(MakeBlockStream(block, 8, 2, stream.Out()), S_OK);
    EXPECT_EQ(stream->Seek(5, STREAM_SEEK_SET, nullptr), S_OK);
    EXPECT_EQ(stream->Write("wxyz", 4, &written), S_OK);
    EXPECT_EQ(written, 3u);
    EXPECT_EQ(std::string_view(block, 8), std::string_view("ab\0\0\0wxy", 8));

    TestFolder folder;
    const UniqueFile file(
        CreateFile(folder.Path("chains").c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr));
    constexpr char damaged[] = "\x08\0\0\0no chain";  // it doesn't hide the next
    constexpr DWORD damagedBytes = sizeof damaged - 1;
    DWORD size = 0;
    EXPECT_EQ(QvGraph_SaveToFile(NewGraph({AddOneClass}).Get(), file.get(), &size), S_OK);
    EXPECT_TRUE(WriteFile(file.get(), damaged, damagedBytes, nullptr, nullptr));
    EXPECT_EQ(QvGraph_SaveToFile(NewGraph({MonoClass}).Get(), file.get(), &size), S_OK);
    ASSERT_EQ(MakeHandleStream(file.get(), stream.Out()), S_OK);
    ULONGLONG end = 0;
    EXPECT_EQ(stream->Seek(0, STREAM_SEEK_END, &end), S_OK);
    EXPECT_EQ(end, size * 2 + damagedBytes);
    SeekFile(file.get(), 0, FILE_BEGIN);
    for (const CLSID& clsid : {AddOneClass, GUID_NULL, MonoClass}) {
        ComPtr<IQvAudioGraph> graph;
        CLSID found{};
        const HRESULT hr = QvGraph_CreateFromFile(graph.Out(), file.get());
        EXPECT_EQ(SUCCEEDED(hr), clsid != GUID_NULL);
        if (graph) EffectsOf(graph.Get())[0]->GetCLSID(&found);
        EXPECT_EQ(found, clsid);
    }
}

}  // namespace
