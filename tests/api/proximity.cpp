// Elements get smaller where walls or edges come close, and only there.
#include "session_on_model.h"

#include <cmath>

namespace
{

// The slab is 10 by 10 and 1 thick, so with the size of 2 that the tests ask for, its walls lie
// closer together than one element is long.
cad_model_ptr slab(orvel_context *context, const model_options &options)
{
    return model_cut_box(context, {{0, 10}, {0, 10}, {0, 1}}, options);
}

using settings = std::vector<std::pair<const char *, const char *>>;

// The constructor does all the work: it sets the size, then the options in their order, meshes,
// and expects no message and a sound mesh. The measuring methods therefore find a finished mesh.
struct meshed_slab : session_on_model {
    explicit meshed_slab(const settings &options) : session_on_model(slab)
    {
        set("global_physical_size", "2");
        for (const auto &[option, value] : options)
            set(option, value);
        EXPECT_EQ(compute(), 0);
        EXPECT_EQ(said, "");
        EXPECT_EQ(check_mesh(mesh(), *model, 1e-9), "");
    }

    // The mean length of the element sides of which `counts` takes the middle.
    template <class function> double mean_side(function &&counts)
    {
        // The walk over the sides serves for its calls of `measure` alone; what it returns is
        // dropped. If no side is counted, 0.0 / 0 gives NaN, which fails the comparisons in the
        // tests rather than passing unnoticed.
        double sum = 0;
        int count = 0;
        const auto measure = [&](const vec3 &a, const vec3 &b) {
            if (counts(0.5 * (a + b))) {
                sum += length(b - a);
                count++;
            }
            return 0.0;
        };
        (void)lengths_within(mesh(), measure, 0, 1);
        return sum / count;
    }
    double in_the_middle()
    {
        // This takes x and y from 2.5 to 7.5, which keeps the fine elements near the rims out of
        // the mean.
        return mean_side([](const vec3 &p) { return std::abs(p.x - 5) < 2.5 && std::abs(p.y - 5) < 2.5; });
    }
    double on_the_rims()
    {
        // The remainders are 0 for x at 0 or 10 and z at 0 or 1, which are the four long edges
        // along y. The exact comparison holds because the middle of two equal coordinates is that
        // coordinate.
        return mean_side([](const vec3 &p) { return std::fmod(p.x, 10) == 0 && std::fmod(p.z, 1) == 0; });
    }
};

TEST(proximity, layers_fit_between_walls)
{
    for (const char *elements : {"triangle", "quad_dominant", "full_quad"}) {
        SCOPED_TRACE(elements);
        meshed_slab plain(settings{{"element_generation", elements}});
        EXPECT_GT(plain.in_the_middle(), 1.5);
        meshed_slab two(
            {{"element_generation", elements}, {"use_volume_proximity", "yes"}, {"volume_proximity_layers", "2"}});
        // Two layers across a thickness of 1 make sides of about 0.5.
        EXPECT_LT(two.in_the_middle(), 0.53);
        meshed_slab coarser(settings{{"element_generation", elements},
                                     {"use_volume_proximity", "yes"},
                                     {"volume_proximity_layers", "2"},
                                     {"volume_proximity_ratio", "2"}});
        // A ratio of 2 lets the sides grow to twice the height of a layer, here from about 0.5 to
        // about 1.
        EXPECT_NEAR(coarser.in_the_middle(), 2 * two.in_the_middle(), 0.1);
    }
}

TEST(proximity, edges_of_a_face_come_close)
{
    meshed_slab plain(settings{}), narrow(settings{{"use_surface_proximity", "yes"}});
    EXPECT_GT(plain.on_the_rims(), 1.5);
    EXPECT_NEAR(narrow.on_the_rims(), 1, 0.15);
    EXPECT_GT(narrow.in_the_middle(), 1.5) << "no wall there is one along the surface";
    meshed_slab layers({{"use_surface_proximity", "yes"}, {"surface_proximity_layers", "4"}, {"gradation", "1.3"}});
    // Four layers between edges 1 apart measure a, 1.3a, 1.3a and a, so 4.6a = 1 and the sides on
    // the rims are about 0.217.
    EXPECT_NEAR(layers.on_the_rims(), 1 / (2 + 2 * 1.3), 0.03) << "they grow towards the middle";
}

// A gradation through the volume alone doesn't count as that of the layers.
TEST(proximity, gets_along_with_other_options)
{
    const settings layers = {{"use_volume_proximity", "yes"}, {"volume_proximity_layers", "4"}};
    const int expected = meshed_slab(layers).vertex_count();
    for (const std::pair<const char *, const char *> &option :
         {std::pair{"volume_gradation", "1.3"}, std::pair{"max_number_of_threads", "8"}}) {
        // A fresh copy for each option, so that the second one is tried without the first.
        settings options = layers;
        options.push_back(option);
        EXPECT_EQ(meshed_slab(options).vertex_count(), expected) << option.first;
    }
}

TEST(proximity, stretched_elements)
{
    meshed_slab at(settings{{"metric", "anisotropic"},
                            {"physical_size_mode", "global"},
                            {"geometric_size_mode", "global"},
                            {"use_volume_proximity", "yes"},
                            {"use_surface_proximity", "yes"}});
    EXPECT_LT(at.in_the_middle(), 1.2);
}

} // namespace
