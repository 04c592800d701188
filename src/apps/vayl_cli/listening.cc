#include "vayl_cli/listening.h"

#include "vayl_cli/connection_output.h"
#include "vayl_ipc/transient_update.h"

namespace vayl_cli {
namespace {

CliOutput update_output(const vayl_ipc::TransientUpdate& update) {
  return {"Status update: " + update.to_text(), json::Object{{"update", wire_form(update)}}};
}

// An entry that is not JSON is shown as a string.
CliOutput dns_log_output(const std::string& text) {
  const json::Value entry = json::Value::parse(text).value_or(text);
  return {"New DNS log: " + entry.to_json(), json::Object{{"dns_log", entry}}};
}

}  // namespace

std::shared_ptr<async::Notify> listen(vayl_ipc::AsyncIpcClient& client, terminal::Console console,
                                      bool as_json) {
  auto end = std::make_shared<async::Notify>();
  auto print = [=](const CliOutput& event) {
    if (!console.output(event.format(as_json, json::Layout::compact))) end->notify_one();
  };
  client.set_updates_callback([=](const vayl_ipc::TransientUpdate& update) {
    print(update_output(update));
    if (!std::holds_alternative<vayl_ipc::update::IpcError>(update)) return;
    console.error("Disconnected from daemon\n");
    end->notify_one();
  });
  client.set_status_callback([=](const auto& status) { print(status_output(status)); });
  client.set_dns_log_callback([=](const std::string& text) { print(dns_log_output(text)); });
  return end;
}

}  // namespace vayl_cli
