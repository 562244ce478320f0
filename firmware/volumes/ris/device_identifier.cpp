// A volume's device identifier.
#include "firmware/volumes/ris/device_identifier.h"

#include <bit>
#include <cstring>
#include <initializer_list>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "platform/wait.h"

namespace tarvo {

namespace {

constexpr u8 NAA_REGISTERED_EXTENDED = 6;
constexpr u32 COMPANY_ID = 0x02F1A7;  // locally administered
constexpr u32 PRODUCT_ID = 0x1001C;   // the 20 bits that follow it

// Whatever differs between controllers, and between two moments on one.
struct entropy_block {
    struct {
        char serial_sample[3][2];
        u8 current_temp;
        u8 max_temp;
    } drive[4];
    le32 value;
    le32 time[3];
    u8 wwid[BOARD_WWID_BYTES];
    le16 incarnation;
    u8 reserved[2];
    le32 date;  // to the microsecond. In a copy of the server all else may be the same
};
static_assert(sizeof(entropy_block) == 64);

entropy_block gather_entropy(u32 value)
{
    wall_time now;
    do_gettimeofday(&now);
    entropy_block block{.value = value,
                        .incarnation = local_nvram_contents.incarnation_number,
                        .date = static_cast<u32>(now.tv_sec * 1'000'000 + now.tv_usec)};
    unsigned sampled = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES && sampled < count_of(block.drive); drive++) {
        const drive_parms &params = drive_params[drive];
        if (!params.drive_present)
            continue;

        auto &sample = block.drive[sampled++];
        for (auto &characters : sample.serial_sample)
            memcpy(characters, &params.serial_number[2 + HAL_API_Timer_ReadLPTimer() % 32], sizeof characters);
        sample.current_temp = params.current_temp;
        sample.max_temp = params.max_temp;
    }

    for (le32 &time : block.time)
        time = HAL_API_Timer_ReadLPTimer();
    memcpy(block.wwid, get_board_wwid(), sizeof block.wwid);
    return block;
}

// Two words from the end of a serial number, unless it is blank.
void seed_from_serial_number(u32 *words, const char *serial_number)
{
    char padded[16]{};
    memcpy(padded, serial_number, BOARD_SERIAL_NUMBER_CHARS);
    if (padded[4] != ' ') {
        words[0] = load_le32(&padded[12]);
        words[1] = load_le32(&padded[8]);
    }
}

// Spreads the bits. Not fit to keep a secret.
void digest(u32 (&state)[4], const entropy_block &block)
{
    static constexpr u8 rotation[32] = {7,  12, 17, 22, 5,  9,  14, 20, 4,  11, 16, 23, 4, 11, 16, 22,
                                        17, 7,  5,  9,  14, 15, 21, 6,  10, 21, 16, 23, 1, 5,  6,  10};
    const le32 *message = reinterpret_cast<const le32 *>(&block);
    auto &[a, b, c, d] = state;

    for (unsigned step = 0; step < 64; step++) {
        const u32 mix[] = {(b & c) | (u32{b == 0} & d), (d & b) | (u32{b == 0} & c), b ^ c ^ d, c ^ (b | u32{d == 0})};
        const unsigned word[] = {step, 1 + 5 * step, 5 + 3 * step, 7 * step};
        const u32 sum = a + mix[step / 16] + message[word[step / 16] % 16] + 1;
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, rotation[step % count_of(rotation)]);
    }
}

void make_up(u32 (&state)[4], u32 value)
{
    interrupts_off lock;
    seed_from_serial_number(&state[0], get_cache_serial_number());
    seed_from_serial_number(&state[2], get_board_serial_number());
    digest(state, gather_entropy(value));
    local_nvram_contents.incarnation_number += 1;
}

bool same_definition(const logical_data &a, const logical_data &b)
{
    return a.configuration_signature == b.configuration_signature &&
           a.data_distribution_mode == b.data_distribution_mode && a.physical_drive_count == b.physical_drive_count &&
           a.primary_drive_count == b.primary_drive_count && a.fault_tolerance_mode == b.fault_tolerance_mode &&
           a.backed_out_write_drives == b.backed_out_write_drives &&
           a.parity_distribution_mode == b.parity_distribution_mode && a.distribution_factor == b.distribution_factor &&
           a.operating_system == b.operating_system && a.blocks_per_row == b.blocks_per_row &&
           a.offset_to_data == b.offset_to_data && a.blocks_per_drive == b.blocks_per_drive &&
           a.blocks_on_volume == b.blocks_on_volume && a.bytes_per_group == b.bytes_per_group;
}

}  // namespace

void generate_page83_data(u8 *identifier, u32 value)
{
    u32 state[4] = {0x12CAC7E0, 0xC0A1E5CE, 0x98B0A4D0, 0xBA5EBA11};
    make_up(state, value);
    store_be32(&identifier[0], NAA_REGISTERED_EXTENDED << 28 | COMPANY_ID << 4 | PRODUCT_ID >> 16);
    store_be16(&identifier[4], static_cast<u16>(PRODUCT_ID));
    store_le32(&identifier[6], state[0]);
    store_le32(&identifier[10], state[1]);
    store_le16(&identifier[14], static_cast<u16>(state[2]));
}

u16 unique_number(u32 value)
{
    u32 state[4]{};
    make_up(state, value);
    return static_cast<u16>(state[0] ^ state[0] >> 16);
}

bool has_page83_data(const logical_data *layout)
{
    return layout->page_83_data[0] >> 4 == NAA_REGISTERED_EXTENDED;
}

// The identifier outlasts every change of the definition. Older firmware gave none.
bool same_volume(const logical_data &a, const logical_data &b)
{
    if (has_page83_data(&a) && has_page83_data(&b))
        return memcmp(a.page_83_data, b.page_83_data, sizeof a.page_83_data) == 0;
    return same_definition(a, b);
}

}  // namespace tarvo
