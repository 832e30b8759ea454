#pragma once

#include "kernel/fileio/plugin_registry.h"

// Plug-ins are loaded when the first of their classes is needed, and stay for the life of the process.

template <PlugInPart Part>
struct PlugInInterface;
template <>
struct PlugInInterface<PlugInPart::Reader> {
    using Type = IQvReadFileClass;
};
template <>
struct PlugInInterface<PlugInPart::Renderer> {
    using Type = IQvRenderFileClass;
};
template <>
struct PlugInInterface<PlugInPart::Editor> {
    using Type = IQvEditFileClass;
};
template <>
struct PlugInInterface<PlugInPart::NetReader> {
    using Type = IQvNetReadFileClass;
};

/// The label of fault reports from plug-in code.
inline constexpr char PlugInPlace[] = "File format plug-in";

/// Every class that the plug-in still has to offer. The reader's failure counts first.
HRESULT LoadPlugInClasses(PlugInRecord& record, IQvFileIOManager* manager);

/// The object of one class, loaded when need be.
HRESULT GetPlugInClass(PlugInRecord& record, PlugInPart part, IQvFileIOManager* manager, REFIID iid, void** out);

template <PlugInPart Part>
HRESULT GetPlugInClass(PlugInRecord& record, IQvFileIOManager* manager, typename PlugInInterface<Part>::Type** out) {
    return GetPlugInClass(record, Part, manager, InterfaceId<typename PlugInInterface<Part>::Type>,
                          reinterpret_cast<void**>(out));
}
