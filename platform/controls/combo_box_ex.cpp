#include "platform/controls/combo_box_ex.h"

#include <algorithm>
#include <utility>

#include "platform/base/text.h"
#include "platform/controls/combo_box_window.h"
#include "platform/controls/control_classes.h"

namespace {

constexpr int LeastHeight = 24;  ///< for icons of 16 with room around them
constexpr int PictureLeft = 5;

class ComboBoxEx : public ComboBox {
public:
    using ComboBox::ComboBox;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam) override;

protected:
    int ClosedHeight() const override { return std::max(ComboBox::ClosedHeight(), LeastHeight); }
    int EditLeft() const override;
    void PaintPicture(HDC dc) const override;
    void TellOfList(UINT code) override { TellParent(code); }
    void BeginEdit() override;
    void EndEdit(int reason) override;
    bool TakesReturn() const override { return edit_ != nullptr; }

private:
    int InsertItem(const COMBOBOXEXITEM& item);
    void Set(int place, const COMBOBOXEXITEM& values);
    bool Get(COMBOBOXEXITEM& request) const;

    std::string textBefore_;  ///< when the edit got the keyboard
};

int ComboBoxEx::EditLeft() const {
    constexpr int Gap = 2;
    int width = 0, height = 0;
    if (items_.images) ImageList_GetIconSize(items_.images, &width, &height);
    return width ? PictureLeft + width + Gap : ComboBox::EditLeft();
}

void ComboBoxEx::PaintPicture(HDC dc) const {
    if (!items_.images || selected_ < 0) return;
    int width = 0, height = 0;
    ImageList_GetIconSize(items_.images, &width, &height);
    ImageList_Draw(items_.images, items_.At(selected_).selectedImage, dc, PictureLeft,
                   (static_cast<int>(Client().bottom) - height) / 2, ILD_TRANSPARENT);
}

void ComboBoxEx::BeginEdit() {
    textBefore_ = ::TextOf(edit_);
    NotifyParent(window_, CBEN_BEGINEDIT);
}

void ComboBoxEx::EndEdit(int reason) {
    const std::string text = ::TextOf(edit_);
    NMCBEENDEDIT notice{.fChanged = text != textBefore_,
                        .iNewSelection = selected_ >= 0 ? selected_ : items_.Find(text.c_str(), -1),
                        .iWhy = reason};
    lstrcpyn(notice.szText, text.c_str(), sizeof notice.szText);
    textBefore_ = text;
    NotifyParent(window_, CBEN_ENDEDIT, notice.hdr);
}

int ComboBoxEx::InsertItem(const COMBOBOXEXITEM& item) {
    const int place = Insert(static_cast<int>(item.iItem), "");
    Set(place, item);
    return place;
}

void ComboBoxEx::Set(int place, const COMBOBOXEXITEM& values) {
    ListEntry& entry = items_.At(place);
    if (values.mask & CBEIF_IMAGE) entry.image = entry.selectedImage = values.iImage;
    if (values.mask & CBEIF_SELECTEDIMAGE) entry.selectedImage = values.iSelectedImage;
    if (values.mask & CBEIF_INDENT) entry.indent = std::max(values.iIndent, 0);
    if (values.mask & CBEIF_LPARAM) entry.value = values.lParam;
    if (values.mask & CBEIF_TEXT) entry.text = values.pszText ? values.pszText : "";
    if (place == selected_) Select(place);
}

bool ComboBoxEx::Get(COMBOBOXEXITEM& request) const {
    const int place = static_cast<int>(request.iItem);
    if (!items_.Has(place)) return false;
    const ListEntry& entry = items_.At(place);
    if (request.mask & CBEIF_TEXT && request.pszText && request.cchTextMax > 0)
        lstrcpyn(request.pszText, entry.text.c_str(), request.cchTextMax);
    if (request.mask & CBEIF_IMAGE) request.iImage = entry.image;
    if (request.mask & CBEIF_SELECTEDIMAGE) request.iSelectedImage = entry.selectedImage;
    if (request.mask & CBEIF_INDENT) request.iIndent = entry.indent;
    if (request.mask & CBEIF_LPARAM) request.lParam = entry.value;
    return true;
}

LRESULT ComboBoxEx::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    auto* const item = reinterpret_cast<COMBOBOXEXITEM*>(lParam);
    switch (message) {
        case CBEM_INSERTITEM:
            return InsertItem(*item);
        case CBEM_SETITEM:
            if (!items_.Has(static_cast<int>(item->iItem))) return FALSE;
            Set(static_cast<int>(item->iItem), *item);
            return TRUE;
        case CBEM_GETITEM:
            return Get(*item);
        case CBEM_SETIMAGELIST: {
            const HIMAGELIST before = std::exchange(items_.images, reinterpret_cast<HIMAGELIST>(lParam));
            PlaceEdit();
            Redraw();
            return reinterpret_cast<LRESULT>(before);
        }
        case CBEM_GETIMAGELIST:
            return reinterpret_cast<LRESULT>(items_.images);
        case CBEM_GETCOMBOCONTROL:
            return reinterpret_cast<LRESULT>(window_);
        case CBEM_GETEDITCONTROL:
            return reinterpret_cast<LRESULT>(edit_);
        default:
            return ComboBox::Handle(message, wParam, lParam);
    }
}

}  // namespace

WNDCLASS ComboBoxExClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<ComboBox, ComboBoxEx>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = WC_COMBOBOXEX};
}
