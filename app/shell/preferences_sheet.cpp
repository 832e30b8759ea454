#include "app/shell/preferences_sheet.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>

#include "app/shell/commands/keyboard_map.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/skin/skin.h"
#include "kernel/controls/spinner.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/locale.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "platform/controls/property_sheet.h"

namespace {

constexpr UINT GeneralDialog = 69;
constexpr UINT InternalDialog = 70;
constexpr UINT TextGeneral = 1154;
constexpr UINT TextNoLanguageFiles = 1156;
constexpr UINT TextAskRestart = 1157;
constexpr UINT TextPreferences = 1160;
constexpr UINT TextInternal = 1161;
constexpr UINT TextLanguageNotSupported = 1019;

constexpr int LanguageList = 40010;
constexpr int FieldsGrid = 40015;
constexpr int RecentCheck = 40019;
constexpr int RecentEdit = 40020;
constexpr int RecentSpinner = 40021;
constexpr int DefaultsButton = 40022;
constexpr int LongestRecentList = 9;

constexpr DWORD GeneralHelp[] = {FieldsGrid,    64150, RecentCheck,    64200, RecentEdit, 64200,
                                 RecentSpinner, 64200, DefaultsButton, 7,     0};
constexpr DWORD InternalHelp[] = {FieldsGrid, 64250, 0};

struct Language {
    UINT name;
    const char* code;
};
/// In the order of the list; the preferences know a language by its place.
constexpr std::array Languages{Language{1012, "NONE"}, Language{1013, "ENU"}, Language{1014, "FRA"},
                               Language{1015, "DEU"},  Language{1016, "ESP"}, Language{1017, "ITA"},
                               Language{1018, "JPN"}};
constexpr LONG English = 1, Japanese = 6;

template <typename Member>
_qvviewfield Choice(LPCSTR label, Member Preferences::*member, WORD kind) {
    const Preferences record;
    const auto offset = reinterpret_cast<const char*>(&(record.*member)) - reinterpret_cast<const char*>(&record);
    return {label, static_cast<DWORD>(offset), sizeof(Member), kind};
}

/// What all pages share.
struct Sheet {
    Preferences working;
    Preferences* live;
    bool isChanged = false;
    bool isPlaced = false;
    std::vector<_qvviewfield> choices{
        Choice("Automatically open last project on startup", &Preferences::reopensLastScript, QVVF_BOOLEAN),
        Choice("Show logo splash screen on startup", &Preferences::hidesSplash, QVVF_NOTBOOLEAN),
        Choice("Use background processing", &Preferences::followsActivation, QVVF_BOOLEAN),
        Choice("Remove completed files after converting", &Preferences::removesConverted, QVVF_BOOLEAN)};
    std::vector<_qvviewfield> fields = Prefs_ViewFields();
    const Preferences defaults{};
};

Sheet& SheetOf(HWND page) { return *reinterpret_cast<Sheet*>(GetWindowLong(page, DWL_USER)); }

void NoteChanged(HWND page) {
    SheetOf(page).isChanged = true;
    PropSheet_Changed(GetParent(page), page);
}

void Redraw(HWND page) { SendDlgItemMessage(page, FieldsGrid, QVSPM_REDRAWCELLS, QVSPREAD_ALL, QVSPREAD_ALL); }

/// A grid comes to stand where the dialog has kept room for it, also in the order of Tab.
template <typename Create>
void PutGrid(HWND page, Create create) {
    const HWND room = GetDlgItem(page, FieldsGrid);
    RECT place;
    QvGetWindowRectInParent(room, &place);
    const HWND grid = create(place);
    SetWindowPos(grid, room, 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE | SWP_NOACTIVATE);
    DestroyWindow(room);
}

void InitPage(HWND page, LPARAM lParam) {
    SetWindowLong(page, DWL_USER, reinterpret_cast<const PROPSHEETPAGE*>(lParam)->lParam);
    QvSetEditCtrlFont(page, QvGetUIFont(QVFONT_UI));
    if (!std::exchange(SheetOf(page).isPlaced, true))
        QvWndCenter(GetParent(page), nullptr, nullptr, QVCENTER_PARENT | QVCENTER_ONETHIRD);
}

void ShowHelp(const HELPINFO& help, const DWORD* table) {
    QvHelp_ContextPopupHelp(QVHELP_WINHELP, static_cast<HWND>(help.hItemHandle), 0, help.iCtrlId, table, nullptr);
}

// ---- Languages

LONG FindLanguage(const char* code) {
    const auto found =
        std::ranges::find_if(Languages, [&](const Language& each) { return !std::strcmp(each.code, code); });
    return found == Languages.end() ? 0 : static_cast<LONG>(found - Languages.begin());
}

bool HasLanguageFile(const char* code) {
    return QvDoesFileExist((ModulePath(program.instance) + '.' + code).c_str()) != FALSE;
}

void Restart() {
    program.restarts = true;
    PostMessage(program.frame, WM_CLOSE, 0, 0);
}

/// False when the program can't speak it, or the user thinks better of it.
bool ChangeLanguage(LONG index) {
    const Language& language = Languages[static_cast<std::size_t>(index)];
    const LPCSTR name = ProgramText(language.name);
    if (index > English && !HasLanguageFile(language.code)) {
        QvMsgBoxId(program.language, nullptr, MB_ICONINFORMATION, TextNoLanguageFiles, name);
        return false;
    }
    if (index == Japanese && !Locale_HasJapanese()) {
        if (QvMsgBoxId(program.language, nullptr, MB_OKCANCEL | MB_ICONSTOP, TextLanguageNotSupported, name, name) !=
            IDOK)
            return false;
        QvSetLangID(language.code);
        Restart();
        return true;
    }
    QvSetLangID(language.code);
    if (QvMsgBoxId(program.language, nullptr, MB_YESNO | MB_ICONSTOP, TextAskRestart) == IDYES) Restart();
    return true;
}

void ShowLanguages(HWND page) {
    const HWND list = GetDlgItem(page, LanguageList);
    SendMessage(list, CB_RESETCONTENT, 0, 0);
    for (const Language& language : Languages) SendMessage(list, CB_ADDSTRING, 0, ProgramText(language.name));
    SendMessage(list, CB_SETCURSEL, static_cast<WPARAM>(FindLanguage(SheetOf(page).working.languageTag)), 0);
}

void ChooseLanguage(HWND page) {
    Preferences& working = SheetOf(page).working;
    const auto index = static_cast<LONG>(SendDlgItemMessage(page, LanguageList, CB_GETCURSEL, 0, 0));
    if (index < 0 || index == working.languageIndex) return;
    working.languageIndex = index;
    lstrcpyn(working.languageTag, Languages[static_cast<std::size_t>(index)].code, sizeof working.languageTag);
    NoteChanged(page);
}

// ---- The page "General"

void EnableRecent(HWND page) {
    constexpr int Controls[] = {RecentEdit, RecentSpinner};
    QvDlgEnableControls(page, Controls, std::size(Controls), IsDlgButtonChecked(page, RecentCheck) == BST_CHECKED);
}

void ShowRecentCount(HWND page) { QvSetDlgItemText(page, RecentEdit, "$d", SheetOf(page).working.recentScripts); }

void ShowGeneral(HWND page) {
    CheckDlgButton(page, RecentCheck, SheetOf(page).working.showsRecentScripts ? BST_CHECKED : BST_UNCHECKED);
    ShowRecentCount(page);
    EnableRecent(page);
    ShowLanguages(page);
    Redraw(page);
}

void ReadGeneral(HWND page) {
    Preferences& working = SheetOf(page).working;
    working.showsRecentScripts = IsDlgButtonChecked(page, RecentCheck) == BST_CHECKED;
    const auto typed = static_cast<int>(GetDlgItemInt(page, RecentEdit, nullptr, TRUE));
    working.recentScripts = static_cast<DWORD>(std::clamp(typed, 1, LongestRecentList));
}

void InitGeneral(HWND page) {
    Sheet& sheet = SheetOf(page);
    PutGrid(page, [&](const RECT& place) {
        return QvCheckList_Create(page, &place, FieldsGrid, &sheet.working, sheet.choices.data(),
                                  static_cast<LONG>(sheet.choices.size()));
    });
    const HWND spinner = GetDlgItem(page, RecentSpinner);
    SendMessage(spinner, QVSPINM_SETBUDDY, reinterpret_cast<WPARAM>(GetDlgItem(page, RecentEdit)), 2);
    SendMessage(spinner, QVSPINM_SETRANGE, FALSE, MAKELONG(1, LongestRecentList));
    ShowGeneral(page);
}

void ToggleChoice(HWND page, DWORD row) {
    Sheet& sheet = SheetOf(page);
    if (row >= sheet.choices.size()) return;
    char text[10];
    QvViewGetFieldText(text, sizeof text, &sheet.working, &sheet.choices[row]);
    if (!QvViewSetFieldText(&sheet.working, &sheet.choices[row], text[0] == 'T' ? "F" : "T")) return;
    Redraw(page);
    NoteChanged(page);
}

void StepRecentCount(HWND page, UINT message, WPARAM wParam, HWND spinner) {
    DWORD& count = SheetOf(page).working.recentScripts;
    const auto typed = static_cast<LONG>(GetDlgItemInt(page, RecentEdit, nullptr, TRUE));
    const auto stepped = static_cast<DWORD>(
        std::clamp<LONG>(Spinner_DefScrollProc(message, wParam, spinner, 1, 1, typed), 1, LongestRecentList));
    if (stepped == count) return;
    count = stepped;
    ShowRecentCount(page);
    NoteChanged(page);
}

void PutDefaultsBack(HWND page) {
    Sheet& sheet = SheetOf(page);
    sheet.working.reopensLastScript = sheet.defaults.reopensLastScript;
    sheet.working.hidesSplash = sheet.defaults.hidesSplash;
    sheet.working.showsRecentScripts = sheet.defaults.showsRecentScripts;
    sheet.working.recentScripts = sheet.defaults.recentScripts;
    ShowGeneral(page);
    NoteChanged(page);
}

void OnGeneralCommand(HWND page, int id, UINT code) {
    switch (id) {
        case LanguageList:
            if (code == CBN_SELCHANGE) ChooseLanguage(page);
            break;
        case RecentCheck:
            EnableRecent(page);
            NoteChanged(page);
            break;
        case RecentEdit:
            if (code == EN_CHANGE &&
                GetDlgItemInt(page, RecentEdit, nullptr, FALSE) != SheetOf(page).working.recentScripts)
                NoteChanged(page);
            break;
        case DefaultsButton:
            PutDefaultsBack(page);
            break;
        default:
            break;
    }
}

// ---- What both pages hear

void Apply(HWND page) {
    Sheet& sheet = SheetOf(page);
    if (std::exchange(sheet.isChanged, false)) Prefs_Apply(&sheet.working, sheet.live);
}

void PutBack(HWND page) {
    Sheet& sheet = SheetOf(page);
    sheet.working = *sheet.live;
    sheet.isChanged = false;
}

INT_PTR Prefs_GeneralPageProc(HWND page, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG:
            InitPage(page, lParam);
            InitGeneral(page);
            return TRUE;
        case WM_COMMAND:
            if (GetWindowLong(page, DWL_USER)) OnGeneralCommand(page, LOWORD(wParam), HIWORD(wParam));
            return TRUE;
        case WM_HSCROLL:
        case WM_VSCROLL:
            StepRecentCount(page, message, wParam, reinterpret_cast<HWND>(lParam));
            return TRUE;
        case WM_HELP:
            ShowHelp(*reinterpret_cast<const HELPINFO*>(lParam), GeneralHelp);
            return TRUE;
        case WM_NOTIFY:
            break;
        default:
            return FALSE;
    }
    const auto& notice = *reinterpret_cast<const NMHDR*>(lParam);
    SetWindowLong(page, DWL_MSGRESULT, 0);
    switch (notice.code) {
        case QVSPN_DBLCLK:
        case QVSPN_BUTTONCLICK:
        case QVSPN_BUTTONCLICKMOVED:
            ToggleChoice(page, reinterpret_cast<const QVSPREADNMHDR*>(lParam)->row);
            break;
        case PSN_SETACTIVE:
            ShowGeneral(page);
            break;
        case PSN_KILLACTIVE:
            ReadGeneral(page);
            break;
        case PSN_APPLY:  // what its controls say was read when it let go; the other page may know better by now
            Apply(page);
            ShowGeneral(page);
            break;
        case PSN_RESET:
            PutBack(page);
            break;
        default:
            break;
    }
    return TRUE;
}

INT_PTR Prefs_InternalPageProc(HWND page, UINT message, WPARAM, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG: {
            InitPage(page, lParam);
            Sheet& sheet = SheetOf(page);
            PutGrid(page, [&](const RECT& place) {
                return QvViewField_CreateSpread(page, &place, FieldsGrid, &sheet.working, &sheet.defaults,
                                                sheet.fields.data(), static_cast<LONG>(sheet.fields.size()));
            });
            return TRUE;
        }
        case WM_HELP:
            ShowHelp(*reinterpret_cast<const HELPINFO*>(lParam), InternalHelp);
            return TRUE;
        case WM_NOTIFY:
            break;
        default:
            return FALSE;
    }
    const auto& notice = *reinterpret_cast<const NMHDR*>(lParam);
    SetWindowLong(page, DWL_MSGRESULT, 0);
    switch (notice.code) {
        case QVSPN_CELLEDITED:
            Prefs_Validate(&SheetOf(page).working);
            Redraw(page);
            NoteChanged(page);
            break;
        case QVSPN_DBLCLK:
            SendDlgItemMessage(page, FieldsGrid, QVSPM_BEGINEDIT, 0, 0);
            break;
        case PSN_SETACTIVE:
            Redraw(page);
            break;
        case PSN_KILLACTIVE:
            SendDlgItemMessage(page, FieldsGrid, QVSPM_ENDEDIT, 0, 0);
            break;
        case PSN_APPLY:
            SendDlgItemMessage(page, FieldsGrid, QVSPM_ENDEDIT, 0, 0);
            Apply(page);
            Redraw(page);
            break;
        case PSN_RESET:
            PutBack(page);
            break;
        default:
            break;
    }
    return TRUE;
}

PROPSHEETPAGE PageOf(UINT dialog, UINT title, DLGPROC procedure, Sheet& sheet) {
    return {.dwSize = sizeof(PROPSHEETPAGE),
            .dwFlags = PSP_USETITLE,
            .hInstance = QvFindResInstance(program.language, MAKEINTRESOURCE(dialog), RT_DIALOG),
            .pszTemplate = MAKEINTRESOURCE(dialog),
            .pszTitle = ProgramText(title),
            .pfnDlgProc = procedure,
            .lParam = reinterpret_cast<LPARAM>(&sheet)};
}

}  // namespace

BOOL Prefs_ShowDialog(HWND owner, Preferences* live) {
    if (App_IsModalRunning()) return FALSE;
    const bool showsAll = GetAsyncKeyState(VK_SHIFT) < 0;
    Sheet sheet{.working = *live, .live = live};
    Prefs_Validate(&sheet.working);
    std::vector<PROPSHEETPAGE> pages{PageOf(GeneralDialog, TextGeneral, Prefs_GeneralPageProc, sheet)};
    if (showsAll) pages.push_back(PageOf(InternalDialog, TextInternal, Prefs_InternalPageProc, sheet));
    const PROPSHEETHEADER header{.dwSize = sizeof header,
                                 .dwFlags = PSH_PROPSHEETPAGE | PSH_MODELESS,
                                 .hwndParent = owner,
                                 .hInstance = program.instance,
                                 .pszCaption = ProgramText(TextPreferences),
                                 .nPages = static_cast<UINT>(pages.size()),
                                 .ppsp = pages.data()};
    const HWND focus = GetFocus();
    const INT_PTR window = PropertySheet(&header);
    if (window <= 0) return FALSE;
    App_RunModal({.window = reinterpret_cast<HWND>(window), .isSheet = true, .focusAfterwards = focus});
    return TRUE;
}

void Prefs_Apply(Preferences* working, Preferences* live) {
    Prefs_Validate(working);
    const Preferences before = *live;
    *live = *working;
    if (live->skin != before.skin) {
        Skin_Load(program.frameState->skin, live->skin);
        SendMessage(program.frame, WM_SYSCOLORCHANGE, 0, 0);
    }
    if (live->languageIndex != before.languageIndex && !ChangeLanguage(live->languageIndex)) {
        for (Preferences* const record : {working, live}) {
            record->languageIndex = before.languageIndex;
            std::memcpy(record->languageTag, before.languageTag, sizeof record->languageTag);
        }
    }
    Frame_Invalidate(program.frameState);
    Keys_BuildAccelerators(KEYS_BUILD);
}

bool Locale_HasJapanese() {
    static bool isFound;
    isFound = false;
    EnumSystemLocales(
        [](LPSTR locale) -> BOOL {
            constexpr unsigned long JapaneseLocale = 0x411;
            isFound |= std::strtoul(locale, nullptr, 16) == JapaneseLocale;
            return TRUE;
        },
        LCID_INSTALLED);
    return isFound;
}
