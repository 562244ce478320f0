// The parser: makes a logical request of a CISS command list, or refuses it.
#include "firmware/commands/parse/ciss_parse.h"

#include <algorithm>
#include <cstring>

#include "firmware/commands/bmic/bmic.h"
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/host_data.h"
#include "firmware/commands/parse/host_sg_list.h"
#include "firmware/commands/scsi_targets/volume_commands.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/sampling_state.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

constexpr u8 CDB_FUA = 0x08;  // in byte 1
constexpr u32 CDB_6_BLOCK_MASK = 0x1FFFFF;
constexpr u32 CDB_6_ZERO_COUNT = 256;

bool refuse(logical_request *lreq, const char *why, size_t offset, size_t width, u32 value)
{
    BuildInvalidCISSCmdInfo(why, lreq->host.parent, static_cast<u8>(offset), static_cast<u8>(width), value);
    return false;
}

void classify(logical_request *lreq, u8 command, lreq_type type)
{
    lreq->command = command;
    lreq->request_type.reset(RT_HOST_COMMAND | type);
}

void set_range(logical_request *lreq, u64 block, u32 count)
{
    lreq->block = block;
    lreq->block_count = count;
}

// ---- Volumes

bool addresses_volume(const CommandList_struct *list)
{
    const ciss_lun &lun = list->LunAddrBytes;
    return lun.mode() == CISS_ADDRESS_VOLUME && lun[1] == 0 && lun[2] == 0 &&
           ciss_type_of(list->TypeAttrDir) == CISS_TYPE_COMMAND;
}

void decode_range(logical_request *lreq)
{
    const u8 *cdb = lreq->cdb;
    switch (cdb[0]) {
    case SCSI_READ_6:
    case SCSI_WRITE_6:
        return set_range(lreq, load_be24(cdb + 1) & CDB_6_BLOCK_MASK, cdb[4] ? cdb[4] : CDB_6_ZERO_COUNT);
    case SCSI_READ_10:
    case SCSI_WRITE_10:
    case SCSI_VERIFY_10:
        return set_range(lreq, load_be32(cdb + 2), load_be16(cdb + 7));
    case SCSI_READ_12:
    case SCSI_WRITE_12:
    case SCSI_VERIFY_12:
        return set_range(lreq, load_be32(cdb + 2), load_be32(cdb + 6));
    case SCSI_READ_16:
    case SCSI_WRITE_16:
    case SCSI_VERIFY_16:
        return set_range(lreq, load_be64(cdb + 2), load_be32(cdb + 10));
    }
}

// BMIC_READ, BMIC_WRITE, or BMIC_SCSI_OP for any other.
u8 command_for(u8 opcode)
{
    switch (opcode) {
    case SCSI_READ_6:
    case SCSI_READ_10:
    case SCSI_READ_12:
    case SCSI_READ_16:
        return BMIC_READ;
    case SCSI_WRITE_6:
    case SCSI_WRITE_10:
    case SCSI_WRITE_12:
    case SCSI_WRITE_16:
        return BMIC_WRITE;
    default:
        return BMIC_SCSI_OP;
    }
}

void decode_volume_command(logical_request *lreq)
{
    const u8 *cdb = lreq->cdb;
    switch (cdb[0]) {
    case SCSI_WRITE_10:
    case SCSI_WRITE_12:
    case SCSI_WRITE_16:
        return classify(lreq, BMIC_WRITE, RT_READ_WRITE | (cdb[1] & CDB_FUA ? RT_FORCED_TO_MEDIA : lreq_type{}));
    case CISS_BMIC_EXT_READ:
    case CISS_BMIC_EXT_WRITE:
        return classify(lreq, cdb[1], {});
    default:
        return classify(lreq, command_for(cdb[0]), RT_READ_WRITE);
    }
}

// The target's other commands look at the unit themselves, and have an answer for one that can't exist.
bool trusts_its_unit(const logical_request *lreq)
{
    switch (lreq->cdb[0]) {
    case SCSI_VERIFY_6:
    case SCSI_VERIFY_10:
    case SCSI_VERIFY_12:
    case SCSI_VERIFY_16:
    case SCSI_SYNCHRONIZE_CACHE_10:
    case SCSI_SYNCHRONIZE_CACHE_16:
    case CISS_BMIC_EXT_READ:
    case CISS_BMIC_EXT_WRITE:
        return true;
    default:
        return lreq->command != BMIC_SCSI_OP;
    }
}

bool answered_with_unit_attention(logical_request *lreq)
{
    return IoPathVars.unit_attentions_enabled && (IoPathVars.units_with_attention != 0 || lreq->unit >= MAX_UNITS) &&
           ProcessPendingUAcondition(lreq) == attention_result::answered;
}

bool parse_for_volume(logical_request *lreq, const CommandList_struct *list)
{
    lreq->unit = list->LunAddrBytes[0];
    decode_volume_command(lreq);
    decode_range(lreq);
    if (lreq->unit >= MAX_UNITS && trusts_its_unit(lreq))
        classify(lreq, BMIC_UNSERVED_LUN, RT_UNSERVED_LUN);

    if (answered_with_unit_attention(lreq)) {
        lreq->host.parent->answered_by_parser = true;
        return false;
    }
    if (IoPathVars.validate_command_lists)
        return sanity_check_sg(lreq);
    return !bmic_command_is_read_or_write(lreq->command) || sg_list_holds_blocks(lreq);
}

// ---- The controller, and what lies behind it

bool decode_bmic(logical_request *lreq)
{
    const u8 *cdb = lreq->cdb;
    lreq->unit = cdb[1];
    classify(lreq, cdb[6], bmic_command_is_read_or_write(cdb[6]) ? RT_READ_WRITE : lreq_type{});
    set_range(lreq, load_be32(cdb + 2), load_be16(cdb + 7));
    return valid_bmic_unit(lreq) ||
           refuse(lreq, "Invalid BMIC unit", offsetof(CommandList_struct, Cdb) + 1, 1, lreq->unit);
}

void decode_extended_bmic(logical_request *lreq)
{
    const u8 *cdb = lreq->cdb;
    const bool carried = cdb[1] == BMIC_NOTIFY_ON_EVENT || cdb[1] == BMIC_ASYNC_EVENT_NOTIFY;
    classify(lreq, carried ? cdb[1] : u8{BMIC_UNKNOWN_EXTENDED}, {});
    set_range(lreq, load_be32(cdb + 4), load_be32(cdb + 8));
}

bool decode_other_address(logical_request *lreq, const CommandList_struct *list)
{
    const ciss_lun &lun = list->LunAddrBytes;
    const u8 type = ciss_type_of(list->TypeAttrDir);
    const u8 opcode = lreq->cdb[0];

    lreq->unit = CONTROLLER_UNIT;
    if (lun[2] != 0 || (lun[3] & CISS_LUN_ADDRESS_MASK) != 0)
        classify(lreq, BMIC_UNSERVED_LUN, RT_UNSERVED_LUN);
    else if (type == CISS_TYPE_MESSAGE)
        classify(lreq, BMIC_MESSAGE_REQ, RT_MESSAGE);
    else if (lun.mode() == CISS_ADDRESS_VOLUME)
        return refuse(lreq, "Invalid LUN", offsetof(CommandList_struct, LunAddrBytes), sizeof(lun), load_le32(&lun));
    else if (lun.names_physical_device())
        classify(lreq, BMIC_SCSI_OP, RT_PHYSICAL_DEVICE);
    else if (type != CISS_TYPE_COMMAND)
        return refuse(lreq, "Invalid CISS ReqType", offsetof(CommandList_struct, TypeAttrDir), 1, type);
    else if (opcode == CISS_BMIC_READ || opcode == CISS_BMIC_WRITE)
        return decode_bmic(lreq);
    else if (opcode == CISS_BMIC_EXT_READ || opcode == CISS_BMIC_EXT_WRITE)
        decode_extended_bmic(lreq);
    else
        classify(lreq, BMIC_SCSI_OP, RT_CONTROLLER_SCSI);
    return true;
}

// ---- Every command

bool skipped_for_a_test(const listbuff *record)
{
    return (IoPathVars.diags_options & DIAGS_SKIP_HOST_READS) && record != ps.obel_cmd_parent &&
           record->command->Cdb[0] == SCSI_READ_10;
}

logical_request *new_host_request(listbuff *record)
{
    const CommandList_struct *list = record->command;
    const u8 attribute = IoPathVars.host_queue_attributes ? ciss_attribute_of(list->TypeAttrDir) : 0;

    logical_request *lreq = alloc_logical_request();
    lreq->host = {.transport = HOST_TRANSPORT_CISS, .parent = record};
    lreq->status.reset(STATUS_GOOD);
    lreq->retry_count = LOGICAL_RETRIES;
    lreq->fatal_phys_drive.reset(NO_FATAL_DRIVE);
    lreq->queue_attribute = std::max(attribute, QUEUE_ATTRIBUTE_SIMPLE);
    lreq->QueueByte = list->QueueByte;
    memcpy(lreq->cdb, list->Cdb, sizeof(lreq->cdb));
    set_range(lreq, 0, 0);
    return lreq;
}

bool parse_into(logical_request *lreq, CommandList_struct *list)
{
    if (!take_host_sg_list(lreq))
        return false;
    const bool decoded = addresses_volume(list) ? parse_for_volume(lreq, list)
                                                : decode_other_address(lreq, list) && sanity_check_sg(lreq);
    return decoded && host_data_is_sound(lreq);
}

}  // namespace

bool is_read_or_write(const CommandList_struct *list)
{
    return addresses_volume(list) && command_for(list->Cdb[0]) != BMIC_SCSI_OP;
}

logical_request *parse_ciss_request(listbuff *record)
{
    assert_task_context();
    record->error_info = {};
    record->error_data_flags = 0;
    record->answered_by_parser = skipped_for_a_test(record);
    if (record->answered_by_parser)
        return nullptr;

    logical_request *lreq = new_host_request(record);
    if (parse_into(lreq, record->command))
        return lreq;
    free_logical_request(lreq);
    return nullptr;
}

}  // namespace tarvo
