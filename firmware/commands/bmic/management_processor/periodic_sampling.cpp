// Commands from the server's management processor.
//
// One command is under way at a time, and `ps.window` tells how far it is. A poll that finds the controller's slot in
// the ownership word makes it `command_waits`. The next copies the command out of the window and queues it for the
// Parse task like one of the host's: `command_runs`. Its completion writes the reply, which gives the window back:
// `theirs`. A reply that goes elsewhere or nowhere leaves it at `command_has_run`, until a poll finds the window taken
// back or another command in it. Nothing else moves the state, so a new interval, a pause or a flush can delay a
// command, but can neither lose it nor run it twice.
//
// The management processor is not trusted with addresses: its data and its reply must lie in the window.
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "driver/entry_points.h"
#include "firmware/bkgnd/background.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/commands/bmic/message_request.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/records/io_path.h"
#include "firmware/records/sampling_state.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 LONG_HOLD_TICKS = 120 * TICKS_PER_SECOND;
constexpr u32 NO_REPLY_WANTED = 0xFFFFFFFF;

listbuff obel_record;
CommandList_struct obel_cmd;
CommandList_struct command_in_window;  // as it was handed over: a handler may change its own copy

u32 upper_half(u64 address)
{
    return static_cast<u32>(address >> 32);
}

u32 lower_half(u64 address)
{
    return static_cast<u32>(address);
}

bool lies_in_window(u64 address, u32 bytes)
{
    const u64 offset = address - address_of(ps.obel_host_virt_addr);
    return offset <= ps.window_bytes && bytes <= ps.window_bytes - offset;
}

// The other processor looks at this word while the controller writes it, and the reverse.
shared<u32> &ownership_word()
{
    return *reinterpret_cast<shared<u32> *>(ps.obel_host_virt_addr + WINDOW_OWNERSHIP_OFFSET);
}

u32 seconds_since(u32 time)
{
    return (OS_time_get() - time) / TICKS_PER_SECOND;
}

bool held_too_long(u32 since)
{
    return OS_time_get() - since >= LONG_HOLD_TICKS;
}

// Only this changes the state.
void enter(window_state state)
{
    constexpr u32 STAGE_IDLE = 0, STAGE_OWNER = 2, STAGE_RUNNING = 3;

    assert_interrupts_off();
    ps.window = state;
    ps.is_owner = state != window_state::theirs;
    ps.obel_command_outstanding = state == window_state::command_runs;
    ps.obel_command_fetch_stage = state == window_state::command_waits  ? STAGE_OWNER
                                  : state == window_state::command_runs ? STAGE_RUNNING
                                                                        : STAGE_IDLE;
}

bool window_holds_last_command()
{
    return memcmp(ps.obel_host_virt_addr + WINDOW_COMMAND_OFFSET, &command_in_window, WINDOW_COMMAND_BYTES) == 0;
}

// ---- The interval

u32 interval_ticks(u32 control)
{
    const u32 code = control & SAMPLING_INTERVAL_MASK;
    return code == 0 ? 0 : std::max(code * TICKS_PER_SECOND / SAMPLING_ONCE_A_SECOND, 1u);
}

void restart_timer_unless_running()
{
    assert_interrupts_off();
    if (ps.window != window_state::command_runs)
        ps.last_obel_command_fetch_time = OS_time_get();
}

void apply_control(u32 control)
{
    assert_interrupts_off();
    const u32 interval = interval_ticks(control);
    ps.host_address = address_of(ps.obel_host_virt_addr) + WINDOW_COMMAND_OFFSET;
    ps.ownership_address = address_of(&ownership_word());
    if (interval != 0)
        ps.obel_cmd_parent = &obel_record;

    ps.periodic_sampling_control = control;
    ps.bkgnd_sampling_control |= control;
    ciss_show_sampling(ps.obel_cmd_parent ? SAMPLING_STATE_READY : SAMPLING_STATE_STOPPED,
                       control & SAMPLING_INTERVAL_MASK);
    if (ps.obel_command_fetch_interval.exchange(interval) != interval)
        UART_Print(0, "Obel command polling interval=%u.%03u seconds, hostaddr=0x%X%08X.\n",
                   interval / TICKS_PER_SECOND, interval % TICKS_PER_SECOND * MS_PER_TICK, upper_half(ps.host_address),
                   lower_half(ps.host_address));
}

// ---- Whose turn it is

// Tells once of another party that keeps the window, and again when it lets go.
void watch_owner(u32 owner, bool ours)
{
    const u32 held_s = seconds_since(ps.debug_prev_owner_change_time);
    const bool same_owner = owner == ps.debug_prev_owner;
    const bool same_interval = ps.obel_command_fetch_interval == ps.debug_prev_sample_interval;

    if (same_interval && held_too_long(ps.debug_prev_owner_change_time) && !ps.debug_is_owner_timeout) {
        ps.debug_is_owner_timeout = same_owner && !ours;
        if (ps.debug_is_owner_timeout)
            UART_Print(0, "Ownership of shared memory with Obel has been held for %u sec by owner 0x%X\n", held_s,
                       owner);
        else if (!same_owner)
            UART_Print(0, "Ownership of shared memory with Obel was held for %u sec by owner 0x%X, new owner = 0x%0X\n",
                       held_s, ps.debug_prev_owner, owner);
    }
    if (!ours && same_owner && same_interval)
        return;

    if (ps.debug_is_owner_timeout)
        UART_Print(0,
                   "Ownership of shared memory with Obel has finally been released after %u sec by owner 0x%X, "
                   "new owner = 0x%X\n",
                   held_s, ps.debug_prev_owner, owner);
    ps.debug_is_owner_timeout = false;
    ps.debug_prev_owner_change_time = OS_time_get();
    ps.debug_prev_owner = owner;
    ps.debug_prev_sample_interval = ps.obel_command_fetch_interval;
}

// A command that has run is still there when its reply hasn't given the window back. Run again, a write would undo what
// the host has written since.
void watch_command_that_has_run()
{
    if (held_too_long(ps.ownership_start_time) && !ps.own_hold_reported) {
        ps.own_hold_reported = true;
        UART_Print(0, "Ownership of shared memory with Obel has been held for %u sec by this controller\n",
                   seconds_since(ps.ownership_start_time));
    }
    if (!window_holds_last_command())
        enter(window_state::command_waits);
}

void poll_ownership()
{
    ps.ownership = ownership_word();
    const u32 owner = window_owner(ps.ownership);
    const bool ours = owner == local_nvram_contents.pci.slot;
    watch_owner(owner, ours);
    if (!ours) {
        enter(window_state::theirs);
        restart_timer_unless_running();
    } else if (ps.window == window_state::theirs) {
        ps.own_hold_reported = false;
        ps.ownership_start_time = OS_time_get();
        enter(window_state::command_waits);
    } else {
        watch_command_that_has_run();
    }
}

void fetch_command()
{
    CommandList_struct command = {};
    memcpy(&command, ps.obel_host_virt_addr + WINDOW_COMMAND_OFFSET, WINDOW_COMMAND_BYTES);

    // The management processor may have given up since the last poll, before which there may have been a pause. It may
    // then have been writing its next command just now, so this is asked last.
    if (ownership_word() != ps.ownership)
        return enter(window_state::theirs);

    obel_cmd = command_in_window = command;
    obel_record = {.command = &obel_cmd, .host_address = ps.host_address};
    enter(window_state::command_runs);

    spin_guard guard(IoPathVars.inbound_lock);
    HAL_CO_CISS_NewCommand(&obel_record);
}

// ---- The reply

// 0 when the command has left no place for it.
u32 reply_bytes(const listbuff *record)
{
    const u32 room = record->command->ErrorInfoLength;
    if (room == 0 || room == NO_REPLY_WANTED)
        return 0;

    const bool has_sense = record->error_info.SenseLength != 0;
    const u32 bytes = has_sense ? std::min<u32>(room, sizeof(ErrorInfo)) : WINDOW_SHORT_REPLY_BYTES;
    return lies_in_window(record->command->ErrorInfoAddress, bytes) ? bytes : 0;
}

u32 returned_ownership()
{
    return std::rotl(ps.ownership, 16);
}

// While the command ran, the management processor may have taken the window back, and may have left its next command
// there. Neither must get this one's reply.
bool is_given_up()
{
    return window_owner(ownership_word()) == window_owner(returned_ownership()) || !window_holds_last_command();
}

// Once the ownership word is written the window is no longer the controller's, so that comes last. False when the reply
// doesn't reach that word, and the window stays.
bool write_reply(u8 *to, ErrorInfo &reply, u32 bytes)
{
    constexpr u32 word_start = offsetof(ErrorInfo, MoreErrorInfo);
    constexpr u32 word_end = word_start + sizeof(u32);
    store_le32(reply.MoreErrorInfo.bytes, returned_ownership());

    if (bytes < word_end || address_of(to) + word_start != ps.ownership_address) {
        memcpy(to, &reply, bytes);
        return false;
    }
    memcpy(to, &reply, word_start);
    memcpy(to + word_end, reinterpret_cast<u8 *>(&reply) + word_end, bytes - word_end);
    ownership_word() = returned_ownership();
    return true;
}

// Returns what becomes of the window.
window_state reply_to(listbuff *record)
{
    if (is_given_up())
        return window_state::theirs;

    const u64 address = record->command->ErrorInfoAddress;
    const u32 room = record->command->ErrorInfoLength;
    const u8 opcode = record->command->Cdb[6];
    const u32 bytes = reply_bytes(record);
    if (bytes == 0) {
        if (ps.failed_returns++ == 0)
            UART_Print(0,
                       "Problem returning shared memory ownership to Obel, host address=0x%X%08X, XferLen=%u, "
                       "cmd=0x%X\n",
                       upper_half(address), lower_half(address), room, opcode);
        return window_state::command_has_run;
    }

    ps.last_completion_time = OS_time_get();
    if (held_too_long(ps.ownership_start_time))
        UART_Print(0, "Ownership of shared memory with Obel held for extended time. ownership_time=%u sec, cmd=0x%X\n",
                   seconds_since(ps.ownership_start_time), opcode);
    if (ps.failed_returns != 0)
        UART_Print(0,
                   "Returning ownership of shared memory to Obel after %u attempts, host address=0x%X%08X, "
                   "XferLen=%u, cmd=0x%X\n",
                   ps.failed_returns, upper_half(address), lower_half(address), room, opcode);
    ps.failed_returns = 0;
    return write_reply(bytes_at(address), record->error_info, bytes) ? window_state::theirs
                                                                     : window_state::command_has_run;
}

}  // namespace

void drvr_initiate_periodic_sampling()
{
    if (!ps.obel_host_virt_addr) {
        UART_Print(0, "Obel command polling not yet turned ON by Option ROM!\n");
        return;
    }

    const u32 control = optrom_passed_info->sampling_control;
    UART_Print(0, "Configuring Obel periodic sampling:\n");
    UART_Print(0, "   obel_mem_phys=0x%lx, virt=%p, size=0x%x psc=0x%x\n", optrom_passed_info->obel_mem_phys.get(),
               ps.obel_host_virt_addr, ps.window_bytes, control);

    // The host's first OBEL_INIT may have come before the background task, and then its interval counts.
    interrupts_off lock;
    if (ps.host_address == 0)
        apply_control(control);
}

void periodic_sampling_configure(u32 control)
{
    interrupts_off lock;
    if (ps.obel_host_virt_addr)
        return apply_control(control);

    UART_Print(0, "PSC: Invalid host address (0x%X%08X), disabling Obel cmd fetching...\n", 0, 0);
    ciss_show_sampling(SAMPLING_STATE_STOPPED, 0);
}

void periodic_sampling_reset_timer()
{
    interrupts_off lock;
    restart_timer_unless_running();
}

void periodic_sampling_cfgtable_updated(u32 control)
{
    interrupts_off lock;
    const u32 changed_bits = (ps.periodic_sampling_control ^ control) & SAMPLING_INTERVAL_MASK;
    if (!ps.obel_cmd_parent || changed_bits == 0)
        return;

    ps.periodic_sampling_control ^= changed_bits;
    ps.obel_command_fetch_interval = interval_ticks(control);
    restart_timer_unless_running();
}

void periodic_sampling_flush_received()
{
    interrupts_off lock;
    ps.flush_command_outstanding = true;
}

// Flushes that follow each other closely leave the timer alone, or they could keep the poll away for ever.
void periodic_sampling_flush_completed()
{
    interrupts_off lock;
    const u32 now = OS_time_get();
    if (now - ps.last_flush_command_time > ps.obel_command_fetch_interval)
        restart_timer_unless_running();
    ps.last_flush_command_time = now;
    ps.flush_command_outstanding = false;
}

void check_for_obel_command()
{
    if (ps.obel_command_fetch_interval == 0)
        return;

    interrupts_off lock;
    const u32 interval = ps.obel_command_fetch_interval;
    if (interval == 0 || host_background_paused || reset_command_pending || ps.flush_command_outstanding)
        return;

    if (ps.window == window_state::command_waits)
        fetch_command();
    else if (ps.window != window_state::command_runs && OS_time_get() - ps.last_obel_command_fetch_time >= interval)
        poll_ownership();
}

bool obel_command_keeps_to_window(const CommandList_struct *command)
{
    if (command->SgInList > 1 || command->sg_total != command->SgInList)
        return false;

    const sg_element &data = command->SgList[0];
    return command->SgInList == 0 ||
           (!(data.flags & CISS_SG_CHAIN) && (data.length == 0 || lies_in_window(data.address, data.length)));
}

void period_sampling_command_complete(listbuff *command)
{
    host_part host{.transport = HOST_TRANSPORT_CISS, .parent = command};
    update_ciss_req_error_data(&host);

    interrupts_off lock;
    enter(reply_to(command));
}

}  // namespace tarvo
