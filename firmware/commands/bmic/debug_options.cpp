#include "firmware/commands/bmic/debug_options.h"

#include "firmware/commands/bmic/handler.h"
#include "firmware/records/io_path.h"

namespace tarvo {

handler_result bmic_debug_set_diags_options(logical_request *lreq)
{
    IoPathVars.diags_options = diags_flags{fetch_command_data<le32>(lreq)};
    return HANDLER_FINISHED;
}

handler_result bmic_debug_sense_diags_options(logical_request *lreq)
{
    return finish_with_reply(lreq, le32{IoPathVars.diags_options.get().bits});
}

}  // namespace tarvo
