#include "app/shell/commands/help.h"

#include "app/command_ids.h"
#include "app/desktop_opening.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/frame/frame.h"
#include "kernel/runtime/system.h"
#include "kernel/ui/about_box.h"
#include "kernel/ui/help_files.h"
#include "kernel/ui/web_links.h"

namespace {

constexpr DWORD_PTR KeyboardTopic = 13210;
constexpr UINT AboutPicture = 3, PlainAboutPicture = 1;

/// A page of the web site, with what it is asked.
std::string QueryFor(UINT command) {
    switch (command) {
        case COMMAND_SUPPORTPAGE:
            return "Place=Support";
        case COMMAND_UPDATEPAGE:
            return FormatProgramText("Product=%s&Place=Updates", PROGRAM_SHORTNAME);
        case COMMAND_NEWSPAGE:
            return FormatProgramText("Product=%s&Place=News", PROGRAM_SHORTNAME);
        case COMMAND_KNOWLEDGEPAGE:
            return FormatProgramText("Product=%s&Place=Support", PROGRAM_SHORTNAME);
        case COMMAND_FEEDBACKPAGE:
            return FormatProgramText("Product=%s&Place=Feedback&Build=%d", PROGRAM_SHORTNAME, PROGRAM_VERSION & 0xFFFF);
        default:
            return FormatProgramText("Product=%s&Place=Home", PROGRAM_SHORTNAME);
    }
}

HRESULT ShowTopic(DWORD_PTR topic) {
    const UINT command = topic ? HH_HELP_CONTEXT : HH_DISPLAY_TOPIC;
    OpenOnDesktop(
        {.open = [=] { return QvHelp_ContextHelp(QVHELP_HTMLHELP, nullptr, topic, command, nullptr) != FALSE; },
         .failure = "No web browser was found to show the help."});
    return S_FALSE;
}

}  // namespace

HRESULT Cmd_ShowHelp(const CommandCall&) { return ShowTopic(0); }
HRESULT Cmd_ShowKeyboardHelp(const CommandCall&) { return ShowTopic(KeyboardTopic); }

HRESULT Cmd_ShowAbout(const CommandCall& call) {
    DWORD size = 0;
    const UINT id = QvIsHighColor() ? AboutPicture : PlainAboutPicture;
    auto* const picture =
        static_cast<BITMAPINFOHEADER*>(QvLoadResourceCustom(program.language, MAKEINTRESOURCE(id), RT_BITMAP, &size));
    const QVABOUTBOXINFO info{.pages = QVABOUT_GENERAL | QVABOUT_COMPUTER,
                              .name = PROGRAM_NAME,
                              .version = PROGRAM_VERSIONTEXT,
                              .copyright = PROGRAM_COPYRIGHT,
                              .picture = picture,
                              .pictureWidth = picture ? picture->biWidth : 0,
                              .pictureHeight = picture ? picture->biHeight : 0};
    QvAboutBox(call.frame->window, &info, sizeof info);
    return S_FALSE;
}

HRESULT Cmd_OpenWebPage(const CommandCall& call) {
    if (call.command == COMMAND_HOMEPAGE) {
        Internet_BrowseWebPage(call.frame->window, WEBPAGE_HOME);
        return S_FALSE;
    }
    std::string page = preferences.webSite;
    if (!page.ends_with('/')) page += '/';
    page += "info.asp?" + QueryFor(call.command);
    Internet_BrowseWebPage(call.frame->window, reinterpret_cast<UINT_PTR>(page.c_str()));
    return S_FALSE;
}

bool HasWebSite(UINT) { return preferences.webSite[0] != 0; }
