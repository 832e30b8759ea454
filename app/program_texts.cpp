#include "app/program_texts.h"

#include <array>

namespace {

struct Text {
    UINT id;
    LPCSTR text;
};

constexpr Text Texts[] = {
    {1004, "File %s could not be opened."},
    {1063, "Alt+"},
    {1065, "Back"},
    {1066, "Caps Lock"},
    {1067, "Ctrl+"},
    {1068, "Delete"},
    {1069, "Down"},
    {1070, "End"},
    {1071, "Enter"},
    {1072, "Esc"},
    {1073, "Home"},
    {1074, "Insert"},
    {1076, "Num *"},
    {1077, "Page Down"},
    {1078, "Page Up"},
    {1080, "Right"},
    {1081, "Scroll Lock"},
    {1082, "Shift+"},
    {1083, "Space"},
    {1084, "Tab"},
    {1085, "Unknown!"},
    {1086, "Up"},
    {1088, "Left"},
    {1089, "Num 0"},
    {1090, "Num 1"},
    {1091, "Num 2"},
    {1092, "Num 3"},
    {1093, "Num 4"},
    {1094, "Num 5"},
    {1095, "Num 6"},
    {1096, "Num 7"},
    {1097, "Num 8"},
    {1098, "Num 9"},
    {1099, "Num Del"},
    {1100, "Num /"},
    {1101, "Num Lock"},
    {1102, "Num -"},
    {1103, "Num +"},

    {1115, "Cancelled: $.3z Seconds"},
    {1116, "Complete: $.3z Seconds"},
    {1117, "Failed: $.3z Seconds"},
    {1122, "Quorvane Tarvex"},
    {1127,
     "The file %s is a DirectX Plug-In that supports self registration. %s can automatically register this plug-in for "
     "use in all DirectX compatible applications.\n\nWould you like to register it now (click No to un-register)?"},
    {1128, "The DirectX Plug-In %s failed to register properly. (%.08lXh)"},
    {1129, "The DirectX Plug-In %s failed to unregister properly. (%.08lXh)"},
    {1130,
     "The file %s is a binary file that does not support self registration and is most likely not a DirectX Plug-In."},
    {1133, "9999.9 Megabytes Free"},
    {1146, "None of the files dropped on Tarvex could be opened."},
    {1147,
     "A background operation is currently in progress.\n\n$(AppName) cannot shut down until this operation is complete "
     "or cancelled.\n\nWould you like to cancel this operation?"},
    {1185, "Opening %s"},
    {1196, "Files to Convert"},

    {1200, "Name"},
    {1201, "Order"},
    {1202, "Status"},
    {1203, "Size"},
    {1204, "Length"},
    {1205, "Modified"},
    {1206, "Path"},
    {1207, "Type"},
    {1208, "Avg. Total Data Rate"},
    {1209, "Sample Rate"},
    {1210, "Bit-Depth"},
    {1211, "Channels"},
    {1212, "Avg. Audio Data Rate"},
    {1213, "Audio Format"},
    {1214, "Frame Rate"},
    {1215, "Field Order"},
    {1216, "Alpha"},
    {1217, "Pixel Aspect"},
    {1218, "Frame Size"},
    {1219, "Color Depth"},
    {1220, "Avg. Video Data Rate"},
    {1221, "Video Format"},

    {1231, "%s: %s$, $.3f fps$, %s$, Alpha = %s$, Field Order = %s"},
    {1242, "Offline Media File"},
    {1247, "%s: %s$, Alpha = %s$, Field Order = %s"},
    {1248, "%s File"},
    {1249, ""},
    {1250, "Pending"},
    {1251, "%d%% Converted"},
    {1252, "%d%% Scanned"},
    {1253, "Complete"},
    {1254, "Error"},
    {1255, "Error Converting"},
    {1262, "An error occurred while attempting to explore '%s'"},

    {1463, "Title/Song"},
    {1464, "Engineer"},
    {1465, "Copyright"},
    {1466, "Artist"},
    {1467, "Album"},
    {1468, "Track"},
    {1469, "Year"},
    {1470, "Comment"},
    {1471, "Genre"},
    {1472, "Rating"},
    {1473, "Organization"},
    {1474, "Location"},
    {1475, "Web address"},
    {1476, "Archival location"},
    {1477, "Commissioned"},
    {1478, "Cropped"},
    {1479, "Dimensions"},
    {1480, "Digitization Time"},
    {1481, "Dots per inch"},
    {1482, "Keywords"},
    {1483, "Lightness"},
    {1484, "Medium"},
    {1485, "Palette setting"},
    {1486, "Product"},
    {1487, "Software used"},
    {1488, "Sharpness"},
    {1489, "SMPTE time code"},
    {1490, "Source form"},
    {1491, "Technician"},
    {1492, "Text length (ms)"},
    {1493, "Sound Scheme Title"},
    {1494, "Track versioning (e.g. remix info)"},
    {1495, "<Unknown Type>"},
    {1496, "No associated player for this file."},
};

constexpr auto Table = [] {
    std::array<LPCSTR, PROGRAMTEXT_COUNT> table;
    table.fill("");
    for (const Text& row : Texts) table[row.id - FIRST_PROGRAMTEXT] = row.text;
    return table;
}();

}  // namespace

const LPCSTR* ProgramTexts() { return Table.data(); }
