// The drive record: all that the firmware knows about the device at one index of the device table.
#pragma once
#include "firmware/base/flag_set.h"
#include "firmware/base/limits.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/drive_error_entry.h"
#include "firmware/protocol/failure_reason.h"

namespace tarvo {

// The peripheral byte of an index without a device.
constexpr u8 PERIPHERAL_NO_DEVICE = SCSI_QUALIFIER_NOT_CONNECTED | SCSI_TYPE_UNKNOWN;

// The first 60 bytes of the standard INQUIRY data. The texts are padded with blanks and not terminated.
struct drive_inquiry {
    u8 peripheral;  // a qualifier over a scsi_device_type
    u8 removable;
    u8 version;
    u8 response_format;
    u8 additional_length;
    u8 flags[2];
    u8 support_bits;
    char vendor[8];
    char product[16];
    char revision[4];
    u8 vendor_specific[20];  // an expander's component revision in the first; see the SEP_ indexes below
    u8 reserved[2];
    be16 version_descriptor;
};
static_assert(sizeof(drive_inquiry) == 60 && offsetof(drive_inquiry, vendor_specific) == 36);

// What an enclosure processor tells in `vendor_specific`: two indexes, and the bits of each byte.
constexpr unsigned SEP_LOG_BYTE = 52 - offsetof(drive_inquiry, vendor_specific);
constexpr unsigned SEP_FEATURE_BYTE = 54 - offsetof(drive_inquiry, vendor_specific);
enum : u8 { SEP_LOG_OFFERED = 0x01, SEP_LOG_WITHHELD = 0x02 };
enum : u8 {
    SEP_FEATURE_MULTIPLE_IO_MODULES = 0x01,
    SEP_FEATURE_MULTIPLE_PROCESSES = 0x02,
    SEP_FEATURE_CARRIERS = 0x04,
    SEP_FEATURE_BACKPLANE_CONTROLLER = 0x20,
};

constexpr u32 RPM_SOLID_STATE = 1;
constexpr u32 RPM_PER_K = 995;  // so that a nominal 10,000 that is a little slow still counts as 10K
constexpr u8 TEMPERATURE_UNKNOWN = 0xFF;

// drive_spin_state. In any state but the first, the next internal command spins the drive up.
enum spin_state : u8 { DRIVE_SPINNING = 0, DRIVE_SPINNING_UP = 1, DRIVE_SPUN_DOWN = 2 };

// smart_supported
using smart_flags = flag_set<struct smart_flags_tag, u8>;
constexpr smart_flags SMART_SUPPORTED{0x01};
constexpr smart_flags SMART_ENABLED{0x04};

// supported_log_page_flags
using log_page_flags = flag_set<struct log_page_flags_tag, u8>;
constexpr log_page_flags HAS_LOG_APPLICATION_CLIENT{0x01};
constexpr log_page_flags HAS_LOG_SELF_TEST{0x02};
constexpr log_page_flags HAS_LOG_BACKGROUND_SCAN{0x04};
constexpr log_page_flags HAS_LOG_INFORMATIONAL_EXCEPTIONS{0x08};
constexpr log_page_flags HAS_LOG_WORKLOAD{0x10};
constexpr log_page_flags HAS_LOG_PROTOCOL_PORT{0x20};

// support_flags
using drive_support_flags = flag_set<struct drive_support_flags_tag, u32>;
constexpr drive_support_flags SUPPORTS_PARITY_INIT_MASK{0x003};  // either way of rapid parity initialisation
constexpr drive_support_flags SUPPORTS_TRANSPORT_STATISTICS{0x004};
constexpr drive_support_flags SUPPORTS_SCT{0x010};
constexpr drive_support_flags SUPPORTS_ONLINE_FW_UPDATE{0x020};
constexpr drive_support_flags SUPPORTS_VENDOR_FEATURE_6{0x040};
constexpr drive_support_flags SUPPORTS_SEGMENTED_DOWNLOAD{0x080};
constexpr drive_support_flags SUPPORTS_DEFERRED_DOWNLOAD{0x100};
constexpr drive_support_flags SUPPORTS_VENDOR_FEATURE_3{0x200};
constexpr drive_support_flags SUPPORTS_VENDOR_FEATURE_4{0x400};

// ext_inq_support_flags
using ext_inq_flags = flag_set<struct ext_inq_flags_tag, u8>;
constexpr ext_inq_flags EXT_INQ_CORRECTION_DISABLE{0x04};
constexpr ext_inq_flags EXT_INQ_WRITE_UNCORRECTABLE{0x08};

// ssd_gas_gauge_flags
using gas_gauge_flags = flag_set<struct gas_gauge_flags_tag, u8>;
constexpr gas_gauge_flags GAS_GAUGE_PRESENT{0x01};
constexpr gas_gauge_flags GAS_GAUGE_WORN_OUT{0x02};
constexpr gas_gauge_flags GAS_GAUGE_NO_DATA{0x04};
constexpr gas_gauge_flags GAS_GAUGE_LOGGED_WEEKS_LEFT{0x08};
constexpr gas_gauge_flags GAS_GAUGE_LOGGED_95_PERCENT{0x10};
constexpr gas_gauge_flags GAS_GAUGE_LOGGED_98_PERCENT{0x20};

// bad_drive_model_flags
using bad_model_flags = flag_set<struct bad_model_flags_tag, u8>;
constexpr bad_model_flags BAD_MODEL_NEVER_SPIN_DOWN{0x01};

// bad_drive_fw_flags
using bad_fw_flags = flag_set<struct bad_fw_flags_tag, u8>;
constexpr bad_fw_flags BAD_FW_UPDATE_NEEDED{0x01};
constexpr bad_fw_flags BAD_FW_NO_WRITE_CACHE{0x02};

// sanitize_support
using sanitize_flags = flag_set<struct sanitize_flags_tag, u8>;
constexpr sanitize_flags SANITIZE_SUPPORT_OVERWRITE{0x01};
constexpr sanitize_flags SANITIZE_SUPPORT_BLOCK_ERASE{0x02};
constexpr sanitize_flags SANITIZE_SUPPORT_CRYPTO_ERASE{0x04};
constexpr sanitize_flags SANITIZE_SUPPORT_FROM_VPD{0x20};
constexpr sanitize_flags SANITIZE_SUPPORT_UNKNOWN{0x40};
constexpr sanitize_flags SANITIZE_SUPPORT_NONE{0x80};

// sanitize_type
enum sanitize_kind : u8 {
    SANITIZE_TYPE_NONE = 0,
    SANITIZE_TYPE_OVERWRITE = 1,
    SANITIZE_TYPE_BLOCK_ERASE = 2,
    SANITIZE_TYPE_CRYPTO_ERASE = 3,
    SANITIZE_TYPE_RESUMED = 15,
    SANITIZE_TYPE_FAILED = 255,
};

// DriveControlLed
using led_control_flags = flag_set<struct led_control_flags_tag, u8>;
constexpr led_control_flags LED_CONTROL_FAULT{0x01};
constexpr led_control_flags LED_CONTROL_PRDFAIL{0x02};
constexpr led_control_flags LED_CONTROL_IDENTIFY{0x08};
constexpr led_control_flags LED_CONTROL_REBUILD{0x40};  // the top three bits hold this or one of the next two
constexpr led_control_flags LED_CONTROL_MEMBER{0x80};
constexpr led_control_flags LED_CONTROL_NOT_A_MEMBER{0xA0};

// The two pattern words of the LEDs.
using led_pattern = flag_set<struct led_pattern_tag, u32>;
constexpr led_pattern LED_PATTERN_INITIAL{0x01};
constexpr led_pattern LED_PATTERN_ONLINE{0x02};
constexpr led_pattern LED_PATTERN_SPARE{0x20};
constexpr led_pattern LED_PATTERN_FAILED{0x40};
constexpr led_pattern LED_PATTERN_LOCATE{0x100};
constexpr led_pattern LED_PATTERN_PREDICTED_FAILURE{0x200};
constexpr led_pattern LED_PATTERN_FAULT{0x400};

// A drive's `authentic_qv_vexal_carrier`.
enum carrier_state : u8 {
    CARRIER_NONE = 0,
    CARRIER_AUTHENTIC = 1,
    CARRIER_NOT_ANSWERING = 2,
    CARRIER_NOT_AUTHENTIC = 255,
};

// What the host has asked for a drive that it runs itself: 0 off, 1 on.
struct drive_led_overrides {
    u8 prdfail;
    u8 ok;
    u8 rebuild;
    u8 do_not_remove;
    u8 identify;
    u8 fault;
};

struct drive_led {
    shared<u8> update_needed;       // the console reads it without the lock
    drive_led_overrides overrides;  // under the global lock
    shared<u8> do_not_remove;
    shared_flags<led_control_flags> DriveControlLed;
    shared_flags<led_pattern> DriveActivity_OnlineLedState;
    shared_flags<led_pattern> DriveFault_LocateLedState;
};

struct measured_bandwidth {
    u32 reading;
    u32 test_state;
    u32 link_limiting_rate;
};

// The counters of a drive's life. Use drive_statistics.h, which knows each field by its id.
struct monitor_data {
    char serial_number[20];
    char fw_version[8];
    char model[40];
    shared<u32> service_minutes;
    shared<u64> sectors_read;
    shared<u64> sectors_written;
    shared<u32> rd_errs_hard;
    shared<u32> rd_errs_retry_rec;
    shared<u64> rd_errs_ecc_rec;
    shared<u32> wr_errs_hard;
    shared<u32> wr_errs_rec;
    shared<u32> spin_up_cycles;
    shared<u32> field_12;
    shared<u32> reallocated_sects;
    shared<u16> timeouts;
    shared<u16> rebuilds;
    shared<u16> rebuild_read_errs;
    shared<u16> rebuild_write_errs;
    shared<u16> remap_failures;
    shared<u16> media_failures;
    shared<u32> not_ready_failures;
    shared<u32> bus_faults;
    shared<u32> hot_plugs;
    shared<u16> field_23;
    shared<u16> remap_write_errs;
    shared<u16> hardware_errors;
    shared<u16> bad_target_count;
    shared<u16> abort_cmd_failures;
    shared<u16> spin_up_failures;
    shared<u16> last_spin_up_time;
    shared<u16> field_30;
    shared<u32> smart_errors;
    shared<u32> marked_bad_blocks;
};
static_assert(offsetof(monitor_data, timeouts) == 124 && offsetof(monitor_data, marked_bad_blocks) == 168);

constexpr unsigned MP_CONTROL_WORDS = 44;

// The texts and the inquiry data change only under the global lock; the rest needs none.
struct drive_parms {
    shared<u16> qdepth_limit;       // what the firmware keeps to; 0 means no limit
    shared<u16> bmic_qdepth_limit;  // what the host is told
    shared<u8> qdepth_exceeded_printed;
    shared<u32> media_error_count;  // queue_drive_request reads it without the global lock
    shared<u32> last_access_time;
    shared<u32> cached_sectors_read;
    shared<u32> cached_sectors_written;

    shared<u32> rpm;  // 0 when unknown
    shared<u8> form_factor;
    shared<u8> max_link_rate;
    shared<u32> max_unmap_size;
    shared<u8> drive_present;        // a disk that can be used
    shared<failure_reason> offline;  // FAIL_NONE, or one of the OFFLINE_ reasons
    shared<u8> disk_has_RIS_present;
    shared<u8> orvexa_vendor_id;
    shared<u8> orvexa_drive;
    shared<u8> naa_vendor_match;  // its world-wide name carries the company identifier 00-0C-50
    shared<u8> non_disk_device_present;
    shared<u8> write_cache_was_enabled;
    shared<u8> write_cache_is_enabled;
    shared<u8> write_cache_changeable;
    shared<u8> disable_read_ahead;

    shared<u8> box_index;
    shared<u8> phys_bay_in_box;  // 0 means none
    shared<u8> overheated;
    shared<u8> previously_overheated;
    shared<u8> current_temp;
    shared<u8> max_temp;
    shared<u8> threshold_temp;
    shared<failure_reason> init_failure_reason;
    shared_flags<log_page_flags> supported_log_page_flags;
    shared_flags<smart_flags> smart_supported;
    shared<u8> predictive_failure_logged;
    shared<u8> predictive_failure_detected;
    shared<u8> predictive_failure_save_tray_data;
    shared<u8> predictive_failure_ascq;
    char serial_number[40];  // not terminated when full; a drive that was refused may have the cause here
    shared<u8> drive_installed;
    shared<u8> i2c_multipath_bp;
    shared<u16> i2c_drive_bp_id;
    shared_flags<bad_model_flags> bad_drive_model_flags;
    shared_flags<bad_fw_flags> bad_drive_fw_flags;
    char firmware_version[8];
    char min_fw[4];
    shared<spin_state> drive_spin_state;
    shared<u16> ses_array_elem_index;  // its slot in a shelf, from 1, however the shelf itself counts
    shared<u8> physical_block_size_shift_factor;

    shared<u16> wce_queue_depth_limit;
    shared<u16> wcd_queue_depth_limit;
    shared<u16> rebuild_queue_depth;
    shared<u16> remembered_len_inf_excpt;
    shared<u32> monitor_saves;
    shared<u8> mp_data_fixes_needed;

    shared<u64> blocks;
    shared<u32> block_size;
    shared<u64> metadata_start;
    shared<u32> bgms_service_time;
    shared<u8> accel_io_path_enabled;
    shared<u8> inquiry_valid;
    shared<u8> addnl_inq_len;
    u8 *addnl_inq_data;  // the bytes beyond inquiry_data, from the general heap; the record owns them
    drive_inquiry inquiry_data;
    char drive_key_name[64];
    char short_drive_key_name[41];

    drive_led led;

    shared<u8> i2c_device_id;
    shared<u8> i2c_box_number;
    shared<u8> authentic_qv_hard_drive;
    shared<carrier_state> authentic_qv_vexal_carrier;
    shared<u8> vc_fw_version;
    shared<u8> vc_bootloader_fw_version;
    shared<u8> vc_type;
    shared<u8> lun_cnt;
    shared_flags<ext_inq_flags> ext_inq_support_flags;
    shared_flags<gas_gauge_flags> ssd_gas_gauge_flags;
    shared<u16> power_on_hours;
    shared<u16> ssd_percentage_used;
    shared_flags<drive_support_flags> support_flags;

    shared<u8> errors_logged_since_last_mp_save;
    shared<u8> array_drive_added;
    shared<u16> hot_plugs;
    shared<u8> hot_added;
    shared<u16> global_spin_up_time;
    shared<u32> last_overheated_check_time;
    shared<u32> last_time_value;
    measured_bandwidth bandwidth;

    shared_flags<sanitize_flags> sanitize_support;
    shared<sanitize_kind> sanitize_type;
    shared<u32> last_sanitize_poll_time;
    shared<u16> sanitize_time_estimates[3];

    shared<u64> drive_test_block;  // where the background drive test goes on; belongs to the index, not the drive

    monitor_data mp_live;                      // since the statistics were last cleared
    monitor_data mp_saved;                     // over the drive's life
    shared<u16> mp_control[MP_CONTROL_WORDS];  // by field id
    drive_error_log error_log;                 // under the global lock
};

// MAX_DRIVES records, by device index. Null until drive_init.
extern drive_parms *drive_params;

}  // namespace tarvo
