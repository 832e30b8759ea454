#pragma once

#include <atomic>
#include <concepts>
#include <utility>

#include "platform/base/types.h"

// Objects with counted references and several interfaces, written once.

struct IUnknown {
    virtual HRESULT QueryInterface(REFIID iid, void** object) = 0;
    virtual ULONG AddRef() = 0;
    virtual ULONG Release() = 0;

protected:
    // Not virtual: a virtual destructor would take places in the interface's table.
    ~IUnknown() = default;
};

struct IClassFactory : IUnknown {
    virtual HRESULT CreateInstance(IUnknown* outer, REFIID iid, void** object) = 0;
    virtual HRESULT LockServer(BOOL lock) = 0;
};

constexpr IID IID_IUnknown{0x00000000, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};
constexpr IID IID_IClassFactory{0x00000001, 0x0000, 0x0000, {0xC0, 0, 0, 0, 0, 0, 0, 0x46}};

/// The id under which an interface is asked for. Each interface header specialises it beside the interface.
template <typename Interface>
inline constexpr IID InterfaceId{};
template <>
inline constexpr IID InterfaceId<IUnknown> = IID_IUnknown;
template <>
inline constexpr IID InterfaceId<IClassFactory> = IID_IClassFactory;

/// Owns one reference.
template <typename T>
class ComPtr {
public:
    ComPtr() = default;
    ComPtr(std::nullptr_t) {}
    explicit ComPtr(T* object) : object_(object) {  ///< adds a reference
        if (object_) object_->AddRef();
    }
    ComPtr(const ComPtr& other) : ComPtr(other.object_) {}
    ComPtr(ComPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    ~ComPtr() { Reset(); }
    ComPtr& operator=(ComPtr other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    /// Takes over a reference that the caller has.
    static ComPtr Adopt(T* object) {
        ComPtr result;
        result.object_ = object;
        return result;
    }
    void Reset() {
        if (T* old = std::exchange(object_, nullptr)) old->Release();
    }
    T* Detach() { return std::exchange(object_, nullptr); }
    T* Get() const { return object_; }
    T* operator->() const { return object_; }
    explicit operator bool() const { return object_ != nullptr; }

    /// For out arguments: drops what it held.
    T** Out() {
        Reset();
        return &object_;
    }
    void** OutVoid() { return reinterpret_cast<void**>(Out()); }

    template <typename Other>
    ComPtr<Other> As() const {
        ComPtr<Other> result;
        if (object_) object_->QueryInterface(InterfaceId<Other>, result.OutVoid());
        return result;
    }

private:
    T* object_ = nullptr;
};

/// The base of an object with the given interfaces, the first of which stands for its identity.
/// It begins with one reference, which belongs to whoever made it.
template <typename First, typename... More>
class ComObject : public First, public More... {
public:
    ComObject() = default;
    ComObject(const ComObject&) = delete;
    ComObject& operator=(const ComObject&) = delete;

    HRESULT QueryInterface(REFIID iid, void** object) override {
        if (!object) return E_POINTER;
        *object = FindInterface(iid);
        if (!*object) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    ULONG AddRef() override { return ++references_; }
    ULONG Release() override {
        const ULONG left = --references_;
        if (left == 0) delete this;
        return left;
    }

protected:
    virtual ~ComObject() = default;

    /// Objects with further or inherited interfaces extend this.
    virtual void* FindInterface(REFIID iid) {
        if (iid == IID_IUnknown || iid == InterfaceId<First>) return static_cast<First*>(this);
        void* found = nullptr;
        const bool isFurther = ((iid == InterfaceId<More> && (found = static_cast<More*>(this))) || ...);
        return isFurther ? found : nullptr;
    }

private:
    std::atomic<ULONG> references_{1};
};

/// Hands a new object out under the interface asked for; the object is released again when it has none such.
template <typename Object>
HRESULT HandOut(Object* made, REFIID iid, void** out) {
    if (!made) {
        *out = nullptr;
        return E_OUTOFMEMORY;
    }
    const HRESULT hr = made->QueryInterface(iid, out);
    made->Release();
    return hr;
}

/// A factory for objects that are made without arguments.
template <typename Object>
class ClassFactory final : public ComObject<IClassFactory> {
public:
    HRESULT CreateInstance(IUnknown* outer, REFIID iid, void** object) override {
        if (!object) return E_POINTER;
        *object = nullptr;
        if (outer) return CLASS_E_NOAGGREGATION;
        return HandOut(new Object, iid, object);
    }
    HRESULT LockServer(BOOL) override { return S_OK; }
};
