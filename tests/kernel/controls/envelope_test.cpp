#include "kernel/controls/envelope.h"

#include <gmock/gmock.h>

#include <vector>

#include "platform/window/headless.h"

namespace {

using Points = std::vector<QVENVELOPEPOINT>;

/// An envelope with two pixels for each unit.
class EnvelopeTest : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        envelope = CreateWindow(QVENVELOPE_CLASS, "", WS_POPUP | WS_VISIBLE, 100, 100, 200, 200, nullptr, nullptr,
                                nullptr, nullptr);
        Send(QVENM_SETCAPACITY, 0, 10);
    }
    void TearDown() override { DestroyWindow(envelope); }

    LRESULT Send(UINT message, WPARAM wParam = 0, LPARAM lParam = 0) const {
        return SendMessage(envelope, message, wParam, lParam);
    }
    void Set(const Points& points) const {
        Send(QVENM_SETPOINTS, points.size(), reinterpret_cast<LPARAM>(points.data()));
    }
    Points Get() const {
        user::ServeMessages();
        Points points(20);
        points.resize(
            static_cast<std::size_t>(Send(QVENM_GETPOINTS, points.size(), reinterpret_cast<LPARAM>(points.data()))));
        return points;
    }
    static POINT At(LONG x, LONG y) { return {2 * x, 200 - 2 * y}; }
    void Drag(LONG fromX, LONG fromY, LONG toX, LONG toY) const {
        user::Drag(envelope, At(fromX, fromY), At(toX, toY));
    }

    HWND envelope = nullptr;
};

}  // namespace

void PrintTo(const QVENVELOPEPOINT& point, std::ostream* out) { *out << point.x << "," << point.y; }

TEST_F(EnvelopeTest, GainsAndLosesPointsByTheMouse) {
    EXPECT_EQ(Get(), (Points{{0, 100}, {100, 100}}));
    Drag(50, 99, 50, 50);
    EXPECT_EQ(Get(), (Points{{0, 100}, {50, 50}, {100, 100}}));
    Drag(0, 100, 30, 20);
    EXPECT_EQ(Get(), (Points{{0, 20}, {50, 50}, {100, 100}})) << "the ends keep their places";
    Drag(50, 50, 150, 50);
    EXPECT_EQ(Get(), (Points{{0, 20}, {99, 50}, {100, 100}}));
    user::RightClick(envelope, At(99, 50).x - 4, At(99, 50).y);
    EXPECT_EQ(Get(), (Points{{0, 20}, {100, 100}}));
}

TEST_F(EnvelopeTest, MovesWhatIsSelected) {
    const struct {
        LONG by;
        int locked;
        Points then;
    } rows[] = {{-30, -1, {{0, 0}, {10, 50}, {20, 50}, {80, 50}, {100, 0}}},
                {-30, 1, {{0, 0}, {20, 50}, {21, 50}, {31, 50}, {80, 50}, {100, 0}}},
                {-30, 2, {{0, 0}, {20, 50}, {40, 50}, {50, 50}, {80, 50}, {100, 0}}}};
    for (const auto& row : rows) {
        Set({{0, 0}, {20, 50}, {40, 50}, {50, 50}, {80, 50}, {100, 0}});
        for (LPARAM i = 0; i < 6; ++i) Send(QVENM_LOCKPOINT, i == row.locked, i);
        Drag(35, 80, 55, 30);
        Drag(40, 50, 40 + row.by, 50);
        EXPECT_EQ(Get(), row.then) << row.locked;
    }
    user::SavePicture(envelope, "envelope");
}

TEST_F(EnvelopeTest, KeepsTheSelectionUnderThePointer) {
    const Points points{{0, 0}, {40, 50}, {50, 50}, {100, 0}};
    Set(points);
    Drag(35, 80, 55, 30);
    user::MoveTo(envelope, At(40, 50).x, At(40, 50).y);
    user::Press();
    for (const LONG y : {130, 50}) user::MoveTo(envelope, At(40, y).x, At(40, y).y);
    user::Release();
    EXPECT_EQ(Get(), points) << "also when the pointer was above the range";
}

TEST_F(EnvelopeTest, TakesBackADragAndKeepsLocksInStep) {
    Set({{0, 0}, {30, 50}, {60, 50}, {100, 0}});
    Send(QVENM_LOCKPOINT, TRUE, 2);
    user::MoveTo(envelope, At(30, 50).x, At(30, 50).y);
    user::Press();
    user::MoveTo(envelope, At(40, 10).x, At(40, 10).y);
    user::Key(VK_ESCAPE);
    user::Release();
    EXPECT_EQ(Get(), (Points{{0, 0}, {30, 50}, {60, 50}, {100, 0}}));
    user::RightClick(envelope, At(30, 50).x, At(30, 50).y);
    Drag(60, 50, 60, 10);
    EXPECT_EQ(Get(), (Points{{0, 0}, {60, 50}, {100, 0}})) << "it is still locked";
    EXPECT_FALSE(Send(QVENM_LOCKPOINT, TRUE, 3));
}

TEST_F(EnvelopeTest, LeavesPointsAloneThatArriveInADrag) {
    Set({{0, 0}, {30, 50}, {60, 50}, {100, 0}});
    const Points others{{0, 0}, {10, 10}, {20, 20}, {100, 0}};
    user::MoveTo(envelope, At(60, 50).x, At(60, 50).y);
    user::Press();
    user::Then([&] { Set(others); });
    user::MoveTo(envelope, At(70, 90).x, At(70, 90).y);
    user::Release();
    EXPECT_EQ(Get(), others);
}

TEST_F(EnvelopeTest, EndsAtItsMarkerAndPutsPointsInOrder) {
    Set({{0, 0}, {50, 1}, {40, 2}, {30, 3}, {100, 4}});
    Send(QVENM_NORMALISE);
    EXPECT_EQ(Get(), (Points{{0, 0}, {50, 1}, {100, 4}}));
    Set({{0, 1}, {30, 2}, {60, 3}, {100, 4}});
    Send(QVENM_SHOWMARKER, TRUE);
    Send(QVENM_SETMARKER, 0, 50);
    EXPECT_EQ(Get(), (Points{{0, 1}, {30, 2}, {50, 4}}));
    const QVENVELOPEPOINT one{};
    EXPECT_EQ(Send(QVENM_SETPOINTS, 1, reinterpret_cast<LPARAM>(&one)), 0);
}
