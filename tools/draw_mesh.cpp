// Draws a mesh file to a PNG: draw_mesh FILE.mesh OUT.png [turn [tilt [width]]], angles in degrees. Faces are coloured
// by tag, element sides drawn thin, free sides thick and red. A flat mesh is seen from above.
#include "foundation/vec.h"
#include "orvel_core.h"

#include <png.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <vector>

namespace
{

constexpr int oversampling = 3;

struct picture {
    int width, height;
    std::vector<float> depth;
    std::vector<vec3> colour;

    picture(int w, int h)
        : width(w), height(h), depth(static_cast<size_t>(w) * static_cast<size_t>(h), -1e30f),
          colour(depth.size(), vec3{1, 1, 1})
    {
    }
    void put(int x, int y, double z, const vec3 &c)
    {
        if (x < 0 || y < 0 || x >= width || y >= height)
            return;
        const size_t i = static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x);
        if (z >= depth[i]) {
            depth[i] = static_cast<float>(z);
            colour[i] = c;
        }
    }
};

void draw_triangle(picture &p, const vec3 &a, const vec3 &b, const vec3 &c, const vec3 &colour)
{
    const double area = cross(vec2{b.x - a.x, b.y - a.y}, vec2{c.x - a.x, c.y - a.y});
    if (area == 0)
        return;
    const int x0 = std::max(0, static_cast<int>(std::min({a.x, b.x, c.x}))),
              x1 = std::min(p.width - 1, static_cast<int>(std::max({a.x, b.x, c.x})) + 1);
    const int y0 = std::max(0, static_cast<int>(std::min({a.y, b.y, c.y}))),
              y1 = std::min(p.height - 1, static_cast<int>(std::max({a.y, b.y, c.y})) + 1);
    for (int y = y0; y <= y1; y++)
        for (int x = x0; x <= x1; x++) {
            const vec2 q{static_cast<double>(x), static_cast<double>(y)};
            const double wb = cross(vec2{q.x - a.x, q.y - a.y}, vec2{c.x - a.x, c.y - a.y}) / area;
            const double wc = cross(vec2{b.x - a.x, b.y - a.y}, vec2{q.x - a.x, q.y - a.y}) / area;
            if (wb >= -1e-9 && wc >= -1e-9 && wb + wc <= 1 + 1e-9)
                p.put(x, y, a.z + wb * (b.z - a.z) + wc * (c.z - a.z), colour);
        }
}

void draw_line(picture &p, const vec3 &a, const vec3 &b, const vec3 &colour, int thickness, double lift)
{
    const int steps = static_cast<int>(std::max(std::abs(b.x - a.x), std::abs(b.y - a.y))) + 1;
    for (int i = 0; i <= steps; i++) {
        const vec3 q = a + (static_cast<double>(i) / steps) * (b - a);
        for (int dy = -thickness / 2; dy <= (thickness - 1) / 2; dy++)
            for (int dx = -thickness / 2; dx <= (thickness - 1) / 2; dx++)
                p.put(static_cast<int>(q.x) + dx, static_cast<int>(q.y) + dy, q.z + lift, colour);
    }
}

vec3 tag_colour(int tag)
{
    static const vec3 colours[] = {{0.62, 0.76, 0.90}, {0.97, 0.80, 0.55}, {0.70, 0.86, 0.65}, {0.93, 0.67, 0.66},
                                   {0.78, 0.72, 0.88}, {0.85, 0.78, 0.66}, {0.66, 0.86, 0.86}, {0.95, 0.88, 0.58}};
    return colours[static_cast<unsigned>(tag) % 8];
}

} // namespace

int main(int argc, char **argv)
{
    if (argc < 3) {
        std::fprintf(stderr, "usage: draw_mesh FILE.mesh OUT.png [turn [tilt [width]]]\n");
        return 2;
    }
    orvel_context *context = orvel_context_new();
    orvel_mesh *mesh = orvel_mesh_new_in_memory(context);
    if (orvel_mesh_read_mesh(mesh, argv[1]) != 0) {
        std::fprintf(stderr, "draw_mesh: cannot read %s\n", argv[1]);
        return 1;
    }
    int32_t count = 0, triangles = 0, quadrangles = 0, edges = 0;
    orvel_mesh_get_vertex_count(mesh, &count);
    orvel_mesh_get_triangle_count(mesh, &triangles);
    orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
    orvel_mesh_get_edge_count(mesh, &edges);
    std::vector<vec3> at(static_cast<size_t>(count) + 1);
    vec3 low{1e300, 1e300, 1e300}, high{-1e300, -1e300, -1e300};
    for (int32_t i = 1; i <= count; i++) {
        vec3 &p = at[static_cast<size_t>(i)];
        orvel_mesh_get_vertex_coordinates(mesh, i, p.data());
        for (int k = 0; k < 3; k++)
            low[k] = std::min(low[k], p[k]), high[k] = std::max(high[k], p[k]);
    }
    const bool flat = high.z - low.z < 1e-9 * length(high - low);
    const double degree = 0.017453292519943295;
    const double turn = degree * (argc > 3 ? std::atof(argv[3]) : flat ? 0 : 30);
    const double tilt = degree * (argc > 4 ? std::atof(argv[4]) : flat ? 90 : 25);
    const int width = argc > 5 ? std::atoi(argv[5]) : 1000;

    // The camera looks along -d; x to the right, y up, z towards it.
    const vec3 right{std::cos(turn), std::sin(turn), 0};
    const vec3 d{std::sin(turn) * std::cos(tilt), -std::cos(turn) * std::cos(tilt), std::sin(tilt)};
    const vec3 up = cross(d, right);
    double x0 = 1e300, x1 = -1e300, y0 = 1e300, y1 = -1e300;
    for (int32_t i = 1; i <= count; i++) {
        vec3 &p = at[static_cast<size_t>(i)];
        p = {dot(p, right), dot(p, up), dot(p, d)};
        x0 = std::min(x0, p.x), x1 = std::max(x1, p.x), y0 = std::min(y0, p.y), y1 = std::max(y1, p.y);
    }
    const int w = width * oversampling, margin = w / 40;
    const double scale = (w - 2 * margin) / std::max({x1 - x0, (y1 - y0) * 0.8, 1e-300});
    const int h =
        std::max(8 * oversampling, (static_cast<int>((y1 - y0) * scale) + 2 * margin) / oversampling * oversampling);
    picture image(w, h);
    const double middle = 0.5 * (w - 2 * margin - (x1 - x0) * scale);
    for (int32_t i = 1; i <= count; i++) {
        vec3 &p = at[static_cast<size_t>(i)];
        p = {margin + middle + (p.x - x0) * scale, h - margin - (p.y - y0) * scale, p.z * scale};
    }

    std::map<std::pair<int32_t, int32_t>, int> sides;
    for (int32_t i = 1; i <= triangles + quadrangles; i++) {
        int32_t v[4], tag = 0;
        const int corners = i <= triangles ? 3 : 4;
        if (corners == 3)
            orvel_mesh_get_triangle_vertices(mesh, i, v), orvel_mesh_get_triangle_tag(mesh, i, &tag);
        else
            orvel_mesh_get_quadrangle_vertices(mesh, i - triangles, v),
                orvel_mesh_get_quadrangle_tag(mesh, i - triangles, &tag);
        vec3 p[4];
        bool sound = true;
        for (int k = 0; k < corners; k++) {
            sound &= v[k] >= 1 && v[k] <= count;
            if (sound)
                p[k] = at[static_cast<size_t>(v[k])];
        }
        if (!sound)
            continue;
        const vec3 n = corners == 3 ? cross(p[1] - p[0], p[2] - p[0]) : cross(p[2] - p[0], p[3] - p[1]);
        // y runs downwards in the picture, so an element seen from its front has a normal away from the camera here.
        const double facing = length(n) > 0 ? -n.z / length(n) : 0;
        const vec3 colour = (0.55 + 0.45 * std::abs(facing)) * (facing >= 0 ? tag_colour(tag) : vec3{0.6, 0.6, 0.6});
        draw_triangle(image, p[0], p[1], p[2], colour);
        if (corners == 4)
            draw_triangle(image, p[0], p[2], p[3], colour);
        for (int k = 0; k < corners; k++)
            sides[std::minmax(v[k], v[(k + 1) % corners])]++;
    }
    const double lift = 0.002 * w;
    for (const auto &[side, uses] : sides)
        draw_line(image, at[static_cast<size_t>(side.first)], at[static_cast<size_t>(side.second)],
                  uses > 1 ? vec3{0.15, 0.2, 0.3} : vec3{0.8, 0.1, 0.1}, uses > 1 ? 1 : 2 * oversampling, lift);
    for (int32_t i = 1; i <= edges && triangles + quadrangles == 0; i++) {
        int32_t v[2];
        orvel_mesh_get_edge_vertices(mesh, i, v);
        if (std::min(v[0], v[1]) < 1 || std::max(v[0], v[1]) > count)
            continue;
        const vec3 a = at[static_cast<size_t>(v[0])], b = at[static_cast<size_t>(v[1])];
        draw_line(image, a, b, {0.1, 0.2, 0.6}, oversampling, lift);
        draw_line(image, a, a, {0.8, 0.1, 0.1}, 3 * oversampling, 2 * lift);
        draw_line(image, b, b, {0.8, 0.1, 0.1}, 3 * oversampling, 2 * lift);
    }

    const int ow = w / oversampling, oh = h / oversampling;
    std::vector<unsigned char> pixels;
    for (int y = 0; y < oh; y++)
        for (int x = 0; x < ow; x++) {
            vec3 sum;
            for (int dy = 0; dy < oversampling; dy++)
                for (int dx = 0; dx < oversampling; dx++)
                    sum += image.colour[static_cast<size_t>(y * oversampling + dy) * static_cast<size_t>(w) +
                                        static_cast<size_t>(x * oversampling + dx)];
            for (int k = 0; k < 3; k++)
                pixels.push_back(
                    static_cast<unsigned char>(std::clamp(255 * sum[k] / (oversampling * oversampling), 0.0, 255.0)));
        }
    png_image out = {};
    out.version = PNG_IMAGE_VERSION;
    out.width = static_cast<png_uint_32>(ow);
    out.height = static_cast<png_uint_32>(oh);
    out.format = PNG_FORMAT_RGB;
    const bool written = png_image_write_to_file(&out, argv[2], 0, pixels.data(), 0, nullptr);
    orvel_context_delete(context);
    return written ? 0 : 1;
}
