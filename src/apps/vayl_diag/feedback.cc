/*
 * Leads a person through a report to the help desk and sends it, with the archive if wanted.
 * send_feedback ties the steps together: it sets up the connection's certificates, asks through
 * ask_for_report, uploads the archive, and creates the ticket with the upload's token. Failures of
 * the help desk are told to the person and end in status 1, while failures to read the input are
 * passed on as errors. objection_to_feedback answers separately whether feedback is allowed at
 * all, and fields_of_device prepares the device's details that send_feedback expects.
 */
#include "vayl_diag/feedback.h"

#include <fmt/format.h>

#include <cstdlib>
#include <filesystem>

#include "async/blocking.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/async.h"
#include "help_desk/compliance.h"
#include "load/hardware.h"
#include "product/version.h"
#include "registration/registration_info.h"
#include "settings/global_configuration.h"
#include "text/ascii.h"
#include "text/hex.h"
#include "text/trim.h"
#include "text/utf8.h"
#include "tls_utilities/tls.h"
#include "vayl_diag/progress_bar.h"

namespace vayl_diag {
namespace {

using async::Task;
using help_desk::CustomField;
using help_desk::Failure;
using help_desk::Field;
using settings::ComplianceEnvironment;

const std::string describe_prompt =
    "Describe the issue in as much detail as you can (and press Ctrl+D when done):\n";

// Empty at the end of the input too.
Task<error::Result<std::string>> trimmed_line(Dialogue* dialogue, std::string prompt) {
  // A blank line and the end of the input both become empty text, which ask_for_report treats as
  // missing.
  auto line = CO_TRY(co_await dialogue->line(prompt));
  co_return std::string(text::trim(line.value_or("")));
}

// Plain Enter means yes, but the end of the input means no, so nothing is agreed to without a
// person's answer. " YE " is lowered and trimmed to "ye" and counts as yes; "nope" matches neither
// list and is asked again.
Task<error::Result<bool>> read_yes_no(Dialogue* dialogue, std::string prompt) {
  for (;;) {
    auto line = CO_TRY(co_await dialogue->line(prompt + " [Y/n]: "));
    if (!line) co_return false;
    // Kept in a variable of its own, because `answer` is a view into it.
    const std::string lower = text::to_lower(*line);
    const std::string_view answer = text::trim(lower);
    if (answer == "" || answer == "y" || answer == "ye" || answer == "yes") co_return true;
    if (answer == "n" || answer == "no") co_return false;
  }
}

// Stands in for the daemon's configuration when that is unknown. If the policy cannot be read
// either, the result is an objection: not knowing counts as forbidden.
std::optional<std::string> objection_of_policy() {
  const auto is_forbidden = help_desk::policy_wants_fedramp_high();
  if (!is_forbidden) {
    return "Cannot submit feedback: the daemon does not answer, and the managed policy, which says "
           "whether that is allowed, cannot be read: " +
           is_forbidden.error().to_text();
  }
  return *is_forbidden ? std::optional(help_desk::fedramp_refusal) : std::nullopt;
}

// Each kind returns from the switch. There is no default, so a new kind needs its own case here,
// or it would reach the unreachable end.
std::string upload_failure(const Failure& failure) {
  switch (failure.kind) {
    case Failure::Kind::unreachable:
      return "Upload request to Zendesk failed with error: " + failure.to_text();
    case Failure::Kind::refused:
      return "Upload request to Zendesk failed with status: " + failure.to_text();
    case Failure::Kind::unreadable_answer:
      return "Failed to read response body from Zendesk upload: " + failure.to_text();
    case Failure::Kind::foreign_answer:
      return "Failed to parse Zendesk response: " + failure.to_text();
  }
  std::unreachable();
}

// Only a refusal carries a status to report; the other kinds share one wording.
std::string ticket_failure(const Failure& failure) {
  return (failure.kind == Failure::Kind::refused
              ? "Submitting ticket to Zendesk failed with status: "
              : "Failed to send Zendesk ticket request: ") +
         failure.to_text();
}

// The token of the upload.
Task<std::expected<std::string, std::string>> upload(const help_desk::HelpDesk* desk,
                                                     terminal::Console console, std::string path) {
  // A link in the archive's place is not followed, and opening it fails.
  auto file = co_await fs::async_::open_nofollow(path);
  if (!file) co_return std::unexpected(file.error().to_text());
  std::error_code unknown;
  // The size serves only the progress bar. If it cannot be found, the error code keeps file_size()
  // from throwing, and the upload goes ahead.
  ProgressBar bar(console, std::filesystem::file_size(path, unknown), true);
  // The callback borrows `bar`, which lives in this coroutine until the upload has been awaited.
  // The help desk sees this fixed name, not that of the temporary file.
  auto token = co_await desk->upload("vayl-debugging-info.zip", *std::move(file),
                                     [&bar](std::uint64_t sent) { bar.advance_to(sent); });
  if (!token) co_return std::unexpected(upload_failure(token.error()));
  co_return *std::move(token);
}

}  // namespace

Task<error::Result<std::string>> ask_for_comment(Dialogue* dialogue) {
  dialogue->say("\n--- Add a Comment ---\n\n");
  dialogue->say(describe_prompt);
  std::string comment = CO_TRY(co_await dialogue->text_until_end());
  // A missing comment is only remarked upon: the empty text is still returned as a success. The
  // text is not trimmed, so blanks alone count as a comment.
  if (comment.empty()) dialogue->complain("No comment provided.\n");
  dialogue->say("\nThank you.\n\n");
  co_return comment;
}

// Stops at the first missing answer with a complaint and returns no report, which differs from an
// error in reading. The questions depend on their order: the description takes everything up to
// the end of the input, and the question about the archive comes after it. On a terminal, Ctrl+D
// ends just that text; with piped input the end remains, and read_yes_no answers no.
Task<error::Result<std::optional<Report>>> ask_for_report(Dialogue* dialogue,
                                                          std::string help_centre) {
  dialogue->say(
      "--- Send Feedback ---\n\n"
      "Our Help Center is regularly updated with answers to common questions:\n  " +
      help_centre + "\n\n");
  auto missing = [&](std::string_view what) -> std::optional<Report> {
    dialogue->complain(fmt::format("No {} provided.\n", what));
    return std::nullopt;
  };
  Report report;
  report.email = CO_TRY(co_await trimmed_line(dialogue, "Your email address: "));
  if (report.email.empty()) co_return missing("email");
  report.subject = CO_TRY(co_await trimmed_line(dialogue, "Subject line for ticket: "));
  if (report.subject.empty()) co_return missing("subject line");
  dialogue->say(describe_prompt);
  report.description = text::trim(CO_TRY(co_await dialogue->text_until_end()));
  if (report.description.empty()) co_return missing("description");
  dialogue->say("\n");
  report.attaches_archive =
      CO_TRY(co_await read_yes_no(dialogue, "Attach logs and debugging information?"));
  co_return report;
}

// No value means that feedback is allowed. The daemon's configuration decides when there is one;
// the policy is asked only without it, and off the event loop, as that may block. `state` must
// stay alive until the task has finished.
Task<std::optional<std::string>> objection_to_feedback(const DaemonState* state) {
  const auto* configuration = configuration_of(*state);
  if (!configuration) co_return co_await async::blocking(objection_of_policy);
  if (configuration->compliance_environment != ComplianceEnvironment::FedrampHigh)
    co_return std::nullopt;
  co_return help_desk::fedramp_refusal;
}

std::vector<CustomField> fields_of_device(const DaemonState& state) {
  const auto* registration = registration_of(state);
  // Failing to identify the system is no error: the empty name becomes "macOS" and the empty
  // version "unknown".
  const auto system = load::operating_system().value_or(load::OperatingSystem());
  // LANG may be unset, which gives null, or hold bytes that are not UTF-8; in both cases the field
  // says "unknown".
  const char* language = std::getenv("LANG");
  // Keeps empty values out of the ticket. Without a registration its three fields are passed in as
  // empty text and come out as "unknown".
  auto known = [](std::string text, const char* otherwise = "unknown") {
    return text.empty() ? otherwise : text;
  };
  return {
      {Field::system_name, known(system.name, "macOS")},
      {Field::platform, "macOS"},
      {Field::system_version, known(system.version)},
      {Field::client_version, std::string(product::version)},
      {Field::account_type,
       known(registration ? to_debug(registration->account.account_type()) : "")},
      {Field::public_key, known(registration ? text::to_hex(registration->public_key) : "")},
      {Field::registration_id, known(registration ? registration->id.to_text() : "")},
      {Field::language, known(language && text::is_utf8(language) ? language : "")},
  };
}

// Takes the archive by value, so the temporary file exists until the task ends; the upload opens
// it by its path.
Task<error::Result<int>> send_feedback(Dialogue* dialogue, terminal::Console console,
                                       std::vector<CustomField> device, fs::TemporaryFile archive) {
  // If the system's certificates cannot be loaded, the built-in configuration takes their place
  // and the work goes on. The person is told only after the questions, just before the upload.
  auto trust = co_await async::blocking(tls_utilities::platform_client_config);
  const help_desk::HelpDesk desk(trust ? *trust : tls_utilities::actually_reasonable_config());

  auto report = CO_TRY(co_await ask_for_report(dialogue, desk.help_centre()));
  // ask_for_report has already said what is missing, so the exit status is enough.
  if (!report) co_return 1;
  if (!trust)
    dialogue->complain("Couldn't load certificates from OS; using built-ins instead...\n");
  dialogue->say("\nUploading report...\n");

  help_desk::Ticket ticket{.email = report->email,
                           .subject = report->subject,
                           .comment = {report->description, std::nullopt},
                           .fields = std::move(device)};
  // Sent in either case, so that a ticket without an archive says so.
  ticket.fields.push_back({Field::has_archive, report->attaches_archive ? "true" : "false"});
  // The upload comes first because the ticket refers to the archive by its token. If it fails, no
  // ticket is created, and the person sees the reason.
  if (report->attaches_archive) {
    auto token = co_await upload(&desk, console, archive.path());
    if (!token) {
      dialogue->complain(token.error() + '\n');
      co_return 1;
    }
    ticket.comment.uploads = {*token};
  }
  if (auto created = co_await desk.create(std::move(ticket)); !created) {
    dialogue->complain(ticket_failure(created.error()) + '\n');
    co_return 1;
  }
  dialogue->say("Feedback successfully submitted. Thank you!\n");
  co_return 0;
}

}  // namespace vayl_diag
