// Records and helpers of the core library's own objects: contexts, meshes, maps and tag systems. Internal to platform/.
#pragma once

#include "object.h"

#include <array>
#include <memory>

// ---- Objects of a context (core_context.cpp) ----

// In the order in which a context deletes what it owns.
enum context_group : int8_t { group_attached, group_contexts, group_maps, group_meshes, context_group_count };

// Makes an object the context's: `destroy` runs on it when the context is deleted first. Once the context is gone the
// object belongs to whoever made it, and the answer is 0. -1 for an object that the context has already.
[[nodiscard]] int context_adopt(context_handle *handle, context_group group, void *object, orvel_delete_fn destroy);
// Takes an object that is being deleted off the context's list, if it is there.
void context_forget(context_handle *handle, void *object);

// ---- Meshes ----

constexpr uint8_t mesh_required = 1;
constexpr uint8_t mesh_feature = 2; // a corner among the vertices, a ridge among the edges
constexpr uint8_t mesh_quadratic = 4;

template <size_t n> using mesh_numbers = std::array<int32_t, n>;

// All entities of one kind. An attribute has no array until a value other than zero is stored; from then on its array
// is as long as `values`.
template <class T, size_t extra_count> struct mesh_entities {
    using value_type = T;

    core_array<T> values; // coordinates, or numbers of the vertices
    core_array<int32_t> tags;
    core_array<int32_t> periodic_ids;
    core_array<uint8_t> flags;
    core_array<mesh_numbers<extra_count>> extra; // second-order nodes

    int32_t count() const { return values.count; }
    bool has(int32_t i) const { return i >= 1 && i <= values.count; }

    [[nodiscard]] int set_count(int64_t count)
    {
        if (count < 0)
            return core_bad;
        CORE_TRY(values.reserve(count));
        CORE_TRY(each_attribute([&](auto &array) { return array.count > 0 ? array.reserve(count) : core_ok; }));
        (void)values.resize(count); // there is room
        (void)each_attribute([&](auto &array) { return array.count > 0 ? array.resize(count) : core_ok; });
        if (values.capacity / 2 > count) {
            values.fit();
            (void)each_attribute([](auto &array) { return array.fit(), core_ok; });
        }
        return core_ok;
    }

    [[nodiscard]] int set_value(int32_t i, const T &value)
    {
        if (!has(i))
            return i == int64_t{values.count} + 1 ? append(value) : core_bad;
        values[i - 1] = value;
        return core_ok;
    }

    [[nodiscard, gnu::noinline]] int append(const T &value)
    {
        CORE_TRY(set_count(int64_t{values.count} + 1));
        values[values.count - 1] = value;
        return core_ok;
    }

    // Gives an attribute its array.
    template <class V> [[nodiscard]] int store(core_array<V> &array)
    {
        return array.count < values.count ? array.resize(values.count) : core_ok;
    }

    [[nodiscard]] int set(core_array<int32_t> &array, int32_t i, int32_t value)
    {
        if (!has(i))
            return core_bad;
        if (array.count == 0)
            return value == 0 ? core_ok : set_first(array, i, value);
        array[i - 1] = value;
        return core_ok;
    }

    // Apart from the others, which come by the million.
    [[nodiscard, gnu::noinline]] int set_first(core_array<int32_t> &array, int32_t i, int32_t value)
    {
        CORE_TRY(store(array));
        array[i - 1] = value;
        return core_ok;
    }

    int32_t get(const core_array<int32_t> &array, int32_t i) const { return array.count > 0 ? array[i - 1] : 0; }

    [[nodiscard]] int set_flag(int32_t i, uint8_t flag, bool on)
    {
        if (!has(i))
            return core_bad;
        if (flags.count == 0) {
            if (!on)
                return core_ok;
            CORE_TRY(store(flags));
        }
        flags[i - 1] = static_cast<uint8_t>(on ? flags[i - 1] | flag : flags[i - 1] & ~flag);
        return core_ok;
    }

    bool flag(int32_t i, uint8_t flag) const { return flags.count > 0 && (flags[i - 1] & flag); }

    [[nodiscard]] int copy_from(const mesh_entities &other)
    {
        CORE_TRY(values.append(other.values.data, other.values.count));
        CORE_TRY(tags.append(other.tags.data, other.tags.count));
        CORE_TRY(periodic_ids.append(other.periodic_ids.data, other.periodic_ids.count));
        CORE_TRY(flags.append(other.flags.data, other.flags.count));
        return extra.append(other.extra.data, other.extra.count);
    }

  private:
    template <class function> int each_attribute(function &&f)
    {
        CORE_TRY(f(tags));
        CORE_TRY(f(periodic_ids));
        CORE_TRY(f(flags));
        return f(extra);
    }
};

struct mesh_subdomain {
    int32_t subdomain, element_type, element, side;
};

// The tags of the two sides stand one after the other in the mesh's list.
struct mesh_periodicity {
    int32_t first, count1, count2;
    orvel_cad_transformation_fn function;
    void *data;
};

struct mesh_reference_line {
    int32_t reference, first, count;
};

struct tag_system_deleter {
    void operator()(orvel_tag_system *tags) const { orvel_tag_system_delete(tags); }
};

struct orvel_mesh {
    object_head head{object_mesh, nullptr};
    int32_t dimension = 3;
    mesh_entities<std::array<double, 3>, 0> vertices;
    mesh_entities<mesh_numbers<2>, 1> edges;
    mesh_entities<mesh_numbers<3>, 3> triangles;
    mesh_entities<mesh_numbers<4>, 5> quadrangles;
    mesh_entities<mesh_numbers<4>, 0> tetrahedra;
    std::unique_ptr<orvel_tag_system, tag_system_deleter> tag_system;

    core_array<mesh_subdomain> subdomains;
    core_array<mesh_periodicity> periodicities;
    core_array<int32_t> periodic_tags;
    core_array<mesh_reference_line> lines;
    core_array<int32_t> line_ids;
    core_array<std::array<double, 3>> line_positions;
};
