// Contexts: callbacks, the banner switch, and the objects that go with them.
//
// A context's objects stand in lists by group, newest first, and in a table that finds them. The lock over both lives
// in the context's handle, so that an object that outlives the context can still ask whether it must leave a list. It
// is never held while a function of the user program runs.
#include "core.h"

// Keeps the objects that are to be deleted with a context, and its callbacks and banner mode.
// context_adopt() enters an object; take_off() unlinks it, called by release_object() for a single
// object and by take_next() while the context is being deleted. A sub-context is itself an object
// of its parent, so deleting a context deletes the tree below it. Callbacks are looked up through
// the parents at each request, while the banner mode is copied once, when a sub-context is made.
struct context_entry {
    void *object;
    orvel_delete_fn destroy;
    context_group group;
    // Linked both ways, so that take_off() can remove an entry from the middle without a walk. The
    // newest entry of a group has a null `newer`.
    context_entry *older, *newer;
};

struct orvel_context {
    context_handle *handle = nullptr;
    orvel_context *parent = nullptr;
    orvel_message_fn message = nullptr;
    void *message_data = nullptr;
    orvel_interrupt_fn interrupt = nullptr;
    void *interrupt_data = nullptr;
    int32_t banner = 1;
    core_table<context_entry *> table;
    context_entry *newest[context_group_count] = {};
};

const char *orvel_core_get_version_string(void)
{
    return "orvel_core " ORVEL_CORE_VERSION;
}

// ---- Objects ----

context_handle *context_handle_of(orvel_context *context)
{
    return context ? context_handle_keep(context->handle) : nullptr;
}

int context_adopt(context_handle *handle, context_group group, void *object, orvel_delete_fn destroy)
{
    if (!handle)
        return core_ok;
    const std::lock_guard<std::mutex> guard(handle->lock);
    orvel_context *context = handle->context;
    if (!context)
        return core_ok;
    // A second entry for the same object would have it destroyed twice.
    if (context->table.find(object))
        return core_bad;
    // Room is made before the entry exists, so the insertion at the end has no failure to undo
    // once the list is linked.
    CORE_TRY(context->table.reserve(1));
    context_entry *&newest = context->newest[group];
    context_entry *entry = core_make<context_entry>(object, destroy, group, newest, nullptr);
    if (!entry)
        return core_no_memory;
    if (newest)
        newest->newer = entry;
    newest = entry;
    context->table.insert(object, entry);
    return core_ok;
}

// Under the lock.
static void take_off(orvel_context *context, context_entry *entry)
{
    // With C, B, A from newest to oldest, removing C gives B a null `newer` and makes B the
    // group's newest; removing B joins C and A. The object itself is not touched.
    if (entry->older)
        entry->older->newer = entry->newer;
    (entry->newer ? entry->newer->older : context->newest[entry->group]) = entry->older;
    context->table.remove(entry->object);
    core_free(entry);
}

// Takes an object of one of the groups off the list; -1 when it is not there.
static int release_object(context_handle *handle, void *object, context_group first, context_group last)
{
    if (!handle)
        return core_bad;
    const std::lock_guard<std::mutex> guard(handle->lock);
    orvel_context *context = handle->context;
    context_entry *entry = context ? context->table.find(object) : nullptr;
    // The bounds compare positions in context_group, so its order matters here as well as for
    // deletion.
    if (!entry || entry->group < first || entry->group > last)
        return core_bad;
    take_off(context, entry);
    return core_ok;
}

void context_forget(context_handle *handle, void *object)
{
    (void)release_object(handle, object, group_attached, group_meshes);
}

int orvel_context_attach_object(orvel_context *context, void *object, orvel_delete_fn destructor)
{
    return context && object && destructor ? context_adopt(context->handle, group_attached, object, destructor)
                                           : core_bad;
}

int orvel_context_delete_attached_object(orvel_context *context, void *object)
{
    return context ? release_object(context->handle, object, group_attached, group_attached) : core_bad;
}

int orvel_context_detach_object(orvel_context *context, void *object)
{
    if (!context)
        return core_bad;
    // The second try covers maps and meshes and leaves out group_contexts: a sub-context cannot be
    // detached, since it would keep its `parent` pointer. The destructor does not run.
    const int status = release_object(context->handle, object, group_attached, group_attached);
    return status == core_ok ? core_ok : release_object(context->handle, object, group_maps, group_meshes);
}

// ---- Life ----

orvel_context *orvel_context_new(void)
{
    orvel_context *context = core_make<orvel_context>();
    context_handle *handle = context ? core_make<context_handle>() : nullptr;
    if (!handle) {
        core_free(context);
        return nullptr;
    }
    handle->context = context;
    context->handle = handle;
    return context;
}

static void destroy_context(void *context)
{
    orvel_context_delete(static_cast<orvel_context *>(context));
}

orvel_context *orvel_context_new_sub_context(orvel_context *context)
{
    orvel_context *child = context ? orvel_context_new() : nullptr;
    if (!child)
        return nullptr;
    // The child's `parent` is still null here, so deleting it after a failure does not look for it
    // in the parent's list.
    if (context_adopt(context->handle, group_contexts, child, destroy_context) != core_ok) {
        orvel_context_delete(child);
        return nullptr;
    }
    child->parent = context;
    child->banner = context->banner;
    return child;
}

// Takes the next object to delete off its list. When none is left the context is gone for all that remember it.
static bool take_next(orvel_context *context, void *&object, orvel_delete_fn &destroy)
{
    const std::lock_guard<std::mutex> guard(context->handle->lock);
    // Scanned afresh for each object, so whatever a destructor adds to or takes off the lists
    // meanwhile is respected.
    for (context_entry *entry : context->newest) {
        if (entry) {
            object = entry->object;
            destroy = entry->destroy;
            take_off(context, entry);
            return true;
        }
    }
    // Cleared under the same lock that found the lists empty, so context_adopt() cannot slip an
    // object in between; from here on it answers core_ok without entering anything.
    context->handle->context = nullptr;
    return false;
}

void orvel_context_delete(orvel_context *context)
{
    if (!context)
        return;
    // When the parent is what deletes this context, take_next() has removed the entry already and
    // this finds nothing.
    if (context->parent)
        context_forget(context->parent->handle, context);
    void *object;
    orvel_delete_fn destroy;
    while (take_next(context, object, destroy))
        destroy(object);
    context_handle_release(context->handle);
    core_free(context);
}

// ---- Callbacks and banner ----

int orvel_context_set_message_callback(orvel_context *context, orvel_message_fn function, void *user_data)
{
    if (!context)
        return core_bad;
    context->message = function;
    context->message_data = function ? user_data : nullptr;
    return core_ok;
}

int orvel_context_get_message_callback(orvel_context *context, orvel_message_fn *function, void **user_data)
{
    if (!context)
        return core_bad;
    // Stops at the nearest context with a function, so function and data come from the same one.
    // If none has any, the topmost context answers with null.
    while (!context->message && context->parent)
        context = context->parent;
    core_put(function, context->message);
    core_put(user_data, context->message_data);
    return core_ok;
}

int orvel_context_set_interrupt_callback(orvel_context *context, orvel_interrupt_fn function, void *user_data)
{
    if (!context)
        return core_bad;
    context->interrupt = function;
    context->interrupt_data = function ? user_data : nullptr;
    return core_ok;
}

int orvel_context_get_interrupt_callback(orvel_context *context, orvel_interrupt_fn *function, void **user_data)
{
    if (!context)
        return core_bad;
    while (!context->interrupt && context->parent)
        context = context->parent;
    core_put(function, context->interrupt);
    core_put(user_data, context->interrupt_data);
    return core_ok;
}

int orvel_context_set_banner(orvel_context *context, int32_t mode)
{
    if (!context)
        return core_bad;
    context->banner = mode;
    return core_ok;
}

int orvel_context_get_banner(orvel_context *context, int32_t *mode)
{
    return context ? core_get(mode, context->banner) : core_bad;
}
