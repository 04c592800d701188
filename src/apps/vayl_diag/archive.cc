#include "vayl_diag/archive.h"

#include <set>

#include "async/blocking.h"
#include "diagnostic_provider/archive.h"
#include "error/try.h"
#include "events/log.h"
#include "fs/remove.h"

namespace vayl_diag {
namespace {

constexpr std::uint64_t largest_archive = std::uint64_t{4} << 30;

}  // namespace

struct Archive::State {
  fs::Result<> add_folders_above(const std::string& name) {
    for (std::size_t slash = name.find('/'); slash != name.npos; slash = name.find('/', slash + 1))
      if (folders.insert(name.substr(0, slash)).second)
        TRY(writer.add_directory(name.substr(0, slash), modified));
    return {};
  }

  zip::Writer writer;
  const Time modified;
  std::set<std::string> folders = {};  // of copied entries
  const std::string path = writer.path();
};

// The thread may still be writing a large entry when the program ends.
Archive::~Archive() {
  if (state_) std::ignore = fs::remove_file_nofollow(state_->path);
}

async::Task<fs::Result<Archive>> Archive::create(std::string directory, Time modified) {
  co_return co_await async::blocking([directory, modified]() -> fs::Result<Archive> {
    auto writer = TRY(zip::Writer::create(directory, largest_archive));
    return Archive(std::make_shared<State>(std::move(writer), modified));
  });
}

async::Task<fs::Result<>> Archive::add(std::string name, diagnostic_provider::LogItem item) {
  LOG_DEBUG("Starting file collection \"{}\"", name);
  co_return co_await async::blocking([state = state_, name, item = std::move(item)] {
    return write_zip(state->writer, name, item, state->modified);
  });
}

// A job for each, so that the program can end between them.
async::Task<fs::Result<>> Archive::add(Entries entries) {
  while (!entries.empty()) {
    auto entry = entries.extract(entries.begin());
    CO_TRY(co_await add(std::move(entry.key()), std::move(entry.mapped())));
  }
  co_return {};
}

async::Task<fs::Result<>> Archive::copy(std::string name, std::shared_ptr<zip::Reader> entry,
                                        std::uint64_t longest) {
  co_return co_await async::blocking([state = state_, name, entry, longest]() -> fs::Result<> {
    TRY(state->add_folders_above(name));
    return state->writer.add_entry(name, state->modified, *entry, longest);
  });
}

async::Task<fs::Result<fs::TemporaryFile>> Archive::finish() && {
  return finish(std::move(state_));
}

async::Task<fs::Result<fs::TemporaryFile>> Archive::finish(std::shared_ptr<State> state) {
  co_return co_await async::blocking([state] { return std::move(state->writer).finish(); });
}

}  // namespace vayl_diag
