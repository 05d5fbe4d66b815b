// The tags of the output CAD: an entity that stands for several of the caller's gets one tag for all of theirs.
#pragma once

#include "kordo/core/kordo_model.h"

// What the entities of one kind have gathered, by their ids in the output.
struct output_tag_collection {
    multimap gathered;
    int_map known; // tags that have been worked out
};

struct output_tags {
    const kordo_model &model;
    orvel_tag_system *system = nullptr; // owned until a CAD takes it
    bool composite = false;             // several tags become a composite one, else the first of them stays
    bool declares = false;              // the system is new: it must hear of all tags in use
    int_map point_tags;                 // by CAD point id
    output_tag_collection faces, edges, vertices;
    int_vector list; // scratch

    explicit output_tags(const kordo_model &of) : model(of) {}
    output_tags(const output_tags &) = delete;
    output_tags &operator=(const output_tags &) = delete;
    ~output_tags() { orvel_tag_system_delete(system); }
};

// Chooses the tag system of the output and gathers the tags of the caller's entities.
[[nodiscard]] int output_tags_prepare(output_tags &tags);

// The tag of an entity: `of` is one of the three collections, `id` a face position or a representative id.
[[nodiscard]] int output_tag(output_tags &tags, output_tag_collection &of, int id, int &tag);
