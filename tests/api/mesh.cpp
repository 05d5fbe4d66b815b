// Meshes of whole models. With MESH_FOLDER set the meshes are written there.
#include "session_on_model.h"

struct model_meshes : testing::TestWithParam<model_case> {
};

static std::string name_of(const testing::TestParamInfo<model_case> &info)
{
    return info.param.name;
}

TEST_P(model_meshes, are_valid)
{
    session_on_model on(GetParam().make);
    on.set("global_physical_size", "0.05r");
    ASSERT_EQ(on.compute(), 0) << on.said;
    if (const char *folder = std::getenv("MESH_FOLDER"))
        orvel_mesh_write_mesh(on.mesh(), (std::string(folder) + "/" + GetParam().name + ".mesh").c_str());
    EXPECT_EQ(check_mesh(on.mesh(), *on.model, 0.02, 1e-3), "");
}

INSTANTIATE_TEST_SUITE_P(all, model_meshes, testing::ValuesIn(all_models()), name_of);
