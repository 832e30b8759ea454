#pragma once

// Internal to the SDL backend: desktops ask the programs that have told them of themselves before they log out.

/// Nothing happens where no session manager runs.
void FollowSessionManager();
