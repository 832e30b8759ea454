// The mouse pointers of QvGetUICursor and of scrolling with the middle button. 1, 2, 6 to 8, 10, 13, 14 and 22 to 25
// serve modules that bring controls of their own.

language neutral

cursor 1, "pictures/cursors.svg#zoom-in", 13, 13
cursor 2, "pictures/cursors.svg#zoom-out", 13, 13
cursor 4, "pictures/cursors.svg#hand", 13, 4
cursor 5, "pictures/cursors.svg#hand-add", 13, 4
cursor 6, "pictures/cursors.svg#hand-remove", 13, 4
cursor 7, "pictures/cursors.svg#select-row", 25, 16
cursor 8, "pictures/cursors.svg#select-column", 16, 25
cursor 9, "pictures/cursors.svg#column-edge", 16, 16
cursor 10, "pictures/cursors.svg#row-edge", 16, 16
cursor 11, "pictures/cursors.svg#split-sideways", 16, 16
cursor 12, "pictures/cursors.svg#split-upright", 16, 16
cursor 13, "pictures/cursors.svg#split-crossing", 16, 16
cursor 14, "pictures/cursors.svg#drag-link", 2, 2
cursor 15, "pictures/cursors.svg#drag-move", 2, 2
cursor 16, "pictures/cursors.svg#drag-copy", 2, 2
cursor 17, "pictures/cursors.svg#drag-tab", 2, 2
cursor 18, "pictures/cursors.svg#drag-column", 2, 2
cursor 19, "pictures/cursors.svg#drag-columns", 2, 2
cursor 20, "pictures/cursors.svg#drag-row", 2, 2
cursor 21, "pictures/cursors.svg#drag-rows", 2, 2
cursor 22, "pictures/cursors.svg#copy-column", 2, 2
cursor 23, "pictures/cursors.svg#copy-columns", 2, 2
cursor 24, "pictures/cursors.svg#copy-row", 2, 2
cursor 25, "pictures/cursors.svg#copy-rows", 2, 2
cursor 26, "pictures/cursors.svg#hide-column", 2, 2
cursor 27, "pictures/cursors.svg#left-thumb", 2, 2
cursor 28, "pictures/cursors.svg#right-thumb", 2, 2
cursor 39, "pictures/cursors.svg#scroll-up", 16, 16
cursor 40, "pictures/cursors.svg#scroll-right", 16, 16
cursor 41, "pictures/cursors.svg#scroll-down", 16, 16
cursor 42, "pictures/cursors.svg#scroll-left", 16, 16
cursor 43, "pictures/cursors.svg#scroll-up-right", 16, 16
cursor 44, "pictures/cursors.svg#scroll-down-right", 16, 16
cursor 45, "pictures/cursors.svg#scroll-up-left", 16, 16
cursor 46, "pictures/cursors.svg#scroll-down-left", 16, 16
cursor 47, "pictures/cursors.svg#scroll-upright", 16, 16
cursor 48, "pictures/cursors.svg#scroll-sideways", 16, 16
cursor 49, "pictures/cursors.svg#scroll-all", 16, 16
cursor 50, "pictures/cursors.svg#origin-upright", 16, 16
cursor 51, "pictures/cursors.svg#origin-sideways", 16, 16
cursor 52, "pictures/cursors.svg#origin-all", 16, 16
