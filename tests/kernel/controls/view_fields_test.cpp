#include "kernel/controls/view_fields.h"

#include <gmock/gmock.h>

#include <cstdint>
#include <cstring>
#include <string>
#include <vector>

#include "platform/window/dialog.h"
#include "platform/window/headless.h"

namespace {

struct Settings {
    char name[8] = "Sea";
    std::int8_t gain = -1;
    std::uint8_t depth = 255;
    std::uint8_t flags[2] = {0, 4};
    std::uint32_t rate = 44100;
    std::int32_t isOn = 1;
    float pan = 0.5f;
    double tempo = 120;
    std::int64_t low = -5000000000;
    std::uint64_t high = 5000000000;
    std::uint16_t code = 0xBEEF;
    std::int32_t fancy = 3;
};

LONG FancyText(void* userData, LPSTR text, LONG length, void* field, LONG, UINT message) {
    EXPECT_EQ(userData, &FancyText);
    auto& value = *static_cast<std::int32_t*>(field);
    if (message == WM_GETTEXT)
        return std::snprintf(text, static_cast<std::size_t>(length), "%s", std::string(value, '*').c_str());
    value = length;
    return 1;
}

const _qvviewfield Fields[] = {
    {"Name", offsetof(Settings, name), 8, QVVF_TEXT, nullptr, nullptr},
    {"Gain", offsetof(Settings, gain), 1, QVVF_SIGNED, nullptr, nullptr},
    {"Depth", offsetof(Settings, depth), 1, QVVF_UNSIGNED, nullptr, nullptr},
    {"Bit 10", offsetof(Settings, flags), 10, QVVF_BIT, nullptr, nullptr},
    {"No bit 1", offsetof(Settings, flags), 1, QVVF_NOTBIT, nullptr, nullptr},
    {"Rate", offsetof(Settings, rate), 4, QVVF_UNSIGNED, nullptr, nullptr},
    {"On", offsetof(Settings, isOn), 4, QVVF_BOOLEAN, nullptr, nullptr},
    {"Off", offsetof(Settings, isOn), 4, QVVF_NOTBOOLEAN, nullptr, nullptr},
    {"Pan", offsetof(Settings, pan), 4, QVVF_FLOAT, nullptr, nullptr},
    {"Tempo", offsetof(Settings, tempo), 8, QVVF_DOUBLE, nullptr, nullptr},
    {"Low", offsetof(Settings, low), 8, QVVF_SIGNED64, nullptr, nullptr},
    {"High", offsetof(Settings, high), 8, QVVF_UNSIGNED64, nullptr, nullptr},
    {"Code", offsetof(Settings, code), 2, QVVF_HEX, nullptr, nullptr},
    {"Fancy", offsetof(Settings, fancy), 4, QVVF_CUSTOM, FancyText, reinterpret_cast<void*>(&FancyText)},
    {"Fixed", offsetof(Settings, rate), 4, QVVF_UNSIGNED | QVVF_READONLY, nullptr, nullptr},
};
constexpr LONG FieldCount = std::size(Fields);

std::string TextOfField(const Settings& settings, const _qvviewfield& field, LONG size = 64) {
    std::string text(64, '#');
    const LONG length = QvViewGetFieldText(text.data(), size, &settings, &field);
    EXPECT_EQ(text.find('#', static_cast<std::size_t>(length)), static_cast<std::size_t>(length) + 1);
    return text.substr(0, static_cast<std::size_t>(length));
}

}  // namespace

TEST(ViewFields, AreWrittenAndReadAsTexts) {
    const struct {
        int field;
        const char* shown;
        const char* typed;
        LONG changes;
        const char* then;
    } rows[] = {{0, "Sea", "abcdefghij", 1, "abcdefg"},
                {0, "Sea", "Sea", 0, "Sea"},
                {1, "-1", "-128", 1, "-128"},
                {1, "-1", "255", 0, "-1"},
                {2, "255", "7", 1, "7"},
                {3, "TRUE", "no", 1, "FALSE"},
                {4, "TRUE", "false", 1, "FALSE"},
                {5, "44,100", "48,000", 1, "48,000"},
                {6, "TRUE", "  yes", 0, "TRUE"},
                {6, "TRUE", "maybe", 0, "TRUE"},
                {6, "TRUE", "", 0, "TRUE"},
                {7, "FALSE", "Yes", 1, "TRUE"},
                {8, "0.50000000", "0.25", 1, "0.25000000"},
                {9, "120.00000000", "120", 0, "120.00000000"},
                {10, "-5,000,000,000", "-6000000000", 1, "-6,000,000,000"},
                {11, "5,000,000,000", "1", 1, "1"},
                {12, "BEEF", "c0de", 1, "C0DE"},
                {13, "***", "four", 1, "****"}};
    for (const auto& row : rows) {
        SCOPED_TRACE(row.typed);
        Settings settings;
        const _qvviewfield& field = Fields[row.field];
        EXPECT_EQ(TextOfField(settings, field), row.shown);
        EXPECT_EQ(QvViewSetFieldText(&settings, &field, row.typed), row.changes);
        EXPECT_EQ(TextOfField(settings, field), row.then);
    }
}

TEST(ViewFields, NeverLeaveTheirRoom) {
    for (WORD type = 0; type <= 14; ++type)
        for (const DWORD size : {0u, 1u, 2u, 3u, 4u, 8u, 16u}) {
            BYTE record[32];
            std::memset(record, 0x55, sizeof record);
            const _qvviewfield field{"", 8, size, type, nullptr, nullptr};
            QvViewSetFieldText(record, &field, "1234567890123456789");
            const DWORD taken = type == QVVF_BIT || type == QVVF_NOTBIT ? 3 : size;
            std::memset(record + 8, 0x55, taken);
            EXPECT_THAT(record, testing::Each(0x55)) << type << " " << size;
        }
    const Settings settings;
    for (const _qvviewfield& field : Fields) {
        char text[4] = {'#', '#', '#', '#'};
        QvViewGetFieldText(text, 3, &settings, &field);
        EXPECT_EQ(text[3], '#') << field.label;
    }
}

TEST(ViewFields, AreEditedInTheirDialog) {
    user::StartHeadless();
    Settings settings;
    const Settings defaults;
    user::Key(VK_DOWN);
    user::Key(VK_F2);
    user::Key(VK_HOME);
    user::Key(VK_END, {VK_SHIFT});
    user::Type("-7");
    user::Then([] { user::SavePicture(GetActiveWindow(), "fields"); });
    user::Key(VK_RETURN);
    for (int i = 0; i < 4; ++i) user::Key(VK_DOWN);
    user::Type("96000");
    user::Key(VK_TAB);
    user::Then([] { SendMessage(GetActiveWindow(), WM_COMMAND, IDOK, 0); });
    EXPECT_EQ(
        QvViewField_DialogBoxEx(nullptr, Fields, FieldCount, &settings, &defaults, "All fields", nullptr, nullptr),
        IDOK);
    EXPECT_EQ(settings.gain, -7);
    EXPECT_EQ(settings.rate, 96000u);

    const HWND dialog =
        QvViewField_ShowDialog(nullptr, Fields, FieldCount, &settings, nullptr, "All fields", nullptr, nullptr);
    ASSERT_NE(dialog, nullptr);
    user::ServeMessages();
    SendMessage(dialog, WM_CLOSE, 0, 0);
    EXPECT_FALSE(IsWindow(dialog));
}

TEST(ViewFields, FillListsAndCheckLists) {
    user::StartHeadless();
    const HWND parent =
        CreateWindow("Static", "", WS_POPUP | WS_VISIBLE, 100, 100, 400, 300, nullptr, nullptr, nullptr, nullptr);
    std::vector<Settings> records(3);
    tQVLIST* list = nullptr;
    QvList_CreateExZ(&list, 0, 0, 8, 0, 0, 0, 0);
    for (Settings& record : records) {
        const void* const item = &record;
        QvList_InsertList(list, list->count, &item, 1);
    }
    _spreadcol columns[] = {{.width = 120, .flags = QVSPCOL_LEFT, .title = 0, .value = 0},
                            {.width = 120, .flags = QVSPCOL_LEFT | QVSPCOL_EDITABLE, .title = 5, .value = 5}};
    const RECT upper{10, 10, 390, 120}, lower{10, 130, 390, 280};
    const HWND grid = QvListView_Create(parent, &upper, 1, list, Fields, columns, "Name\0Rate", 2);
    QVSPREADQUERY query{.row = 1, .column = 1, .text = "8000"};
    SendMessage(grid, QVSPM_SETCELLTEXTEX, 0, &query);
    EXPECT_EQ(records[1].rate, 8000u);
    EXPECT_EQ(SendMessage(grid, QVSPM_GETROWCOUNT, 0, 0), 3);

    const HWND checks = QvCheckList_Create(parent, &lower, 2, records.data(), Fields + 3, 5);
    query = {.row = 3, .column = 0, .text = "0"};
    SendMessage(checks, QVSPM_SETCELLTEXTEX, 0, &query);
    EXPECT_EQ(records[0].isOn, 0);
    user::ServeMessages();
    user::SavePicture(parent, "field_lists");
    DestroyWindow(parent);
    QvList_Destroy(list);
}
