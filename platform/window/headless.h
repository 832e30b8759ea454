#pragma once

#include <string>
#include <vector>

#include "platform/screen/surface.h"

// A user for tests: presses real keys and buttons on the headless backend and reads the screen back. Each
// call puts events into the queue; they are handled by the message loop, which ServeMessages runs until
// nothing is left to do.

namespace user {

void StartHeadless(bool hasUser = true, int screenWidth = 1280, int screenHeight = 1024);

void MoveTo(POINT screen);
void MoveTo(HWND window, int x, int y);  ///< in client coordinates
void Press(int button = 0x01);
void Release(int button = 0x01);
void Click(HWND window, int x, int y);
void DoubleClick(HWND window, int x, int y);
void RightClick(HWND window, int x, int y);
void Drag(HWND window, POINT from, POINT to);
void Wheel(int notches);
void KeyDown(int key);
void KeyUp(int key);
/// Presses and releases a key, with modifiers held: Key('C', {VK_CONTROL}).
void Key(int key, std::vector<int> held = {});
/// Types a text as a keyboard would: key, character, key up.
void Type(const std::string& text);
void DropFiles(HWND window, int x, int y, const std::vector<std::string>& nativePaths);
void CloseWindow(HWND window);

/// Runs the message loop of this thread until no message, paint or due timer is left.
void ServeMessages();
/// Moves the frozen clock and serves what falls due.
void PassTime(unsigned milliseconds);

std::uint32_t PixelAt(HWND window, int x, int y);  ///< 0xRRGGBB, client coordinates
/// The window with its children as a PNG below the build folder: pictures/NAME.png.
void SavePicture(HWND window, const std::string& name);
/// The texts that boxes without a user have logged.
std::vector<std::string> LoggedBoxes();

}  // namespace user
