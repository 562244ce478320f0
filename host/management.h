// The management tool's side of the controller: what it has, and making and removing volumes. Everything here is
// learned and done through BMIC commands.
#pragma once
#include <functional>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

#include "firmware/protocol/bmic/config_buffer.h"
#include "firmware/protocol/bmic/volume_replies.h"
#include "firmware/protocol/volume_codes.h"

namespace tarvo::host {

// A command was refused, or what was asked for can't be put into one. The controller gives its reasons on its console.
struct management_error : std::runtime_error {
    using std::runtime_error::runtime_error;
};

struct configuration_refused : management_error {
    using management_error::management_error;
};

// Drives as the controller's maps have them. `to_mask` refuses a drive that can't exist, or is named twice.
std::vector<unsigned> to_list(u32 drives);
u32 to_mask(const std::vector<unsigned> &drives);

// For a changed configuration. It has to differ from that of any controller whose drives may come here one day.
u32 new_signature();

enum class raid_level { raid0, raid1, raid1_triple, raid5, other };

// "0", "1", "1-3" and "5".
const char *level_name(raid_level level);
std::optional<raid_level> parse_level(const std::string &name);

std::optional<volume_state_code> parse_volume_state(const std::string &name);

struct controller_info {
    std::string firmware_revision;
    unsigned volume_count;
    std::vector<unsigned> drives;  // those that are present
    u8 import_errors;              // IMPORT_* of the last start
};

struct drive_info {
    unsigned index;
    u64 blocks;
    std::string model;
    std::string serial_number;
    std::string firmware_revision;
    bool solid_state;
};

struct volume_info {
    unsigned unit;
    raid_level level;
    u64 blocks;
    unsigned strip_blocks;
    u64 offset;  // of its data on each member
    u64 blocks_per_drive;
    std::vector<unsigned> members;  // in the order of the layout
    std::vector<unsigned> spares;
    std::vector<unsigned> active_spares;
    std::vector<unsigned> failed_drives;
    std::vector<unsigned> drives_to_rebuild;
    volume_state_code state;
    std::optional<unsigned> rebuild_percent;  // while a rebuild runs
    std::optional<unsigned> expand_percent;   // while it is being moved

    const char *state_name() const { return volume_state_ascii(state); }
};

// It serves no data.
bool is_down(const volume_info &volume);

// It is moving to another layout, or waits for that.
bool is_being_moved(const volume_info &volume);

struct volume_request {
    raid_level level = raid_level::raid0;
    std::vector<unsigned> drives;  // in the order of the layout
    unsigned strip_blocks = 256;
    u64 blocks = 0;  // 0: all up to the next volume on the drives, or to their end
    std::vector<unsigned> spares;

    std::optional<unsigned> unit;  // by default the first free one
    std::optional<u64> offset;     // by default in the largest gap beside the volumes that the drives already hold
    u8 parity_distribution_mode = 0;
    u8 parity_shift_factor = 1;
    bool direct = false;  // not striped

    // Gets the finished buffer just before it is sent.
    std::function<void(config_buffer &)> alter;
};

controller_info identify_controller();
std::optional<drive_info> identify_drive(unsigned index);
std::vector<drive_info> list_drives();

std::optional<volume_info> find_volume(unsigned unit);
std::vector<volume_info> list_volumes();

// The replies as they come.
identify_unit_reply identify_unit(unsigned unit);
unit_status_reply sense_unit_status(unsigned unit);
config_buffer sense_configuration(unsigned unit);

// The other members that hold the same blocks.
std::vector<unsigned> mirrors_of(unsigned drive, const volume_info &volume);

// The buffer that would make this volume.
config_buffer describe_volume(const volume_request &request);

// Returns the unit. Both have the driver rescan, so the SCSI device has come or gone when they return.
unsigned create_volume(const volume_request &request);
void delete_volume(unsigned unit);

// Sends a buffer as it is: one that was sensed and altered changes the volume's parameters.
void set_configuration(unsigned unit, const config_buffer &buffer);

// Tells the controller the time of day, in UTC. It forgets it with every unload.
void set_clock();

// Fails a drive that still works.
void fail_drive(unsigned drive);

}  // namespace tarvo::host
