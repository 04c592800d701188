// The file under an archive, as minizip reads and writes it.

#pragma once

#include <minizip/ioapi.h>

#include <cstdint>
#include <cstdio>
#include <memory>
#include <system_error>

#include "fs/file.h"

namespace zip {

class Stream {
 public:
  // Uses a descriptor of its own. Nothing is written behind the first `most` bytes.
  static fs::Result<std::unique_ptr<Stream>> open(const fs::File& file, std::uint64_t most);

  // The file functions for minizip. They refer to this stream, which must outlive them.
  zlib_filefunc64_def functions();
  // Writes what is buffered.
  std::error_code flush();
  // Why the last write has failed.
  const std::error_code& failure() const { return failure_; }

 private:
  struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  Stream(std::FILE* file, std::uint64_t most) : file_(file), most_(most) {}

  std::size_t write(const void* data, std::size_t size);

  std::unique_ptr<std::FILE, Close> file_;
  std::uint64_t most_;
  std::error_code failure_;
};

}  // namespace zip
