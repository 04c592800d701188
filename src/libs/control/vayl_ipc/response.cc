#include "vayl_ipc/response.h"

#include "daemon_status/daemon_status.h"
#include "mesh_dns/records.h"
#include "registration/registration_info.h"
#include "settings/configuration_with_sources.h"
#include "settings/global_configuration.h"
#include "vayl_ipc/answers.h"
#include "vayl_ipc/targets.h"
#include "vayl_ipc/transient_update.h"
#include "vayl_ipc/vocabulary.h"

namespace vayl_ipc {

namespace {

using detail::Vocabulary;

const Vocabulary& vocabulary() {
  static const auto& responses = *new Vocabulary({
#define RESPONSE(Name, tag, Value) Vocabulary::variant<Value>(#Name, tag),
#include "vayl_ipc/responses.inc"
#undef RESPONSE
  });
  return responses;
}

}  // namespace

std::string_view to_text(ResponseKind kind) { return vocabulary()[std::to_underlying(kind)].name; }

const record::Type& IpcResponse::record_type() { return vocabulary(); }

bool IpcResponse::is_success() const {
  const auto* status = get_if<IpcStatus>();
  return status && *status == IpcStatus::Success;
}

std::string IpcResponse::to_text() const {
  std::string name(vayl_ipc::to_text(kind()));
  if (const auto* status = get_if<IpcStatus>()) return to_debug(*status);
  if (const auto* status = get_if<daemon_status::DaemonStatus>())
    return name + ": " + status->to_text();
  if (const auto* update = get_if<TransientUpdate>()) return name + ": " + update->to_text();
  return name;
}

DESCRIBE_RECORD(IpcResponseWrapper) {
  record.field("id", id).omit_unset();
  record.field("response", response);
}

std::expected<std::string, std::string> IpcResponseWrapper::encode() const {
  return record::try_to_json(*this);
}

std::string IpcResponseWrapper::to_text() const {
  return (id ? "Ipc response: " + id->to_text() + "; " : "Ipc Broadcast Response: ") +
         response.to_text();
}

}  // namespace vayl_ipc
