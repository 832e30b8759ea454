language neutral

icon 73, "pictures/program.svg#small-icon" {16}, "pictures/program.svg#icon" {24, 32, 48, 64, 128, 256}
icon 74, "pictures/frame.svg#disk" {16, 32}
icon 80, "pictures/frame.svg#corner" {32, 64}

png 388, "pictures/program.svg#splash"
bitmap 1, "pictures/program.svg#about", 8
bitmap 3, "pictures/program.svg#about", 8

// Strips for image lists: toolbars of the program and of the explorer, and icons among their items.
bitmap 91, "pictures/toolbars.svg#toolbar", 8, over 0xF7F8FA
bitmap 385, "pictures/toolbars.svg#explorer", 8, over 0xF7F8FA
bitmap 386, "kernel/ui/pictures/explorer_icons.svg", 8, over 0xFFFFFF
bitmap 392, "pictures/plug_in_icons.svg", 8, over 0xFFFFFF
