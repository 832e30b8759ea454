#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/com/object.h"

// The header of a Windows Media file: what streams it has, and all that is written down about them.

/// Not a file of this kind, or a damaged one.
constexpr HRESULT NS_E_INVALID_DATA = MakeHresult(0x8004E00B);
constexpr HRESULT NS_E_FILE_OPEN_FAILED = MakeHresult(0x8004E007);
/// The file has no attribute, marker or command of that name or number.
constexpr HRESULT ASF_E_NOTFOUND = MakeHresult(0x8004E00A);

enum class WMT_ATTR_DATATYPE : WORD { String = 0, Binary = 1, Bool = 2, Dword = 3, Qword = 4, Word = 5 };

struct WMAttribute {
    WMT_ATTR_DATATYPE type = WMT_ATTR_DATATYPE::String;
    std::vector<BYTE> value;

    static WMAttribute Text(std::u16string_view text);
    static WMAttribute Dword(DWORD value, WMT_ATTR_DATATYPE type = WMT_ATTR_DATATYPE::Dword);
    static WMAttribute Qword(ULONGLONG value);
    std::u16string AsText() const;  ///< up to the terminator; empty for other types
    ULONGLONG AsNumber() const;     ///< 0 for texts and bytes
};

struct WMMarker {
    LONGLONG time = 0;  ///< in 100-ns units, from the film's beginning
    std::u16string name;
};
struct WMScript {
    LONGLONG time = 0;
    std::u16string type;
    std::u16string command;
};
struct WMCodec {
    bool isSound = false;
    std::u16string name;
    std::u16string description;
    std::vector<BYTE> information;  ///< the format tag, or the four characters of the compression
};

struct AsfObject {
    GUID id{};
    std::vector<BYTE> data;  ///< without id and size
};

struct AsfStream {
    WORD number = 0;
    bool isSound = false;
    bool isVideo = false;
    std::vector<BYTE> format;  ///< a WAVEFORMATEX or BITMAPINFOHEADER with what belongs to it
    DWORD bitrate = 0;
    DWORD bufferWindow = 0;    ///< in ms
    LONGLONG averageTime = 0;  ///< of a picture; 0 when the file doesn't say
};

struct AsfFileProperties {
    GUID fileId;
    ULONGLONG fileSize;
    ULONGLONG created;  ///< as a FILETIME
    ULONGLONG packets;
    ULONGLONG playDuration;  ///< with the preroll
    ULONGLONG sendDuration;
    ULONGLONG preroll;  ///< in ms
    DWORD flags;
    DWORD smallestPacket;
    DWORD largestPacket;
    DWORD bitrate;
};
static_assert(sizeof(AsfFileProperties) == 80);
/// Of recordings that aren't finished, whose sizes and lengths mean nothing.
constexpr DWORD AsfBroadcastFlag = 1;

/// The header as values. Objects that nobody here knows are kept as they are.
class AsfHeader {
public:
    HRESULT Read(HANDLE file);
    /// With padding up to `size`; nothing when it doesn't fit. 0 asks for as little as there must be.
    std::vector<BYTE> Bytes(std::size_t size = 0) const;

    AsfFileProperties properties{};
    std::vector<AsfStream> streams;
    std::vector<std::pair<std::u16string, WMAttribute>> attributes;
    std::vector<WMMarker> markers;
    std::vector<WMScript> scripts;
    std::vector<WMCodec> codecs;
    std::vector<std::vector<WORD>> exclusions;  ///< of the streams of each one is shown, by bit rate
    bool isProtected = false;
    std::string licenceAddress;
    std::vector<AsfObject> objects;    ///< all others
    std::vector<AsfObject> extension;  ///< what lies in the header extension, without padding
    std::size_t size = 0;              ///< in the file: the data object begins there
    std::size_t end = 0;               ///< of what counts: the rest of an older one can lie behind it

    /// Sound and pictures; of those that exclude each other the richest one.
    std::vector<const AsfStream*> Outputs() const;
    LONGLONG Preroll() const;   ///< in 100-ns units
    LONGLONG Duration() const;  ///< without the preroll
    const WMAttribute* Find(std::u16string_view name) const;
    void Set(std::u16string_view name, WMAttribute attribute);
    void Remove(std::u16string_view name);

private:
    void Parse(const AsfObject& object);
    void ParseExtension(const AsfObject& object);
    void ParseExclusion(std::span<const BYTE> data);
    void ParseStream(std::span<const BYTE> data);
    void ParseStreamExtension(const std::vector<BYTE>& data);
    AsfStream& StreamOf(WORD number);
};

constexpr std::size_t AsfDataObjectBytes = 50;

/// Texts, numbers, markers and commands of a file. Stream 0 is the file itself.
struct IWMHeaderInfo : IUnknown {
    virtual HRESULT GetAttributeByName(WORD stream, LPCWSTR name, WMAttribute* attribute) = 0;
    virtual HRESULT SetAttribute(WORD stream, LPCWSTR name, const WMAttribute& attribute) = 0;
    virtual HRESULT RemoveAttribute(WORD stream, LPCWSTR name) = 0;
    virtual WORD GetMarkerCount() = 0;
    virtual HRESULT GetMarker(WORD index, WMMarker* marker) = 0;
    virtual HRESULT AddMarker(const WMMarker& marker) = 0;
    virtual HRESULT RemoveMarker(WORD index) = 0;
    virtual WORD GetScriptCount() = 0;
    virtual HRESULT GetScript(WORD index, WMScript* script) = 0;
    virtual HRESULT AddScript(const WMScript& script) = 0;
    virtual HRESULT RemoveScript(WORD index) = 0;
    virtual DWORD GetCodecInfoCount() = 0;
    virtual HRESULT GetCodecInfo(DWORD index, WMCodec* codec) = 0;
};
template <>
inline constexpr IID InterfaceId<IWMHeaderInfo>{
    0x5B1C7E20, 0x3A94, 0x4F0D, {0x9B, 0x57, 0x21, 0xE8, 0x6C, 0x4D, 0x90, 0x13}};

/// The same for objects that have a header.
class HeaderInfo : public IWMHeaderInfo {
public:
    HRESULT GetAttributeByName(WORD stream, LPCWSTR name, WMAttribute* attribute) override;
    HRESULT SetAttribute(WORD stream, LPCWSTR name, const WMAttribute& attribute) override;
    HRESULT RemoveAttribute(WORD stream, LPCWSTR name) override;
    WORD GetMarkerCount() override { return static_cast<WORD>(header_.markers.size()); }
    HRESULT GetMarker(WORD index, WMMarker* marker) override;
    HRESULT AddMarker(const WMMarker& marker) override;
    HRESULT RemoveMarker(WORD index) override;
    WORD GetScriptCount() override { return static_cast<WORD>(header_.scripts.size()); }
    HRESULT GetScript(WORD index, WMScript* script) override;
    HRESULT AddScript(const WMScript& script) override;
    HRESULT RemoveScript(WORD index) override;
    DWORD GetCodecInfoCount() override { return static_cast<DWORD>(header_.codecs.size()); }
    HRESULT GetCodecInfo(DWORD index, WMCodec* codec) override;

protected:
    ~HeaderInfo() = default;

    AsfHeader header_;
};
template <>
inline constexpr IID InterfaceId<HeaderInfo> = InterfaceId<IWMHeaderInfo>;
