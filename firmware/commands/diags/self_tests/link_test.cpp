// The tests of the links: a pattern is written to each drive over each of its paths, read back and compared.
// It goes into blocks of the metadata area that nothing else uses. A drive that has no such area is left out.
#include "firmware/commands/diags/self_tests/link_test.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>

#include "firmware/base/bit_set.h"
#include "firmware/commands/diags/give_way.h"
#include "firmware/commands/diags/interfaces/device_command.h"
#include "firmware/commands/diags/results.h"
#include "firmware/commands/diags/self_tests/link_patterns.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Two entry points check the requested subtest and hand a pattern and a number of passes to one
// common run. That run builds the pattern once for each kind of link, then goes through the drive
// table pass by pass, taking a usable drive over its paths in turn for a write, a read and a
// compare. The first failure ends the whole run, and its code travels back up to be recorded as a
// single result. All drives share the three buffers, so one drive has to be finished before the
// next begins.
struct link_buffers {
    // The two kinds need separate data, as their byte order, header length and frame size differ:
    // 8192 bytes hold eight SAS frames of 1024 bytes, or one SATA frame.
    owned_buffer sas = SHRAM_buffer(LINK_PATTERN_BYTES, MEM_NO_WAIT);
    owned_buffer sata = SHRAM_buffer(LINK_PATTERN_BYTES, MEM_NO_WAIT);
    owned_buffer read_back = SHRAM_buffer(LINK_PATTERN_BYTES, MEM_NO_WAIT);
};

// Outside RAID mode every block of a disk is the host's, and an erased one has to stay as it is.
bool can_be_tested(u32 drive)
{
    const drive_parms &params = drive_params[drive];
    return params.drive_present && is_device_raid_mode(drive) && params.blocks >= METADATA_BLOCKS &&
           params.block_size == BLOCK_BYTES && !is_drive_sanitizing(drive) && params.offline != OFFLINE_FOR_ERASE;
}

// Makes a path the active one, and afterwards the former again unless the port layer has chosen meanwhile.
class path_choice {
public:
    path_choice(u32 drive, u8 path) : device_(pal_device(drive)), chosen_(path)
    {
        // The former path is read and the new one set under one lock, so no interrupt can change
        // the path in between. An absent path is not selected, and the drive then stays on the one
        // it had.
        interrupts_off lock;
        former_ = device_.ActivePath;
        if (path_is_present(device_, path))
            device_.ActivePath = path;
    }

    ~path_choice()
    {
        interrupts_off lock;
        if (device_.ActivePath == chosen_ && path_is_present(device_, former_))
            device_.ActivePath = former_;
    }

private:
    PALDeviceInfo &device_;
    const u8 chosen_;
    u8 former_;
};

diag_error write_read_compare(u32 drive, const link_buffers &buffers)
{
    u8 *pattern = pal_device(drive).DeviceType == PAL_DEV_SATA ? buffers.sata : buffers.sas;
    const u64 block = drive_params[drive].metadata_start + METADATA_LINK_TEST;
    // On a drive with more than UINT32_MAX blocks the block number may not fit the 32-bit field of
    // the 10-byte commands, so such a drive gets the 16-byte ones.
    const bool is_large = drive_params[drive].blocks > UINT32_MAX;

    if (status_failed(
            internal_command2(is_large ? SCSI_WRITE_16 : SCSI_WRITE_10, drive, block, pattern, LINK_PATTERN_BYTES)))
        return DIAG_WRITE_FAILED;

    // A byte that doesn't arrive must not pass for the one that the last drive has sent.
    std::transform(pattern, pattern + LINK_PATTERN_BYTES, buffers.read_back.data(), std::bit_not<u8>());
    if (status_failed(internal_command2(is_large ? SCSI_READ_16 : SCSI_READ_10, drive, block, buffers.read_back,
                                        LINK_PATTERN_BYTES)))
        return DIAG_READ_FAILED;
    return memcmp(pattern, buffers.read_back, LINK_PATTERN_BYTES) == 0 ? DIAG_PASSED : DIAG_DATA_DIFFERS;
}

void report_link(u32 drive, u32 path)
{
    // The serial number is printed straight from the drive's record, not from a copy, so the lock
    // lasts until the line is out.
    interrupts_off lock;
    const drive_parms &params = drive_params[drive];
    const char *end = std::end(params.serial_number);
    // Leading blanks are skipped and the print is bounded by the length left, so the field needs
    // no terminator. One that is all blanks prints as nothing.
    const char *serial = std::find_if(params.serial_number, end, [](char c) { return c != ' '; });

    char place[sizeof "BOX 255 BAY 255"] = "";
    if (params.box_index != NO_BOX)
        snprintf(place, sizeof place, "BOX %u BAY %u", params.box_index.get(), params.phys_bay_in_box.get());
    sob_passfail(true, "Write/Read/Compare to D%03u [SN:%.*s] path = %u %s\n", drive, static_cast<int>(end - serial),
                 serial, path + 1, place);
}

diag_error test_paths_of(u32 drive, const link_buffers &buffers)
{
    // A map of 0b101 gives paths 0 and 2. An empty map still gives path 0, so that the drive is
    // tested once; path_choice then switches only if that path counts as present.
    const u32 paths = pal_device(drive).PathPresentMap & ((1u << PAL_MAX_PATHS) - 1);
    for (const unsigned path : bits_in(paths != 0 ? paths : 1u)) {
        const path_choice choice(drive, static_cast<u8>(path));
        if (const diag_error error = write_read_compare(drive, buffers)) {
            report_link(drive, path);
            return error;
        }
    }
    return DIAG_PASSED;
}

bool any_drive_can_be_tested()
{
    for (u32 drive = 0; drive < MAX_DRIVES; drive++)
        if (can_be_tested(drive))
            return true;
    return false;
}

// Null for a number that is no pattern.
const char *name_of(u16 pattern)
{
    switch (pattern) {
    case PATTERN_JTPAT:
        return "JTPAT";
    case PATTERN_RANDOM:
        return "Random";
    case PATTERN_JTPAT_THEN_RANDOM:
        return "JTPAT and Random";
    case PATTERN_D10_2:
        return "D10.2 High Frequency";
    case PATTERN_JTPAT_THEN_D10_2:
        return "JTPAT and D10.2";
    default:
        return nullptr;
    }
}

diag_error run_passes(link_pattern pattern, u32 passes)
{
    using pattern_span = std::span<u8, LINK_PATTERN_BYTES>;

    if (!any_drive_can_be_tested())
        return DIAG_NO_DRIVES;
    const link_buffers buffers;
    if (!buffers.sas.data() || !buffers.sata.data() || !buffers.read_back.data())
        return DIAG_NO_MEMORY;
    UART_Print(0, "%s Test\n", name_of(pattern));
    build_link_pattern(pattern, link_kind::sas, pattern_span(buffers.sas.data(), LINK_PATTERN_BYTES));
    build_link_pattern(pattern, link_kind::sata, pattern_span(buffers.sata.data(), LINK_PATTERN_BYTES));

    for (u32 pass = 0; pass < passes; pass++) {
        diag_rest_and_give_way();
        // Drives can leave or start a sanitize between passes. Without asking again, a pass that
        // skips every drive would count as passed.
        if (!any_drive_can_be_tested())
            return DIAG_NO_DRIVES;
        for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
            if (diag_must_give_way())
                return DIAG_UNFINISHED;
            // DIAG_PASSED has to be zero for this condition to work: it is also what an unusable
            // drive yields, so that the loop moves on to the next.
            if (const diag_error error = can_be_tested(drive) ? test_paths_of(drive, buffers) : DIAG_PASSED)
                return error;
        }
    }
    return DIAG_PASSED;
}

void run_link_test(diag_test_id test, u16 subtest, link_pattern pattern, u32 passes)
{
    const diag_error error = run_passes(pattern, passes);
    // A run that gave way has neither passed nor failed, so nothing is printed here, but the
    // result is still recorded.
    if (error != DIAG_UNFINISHED)
        sob_passfail(error != DIAG_PASSED, "SAS Pattern Test, error = %u (0x%02X)\n", error, error);
    record_diag_result({test, error, subtest});
}

}  // namespace

void diag_execute_SAS_test(u16 subtest)
{
    constexpr u32 SHORT_RUN_PASSES = 25;
    constexpr u32 LONG_RUN_PASSES = 1000;

    if (subtest != SAS_SHORT_RUN && subtest != SAS_LONG_RUN) {
        UART_Print(0, "Invalid SAS Test: 0x%04X\n", subtest);
        return record_diag_result({TEST_SAS, DIAG_INVALID_TEST, subtest});
    }
    run_link_test(TEST_SAS, subtest, PATTERN_JTPAT_THEN_RANDOM,
                  subtest == SAS_SHORT_RUN ? SHORT_RUN_PASSES : LONG_RUN_PASSES);
}

void diag_execute_SAS_pattern_test(u16 subtest, u32 iterations)
{
    // The subtest number is itself the pattern number, so name_of doubles as the range check that
    // the cast below relies on.
    if (!name_of(subtest)) {
        UART_Print(0, "Invalid SAS Pattern Test: 0x%04X\n", subtest);
        return record_diag_result({TEST_SAS_PATTERN, DIAG_INVALID_TEST, subtest});
    }
    run_link_test(TEST_SAS_PATTERN, subtest, static_cast<link_pattern>(subtest), iterations);
}

}  // namespace tarvo
