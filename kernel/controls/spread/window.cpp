#include <new>

#include "kernel/controls/slider_record.h"
#include "kernel/controls/spread/commands.h"
#include "kernel/controls/spread/edit.h"
#include "kernel/controls/spread/keyboard.h"
#include "kernel/controls/spread/messages.h"
#include "kernel/controls/spread/mouse.h"
#include "kernel/controls/spread/paint.h"
#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/slider_cells.h"
#include "kernel/controls/spread/tip.h"
#include "kernel/ui/ui_resources.h"

// The grid's window procedure and its registration.

namespace {

constexpr UINT FirstMessage = 1024, LastMessage = QVSPM_ENABLESCROLLBAR;

/// The cells begin on the window's left border, unless a sunken edge lies between.
bool CoversBorder(DWORD style, DWORD exStyle) { return (style & WS_BORDER) && !(exStyle & WS_EX_CLIENTEDGE); }

/// A client may take the grid's own columns, change them and set them. They aren't shown before.
void OfferOwnColumns(Spread& spread) {
    static constexpr char NoTitles[8]{};
    for (WORD i = 0; i < 4; ++i)
        spread.ownColumns[i] = {
            .width = 80, .flags = QVSPCOL_EDITABLE | QVSPCOL_LEFT, .title = static_cast<WORD>(2 * i), .value = i};
    spread.geometry.columns = spread.ownColumns.data();
    spread.columnCapacity = static_cast<DWORD>(spread.ownColumns.size());
    spread.titles = NoTitles;
}

LRESULT OnCreate(Spread& spread, const CREATESTRUCT& create) {
    OfferOwnColumns(spread);
    spread.notifyWindow = create.hwndParent;
    spread.style = LOWORD(static_cast<DWORD>(create.style));
    spread.geometry.coversBorder = CoversBorder(static_cast<DWORD>(create.style), create.dwExStyle);
    spread.font = QvGetUIFont(QVFONT_UI);
    SetSource(spread, nullptr);
    return !(spread.style & QVSPS_EDIT) || CreateEditBox(spread) ? 0 : -1;
}

void OnSize(Spread& spread, LPARAM size) {
    if (LOWORD(size) == 0 || HIWORD(size) == 0) return;
    if (!spread.isLayoutDue) LayOutCells(spread);
    // Their frames end with the window.
    if (spread.geometry.rowCount == 0)
        InvalidateAll(spread);
    else if (SelectsWholeRows(spread))
        InvalidateCell(spread, spread.currentRow, 0, QVSPREDRAW_ROW);
    PlaceEditBox(spread);
}

void OnSetFont(Spread& spread, HFONT font) {
    spread.font = font ? font : QvGetUIFont(QVFONT_UI);
    if (spread.edit) SendMessage(spread.edit, WM_SETFONT, reinterpret_cast<WPARAM>(spread.font), FALSE);
    RequireLayout(spread);
}

void FitColumns(Spread& spread, DWORD wanted) {
    UpdateLayout(spread);
    // Also those that are scrolled away.
    for (DWORD column = 0; column < spread.geometry.columnCount; ++column)
        if (wanted == QVSPREAD_ALL || wanted == column) FitColumn(spread, column);
    UpdateLayout(spread);
}

LRESULT OnHitTest(Spread& spread, LRESULT hit, LPARAM lParam) {
    if (hit != HTCLIENT || GetCapture() == spread.window) return hit;
    POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    ScreenToClient(spread.window, &point);
    ChooseArea(spread, point);
    return hit;
}

LRESULT OnMouseActivate(const Spread& spread, LRESULT answer) {
    const bool isActive = GetAncestor(spread.window, GA_ROOT) == GetActiveWindow();
    return isActive || spread.options & QVSPO_CLICKTHROUGH ? answer : MA_ACTIVATEANDEAT;
}

/// Input methods open beside the caret, and the first letters are composed before there is a box to type in.
void PlaceHiddenCaret(const Spread& spread) {
    if (GetFocus() != spread.window) return;
    const auto cell = CellRect(spread.geometry, spread.currentRow, spread.currentColumn);
    if (!cell) return;
    CreateCaret(spread.window, nullptr, 1, cell->bottom - cell->top);
    SetCaretPos(cell->left + 1, cell->top);
}

/// Everything that asks where rows and columns lie. The others may come while the client puts its data together.
bool NeedsLayout(UINT message) {
    return message == WM_PAINT || message == WM_NCHITTEST || message == WM_HSCROLL || message == WM_VSCROLL ||
           message == WM_CONTEXTMENU || (message >= WM_KEYFIRST && message <= WM_KEYLAST) ||
           (message >= WM_MOUSEFIRST && message <= WM_MOUSELAST);
}

LRESULT HandleMessage(Spread& spread, UINT message, WPARAM wParam, LPARAM lParam) {
    const HWND window = spread.window;
    const auto standard = [&] { return DefWindowProc(window, message, wParam, lParam); };
    if (NeedsLayout(message)) UpdateLayout(spread);
    if (message >= FirstMessage && message <= LastMessage)
        return Spread_MessageHandler(spread, message, wParam, lParam);
    switch (message) {
        case WM_CREATE:
            return OnCreate(spread, *reinterpret_cast<const CREATESTRUCT*>(lParam));
        case WM_DESTROY:
            ForgetClient(spread);
            DestroyWindow(spread.tip);
            return 0;
        case WM_SIZE:
            OnSize(spread, lParam);
            return 0;
        case WM_SHOWWINDOW:
            if (wParam) EndEdit(spread);
            return standard();
        case WM_ENABLE:
            InvalidateAll(spread);
            UpdateWindow(window);
            return 0;
        case WM_SETTEXT:
            return lParam ? standard() : 0;
        case WM_SETFONT:
            OnSetFont(spread, reinterpret_cast<HFONT>(wParam));
            return 0;
        case WM_GETFONT:
            return reinterpret_cast<LRESULT>(spread.font);

        case WM_PAINT:
            PaintGrid(spread);
            PlaceHiddenCaret(spread);
            return 0;
        case WM_ERASEBKGND:
            EraseGround(spread, reinterpret_cast<HDC>(wParam));
            return 1;
        case WM_SYSCOLORCHANGE:
            RequireLayout(spread);
            return 0;

        case WM_SETFOCUS:
            if (spread.state == SpreadState::Editing && IsWindowVisible(spread.edit)) SetFocus(spread.edit);
            OnFocusMoved(spread, window);
            return 0;
        case WM_KILLFOCUS:
            OnFocusMoved(spread, reinterpret_cast<HWND>(wParam));
            return 0;
        case WM_GETDLGCODE:
            return AnswerDialogCode(spread, wParam);
        case WM_KEYDOWN:
            return wParam == VK_F1 ? standard() : Spread_OnKeyDown(spread, wParam, lParam);
        case WM_KEYUP:
            return 0;
        case WM_CHAR:
            if (spread.state == SpreadState::Editing && wParam >= VK_SPACE)
                SendMessage(spread.edit, message, wParam, lParam);
            return 0;
        case WM_COMMAND:
            OnEditCommand(spread, wParam, lParam);
            return 0;

        case WM_NCHITTEST:
            return OnHitTest(spread, standard(), lParam);
        case WM_SETCURSOR:
            if (reinterpret_cast<HWND>(wParam) != window || GET_X_LPARAM(lParam) != HTCLIENT) return standard();
            SetCursor(AreaCursor(spread));
            return 0;
        case WM_MOUSEACTIVATE:
            return OnMouseActivate(spread, standard());
        case WM_CANCELMODE:
            CancelMouse(spread);
            return standard();
        case WM_CAPTURECHANGED:
            OnCaptureLost(spread);
            return 0;
        case WM_CONTEXTMENU:
            OnContextMenu(spread);
            return 0;
        case WM_MOUSEWHEEL:
            return OnWheel(spread, wParam, lParam);
        case WM_MBUTTONDOWN:
            BeginMiddleScroll(spread, {GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)});
            return 0;
        case WM_MBUTTONUP:
            EndMiddleScroll();
            return 0;
        case WM_HSCROLL:
            OnScroll(spread, SB_HORZ, wParam);
            return 0;
        case WM_VSCROLL:
            OnScroll(spread, SB_VERT, wParam);
            return 0;
        case WM_TIMER:
            if (wParam == SliderTimer) PassToHeldSlider(spread, message, wParam, lParam);
            if (wParam == SpreadTipTimer) OnTipTimer(spread);
            if (wParam == SpreadScrollTimer || wParam == SpreadExtendTimer) Spread_AutoScrollStep(spread, wParam);
            return 0;

        case QVSPM_FITCOLUMNS:
            FitColumns(spread, static_cast<DWORD>(wParam));
            return 0;

        case WM_DROPFILES:
            PostMessage(GetParent(window), message, wParam, lParam);
            return 0;
        case WM_CUT:
        case WM_COPY:
        case WM_PASTE:
            return OnClipboardCommand(spread, message);
        case WM_CLEAR:
        case WM_UNDO:
        case WM_DESTROYCLIPBOARD:
        case QVSPREAD_REDO:
        case QVSPREAD_SELECTALL:
            OnEditingCommand(spread, message);
            return 0;

        default:
            if (message < WM_MOUSEFIRST || message > WM_MOUSELAST) return standard();
            OnMouse(spread, message, wParam, {GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)});
            RefreshTip(spread);
            return 0;
    }
}

/// The client area begins on the left border, where the grid draws by itself. It does so before there is a record.
LRESULT OnCalculateSize(HWND window, WPARAM wParam, LPARAM lParam) {
    const LRESULT answer = DefWindowProc(window, WM_NCCALCSIZE, wParam, lParam);
    const auto styleOf = [window](int index) { return static_cast<DWORD>(GetWindowLong(window, index)); };
    if (CoversBorder(styleOf(GWL_STYLE), styleOf(GWL_EXSTYLE))) --reinterpret_cast<RECT*>(lParam)->left;
    return answer;
}

LRESULT Spread_WndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_NCCALCSIZE) return OnCalculateSize(window, wParam, lParam);
    return ControlProcedure<Spread>(window, message, wParam, lParam);
}

}  // namespace

LRESULT Spread::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    return HandleMessage(*this, message, wParam, lParam);
}

BOOL SpreadInitialize(HINSTANCE module, LPCSTR className) {
    if (!RegisterSpreadEdit(module)) return FALSE;
    WNDCLASS description{};
    if (GetClassInfo(module, className, &description)) return TRUE;
    description = {.style = CS_GLOBALCLASS | CS_DBLCLKS,
                   .lpfnWndProc = Spread_WndProc,
                   .cbWndExtra = sizeof(void*),
                   .hInstance = module,
                   .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
                   .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_WINDOW + 1),
                   .lpszClassName = className};
    return RegisterClass(&description) != 0;
}

BOOL SpreadTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
