language english

// The frame tells the popups of its menu apart by their first commands, and appends the recent scripts to the first.
menu 82 {
    popup "&File" {
        item "&New Script...\bCtrl+N", 1045
        item "&Open Script...\bCtrl+O", 1047
        item "&Save Script\bCtrl+S", 1063
        item "Sa&ve Script As...", 1064
        separator
        item "&Add Media...\bCtrl+M", 40184
        item "&Remove Media", 40180
        item "Remove &Converted Media", 1173
        separator
        item "E&xit\bAlt+F4", 1044
    }
    popup "&View" {
        item "Status &Bar", 1108
        item "Te&xt on Toolbar", 1109
        separator
        item "&Script", 1099
        item "&Files to Convert", 1100
    }
    popup "&Convert" {
        item "&Convert Files", 1087
        item "&Stop after Current File", 1088
        item "St&op Conversion", 1089
        separator
        item "Pre&view...", 40208
        separator
        item "&Reset", 40205
        item "Reset &All", 40210
    }
    popup "&Options" {
        item "&Automatically open last script on start-up", 40219
        item "Show &splash screen on start-up", 40220
        item "Use &background processing", 40221
        item "&Remove completed files from list after converting", 40223
    }
    popup "&Help" {
        item "&Contents and Index\bF1", 1069
        item "&Keyboard Shortcuts", 1071
        separator
        popup "Quorvane on the &Web" {
            item "&Tarvex News", 1168
            item "Tarvex &Home Page", 1170
            item "Knowledge &Base", 1169
            item "Send Feedbac&k", 1171
            separator
            item "&Quorvane Home Page", 1078
            item "Product &Support", 1082
        }
        item "Check for &Updates", 1083
        separator
        item "&About Quorvane Tarvex", 1068
    }
}

// What the status bar says about a command. Strings would hide the program's own texts of the same numbers as soon as
// there is a language module.
texts "DESCRIPTION" {
    1044, "Exits the application."
    1045, "Creates a new script with the default settings."
    1047, "Opens an existing script."
    1063, "Saves the current script."
    1064, "Saves the current script with a new name."
    1068, "Check $(AppName) version information."
    1069, "Displays the $(AppName) Help File."
    1071, "Displays $(AppName) keyboard shortcuts in the Help File."
    1078, "Browse the Quorvane website."
    1082, "Check out the various support options available."
    1083, "Checks the Quorvane website for updates to $(AppName)."
    1087, "Starts running the batch script."
    1088, "Stops the batch script after finishing the current file."
    1089, "Stops the batch script immediately."
    1099, "Displays the Script window."
    1100, "Displays the Files to Convert window."
    1108, "Turns on and off the status bar at the bottom of the application."
    1109, "Turns on and off the text labels on the toolbar buttons."
    1168, "Checks for $(AppName) news online."
    1169, "Search the online knowledge base for answers to your $(AppName) questions."
    1170, "Browse the $(AppName) product pages online."
    1171, "Send us feedback about $(AppName)."
    1173, "Removes all successfully converted media from the Files to Convert list."
    40180, "Removes the selected file from the Files to Convert list."
    40184, "Adds files to the Files to Convert list."
    40205, "Resets the selected file to allow it to be converted again."
    40208, "Creates a small conversion preview of the selected file."
    40210, "Resets all the files to allow them to be converted again."
    40219, "Re-opens the last script on startup."
    40220, "Displays the splash screen on startup."
    40221, "Sets the priority of the conversion process when running in the background."
}
