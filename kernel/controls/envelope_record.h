#pragma once

#include "kernel/controls/envelope_curve.h"
#include "platform/controls/control.h"
#include "platform/screen/painter.h"

class Envelope : public Control {
public:
    using Control::Control;
    ~Envelope() { DeleteObject(background_); }
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);

private:
    enum class Drag { None, Point, Group, Marker, Band };
    static constexpr int None = EnvelopeCurve::None;

    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT SetPoints(int count, const QVENVELOPEPOINT* points);
    LRESULT SetLimit(UINT message, WPARAM index, LONG value);
    void Reset();
    void EndAtMarker();
    void TellSelection(LPARAM selection) const;
    void TellSelection() const;
    void TellPosition(POINT pixel) const;

    POINT PixelOf(const QVENVELOPEPOINT& point) const;
    QVENVELOPEPOINT ValueAt(POINT pixel) const;
    RECT SquareOf(const QVENVELOPEPOINT& point) const;  ///< what shows the point, and can be grabbed
    LONG MarkerPixel() const;
    int PointAt(POINT pixel) const;
    int SegmentAt(POINT pixel) const;
    bool IsOnMarker(POINT pixel) const;

    // What the user does to the curve. A refusal is heard.
    void Select(int start, int end);
    int Insert(POINT pixel);
    bool Delete(int index);
    bool MoveSelection(LONG dx, LONG dy);
    void DeleteSelection();
    bool Refuses() const;

    void Press(POINT pixel, bool isDouble);
    void TakeHold(int index, POINT pixel);
    void OnMouseMove(POINT pixel);
    void DragPoint(POINT pixel);
    void DragSelection(POINT pixel);
    void Release(POINT pixel);
    void SelectBand(POINT pixel);
    void PressRight(POINT pixel, bool isDouble);
    void Cancel();
    void ForgetDrag();
    bool ShowCursor() const;

    void OnKeyDown(WPARAM key);
    void DragByKey(WPARAM key) const;
    void MoveByKey(WPARAM key);
    void ExtendByKey(bool isRight);

    void Paint();
    void DrawGround(HDC dc) const;
    void DrawGrid(HDC dc) const;
    void DrawCurve(HDC dc) const;

    EnvelopeCurve curve_;
    bool movesStart_ = false;  ///< of the selection, by Shift and the arrows
    bool isReadOnly_ = false;
    bool needsControl_ = false;
    bool isQuiet_ = false;
    HWND selectionWindow_ = nullptr, positionWindow_ = nullptr, markerWindow_ = nullptr;

    COLORREF gridColour_ = look::GridLine;
    COLORREF ground_ = GetSysColor(COLOR_WINDOW);
    HBITMAP background_ = nullptr;
    bool hasDiagonal_ = false;
    int columns_ = -1, rows_ = -1;

    Drag drag_ = Drag::None;
    int dragged_ = None;
    bool isSegment_ = false;  ///< selected by a click on its line, for the drag
    POINT anchor_{}, corner_{};
    std::vector<EnvelopePoint> before_;  ///< the press
};
