// Every analytic model through the exported functions, in every way that a caller may ask for a mesh. With MESH_FOLDER
// set the meshes are written there.
#include "location_check.h"

#include <cstdlib>

namespace
{

constexpr double sampling = 1e-4; // of the models' curved edges

// Sizes in space that a model of the scale 1 at the origin is asked for; the size of the model is the unit.
double size_at(const vec3 &place)
{
    return 0.04 + 0.02 * std::sin(3 * place.x);
}

struct run {
    const char *name;
    model_options model = {};
    std::vector<std::pair<const char *, const char *>> options = {{"global_physical_size", "0.05r"}};
    int sizemap = 0;        // its type
    double relative = 0.02; // error of the area
};

model_options placed(double scale, const vec3 &offset)
{
    model_options o;
    o.scale = scale;
    o.offset = offset;
    return o;
}

model_options directed(bool reversed, bool coorientation)
{
    model_options o;
    o.reversed = reversed;
    o.coorientation = coorientation;
    return o;
}

const std::vector<run> runs = {
    {"global"},
    {"reversed", directed(true, true)},
    {"uncoorientated", directed(true, false)},
    {"tiny", placed(1e-4, {})},
    {"huge", placed(1e4, {})},
    {"far", placed(1, {1e5, -2e5, 3e5})},
    {"geometric", {}, {{"physical_size_mode", "none"}, {"geometric_size_mode", "global"}, {"max_size", "0.2r"}}},
    {"both",
     {},
     {{"global_physical_size", "0.05r"}, {"geometric_size_mode", "global"}, {"geometric_approximation_angle", "4"}}},
    {"stretched", {}, {{"global_physical_size", "0.1r"}, {"geometric_size_mode", "global"}, {"metric", "anisotropic"}}},
    {"local", {}, {{"physical_size_mode", "local"}}, 7},
    {"graded", {}, {{"physical_size_mode", "local"}, {"gradation", "1.2"}}, 7},
    {"metric", {}, {{"physical_size_mode", "local"}, {"metric", "anisotropic"}}, 9},
};

int local_size(const double *xyz, double *size, void *data)
{
    *size = static_cast<const cad_model *>(data)->diagonal * size_at({xyz[0], xyz[1], xyz[2]});
    return 0;
}

int local_metric(const double *, double *metric, void *data)
{
    const double unit = static_cast<const cad_model *>(data)->diagonal;
    const double sizes[3] = {0.08 * unit, 0.03 * unit, 0.08 * unit};
    for (int i = 0; i < 6; i++)
        metric[i] = 0;
    metric[0] = 1 / (sizes[0] * sizes[0]);
    metric[2] = 1 / (sizes[1] * sizes[1]);
    metric[5] = 1 / (sizes[2] * sizes[2]);
    return 0;
}

orvel_any_fn size_function(int type)
{
    return type == 7 ? reinterpret_cast<orvel_any_fn>(local_size) : reinterpret_cast<orvel_any_fn>(local_metric);
}

// The coordinates and elements of a mesh as numbers, to compare two runs bit by bit.
std::vector<double> numbers(orvel_mesh *mesh)
{
    std::vector<double> all;
    int32_t vertices = 0, triangles = 0, quadrangles = 0;
    orvel_mesh_get_vertex_count(mesh, &vertices);
    orvel_mesh_get_triangle_count(mesh, &triangles);
    orvel_mesh_get_quadrangle_count(mesh, &quadrangles);
    for (int32_t i = 1; i <= vertices; i++) {
        double p[3];
        orvel_mesh_get_vertex_coordinates(mesh, i, p);
        all.insert(all.end(), p, p + 3);
    }
    int32_t v[4];
    for (int32_t i = 1; i <= triangles && orvel_mesh_get_triangle_vertices(mesh, i, v) == 0; i++)
        all.insert(all.end(), v, v + 3);
    for (int32_t i = 1; i <= quadrangles && orvel_mesh_get_quadrangle_vertices(mesh, i, v) == 0; i++)
        all.insert(all.end(), v, v + 4);
    return all;
}

void write_mesh(orvel_mesh *mesh, const std::string &name)
{
    if (const char *folder = std::getenv("MESH_FOLDER"))
        orvel_mesh_write_mesh(mesh, (std::string(folder) + "/" + name + ".mesh").c_str());
}

struct models : testing::TestWithParam<std::tuple<model_case, const char *>> {
};

std::string name_of(const testing::TestParamInfo<models::ParamType> &info)
{
    return std::string(std::get<0>(info.param).name) + "_" + std::get<1>(info.param);
}

} // namespace

TEST_P(models, are_meshed)
{
    const auto &[model, elements] = GetParam();
    for (const run &r : runs) {
        SCOPED_TRACE(r.name);
        std::vector<double> first;
        for (const char *threads : {"1", "4"}) {
            session_on_model on(model.make, r.model);
            if (r.sizemap) {
                orvel_sizemap *map =
                    orvel_sizemap_new(on.model->cad, r.sizemap, size_function(r.sizemap), on.model.get());
                ASSERT_EQ(orvel_veldra_set_sizemap(on.session, map), 0);
            }
            for (const auto &[option, value] : r.options)
                on.set(option, value);
            on.set("element_generation", elements);
            on.set("max_number_of_threads", threads);
            ASSERT_EQ(on.compute(), 0) << on.said;
            if (first.empty()) {
                write_mesh(on.mesh(), std::string(model.name) + "_" + elements + "_" + r.name);
                EXPECT_EQ(check_mesh(on.mesh(), *on.model, r.relative, sampling), "");
                EXPECT_EQ(check_locations(on, sampling), "");
                first = numbers(on.mesh());
            } else {
                EXPECT_EQ(first, numbers(on.mesh())) << "threads change the mesh";
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(all, models,
                         testing::Combine(testing::ValuesIn(all_models()),
                                          testing::Values("triangle", "quad_dominant", "full_quad")),
                         name_of);
