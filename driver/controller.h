// The driver's record of a PCI function that it has claimed, and the state of the module as a whole.
#pragma once
#include "driver/device_table.h"
#include "driver/entry_points.h"
#include "platform/scsi.h"
#include "platform/wait.h"

namespace tarvo {

constexpr char DRIVER_NAME[] = "tarvo";
constexpr char DRIVER_TITLE[] = "QV TARVO Driver (v5.5.0.46-1OEM)";
constexpr char DRIVER_VERSION[] = "5.5.0.46-1OEM";
constexpr u32 DRIVER_MAJOR_VERSION = 5;
constexpr char PRODUCT_NAME[] = "T48ax";

constexpr u32 BOARD_CONTROLLER = make_board_id(0xF1A7, 0x3381);
constexpr u32 BOARD_AHCI_4_PORTS = make_board_id(0xF1A8, 0x009D);
constexpr u32 BOARD_AHCI_6_PORTS = make_board_id(0xF1A8, 0x009C);
constexpr u32 BOARD_AHCI_8_PORTS = make_board_id(0xF1A8, 0x00C0);

// A board has at most one function of each kind.
enum registry_slot : u32 { SLOT_CONTROLLER, SLOT_AHCI_4_PORTS, SLOT_AHCI_6_PORTS, SLOT_AHCI_8_PORTS, REGISTRY_SLOTS };

constexpr unsigned MAX_VECTORS = 24;
constexpr unsigned MAX_COMMANDS = 256;
constexpr unsigned POOL_COMMANDS = MAX_COMMANDS - 4;  // what the mid-layer may have outstanding
constexpr unsigned FIRMWARE_REVISION_CHARS = 5;

enum class interrupt_mode { legacy, msi, msix };

// Its address is the cookie of the interrupt.
struct interrupt_vector {
    ctlr_info *h;
    u8 index;
    unsigned irq;
    irq_handler_t handler;  // null unless the interrupt is requested
};

struct host_command;

struct ctlr_info {
    registry_slot ctlr;
    char devname[20];
    u32 board_id;

    // The PCI function. Each of these says what is held, so that one routine can give back any part of it.
    pci_dev *pdev;
    bool enabled;
    bool regions_held;
    void *mapping;
    void *vaddr;
    u64 paddr;
    interrupt_mode mode;
    unsigned vector_count;
    interrupt_vector vectors[MAX_VECTORS];

    // An AHCI function's port driver.
    shared<pal_root *> virtual_pal_root;
    shared<adapter_isr> isr;

    // Only the disk adapter, the function that has started the firmware, has the rest.
    ciss_cfg_tbl cfgtable;
    Scsi_Host *scsi_host;
    bool scsi_host_added;
    host_command *cmd_pool;
    dma_addr_t cmd_pool_bus_address;

    // The controller lock guards what follows. The firmware is never entered with it held.
    alignas(64) spinlock_t lock;
    u64 cmd_pool_bits[div_round_up(POOL_COMMANDS, 64u)];
    host_command *waited_commands;  // those outside the pool that the firmware holds
    int commands_outstanding;
    int max_outstanding;
    unsigned passthru_count;
    char firmware_revision[FIRMWARE_REVISION_CHARS];  // all zero until the controller has answered
    device_table tarvo_scsi;
    u32 updates_asked_for;
    u32 updates_done;  // they take place in the order of asking

    wait_queue_head_t scan_wait_queue;
};

extern ctlr_info *tarvo_hba[REGISTRY_SLOTS];
extern shared<ctlr_info *> disk_h_ptr;

// From just before the firmware starts until it has been stopped. Interrupts are passed on only meanwhile.
extern shared<u32> raid_application_loaded;

inline ctlr_info *controller_of(const Scsi_Host *host)
{
    return static_cast<ctlr_info *>(host->hostdata);
}

// Keeps the firmware's memory in place for its scope, unless the firmware is already shutting down. Whoever enters
// the firmware on a thread of the host holds one, and doesn't wait for the firmware meanwhile.
class firmware_access {
public:
    firmware_access();
    ~firmware_access();
    firmware_access(const firmware_access &) = delete;

    explicit operator bool() const { return granted_; }

private:
    bool granted_;
};

// After raid_shutting_down has been set.
void wait_for_firmware_accesses();

// Null, after a message, for a function that the driver doesn't serve, and without memory.
ctlr_info *alloc_hba_structure(pci_dev *pdev);
void free_hba_structure(ctlr_info *h);

}  // namespace tarvo
