// The two ways in which the AHCI port driver is bound to a root, and the operations that it offers through it.
#include "firmware/ports/pal_ahci/ahci_binding.h"

#include "driver/entry_points.h"
#include "firmware/drives/hooks.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/ports/pal_ahci/ahci_adapter.h"
#include "firmware/ports/pal_ahci/ahci_link.h"
#include "firmware/ports/pal_ahci/ahci_queue.h"
#include "firmware/ports/pal_ahci/ahci_recovery.h"
#include "firmware/ports/pal_ahci/ahci_unsupported.h"

namespace tarvo {
namespace {

// A root that is bound directly is called by its index.

pal_status PAL_AHCI_ResetTarget(u8 root_index, pal_handle handle)
{
    return AhciResetTarget(&PALRoot[root_index], handle);
}

void PAL_AHCI_ShutdownAdapter(u8 root_index)
{
    AhciShutdownAdapter(&PALRoot[root_index]);
}

void PAL_AHCI_DisableAdapter(u8 root_index)
{
    AhciDisableAdapter(&PALRoot[root_index]);
}

void PAL_AHCI_EnableAdapter(u8 root_index)
{
    AhciEnableAdapter(&PALRoot[root_index]);
}

void AhciPalCommonInit(pal_root *root, ctlr_info *host_adapter)
{
    DEBUG_ASSERT(root->RootIndex == 0 && root->vBoardID && !root->pPsaContext);
    root->pPsaContext = host_adapter;
    root->CallIn.ScanDevice = PAL_AHCI_ScanDevice;
    root->CallIn.RemoveDevHandle = PAL_AHCI_RemoveDevHandle;
    add_unsupported_ahci_call_ins(root->CallIn);

    AhciInitializePal(root);
    set_virtual_pal_root(host_adapter, root);
    tarvo_save_isr(host_adapter, PAL_AHCI_HwInterrupt);
}

}  // namespace

void PALInit_AHCI_VPAL(pal_root *root, void *host_adapter)
{
    root->CallIn.SendRequest = PAL_AHCI_SendRequest_VPAL;
    root->vCallIn = {AhciShutdownAdapter, AhciDisableAdapter, AhciEnableAdapter, AhciResetTarget, PAL_AHCI_HwInterrupt};
    AhciPalCommonInit(root, static_cast<ctlr_info *>(host_adapter));
}

void PALInit_AHCI_Single(pal_root *root)
{
    pal_call_ins &calls = root->CallIn;
    calls.SendRequest = PAL_AHCI_SendRequest;
    calls.HwInterrupt = PAL_AHCI_HwInterrupt;
    calls.ResetTarget = PAL_AHCI_ResetTarget;
    calls.ShutdownAdapter = PAL_AHCI_ShutdownAdapter;
    calls.DisableAdapter = PAL_AHCI_DisableAdapter;
    calls.EnableAdapter = PAL_AHCI_EnableAdapter;

    root->vcallout.add_device = PAL_MGR_AddDevice;
    root->vcallout.pal_hisr = PAL_HISR;
    root->vcallout.set_event = PAL_MGR_SetEvent;
    AhciPalCommonInit(root, get_disk_h_ptr());
}

}  // namespace tarvo
