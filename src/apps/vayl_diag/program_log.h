#pragma once

#include <memory>
#include <string>

#include "error/error.h"
#include "fs/temporary_file.h"
#include "logger/background_writer.h"
#include "terminal/console.h"

namespace vayl_diag {

// The program's log: for its user on the standard output, without times and levels, and in full
// in a file that goes into the archive. The file is removed when this goes.
class ProgramLog {
 public:
  // Each -v lets more through to the user. Fails if the file cannot be made.
  static error::Result<ProgramLog> start(terminal::Console console, std::size_t verbose);
  ProgramLog(ProgramLog&&) = default;

  // The file, which has all that was logged so far.
  const std::string& path() const;

 private:
  ProgramLog(fs::TemporaryFile file, std::shared_ptr<logger::BackgroundWriter> writer)
      : file_(std::move(file)), writer_(writer), guard_(std::move(writer)) {}

  fs::TemporaryFile file_;
  std::shared_ptr<logger::BackgroundWriter> writer_;
  logger::WriterGuard guard_;
};

}  // namespace vayl_diag
