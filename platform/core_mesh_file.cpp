// Mesh files: ASCII sections, each a keyword, a count and its lines. Curved elements have sections of their own, with
// their nodes behind their corners, and are numbered after the straight ones.
#include "core.h"
#include "core_text_file.h"

#include <string_view>

// ---- Writing ----

template <class entities> static int32_t count_flagged(const entities &list, uint8_t flag)
{
    const auto has_flag = [flag](uint8_t flags) { return (flags & flag) != 0; };
    return static_cast<int32_t>(std::count_if(list.flags.begin(), list.flags.end(), has_flag));
}

// Calls visit(i, curved) in the order in which a file has the entities.
template <class entities, class function> static void in_file_order(const entities &list, function &&visit)
{
    // Straight entities come first, then curved ones, each group in rising order: if only 2 of 1,
    // 2 and 3 is curved, the visits are 1, 3, 2.
    const bool any_curved = count_flagged(list, mesh_quadratic) > 0;
    for (int pass = 0; pass <= int{any_curved}; pass++)
        for (int32_t i = 1; i <= list.count(); i++)
            if (list.flag(i, mesh_quadratic) == (pass == 1))
                visit(i, pass == 1);
}

template <class entities>
static void write_elements(text_file &out, const char *keyword, const char *curved_keyword, const entities &list)
{
    const int32_t curved_count = count_flagged(list, mesh_quadratic);
    int32_t written = 0;
    in_file_order(list, [&](int32_t i, bool curved) {
        // If the first element visited is curved, then all are, and the straight section is left
        // out. An empty list gets no section, as nothing is visited.
        if (written == 0 && !curved)
            out.section(keyword, list.count() - curved_count);
        // With 5 elements, 2 of them curved, this holds once 3 are written, just before the first
        // curved one. With none curved it never holds, as written is still below the count here.
        if (written == list.count() - curved_count)
            out.section(curved_keyword, curved_count);
        written++;
        for (const int32_t vertex : list.values[i - 1])
            out.number(vertex, ' ');
        if (curved)
            for (const int32_t node : list.extra[i - 1])
                out.number(node, ' ');
        out.number(list.get(list.tags, i), '\n');
    });
}

template <class entities>
static void write_flagged(text_file &out, const char *keyword, const entities &list, uint8_t flag)
{
    const int32_t count = count_flagged(list, flag);
    if (count == 0)
        return;
    out.section(keyword, count);
    int32_t number = 0;
    in_file_order(list, [&](int32_t i, bool) {
        // The number written is the place in file order, not the number in the mesh, because the
        // reader numbers elements by place. Unflagged ones must be counted too: in the order 1, 3,
        // 2 a flag on 3 is written as 2.
        number++;
        if (list.flag(i, flag))
            out.number(number, '\n');
    });
}

// Periodic ids, the tag system, subdomains, periodicities and reference lines have no section, so
// a mesh read back comes without them.
int orvel_mesh_write_mesh(orvel_mesh *mesh, const char *file_name)
{
    if (!mesh || !file_name)
        return core_bad;
    text_file out;
    CORE_TRY(out.open(file_name));
    out.word("MeshVersionFormatted 2\nDimension ");
    out.number(mesh->dimension, '\n');
    out.section("Vertices", mesh->vertices.count());
    for (int32_t i = 1; i <= mesh->vertices.count(); i++) {
        for (int k = 0; k < mesh->dimension; k++)
            out.number(mesh->vertices.values[i - 1][static_cast<size_t>(k)], ' ');
        out.number(mesh->vertices.get(mesh->vertices.tags, i), '\n');
    }
    write_elements(out, "Edges", "EdgesP2", mesh->edges);
    write_elements(out, "Triangles", "TrianglesP2", mesh->triangles);
    write_elements(out, "Quadrilaterals", "QuadrilateralsQ2", mesh->quadrangles);
    // No function here marks a tetrahedron as quadratic, so the curved section is not reached and
    // its keyword can stay empty.
    write_elements(out, "Tetrahedra", "", mesh->tetrahedra);
    write_flagged(out, "Corners", mesh->vertices, mesh_feature);
    write_flagged(out, "Ridges", mesh->edges, mesh_feature);
    write_flagged(out, "RequiredVertices", mesh->vertices, mesh_required);
    write_flagged(out, "RequiredEdges", mesh->edges, mesh_required);
    write_flagged(out, "RequiredTriangles", mesh->triangles, mesh_required);
    write_flagged(out, "RequiredQuadrilaterals", mesh->quadrangles, mesh_required);
    out.word("End\n");
    return out.close();
}

// ---- Reading ----

static bool is_space(char c)
{
    return c == ' ' || (c >= '\t' && c <= '\r');
}

static bool is_letter(char c)
{
    return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}

// Cuts a file into words; a word always lies whole in the buffer.
struct word_reader {
    static constexpr int32_t size = 1 << 20;
    static constexpr int32_t longest = 1 << 10; // of one word

    core_array<char> buffer;
    std::FILE *file = nullptr;
    const char *at = nullptr;
    bool ended = false; // the buffer holds the last of the file

    word_reader() = default;
    // The reader closes its file when destroyed, and its position points into its own buffer, so a
    // copy would close the file twice.
    word_reader(const word_reader &) = delete;
    word_reader &operator=(const word_reader &) = delete;
    ~word_reader()
    {
        if (file)
            std::fclose(file);
    }

    int open(const char *name)
    {
        CORE_TRY(buffer.reserve(size));
        file = std::fopen(name, "rb");
        if (!file)
            return core_bad;
        std::setvbuf(file, nullptr, _IONBF, 0);
        // With the buffer empty and the position at its end, the first call of next() fills it.
        at = buffer.end();
        return core_ok;
    }

    // Moves to the next word; false at the end of the file.
    bool next()
    {
        for (bool comment = false;; at++) {
            // Refilling once fewer than 1024 characters remain keeps a word of up to that length
            // whole. take and number rely on it, as neither refills in the middle of a word.
            if (buffer.end() - at < longest && !ended)
                refill();
            if (at == buffer.end())
                return false;
            if (*at == '#')
                comment = true;
            else if (comment)
                comment = *at != '\n';
            else if (!is_space(*at))
                return true;
        }
    }

    // The word at hand, which is then read.
    std::string_view take()
    {
        // The view points into the buffer and goes stale at a refill, so the word must be used
        // before next() or number() is called again.
        const char *begin = at;
        while (at < buffer.end() && !is_space(*at) && *at != '#')
            at++;
        return {begin, static_cast<size_t>(at - begin)};
    }

    template <class T> int number(T &value)
    {
        if (!next())
            return core_bad;
        // std::from_chars takes no leading plus, so it is stepped over here; "+-5" keeps its plus
        // and is refused.
        if (*at == '+' && at + 1 < buffer.end() && at[1] != '-')
            at++;
        const auto [end, error] = std::from_chars(at, buffer.end(), value);
        // The number must fill its word: "12abc" is refused, and so is "1.5" for an integer. One
        // that reaches the end of the buffer counts only if the file has ended, since more digits
        // could follow.
        const bool whole = end < buffer.end() ? is_space(*end) || *end == '#' : ended;
        if (error != std::errc() || !whole)
            return core_bad;
        at = end;
        return core_ok;
    }

  private:
    void refill()
    {
        // next() calls this with fewer than 1024 characters left, so there is always room to read
        // into. A request for zero characters would return zero and pass for the end of the file.
        const int64_t left = buffer.end() - at;
        std::memmove(buffer.data, at, static_cast<size_t>(left));
        const size_t got = std::fread(buffer.data + left, 1, static_cast<size_t>(size - left), file);
        ended = got == 0;
        buffer.count = static_cast<int32_t>(left + static_cast<int64_t>(got));
        at = buffer.data;
    }
};

struct mesh_reader {
    word_reader in;
    orvel_mesh mesh;   // without a context
    orvel_mesh curved; // its curved elements, which may come before the straight ones
    // Numbers of the entities with a flag. They may come before the entities themselves.
    core_array<int32_t> corners, ridges;
    core_array<int32_t> required_vertices, required_edges, required_triangles, required_quadrangles;
};

static int read_count(word_reader &in, int32_t &count)
{
    CORE_TRY(in.number(count));
    return count >= 0 ? core_ok : core_bad;
}

// Storage grows with what has been read, so that a wrong count cannot claim all memory.
constexpr int32_t first_room = 1 << 16;

template <class entities> static int read_entities(word_reader &in, entities &list, size_t given, bool curved = false)
{
    int32_t count = 0;
    CORE_TRY(read_count(in, count));
    CORE_TRY(list.set_count(0)); // a section that comes again replaces the first one
    for (int32_t i = 1; i <= count; i++) {
        // For a count of 1000000 the list gets 65536 places, then 131074 when i is 65537, and so
        // on until the count caps it. A count of 10 gets 10 at once, and either way the list ends
        // with exactly count entities.
        if (i > list.count())
            CORE_TRY(list.set_count(std::min<int64_t>(count, std::max<int64_t>(first_room, 2 * int64_t{i}))));
        for (size_t k = 0; k < given; k++)
            CORE_TRY(in.number(list.values[i - 1][k]));
        if (curved) {
            CORE_TRY(list.store(list.extra));
            CORE_TRY(list.set_flag(i, mesh_quadratic, true));
            for (int32_t &node : list.extra[i - 1])
                CORE_TRY(in.number(node));
        }
        int32_t tag = 0;
        CORE_TRY(in.number(tag));
        CORE_TRY(list.set(list.tags, i, tag));
    }
    return core_ok;
}

template <class entities> static int append_curved(entities &list, const entities &curved)
{
    const int32_t first = list.count();
    if (curved.count() == 0)
        return core_ok;
    // Curved element i becomes number first + i: after 3 straight elements the first curved one is
    // 4.
    CORE_TRY(list.set_count(int64_t{first} + curved.count()));
    CORE_TRY(list.store(list.extra));
    for (int32_t i = 1; i <= curved.count(); i++) {
        list.values[first + i - 1] = curved.values[i - 1];
        list.extra[first + i - 1] = curved.extra[i - 1];
        CORE_TRY(list.set_flag(first + i, mesh_quadratic, true));
        CORE_TRY(list.set(list.tags, first + i, curved.get(curved.tags, i)));
    }
    return core_ok;
}

static int read_numbers(word_reader &in, core_array<int32_t> &numbers)
{
    int32_t count = 0;
    CORE_TRY(read_count(in, count));
    for (int32_t i = 0; i < count; i++) {
        int32_t number = 0;
        CORE_TRY(in.number(number));
        // Numbers are only collected here, as the entities may not be read yet. A repeated section
        // adds to the list, whereas a repeated section of entities replaces the earlier one.
        CORE_TRY(numbers.append(number));
    }
    return core_ok;
}

template <class entities> static int set_flags(entities &list, uint8_t flag, const core_array<int32_t> &numbers)
{
    for (const int32_t i : numbers)
        CORE_TRY(list.set_flag(i, flag, true));
    return core_ok;
}

// Each branch compares the keyword before it reads on, because reading may refill the buffer that
// the keyword points into.
static int read_section(mesh_reader &reader, std::string_view keyword)
{
    word_reader &in = reader.in;
    orvel_mesh &mesh = reader.mesh;
    if (keyword == "Dimension") {
        CORE_TRY(in.number(mesh.dimension));
        return mesh.dimension == 2 || mesh.dimension == 3 ? core_ok : core_bad;
    }
    // The dimension known at this point decides the layout, so Dimension must come first: with 2,
    // a line is two coordinates and a tag.
    if (keyword == "Vertices")
        return read_entities(in, mesh.vertices, static_cast<size_t>(mesh.dimension));
    if (keyword == "Edges")
        return read_entities(in, mesh.edges, 2);
    if (keyword == "Triangles")
        return read_entities(in, mesh.triangles, 3);
    if (keyword == "Quadrilaterals")
        return read_entities(in, mesh.quadrangles, 4);
    if (keyword == "EdgesP2")
        return read_entities(in, reader.curved.edges, 2, true);
    if (keyword == "TrianglesP2")
        return read_entities(in, reader.curved.triangles, 3, true);
    if (keyword == "QuadrilateralsQ2")
        return read_entities(in, reader.curved.quadrangles, 4, true);
    if (keyword == "Tetrahedra") {
        CORE_TRY(read_entities(in, mesh.tetrahedra, 4));
        mesh.tetrahedra.tags = {}; // tetrahedra have none
        return core_ok;
    }
    if (keyword == "Corners")
        return read_numbers(in, reader.corners);
    if (keyword == "Ridges")
        return read_numbers(in, reader.ridges);
    if (keyword == "RequiredVertices")
        return read_numbers(in, reader.required_vertices);
    if (keyword == "RequiredEdges")
        return read_numbers(in, reader.required_edges);
    if (keyword == "RequiredTriangles")
        return read_numbers(in, reader.required_triangles);
    if (keyword == "RequiredQuadrilaterals")
        return read_numbers(in, reader.required_quadrangles);
    // Unknown: its numbers are skipped up to the next keyword.
    while (in.next() && !is_letter(*in.at))
        in.take();
    // The keyword that stopped the skipping is still unread, and read_file takes it next.
    return core_ok;
}

static int read_file(mesh_reader &reader, const char *file_name)
{
    word_reader &in = reader.in;
    CORE_TRY(in.open(file_name));
    int32_t version = 0;
    if (!in.next() || in.take() != "MeshVersionFormatted" || in.number(version) != core_ok)
        return core_bad;
    for (;;) {
        if (!in.next())
            return core_bad; // cut off
        const std::string_view keyword = in.take();
        if (keyword == "End")
            break;
        if (!is_letter(keyword[0]))
            return core_bad;
        CORE_TRY(read_section(reader, keyword));
    }
    // Curved elements are appended before the flags are set, because the flag numbers follow file
    // order: with 3 straight edges, ridge 4 is the first curved one.
    CORE_TRY(append_curved(reader.mesh.edges, reader.curved.edges));
    CORE_TRY(append_curved(reader.mesh.triangles, reader.curved.triangles));
    CORE_TRY(append_curved(reader.mesh.quadrangles, reader.curved.quadrangles));
    CORE_TRY(set_flags(reader.mesh.vertices, mesh_feature, reader.corners));
    CORE_TRY(set_flags(reader.mesh.edges, mesh_feature, reader.ridges));
    CORE_TRY(set_flags(reader.mesh.vertices, mesh_required, reader.required_vertices));
    CORE_TRY(set_flags(reader.mesh.edges, mesh_required, reader.required_edges));
    CORE_TRY(set_flags(reader.mesh.triangles, mesh_required, reader.required_triangles));
    return set_flags(reader.mesh.quadrangles, mesh_required, reader.required_quadrangles);
}

int orvel_mesh_read_mesh(orvel_mesh *mesh, const char *file_name)
{
    if (!mesh || !file_name)
        return core_bad;
    mesh_reader reader;
    CORE_TRY(read_file(reader, file_name));
    // The file was read into a mesh of its own, so an error leaves the caller's mesh as it was.
    // The assignment below replaces the head too, so the context is carried over first;
    // orvel_mesh_delete needs it.
    reader.mesh.head = mesh->head;
    *mesh = std::move(reader.mesh);
    return core_ok;
}
