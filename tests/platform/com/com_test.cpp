#include "platform/com/com.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/base/registry.h"
#include "platform/base/text.h"
#include "platform/com/stream.h"
#include "tests/platform/com/class_module/class_module.h"

namespace {

constexpr GUID Sample{0x0123ABCD, 0x4567, 0x89EF, {0x10, 0x32, 0x54, 0x76, 0x98, 0xBA, 0xDC, 0xFE}};
constexpr LPCWSTR SampleText = u"{0123ABCD-4567-89EF-1032-547698BADCFE}";

void Register(REFCLSID clsid, const char* module) {
    WCHAR id[39];
    StringFromGUID2(clsid, id, std::size(id));
    const std::string key = "CLSID\\" + FromWide(id) + "\\InprocServer32";
    ASSERT_EQ(RegSetValue(HKEY_CLASSES_ROOT, key.c_str(), REG_SZ, module, 0), 0);
}

HRESULT Create(REFCLSID clsid, REFIID iid, bool* made) {
    void* object = &object;  // must not stay
    const HRESULT hr = CoCreateInstance(clsid, nullptr, CLSCTX_ALL, iid, &object);
    *made = object != nullptr;
    if (*made) static_cast<IUnknown*>(object)->Release();
    return hr;
}

}  // namespace

TEST(GuidText, HasOneFormAndReadsEitherCase) {
    WCHAR text[39];
    EXPECT_EQ(StringFromGUID2(Sample, text, 38), 0);
    EXPECT_EQ(StringFromGUID2(Sample, text, 39), 39);
    EXPECT_EQ(std::u16string(text), SampleText);
    CLSID read;
    EXPECT_EQ(CLSIDFromString(SampleText, &read), S_OK);
    EXPECT_TRUE(read == Sample);
    EXPECT_EQ(CLSIDFromString(u"{0123abcd-4567-89ef-1032-547698badcfe}", &read), S_OK);
    EXPECT_TRUE(read == Sample);
    for (const LPCWSTR broken :
         {u"", u"0123abcd-4567-89ef-1032-547698badcfe", u"{0123abcd-4567-89ef-1032-547698badcfg}",
          u"{0123abcd-4567-89ef-1032-547698badcfe} ", u"{0123abcd_4567-89ef-1032-547698badcfe}"}) {
        read = Sample;
        EXPECT_TRUE(FAILED(CLSIDFromString(broken, &read))) << FromWide(broken);
        EXPECT_TRUE(read == GUID_NULL);
    }
}

TEST(CreateInstance, TellsFailuresApart) {
    CLSID missing = Sample, broken = Sample, foreign = Sample;
    missing.Data1 = 1, broken.Data1 = 2, foreign.Data1 = 3;
    Register(CLSID_ModuleObject, "libtest_class_module.so");
    Register(broken, "no_such_module.so");
    Register(foreign, "libtest_class_module.so");
    const struct {
        CLSID clsid;
        IID iid;
        HRESULT hr;
    } cases[] = {{CLSID_ModuleObject, IID_IPersist, S_OK},
                 {CLSID_ModuleObject, IID_IStream, E_NOINTERFACE},
                 {missing, IID_IPersist, REGDB_E_CLASSNOTREG},
                 {broken, IID_IPersist, MakeHresult(0x80070000 | ERROR_MOD_NOT_FOUND)},
                 {foreign, IID_IPersist, CLASS_E_CLASSNOTAVAILABLE}};
    for (const auto& [clsid, iid, hr] : cases) {
        bool made;
        EXPECT_EQ(Create(clsid, iid, &made), hr) << clsid.Data1;
        EXPECT_EQ(made, hr == S_OK);
    }
}

TEST(CreateInstance, TakesTheProgramsOwnModuleWhereAnotherVersionHasRegisteredOne) {
    Register(CLSID_ModuleObject, "C:\\another version\\libtest_class_module.so");
    bool made;
    EXPECT_EQ(Create(CLSID_ModuleObject, IID_IPersist, &made), S_OK);
}

TEST(CreateInstance, PrefersClassesOfTheLayer) {
    class Object final : public ComObject<IPersist> {
    public:
        HRESULT GetClassID(CLSID* clsid) override {
            *clsid = Sample;
            return S_OK;
        }
    };
    Register(Sample, "no_such_module.so");
    const auto factory = ComPtr<IClassFactory>::Adopt(new ClassFactory<Object>);
    RegisterLayerClass(Sample, factory.Get());
    ComPtr<IPersist> object;
    ASSERT_EQ(CoCreateInstance(Sample, nullptr, CLSCTX_INPROC_SERVER, IID_IPersist, object.OutVoid()), S_OK);
    ComPtr<IPersist> outer;
    EXPECT_EQ(CoCreateInstance(Sample, object.Get(), CLSCTX_INPROC_SERVER, IID_IPersist, outer.OutVoid()),
              CLASS_E_NOAGGREGATION);
    EXPECT_FALSE(outer);
}
