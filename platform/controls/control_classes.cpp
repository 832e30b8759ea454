#include "platform/controls/control_classes.h"

std::vector<WNDCLASS> ControlClasses() { return {ListViewClass()}; }
