#pragma once

#include <functional>

#include "actor_remote_dex_command/command_runner.h"
#include "child_process/supervised.h"
#include "privileged_collection/privileged_collection.h"

namespace actor_remote_dex_command {

// For whom an archive is made, and how.
struct DiagnosticsOrder {
  dex_commands::VaylDiagCmdArgs args;
  bool is_captive_portal = false;
  privileged_collection::Scope scope;
};

// Runs `vayl-diag` with these arguments.
using DiagnosticsTool = std::function<async::Task<error::Result<child_process::ChildOutput>>(
    std::vector<std::string> arguments, privileged_collection::Scope scope)>;

// As "nobody". Of what only root can read, it gets the part that the scope allows.
DiagnosticsTool diagnostics_tool();

// The archive is root's alone once the tool has ended.
async::Task<Executed<>> run_vayl_diag(DiagnosticsTool tool, DiagnosticsOrder order);

// The same for a user of this computer: the archive becomes the file at `bundle`, in place of what
// lies there, and only that user can read it.
async::Task<Executed<void>> run_local_vayl_diag(DiagnosticsTool tool, std::string bundle,
                                                bool is_captive_portal, users::UserId user);

}  // namespace actor_remote_dex_command
