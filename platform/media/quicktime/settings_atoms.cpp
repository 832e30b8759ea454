#include "platform/media/quicktime/settings_atoms.h"

#include <algorithm>

#include "platform/media/quicktime/codes.h"

namespace {

constexpr std::size_t ContainerHeader = 12;
constexpr std::size_t AtomHeader = 20;  ///< size, type, number, 2 bytes, how many atoms it holds, 4 bytes
constexpr int DeepestGroup = 8;
constexpr DWORD Root = MovieCode("sean");

DWORD NumberAt(std::span<const BYTE> data, std::size_t place, std::size_t bytes) {
    DWORD number = 0;
    for (const BYTE byte : data.subspan(place, bytes)) number = number << 8 | byte;
    return number;
}

}  // namespace

bool SettingsAtoms::ParseInto(Atom& parent, std::span<const BYTE> data, std::size_t count, int depth) {
    if (depth > DeepestGroup) return false;
    for (std::size_t i = 0; i < count; ++i) {
        if (data.size() < AtomHeader) return false;
        const std::size_t size = NumberAt(data, 0, 4), atoms = NumberAt(data, 14, 2);
        if (size < AtomHeader || size > data.size()) return false;
        Atom atom{.type = NumberAt(data, 4, 4), .id = NumberAt(data, 8, 4), .data = {}, .atoms = {}};
        const std::span<const BYTE> body = data.subspan(AtomHeader, size - AtomHeader);
        if (atoms == 0)
            atom.data.assign(body.begin(), body.end());
        else if (!ParseInto(atom, body, atoms, depth + 1))
            return false;
        parent.atoms.push_back(std::move(atom));
        data = data.subspan(size);
    }
    return true;
}

std::optional<SettingsAtoms> SettingsAtoms::Parse(std::span<const BYTE> data) {
    SettingsAtoms settings;
    Atom container;
    if (data.size() < ContainerHeader || !ParseInto(container, data.subspan(ContainerHeader), 1, 0)) return {};
    if (container.atoms.front().type != Root) return {};
    settings.root_ = std::move(container.atoms.front());
    return settings;
}

void SettingsAtoms::Write(const Atom& atom, std::vector<BYTE>& out) {
    const std::size_t start = out.size();
    const std::vector<BYTE> header = NumberBytes()
                                         .Add(4, 0)
                                         .Add(4, atom.type)
                                         .Add(4, atom.id)
                                         .Add(2, 0)
                                         .Add(2, static_cast<DWORD>(atom.atoms.size()))
                                         .Add(4, 0)
                                         .Take();
    out.insert(out.end(), header.begin(), header.end());
    out.insert(out.end(), atom.data.begin(), atom.data.end());
    for (const Atom& inner : atom.atoms) Write(inner, out);
    const std::vector<BYTE> size = NumberBytes().Add(4, static_cast<DWORD>(out.size() - start)).Take();
    std::ranges::copy(size, out.begin() + static_cast<std::ptrdiff_t>(start));
}

std::vector<BYTE> SettingsAtoms::Bytes() const {
    std::vector<BYTE> out(ContainerHeader);
    Atom root = root_;
    root.type = Root;
    Write(root, out);
    return out;
}

const SettingsAtoms::Atom* SettingsAtoms::Find(Path path) const {
    const Atom* atom = &root_;
    for (const DWORD type : path) {
        const auto found = std::ranges::find(atom->atoms, type, &Atom::type);
        if (found == atom->atoms.end()) return nullptr;
        atom = &*found;
    }
    return atom;
}

std::span<const BYTE> SettingsAtoms::Data(Path path) const {
    const Atom* const atom = Find(path);
    return atom ? std::span<const BYTE>(atom->data) : std::span<const BYTE>();
}

DWORD SettingsAtoms::Number(Path path, std::size_t place, std::size_t bytes, DWORD otherwise) const {
    const std::span<const BYTE> data = Data(path);
    return data.size() < place + bytes ? otherwise : NumberAt(data, place, bytes);
}

void SettingsAtoms::SetData(Path path, std::vector<BYTE> data) {
    Atom* atom = &root_;
    for (const DWORD type : path) {
        const auto found = std::ranges::find(atom->atoms, type, &Atom::type);
        if (found == atom->atoms.end()) {
            atom->data.clear();
            atom->atoms.push_back({.type = type, .id = 1, .data = {}, .atoms = {}});
            atom = &atom->atoms.back();
        } else {
            atom = &*found;
        }
    }
    atom->data = std::move(data);
}

void SettingsAtoms::SetNumber(Path path, std::size_t bytes, DWORD number) {
    SetData(path, NumberBytes().Add(bytes, number).Take());
}

void SettingsAtoms::Remove(Path path) {
    if (!Has(path)) return;
    Atom* atom = &root_;
    for (const DWORD* type = path.begin(); type + 1 != path.end(); ++type)
        atom = &*std::ranges::find(atom->atoms, *type, &Atom::type);
    std::erase_if(atom->atoms, [&](const Atom& inner) { return inner.type == path.end()[-1]; });
}
