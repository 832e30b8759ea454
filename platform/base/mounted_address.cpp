#include "platform/base/mounted_address.h"

#include <gio/gio.h>

#include "platform/base/session_bus.h"

namespace {

/// The address of the file itself that a file manager lists under "Recent" or in the trash.
std::optional<std::string> ListedFile(const std::string& address) {
    GFile* const entry = g_file_new_for_uri(address.c_str());
    GFileInfo* const info =
        g_file_query_info(entry, G_FILE_ATTRIBUTE_STANDARD_TARGET_URI, G_FILE_QUERY_INFO_NONE, nullptr, nullptr);
    const char* const target =
        info ? g_file_info_get_attribute_string(info, G_FILE_ATTRIBUTE_STANDARD_TARGET_URI) : nullptr;
    const std::optional<std::string> file = target ? std::optional<std::string>(target) : std::nullopt;
    if (info) g_object_unref(info);
    g_object_unref(entry);
    return file;
}

}  // namespace

std::optional<std::string> MountedPath(const std::string& address) {
    // Other addresses may lead into the internet, and aren't asked about what they hold.
    const bool isListed = address.starts_with("recent:") || address.starts_with("trash:");
    const std::string file = isListed ? ListedFile(address).value_or(address) : address;
    GFile* const place = g_file_new_for_uri(file.c_str());
    char* const path = g_file_get_path(place);
    const std::optional<std::string> mounted = path ? std::optional<std::string>(path) : std::nullopt;
    g_free(path);
    g_object_unref(place);
    return mounted;
}

std::optional<std::string> MountedByKde(const std::string& address) {
    constexpr int LongestWait = 5'000;
    if (address.starts_with("http")) return std::nullopt;
    GDBusConnection* const session = ConnectToSessionBus();
    if (!session) return std::nullopt;
    GVariant* const answer =
        g_dbus_connection_call_sync(session, "org.kde.KIOFuse", "/org/kde/KIOFuse", "org.kde.KIOFuse.VFS", "mountUrl",
                                    g_variant_new("(s)", address.c_str()), G_VARIANT_TYPE("(s)"),
                                    G_DBUS_CALL_FLAGS_NONE, LongestWait, nullptr, nullptr);
    g_object_unref(session);
    if (!answer) return std::nullopt;
    const char* path = nullptr;
    g_variant_get(answer, "(&s)", &path);
    const std::string mounted = path;
    g_variant_unref(answer);
    return mounted;
}
