// What the board is: its names, phys, connectors and features, and the way to its NVRAMs.
// An index out of range never fails: it gives 0, null or the default.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "firmware/board/halapi/nv_device.h"
#include "firmware/board/hooks.h"

namespace tarvo {

struct board_gpio_handle;

// In this order: the first before the heap exists, the second after it, the third in task context.
void board_api_init(u32 subsystem_id, u32 hal_param);
void board_init();
hal_status board_start();

// Padded with blanks; the last byte is a terminator.
constexpr unsigned BOARD_VENDOR_ID_BYTES = 8;
constexpr unsigned BOARD_PRODUCT_ID_BYTES = 16;
const char *board_vendor_id();
const char *board_product_id();

// ---- Phys. A number that the map doesn't have comes back unchanged.
u8 board_get_number_of_phys();
u32 board_logical_to_physical_phy(u32 phy);
u32 board_physical_to_logical_phy(u32 phy);
u32 board_get_max_da_devices();
u8 board_get_min_sas_link_rate();
u8 board_get_max_sas_link_rate();

// ---- Connectors.
constexpr unsigned CONNECTOR_NAME_BYTES = 8;
u8 board_get_internal_connector_count();
u8 board_get_total_connector_count();
u32 board_get_internal_connector_logical_phy_map(u32 connector);
u32 board_get_internal_connector_physical_phy_map(u32 connector);
u32 board_get_external_connector_physical_phy_map(u32 connector);
u8 board_get_default_controller_mode();                       // nothing that runs calls it
u8 board_get_default_internal_connector_mode(u32 connector);  // nothing that runs calls it
u8 board_get_default_external_connector_mode(u32 connector);  // nothing that runs calls it

// The reverse of board_connector_name_to_qv_format.
void board_convert_qv_connector_format(char *name, const void *two_characters);

// ---- Onboard expanders. Passing their count as `expander` asks about all of them.
u8 board_get_onboard_expander_count();
u32 board_get_onboard_expander_phy_map(u32 expander);
constexpr u8 ONBOARD_EXPANDER_REPORTS_BAYS_BY_SES = 0x01;
u8 board_get_onboard_expander_config(u32 expander);
constexpr u32 NO_ONBOARD_EXPANDER = 0xFFFFFFFF;
u32 board_get_connector_onboard_expander(u32 connector, bool external);

// ---- Sideband signal groups, backplanes and cables.
u8 board_get_internal_signal_group_count();
u8 board_get_external_signal_group_count();
u8 board_get_reserved_int_box_count();
bool board_is_sig_group_internal(u32 group);
u8 board_get_sgpio_sideband_type();  // nothing that runs calls it
u8 board_get_i2c_sideband_type();    // nothing that runs calls it
u8 board_get_cable_management_interface();
u32 board_get_int_bp_presence_map();
u32 board_get_ext_cable_presence_map();             // nothing that runs calls it
u32 board_get_ext_cable_interrupt_map();            // nothing that runs calls it
void board_enable_power_for_ext_cable(u32 cable);   // nothing that runs calls it
void board_disable_power_for_ext_cable(u32 cable);  // nothing that runs calls it
bool board_is_managed_cable_supported();

// `*count` comes in as the room in `buses` and goes out as the number of backplane buses. Returns how many it wrote.
u32 board_set_i2c_backplane_bus_nums(u8 *buses, u32 *count);

// ---- Features.
constexpr u32 RESTRICT_PARITY_NEEDS_WRITE_CACHE = 0x002;
constexpr u32 RESTRICT_PARITY_NEEDS_512_MIB = 0x004;
constexpr u32 RESTRICT_NO_CACHE_SETTINGS = 0x080;
constexpr u32 RESTRICT_NO_ADVANCED_LEVELS = 0x100;
u32 board_set_marketing_restrictions(u32 restrictions);
u32 board_get_marketing_restrictions();
u32 board_get_state();
bool board_requires_host_to_configure_SAS_phys();
bool board_requires_SAS_phys_to_remain_enabled();
bool board_has_external_ports_routed_via_midplane();
bool board_is_in_storage_blade();
bool board_is_merlo_mezz();
bool board_supports_right_phy_ena_dis();
u32 get_encryption_LED_status();
u32 enc_get_idctrl_status();
bool board_is_fvb_board();
bool board_has_compatible_cache_module();
bool board_supports_data_preservation();
bool board_has_removeable_flash_memory();
bool board_has_redundant_copy_of_local_nvram();
u8 board_get_pcie_ssc_requirements();
u32 board_static_power();

u8 board_sensor_count();
u32 board_get_ocsd_location(u32 sensor);

// ---- The parts of the bootstrap NVRAM.
u32 get_bootnvram_bootloader_size();
void set_bootnvram_bootloader_size(u32 bytes);
u32 board_get_platform_image_size();
void board_set_platform_image_size(u32 bytes);

// ---- NVRAMs, under the rules of HAL_API_I2C_Direct_Read. All return the bytes moved.
u32 board_read_i2c_device(u32 handle, void *buffer, u32 offset, u32 length);
u32 board_write_i2c_device(u32 handle, const void *buffer, u32 offset, u32 length);
[[nodiscard]] u32 board_get_bootstrap_nv_data(void *buffer, u32 offset, u32 length);
[[nodiscard]] u32 board_write_bootstrap_nv_data(const void *buffer, u32 offset, u32 length);
// Nothing that runs calls these three.
[[nodiscard]] u32 board_get_manufacture_nv_data(void *buffer, u32 offset, u32 length);
[[nodiscard]] u32 board_write_manufacture_nv_data(const void *buffer, u32 offset, u32 length);
[[nodiscard]] u32 board_get_cache_nv_data(void *buffer, u32 offset, u32 length);
u32 board_get_spd_data(void *buffer, u32 offset, u32 length);
[[nodiscard]] u32 board_get_local_nv_data(void *buffer, u32 offset, u32 length);
[[nodiscard]] u32 board_write_local_nv_data(const void *buffer, u32 offset, u32 length);
[[nodiscard]] u32 board_get_cache_pic_nv_data(void *buffer, u32 offset, u32 length);
[[nodiscard]] u32 board_write_cache_pic_nv_data(const void *buffer, u32 offset, u32 length);
u32 board_get_i2c_device_size(u32 handle);

// Fills `length` bytes with the text, blanks and a terminator.
void copy_and_pad_string(char *destination, const char *source, size_t length);

u8 cpld_revision();

void board_show_info();

// ---- Nothing calls these. The two devices are those of boards that encrypt.
void board_disable_encryption_support();
bool board_external_connector_on_onboard_expander(u32 expander);
u32 board_get_cache_start_address();
u32 board_get_connector_from_sgpio_groupid(u32 group);  // 0xFFFFFFFF when there is none
u32 board_get_debug_trace_log_size_bytes();
u8 board_get_gpio_count();
const board_gpio_handle *board_get_gpio_handle_map();
u32 board_get_internal_connector_phy_count(u32 connector);
u32 board_get_lpram_end_address_cached();
u32 board_get_lpram_size_bytes();
u32 board_get_lpram_start_address_cached();
u32 board_get_max_non_da_devices();
u32 board_get_xrram_size_bytes();
bool board_has_crypto_rtcc_sram();
bool board_has_csp_nvram();
bool board_has_valid_pu_image();
bool board_internal_connector_on_onboard_expander(u32 expander);
bool board_is_dual_domain_capable();
bool board_power_mode_enabled();
void board_register_crypto_rtcc_sram(u8 bus, u8 address, u32 param);
void board_register_csp_nvram(u8 bus, u8 address, u32 param);
bool board_requires_signed_firmware();
void board_set_state(u32 state);
bool board_supports_encryption();
u32 get_bootstrap_nvram_size();
void set_board_sensor_count(u8 count);

}  // namespace tarvo
