#include "app/files/pool_columns.h"

#include <algorithm>
#include <cstring>

#include "app/program_texts.h"
#include "platform/base/registry.h"

const std::array<PoolColumnInfo, POOLCOLUMN_COUNT> PoolColumns{{
    {40150, 176, true, 1},   {40152, 96, false, 2},   {40202, 128, true, 3},   {40160, 80, false, 6},
    {40158, 96, true, 5},    {40161, 152, true, 7},   {40162, 240, true, 8},   {40153, 128, true, 4},
    {40163, 160, false, 9},  {40164, 112, false, 12}, {40165, 80, false, 13},  {40166, 80, false, 14},
    {40167, 160, false, 10}, {40168, 128, true, 15},  {40169, 112, false, 16}, {40170, 168, true, 17},
    {40171, 128, true, 18},  {40172, 112, false, 19}, {40173, 120, false, 20}, {40174, 96, false, 21},
    {40175, 160, false, 11}, {40176, 128, true, 22},
}};

namespace {

constexpr LONG AllColumnsId = 3700;
constexpr LONG VisibleCountId = 3701;
constexpr LONG VisibleColumnsId = 3707;
constexpr WORD NameFlags = QVSPCOL_IMAGESTRIP;

/// As columns are stored.
struct StoredColumn {
    short width;
    short pixelWidth;
    WORD flags;
    WORD title;
    LONG column;
    DWORD reserved;
};
static_assert(sizeof(StoredColumn) == 16);
using StoredColumns = std::array<StoredColumn, POOLCOLUMN_COUNT>;

bool ReadColumns(LONG id, StoredColumns* out) {
    return QvGetMetricBinary(program.settings, id, out, sizeof *out) == sizeof *out;
}

bool IsColumn(LONG column) { return column >= 0 && column < POOLCOLUMN_COUNT; }

}  // namespace

PoolColumnSet::PoolColumnSet() {
    Reset();
    known_ = visible_;
}

void PoolColumnSet::Reset() {
    titles_.clear();
    for (int column = 0; column < POOLCOLUMN_COUNT; ++column) {
        const PoolColumnInfo& information = PoolColumns[static_cast<std::size_t>(column)];
        const WORD flags =
            (information.isLeft ? QVSPCOL_LEFT : QVSPCOL_RIGHT) | (column == COLUMN_NAME ? NameFlags : 0);
        all_[static_cast<std::size_t>(column)] = {
            information.width, 0, flags, static_cast<WORD>(titles_.size()), column, nullptr};
        titles_.append(ProgramText(TEXT_FIRSTCOLUMN + static_cast<UINT>(column))).push_back('\0');
    }
    visible_.assign(all_.begin(), all_.end());
    std::sort(visible_.begin(), visible_.end(), [](const _spreadcol& a, const _spreadcol& b) {
        return PoolColumns[static_cast<std::size_t>(a.value)].place <
               PoolColumns[static_cast<std::size_t>(b.value)].place;
    });
}

void PoolColumnSet::Load() {
    ReadStored();
    known_ = visible_;
}

/// Only widths and places are taken over: titles and alignments are the program's.
void PoolColumnSet::ReadStored() {
    StoredColumns stored;
    if (ReadColumns(AllColumnsId, &stored))
        for (const StoredColumn& record : stored)
            if (IsColumn(record.column) && record.width > 0)
                all_[static_cast<std::size_t>(record.column)].width = record.width;
    const LONG count = QvGetMetricEx(program.settings, VisibleCountId, 1, POOLCOLUMN_COUNT, POOLCOLUMN_COUNT);
    if (!ReadColumns(VisibleColumnsId, &stored)) return;
    visible_.clear();
    for (LONG place = 0; place < count; ++place) {
        const StoredColumn& record = stored[static_cast<std::size_t>(place)];
        if (!IsColumn(record.column) || PlaceOf(record.column) != QVSPREAD_ALL) continue;
        visible_.push_back(all_[static_cast<std::size_t>(record.column)]);
        if (record.width > 0) visible_.back().width = record.width;
    }
    if (visible_.empty()) Reset();
}

void PoolColumnSet::Save() {
    const auto isSame = [](const _spreadcol& a, const _spreadcol& b) {
        return a.value == b.value && a.width == b.width;
    };
    if (std::ranges::equal(visible_, known_, isSame)) return;
    const auto toStored = [](const _spreadcol& column) {
        return StoredColumn{column.width, column.pixelWidth, column.flags, column.title, column.value, 0};
    };
    StoredColumns all{}, visible{};
    std::transform(all_.begin(), all_.end(), all.begin(), toStored);
    std::transform(visible_.begin(), visible_.end(), visible.begin(), toStored);
    for (const _spreadcol& column : visible_) all[static_cast<std::size_t>(column.value)] = toStored(column);
    const auto count = static_cast<DWORD>(visible_.size());
    const QVMETRICVALUE values[] = {{VisibleCountId, REG_DWORD, &count, sizeof count},
                                    {AllColumnsId, REG_BINARY, &all, sizeof all},
                                    {VisibleColumnsId, REG_BINARY, &visible, sizeof visible}};
    if (SUCCEEDED(QvSetMetrics(program.settings, values, std::size(values)))) known_ = visible_;
}

int PoolColumnSet::ColumnAt(DWORD place) const {
    return place < visible_.size() ? static_cast<int>(visible_[place].value) : int{POOLCOLUMN_NONE};
}

DWORD PoolColumnSet::PlaceOf(int column) const {
    const auto found =
        std::find_if(visible_.begin(), visible_.end(), [&](const _spreadcol& shown) { return shown.value == column; });
    return found == visible_.end() ? QVSPREAD_ALL : static_cast<DWORD>(found - visible_.begin());
}

bool PoolColumnSet::CanHide() const {
    return std::count_if(visible_.begin(), visible_.end(), [](const _spreadcol& c) { return c.pixelWidth > 0; }) >= 2;
}

void PoolColumnSet::Hide(DWORD place) {
    const _spreadcol column = visible_[place];
    all_[static_cast<std::size_t>(column.value)] = column;
    visible_.erase(visible_.begin() + static_cast<std::ptrdiff_t>(place));
}

void PoolColumnSet::Show(int column) { visible_.push_back(all_[static_cast<std::size_t>(column)]); }

QVSPREADLAYOUT PoolColumnSet::Layout() {
    visible_.reserve(POOLCOLUMN_COUNT);
    return {static_cast<DWORD>(visible_.size()), POOLCOLUMN_COUNT, 0, visible_.data(), titles_.data()};
}
