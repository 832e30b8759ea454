language english

// What can be done with the effects of a script.
menu 467 {
    popup "" {
        item "&Edit Plug-In Chain...", 40214
        separator
        item "&Remove Plug-In", 40215
        item "Shift Plug-In &Up", 40217
        item "Shift Plug-In &Down", 40218
        separator
        item "Plug-In &Properties...", 40216
    }
}

strings {
    1, "The chosen file format plugin could not be loaded and will be removed from the list.\n\n" +
       "The format may not be allowed to be used in the Tarvex or the plugin should be reinstalled to correct the problem."
}
