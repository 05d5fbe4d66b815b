// The counters and files that tell what the line stage did.
#include "linemesh/statistics.h"
#include "linemesh/fixture.h"

#include <filesystem>

TEST(statistics, tell_how_far_repairs_moved_the_boundary)
{
    line_fixture f(model_square);
    f.mesher.valid = true;
    f.build();
    // Cuts each side of length 10 into two segments.
    f.discretise(5.0);
    // Has to come before the split, so that the lengths are those of the untouched cut.
    line_mesh_compute_segment_lengths(f.mesher);
    line_mesh_segment *rest = nullptr;
    ASSERT_EQ(line_mesh_segment_split(*f.mesher.faces[0].edges[0].first, 2.5, rest), 0);
    // The split above was called directly, so the count of the face is set by hand; it is the 1 in
    // the max_split line.
    f.mesher.faces[0].split_points = 1;
    line_mesh_print_statistics(f.mesher);
    EXPECT_EQ(f.messages, "VALID.dcm.1.max_strip_split.count = 0\n"
                          "VALID.dcm.1.max_strip_split.face.number = 1\n"
                          "VALID.dcm.1.max_split.count = 1\n"
                          "VALID.dcm.1.max_split.face.number = 1\n"
                          "VALID.dcm.1.max_decim.count = 0\n"
                          "VALID.dcm.1.max_decim.face.number = 1\n"
                          "VALID.dcm.1.min_diff_to_backmap = 2.500000e-01\n"
                          "VALID.dcm.1.min_diff_to_backmap.face.number = 1\n"
                          "VALID.dcm.1.max_diff_to_backmap = 1.000000e+00\n"
                          "VALID.dcm.1.max_diff_to_backmap.face.number = 1\n");
    f.messages.clear();
    f.mesher.verbose = 100;
    line_mesh_print_statistics(f.mesher);
    // Position 0 means that the output begins with these lines; what follows them is left open.
    EXPECT_EQ(f.messages.find("VALID.dcm.1.%s.face.id = 1\nVALID.dcm.1.%s.bc_point.count = 0\n"), 0u);
}

TEST(statistics, dumps_hold_every_polyline)
{
    line_fixture sheet(model_square), wire(model_wire);
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "orvel_line_dump";
    std::filesystem::create_directories(folder);
    for (line_fixture *f : {&sheet, &wire}) {
        f->build();
        // Four segments on each side of the square make the 16 edges expected below.
        f->discretise(2.5);
        // Both dumps use the same prefix. They do not overwrite each other because the names for
        // wires have a part of their own.
        ASSERT_EQ(line_mesh_dump(f->mesher, (folder / "test").c_str()), 0);
    }
    // Read from the mesher, since the length of the helix gives no round number.
    const int helix = segment_count(wire.mesher.wires[0]);
    const std::pair<const char *, int> files[] = {
        {"test.xyz.00001.mesh", 16}, {"test.uv.00001.mesh", 16}, {"test.wire.xyz.00001.mesh", helix}};
    for (const auto &[name, edges] : files) {
        // Reading the files back with the library shows that they are valid meshes, not merely
        // that they exist.
        orvel_mesh *mesh = orvel_mesh_new_in_memory(sheet.context);
        ASSERT_EQ(orvel_mesh_read_mesh(mesh, (folder / name).c_str()), 0) << name;
        int32_t count = 0;
        orvel_mesh_get_edge_count(mesh, &count);
        EXPECT_EQ(count, edges) << name;
        orvel_mesh_delete(mesh);
    }
    std::filesystem::remove_all(folder);
}
