#include "platform/controls/control_classes.h"

#include "platform/window/core.h"

std::vector<WNDCLASS> ControlClasses() {
    return {ButtonClass(), ComboBoxClass(),   ComboBoxExClass(), DropListClass(), EditClass(),
            HeaderClass(), ListBoxClass(),    ListViewClass(),   RebarClass(),    ScrollBarClass(),
            StaticClass(), TabControlClass(), ToolbarClass(),    TooltipClass(),  TreeViewClass()};
}
