// Proc files.
#include "platform/proc.h"

#include <cerrno>
#include <map>
#include <mutex>
#include <sys/stat.h>

#include "platform/entry_gate.h"
#include "platform/kernel.h"
#include "platform/log.h"
#include "platform/system_calls.h"

namespace tarvo {

struct proc_dir_entry {
    std::string path;
    u32 mode;
    const proc_operations *operations;  // null for a directory
    void *data;
    entry_gate gate;
};

namespace {

leaf_lock entries_lock;
std::map<std::string, std::shared_ptr<proc_dir_entry>, std::less<>> entries;

std::string path_of(const char *name, const proc_dir_entry *directory)
{
    return (directory ? directory->path : "driver") + "/" + name;
}

proc_dir_entry *add_entry(const std::string &path, u32 mode, const proc_operations *operations, void *data)
{
    std::lock_guard guard(entries_lock);
    const auto [it, added] = entries.emplace(path, std::make_shared<proc_dir_entry>(path, mode, operations, data));
    return added ? it->second.get() : nullptr;
}

// Runs `call` on the file, which stays for that long.
template <typename Call>
int with_file(std::string_view path, u32 access, Call call)
{
    std::unique_lock guard(entries_lock);
    const auto it = entries.find(path);
    if (it == entries.end() || !it->second->operations)
        return -ENOENT;
    const auto file = it->second;
    guard.unlock();

    const entry_gate::pass inside(file->gate);
    if (!inside)
        return -ENOENT;
    return file->mode & access ? call(*file) : -EACCES;
}

void audit_entries(std::vector<std::string> &leftovers)
{
    std::lock_guard guard(entries_lock);
    for (const auto &[path, entry] : entries)
        leftovers.push_back("the proc entry " + path);
}

void forget_entries()
{
    std::lock_guard guard(entries_lock);
    entries.clear();
}

const kernel_service proc_service(audit_entries, forget_entries);

}  // namespace

proc_dir_entry *vmklnx_proc_mkdir(const char *name)
{
    return injected_failure("vmklnx_proc_mkdir") ? nullptr : add_entry(path_of(name, nullptr), 0, nullptr, nullptr);
}

proc_dir_entry *vmklnx_create_proc_entry(const char *name, u32 mode, proc_dir_entry *directory,
                                         const proc_operations *operations, void *data)
{
    if (injected_failure("vmklnx_create_proc_entry"))
        return nullptr;
    return add_entry(path_of(name, directory), mode, operations, data);
}

void vmklnx_remove_proc_entry(const char *name, proc_dir_entry *directory)
{
    might_sleep("a proc file's callers");
    const std::string path = path_of(name, directory);
    std::unique_lock guard(entries_lock);
    const auto removed = entries.extract(path);
    guard.unlock();

    if (!removed)
        return kernel_fault("the proc entry %s is removed, but does not exist", path.c_str());
    removed.mapped()->gate.close();
    removed.mapped()->gate.wait_until_empty();
}

int proc_read(std::string_view path, std::string &text, size_t buffer_bytes)
{
    return with_file(path, S_IRUSR, [&](proc_dir_entry &file) {
        std::vector<char> buffer(buffer_bytes);
        char *start = buffer.data();
        bool eof = false;
        const int length = file.operations->read(buffer.data(), &start, 0, int(buffer_bytes), &eof, file.data);
        if (length < 0)
            return length;
        text.assign(start, length);
        return 0;
    });
}

int proc_write(std::string_view path, std::string_view text)
{
    return with_file(path, S_IWUSR, [&](proc_dir_entry &file) {
        user_space space;
        return file.operations->write({&space, space.map_read_only(text.data(), text.size())}, text.size(), file.data);
    });
}

}  // namespace tarvo
