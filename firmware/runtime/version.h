// The firmware's version, and the banner that shows it.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr u8 fw_rev_major = 3;
constexpr u8 fw_rev_minor = 2;
constexpr u32 fw_build_num = 0;
inline constexpr char fw_version_string[] = {'0' + fw_rev_major, '.', '0' + fw_rev_minor / 10, '0' + fw_rev_minor % 10,
                                             0};
inline constexpr const char *fw_rev_string = fw_version_string;
inline constexpr char compile_date_string[16] = "Jul 28 2015";
inline constexpr char compile_time_string[16] = "21:31:09";
inline constexpr char fw_svn_version[] = "ToDo";
inline constexpr char fw_hal_rev[] = "1.0.0.0";
inline constexpr char rs_fw_version[32] = "";

constexpr unsigned VERSION_CHARACTERS = 4;

// As the HAL found it. Not terminated.
extern char bootblk_ver[VERSION_CHARACTERS];

void print_copyright_and_versions();
void print_compilation_options();
void print_fw_and_rom_info();

// Stays 0, which is image A, as long as no boot block has two images to choose from.
extern u8 Active_Rom_Image;

char fw_running_image();
u8 fw_active_image_flag();   // nothing calls it
u32 fw_image_rom_version();  // nothing calls it

// Four characters each. The first two are left as they are unless the ROM has a firmware image.
void get_firmware_version(char *running, char *in_rom, char *boot_block);  // nothing calls it

}  // namespace tarvo
