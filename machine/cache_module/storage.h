// Where a cache module keeps its memory and what its microcontroller remembers: in two files, or only in memory.
//
// The memory is a shared mapping of its file and the state is stored as it changes, so a killed program leaves both as
// a loss of power would. A host that crashes doesn't: its files are marked as in use until they have been synced. Of
// such a memory only what move_keeper.h has kept of it can be had again.
#pragma once
#include <optional>
#include <span>
#include <string>

#include "firmware/protocol/devices/backup_controller.h"
#include "machine/cache_module/move_keeper.h"

namespace tarvo::machine {

// In the gap between the read-cache memory and the PCI windows.
constexpr u64 MODULE_MEMORY_ADDRESS = 0x6E000000;
constexpr u32 LARGEST_MODULE_BYTES = 256 * MiB;

constexpr char MODULE_MEMORY_FILE[] = "cache-module.memory";
constexpr char MODULE_STATE_FILE[] = "cache-module.state";

// What the microcontroller remembers without power. It is stored as it stands: fields are only added at the end.
struct backup_state {
    u32 restore_time;
    u16 backups;
    u16 failures;
    u16 brownouts;
    u8 power_events;
    u8 backup_status;
    u8 restore_status;
    u8 version;
    u8 preservation_pin;
    u8 erase_needed;
    u8 flash_was_missing;
    u8 application_damaged;
    u8 reserved[14];

    // Restored data is as safe as data under the pin, until the firmware says that it has no more use for it.
    bool is_armed() const { return preservation_pin || power_events & (PIC_RESTORED | PIC_BROWNOUT); }
};

class module_storage {
public:
    // With an empty folder nothing outlasts the object. Files that can't be used throw a std::system_error.
    module_storage(const std::string &folder, u32 bytes);
    ~module_storage();
    module_storage(const module_storage &) = delete;

    static bool exists_in(const std::string &folder);

    std::span<u8> memory() const;

    // As it was found; all zero for a new module.
    const backup_state &stored_state() const { return record_.state; }
    void store(const backup_state &state);

    // To be called now and then. Once the memory hasn't been armed for ten minutes its files are in use no more, and a
    // crash of the host costs nothing until it is armed again.
    void release_unused_files();

    // The files that were found were cut short, or left unsynced by a host that has crashed since, and it wasn't moving
    // a volume.
    bool found_damaged() const { return found_damaged_; }

    // Nobody will look at the memory again, which saves syncing it.
    void discard_memory();

private:
    struct descriptor {
        int number = -1;
        ~descriptor();
    };

    struct state_record {
        char user[40];  // the boot of the host that has the files in use; empty once they are synced or released
        backup_state state;
    };

    void open_files(const std::string &folder);
    void set_user(const std::string &boot);
    bool write_record();

    const u32 bytes_;
    descriptor memory_file_;
    descriptor state_file_;
    std::optional<move_keeper> move_;
    state_record record_{};
    u64 last_armed_ns_ = 0;
    bool found_damaged_ = false;
};

}  // namespace tarvo::machine
