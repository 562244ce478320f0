// "hal i2c". Every transfer sleeps, so none is made after a lock-up. A write goes to the device alone: the firmware's
// image of an NVRAM doesn't learn of it, and undoes it when it is next written.
#include "firmware/commands/cli/board/i2c_console.h"

#include <cstring>

#include "firmware/base/wire.h"
#include "firmware/board/hal_varkel/companion.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/buffers.h"

namespace tarvo {
namespace {

constexpr u32 LONGEST_DIRECT_READ = 64 * KiB;

void show_handles()
{
    constexpr const char *names[] = {"bootstrap",        "host_nvram",        "cache_nvram", "spd_info",
                                     "asic_temp_sensor", "board_temp_sensor", "local_nvram", "fbwc_registers",
                                     "ddr_vref_asic",    "ddr_vref_dram"};
    for (unsigned i = 0; i < count_of(names); i++)
        UART_Print(0, "   [%u] %s\n", I2C_DEV_BOOTSTRAP + i, names[i]);
    UART_Print(0, "All handles not listed are reserved\n");
}

// ---- The buses

template <void (*Look)()>
cli_result cli_look_at_buses(int, char **)
{
    if (cli_check_invalid_mode())
        return cli_result::refused;
    Look();
    UART_Print(0, "   OK\n");
    return cli_result::done;
}

cli_result cli_mpi(int argc, char **argv)
{
    const auto is = [&](const char *word) { return argc > 0 && strcmp(argv[0], word) == 0; };
    if (!is("read") && !is("setup") && !is("fet") && !is("mux")) {
        UART_Print(0, "   Usage:  hal i2c mpi read - read current status of MPI\n");
        UART_Print(0, "   Usage:  hal i2c mpi setup - setup table entries\n");
        UART_Print(0, "   Usage:  hal i2c mpi fet - set mpi to use FET/GPO solution\n");
        return cli_refuse("   Usage:  hal i2c mpi mux - set mpi to use in-band MUX solution\n");
    }
    if (cli_check_invalid_mode())
        return cli_result::refused;

    if (is("read")) {
        UART_Print(0, "Platform uses %s\n", get_MPI_misc_ctrl() & MPI_MISC_CTRL_FET_GPO ? "FET switch" : "in-line MUX");
        return cli_result::done;
    }
    if (is("setup"))
        save_default_bootstrap();
    else
        set_mpi_base_table(is("fet"));
    hal_i2c_update_topology();
    return cli_result::done;
}

cli_result cli_mux(int argc, char **argv)
{
    const bool reset = argc > 0 && strcmp(argv[0], "reset") == 0;
    if (!reset && (argc == 0 || strcmp(argv[0], "default") != 0)) {
        UART_Print(0, "   Usage:  hal i2c mux default - sets mux reset back to default\n");
        return cli_refuse("   Usage:  hal i2c mux reset - set mux reset signal\n");
    }
    if (cli_check_invalid_mode())
        return cli_result::refused;
    kzt_i2c_reset_mux(reset);
    return cli_result::done;
}

// ---- Reading and writing

// Null after an alert.
owned_buffer buffer_for(u32 length)
{
    owned_buffer buffer = length != 0 ? heap_buffer(length, MEM_NO_WAIT) : owned_buffer();
    if (!buffer)
        sob_alert(length != 0 ? "Aborting, unable to allocate memory\n" : "   Invalid length\n");
    return buffer;
}

cli_result cli_read(int argc, char **argv)
{
    if (argc != 3)
        return cli_refuse("   Usage:  hal i2c read  <handle#> <offset> <#bytes>\n");
    const std::optional<u8> handle = cli_value<u8>(argv[0], "Handle");
    const std::optional<u32> offset = cli_value<u32>(argv[1], "Offset"), length = cli_value<u32>(argv[2], "Length");
    if (!handle || !offset || !length || cli_check_invalid_mode())
        return cli_result::refused;
    if (u64{*offset} + *length > board_get_i2c_device_size(*handle)) {
        sob_alert("Invalid offset and len combination\n");
        return cli_result::refused;
    }
    const owned_buffer buffer = buffer_for(*length);
    if (!buffer)
        return cli_result::refused;

    const u32 read = board_read_i2c_device(*handle, buffer, *offset, *length);
    if (read != *length)
        UART_Print(0, "   Error! (0x%X)\n", read);
    if (*handle == I2C_DEV_BOOTSTRAP)
        hide_carrier_key(buffer, *offset, read);
    dump_hex(buffer, read, DUMP_OFFSETS);
    return read == *length ? cli_result::done : cli_result::refused;
}

cli_result cli_write(int argc, char **argv)
{
    if (argc != 3)
        return cli_refuse("   Usage:  hal i2c write <handle#> <offset> <byte>\n");
    const std::optional<u8> handle = cli_value<u8>(argv[0], "Handle"), byte = cli_value<u8>(argv[2], "Byte");
    const std::optional<u32> offset = cli_value<u32>(argv[1], "Offset");
    if (!handle || !offset || !byte || cli_check_invalid_mode())
        return cli_result::refused;

    const bool inside = *offset < board_get_i2c_device_size(*handle);
    if (const u32 written = inside ? board_write_i2c_device(*handle, &*byte, *offset, 1) : 0; written != 1)
        return cli_refuse("   Error! (0x%X)\n", written);
    UART_Print(0, "   OK\n");
    return cli_result::done;
}

struct direct_target {
    nv_device device;
    u8 offset;
};

// From the first four arguments: bus, address, time-out and offset.
std::optional<direct_target> named_target(char **argv)
{
    const std::optional<u8> bus = cli_value<u8>(argv[0], "Bus"), address = cli_value<u8>(argv[1], "Address");
    const std::optional<u32> timeout = cli_value<u32>(argv[2], "Timeout");
    const std::optional<u8> offset = cli_value<u8>(argv[3], "Offset");
    if (!bus || !address || !timeout || !offset || cli_check_invalid_mode())
        return std::nullopt;
    return direct_target{{.bus = *bus, .address = *address, .offset_bytes = 1, .param = *timeout}, *offset};
}

cli_result cli_direct_read(int argc, char **argv)
{
    if (argc != 5)
        return cli_refuse("   Usage:  hal i2c direct_read <bus> <addr> <timeout> <offset> <len>\n");
    const std::optional<direct_target> target = named_target(argv);
    const std::optional<u64> length = cli_number(argv[4], 0, LONGEST_DIRECT_READ, "Length");
    if (!target || !length)
        return cli_result::refused;

    // Where a direct read begins in a memory with two bytes of offset is unknown, so the key could be anywhere in it.
    if ((target->device.address & ~1) == I2C_ADDRESS_BOOTSTRAP)
        return cli_refuse("   The bootstrap NVRAM holds a key: use 'hal i2c read %u'\n", I2C_DEV_BOOTSTRAP);
    const owned_buffer buffer = buffer_for(static_cast<u32>(*length));
    if (!buffer)
        return cli_result::refused;

    const u32 read = HAL_API_I2C_Direct_Read(&target->device, target->offset, static_cast<u32>(*length), buffer);
    if (read != *length)
        return cli_refuse("I2C read failed (0x%X)\n", read);
    UART_Print(0, "Successful read of %u bytes:\n", read);
    dump_hex(buffer, read, DUMP_OFFSETS);
    UART_Print(0, "\n");
    return cli_result::done;
}

cli_result cli_direct_write(int argc, char **argv)
{
    if (argc != 5 && argc != 6)
        return cli_refuse(
            "   Usage:  hal i2c direct_write <bus> <addr> <timeout> <offset> <data> [len (default: 1)]\n");
    const u64 length = argc == 6 ? number_in(argv[5]).value_or(0) : 1;
    if (length < 1 || length > sizeof(u64))
        return cli_refuse("size needs to be between 1 and %zu\n", sizeof(u64));
    const std::optional<direct_target> target = named_target(argv);
    const std::optional<u64> data = cli_value<u64>(argv[4], "Data");
    if (!target || !data)
        return cli_result::refused;

    const be64 sent = *data;
    const bool written = HAL_API_I2C_Direct_Write(&target->device, target->offset, static_cast<u32>(length),
                                                  std::end(sent.bytes) - length) == length;
    UART_Print(0, "I2C write %s\n", written ? "Succeeded" : "Failed");
    return written ? cli_result::done : cli_result::refused;
}

}  // namespace

void hal_i2c_cli_init()
{
    static constexpr cli_command commands[] = {
        {"show_handles", without_arguments<show_handles>, "Display list of I2C device handles"},
        {"discover", cli_look_at_buses<HAL_API_I2C_ReDiscover>, "makes bus selections to read from known devices"},
        {"scan", cli_look_at_buses<HAL_API_I2C_Scan>, "detects ACK for any device (0->FC) on CURRENT channel"},
        {"mpi", cli_mpi, "access bootstrap nvram"},
        {"mux", cli_mux, "control mux reset signal"},
        {"read", cli_read, "Read from an I2C handle"},
        {"write", cli_write, "Write to an I2C handle"},
        {"direct_read", cli_direct_read, "Read from an I2C bus/device"},
        {"direct_write", cli_direct_write, "Write to an I2C bus/device"},
    };
    cli_register("hal", "i2c", commands);
}

}  // namespace tarvo
