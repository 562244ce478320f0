#include "tests/inside/in_task.h"

#include "firmware/commands/cli/line_reader.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/console/cli.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

std::atomic<std::function<void()> *> offered_work;

cli_result run_offered_work(int, char **)
{
    const std::function<void()> work = *offered_work;
    offered_work = nullptr;
    work();
    return cli_result::done;
}

}  // namespace

void run_in_background_task(std::function<void()> work)
{
    offered_work = &work;
    cli_register("test", nullptr, "errand", run_offered_work, "Run a test's code");
    ASSERT_TRUE(eventually([] { return cli_pass_through("test errand\n") == CLI_ACCEPTED; }));
    ASSERT_TRUE(eventually([] { return !offered_work; }));
}

complete_task_errand::complete_task_errand(std::function<void()> work)
    : work_(std::move(work)), lreq_(alloc_logical_request())
{}

complete_task_errand::~complete_task_errand()
{
    free_logical_request(lreq_);
}

void complete_task_errand::start()
{
    lreq_->physical_count = 1;
    lreq_->private_data = &work_;
    lreq_->callback = [](logical_request *, void *work, request_status) {
        (*static_cast<std::function<void()> *>(work))();
        return CALLBACK_KEEP;
    };

    preq_struct *physical = get_physical_from_logical(lreq_);
    physical->originator_code = ORIG_INTERNAL_COMMAND;
    physical->driver_status = STATUS_GOOD;
    queue_completion(physical);
}

}  // namespace tarvo::test
