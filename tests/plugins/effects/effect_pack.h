#pragma once

#include <gtest/gtest.h>

#include "plugins/effects/effect_filter.h"

/// The pack, as its module holds it.
class EffectPack : public testing::Test {
protected:
    static void SetUpTestSuite() { AttachPack(); }
    static void TearDownTestSuite() { DetachPack(); }

    template <typename Interface>
    static ComPtr<Interface> Make(REFCLSID clsid) {
        ComPtr<IClassFactory> factory;
        ComPtr<Interface> made;
        EXPECT_EQ(GetTableClass(PackClasses(), clsid, IID_IClassFactory, factory.OutVoid()), S_OK);
        EXPECT_EQ(factory->CreateInstance(nullptr, InterfaceId<Interface>, made.OutVoid()), S_OK);
        return made;
    }
};
