// The configuration record: the controller's parameters, its event log, the drives it knows and its volumes. One
// image lives in memory, and every member and spare keeps two copies of it.
//
// The offsets are those of the stored form too; ris_format.h converts between the two. The record changes under the
// global lock and is read without it. A change reaches the drives with the next save_ris().
#pragma once
#include "firmware/base/bit_set.h"
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/bmic/config_buffer.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/protocol/record_signature.h"
#include "firmware/protocol/volume_codes.h"
#include "firmware/records/volumes/controller_flags.h"
#include "firmware/records/volumes/rebuild_progress.h"

namespace tarvo {

// For a routine that takes a unit or a drive: every one of them.
constexpr unsigned ANY_UNIT = MAX_UNITS;
constexpr unsigned ANY_DRIVE = MAX_DRIVES;

// From a routine that looks for one: there is none.
constexpr unsigned NO_UNIT = MAX_UNITS;
constexpr unsigned NO_DRIVE = MAX_DRIVES;

constexpr unsigned RIS_DRIVES = 256;  // the format's tables have room for more drives than this controller
constexpr unsigned RIS_BOXES = 16;
constexpr unsigned RIS_EVENTS = 128;
constexpr u32 NO_VOLUME_IDENTIFIER = 0xFFFFFFFF;

// A set of drives or units, a bit each.
template <typename Word, unsigned Bits>
struct ris_bitmap {
    static constexpr unsigned WORD_BITS = 8 * sizeof(Word);
    shared<Word> word[Bits / WORD_BITS];

    bool has(unsigned index) const { return (word[index / WORD_BITS] & bit(index)) != 0; }
    void add(unsigned index) { word[index / WORD_BITS] |= bit(index); }
    void remove(unsigned index) { word[index / WORD_BITS] &= ~bit(index); }
    void set(unsigned index, bool member) { member ? add(index) : remove(index); }
    void clear() { assign(0); }

    bool any(unsigned from = 0) const
    {
        for (unsigned index = from; index < Bits; index++)
            if (has(index))
                return true;
        return false;
    }

    // The first 32 as a mask, and back; assign() leaves no others in the set.
    u32 mask() const
    {
        u32 bits = 0;
        for (unsigned i = 0; i < 32 / WORD_BITS; i++)
            bits |= u32{word[i]} << (i * WORD_BITS);
        return bits;
    }

    void assign(u32 bits)
    {
        for (unsigned i = 0; i < Bits / WORD_BITS; i++)
            word[i] = i < 32 / WORD_BITS ? static_cast<Word>(bits >> (i * WORD_BITS)) : Word{0};
    }

    static constexpr Word bit(unsigned index) { return static_cast<Word>(Word{1} << (index % WORD_BITS)); }
};
using drive_bitmap = ris_bitmap<u16, RIS_DRIVES>;
using member_bitmap = ris_bitmap<u16, MAX_DRIVES>;
using unit_bitmap = ris_bitmap<u32, MAX_UNITS>;

// Every section opens with one of these, but only that of the header section is maintained.
struct ris_entry_header {
    u32 crc;  // of the stored form, from `signature` up to `valid_length`
    char signature[8];
    u16 version;
    u16 size_in_blks;    // unused
    u32 update_counter;  // unused: see `save_count`
    u32 valid_length;
    u8 reserved[8];
};

struct ris_header {
    u8 drive_id;  // in a stored copy, the index that its drive had
    u8 reserved_1[3];
    ris_entry_header entry;
    u8 reserved_36[4060];
};
static_assert(offsetof(ris_header, entry) + offsetof(ris_entry_header, signature) == RIS_SIGNATURE_OFFSET);

struct ris_controller {
    ris_entry_header header;
    u8 parameter_block[64];  // the host's own, handed back as it came
    char board_serial_number[15];
    u8 reserved_111;
    u8 parameter_byte;
    shared<u8> disable_elevator;
    shared<u8> validate_command_lists;
    shared<u8> auto_drive_slamming;
    shared<u16> max_drive_queue_depth;  // 0 and 0xFFFF: the default
    shared<u16> elevator_trend_count;
    u16 reserved_120;
    shared<u16> mp_delay;
    shared_flags<drive_cfg_bits> drive_cfg_flags;
    shared<u8> post_prompt_timeout;
    shared<u8> rebuild_priority;
    shared<u8> expand_priority;
    u8 reserved_128;
    shared<u8> device_path_selection_method;
    shared_flags<misc_cfg_bits> misc_cfg_flags;
    import_flag_bits import_flags;
    shared<u32> surface_delay;  // tenths of a second
    u32 parameter_word;
    u32 pci_subsystem_id;
    u16 fw_version;
    u16 fw_build;
    shared_flags<more_cfg_bits> more_cfg_flags;
    shared<u16> fls_setting;
    shared<u8> scan_limit;
    u8 reserved_155[357];
    shared<u16> cache_total_MiB;
    shared<u16> cache_read_only_MiB;
    shared<u16> cache_write_MiB;
    shared<u16> cache_read_MiB;
    shared<u16> cache_read_ecc_errors;
    shared<u16> cache_write_ecc_errors;
    shared_flags<cache_flag_bits> cache_flags;
    shared<u8> saved_disable_code;
    u8 reserved_526;
    shared_flags<cache_cfg_bits> cache_cfg_flags;
    u32 cache_ecc_log[12][2];
    shared_flags<more_cache_cfg_bits> more_cache_cfg_flags;
    unit_bitmap uncached_volume_map;
    u8 reserved_636[24];
    unit_bitmap lost_cache_volume_map;
    u8 deleted_volumes[64][16];  // their page_83_data, the latest first
    u8 reserved_1692[2404];
};

struct ris_event_log_entry {
    u16 event_class;
    u16 subclass;
    u16 detail;
    u16 reserved;
    u32 parameter[5];
    u32 rtc_ymd;
    u32 rtc_hms;
    u32 time_s;
    u32 sequence;
};

struct ris_event_log {
    ris_entry_header header;
    u16 count;
    u16 next;  // the entry that is written next
    ris_event_log_entry entry[RIS_EVENTS];
    u8 reserved[2524];
};

// `ris_device::flags`
using ris_device_bits = flag_set<struct ris_device_bits_tag, u8>;
constexpr ris_device_bits RIS_DEVICE_DISK_PRESENT{0x01};
constexpr ris_device_bits RIS_DEVICE_OTHER_PRESENT{0x02};
constexpr ris_device_bits RIS_DEVICE_CONFIGURED{0x04};
constexpr ris_device_bits RIS_DEVICE_SPARE{0x08};

struct ris_device {
    u8 identity[20];  // a disk's serial number, another device's SAS address
    u8 device_type;
    u8 box_index;
    u8 bay;
    shared_flags<ris_device_bits> flags;
    u8 reserved[4];
};

// `ris_box::flags`
using ris_box_bits = flag_set<struct ris_box_bits_tag, u8>;
constexpr ris_box_bits RIS_BOX_REGISTERED{0x01};
constexpr ris_box_bits RIS_BOX_EXTERNAL{0x02};
constexpr ris_box_bits RIS_BOX_MISSING{0x04};
constexpr ris_box_bits RIS_BOX_EXPANDER_ID{0x08};

struct ris_box {
    u8 identifier[8];
    u8 protocol;
    u8 reserved_9;
    u16 connector_name;
    u8 box_on_port;
    u8 reserved_13;
    ris_box_bits flags;
    u8 reserved_15[3];
    u8 first_bay_index;
    u8 num_drive_entries;
    u8 reserved_20[4];
};

struct ris_disk {
    ris_entry_header header;
    ris_device device[RIS_DRIVES];
    shared<u16> erase[RIS_DRIVES];
    u8 reserved_7712[64];
    ris_box box[RIS_BOXES];
    u8 reserved_8160[32];
};

struct ris_expand_queue {
    shared<u8> count;
    shared<u8> in_progress;  // the first unit of the queue is being moved, through cache memory
    u8 reserved_2[6];
    shared<u8> queue[MAX_UNITS];
    u8 reserved_72[64];
    unit_bitmap failed_expand_volume_map;
    u8 reserved_144[120];
};

constexpr unsigned REMAP_SLOTS = 8;

// The journal of a sector's reassignment, so that one cut by a loss of power is finished at the next start.
struct ris_remap {
    shared<u16> remapped_blocks[RIS_DRIVES];
    shared<u8> in_progress;
    shared<u8> unit;
    shared<u8> drive;
    shared<u8> uses_old_cfg;
    u8 reserved_516[4];
    shared<u64> listed_block[REMAP_SLOTS];  // the blocks to reassign, ascending
    shared<u64> saved_block[REMAP_SLOTS];   // whose data each save slot holds; all ones for none
    shared<u16> saved_count;
    u8 reserved_650[374];
};

struct surface_state {
    shared_flags<surface_control_bits> control;
    shared_flags<surface_flag_bits> flags;
    shared<u8> wait_for_first_write;
    shared<u8> days_without_pass;
    shared<u32> repaired_count;
    shared<u64> position;  // the next drive block to scan
    shared<u32> last_pass_duration_s;
    shared<u32> pass_count;
    shared<u32> starts_this_pass;
    shared<u32> reassigned_blocks;
};

// A state that any context may read without the lock. Only the two setters of `logical_data` can write it, so a layout
// can't be assigned either: `copy_shared` copies one whole.
template <typename Code>
class state_field {
public:
    state_field() = default;
    state_field(const state_field &) = default;
    state_field &operator=(const state_field &) = delete;
    Code get() const { return code; }
    operator Code() const { return get(); }

private:
    friend struct logical_data;
    shared<Code> code;
};

// What `logical_data::condemned` holds while the volume is being deleted. It is no single bit, because other firmware
// may have left anything there.
constexpr u32 VOLUME_CONDEMNED = 0xC1EA4ED5;

// A volume's layout and state. `drive_map` is indexed by member slot; the other tables and maps by drive. `writing` and
// `age` are explained in volumes/ris/lineage.h.
struct logical_data {
    u8 reserved_0[3];
    drive_type_rule drive_type_mix_allowance;
    state_field<volume_state_code> volume_state;
    distribution_code data_distribution_mode;
    u8 backed_out_write_drives;
    u8 parity_distribution_mode;
    shared_flags<unit_flag_bits> unit_flags;
    u8 physical_drive_count;
    u8 primary_drive_count;  // data drives in a parity group
    fault_tolerance_code fault_tolerance_mode;
    u8 parity_shift_factor;
    shared_flags<spare_status_bits> spare_status;
    u8 additional_information;
    bios_disable_bits bios_disable;
    shared<u8> drive_map[128];
    drive_bitmap spare_assignment_map;
    state_field<member_state_code> drive_state[RIS_DRIVES];
    member_bitmap replaced_marked_ok_map;  // replacements that were taken as good without a rebuild

    // Only in the stored record, which the next load takes these from. A drive that is in both had the latest data.
    member_bitmap catching_up_map;  // drives that lack no more than they have failed to flush
    member_bitmap old_image_map;    // drives that had data of the failed volume before they got this record

    le32 writing_cut_off;   // a `writing` that some drives may have, but no data: the volume failed during that save
    le32 writing_of_all;    // the same as `writing` if an earlier save has told all drives in service of that
    le32 writing_rounds;    // how often the count in `writing` has begun anew
    le32 written_until[2];  // `writing` when age[1] ended, and age[2]; 0: not known
    u16 operating_system;
    u16 reserved_466;
    u16 distribution_factor;  // the strip, in blocks
    u16 alignment_adjust;
    shared<u16> no_access_yet_zones;
    shared<u16> no_write_yet_zones;
    u8 num_parity_groups;
    u8 drives_per_parity_group;
    u8 parity_drive_count;
    shared_flags<redundant_path_bits> redundant_path_flags;
    u64 blocks_on_volume;
    u32 blocks_per_row;
    shared<u16> erase;
    shared_flags<more_unit_bits> more_unit_flags;
    u8 blk_size_shift_factor;
    u64 offset_to_data;
    u64 blocks_per_drive;
    u32 bytes_per_group;
    parameter_table drive_parameter_table;
    shared_flags<misc_unit_bits> miscellaneous_unit_flags;
    surface_state surface;
    u32 configuration_signature;
    u8 scratch_pad[16];
    u8 page_83_data[16];
    u16 roc_flag;
    u8 controller_order;
    unit_encryption_bits unit_encryption_flags;
    u32 split_config_sig;
    shared<u8> spare_map[RIS_DRIVES];  // the drive that serves a member: itself, unless a spare stands in
    u8 raid1;                          // the copies that a mirror keeps
    u8 additional_unit_encryption_flags;
    le16 ages_given_up;  // bit n: the host has taken data that has never been through age[n]
    shared<u64> progress_data;
    lu_cache_record ris_lu_cache;
    shared<u32> writing;  // another after each start, and whenever the drives that serve it change; 0: not known
    le32 age[14];    // the sets of drives that have served the volume, the latest first, and 0 where there were no more
    le32 condemned;  // VOLUME_CONDEMNED while it is being deleted

    bool in_use() const { return volume_state != VOL_UNUSED; }

    // The one writer of `volume_state`; returns the previous state. It tells nobody, and never gives up the global
    // lock. A change that the host is to hear of goes through change_volume_state().
    volume_state_code set_volume_state(volume_state_code state) { return volume_state.code.exchange(state); }

    // The one writer of `drive_state`. The volume's state doesn't follow by itself: when all the members of a live
    // volume are as they should be, call update_logical_unit_state().
    void set_member_state(unsigned drive, member_state_code state) { drive_state[drive].code = state; }

    // The slot's member, or the spare that stands in for it, whatever their states.
    unsigned occupant(unsigned slot) const { return spare_map[drive_map[slot]]; }

    // Forgets every drive: none is usable, and no spare stands in.
    void reset_drives()
    {
        for (unsigned drive = 0; drive < RIS_DRIVES; drive++) {
            set_member_state(drive, MEMBER_FAILED);
            spare_map[drive] = static_cast<u8>(drive);
        }
    }

    // The capacity that a drive needs to serve this volume.
    u64 drive_blocks_needed() const { return offset_to_data + blocks_per_drive + METADATA_BLOCKS; }
};

struct unit_expansion {
    u8 abort_reason;
    u8 upward;
    u8 reserved_2[2];
    u32 value;
    u8 reserved_8[24];
};

struct logical {
    char volume_label[64];
    u32 volume_identifier;
    unit_expansion expand;
    u8 reserved_100[28];
    logical_data cfg;
    logical_data old_cfg;  // the layout before an expansion; it counts only while the unit is in the queue
};

struct ris_array {
    ris_entry_header header;
    u32 save_with_histories;       // tells whether other firmware has saved this copy: see ris_format.cpp
    shared<u32> config_signature;  // changes with every change of the configuration
    shared<u32> save_count;
    shared<u8> unit_count;
    shared<u8> configured_drive_count;
    shared<u8> last_unit_in_use;
    u8 reserved_47;
    shared<drive_status_code> drive_status[RIS_DRIVES];
    shared<failure_reason> drive_failure_reason[RIS_DRIVES];
    shared<u8> spare_replaces[RIS_DRIVES];  // the member that an active spare stands in for
    ris_expand_queue expand_stuff;
    ris_remap remap_data;
    u8 reserved_2104[8];
    u32 last_cfg_chg_time[2];                     // the clock's date and time words
    rebuild_progress_record rebuild_progress[4];  // only the first is used
    u8 reserved_2376[1728];
    struct logical logical[MAX_UNITS];
    u8 reserved_137224[2040];
};

struct ris {
    ris_header header;
    ris_controller ctlr;
    ris_event_log event_log;
    ris_disk disk;
    ris_array array_config;
    u8 unused[182272];
};

static_assert(sizeof(ris) == RIS_BLOCKS * BLOCK_BYTES);
static_assert(sizeof(ris_entry_header) == 32 && sizeof(ris_event_log_entry) == 44);
static_assert(sizeof(ris_device) == 28 && sizeof(ris_box) == 24 && sizeof(rebuild_progress_record) == 64);
static_assert(sizeof(logical_data) == 976 && sizeof(logical) == 2080);
static_assert(offsetof(ris, ctlr.max_drive_queue_depth) == 4212 && offsetof(ris, ctlr.scan_limit) == 4250);
static_assert(offsetof(ris, ctlr.cache_total_MiB) == 4608 && offsetof(ris, ctlr.lost_cache_volume_map) == 4756);
static_assert(offsetof(ris, event_log.entry) == 8228);
static_assert(offsetof(ris, disk.erase) == 23584 && offsetof(ris, disk.box) == 24160);
static_assert(offsetof(ris, array_config.config_signature) == 24612);
static_assert(offsetof(ris, array_config.expand_stuff.failed_expand_volume_map) == 25528);
static_assert(offsetof(ris, array_config.remap_data.saved_count) == 26304);
static_assert(offsetof(ris, array_config.rebuild_progress) == 26696);
static_assert(offsetof(ris, array_config.logical) == 28680);
static_assert(offsetof(logical_data, replaced_marked_ok_map) == 432 && offsetof(logical_data, operating_system) == 464);
static_assert(offsetof(logical_data, blocks_on_volume) == 480 && offsetof(logical_data, surface) == 536);
static_assert(offsetof(logical_data, spare_map) == 612 && offsetof(logical_data, ris_lu_cache) == 880);
static_assert(offsetof(logical_data, writing) == 912);
static_assert(offsetof(ris, array_config.logical[0].cfg) == RIS_VOLUMES_OFFSET &&
              sizeof(logical) == sizeof(ris_volume));
static_assert(offsetof(logical_data, drive_state) == offsetof(ris_volume, drive_state));
static_assert(offsetof(logical_data, old_image_map) == offsetof(ris_volume, old_image_map));
static_assert(offsetof(logical_data, page_83_data) == offsetof(ris_volume, identifier) &&
              offsetof(logical_data, writing) == offsetof(ris_volume, writing) &&
              offsetof(logical_data, age) == offsetof(ris_volume, age));

// The live record: null until a configuration is loaded or created. Requests and background work point into it, so
// it is never replaced by another allocation.
extern shared<ris *> global_ris;

extern shared<bool> save_ris_needed;    // a save was put off: the background task makes it
extern shared<u32> last_save_ris_time;  // in ticks

// These need a record and a unit below MAX_UNITS. membership.h has the forms that check.
inline struct logical *unit_entry(unsigned unit)
{
    return &global_ris->array_config.logical[unit];
}

inline logical_data *unit_cfg(unsigned unit)
{
    return &unit_entry(unit)->cfg;
}

inline logical_data *unit_old_cfg(unsigned unit)
{
    return &unit_entry(unit)->old_cfg;
}

// A zeroed image from the general heap, which the caller frees. Null, after a message, when there is no memory.
ris *get_ris_memory();

// Makes the image a configuration without volumes, with the default parameters.
void init_empty_ris(ris *image);

// The units that are in use, lowest first. Without an image there are none.
bits_in units_in_use(const ris *image = global_ris);

// Sets `unit_count` and `last_unit_in_use` from the units themselves.
void recount_units(ris *image);

// The unit is in the image's expansion queue.
bool queued_for_expansion(const ris *image, unsigned unit);

// Calls `visit` with each layout of the unit that counts.
template <typename Image, typename Visitor>
void for_each_layout(Image *image, unsigned unit, Visitor visit)
{
    visit(image->array_config.logical[unit].cfg);
    if (queued_for_expansion(image, unit))
        visit(image->array_config.logical[unit].old_cfg);
}

// Copies the record or a part of it, while other contexts may be using the shared fields of either side.
void copy_shared_words(u64 *to, const u64 *from, size_t count);

template <typename T>
void copy_shared(T *to, const T *from)
{
    static_assert(alignof(T) == alignof(u64));
    copy_shared_words(reinterpret_cast<u64 *>(to), reinterpret_cast<const u64 *>(from), sizeof(T) / sizeof(u64));
}

// A record is stored in the lowest version that can express it, so that older controllers can read it if possible.
enum ris_version : u16 {
    RIS_VERSION_OLDEST = 9,
    RIS_VERSION_LAST_FIXED_LENGTH = 24,
    RIS_VERSION_LAST_WITHOUT_PROGRESS = 26,
    RIS_VERSION_BASE = 28,
    RIS_VERSION_LARGE_VOLUME = 48,
    RIS_VERSION_LARGE_STRIP = 70,    // or more than 32 units
    RIS_VERSION_PARITY_GROUPS = 90,  // or an erase
    RIS_VERSION_LARGE_REBUILD = 110,
    RIS_VERSION_NWAY_MIRROR = 130,
};

}  // namespace tarvo
