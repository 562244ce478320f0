// The console's displays of requests and their pools.
#include "firmware/records/requests/request_dump.h"

#include <algorithm>
#include <cstdio>

#include "firmware/base/wire.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "platform/memory.h"

namespace tarvo {

namespace {

constexpr unsigned MAX_ELEMENTS_SHOWN = 128;

// The displays look at requests that belong to others, or to nobody. They work on copies, which may be caught half
// changed but then stay as they are.
template <typename Request>
struct snapshot {
    explicit snapshot(const Request *from) : live(from) { probe_kernel_read(&copy, address_of(from), sizeof copy); }

    const Request *operator->() const { return &copy; }
    u64 address() const { return address_of(live); }

    const Request *live;
    Request copy{};
};

// Keeps a pool's free list still, except after a lock-up, when the lock's holder may never come back.
template <typename Display>
void with_free_list(OS_SpinLock &lock, Display display)
{
    if (current_lockup_code != 0) {
        display();
        return;
    }
    spin_guard guard(lock);
    display();
}

// ---- Logical requests

void print_element(const char *list, unsigned index, const sg_element &element)
{
    UART_Print(0, "   %s[%d]: Address -- 0x%x%08x, Count -- %u\n", list, index, static_cast<u32>(element.address >> 32),
               static_cast<u32>(element.address), element.length);
}

using logical_snapshot = snapshot<logical_request>;

bool has_embedded_list(const logical_snapshot &lreq)
{
    return lreq->sg == lreq.live->simple_array;
}

// Empty when the list is gone.
sg_element element_in_use(const logical_snapshot &lreq, unsigned index)
{
    sg_element element{};
    probe_kernel_read(&element, address_of(lreq->sg) + index * sizeof element, sizeof element);
    return element;
}

void print_list(const logical_snapshot &lreq)
{
    UART_Print(0, "  SG Pointers: sg 0x%08lX simple_array 0x%08lX\n", address_of(lreq->sg),
               address_of(lreq.live->simple_array));
    UART_Print(0, "  SG Count: %u\n", lreq->sg_count);

    for (unsigned i = 0; i < std::min(lreq->sg_count, MAX_ELEMENTS_SHOWN); i++) {
        const sg_element *embedded = i < INLINE_SG_ELEMENTS ? &lreq->simple_array[i] : nullptr;
        if (embedded)
            print_element("simple_array", i, *embedded);
        if (!lreq->sg)
            continue;

        const sg_element used = element_in_use(lreq, i);
        if (!embedded || used.address != embedded->address || used.length != embedded->length)
            print_element("sg", i, used);
    }
}

const char *kind_of_list(const logical_snapshot &lreq)
{
    if (has_embedded_list(lreq))
        return "(Simple)";
    return lreq->sg_count <= INLINE_SG_ELEMENTS ? "(Host)" : "(Allocated)";
}

void print_logical_line(unsigned index, const logical_snapshot &lreq)
{
    const dma_status &dma = lreq->wcxc_transfer_status;
    UART_Print(0, "%4u %08lx %4u U%02u %08lx %08X %08lx %02X", index, lreq.address(),
               logical_request_is_free(lreq.live), lreq->unit, address_of(lreq->physical),
               lreq->request_type.get().bits, address_of(lreq->host.parent), lreq->command);
    UART_Print(0, " %016lX %08X %04X  %04X %04X  %02X   %02X ", lreq->block, lreq->block_count,
               lreq->physical_count.get(), dma.flags.get(), dma.sequence_count.get(), lreq->status.get().bits,
               lreq->flags.bits);
    if (lreq->sg)
        UART_Print(0, " %08lx %s", address_of(lreq->sg), kind_of_list(lreq));
    UART_Print(0, "\n");
}

// ---- Physical requests

constexpr int NAME_COLUMN = 27;

PRINTF_LIKE(2, 3) void show(const char *name, const char *format, ...)
{
    char value[64];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(value, sizeof value, format, arguments);
    va_end(arguments);

    const int padding = std::max(NAME_COLUMN - static_cast<int>(__builtin_strlen(name)) - 1, 1);
    UART_Print(0, "%s:%*s%s\n", name, padding, "", value);
}

#define SHOW_NUMBER(record, field) show(#field, "%lu", static_cast<u64>((record).field))
#define SHOW_BITS(record, field) show(#field, "0x%lX", static_cast<u64>((record).field))
#define SHOW_POINTER(record, field) show(#field, "%p", reinterpret_cast<const void *>((record).field))

struct named_value {
    u32 value;
    const char *name;
};

void show_named(const char *field, u32 value, std::initializer_list<named_value> names)
{
    const auto *found = std::ranges::find(names, value, &named_value::value);
    show(field, "%s (0x%X)", found != names.end() ? found->name : "Unknown", value);
}

// clang-format off
#define NAMED(constant) {constant, #constant}
// clang-format on

void print_firmware_fields(const preq_struct &preq)
{
    show_named("originator_code", preq.originator_code,
               {NAMED(ORIG_HOST_IO), NAMED(ORIG_PASS_THROUGH), NAMED(ORIG_TRANSFER), NAMED(ORIG_INTERNAL_COMMAND),
                NAMED(ORIG_ICL_COMPLETION)});
    show_named("operation_type", preq.operation_type,
               {NAMED(DISK_OPERATION), NAMED(HOST_BUFFER_OPERATION), NAMED(ZERO_CHECK_OPERATION),
                NAMED(ZERO_CHECK_OPERATION_FIND_MM), NAMED(RECOVER_OPERATION), NAMED(RECOVER_OPERATION_POTENTIAL)});
    SHOW_POINTER(preq, logical);
    SHOW_NUMBER(preq, drive);
    SHOW_NUMBER(preq, parity_drive);
    SHOW_NUMBER(preq, parity_group_number);
    SHOW_NUMBER(preq, unrotated_drive_index);
    SHOW_NUMBER(preq, block);
    SHOW_NUMBER(preq, stripe);
    SHOW_NUMBER(preq, stripe_length);
    SHOW_NUMBER(preq, stripe_operation);
    SHOW_NUMBER(preq, unlock_count);
    SHOW_POINTER(preq, next_request);
    SHOW_POINTER(preq, sequence);
    SHOW_NUMBER(preq, sequence_count);
    SHOW_BITS(preq, parity_buffer_address);
    SHOW_NUMBER(preq, xor_read);
    SHOW_NUMBER(preq, xor_multiply_count);
    show("queue_flags", "0x%X", preq.queue_flags.bits);
    SHOW_NUMBER(preq, reject_code);
    SHOW_NUMBER(preq, bus_resets_occurred);
    show("abort_on_timeout", "0x%X", preq.abort_on_timeout.bits);
}

void print_dma_record(u64 address, const dma_status &dma)
{
    UART_Print(0, "wcxc_transfer_status (0x%lx)\n", address);
    show("  status", "0x%X%s", dma.status.get(), dma.status & DMA_NON_FATAL_ERROR ? " NON_FATAL_ERROR" : "");
    show("  flags", "0x%X%s%s", dma.flags.get(), dma.flags & CACHE_DMA_WAIT ? " CACHE_DMA_WAIT" : "",
         dma.flags & CACHE_DMA_NO_WAIT ? " CACHE_DMA_NO_WAIT" : "");
    show("  sequence_count", "%u", dma.sequence_count.get());
    show("  callback", "%p", reinterpret_cast<void *>(dma.callback));
    show("  callback_sub", "%p", reinterpret_cast<void *>(dma.callback_sub));
    show("  dma_sequence_request", "%p", dma.dma_sequence_request);
    show("  offset_to_first_mismatch", "%u", dma.offset_to_first_mismatch);
    show("  sequence_num", "0x%X", dma.sequence_num);
}

void print_links(const preq_struct &preq)
{
    SHOW_POINTER(preq, elevator_down);
    SHOW_POINTER(preq, next_stripe);
    SHOW_POINTER(preq, next_free);
    SHOW_POINTER(preq, prev_outst);
    SHOW_POINTER(preq, next_outst);
    SHOW_POINTER(preq, next_complete);
    SHOW_POINTER(preq, next_recover);
}

void print_command(const preq_struct &preq)
{
    SHOW_NUMBER(preq, actual_drive);
    SHOW_NUMBER(preq, path);
    SHOW_NUMBER(preq, bus_id);
    SHOW_NUMBER(preq, scsi_lun);
    SHOW_BITS(preq, request_type);
    SHOW_NUMBER(preq, q_type);
    show_named("priority", preq.priority,
               {NAMED(SMGR_PRIORITY_NONE), NAMED(SMGR_PRIORITY_HIGHEST), NAMED(SMGR_PRIORITY_LOWEST)});
    SHOW_BITS(preq, iop);
    SHOW_NUMBER(preq, msix_vector);
    SHOW_NUMBER(preq, cdb_length);
    print_raw("cdb", preq.cdb, sizeof preq.cdb);
}

void print_transfer(const transfer_description &transfer)
{
    SHOW_NUMBER(transfer, bytes_to_transfer);
    SHOW_NUMBER(transfer, buffer_size);
    SHOW_POINTER(transfer, buffer_index);
    SHOW_POINTER(transfer, datum_staging_buffer_index);
    SHOW_NUMBER(transfer, parity_buffer_offset);
    show("flags", "0x%X", transfer.flags.bits);
    SHOW_BITS(transfer, host_sg_flags);
    SHOW_NUMBER(transfer, sg_offset);
    SHOW_POINTER(transfer, sg_ptr);
    SHOW_POINTER(transfer, PAL_sg_ptr);
    SHOW_NUMBER(transfer, sg_count);
    for (unsigned i = 0; i < std::min(transfer.sg_count, INLINE_SG_ELEMENTS); i++)
        print_element("sg", i, transfer.sg[i]);
}

void print_outcome(const preq_struct &preq)
{
    show("driver_status", "0x%X (%s)", preq.driver_status.bits,
         status_failed(preq.driver_status) ? "failed" : "completed");
    SHOW_BITS(preq, iop_error);
    SHOW_BITS(preq, iop_scsi_status);
    SHOW_NUMBER(preq, iop_residual);
    SHOW_NUMBER(preq, retry_count);
    SHOW_NUMBER(preq, reset_count);
    SHOW_NUMBER(preq, recover_retry_count);
    SHOW_NUMBER(preq, timeout_value);
    SHOW_BITS(preq.sense, iop_sense_key);
    SHOW_BITS(preq.sense, iop_sense_code);
    SHOW_BITS(preq.sense, iop_sense_qual);
    print_raw("sense data", preq.sense.bytes(), sizeof preq.sense);
}

void print_port_part(const pal_phy_req &port)
{
    SHOW_POINTER(port, PALRootPtr);
    show_named("RequestType", port.RequestType,
               {NAMED(PAL_REQ_TYPE_SAS), NAMED(PAL_REQ_TYPE_SMP), NAMED(PAL_REQ_TYPE_ADAPTER),
                NAMED(PAL_REQ_TYPE_ATA_PASSTHRU)});
    SHOW_POINTER(port, UserCmdPtr);
    SHOW_BITS(port, Handle);
    SHOW_BITS(port, PLErr);
}

void print_physical_line(unsigned index, const snapshot<preq_struct> &preq)
{
    const dma_status &dma = preq->wcxc_transfer_status;
    UART_Print(0, "%4u %08lx %4u %08lx D%03u  %02X %08X %04X  %02X  %02X   %08X   ", index, preq.address(),
               preq->is_free ? physical_request_is_free(preq.live) : 0, address_of(preq->logical), preq->actual_drive,
               preq->cdb[0], load_be32(preq->cdb + 2), load_be16(preq->cdb + 7), preq->reject_code,
               preq->driver_status.bits, preq->start_time);
    UART_Print(0, "%04X %04X  %04X  %08lx %08lx %08lx %08lx %-2u %-2u %02X\n", dma.flags.get(),
               dma.sequence_count.get(), dma.status.get(), reinterpret_cast<uintptr_t>(dma.callback),
               reinterpret_cast<uintptr_t>(dma.callback_sub), address_of(preq->next_free), address_of(preq->sequence),
               preq->physical_transfer.host_sg_flags != 0, preq->physical_transfer.flags.has(XFER_WRITE),
               preq->xor_multiply_count);
}

}  // namespace

void print_logical_request(const logical_request *live)
{
    const snapshot request(live);
    UART_Print(0, "Logical request %p\n", live);
    UART_Print(0, "  Unit: %d\n", request->unit);
    UART_Print(0, "  Command: %d\n", request->command);
    UART_Print(0, "  Status: %d\n", request->status.get().bits);
    UART_Print(0, "  Retry Count: %d\n", request->retry_count);
    UART_Print(0, "  fatal_phys_drive: %d\n", request->fatal_phys_drive.get());
    UART_Print(0, "  lreq_log_enabled: %d\n", request->lreq_log_enabled);
    UART_Print(0, "  wake_id: %d\n", request->wake_id.get());
    UART_Print(0, "  request_type: 0x%x\n", request->request_type.get().bits);
    UART_Print(0, "  parent: %p\n", request->host.parent);
    UART_Print(0, "  block: %lu\n", request->block);
    UART_Print(0, "  block_count: %u\n", request->block_count);
    UART_Print(0, "  physical_count: %u\n", request->physical_count.get());
    print_list(request);
    UART_Print(0, "  callback: %p\n", reinterpret_cast<void *>(request->callback));
    UART_Print(0, "  private: %p\n", request->private_data);
}

// Follows none of its pointers, so it is safe on a copy of any memory.
void print_physical_at(const char *title, u64 address, const preq_struct &preq)
{
    UART_Print(0, "%s\n", title);
    UART_Print(0, "Physical Request: 0x%lx\n", address);
    UART_Print(0, "----- Orlan FW (above PAL) specific fields -----\n");
    print_firmware_fields(preq);
    print_dma_record(address + offsetof(preq_struct, wcxc_transfer_status), preq.wcxc_transfer_status);
    print_links(preq);

    UART_Print(0, "----- Fields that are common to PAL and Orlan FW -----\n");
    print_command(preq);
    print_transfer(preq.physical_transfer);
    print_outcome(preq);
    UART_Print(0, "PALPhyReq (0x%lx)\n", address + offsetof(preq_struct, PALPhyReq));
    print_port_part(preq.PALPhyReq);
    SHOW_NUMBER(preq, start_time);
}

void print_physical(const char *title, const preq_struct *preq)
{
    print_physical_at(title, address_of(preq), snapshot(preq).copy);
}

void print_raw(const char *title, const u8 *bytes, unsigned count)
{
    constexpr unsigned LINE_BYTES = 8;
    constexpr unsigned GROUP_BYTES = 4;

    UART_Print(0, "%s:\n", title);
    for (unsigned shown = 1; shown <= count; shown++) {
        const bool ends_line = shown % LINE_BYTES == 0 || shown == count;
        UART_Print(0, " %02X%s", bytes[shown - 1], ends_line ? "\n" : shown % GROUP_BYTES == 0 ? " " : "");
    }
}

bool check_sg_data(const logical_request *live)
{
    const snapshot request(live);
    u64 bytes = 0;
    for (u32 i = 0; i < request->sg_count; i++)
        bytes += element_in_use(request, i).length;
    if (bytes == u64{request->block_count} * BLOCK_BYTES)
        return true;

    UART_Print(0, "%s() error LREQ=%p\n", __func__, live);
    print_logical_request(live);
    return false;
}

void check_logicals(bool only_free)
{
    int analyzed = 0, skipped = 0, errors = 0;
    with_free_list(IoPathVars.logical_pool_lock, [&] {
        for (unsigned i = 0; i < MAX_LOGICAL_REQUESTS && !cli_check_break_requested(); i++) {
            const snapshot request(logical_request_at(i));
            if (only_free && !request->is_free)
                continue;

            const bool list_is_there = request->sg && (!request->is_free || has_embedded_list(request));
            if (list_is_there && is_scsi_command(request->request_type)) {
                analyzed++;
                errors += !check_sg_data(request.live);
            } else {
                skipped++;
            }
        }
    });
    UART_Print(0, "Logicals Qualified (analyzed + skipped)=%i (%i + %i).  Errors=%i.\n", analyzed + skipped, analyzed,
               skipped, errors);
}

void show_logical_request_pool()
{
    constexpr int POINTER_COLUMN = 8;

    UART_Print(0, "Logical Request Pool (size=%u)\n", MAX_LOGICAL_REQUESTS);
    UART_Print(0, " Idx %-*s Free Vol %-*s ReqType  %-*s Op", POINTER_COLUMN, "Ptr", POINTER_COLUMN, "PReqPtr",
               POINTER_COLUMN, "CmdList");
    UART_Print(0, " L-Block          Count    PhysC DMAf DMAsc Stat Flg");
    UART_Print(0, " %-*s (Type)\n", POINTER_COLUMN, "SGDesc");

    with_free_list(IoPathVars.logical_pool_lock, [] {
        for (unsigned i = 0; i < MAX_LOGICAL_REQUESTS && !cli_check_break_requested(); i++)
            print_logical_line(i, snapshot(logical_request_at(i)));
        const u32 free = IoPathVars.free_logicals;
        UART_Print(0, "Allocated: %u\nFree: %u\n", MAX_LOGICAL_REQUESTS - free, free);
    });
}

void show_physical_request_pool()
{
    UART_Print(0, "Physical Request Pool (size=%u)\n", MAX_PHYSICAL_REQUESTS);
    UART_Print(0, " Idx Ptr      Free LReqPtr  Drive Op P-Block  Count Rej Stat StartTicks DMAf DMAsc DMAst"
                  " Callback Cb_sub   NextFree Sequence HA EE XM\n");

    unsigned allocated = 0, free = 0;
    with_free_list(IoPathVars.physical_pool_lock, [&] {
        for (unsigned i = 0; i < MAX_PHYSICAL_REQUESTS && !cli_check_break_requested(); i++) {
            const snapshot request(&physical_pool_start[i]);
            const bool never_used = request->is_free && !request->logical;
            if (never_used)
                continue;
            print_physical_line(i, request);
            (request->is_free ? free : allocated)++;
        }
    });
    UART_Print(0, "Allocated: %u\nFree: %u\n", allocated, free);
}

}  // namespace tarvo
