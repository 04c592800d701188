#include "actor_remote_dex_command/unfinished_commands.h"

#include "async/blocking.h"
#include "async/spawn.h"
#include "events/log.h"
#include "fs/atomic_write.h"
#include "fs/directory.h"
#include "fs/file.h"
#include "fs/remove.h"
#include "paths/paths.h"

namespace actor_remote_dex_command {

namespace {

std::string folder() { return paths::app_data_path() + "/remote_commands"; }
std::string note_of(uuid::Uuid command) { return folder() + '/' + command.to_text(); }

async::Task<> remove_note(uuid::Uuid command) {
  co_await async::blocking([=] { std::ignore = fs::remove_file_nofollow(note_of(command)); });
}

std::vector<uuid::Uuid> take(uuid::Uuid registration) {
  std::vector<uuid::Uuid> commands;
  for (const std::string& name : fs::read_dir(folder()).value_or(std::vector<std::string>())) {
    const auto command = uuid::Uuid::from_text(name);
    if (command && fs::read_to_string_nofollow(note_of(*command)) == registration.to_text())
      commands.push_back(*command);
  }
  std::ignore = fs::remove_dir_all_nofollow(folder());
  return commands;
}

}  // namespace

fs::Result<std::string> commands_folder() { return fs::create_dir_all_safe(folder()); }

async::Task<> note_command(uuid::Uuid command, uuid::Uuid registration) {
  auto noted = co_await async::blocking([=]() -> fs::Result<> {
    auto made = commands_folder();
    if (!made) return std::unexpected(made.error());
    return fs::atomic_write_with(note_of(command), registration.to_text());
  });
  if (!noted) LOG_WARN("Failed to note a remote command").with("error", noted.error());
}

void forget_command(uuid::Uuid command) {
  async::spawn("remote command's note", remove_note(command)).detach();
}

async::Task<std::vector<uuid::Uuid>> take_cut_off_commands(uuid::Uuid registration) {
  co_return co_await async::blocking([=] { return take(registration); });
}

}  // namespace actor_remote_dex_command
