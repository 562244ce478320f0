// The board descriptor. Only the board's own modules touch it; everyone else asks through board.h.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/base/wire.h"
#include "firmware/board/halapi/hal_status.h"
#include "firmware/board/halapi/nv_device.h"

namespace tarvo {

enum data_preservation : u8 {
    PRESERVATION_NONE = 0,
    PRESERVATION_FLASH_MODULE = 2,  // this and the last have a flash part that can be taken out
    PRESERVATION_FIXED_FLASH = 3,
    PRESERVATION_FLASH_CARD = 4,
};

// The records up to board_info are also the stored form of the board configuration block.

struct board_summary {
    char vendor_id[8];
    char product_id[16];
    le32 max_non_da_devices;
    u8 default_controller_mode;
    u8 data_preservation_type;
    u8 encryption_supported;
    u8 min_sas_link_rate;
    u8 max_sas_link_rate;
    u8 cpld_type;
    u8 number_of_phys;
    u8 onboard_expander_count;
    u8 internal_connector_count;
    u8 internal_signal_group_count;
    u8 external_connector_count;
    u8 extra_internal_box_count;
    u8 gpio_count;
    u8 sensor_count;
};
static_assert(sizeof(board_summary) == 42);

struct board_connector {
    char name[8];
    le32 l_phy_map;
    u8 mode;
    u8 onboard_expander_id;  // 0 for none
};
static_assert(sizeof(board_connector) == 14);

struct board_internal_connector {
    board_connector connector;
    u8 group_id;
};
static_assert(sizeof(board_internal_connector) == 15);

enum sgpio_sideband_type : u8 { SGPIO_SIDEBAND_NONE, SGPIO_SIDEBAND_IBPI, SGPIO_SIDEBAND_QV };
enum i2c_sideband_type : u8 { I2C_SIDEBAND_NONE, I2C_SIDEBAND_QV };

struct board_sideband {
    sgpio_sideband_type sgpio_type;
    i2c_sideband_type i2c_type;
    u8 cable_management_interface;
};

struct board_expander {
    u8 id;
    u8 config;
    le32 phy_map;
};
static_assert(sizeof(board_expander) == 6);

struct board_sensor_entry {
    u8 type;
    u8 register_offset;
    u8 location;
    le16 flags;
    u8 bus;
    u8 address;
    le16 thresholds[7];
};
static_assert(sizeof(board_sensor_entry) == 21);

constexpr u32 GPIO_HANDLE_MAP_END = 0xFFFFFFFF;

struct board_gpio_handle {
    u32 id;
    u32 value;
};

// Built during start-up and only read afterwards. Any operation may be null.
struct board_info {
    u32 subsystem_id;
    board_summary summary;

    void (*init_connector_mgmt)(board_info *board, u8 cable_management_interface);
    bool (*is_sig_group_internal)(u32 group);
    u32 (*get_int_bp_presence_map)();
    u32 (*set_i2c_backplane_bus_nums)(u8 *buses, u32 *count);
    u32 (*get_ext_cable_presence_map)();
    void (*enable_power_for_ext_cable)(u32 cable);
    void (*disable_power_for_ext_cable)(u32 cable);
    u32 (*get_ext_cable_interrupt_map)();

    u32 hal_param;
    u32 cache_start_address;
    u32 lpram_start_address_cached;
    u32 lpram_size_bytes;
    u32 xrram_size_bytes;
    u32 debug_trace_log_size_bytes;

    // From the general heap; the counts are in `summary`.
    board_internal_connector *internal_connectors;
    board_connector *external_connectors;
    board_sideband *sideband;
    board_expander *onboard_expanders;
    board_sensor_entry *sensors;
    board_gpio_handle *gpio_handle_map;
    u8 *phy_map;  // the physical phy of each logical one

    hal_status (*start)(board_info *board);
    void (*init)(board_info *board);

    bool requires_SAS_phys_to_remain_enabled;
    bool external_ports_routed_via_midplane;
    bool requires_host_to_configure_SAS_phys;
    bool reports_switch_connector;
    bool reports_switch_group;
    bool in_storage_blade;
    bool merlo_mezz;
    bool supports_right_phy_ena_dis;
    bool has_compatible_cache_module;
    bool requires_signed_firmware;
    bool manages_cables;
    shared<u32> marketing_restrictions;
    u32 (*set_marketing_restrictions)(u32 restrictions);
    shared<u32> state;
    u32 max_da_devices;
    bool (*has_valid_pu_image)();
    u32 static_power;
    const nv_device *(*get_nv_params)(u32 handle);
    bool has_redundant_local_nvram;
    bool power_mode_enabled;
    u8 pcie_ssc_requirements;
    u32 (*get_ocsd_location)(u32 sensor);
    bool fvb_board;
};
extern board_info info;

}  // namespace tarvo
