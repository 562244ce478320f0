// The console's own management and SCSI commands.
//
// The Parse task runs such a request between two of the host's, while the background task, and with it the console,
// sleeps. So a command that needs the background task to finish it is refused. The request has not been through the
// parser: what that would have checked of unit and count is checked here.
#include "firmware/commands/cli/requests/bmic_console.h"

#include <algorithm>
#include <cstring>

#include "firmware/bkgnd/background.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/commands/bmic/bmic.h"
#include "firmware/commands/cli/requests/bmic_fields.h"
#include "firmware/commands/cli/requests/console_request.h"
#include "firmware/commands/cli/requests/field_parameters.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/protocol/bmic/diagnostics.h"
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/events.h"
#include "firmware/records/requests/host_command.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/sampling_state.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

constexpr u32 DATA_BYTES = 0xC000;
constexpr u64 NO_UNIT_GIVEN = u64{1} << 63 | 1;  // no number that a slip of the fingers gives
constexpr u8 INQUIRY_BYTES = 0x38;

// Handlers put their sense data here, as they would for the host.
listbuff cli_bmic_ParentCmd;
CommandList_struct empty_command_list;

// What parameters can say of the request.
struct request_fields {
    u64 unit;
    u64 block;
    u32 count;
    u8 cdb[CISS_CDB_BYTES];
};

constexpr field_description logical_request_fields[] = {
    FIELD(request_fields, unit),
    {"pdrive", 1, sizeof(u8), offsetof(request_fields, block) + 3},  // the top byte of a command's parameter
    FIELD(request_fields, block),
    FIELD(request_fields, count),
    FIELD_ARRAY(request_fields, cdb),
    {},
};

// ---- The two sets of commands

struct command_set {
    bool (*supports)(unsigned opcode);
    const char *(*name_of)(unsigned opcode);
    unsigned (*opcode_of)(const char *name);
    unsigned (*direction_of)(unsigned opcode);
    bool (*moves_blocks)(unsigned opcode);
};

constexpr command_set MANAGEMENT = {bmic_command_supported, bmic_command_to_ascii, bmic_ascii_to_command,
                                    bmic_get_data_direction, bmic_command_is_read_or_write};
constexpr command_set SCSI = {scsi_target_opcode_supported, scsi_opcode_to_ascii, scsi_ascii_to_opcode,
                              [](unsigned opcode) -> unsigned { return scsi_opcode_to_data_direction(opcode); },
                              scsi_opcode_is_read_or_write};
static_assert(unsigned{BMIC_TO_HOST} == SCSI_DIRECTION_IN && unsigned{BMIC_FROM_HOST} == SCSI_DIRECTION_OUT);

struct console_command {
    const command_set *set;
    u8 opcode;

    bool is_management() const { return set == &MANAGEMENT; }
    bool takes_data() const { return set->direction_of(opcode) & BMIC_FROM_HOST; }
    bool gives_data() const { return set->direction_of(opcode) & BMIC_TO_HOST; }
    bool moves_blocks() const { return set->moves_blocks(opcode); }
};

// ---- Making the request

u32 current_sampling_interval_code()
{
    interrupts_off lock;
    return ps.periodic_sampling_control & SAMPLING_INTERVAL_MASK;
}

request_fields usual_fields(const console_command &command)
{
    request_fields fields = {.unit = NO_UNIT_GIVEN, .cdb = {command.opcode}};
    if (command.is_management()) {
        fields.block = bmic_info_of(command.opcode).parameter;
        fields.count = command.moves_blocks() ? 0 : DATA_BYTES;
        // BMIC_OBEL_INIT also sets the sampling interval, and a look must not change that.
        if (command.opcode == BMIC_OBEL_INIT)
            fields.block = current_sampling_interval_code();
    } else if (command.opcode == SCSI_INQUIRY) {
        fields.cdb[4] = INQUIRY_BYTES;
    } else if (command.opcode == CISS_REPORT_LOGICAL_LUNS || command.opcode == CISS_REPORT_PHYSICAL_LUNS) {
        store_be32(fields.cdb + 6, DATA_BYTES);
    }
    return fields;
}

// Handlers find a management command's parameter now in the CDB and now in the request, so the two must agree.
void complete_management_cdb(logical_request *lreq, const console_command &command)
{
    u8 *cdb = lreq->cdb;
    lreq->block |= load_be32(cdb + 2);
    cdb[0] = command.takes_data() ? CISS_BMIC_WRITE : CISS_BMIC_READ;
    cdb[1] = lreq->unit;
    store_be32(cdb + 2, static_cast<u32>(lreq->block));
    cdb[6] = command.opcode;
    lreq->command = command.opcode;
}

void complete_scsi_cdb(logical_request *lreq, const console_command &command, bool for_volume)
{
    lreq->cdb[0] = command.opcode;
    lreq->command = !command.moves_blocks() ? BMIC_SCSI_OP : command.takes_data() ? BMIC_WRITE : BMIC_READ;
    lreq->request_type |= for_volume ? RT_READ_WRITE : RT_CONTROLLER_SCSI;
}

void fill_request(logical_request *lreq, const console_command &command, const request_fields &fields, u8 *data)
{
    empty_command_list = {};
    cli_bmic_ParentCmd = {.command = &empty_command_list};
    lreq->host = {.parent = &cli_bmic_ParentCmd};
    lreq->status = STATUS_GOOD;
    lreq->retry_count = LOGICAL_RETRIES;
    lreq->fatal_phys_drive = NO_FATAL_DRIVE;
    lreq->queue_attribute = QUEUE_ATTRIBUTE_SIMPLE;
    lreq->request_type = RT_TASK_WAITS;
    lreq->unit = fields.unit == NO_UNIT_GIVEN ? 0 : static_cast<u8>(fields.unit);
    lreq->block = fields.block;
    lreq->block_count = fields.count;
    memcpy(lreq->cdb, fields.cdb, sizeof(lreq->cdb));

    if (command.moves_blocks())
        lreq->block_count = std::min(fields.count, DATA_BYTES / BLOCK_BYTES);
    else if (command.is_management())
        lreq->block_count = std::min(fields.count, DATA_BYTES);
    set_single_sg(lreq, data, command.moves_blocks() ? lreq->block_count * BLOCK_BYTES : DATA_BYTES);

    if (command.is_management())
        complete_management_cdb(lreq, command);
    else
        complete_scsi_cdb(lreq, command, fields.unit != NO_UNIT_GIVEN);
}

bool needs_background_task(const logical_request *lreq)
{
    if (lreq->command == BMIC_NOTIFY_ON_EVENT)
        return !(lreq->block & (NOTIFY_READ_LOG | NOTIFY_READ_LOG_FROM_OLDEST));
    return lreq->command == BMIC_DIAGS_PASS_THRU && lreq->block_count == DIAG_QUEUE_TESTS;
}

// ---- Sending it

// A SCSI command that ends with sense data may have a good status all the same.
bool report_outcome(const logical_request *lreq)
{
    const ErrorInfo &staged = cli_bmic_ParentCmd.error_info;
    UART_Print(0, "   Command=0x%02X opcode=0x%02X U%02u block=0x%lX count=0x%X status=0x%02X\n", lreq->command,
               lreq->cdb[0], lreq->unit, lreq->block, lreq->block_count, lreq->status.get().bits);
    if (!status_failed(lreq->status) && staged.ScsiStatus != SCSI_STATUS_CHECK_CONDITION)
        return true;
    UART_Print(0, "   Command 0x%X FAILED!\n", lreq->command);
    return false;
}

// The host may read the carrier key, but what the console prints goes into logs.
void hide_keys(const logical_request *lreq, u8 *data)
{
    if (lreq->command == BMIC_I2C_NVRAM_PASSTHRU && static_cast<u8>(lreq->block >> 24) == NVRAM_ID_BOOTSTRAP)
        hide_carrier_key(data, static_cast<u16>(lreq->block), DATA_BYTES);
}

// The words of the line.
struct typed_line {
    const char *word;
    int count;
    char **parameters;
};

// Gives the bytes that the command has moved, if it is one that counts blocks; nothing unless it has succeeded.
std::optional<u32> send(const console_command &command, const typed_line &line, const described_record &data)
{
    request_fields fields = usual_fields(command);
    const described_record records[] = {{&fields, logical_request_fields}, data};
    if (!cli_parse_params(line.count, line.parameters, records) ||
        (fields.unit != NO_UNIT_GIVEN && !cli_in_range(fields.unit, 0, MAX_UNITS - 1, "unit")))
        return std::nullopt;

    logical_request *lreq = alloc_logical_request();
    fill_request(lreq, command, fields, static_cast<u8 *>(data.start));
    const bool refused = needs_background_task(lreq);
    if (refused)
        UART_Print(0, "   That command waits for the background task, which runs the console\n");
    else if (!run_in_parse_task(lreq))
        return std::nullopt;

    hide_keys(lreq, static_cast<u8 *>(data.start));
    const bool succeeded = !refused && report_outcome(lreq);
    const u32 bytes = command.moves_blocks() ? lreq->block_count * BLOCK_BYTES : 0;
    free_logical_request(lreq);
    return succeeded ? std::optional(bytes) : std::nullopt;
}

// A command that sets something starts from what is set now, so that it changes only what the parameters name.
bool sense_first(const console_command &command, const typed_line &line, const described_record &data)
{
    const unsigned sense = command.is_management() ? bmic_matching_sense_command(command.opcode) : BMIC_NO_OPCODE;
    if (sense == BMIC_NO_OPCODE)
        return true;
    if (!send({command.set, static_cast<u8>(sense)}, line, data))
        return false;

    // The states that SENSE_ERASE reports would be read as orders to start and to abort.
    if (command.opcode == BMIC_ERASE)
        memset(static_cast<u8 *>(data.start) + data.fields->offset, 0, data.fields->count * data.fields->width);
    return true;
}

void print_data(const u8 *data, u32 block_bytes, const field_description *fields)
{
    if (fields)
        return dump_data_struct(data, DATA_BYTES, fields);

    u32 length = block_bytes != 0 ? block_bytes : DATA_BYTES;
    while (block_bytes == 0 && length != 0 && data[length - 1] == 0)
        length--;
    if (length != 0) {
        UART_Print(0, "   Data buffer:\n");
        dump_hex(data, length, DUMP_OFFSETS);
    }
}

cli_result run(const console_command &command, const typed_line &line)
{
    // Some handlers hand the buffer to a drive, which can't reach the heap.
    const owned_buffer buffer = SHRAM_buffer(DATA_BYTES, MEM_NO_WAIT);
    if (!buffer)
        return cli_refuse("  MEMORY ALLOCATION FAILED\n");

    const described_record data = {buffer, command.is_management() ? bmic_info_of(command.opcode).fields : nullptr};
    const std::optional<u32> block_bytes = sense_first(command, line, data) ? send(command, line, data) : std::nullopt;
    if (block_bytes && command.gives_data())
        print_data(buffer, *block_bytes, strstr(line.word, "_hex") ? nullptr : data.fields);
    return block_bytes ? cli_result::done : cli_result::refused;
}

// Every command that only reads. Each is heard, whatever the others say.
cli_result run_all(const command_set &set, const typed_line &line)
{
    for (unsigned opcode = 0; opcode < BMIC_OPCODES && !cli_check_break_requested() && !threads_should_stop; opcode++) {
        const console_command command = {&set, static_cast<u8>(opcode)};
        if (!set.supports(opcode) || !command.gives_data() || command.takes_data() ||
            (command.is_management() && opcode == BMIC_NOTIFY_ON_EVENT))
            continue;
        UART_Print(0, "\n### '%s %s' ###\n", line.word, set.name_of(opcode));
        (void)run(command, line);
    }
    return cli_result::done;
}

cli_result print_usage(const command_set &set, const char *word)
{
    UART_Print(0, "   Usage:  %s <cmd_code> [field_name=<value>]...\n", word);
    UART_Print(0, "     cmd codes include (or use #):\n");
    for (unsigned opcode = 0; opcode < BMIC_OPCODES; opcode++)
        if (set.supports(opcode))
            UART_Print(0, "       (0x%02X) %s\n", opcode, set.name_of(opcode));
    UART_Print(0, "     logical request field names include:\n");
    for (const field_description *field = logical_request_fields; field->name; field++)
        UART_Print(0, "       %s\n", field->name);
    return cli_result::refused;
}

}  // namespace

cli_result cli_bmic(int argc, char **argv)
{
    const command_set &set = cli_after(argv[0], "bmic") ? MANAGEMENT : SCSI;
    if (cli_check_invalid_mode())
        return cli_result::refused;
    if (argc < 2)
        return print_usage(set, argv[0]);

    const typed_line line = {argv[0], argc - 2, argv + 2};
    if (strcmp(argv[1], "all") == 0)
        return run_all(set, line);

    const unsigned named = set.opcode_of(argv[1]);
    const u64 opcode = named < BMIC_OPCODES ? named : number_in(argv[1]).value_or(BMIC_OPCODES);
    if (opcode >= BMIC_OPCODES || !set.supports(static_cast<unsigned>(opcode)))
        return cli_refuse("   Unknown %s command %s\n", argv[0], argv[1]);
    return run({&set, static_cast<u8>(opcode)}, line);
}

}  // namespace tarvo
