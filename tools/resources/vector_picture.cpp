#include "tools/resources/vector_picture.h"

#include <cmath>
#include <stdexcept>

namespace {

/// Calls a function of the library that reports errors through its last argument.
template <typename Function, typename... Arguments>
auto Checked(Function function, Arguments... arguments) {
    GError* error = nullptr;
    const auto result = function(arguments..., &error);
    if (result) return result;
    const std::string message = error ? error->message : "nothing is there";
    g_clear_error(&error);
    throw std::runtime_error("the picture can't be drawn: " + message);
}

Pixel Unmultiplied(std::uint32_t pixel) {
    const std::uint32_t opacity = pixel >> 24;
    const auto channel = [&](int shift) {
        return static_cast<std::uint8_t>(opacity ? ((pixel >> shift & 0xFF) * 255 + opacity / 2) / opacity : 0);
    };
    return {channel(0), channel(8), channel(16), static_cast<std::uint8_t>(opacity)};
}

}  // namespace

VectorPicture::VectorPicture(const std::string& path, const std::string& part)
    : handle_(Checked(rsvg_handle_new_from_file, path.c_str())) {
    if (!rsvg_handle_get_intrinsic_size_in_pixels(handle_.get(), &sheet_.width, &sheet_.height))
        throw std::runtime_error("the picture needs a width and a height in pixels");
    area_ = sheet_;
    if (part.empty()) return;
    RsvgRectangle ink;
    Checked(rsvg_handle_get_geometry_for_layer, handle_.get(), ("#" + part).c_str(), &sheet_, &ink, &area_);
}

Picture VectorPicture::Draw(double scale) const {
    Picture picture;
    picture.width = static_cast<int>(std::lround(area_.width * scale));
    picture.height = static_cast<int>(std::lround(area_.height * scale));
    std::vector<std::uint32_t> pixels(static_cast<std::size_t>(picture.width) * picture.height);
    cairo_surface_t* surface =
        cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(pixels.data()), CAIRO_FORMAT_ARGB32,
                                            picture.width, picture.height, picture.width * 4);
    const std::unique_ptr<cairo_t, decltype(&cairo_destroy)> context(cairo_create(surface), cairo_destroy);
    cairo_surface_destroy(surface);
    cairo_scale(context.get(), scale, scale);
    cairo_translate(context.get(), -area_.x, -area_.y);
    Checked(rsvg_handle_render_document, handle_.get(), context.get(), &sheet_);
    cairo_surface_flush(surface);

    for (const std::uint32_t pixel : pixels) picture.pixels.push_back(Unmultiplied(pixel));
    picture.transparent = HasTransparentParts(picture.pixels);
    return picture;
}
