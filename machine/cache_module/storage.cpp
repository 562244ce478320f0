#include "machine/cache_module/storage.h"

#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <system_error>
#include <unistd.h>

#include "platform/log.h"
#include "platform/pci_bus.h"

namespace tarvo::machine {
namespace {

// Whoever arms the memory after this time waits for the host's disk, and all volumes with him.
constexpr u64 RELEASE_AFTER_NS = 600 * NS_PER_SECOND;

void require(bool done, const std::string &what)
{
    if (!done)
        throw std::system_error(errno, std::generic_category(), what);
}

std::string this_boot_of_host()
{
    std::string id;
    std::ifstream("/proc/sys/kernel/random/boot_id") >> id;

    // Where boots can't be told apart, every unsynced file counts as left by an earlier one.
    return id.empty() ? "process " + std::to_string(getpid()) : id;
}

void sync_folder(const std::string &folder)
{
    const int number = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool synced = number >= 0 && fsync(number) == 0;
    close(number);
    require(synced, folder);
}

}  // namespace

module_storage::descriptor::~descriptor()
{
    if (number >= 0)
        close(number);
}

module_storage::module_storage(const std::string &folder, u32 bytes) : bytes_(bytes)
{
    // Without a file, the memory is new and ends with the mapping.
    if (!folder.empty())
        open_files(folder);
    map_device_memory(MODULE_MEMORY_ADDRESS, bytes, memory_file_.number);
}

void module_storage::open_files(const std::string &folder)
{
    const std::string state_path = folder + "/" + MODULE_STATE_FILE;
    const std::string memory_path = folder + "/" + MODULE_MEMORY_FILE;
    const int state = state_file_.number = open(state_path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    require(state >= 0, state_path);
    require(flock(state, LOCK_EX | LOCK_NB) == 0, state_path + " is in use by another tarvo");

    // The state file's lock is for both. One on the memory would outlast a killed program, for as long as anybody still
    // looks at its mappings.
    const int memory = memory_file_.number = open(memory_path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    require(memory >= 0, memory_path);

    const off_t state_bytes = lseek(state, 0, SEEK_END);
    const off_t memory_bytes = lseek(memory, 0, SEEK_END);
    const bool whole = state_bytes == sizeof(record_) && pread(state, &record_, sizeof(record_), 0) == state_bytes;
    const std::string boot = this_boot_of_host();
    const std::string user(record_.user, strnlen(record_.user, sizeof(record_.user)));
    const bool is_new = state_bytes == 0 && memory_bytes == 0;
    const bool damaged = !is_new && (!whole || memory_bytes != bytes_ || (!user.empty() && user != boot));

    // Should the program end before the microcontroller has seen the damage, the memory must not pass for good.
    move_.emplace(folder, memory, bytes_);
    if (damaged) {
        record_.state.power_events = 0;
        record_.state.preservation_pin = move_->restore();
        found_damaged_ = !record_.state.preservation_pin;
    }
    set_user(boot);
    const bool stored = ftruncate(state, sizeof(record_)) == 0 && write_record() && fsync(state) == 0;

    // A mapping has no way to report a full disk, so all its blocks are taken now. btrfs only writes in these, and not
    // in new ones, if it is told so while the file is empty.
    if (const int in_place = FS_NOCOW_FL; memory_bytes == 0)
        ioctl(memory, FS_IOC_SETFLAGS, &in_place);
    std::string trouble = stored ? memory_path : state_path;
    const bool has_room = stored && ftruncate(memory, bytes_) == 0 && (errno = posix_fallocate(memory, 0, bytes_)) == 0;
    if (const int reason = errno; !has_room && is_new) {
        // Every later start would look for the module.
        for (const char *name : {MODULE_MEMORY_FILE, MODULE_STATE_FILE, MODULE_MOVE_FILE})
            unlink((folder + "/" + name).c_str());
        errno = reason;
    } else if (!has_room && !record_.state.is_armed()) {
        discard_memory();  // it has taken all room that was left
        trouble += " (nothing is lost if you remove the files cache-module.*)";
        errno = reason;
    }
    require(has_room, trouble);
    sync_folder(folder);
}

module_storage::~module_storage()
{
    unmap_device_memory(MODULE_MEMORY_ADDRESS, bytes_);
    if (state_file_.number < 0 || fsync(memory_file_.number) != 0)
        return;

    // After a failure the files stay marked as in use, which is the truth about them.
    set_user("");
    if (write_record())
        fsync(state_file_.number);
}

bool module_storage::exists_in(const std::string &folder)
{
    std::error_code ignored;
    return std::filesystem::exists(folder + "/" + MODULE_MEMORY_FILE, ignored) ||
           std::filesystem::exists(folder + "/" + MODULE_STATE_FILE, ignored);
}

std::span<u8> module_storage::memory() const
{
    return {reinterpret_cast<u8 *>(MODULE_MEMORY_ADDRESS), bytes_};
}

void module_storage::set_user(const std::string &boot)
{
    memset(record_.user, 0, sizeof(record_.user));
    boot.copy(record_.user, sizeof(record_.user) - 1);
}

bool module_storage::write_record()
{
    const state_record record = record_;  // optimising, the compiler takes the member for its first field
    return pwrite(state_file_.number, &record, sizeof(record), 0) == sizeof(record);
}

void module_storage::store(const backup_state &state)
{
    if (record_.state.is_armed())
        last_armed_ns_ = clock_ns();
    record_.state = state;
    if (state_file_.number < 0)
        return;
    const bool claims = state.is_armed() && !*record_.user;
    if (claims)
        set_user(this_boot_of_host());
    if (!write_record() || (claims && fdatasync(state_file_.number) != 0))
        panic("the cache module's state can't be written: %s", strerror(errno));
    move_->note_backup(state.is_armed());
}

void module_storage::release_unused_files()
{
    if (!*record_.user || record_.state.is_armed() || clock_ns() < last_armed_ns_ + RELEASE_AFTER_NS)
        return;
    set_user("");
    store(record_.state);
}

void module_storage::discard_memory()
{
    // Where the file system can't do it, the memory is synced after all.
    if (memory_file_.number >= 0)
        fallocate(memory_file_.number, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, 0, bytes_);
}

}  // namespace tarvo::machine
