// For tests: the client, run against a daemon that says what it is told to.

#pragma once

#include <gmock/gmock.h>

#include <deque>
#include <sstream>

#include "async/testing.h"
#include "ipc_socket/framing.h"
#include "ipc_socket/ipc_socket.h"
#include "platform/temporary_root.h"
#include "registration/registration_info.h"
#include "settings/global_configuration.h"
#include "vayl_cli/program.h"
#include "vayl_ipc/requests.h"

namespace vayl_cli {

using Replies = std::deque<vayl_ipc::IpcResponse>;

struct Ending {
  int status = 0;
  std::string output;
  std::string errors;
  std::string sent;  // the requests after the two that every run begins with, blanks between
};

struct TestDaemon {
  // `line` is words with blanks between. When the replies have run out, they are "success".
  async::Task<Ending> run(std::string line, Replies replies = {}) {
    std::istringstream stream(line);
    const std::vector<std::string> words(std::istream_iterator<std::string>(stream), {});
    Ending ending;
    const terminal::Console console{
        [&](std::string_view text) { return ending.output += text, is_read; },
        [&](std::string_view text) { return ending.errors += text, true; }, ansi};
    auto invocation = command_line::parse(tree, words);
    if (!invocation) {
      ending.status = invocation.error().print(console);
      co_return ending;
    }

    replies.push_front(registration);
    if (refuses_settings) {
      replies.push_front(vayl_ipc::IpcStatus::ResponseTooLong);
    } else {
      replies.push_front(settings::SharedConfiguration(new settings::GlobalConfiguration(config)));
    }
    auto listener = ipc_socket::ipc_listener();
    auto serving = async::spawn("daemon", serve(std::move(listener.value()), replies, &ending));
    ending.status = co_await carry_out(*invocation, console);
    co_return ending;
  }

  platform::TemporaryRoot root;
  command_line::Command tree = command_tree();
  settings::GlobalConfiguration config;
  std::optional<registration::RegistrationInfo> registration;
  terminal::AnsiConfig ansi;
  Replies broadcasts;      // sent after the first reply to the command, and then it hangs up
  bool is_read = true;     // whether the standard output can be written
  bool is_silent = false;  // to the command
  bool refuses_settings = false;

 private:
  async::Task<> serve(async::UnixListener listener, Replies replies, Ending* ending) {
    auto [reader, writer] = ipc_socket::split_framed_duplex((co_await listener.accept()).value());
    std::string buffer(vayl_ipc::longest_message, 0);
    for (int count = 1;; ++count) {
      const std::size_t size = (co_await reader.read_framed(buffer)).value_or(0);
      if (size == 0) co_return;
      const auto [id, request] = vayl_ipc::IpcRequestWrapper::decode({buffer.data(), size}).value();
      const bool is_command = count > 2;
      if (is_command) ending->sent += (count > 3 ? " " : "") + record::to_json(request);
      if (is_command && is_silent) continue;

      if (replies.empty()) replies.emplace_back();
      EXPECT_TRUE(co_await writer.write_framed(frame(id, replies.front())));
      replies.pop_front();
      if (!is_command || broadcasts.empty()) continue;
      for (const auto& broadcast : broadcasts)
        EXPECT_TRUE(co_await writer.write_framed(frame(std::nullopt, broadcast)));
      co_return;
    }
  }

  static std::string frame(std::optional<uuid::Uuid> id, const vayl_ipc::IpcResponse& response) {
    return vayl_ipc::IpcResponseWrapper{id, response}.encode().value();
  }
};

inline std::string compact(const std::string& json) {
  auto value = json::Value::parse(json);
  return value ? value->to_json() : "no JSON: " + json;
}

}  // namespace vayl_cli
