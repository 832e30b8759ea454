#pragma once

#include <string>

#include "platform/media/windowsmedia/header.h"
#include "plugins/framework/summary_rows.h"

// What a file's header tells, as the rows that the program exchanges.

/// A text of the summary and the attribute that holds it.
struct WMTextField {
    DWORD id;  ///< a RIFF INFO code
    LPCWSTR attribute;
    LPCWSTR elsewhere = nullptr;  ///< what other programs call it
};
constexpr WMTextField WMTextFields[] = {
    {FourCC("INAM"), u"Title"},           {FourCC("IART"), u"Author"},
    {FourCC("IENG"), u"Artist"},          {FourCC("ICMT"), u"Description"},
    {FourCC("ICOP"), u"Copyright"},       {FourCC("IGNR"), u"WM/Genre"},
    {FourCC("ISRC"), u"WM/AlbumTitle"},   {FourCC("ICRD"), u"WM/Year", u"date"},
    {FourCC("ISBJ"), u"Rating"},          {FourCC("TRCK"), u"WM/Track", u"WM/TrackNumber"},
    {FourCC("TURL"), u"WM/PromotionURL"}, {FourCC("IMUS"), u"WM/Composer"},
};

// Of loop files, as binary attributes.
constexpr LPCWSTR WMLoopChunk = u"QvZolvChunk";
constexpr LPCWSTR WMStretchChunk = u"QvZolvStretchChunk";
constexpr LPCWSTR WMStretchList = u"QvZolvStretchList";

/// Belongs to the file that it describes, like a stream.
class CWMSummary final : public SummaryRows {
public:
    explicit CWMSummary(IUnknown& owner) : owner_(owner) {}
    ~CWMSummary() override = default;

    /// Drops what was there. Without a header there are no rows.
    void Load(IWMHeaderInfo* header);

    ULONG AddRef() override { return owner_.AddRef(); }
    ULONG Release() override { return owner_.Release(); }

private:
    IUnknown& owner_;
};

struct WMSummaryTexts;
/// Texts, commands, markers and loops into a header. Texts that the summary lacks come from `fallback`, when there is
/// one.
HRESULT WriteSummaryTo(IWMHeaderInfo& header, IQvSummaryInfo* summary, const WMSummaryTexts* fallback);
/// Takes out of a header what the summary is to replace.
void RemoveSummary(IWMHeaderInfo& header, IQvSummaryInfo* summary);
