#include "diagnostic_provider/archive.h"

#include "async/time.h"
#include "diagnostic_provider/files.h"
#include "diagnostic_provider/open_checked.h"
#include "error/try.h"

namespace diagnostic_provider {

namespace {

zip::Writer::Time now() {
  auto seconds = std::chrono::floor<std::chrono::seconds>(async::wall_now());
  return zip::Writer::Time(seconds.time_since_epoch());  // in UTC
}

fs::Result<> write(zip::Writer& archive, const std::string& name, const std::string& text) {
  return archive.add(name, now(), text);
}

fs::Result<> write(zip::Writer& archive, const std::string& name, const FileToRead& file) {
  if (!is_copied(file)) return archive.add(name, now(), content_of(file));
  auto opened = open_checked(file.path);
  if (!opened) return archive.add(name, now(), opened.error());
  std::string heading = skip_to_end(*opened, file.most);
  return archive.add_file(name, now(), opened->file, {heading, file.most});
}

fs::Result<> write(zip::Writer& archive, const std::string& name, const Directory& directory) {
  TRY(archive.add_directory(name, now()));
  for (const auto& [member, item] : directory) TRY(write_zip(archive, name + '/' + member, item));
  return {};
}

}  // namespace

fs::Result<> write_zip(zip::Writer& archive, const std::string& name, const LogItem& item) {
  return std::visit([&](const auto& content) { return write(archive, name, content); },
                    static_cast<const LogItem::variant&>(item));
}

}  // namespace diagnostic_provider
