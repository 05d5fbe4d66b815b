// How long CAD entities live: the links between them, and what is freed when one of them is deleted.
//
// One lock guards the links of all CADs, since entities of one CAD may use those of another that belongs to another
// thread. Making, evaluating and reading entities never takes it; deriving, attaching and deleting do. User functions
// run after it is released.
#include "cad.h"

#include "short_lock.h"

static short_lock life_lock;
[[maybe_unused]] static const int at_fork = free_at_fork<[](auto act) { act(life_lock); }>();

// Nodes whose fate is open, and nodes found to be dead, in the order in which they were found.
struct life_sweep {
    cad_node *open = nullptr;
    cad_node *dead = nullptr;
    cad_node **dead_end = &dead;
};

static cad_node *root_of(cad_node *node)
{
    while (node->owner)
        node = node->owner;
    return node;
}

static void add_uses(cad_node *node, int uses, int shares)
{
    for (; node; node = node->owner) {
        node->uses += uses;
        node->shares += shares;
    }
}

static void enter(cad_link &link, cad_node *holder, cad_node *target)
{
    cad_node *root = root_of(target);
    link = {holder, target, root->users, &root->users};
    if (link.next)
        link.next->slot = &link.next;
    root->users = &link;
    add_uses(target, 1, 0);
}

static void cut(cad_link &link)
{
    *link.slot = link.next;
    if (link.next)
        link.next->slot = link.slot;
    link.slot = nullptr;
    add_uses(link.target, -1, 0);
}

// Puts a node that lost a user, and its owners, among those to look at, when they may have to go.
static void question(life_sweep &sweep, cad_node *node)
{
    for (; node; node = node->owner) {
        const bool idle = node->uses == 0 && (node->left || (node->owner && node->deleted && node->kind != node_edge));
        const bool unclaimed = !node->owner && node->deleted && node->shares == 0;
        if (node->queued || node->dead || !(idle || unclaimed))
            continue;
        node->queued = true;
        node->next = sweep.open;
        sweep.open = node;
    }
}

static void bury(life_sweep &sweep, cad_node *node)
{
    node->dead = true;
    if (node->queued)
        return; // comes back when the list of open nodes reaches it
    node->next = nullptr;
    *sweep.dead_end = node;
    sweep.dead_end = &node->next;
}

// Takes a deleted member off its owner's list.
static void take_out(cad_node *node)
{
    *node->left_slot = node->next_left;
    if (node->next_left)
        node->next_left->left_slot = node->left_slot;
}

template <class function> static void for_each_link(cad_node *node, function &&visit);

template <class T, class function>
static void for_each_member_link(const core_array<T *> &members, int32_t begin, function &&visit)
{
    for (int32_t i = begin; i < members.count; i++)
        for_each_link(&members[i]->node, visit);
}

// Visits the links that a node and all that it owns hold.
template <class function> static void for_each_link(cad_node *node, function &&visit)
{
    switch (node->kind) {
    case node_cad: {
        const orvel_cad *cad = static_cast<orvel_cad *>(node->record);
        for_each_member_link(cad->faces, 0, visit);
        for_each_member_link(cad->wires, 0, visit);
        break;
    }
    case node_face: {
        orvel_cad_face *face = static_cast<orvel_cad_face *>(node->record);
        visit(face->source_link);
        for_each_member_link(face->edges, face->borrowed_edges, visit);
        break;
    }
    case node_edge: {
        orvel_cad_edge *edge = static_cast<orvel_cad_edge *>(node->record);
        visit(edge->source_link);
        visit(edge->face_link);
        if (edge->shape && !edge->source)
            for (cad_link &link : edge->shape->links)
                visit(link);
        break;
    }
    case node_wire: visit(static_cast<orvel_cad_wire *>(node->record)->source_link); break;
    }
    for (cad_node *member = node->left; member; member = member->next_left)
        for_each_link(member, visit);
}

// Walks from a root to its users, theirs and so on until one is still held by the user program. When there is none,
// all that were met are dead.
static void follow_users(life_sweep &sweep, cad_node *root)
{
    cad_node *last = root;
    bool held = false;
    root->found = true;
    root->next_found = nullptr;
    for (cad_node *at = root; at && !held; at = at->next_found) {
        for (cad_link *link = at->users; link; link = link->next) {
            cad_node *user = root_of(link->holder);
            if (user->found)
                continue;
            held = !user->deleted || user->shares > 0;
            if (held)
                break;
            user->found = true;
            user->next_found = nullptr;
            last->next_found = user;
            last = user;
        }
    }
    for (cad_node *at = root; at; at = at->next_found) {
        at->found = false;
        if (!held)
            bury(sweep, at);
    }
}

static void look_at(life_sweep &sweep, cad_node *node)
{
    node->queued = false;
    if (node->dead) {
        bury(sweep, node);
        return;
    }
    if (node->uses == 0 && node->kind == node_face) { // a clone of the face may list its deleted edges until now
        while (cad_node *edge = node->left) {
            take_out(edge);
            bury(sweep, edge);
        }
    }
    if (!node->owner) {
        if (node->deleted && node->shares == 0)
            follow_users(sweep, node);
    } else if (node->deleted && node->uses == 0 && node->kind != node_edge) {
        take_out(node);
        bury(sweep, node);
    }
}

// Finds all that must go, cutting the links of the dead first: what they alone used goes as well.
static cad_node *settle(life_sweep &sweep)
{
    cad_node **next_dead = &sweep.dead;
    while (*next_dead || sweep.open) {
        if (cad_node *node = *next_dead) {
            for_each_link(node, [&](cad_link &link) {
                if (!link.slot)
                    return;
                cut(link);
                question(sweep, link.target);
            });
            next_dead = &node->next;
        } else {
            node = sweep.open;
            sweep.open = node->next;
            look_at(sweep, node);
        }
    }
    return sweep.dead;
}

static void free_all(cad_node *dead)
{
    while (dead) {
        cad_node *node = dead;
        dead = node->next;
        switch (node->kind) {
        case node_cad: cad_free_cad(static_cast<orvel_cad *>(node->record)); break;
        case node_face: cad_free_face(static_cast<orvel_cad_face *>(node->record)); break;
        case node_edge: cad_free_edge(static_cast<orvel_cad_edge *>(node->record)); break;
        case node_wire: cad_free_wire(static_cast<orvel_cad_wire *>(node->record)); break;
        }
    }
}

void cad_join(cad_node &member, cad_node &owner)
{
    const std::lock_guard guard(life_lock);
    cad_node *root = root_of(&owner);
    if (cad_link *first = member.users) {
        cad_link *last = first;
        while (last->next)
            last = last->next;
        last->next = root->users;
        if (last->next)
            last->next->slot = &last->next;
        root->users = first;
        first->slot = &root->users;
        member.users = nullptr;
    }
    add_uses(&owner, member.uses, member.shares);
    member.owner = &owner;
}

void cad_use(cad_node &holder, cad_link &link, cad_node &target)
{
    const std::lock_guard guard(life_lock);
    enter(link, &holder, &target);
}

void cad_use_all(cad_node &holder, cad_link *links, int32_t count)
{
    const std::lock_guard guard(life_lock);
    for (int32_t i = 0; i < count; i++)
        enter(links[i], &holder, links[i].target);
}

void cad_unuse(cad_link &link)
{
    cad_node *dead;
    {
        const std::lock_guard guard(life_lock);
        if (!link.slot)
            return;
        life_sweep sweep;
        cut(link);
        question(sweep, link.target);
        dead = settle(sweep);
    }
    free_all(dead);
}

void cad_give_up(cad_node &node)
{
    cad_node *dead;
    {
        const std::lock_guard guard(life_lock);
        if (node.deleted)
            return;
        life_sweep sweep;
        node.deleted = true;
        if (cad_node *owner = node.owner) {
            node.next_left = owner->left;
            if (node.next_left)
                node.next_left->left_slot = &node.next_left;
            node.left_slot = &owner->left;
            owner->left = &node;
        }
        question(sweep, &node);
        dead = settle(sweep);
    }
    free_all(dead);
}

static void keep(cad_node &node)
{
    const std::lock_guard guard(life_lock);
    add_uses(&node, 1, 1);
}

static void release(cad_node &node)
{
    cad_node *dead;
    {
        const std::lock_guard guard(life_lock);
        life_sweep sweep;
        add_uses(&node, -1, -1);
        question(sweep, &node);
        dead = settle(sweep);
    }
    free_all(dead);
}

orvel_cad_edge *cad_edge_source(const orvel_cad_edge *edge)
{
    return edge->source;
}

orvel_cad_wire *cad_wire_source(const orvel_cad_wire *wire)
{
    return wire->source;
}

void cad_edge_keep(orvel_cad_edge *edge)
{
    keep(edge->node);
}

void cad_edge_release(orvel_cad_edge *edge)
{
    release(edge->node);
}

void cad_wire_keep(orvel_cad_wire *wire)
{
    keep(wire->node);
}

void cad_wire_release(orvel_cad_wire *wire)
{
    release(wire->node);
}
