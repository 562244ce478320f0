// A volume's configuration as the host sends it (SET_CONFIG, SPLIT_RESYNC) and reads it back (SENSE_CONFIG).
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/wire.h"
#include "firmware/protocol/volume_codes.h"

namespace tarvo {

// The most volumes that a configuration may hold, and one more than the highest unit number it may use.
constexpr unsigned MAX_CONFIGURED_UNITS = 10;

// The geometry that the BIOS sees. The firmware only checks it against the size and hands it back.
struct parameter_table {
    le16 cylinders_shuffled;
    u8 heads;
    u8 translation_sig;  // high nibble 0xA: the physical values below are filled
    u8 physical_sectors;
    le16 write_precomp_shuffled;
    u8 max_ecc;
    u8 drive_control;
    le16 physical_cylinders_shuffled;
    u8 physical_heads;
    le16 landing_zone_shuffled;
    u8 sectors_per_track;
    u8 check_sum;
};
static_assert(sizeof(parameter_table) == 16);

// Room for a cache of a volume's own. It is carried along and never looked at.
struct lu_cache_record {
    u8 flags;
    u8 state;
    u8 number_of_lu;
    le16 other_lu;
    u8 algorithm;
    u8 write_policy;
    le32 cache_line_size;
    u8 max_write_cmds;
    u8 max_read_cmds;
    u8 cmm_instance_idx;
    u8 reserved_14;
    u8 reserved;
    u8 reserved_16[4];
    u8 params[12];
};
static_assert(sizeof(lu_cache_record) == 32);

// `configuration_flags`: the first two are reported, the others are asked for.
using configuration_bits = flag_set<struct configuration_bits_tag, u8>;
constexpr configuration_bits CONFIG_STRIPE_TOO_LARGE{0x01};
constexpr configuration_bits CONFIG_EXPANSION_QUEUED{0x02};
constexpr configuration_bits CONFIG_ALLOW_ABSENT_DRIVES{0x04};
constexpr configuration_bits CONFIG_KEEP_DRIVE_ORDER{0x08};

// `rapid_parity_init`
using parity_init_bits = flag_set<struct parity_init_bits_tag, u8>;
constexpr parity_init_bits CONFIG_RAPID_PARITY_INIT{0x01};
constexpr parity_init_bits CONFIG_ONLINE_PARITY_INIT{0x02};

// `split_up_flags`
using split_up_bits = flag_set<struct split_up_bits_tag, u8>;
constexpr split_up_bits SPLIT_MIRROR{0x01};
constexpr split_up_bits JOIN_MIRROR{0x02};
constexpr split_up_bits JOIN_TAKES_IDENTITY{0x04};  // of the other unit
constexpr split_up_bits JOIN_TAKES_NUMBER{0x08};

// In a 32-bit size or offset: the value is in the 64-bit field.
constexpr u32 SEE_WIDE_FIELD = 0xFFFFFFFF;

constexpr u32 narrow_field(u64 value)
{
    return value < SEE_WIDE_FIELD ? static_cast<u32>(value) : SEE_WIDE_FIELD;
}

struct config_buffer {
    le32 configuration_signature;
    le16 compatibility_port_address;
    distribution_code data_distribution_mode;
    surface_control_bits surface_analysis_control;
    le16 controller_physical_drive_count;
    le16 logical_unit_physical_drive_count;  // 0 deletes the volume
    le16 fault_tolerance_mode;
    le16 logical_unit_parity_drive_count;
    le64 big_blocks_on_volume;  // 0 takes all there is
    le16 block_size_in_bytes;
    more_unit_bits more_unit_flags;
    u8 reserved_27;
    parity_init_bits rapid_parity_init;
    u8 num_parity_groups;
    parameter_table drive_parameter_table;
    le32 drive_assignment_map;
    le16 distribution_factor;  // the strip, in blocks
    le32 spare_assignment_map;
    split_up_bits split_up_flags;
    configuration_bits configuration_flags;
    le32 split_config_sig;
    le16 operating_system;
    u8 controller_order;
    u8 additional_information;
    le32 offset_to_data;
    u8 backed_out_write_drives;
    u8 parity_distribution_mode;
    u8 parity_shift_factor;
    bios_disable_bits bios_disable;
    le32 blocks_on_volume;
    le32 blocks_per_drive;
    u8 scratch_pad[16];
    le32 big_drive_assignment_map[4];  // a bit a drive
    le32 big_spare_assignment_map[4];
    u8 snapshot_source_unit;
    drive_type_rule drive_type_mix_flags;  // DRIVE_RULE_NONE: whatever the first drive is
    u8 reserved_for_mdc_support[96];
    u8 snapshot_resource_vol_flag;
    u8 snapshot_ris_counter;
    le16 extd_snapshot_source_unit;
    le16 split_volume_number;
    le64 extended_offset_to_data;
    le64 extended_blocks_per_drive;
    le16 offset_to_eda_map;  // these three say where the last three fields really are; 0 means nowhere
    le16 offset_to_esa_map;
    le16 offset_to_epdl_array;
    le32 total_structure_length;
    le16 max_physical_devices_supported;
    le16 max_drives_per_logical_unit;
    le32 fixed_fields_length;
    lu_cache_record ris_lu_cache;
    le32 extended_drive_assignment_map;
    le32 extended_spare_assignment_map;
    le16 extended_physical_drive_list[MAX_DRIVES];  // the members in order

    // The low byte of `fault_tolerance_mode`, which is all of it in a buffer that has been accepted.
    fault_tolerance_code level() const { return static_cast<fault_tolerance_code>(fault_tolerance_mode & 0xFF); }

    // Fills in the lengths and offsets that describe this very layout.
    void describe_layout()
    {
        offset_to_eda_map = offsetof(config_buffer, extended_drive_assignment_map);
        offset_to_esa_map = offsetof(config_buffer, extended_spare_assignment_map);
        offset_to_epdl_array = offsetof(config_buffer, extended_physical_drive_list);
        total_structure_length = sizeof(config_buffer);
        max_physical_devices_supported = MAX_DRIVES;
        max_drives_per_logical_unit = MAX_DRIVES;
        fixed_fields_length = offsetof(config_buffer, extended_drive_assignment_map);
    }
};
static_assert(sizeof(config_buffer) == 372);
static_assert(offsetof(config_buffer, drive_parameter_table) == 30);
static_assert(offsetof(config_buffer, offset_to_data) == 66);
static_assert(offsetof(config_buffer, big_drive_assignment_map) == 98);
static_assert(offsetof(config_buffer, split_volume_number) == 232);
static_assert(offsetof(config_buffer, extended_drive_assignment_map) == 300);

}  // namespace tarvo
