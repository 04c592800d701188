// Writes the files of a folder into an archive, as the program does with logs.
//
//   vayl_diag_archive_speed FOLDER ARCHIVE

#include <filesystem>
#include <iostream>

#include "async/runtime.h"
#include "vayl_diag/archive.h"
#include "vayl_diag/destination.h"

namespace vayl_diag {
namespace {

async::Task<error::Result<std::string>> archive(std::string folder, std::string output) {
  using namespace diagnostic_provider;
  const Destination destination = Destination::of(std::move(output)).value();
  Archive archive =
      (co_await Archive::create(destination.draft_directory(), Archive::Time())).value();
  Entries entries;
  for (const auto& file : std::filesystem::directory_iterator(folder))
    entries[file.path().filename()] = FileToRead{ReadPath::unchecked(file.path())};
  (co_await archive.add(std::move(entries))).value();
  co_return co_await destination.keep((co_await std::move(archive).finish()).value());
}

}  // namespace
}  // namespace vayl_diag

int main(int, char** arguments) {
  async::Runtime runtime({.on_calling_thread = true});
  std::cout << runtime.block_on(vayl_diag::archive(arguments[1], arguments[2])).value() << '\n';
}
