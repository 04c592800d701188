#include "zip/stream.h"

#include <fcntl.h>

namespace zip {

namespace {

std::FILE* file_of(voidpf stream) { return static_cast<std::FILE*>(stream); }

}  // namespace

fs::Result<std::unique_ptr<Stream>> Stream::open(const fs::File& file, std::uint64_t most) {
  platform::Descriptor own(::fcntl(file.descriptor(), F_DUPFD_CLOEXEC, 0));
  if (!own) return platform::last_error();
  std::FILE* opened = ::fdopen(own.get(), most ? "r+b" : "rb");
  if (!opened) return platform::last_error();
  own.release();
  return std::unique_ptr<Stream>(new Stream(opened, most));
}

std::size_t Stream::write(const void* data, std::size_t size) {
  if (static_cast<std::uint64_t>(::ftello(file_.get())) + size > most_) {
    failure_ = make_error_code(std::errc::file_too_large);
    return 0;
  }
  std::size_t written = std::fwrite(data, 1, size, file_.get());
  if (written < size) failure_ = std::error_code(errno, std::system_category());
  return written;
}

std::error_code Stream::flush() {
  if (!failure_ && std::fflush(file_.get()) != 0) {
    failure_ = std::error_code(errno, std::system_category());
  }
  return failure_;
}

zlib_filefunc64_def Stream::functions() {
  return {
      .zopen64_file = [](voidpf self, const void*, int) -> voidpf {
        return static_cast<Stream*>(self)->file_.get();
      },
      .zread_file = [](voidpf, voidpf stream, void* buffer, uLong size) -> uLong {
        return std::fread(buffer, 1, size, file_of(stream));
      },
      .zwrite_file = [](voidpf self, voidpf, const void* data, uLong size) -> uLong {
        return static_cast<Stream*>(self)->write(data, size);
      },
      .ztell64_file = [](voidpf, voidpf stream) -> ZPOS64_T {
        return static_cast<ZPOS64_T>(::ftello(file_of(stream)));
      },
      .zseek64_file = [](voidpf, voidpf stream, ZPOS64_T offset, int origin) -> long {
        static_assert(ZLIB_FILEFUNC_SEEK_CUR == SEEK_CUR && ZLIB_FILEFUNC_SEEK_END == SEEK_END);
        return ::fseeko(file_of(stream), static_cast<off_t>(offset), origin);
      },
      .zclose_file = [](voidpf, voidpf) { return 0; },  // the stream closes it
      .zerror_file = [](voidpf, voidpf stream) { return std::ferror(file_of(stream)); },
      .opaque = this,
  };
}

}  // namespace zip
