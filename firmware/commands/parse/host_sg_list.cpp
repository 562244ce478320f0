// A host command's scatter-gather list: gathering it from its chains, and checking it.
#include "firmware/commands/parse/host_sg_list.h"

#include <algorithm>
#include <span>

#include "driver/entry_points.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/commands/bmic/bmic.h"
#include "firmware/commands/bmic/management_processor/periodic_sampling.h"
#include "firmware/commands/parse/ciss_transport.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/parse/stand_in.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/sampling_state.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {
namespace {

bool refuse_list(const logical_request *lreq, const char *why)
{
    BuildInvalidCISSCmdInfo(why, lreq->host.parent, offsetof(CommandList_struct, SgList), 0, 0);
    return false;
}

std::span<const sg_element> elements_of(const logical_request *lreq)
{
    return {lreq->sg, lreq->sg_count};
}

u64 list_bytes(const logical_request *lreq)
{
    u64 bytes = 0;
    for (const sg_element &element : elements_of(lreq))
        bytes += element.length;
    return bytes;
}

// ---- Gathering

bool fetch_elements(sg_element *to, u64 host_address, u32 count)
{
    const u32 bytes = count * sizeof(sg_element);
    return is_host_memory(host_address, bytes) &&
           HAL_API_Bridge_HostXfer(0, to, bytes_at(host_address), bytes) == HAL_OK;
}

// Memory comes back as other requests end, and some of those wait for a dispatch round.
sg_element *alloc_list(u32 count)
{
    void *list = nullptr;
    const auto allocated = [&] {
        list = __mem_alloc(MEM_LPRAM, MEM_NO_WAIT, count * sizeof(sg_element));
        return list != nullptr;
    };
    const intake_pause kernel_is_short_of_memory;
    wait_without_limit(allocated, dispatch_ready_logicals);
    return static_cast<sg_element *>(list);
}

// Fetches each chained list over the element that points to it. Returns the final number of elements, or 0.
u32 follow_chains(const logical_request *lreq, sg_element *list, u32 count, u32 chained)
{
    while (chained > 0) {
        const sg_element chain = list[count - 1];
        const u32 fetched = chain.length / sizeof(sg_element);
        if (!(chain.flags & CISS_SG_CHAIN) || fetched == 0)
            return refuse_list(lreq, "Missing SG chain ptr");
        if (fetched > chained)
            return refuse_list(lreq, "SG chain exceeds sg_total");
        if (!fetch_elements(&list[count - 1], chain.address, fetched))
            return refuse_list(lreq, "Chained SGL fetch error");
        count += fetched - 1;
        chained -= fetched;
    }
    return count;
}

// Gathers the list into `copy`, which has room for all of it. Returns its number of elements, or 0.
u32 gather_into(const logical_request *lreq, sg_element *copy)
{
    const listbuff *record = lreq->host.parent;
    const CommandList_struct *list = record->command;
    const u32 in_record = std::min<u32>(list->SgInList, CISS_MAX_SG_IN_LIST);
    const u32 behind_record = list->SgInList - in_record;

    std::copy_n(list->SgList, in_record, copy);
    if (behind_record && !fetch_elements(copy + in_record, record->host_address + sizeof(*list), behind_record))
        return refuse_list(lreq, "Contig SG fetch error");
    return follow_chains(lreq, copy, list->SgInList, list->sg_total - list->SgInList);
}

bool take_long_list(logical_request *lreq, CommandList_struct *list)
{
    sg_element *copy = alloc_list(list->sg_total);
    lreq->sg_count = gather_into(lreq, copy);
    if (lreq->sg_count > CISS_MAX_SG_IN_LIST) {
        lreq->sg = copy;
        lreq->flags |= LREQ_SG_ALLOCATED;
        return true;
    }
    std::copy_n(copy, lreq->sg_count, list->SgList);
    __mem_free(MEM_LPRAM, copy);
    return lreq->sg_count != 0;
}

bool take_list(logical_request *lreq, CommandList_struct *list)
{
    const u32 in_list = list->SgInList;
    const u32 total = list->sg_total;
    lreq->sg = list->SgList;
    lreq->sg_count = 0;

    if (in_list > total || total > CISS_MAX_SG_TOTAL || (in_list == 0 && total > 0)) {
        BuildInvalidCISSCmdInfo("Invalid SG total", lreq->host.parent, offsetof(CommandList_struct, sg_total),
                                sizeof(list->sg_total), total);
        return false;
    }

    // The total counts the element that a chain overwrites, so one more than the record holds still fits.
    if (in_list > CISS_MAX_SG_IN_LIST || total > CISS_MAX_SG_IN_LIST + 1)
        return take_long_list(lreq, list);
    lreq->sg_count = follow_chains(lreq, list->SgList, in_list, total - in_list);
    return lreq->sg_count != 0 || total == 0;
}

// ---- Checking

bool refuse_size(const logical_request *lreq)
{
    refuse_list(lreq, "SGL size inconsistent with CDB blocks");
    UART_Print(0, "(Bad Command lreq_ptr=0x%08lx, block_count=0x%X, sum_sg_byte_count=0x%lX)\n", address_of(lreq),
               lreq->block_count, list_bytes(lreq));
    return false;
}

// A VERIFY names blocks and moves none, and the extended forms say nothing of their data.
bool list_is_unchecked(u8 opcode)
{
    return opcode == SCSI_VERIFY_10 || opcode == SCSI_VERIFY_12 || opcode == SCSI_VERIFY_16 ||
           opcode == CISS_BMIC_EXT_READ || opcode == CISS_BMIC_EXT_WRITE;
}

bool needs_data(const u8 *cdb)
{
    const u8 opcode = cdb[6];
    return (cdb[0] == CISS_BMIC_READ || cdb[0] == CISS_BMIC_WRITE) && bmic_get_data_direction(opcode) != BMIC_NO_DATA &&
           opcode != BMIC_DIAGS_PASS_THRU;
}

}  // namespace

bool take_host_sg_list(logical_request *lreq)
{
    assert_task_context();
    const listbuff *record = lreq->host.parent;
    if (record == ps.obel_cmd_parent && !obel_command_keeps_to_window(record->command))
        return refuse_list(lreq, "Invalid SG address");
    if (!take_list(lreq, record->command))
        return false;
    if (lreq->sg_count != 0)
        lreq->sg[lreq->sg_count - 1].flags = 0;

    for (const sg_element &element : elements_of(lreq)) {
        if (element.flags & CISS_SG_CHAIN)
            return refuse_list(lreq, "Unexpected SG chain ptr");
        if (element.length != 0 && element.address != BIT_BUCKET_ADDRESS &&
            !is_host_memory(element.address, element.length))
            return refuse_list(lreq, "Invalid SG address");
    }
    return true;
}

bool sg_list_holds_blocks(logical_request *lreq)
{
    return list_bytes(lreq) >= u64{lreq->block_count} * BLOCK_BYTES || refuse_size(lreq);
}

bool sanity_check_sg(logical_request *lreq)
{
    const u8 *cdb = lreq->cdb;
    if (list_is_unchecked(cdb[0]))
        return true;

    for (u32 i = 1; i < lreq->sg_count; i++) {
        if (lreq->sg[i].length == 0) {
            refuse_list(lreq, "Unexpected zero-length SG");
            UART_Print(0, "  Opcode: %02X, BMIC_Cmd: %02X\n", cdb[0], cdb[6]);
            return false;
        }
    }

    const u64 bytes = list_bytes(lreq);
    const bool moves_blocks = (lreq->request_type & RT_READ_WRITE) && lreq->block_count != 0;
    if (moves_blocks && bytes != u64{lreq->block_count} * BLOCK_BYTES)
        return refuse_size(lreq);

    if (bytes == 0 && needs_data(cdb)) {
        refuse_list(lreq, "transfer size is 0");
        UART_Print(0, "(Bad Command lreq_ptr=0x%08lx, BMIC=0x%02X, block_count=0x%X, sum_sg_byte_count=0x%lX)\n",
                   address_of(lreq), cdb[6], lreq->block_count, bytes);
        return false;
    }
    return true;
}

}  // namespace tarvo
