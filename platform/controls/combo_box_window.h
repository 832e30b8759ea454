#pragma once

#include "platform/controls/drop_list.h"
#include "platform/controls/typed_search.h"

// Internal to the combo boxes: a field with a list that opens. In a drop-down box the field is an edit, else it shows
// the selected item.

class ComboBox : public Control {
public:
    using Control::Control;
    virtual ~ComboBox() = default;
    virtual LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

protected:
    // What the extended combo box does otherwise.
    virtual int ClosedHeight() const { return LineHeight() + FieldPadding; }
    virtual int EditLeft() const { return Edge; }
    virtual void PaintPicture(HDC /*dc*/) const {}
    /// The list has opened, or closed with a choice or without one.
    virtual void TellOfList(UINT /*code*/) {}
    virtual void BeginEdit() {}
    virtual void EndEdit(int /*reason*/) {}
    virtual bool TakesReturn() const { return false; }  ///< also while the list is closed

    static constexpr int FieldPadding = 8;  ///< above and below the text together
    static constexpr int Edge = 2;

    void Create(const CREATESTRUCT& creation);
    void KeepHeight(WINDOWPOS& position);
    void PlaceEdit() const;

    // Items.
    int Add(LPCSTR text);
    int Insert(int place, LPCSTR text);
    LRESULT Remove(int item);
    void Clear();
    /// Shows it in the field and tells nobody.
    void Select(int item);
    /// By the user.
    void Choose(int item);
    void Take(int item);  ///< the same without telling anybody
    void SetFieldText(const std::string& text);
    LRESULT CopyFieldText(WPARAM size, LPSTR out) const;

    // The list.
    std::shared_ptr<DropList> List() const { return list_ ? RecordOf<DropList>(list_) : nullptr; }
    void Open();
    void Close(int picked);
    void CloseAsLeft();
    void Toggle();
    int ItemInField() const;

    // Keyboard and mouse.
    static LRESULT EditProcedure(HWND edit, UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT HandleInEdit(HWND edit, UINT message, WPARAM wParam, LPARAM lParam);
    /// Return and Esc belong to the open list.
    bool WantsKey(const MSG* message) const;
    /// Keys with Alt still go on to the default handling: it would open the menu bar when Alt is released.
    bool PressKey(UINT message, int key);
    void TypeCharacter(char32_t character);
    void Press();
    bool Turn(WPARAM wParam, LPARAM lParam);
    void HearEdit(UINT code);
    void LoseFocus(HWND next);
    bool HasFocusInside() const { return HasFocus() || (edit_ && GetFocus() == edit_); }

    void Paint() const;

    ListItems items_;
    int selected_ = -1;
    HWND edit_ = nullptr;
    WNDPROC editProcedure_ = nullptr;
    bool isFilling_ = false;  ///< the edit's text is set by the box itself
    HWND list_ = nullptr;
    int markedFirst_ = -1;  ///< in the open list, before the user moved there
    int openHeight_ = 0;
    TypedSearch search_;
    WheelNotches wheel_;
};
