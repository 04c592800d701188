/*
 * Measures the file that a rule names, in blocking calls without shared state. The path is
 * expanded and checked for "..", then resolved under the platform's root, and only a regular file
 * is examined further for its signer and digest. Applications are also looked up among the running
 * processes. A path that is refused or leads to no file still gives a record, with the path as the
 * rule wrote it and the other members at their defaults.
 */
#include "posture_checks/file_probes.h"

#include <openssl/sha.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "child_process/running.h"
#include "events/log.h"
#include "fs/file.h"
#include "fs/path.h"
#include "platform/code_signature.h"
#include "platform/paths.h"
#include "text/hex.h"
#include "text/quote.h"
#include "text/utf8.h"

namespace posture_checks {

namespace measured = device_posture::measured;

namespace {

constexpr const char* target = "device_posture";

// A name stands between `opening` and one of `ends`. A closing brace belongs to the reference and
// must be there; any other end may be that of the text.
std::string expand(std::string_view text, std::string_view opening, std::string_view ends) {
  const bool is_braced = ends == "}";
  std::string expanded;
  // Each round removes the text it has handled. Inserted values go to the output and are not
  // searched again in this call, so a value that contains its own reference cannot loop.
  for (auto start = text.find(opening); start != text.npos; start = text.find(opening)) {
    auto name_start = start + opening.size();
    // A name that runs to the end of the text has no end character, and the position is then cut
    // down to the text's size.
    auto end = std::min(text.find_first_of(ends, name_start), text.size());
    if (is_braced && end == text.size()) break;
    std::string name(text.substr(name_start, end - name_start));
    if (is_braced) ++end;
    const char* value = name.empty() ? nullptr : std::getenv(name.c_str());
    // For a name that is not set, the reference itself is copied too. In "/${A}x" the end is 5
    // after the brace, so "/${A}" is kept and "x" remains for the next round.
    expanded += text.substr(0, value ? start : end);
    if (value) expanded += value;
    text.remove_prefix(end);
  }
  return expanded += text;
}

std::optional<std::string> sha256(const std::string& path) {
  // A symbolic link at the path is not followed, so it has no digest.
  auto file = fs::open_nofollow(path);
  if (!file) return std::nullopt;
  SHA256_CTX state;
  SHA256_Init(&state);
  std::vector<std::uint8_t> buffer(1 << 18);
  for (;;) {
    auto size = file->read(buffer);
    // A digest of part of the file would be wrong, so a failed read discards it.
    if (!size) return std::nullopt;
    if (*size == 0) break;
    SHA256_Update(&state, buffer.data(), *size);
  }
  std::array<std::uint8_t, SHA256_DIGEST_LENGTH> digest = {};
  SHA256_Final(digest.data(), &state);
  return text::to_hex(digest);
}

std::optional<std::string> if_signed(platform::Result<std::string> thumbprint) {
  if (!thumbprint) return std::nullopt;
  return *std::move(thumbprint);
}

std::optional<int> process_for_app(const std::string& path) {
  std::error_code missing;
  // Links are resolved first, so the search for processes gets the real path of the program.
  std::string canonical = std::filesystem::canonical(path, missing);
  if (missing) return std::nullopt;
  auto processes = child_process::processes_running(canonical);
  if (!processes) {
    LOG_WARN_TO("device_posture::macos", "failed to scan processes for an application")
        .with("path", text::quoted(canonical))
        .with("error", processes.error());
  }
  // A failed scan is logged and then counts as no process, so the application is reported as not
  // running.
  if (!processes || processes->empty()) return std::nullopt;
  return processes->front();
}

}  // namespace

std::optional<std::string> expand_environment_variables(const std::string& path) {
  if (!text::is_utf8(path)) {
    LOG_WARN_TO(target, "Device posture path {} not valid unicode", text::quoted(path));
    return path;
  }
  // Braced references go first, because the second pass would read "${NAME}" as a variable called
  // "{NAME}". Values inserted by the first pass are searched again by the second.
  auto expanded = expand(expand(path, "${", "}"), "$", " \t\n\r/:=\\");
  LOG_DEBUG_TO(target, "Device posture path {} expanded to {}", text::quoted(path),
               text::quoted(expanded));
  // Checked after expansion, since a variable's value can bring in "..". Whole components are
  // compared, so a name like "a..b" is allowed.
  if (std::ranges::count(fs::components(expanded), "..") == 0) return expanded;
  LOG_WARN_TO(target, "Device posture path {} expanded from {} contains invalid component '..'",
              text::quoted(expanded), text::quoted(path));
  return std::nullopt;
}

measured::File measure_file(const std::string& path) {
  auto expanded = expand_environment_variables(path);
  if (!expanded) return {.path = path};
  auto file = platform::resolve(*expanded);
  std::error_code missing;
  // The overload with an error code reports a missing file as false instead of throwing. It
  // follows links.
  if (!std::filesystem::is_regular_file(file, missing)) return {.path = path};
  return {.path = path,
          .exists = true,
          .thumbprint = if_signed(platform::signer_thumbprint_of_file(file)),
          .sha256 = sha256(file)};
}

measured::Application measure_application(const std::string& path) {
  auto expanded = expand_environment_variables(path);
  if (!expanded) return {.path = path};
  auto file = platform::resolve(*expanded);
  std::error_code failure;
  if (!std::filesystem::is_regular_file(file, failure)) {
    LOG_WARN_TO(target, "Expanded application path is not a file")
        .with("expanded_path", *expanded)
        .with("metadata", failure ? failure.message() : "not a regular file");
    return {.path = path};
  }
  // While the application runs, the thumbprint is that of the process and not of the file. The
  // digest is that of the file in both cases.
  auto process = process_for_app(file);
  return {.path = path,
          .running = process.has_value(),
          .thumbprint = if_signed(process ? platform::signer_thumbprint_of_process(*process)
                                          : platform::signer_thumbprint_of_file(file)),
          .sha256 = sha256(file)};
}

}  // namespace posture_checks
