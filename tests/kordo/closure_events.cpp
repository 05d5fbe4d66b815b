// Where the boundary of a face touches the sides of its working range. Every case is laid along each of the four sides
// of a torus, and must look the same from all of them.
#include "kordo/uvtopo/closure_events.h"

#include "kordo/uvtopo/sides.h"
#include "support/kordo_models.h"

namespace
{

constexpr double turn = 2 * M_PI;
constexpr double near_side = 0.9; // ends up to this distance from the side lie on it

struct side_curve {
    vec2 first, last; // distance from the side, place along it
    bool along = false;
};

// The events of one pair of sides as a text: for every event its place and what each side holds, the tested one first:
// p a point, c a curve as well, - nothing.
std::string events_at(int side, const std::vector<side_curve> &curves, const std::vector<side_curve> &opposite = {},
                      bool cut = false)
{
    const int axis = side / 2, high = side % 2;
    const auto place = [&](const vec2 &p, bool from_high) {
        vec2 uv;
        uv[axis] = from_high ? turn - p.x : p.x;
        uv[1 - axis] = p.y;
        return uv;
    };
    kordo_fixture f;
    std::vector<kordo_polyline> lines;
    for (const side_curve &c : curves)
        lines.push_back({place(c.first, high), place(c.last, high)});
    for (const side_curve &c : opposite)
        lines.push_back({place(c.first, !high), place(c.last, !high)});
    kordo_face &face = *add_kordo_face(f, {.kind = model_surface::torus}, lines);
    number_kordo_model(f);
    face.working_range.add({0, 0});
    face.working_range.add({turn, turn});
    face.uv_box = face.working_range;
    for (int i = 0; i < face.curves.count(); i++) {
        const bool is_opposite = i >= static_cast<int>(curves.size());
        const side_curve &c = is_opposite ? opposite[i - curves.size()] : curves[i];
        const int on = is_opposite ? side ^ 1 : side;
        for (int end = 0; end < 2; end++) {
            kordo_uv_point &point = kordo_curve_uv_point(*face.curves[i], end);
            point.side_class[on] = (end ? c.last : c.first).x <= near_side ? kordo_side_touched : 0;
            point.split_mark = cut;
        }
        face.curves[i]->side_class[on] = c.along ? kordo_side_along : kordo_side_touched;
    }
    buffer<kordo_closure_event> events;
    EXPECT_EQ(kordo_closure_events_build(face, axis, events), 0);
    std::string text;
    for (const kordo_closure_event &event : events) {
        char line[32];
        const auto letter = [&](int slot) {
            return !event.slots[slot].point ? "-" : event.slots[slot].side_curve ? "c" : "p";
        };
        format_text(line, "%.2f%s%s ", event.weight, letter(high), letter(1 - high));
        text += line;
    }
    return text;
}

} // namespace

TEST(closure_events, look_the_same_from_every_side)
{
    const side_curve along{{0.2, 1}, {0.2, 3}, true};
    const struct {
        const char *name;
        std::vector<side_curve> curves, opposite;
        bool cut;
        const char *events;
    } cases[] = {
        {"no contact", {{{1, 1}, {2, 2}}}, {}, false, ""},
        {"in order", {{{0, 4}, {2, 2}}, {{2, 1}, {0, 3}}}, {}, false, "3.00p- 4.00p- "},
        {"one place: the outer one stays",
         {{{0.1, 2}, {2, 2}}, {{0, 2}, {2, 1}}, {{0, 5}, {2, 5}}},
         {},
         false,
         "2.00p- 5.00p- "},
        {"along the side", {along}, {}, false, "1.00c- 3.00p- "},
        {"backwards", {{{0.2, 3}, {0.2, 1}, true}}, {}, false, "1.00c- 3.00p- "},
        {"just along", {{{0, 1}, {0.5, 2.5}, true}}, {}, false, "1.00c- 2.50p- "},
        {"across", {{{0, 1}, {0.5, 2.4}, true}}, {}, false, "1.00p- "},
        {"an end behind the curve", {along, {{0, 2}, {2, 2}}}, {}, false, "1.00p- 2.00p- 3.00p- "},
        {"an end inside the curve", {along, {{0.4, 2}, {2, 2}}}, {}, false, "1.00c- 3.00p- "},
        {"an end on the curve", {along, {{0.2, 2}, {2, 2}}}, {}, false, "1.00c- 2.00p- 3.00p- "},
        {"4 % apart", {{{0, 2}, {2, 2}}}, {{{0, 2 + 0.04 * turn}, {2, 2}}}, false, "2.00pp "},
        {"6 % apart", {{{0, 2}, {2, 2}}}, {{{0, 2 + 0.06 * turn}, {2, 2}}}, false, "2.00p- 2.38-p "},
        {"6 % apart, of one cut", {{{0, 2}, {2, 2}}}, {{{0, 2 + 0.06 * turn}, {2, 2}}}, true, "2.00pp "},
        {"nearer to the next",
         {{{0, 2}, {2, 2}}, {{0, 2 + 0.06 * turn}, {2, 2}}},
         {{{0, 2 + 0.04 * turn}, {2, 2}}},
         false,
         "2.00p- 2.25pp "},
    };
    for (const auto &c : cases)
        for (const int side : {kordo_umin, kordo_umax, kordo_vmin, kordo_vmax})
            EXPECT_EQ(events_at(side, c.curves, c.opposite, c.cut), c.events) << c.name << ", side " << side;
}
