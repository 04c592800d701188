/*
 * Turns a tree of log items into entries of a zip archive. write_zip picks the overload of write
 * for what an item holds, and the one for directories calls write_zip again for its members, so
 * names grow by a slash at each level. Trouble with a single file becomes text in the archive,
 * while an error of the archive itself ends the walk.
 */
#include "diagnostic_provider/archive.h"

#include "diagnostic_provider/files.h"
#include "diagnostic_provider/open_checked.h"
#include "error/try.h"

namespace diagnostic_provider {

namespace {

using Time = zip::Writer::Time;

fs::Result<> write(zip::Writer& archive, const std::string& name, const std::string& text,
                   Time modified) {
  return archive.add(name, modified, text);
}

fs::Result<> write(zip::Writer& archive, const std::string& name, const FileToRead& file,
                   Time modified) {
  // Only a file that goes in byte for byte can be streamed; other kinds are converted in memory
  // first.
  if (!is_copied(file)) return archive.add(name, modified, content_of(file));
  auto opened = open_checked(file.path);
  if (!opened) return archive.add(name, modified, opened.error());
  // Must come before add_file, since it also moves the file to where the copying starts.
  std::string heading = skip_to_end(*opened, file.most);
  auto added = archive.add_file(name, modified, opened->file, {heading, file.most});
  if (added) return {};
  // If the file has failed, its entry is cut short. If the archive has failed, this call fails
  // too.
  return archive.add(name + ".error.txt", modified, read_failure(file.path, added.error()));
}

fs::Result<> write(zip::Writer& archive, const std::string& name, const Directory& directory,
                   Time modified) {
  TRY(archive.add_directory(name, modified));
  for (const auto& [member, item] : directory)
    TRY(write_zip(archive, name + '/' + member, item, modified));
  return {};
}

}  // namespace

fs::Result<> write_zip(zip::Writer& archive, const std::string& name, const LogItem& item,
                       Time modified) {
  return std::visit([&](const auto& content) { return write(archive, name, content, modified); },
                    static_cast<const LogItem::variant&>(item));
}

}  // namespace diagnostic_provider
