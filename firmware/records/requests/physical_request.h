// The physical request: one command to one device.
#pragma once
#include "firmware/records/requests/logical_request.h"

namespace tarvo {

struct xrram_desc;

// Values of preq_struct::originator_code.
enum preq_originator : u8 {
    ORIG_HOST_IO = 0,
    ORIG_PASS_THROUGH = 1,
    ORIG_TRANSFER = 2,
    ORIG_INTERNAL_COMMAND = 3,
    ORIG_ICL_COMPLETION = 4,
    ORIG_RAPID_PARITY_INIT = 5,
};

// Values of preq_struct::operation_type.
enum preq_operation : u8 {
    DISK_OPERATION = 0,
    HOST_BUFFER_OPERATION = 1,
    ZERO_CHECK_OPERATION = 2,
    ZERO_CHECK_OPERATION_FIND_MM = 3,
    RECOVER_OPERATION = 4,
    RECOVER_OPERATION_POTENTIAL = 5,
};

// Values of preq_struct::request_type.
enum preq_type : u8 {
    PREQ_TYPE_SCSI = 0,
    PREQ_TYPE_SMP = 1,
    PREQ_TYPE_ATA_PASSTHRU = 2,
    PREQ_TYPE_ADAPTER = 3,
};

// Values of pal_phy_req::RequestType.
enum pal_request_type : u32 {
    PAL_REQ_TYPE_SAS = 1,
    PAL_REQ_TYPE_SMP = 2,
    PAL_REQ_TYPE_ADAPTER = 4,
    PAL_REQ_TYPE_ATA_PASSTHRU = 8,
};

// Values of preq_struct::priority.
enum smgr_priority : u8 {
    SMGR_PRIORITY_NONE = 0,
    SMGR_PRIORITY_HIGHEST = 1,
    SMGR_PRIORITY_LOWEST = 15,
};

// Values of preq_struct::iop_error: how the port layer saw the command end.
enum iop_code : u8 {
    IOP_GOOD = 0x00,
    IOP_ABORTED = 0x02,      // also: the device was pulled
    IOP_SCSI_STATUS = 0x04,  // see iop_scsi_status and the sense data
    IOP_SELECTION_TIMEOUT = 0x0A,
    IOP_COMMAND_TIMEOUT = 0x0B,
    IOP_BUS_RESET = 0x0E,
    IOP_PARITY_ERROR = 0x0F,
    IOP_AUTOSENSE_FAILED = 0x10,
    IOP_DATA_OVERRUN = 0x12,
    IOP_UNEXPECTED_BUS_FREE = 0x13,
    IOP_SEQUENCE_FAILURE = 0x14,
    IOP_DEVICE_RESET = 0x17,
    IOP_DATA_UNDERRUN = 0x22,  // see iop_residual
    IOP_TERMINATED = 0x27,
    IOP_UNSOLICITED_ABORT = 0x2E,
    IOP_NO_CONNECTION = 0x30,
    IOP_ADAPTER_FAILED = 0x31,
    IOP_NOT_SENT = 0xFF,
};

// Bits of preq_struct::pool_flags.
using preq_pool_flags = flag_set<struct preq_pool_flags_tag, u8>;
constexpr preq_pool_flags PREQ_PAIRED{0x01};  // belongs to a logical request, and never returns to the free list
constexpr preq_pool_flags PREQ_START_TIME_VALID{0x02};  // the statistics or the log want its latency

// Bits of preq_struct::queue_flags: where the request counts in its drive's `pdd` while it is outstanding.
using preq_queue_flags = flag_set<struct preq_queue_flags_tag, u8>;
constexpr preq_queue_flags PREQ_IN_HUGE_OUTSTANDING{0x01};
constexpr preq_queue_flags PREQ_IN_ENDLESS_OUTSTANDING{0x02};
constexpr preq_queue_flags PREQ_IN_DOWNLOADS_OUTSTANDING{0x04};

// Bits of preq_struct::abort_on_timeout.
using preq_timeout_flags = flag_set<struct preq_timeout_flags_tag, u8>;
constexpr preq_timeout_flags PREQ_TIMED_OUT{0x01};
constexpr preq_timeout_flags PREQ_ABORT_WANTED{0x02};

// Bits of transfer_description::flags.
using xfer_flags = flag_set<struct xfer_flags_tag, u32>;
constexpr xfer_flags XFER_WRITE{0x0001};
constexpr xfer_flags XFER_READ{0x0002};
constexpr xfer_flags XFER_CONTROLLER_BUFFER{0x0004};  // the Error task doesn't retry these
constexpr xfer_flags XFER_READ_TO_BUFFER = XFER_READ | XFER_CONTROLLER_BUFFER;
constexpr xfer_flags XFER_STAGING_COPY{0x8000};  // after the XORs, element 2 is copied to the host

// transfer_description::host_sg_flags when every element names host memory.
constexpr u64 ALL_HOST_ELEMENTS = ~u64{0};

// preq_struct::xor_multiply_count once its moves have been started.
constexpr u8 XOR_MOVES_STARTED = 255;

// preq_struct::timed_stamp of a request whose latency isn't watched.
constexpr u32 NOT_TIMED = ~u32{0};

// The part that the port layer and the port drivers see.
struct pal_phy_req {
    pal_root *PALRootPtr;
    pal_request_type RequestType;
    preq_struct *UserCmdPtr;
    u64 Handle;
    u16 PLErr;
    u64 WrappedHandle;          // the virtual root's handle, while a child root has the request
    preq_struct *NextFinished;  // in the port driver's list of requests to hand back
    u8 VXEER_detail[2];
};

// The elements that don't fit in a request. They follow this header in one heap block.
struct sg_overflow {
    shared<u32> other_users;  // copies of the request that share the block

    sg_element *elements() { return reinterpret_cast<sg_element *>(this + 1); }
};

struct transfer_description {
    u16 parity_buffer_offset;  // in blocks
    u32 buffer_size;           // in blocks
    xrram_desc *buffer_index;  // freed when the request completes
    xrram_desc *datum_staging_buffer_index;
    u32 sg_offset;  // where in the host's data it begins, in bytes
    sg_overflow *sg_ptr;
    void *PAL_sg_ptr;  // room in SHRAM for the port driver's form of sg_ptr
    u32 bytes_to_transfer;
    u64 host_sg_flags;  // bit n: element n names host memory
    xfer_flags flags;
    u32 sg_count;  // of the drive's data only: XOR and copy targets are elements beyond it
    sg_element sg[INLINE_SG_ELEMENTS];

    sg_element &element(unsigned index)
    {
        return index < INLINE_SG_ELEMENTS ? sg[index] : sg_ptr->elements()[index - INLINE_SG_ELEMENTS];
    }
};

constexpr unsigned PREQ_SENSE_BYTES = 56;

// The names are those of fixed-format sense. get_sense_info reads either format.
struct preq_sense {
    u8 iop_sense_byte_0;
    u8 iop_sense_byte_1;
    u8 iop_sense_key;
    u8 iop_info_dword[4];
    u8 iop_sense_addl_length;
    u8 iop_sense_reserved[4];
    u8 iop_sense_code;
    u8 iop_sense_qual;
    u8 iop_sense_fru_code;
    u8 iop_sense_bit_pointer;
    u8 iop_sense_field_pointer;
    u8 iop_sense_product_unique;
    u8 iop_sense_align[38];

    u8 *bytes() { return &iop_sense_byte_0; }
    const u8 *bytes() const { return &iop_sense_byte_0; }
};
static_assert(sizeof(preq_sense) == PREQ_SENSE_BYTES);

// Owned by the path that holds it. It comes from the pool with whatever sanitize_physical doesn't clear.
struct preq_struct {
    u32 start_time;       // on the fine timer
    u32 failed_after;     // how long its drive took for the latest error
    u32 readable_blocks;  // how many of its first blocks the drive has been found to read
    preq_pool_flags pool_flags;
    bool is_free;  // under the pool's lock
    u8 bus_resets_occurred;
    preq_queue_flags queue_flags;
    preq_timeout_flags abort_on_timeout;

    // copy_physical_request copies from here to `sense`.
    preq_originator originator_code;
    preq_operation operation_type;
    u8 drive;         // the member that the mapping chose
    u8 parity_drive;  // the same as `drive` in a parity write
    request_status driver_status;
    u8 cdb_length;
    u8 iop_scsi_status;  // the SCSI status byte
    preq_type request_type;
    logical_request *logical;    // may be null
    shared<u32> sequence_count;  // members of the sequence that it heads which haven't completed
    u16 actual_drive;            // the device that it is sent to
    u8 unlock_count;             // holds that its stripe lock starts with
    u8 q_type;
    u8 path;
    u8 bus_id;
    u8 stripe_operation;  // 0 only waits for overlapping locks, anything else takes one
    u8 reject_code;
    uintptr_t iop;
    pal_phy_req PALPhyReq;
    preq_struct *next_request;  // in a chain that is scheduled together
    preq_struct *sequence;      // the request that waits for it, or itself: see has_stripe_hold
    u8 cdb[16];
    smgr_priority priority;
    u8 parity_group_number;
    u16 stripe_lock_id;
    u64 stripe;
    u32 stripe_length;
    dma_status wcxc_transfer_status;
    u64 block;
    u64 parity_buffer_address;
    u8 xor_read;  // its data is XORed into parity_buffer_address when it arrives
    u16 scsi_lun;
    u8 unrotated_drive_index;
    u8 xor_multiply_count;  // element 0 is XORed into this many elements after it
    transfer_description physical_transfer;
    u8 msix_vector;
    u8 host_direct_flag;  // the port driver must map its buffers
    u8 retry_count;
    u8 reset_count;
    u8 recover_retry_count;
    iop_code iop_error;
    u32 iop_residual;
    u32 timeout_value;  // in seconds; set by an originator that has its own, else as it is sent
    preq_sense sense;

    // The lists that it can be on.
    preq_struct *elevator_down;
    preq_struct *next_stripe;
    preq_struct *next_free;  // also forward in the list of requests that wait for DMA
    preq_struct *prev_dma_wait;
    preq_struct *next_complete;
    preq_struct *next_recover;
    preq_struct *timed_prev;
    preq_struct *timed_next;
    u32 timed_stamp;
    preq_struct *prev_outst;
    preq_struct *next_outst;
    u32 timeout_expiry;  // in the count of one_sec_tick
    physical_routine timeout_handler;
};

// The part from originator_code to the end of `sense`.
constexpr size_t PREQ_COMMAND_OFFSET = offsetof(preq_struct, originator_code);
constexpr size_t PREQ_COMMAND_BYTES = offsetof(preq_struct, sense) + sizeof(preq_sense) - PREQ_COMMAND_OFFSET;

// The RT_* bits of the request's logical request, or no bits when it has none.
inline lreq_type logical_type_of(const preq_struct *preq)
{
    return preq->logical ? preq->logical->request_type.get() : lreq_type{};
}

// Whether one hold of its operation's stripe lock is its own, which it drops when it ends. No request waits for it
// then.
inline bool has_stripe_hold(const preq_struct *preq)
{
    return preq->sequence == preq;
}

inline void set_stripe_hold(preq_struct *preq, bool has_one)
{
    preq->sequence = has_one ? preq : nullptr;
}

// READ (10) or (16), and WRITE (10) or (16).
bool is_read_command(const preq_struct *preq);
bool is_write_command(const preq_struct *preq);

// Copies the command, its transfer and its outcome, but neither the pool's fields nor any list link. A copy that
// will be freed needs share_physical_sg as well.
void copy_physical_request(preq_struct *to, const preq_struct *from);

}  // namespace tarvo
