// The context menus of the files to convert, as a grid and as a plain list.

language english

menu 389 {
    popup "" {
        item "&Remove Media\bDelete", 40180
        item "Remove &Converted Media\bCtrl+Delete", 1173
        separator
        item "Rese&t", 40205
        item "Reset A&ll Files", 40210
        separator
        item "Pre&view...", 40208
        item "Play &Destination File", 40206
        item "Play So&urce File", 40207
        separator
        item "Explore Source &Folder", 40179
        item "E&xplore Destination Folder", 40222
        separator
        item "Grid", 40149
        popup "Colu&mns" {
            item "Name", 40150
            item "Order", 40152
            item "Status", 40202
            item "Type", 40153
            item "Length", 40158
            item "Size", 40160
            item "Modified", 40161
            item "Path", 40162
            separator
            item "Avg. Total Data Rate", 40163
            item "Avg. Audio Data Rate", 40167
            item "Avg. Video Data Rate", 40175
            separator
            item "Sample Rate", 40164
            item "Bit-Depth", 40165
            item "Channels", 40166
            item "Audio Format", 40168
            separator
            item "Frame Rate", 40169
            item "Field Order", 40170
            item "Alpha", 40171
            item "Pixel Aspect", 40172
            item "Frame Size", 40173
            item "Color Depth", 40174
            item "Video Format", 40176
        }
        item "&Auto-Size Columns", 40177
        item "Reorder by &Sort", 40200
    }
}

menu 391 {
    popup "" {
        item "Explore &Containing Folder", 40179
        separator
        item "&Remove", 40180
        item "R&eplace...", 40181, MF_GRAYED
        separator
        item "Media &FX...", 40182, MF_GRAYED
        item "&Properties...", 1051, MF_GRAYED
    }
}
