#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/screen/surface.h"

// A user for tests: presses real keys and buttons on the headless backend and reads the screen back. Each call is an
// act that waits for its turn: the program gets the next one only when it has done everything that the last one
// brought about. ServeMessages runs the message loop until nothing is left to do; modal loops that the program enters
// on the way take up the acts as well.

namespace user {

/// A new desktop: what an earlier one has left is gone.
void StartHeadless(bool hasUser = true, int screenWidth = 1280, int screenHeight = 1024);

void MoveTo(POINT screen);
void MoveTo(HWND window, int x, int y);  ///< in client coordinates
void Press(int button = 0x01);
void Release(int button = 0x01);
void Click(HWND window, int x, int y);
void DoubleClick(HWND window, int x, int y);
void Tap(HWND window, int x, int y);  ///< with a finger, soon after the last one
void RightClick(HWND window, int x, int y);
void Drag(HWND window, POINT from, POINT to);
void Wheel(int notches, bool isSideways = false);
void KeyDown(int key);
void KeyUp(int key);
/// Presses and releases a key, with modifiers held: Key('C', {VK_CONTROL}).
void Key(int key, std::vector<int> held = {});
/// Types a text as a keyboard would: key, character, key up.
void Type(const std::string& text);
void DropFiles(HWND window, int x, int y, const std::vector<std::string>& nativePaths);
/// Another program holds it there until it moves again, as it may do while files are dropped.
void HoldPointerElsewhere(HWND window, int x, int y);
/// By the buttons of the desktop's title bar.
void MinimiseWindow(HWND window);
void CloseWindow(HWND window);
void UnmaximiseWindow(HWND window);
void BringBackWindow(HWND window);  ///< in the task bar
/// The desktop gives it this place, as a window that is neither minimised nor maximised.
void PlaceWindow(HWND window, const RECT& client);
/// Copies a text in another program.
void CopyElsewhere(const std::string& text);
/// Turns to another program, and back to a window of ours.
void LeaveProgram();
void ReturnTo(HWND window);
/// Does nothing for a while: the frozen clock moves, and what falls due is served in between.
void Wait(unsigned milliseconds);
/// Looks at what has become of the acts before. It runs in its turn, also inside a modal loop, and serves no messages.
void Then(std::function<void()> look);

/// Runs the message loop of this thread until no act, message, paint or due timer is left.
void ServeMessages();
/// Wait and ServeMessages.
void PassTime(unsigned milliseconds);

HWND FrontWindow();                                ///< the one that the desktop was last asked to give the keyboard
std::uint32_t PixelAt(HWND window, int x, int y);  ///< 0xRRGGBB, client coordinates
/// The window with its children as a PNG below the build folder: pictures/NAME.png.
void SavePicture(HWND window, const std::string& name);
/// The texts that boxes without a user have logged.
std::vector<std::string> LoggedBoxes();

}  // namespace user
