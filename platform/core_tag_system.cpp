// Tag systems: one number for every set of tags that have become one entity.
#include "core.h"

// A set of two or more base tags, in increasing order in the tag system's list.
struct tag_set {
    int32_t tag;
    int32_t first, count;
    int32_t next; // set with the same hash, counts from 1, 0 at the end
};

constexpr int32_t no_set = -1; // what a base tag has in place of the number of its set

struct orvel_tag_system {
    core_table<int32_t> tags;      // every known tag: the number of its set, from 1, or `no_set`
    core_table<int32_t> set_heads; // by hash
    core_array<tag_set> sets;
    core_array<int32_t> members;
    int32_t largest = 0;
    int32_t highest_free = INT32_MAX; // or above it, once no number follows the largest
    core_array<int32_t> work;         // the set asked for
};

static uint64_t set_key(const core_array<int32_t> &set)
{
    uint64_t key = static_cast<uint64_t>(set.count);
    for (const int32_t tag : set)
        key = (key ^ static_cast<uint32_t>(tag)) * 0x100000001b3u + (key >> 29);
    return key | 1; // never the key of a free entry
}

orvel_tag_system *orvel_tag_system_new(int32_t capacity)
{
    orvel_tag_system *system = core_make<orvel_tag_system>();
    if (system && capacity > 0 && system->tags.reserve(std::min(capacity, 4096)) != core_ok) {
        core_free(system);
        return nullptr;
    }
    return system;
}

template <class T> static int copy_table(core_table<T> &copy, const core_table<T> &table)
{
    copy.used = table.used;
    return copy.entries.append(table.entries.data, table.entries.count);
}

orvel_tag_system *orvel_tag_system_clone(orvel_tag_system *tag_system)
{
    orvel_tag_system *clone = tag_system ? core_make<orvel_tag_system>() : nullptr;
    if (!clone)
        return nullptr;
    clone->largest = tag_system->largest;
    if (copy_table(clone->tags, tag_system->tags) != core_ok ||
        copy_table(clone->set_heads, tag_system->set_heads) != core_ok ||
        clone->sets.append(tag_system->sets.data, tag_system->sets.count) != core_ok ||
        clone->members.append(tag_system->members.data, tag_system->members.count) != core_ok) {
        core_free(clone);
        return nullptr;
    }
    return clone;
}

void orvel_tag_system_delete(orvel_tag_system *tag_system)
{
    core_free(tag_system);
}

// There is room for the tag.
static void declare(orvel_tag_system &system, int32_t tag, int32_t set)
{
    system.tags.insert(core_key(tag), set);
    system.largest = std::max(system.largest, tag);
}

int orvel_tag_system_add_base_tag(orvel_tag_system *tag_system, int32_t tag)
{
    if (!tag_system)
        return core_bad;
    if (tag == 0 || tag_system->tags.find(core_key(tag)) != 0)
        return core_ok;
    CORE_TRY(tag_system->tags.reserve(1));
    declare(*tag_system, tag, no_set);
    return core_ok;
}

// Fills `work` with the base tags behind the tags, in increasing order, and counts the unknown ones.
static int collect(orvel_tag_system &system, const int32_t *tags, int32_t count, int32_t &unknown)
{
    core_array<int32_t> &set = system.work;
    set.count = 0;
    for (int32_t i = 0; i < count; i++) {
        const int32_t known = tags[i] != 0 ? system.tags.find(core_key(tags[i])) : 0;
        if (known > 0)
            CORE_TRY(set.append(system.members.data + system.sets[known - 1].first, system.sets[known - 1].count));
        else if (tags[i] != 0)
            CORE_TRY(set.append(tags[i]));
    }
    std::sort(set.begin(), set.end());
    set.count = static_cast<int32_t>(std::unique(set.begin(), set.end()) - set.begin());
    unknown = static_cast<int32_t>(
        std::count_if(set.begin(), set.end(), [&](int32_t t) { return system.tags.find(core_key(t)) == 0; }));
    return core_ok;
}

// The tag of the set in `work`, 0 when it is new; `last` is then the last set with its hash, or 0.
static int32_t find_set(const orvel_tag_system &system, uint64_t key, int32_t &last)
{
    const core_array<int32_t> &set = system.work;
    last = 0;
    for (int32_t i = system.set_heads.find(key); i > 0; i = system.sets[i - 1].next) {
        const tag_set &s = system.sets[i - 1];
        const int32_t *members = system.members.data + s.first;
        if (std::equal(set.begin(), set.end(), members, members + s.count))
            return s.tag;
        last = i;
    }
    return 0;
}

// The number after all tags, or else the highest one that is none, also of the set in `work`.
static int32_t next_number(orvel_tag_system &system)
{
    const core_array<int32_t> &set = system.work;
    const int32_t largest = std::max(system.largest, set[set.count - 1]);
    if (largest < INT32_MAX)
        return largest + 1;
    while (system.tags.find(core_key(system.highest_free)) != 0 ||
           std::binary_search(set.begin(), set.end(), system.highest_free))
        system.highest_free--;
    return system.highest_free;
}

// Numbers the set in `work`, which has `unknown` tags that were never declared.
static int add_set(orvel_tag_system &system, uint64_t key, int32_t last, int32_t unknown, int32_t &tag)
{
    const core_array<int32_t> &set = system.work;
    const int32_t number = next_number(system);
    CORE_TRY(system.tags.reserve(unknown + 1));
    CORE_TRY(system.set_heads.reserve(1));
    CORE_TRY(system.members.reserve(int64_t{system.members.count} + set.count));
    CORE_TRY(system.sets.append({number, system.members.count, set.count, 0}));
    (void)system.members.append(set.data, set.count); // there is room
    for (const int32_t t : set)
        if (system.tags.find(core_key(t)) == 0)
            declare(system, t, no_set);
    declare(system, number, system.sets.count);
    if (last > 0)
        system.sets[last - 1].next = system.sets.count;
    else
        system.set_heads.insert(key, system.sets.count);
    tag = number;
    return core_ok;
}

int orvel_tag_system_get_composite_tag(orvel_tag_system *tag_system, const int32_t *tags, int32_t count, int32_t *tag)
{
    if (!tag_system || !tag || count < 0 || (!tags && count > 0))
        return core_bad;
    int32_t unknown = 0, last = 0;
    CORE_TRY(collect(*tag_system, tags, count, unknown));
    const core_array<int32_t> &set = tag_system->work;
    if (set.count < 2) {
        if (unknown > 0)
            CORE_TRY(orvel_tag_system_add_base_tag(tag_system, set[0]));
        *tag = set.count > 0 ? set[0] : 0;
        return core_ok;
    }
    const uint64_t key = set_key(set);
    const int32_t known = find_set(*tag_system, key, last);
    if (known == 0)
        return add_set(*tag_system, key, last, unknown, *tag);
    *tag = known;
    return core_ok;
}

int orvel_tag_system_get_base_tag_count(orvel_tag_system *tag_system, int32_t tag, int32_t *count)
{
    if (!tag_system || !count)
        return core_bad;
    const int32_t known = tag != 0 ? tag_system->tags.find(core_key(tag)) : 0;
    *count = known > 0 ? tag_system->sets[known - 1].count : known == no_set ? 1 : 0;
    return core_ok;
}

int orvel_tag_system_get_base_tag(orvel_tag_system *tag_system, int32_t tag, int32_t index, int32_t *base_tag)
{
    int32_t count = 0;
    if (!base_tag || orvel_tag_system_get_base_tag_count(tag_system, tag, &count) != core_ok || index < 1 ||
        index > count)
        return core_bad;
    const int32_t known = tag_system->tags.find(core_key(tag));
    *base_tag = known > 0 ? tag_system->members[tag_system->sets[known - 1].first + index - 1] : tag;
    return core_ok;
}
