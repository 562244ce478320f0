// A scripted SAS port driver, for tests that have the module linked in.
//
// It stands beside the AHCI driver under the first root and speaks only the port-driver interface, so SATA disks in
// the rig's bays and SAS devices on the other phys work together. Make it and its devices before the rig, inside
// in_own_process: they must outlive it.
//
//     sas_disk disk;
//     sas_port port;
//     port.attach(disk, 2);    // found by discovery as drive 2
//     rig r({.disks = 2});
//     port.attach(other, 3);   // a hot plug
//
// Discovery refuses every expander and enclosure processor that it finds, so those are attached once the rig runs.
#pragma once
#include <deque>
#include <list>

#include "firmware/records/drives/pal_root.h"
#include "firmware/records/requests/physical_request.h"
#include "tests/support/sas_devices.h"

namespace tarvo::test {

class sas_port {
public:
    sas_port();

    // Any thread. A device that is attached a second time gets a second path, through its port 1. An expander has its
    // second uplink at its phy 1 then, and all behind it is reached through both.
    void attach(sas_device &device, unsigned controller_phy);
    void attach(sas_device &device, sas_expander &parent, unsigned phy);

    // Takes the device away with all that hangs on it, or only the link of one of its ports or to one expander.
    void detach(sas_device &device);
    void detach(sas_device &device, unsigned port);
    void detach(sas_device &device, const sas_expander &parent);

    // The expander says that it begins to configure itself, and later that it is done. Meanwhile no request gets past
    // it.
    void reconfigure(sas_expander &expander, u64 duration_ns);
    unsigned sent_while_cut_off = 0;

    // The device's index in the firmware's table, or PAL_NO_DEVICE.
    u32 index_of(const sas_device &device) const;

    // How the next resets of devices, and aborts of their task sets, end. Unless one is done, the device keeps its
    // commands.
    enum class reset_end {
        done,
        failed,      // which is reported a little later
        unanswered,  // nothing is reported
    };
    std::deque<reset_end> next_resets;

    // What the controller's own phys have counted, and what the firmware has asked of them. Under `interrupts_off`.
    link_counters counters[PAL_MAX_CTLR_PHYS];
    std::vector<pal_phy_setting> phy_settings;

private:
    struct link {
        sas_device *device;
        unsigned port;
        link *parent;  // null at the controller
        unsigned phy;
        pal_handle handle;
    };

    struct outstanding {
        pal_phy_req *request;
        std::optional<u64> due_ns;  // once it has been carried out; never, when it is lost
    };

    void take_over(pal_call_ins &calls);
    static bool joins_same_phys(const link &one, const link &other);
    void add(sas_device &device, link *parent, unsigned phy);
    void detach_where(const std::function<bool(const link &)> &goes);
    void remove(link &gone);
    void report_rate(const link &changed, u8 rate);
    void announce(const link &arrived, bool by_scan);
    link *find(pal_handle handle);

    void send(pal_phy_req *request);
    void serve();
    u64 carry_out(pal_phy_req *request);
    void give_back(pal_handle handle, iop_code iop_error, const pal_phy_req *only = nullptr);
    reset_end next_end();
    pal_status reset(pal_handle handle);
    void report_failed_resets();
    void broadcast(const sas_device &expander, u8 mode);
    void report_end_of_configuration();
    bool is_cut_off(pal_handle handle);

    std::list<link> links_;  // each after its parent
    std::deque<outstanding> outstanding_;
    std::vector<pal_handle> failed_resets_;
    std::map<const sas_device *, u64> configured_at_ns_;
    pal_handle next_handle_;
    pal_call_ins ahci_ = {};
    OS_Timer *timer_ = nullptr;
    bool running_ = false;
};

}  // namespace tarvo::test
