#pragma once

#include "vayl_diag/dialogue.h"
#include "vayl_diag/options.h"
#include "vayl_diag/program_log.h"

namespace vayl_diag {

// The whole work of the program: gathers everything into an archive, and saves it or sends it to
// the help desk. Whatever cannot be found out is told in the archive. Returns the exit status.
// `log` is null when there is none.
async::Task<error::Result<int>> run(Options options, terminal::Console console,
                                    const ProgramLog* log);

}  // namespace vayl_diag
