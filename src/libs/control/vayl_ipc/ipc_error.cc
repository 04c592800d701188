/*
 * Describes IpcError for JSON and debug output, builds it from a daemon's status, and words it for
 * people. to_text picks one of the `words` overloads by the alternative held, so a new alternative
 * needs an overload as well as a line in the description.
 */
#include "vayl_ipc/ipc_error.h"

#include "record/describe.h"

namespace vayl_ipc {

DESCRIBE_UNION(IpcError) {
  choice.variant<ChannelError>("ChannelError", &ChannelError::detail);
  choice.variant<CriticalError>("CriticalError");
  choice.variant<Timeout>("Timeout");
  choice.variant<UnexpectedStatus>("UnexpectedStatus", &UnexpectedStatus::status);
  choice.variant<ParsingError>("ParsingError", &ParsingError::detail);
  choice.variant<DaemonUnavailable>("DaemonUnavailable", &DaemonUnavailable::detail);
}

namespace {

std::string words(const ChannelError& error) {
  return "Failed to communicate with VAYL service over IPC: " + error.detail;
}
std::string words(CriticalError) {
  return "Critical error processing the callbacks and the IPC session is no longer valid";
}
std::string words(Timeout) { return "The IPC call hit a timeout and could not be processed"; }
std::string words(const UnexpectedStatus& error) {
  return "IpcStatus response was an unexpected value: " + to_debug(error.status);
}
std::string words(const ParsingError& error) {
  return "Error while parsing IPC response: " + record::to_debug(error.detail);
}
std::string words(const DaemonUnavailable& error) {
  return "No mobile daemon is available: " + error.detail;
}

}  // namespace

// These two statuses become the same errors that the client raises by itself, so callers handle
// both sources alike but cannot tell them apart. status() is therefore null for them; a status
// such as NotAuthorized stays readable through it.
IpcError IpcError::of(IpcStatus status) {
  if (status == IpcStatus::CriticalError) return CriticalError{};
  if (status == IpcStatus::Timeout) return Timeout{};
  return UnexpectedStatus{std::move(status)};
}

const IpcStatus* IpcError::status() const {
  const auto* unexpected = std::get_if<UnexpectedStatus>(this);
  return unexpected ? &unexpected->status : nullptr;
}

std::string IpcError::to_text() const {
  return std::visit([](const auto& error) { return words(error); }, *this);
}

}  // namespace vayl_ipc
