#include "tools/resources/compiler.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <map>
#include <optional>

#include "platform/base/resource_format.h"
#include "tools/resources/container.h"
#include "tools/resources/dialog.h"
#include "tools/resources/menu.h"
#include "tools/resources/picture.h"
#include "tools/resources/source.h"
#include "tools/resources/vector_picture.h"

namespace {

constexpr ResourceKey Type(std::uint16_t number) { return {number, {}}; }

enum ResourceType : std::uint16_t {
    CursorType = 1,
    BitmapType = 2,
    IconType = 3,
    MenuType = 4,
    DialogType = 5,
    FontType = 8,
    AcceleratorType = 9,
    RawType = 10,
    CursorGroupType = 12,
    IconGroupType = 14,
    VersionType = 16,
    PngType = 32
};

struct LanguageName {
    std::string_view name;
    std::uint16_t id;
};
constexpr LanguageName Languages[] = {{"neutral", 0},     {"english", 0x409}, {"german", 0x407},  {"french", 0x40C},
                                      {"spanish", 0x40A}, {"italian", 0x410}, {"japanese", 0x411}};

/// Their constants are known in every source.
constexpr const char* StandardHeaders[] = {"platform/window/window.h", "platform/window/dialog.h",
                                           "platform/window/menu.h", "platform/controls/styles.h"};

/// Vector sources are drawn for usual and for large screens.
constexpr int VectorScales[] = {1, 2};

bool IsVector(std::string_view file) { return file.substr(0, file.find('#')).ends_with(".svg"); }

/// 0xRRGGBB
Pixel ColourOf(std::uint32_t colour) {
    const auto channel = [&](int shift) { return static_cast<std::uint8_t>(colour >> shift); };
    return {channel(0), channel(8), channel(16), 255};
}

class Compiler {
public:
    explicit Compiler(const CompilerOptions& options) : options_(options) {}

    CompiledResources Run() {
        for (const char* header : StandardHeaders) Include(header, {});
        for (const std::string& source : options_.sources) Compile(source);
        return {resources_.Container(), std::move(files_)};
    }

private:
    void Compile(const std::string& path);
    void ReadStatement(SourceReader* source);
    void ReadLanguage(SourceReader* source);
    void ReadStrings(SourceReader* source);
    void ReadTexts(SourceReader* source);
    void ReadVersion(SourceReader* source);
    void ReadBitmap(SourceReader* source);
    void ReadPictureGroup(SourceReader* source, bool isCursor);
    void ReadPngPicture(SourceReader* source);
    void ReadData(SourceReader* source, const ResourceKey& type);
    ResourceKey ReadKey(SourceReader* source);
    std::uint16_t Language(const Place& place) const;
    void Add(const ResourceKey& type, const ResourceKey& name, std::vector<std::uint8_t> data, const Place& place) {
        resources_.Add(type, name, Language(place), std::move(data), place);
    }
    std::string Find(const std::string& name, const Place& place);
    VectorPicture FindVector(const std::string& name, const Place& place);
    void Include(const std::string& name, const Place& place) { ReadConstants(Find(name, place), &constants_); }

    const CompilerOptions& options_;
    Constants constants_;
    ResourceSet resources_;
    std::vector<std::string> files_;
    std::string folder_;  ///< of the present source
    std::optional<std::uint16_t> language_;
};

/// What goes wrong in `work` is reported at the place.
template <typename Work>
auto At(const Place& place, Work work) {
    try {
        return work();
    } catch (const SourceError&) {
        throw;
    } catch (const std::runtime_error& error) {
        throw SourceError(place, error.what());
    }
}

std::string Compiler::Find(const std::string& name, const Place& place) {
    std::vector<std::string> folders{folder_};
    folders.insert(folders.end(), options_.folders.begin(), options_.folders.end());
    for (const std::string& folder : folders) {
        const std::filesystem::path path = std::filesystem::path(folder) / name;
        if (!std::filesystem::is_regular_file(path)) continue;
        files_.push_back(path.string());
        return files_.back();
    }
    throw SourceError(place, "the file \"" + name + "\" doesn't exist");
}

VectorPicture Compiler::FindVector(const std::string& name, const Place& place) {
    const std::size_t hash = name.find('#');
    const std::string path = Find(name.substr(0, hash), place);
    return At(place, [&] { return VectorPicture(path, hash == std::string::npos ? "" : name.substr(hash + 1)); });
}

void Compiler::Compile(const std::string& path) {
    files_.push_back(path);
    folder_ = std::filesystem::path(path).parent_path().string();
    language_.reset();
    SourceReader source(path, ReadFile(path), constants_);
    while (source.Next().kind != Token::Kind::End) ReadStatement(&source);
}

void Compiler::ReadStatement(SourceReader* source) {
    const Place place = source->Next().place;
    const auto addBlock = [&](std::uint16_t type, auto read) {
        const ResourceKey name = ReadKey(source);
        Add(Type(type), name, read(source), place);
    };
    if (source->TakeIf("include")) {
        Include(source->Text(), place);
    } else if (source->TakeIf("language")) {
        ReadLanguage(source);
    } else if (source->TakeIf("dialog")) {
        addBlock(DialogType, [](SourceReader* rest) {
            rest->Expect(",");
            return ReadDialog(rest);
        });
    } else if (source->TakeIf("menu")) {
        addBlock(MenuType, ReadMenu);
    } else if (source->TakeIf("accelerators")) {
        addBlock(AcceleratorType, ReadAccelerators);
    } else if (source->TakeIf("strings")) {
        ReadStrings(source);
    } else if (source->TakeIf("texts")) {
        ReadTexts(source);
    } else if (source->TakeIf("version")) {
        ReadVersion(source);
    } else if (source->TakeIf("bitmap")) {
        ReadBitmap(source);
    } else if (source->TakeIf("icon")) {
        ReadPictureGroup(source, false);
    } else if (source->TakeIf("cursor")) {
        ReadPictureGroup(source, true);
    } else if (source->TakeIf("png")) {
        ReadPngPicture(source);
    } else if (source->TakeIf("font")) {
        ReadData(source, Type(FontType));
    } else if (source->TakeIf("rcdata")) {
        ReadData(source, Type(RawType));
    } else if (source->TakeIf("data")) {
        const ResourceKey type = ReadKey(source);
        source->Expect(",");
        ReadData(source, type);
    } else {
        source->Fail("unknown statement '" + source->Next().text + "'");
    }
}

ResourceKey Compiler::ReadKey(SourceReader* source) {
    if (source->Next().kind != Token::Kind::Text) return {source->Word(), {}};
    std::string text = source->Next().text;
    const bool isPlain = std::all_of(text.begin(), text.end(), [](char c) { return c > ' ' && c < 0x7F; });
    if (text.empty() || !isPlain) source->Fail("names consist of ASCII characters without blanks");
    source->Take();
    std::transform(text.begin(), text.end(), text.begin(),
                   [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; });
    return {0, text};
}

std::uint16_t Compiler::Language(const Place& place) const {
    if (!language_) throw SourceError(place, "a 'language' statement has to come first");
    return *language_;
}

void Compiler::ReadLanguage(SourceReader* source) {
    for (const LanguageName& language : Languages) {
        if (!source->TakeIf(language.name)) continue;
        language_ = language.id;
        return;
    }
    language_ = source->Word();
}

void Compiler::ReadStrings(SourceReader* source) {
    source->Expect("{");
    while (!source->TakeIf("}")) {
        const Place place = source->Next().place;
        const std::uint16_t id = source->Word();
        source->Expect(",");
        resources_.AddString(id, Language(place), ReadWideText(source), place);
    }
}

void Compiler::ReadTexts(SourceReader* source) {
    const ResourceKey type = ReadKey(source);
    source->Expect("{");
    while (!source->TakeIf("}")) {
        const Place place = source->Next().place;
        const ResourceKey name = ReadKey(source);
        source->Expect(",");
        ByteWriter out;
        out.TerminatedText(source->Text());
        Add(type, name, out.bytes, place);
    }
}

void Compiler::ReadVersion(SourceReader* source) {
    const Place place = source->Next().place;
    ByteWriter texts;
    source->Expect("{");
    while (!source->TakeIf("}")) {
        texts.TerminatedText(source->Text());
        source->Expect(",");
        texts.TerminatedText(source->Text());
    }
    texts.Byte(0);

    VersionBlock block{};
    block.signature = VersionSignature;
    const auto& [major, minor, build, revision] = options_.version;
    block.fileVersion[0] = block.productVersion[0] = static_cast<std::uint32_t>(major) << 16 | minor;
    block.fileVersion[1] = block.productVersion[1] = static_cast<std::uint32_t>(build) << 16 | revision;
    block.size = static_cast<std::uint32_t>(sizeof(block) + texts.bytes.size());
    block.language = Language(place);
    block.codePage = VersionCodePage;
    ByteWriter out;
    out.Raw({reinterpret_cast<const char*>(&block), sizeof(block)});
    out.bytes.insert(out.bytes.end(), texts.bytes.begin(), texts.bytes.end());
    Add(Type(VersionType), {1, {}}, out.bytes, place);
}

void Compiler::ReadBitmap(SourceReader* source) {
    const Place place = source->Next().place;
    const ResourceKey name = ReadKey(source);
    source->Expect(",");
    const std::string file = source->Text();
    int bits = 0;
    std::optional<Pixel> ground;
    std::map<int, std::string> twins;
    while (source->TakeIf(",")) {
        if (source->TakeIf("scale")) {
            const int scale = source->Word();
            twins[scale] = Find(source->Text(), place);
        } else if (source->TakeIf("over")) {
            ground = ColourOf(source->DoubleWord());
        } else {
            bits = source->Word();
        }
    }
    if (bits != 0 && bits != 1 && bits != 4 && bits != 8 && bits != 24 && bits != 32)
        throw SourceError(place, "a bitmap has 1, 4, 8, 24 or 32 bits");

    const auto add = [&](int scale, auto makePicture) {
        const ResourceKey type = scale == 1 ? Type(BitmapType) : ResourceKey{0, "BITMAP@" + std::to_string(scale)};
        const auto data = At(place, [&] {
            Picture picture = makePicture();
            if (ground) LayOver(&picture, *ground);
            return BitmapData(std::move(picture), bits);
        });
        Add(type, name, data, place);
    };
    if (IsVector(file)) {
        const VectorPicture drawing = FindVector(file, place);
        for (const int scale : VectorScales) add(scale, [&] { return drawing.Draw(scale); });
    } else {
        twins[1] = Find(file, place);
    }
    for (const auto& [scale, path] : twins) add(scale, [&] { return ReadPng(path); });
}

void Compiler::ReadPictureGroup(SourceReader* source, bool isCursor) {
    const Place place = source->Next().place;
    const ResourceKey name = ReadKey(source);
    PictureGroup group(isCursor);
    while (source->TakeIf(",")) {
        const Place picturePlace = source->Next().place;
        const std::string file = source->Text();
        std::uint16_t hotX = 0, hotY = 0;
        if (isCursor) {
            source->Expect(",");
            hotX = source->Word();
            source->Expect(",");
            hotY = source->Word();
        }
        const auto add = [&](int scale, auto makePicture) {
            const std::uint16_t number = resources_.NextPicture();
            const auto data =
                At(picturePlace, [&] { return group.Add(makePicture(), hotX * scale, hotY * scale, number); });
            Add(Type(isCursor ? CursorType : IconType), {number, {}}, data, picturePlace);
        };
        if (!IsVector(file)) {
            const std::string path = Find(file, picturePlace);
            add(1, [&] { return ReadPng(path); });
            continue;
        }
        const VectorPicture drawing = FindVector(file, picturePlace);
        if (isCursor) {
            for (const int scale : VectorScales) add(scale, [&] { return drawing.Draw(scale); });
            continue;
        }
        source->Expect("{");
        do {
            const int width = source->Word();
            add(1, [&] { return drawing.Draw(width / drawing.Width()); });
        } while (source->TakeIf(","));
        source->Expect("}");
    }
    if (group.IsEmpty()) source->Fail("expected ',' and a picture");
    Add(Type(isCursor ? CursorGroupType : IconGroupType), name, group.List(), place);
}

void Compiler::ReadPngPicture(SourceReader* source) {
    const Place place = source->Next().place;
    const ResourceKey name = ReadKey(source);
    source->Expect(",");
    const VectorPicture drawing = FindVector(source->Text(), place);
    Add(Type(PngType), name, At(place, [&] { return PngData(drawing.Draw(1)); }), place);
}

void Compiler::ReadData(SourceReader* source, const ResourceKey& type) {
    const Place place = source->Next().place;
    const ResourceKey name = ReadKey(source);
    source->Expect(",");
    const std::string content = ReadFile(Find(source->Text(), place));
    Add(type, name, {content.begin(), content.end()}, place);
}

}  // namespace

CompiledResources CompileResources(const CompilerOptions& options) { return Compiler(options).Run(); }
