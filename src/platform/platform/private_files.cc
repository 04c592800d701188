/*
 * Writes a file by way of a draft in the same folder, which is filled, flushed and then moved into
 * place, so that a reader of the path never meets half the content. If filling or moving fails,
 * the draft is removed. Reading goes straight into a buffer of the file's size.
 */
#include "platform/private_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "platform/descriptor.h"
#include "platform/files.h"

namespace platform {

namespace {

Result<> fill(int file, std::string_view content) {
  // write() may take fewer bytes than it is offered, so the rest is offered again.
  while (!content.empty()) {
    ssize_t written = write(file, content.data(), content.size());
    if (written < 0) return last_error();
    content.remove_prefix(written);
  }
  return flush(file);
}

Result<> move(const std::string& from, const std::string& to, Existing existing) {
  if (existing == Existing::refuse) return rename_to_new(from, to);
  if (std::rename(from.c_str(), to.c_str()) != 0) return last_error();
  return {};
}

}  // namespace

Result<std::string> read_private_file(const std::string& path) {
  // O_NOFOLLOW refuses a symbolic link as the last part of the path; folders on the way may still
  // be links.
  Descriptor file(open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC));
  struct stat status = {};
  if (!file || fstat(file.get(), &status) != 0) return last_error();
  // Sized beforehand, because a string that grows would leave its old buffer, with content, behind
  // in memory.
  std::string content(status.st_size, '\0');
  std::size_t filled = 0;
  // A full buffer asks for 0 bytes and so ends the loop too; a file that has grown since fstat()
  // is cut at the size found there.
  while (ssize_t size = read(file.get(), content.data() + filled, content.size() - filled)) {
    if (size < 0) return last_error();
    filled += size;
  }
  content.resize(filled);
  return content;
}

Result<> write_private_file(const std::string& path, std::string_view content, Existing existing) {
  auto folder = std::filesystem::path(path).parent_path();
  std::error_code failure;
  std::filesystem::create_directories(folder, failure);
  if (failure) return std::unexpected(failure);

  // In the target's folder, as a rename cannot cross file systems.
  std::string draft = folder / ".XXXXXX";
  // mkostemp() gives access to the owner alone, and the file keeps that mode when it is moved.
  Descriptor file(mkostemp(draft.data(), O_CLOEXEC));
  if (!file) return last_error();
  auto done = fill(file.get(), content);
  if (done) done = move(draft, path, existing);
  if (!done) {
    unlink(draft.c_str());
    return done;
  }
  // The file is in place, so a failure here must not be told as one of the write.
  Descriptor names(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  std::ignore = flush(names.get());
  return {};
}

}  // namespace platform
