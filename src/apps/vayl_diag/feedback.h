#pragma once

#include "error/error.h"
#include "fs/temporary_file.h"
#include "help_desk/help_desk.h"
#include "vayl_diag/daemon_answers.h"
#include "vayl_diag/dialogue.h"

namespace vayl_diag {

// What a person answers about the problem.
struct Report {
  std::string email;
  std::string subject;
  std::string description;
  bool attaches_archive = false;
};

// Asks for a note that goes into the archive, as "--comment" without a text does.
async::Task<error::Result<std::string>> ask_for_comment(Dialogue* dialogue);

// Nothing when the person leaves one of the texts empty, and was told so. The archive is attached
// only if the person says so: the end of the input is no answer.
async::Task<error::Result<std::optional<Report>>> ask_for_report(Dialogue* dialogue,
                                                                 std::string help_centre);

// Why nothing of this device may go to the help desk, if that is so. Without the daemon the managed
// policy tells it.
async::Task<std::optional<std::string>> objection_to_feedback(const DaemonState* state);

// The fields of a ticket that describe this device.
std::vector<help_desk::CustomField> fields_of_device(const DaemonState& state);

// The whole dialogue, the upload and the ticket. Returns the exit status.
async::Task<error::Result<int>> send_feedback(Dialogue* dialogue, terminal::Console console,
                                              std::vector<help_desk::CustomField> device,
                                              fs::TemporaryFile archive);

}  // namespace vayl_diag
