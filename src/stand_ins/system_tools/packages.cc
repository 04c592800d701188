/*
 * Installs packages and keeps their receipts. installer reads the package's head; then an Unpacked
 * object takes the lock, extracts the archive into its folder, runs the preinstall script and
 * renames the payload into place. The receipt is written next, and the postinstall script runs
 * last. The object lives as long as the try block, so its folder is cleared on failure too.
 * pkgutil shares only the receipts with this, and takes no lock.
 */
#include "system_tools/packages.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "platform/descriptor.h"
#include "platform/package.h"
#include "platform/paths.h"
#include "platform/spawn.h"
#include "plist/plist.h"

namespace system_tools {

namespace {

namespace files = std::filesystem;

// Runs a command and returns its exit code, or -1.
int run(platform::Command command) {
  command.environment = {"PATH=/usr/bin:/bin:/usr/sbin:/sbin"};
  auto child = platform::spawn(command);
  int status = -1;
  if (!child || ::waitpid(*child, &status, 0) < 0) return -1;
  // A command that a signal ended has no exit code and gives -1, so it counts as failed wherever 0
  // is expected.
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

files::path receipt_of(const std::string& identifier) {
  return platform::resolve("/var/db/receipts/" + identifier + ".plist");
}

// The system installs one package after the other. The scripts hold the lock too, and go on when
// the installer is killed.
platform::Descriptor take_lock() {
  const files::path file = platform::resolve("/var/db/platform/installer.lock");
  files::create_directories(file.parent_path());
  // O_CLOEXEC keeps the lock from commands that do not get it as their input. A script that does
  // get it shares the same open file, and flock holds until the last descriptor of that is closed.
  platform::Descriptor lock(::open(file.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  ::flock(lock.get(), LOCK_EX);
  return lock;
}

// On the file system of its target, so that files can be renamed. Nobody but root looks into it.
class Unpacked {
 public:
  Unpacked() {
    files::remove_all(folder_);  // of one that was killed
    files::create_directories(folder_);
    files::permissions(folder_, files::perms::owner_all);
  }
  Unpacked(const Unpacked&) = delete;
  ~Unpacked() {
    // A destructor must not throw, so a failed removal is passed over; the next installer clears
    // the folder.
    std::error_code ignored;
    files::remove_all(folder_, ignored);
  }

  bool unpack(const std::string& package, off_t begin) const {
    platform::Descriptor archive(::open(package.c_str(), O_RDONLY | O_CLOEXEC));
    // tar inherits the descriptor with its offset, so it reads from the end of the head on.
    return archive && ::lseek(archive.get(), begin, SEEK_SET) == begin &&
           run({.program = "/usr/bin/tar",
                .arguments = {"--extract", "--zstd", "--directory", folder_},
                .input = archive.get(),
                .error = STDERR_FILENO}) == 0;
  }

  // With what the system's installer tells a script: the package, the target folder and the volume.
  bool run_script(const std::string& name, const std::string& package) const {
    const files::path script = folder_ / "Scripts" / name;
    // A package need not have the script; that counts as success.
    return !files::exists(script) || run({.program = script,
                                          .arguments = {package, "/", platform::root()},
                                          .input = lock_.get()}) == 0;
  }

  void put_in_place() const {
    const files::path payload = folder_ / "Payload";
    // The iterator gives a directory before what is in it, so the target folder exists before a
    // file is renamed into it. "Payload/usr/bin/x" goes to "/usr/bin/x" below the root.
    for (const auto& entry : files::recursive_directory_iterator(payload)) {
      const files::path target =
          platform::resolve("/" + entry.path().lexically_relative(payload).string());
      if (entry.is_directory()) {
        files::create_directories(target);
      } else {
        files::rename(entry.path(), target);
      }
    }
  }

 private:
  const files::path folder_ = platform::resolve("/var/db/platform/installer");
  // As a member it is taken before the constructor's body clears the folder, and released after
  // the destructor's body has removed it. No other installer can use the folder in between.
  const platform::Descriptor lock_ = take_lock();
};

// Nobody finds half of a receipt.
void leave_receipt(const platform::PackageInfo& info) {
  const files::path receipt = receipt_of(info.identifier);
  files::create_directories(receipt.parent_path());
  const files::path draft = receipt.string() + ".new";
  // The stream is a temporary that closes at the end of this statement, so the draft is written
  // out before it is renamed.
  std::ofstream(draft) << fmt::format(
      "<plist version=\"1.0\">\n<dict>\n\t<key>PackageIdentifier</key>\n\t<string>{}</string>\n"
      "\t<key>PackageVersion</key>\n\t<string>{}</string>\n</dict>\n</plist>\n",
      info.identifier, info.version);
  files::rename(draft, receipt);
}

// Gives nothing for a text that does not parse, is no dictionary or lacks a PackageVersion string;
// pkgutil then reports that there is no receipt.
std::optional<std::string> version_in(const files::path& receipt) {
  std::ifstream file(receipt, std::ios::binary);
  auto list = plist::parse(std::string(std::istreambuf_iterator<char>(file), {}));
  const auto* content = list ? list->as_dictionary() : nullptr;
  const auto* version = content ? content->find("PackageVersion") : nullptr;
  return version && version->as_string() ? std::optional(*version->as_string()) : std::nullopt;
}

int fail(std::string_view reason) {
  fmt::print(stderr, "installer: {}\n", reason);
  return 1;
}

}  // namespace

int installer(const Arguments& arguments) {
  // The size is checked first because arguments[2] is read right after. Comparing that one with
  // itself lets any path through.
  if (arguments.size() != 5 ||
      arguments != Arguments{"-verboseR", "-pkg", arguments[2], "-target", "/"})
    return fail("these arguments are not understood");
  const std::string& package = arguments[2];
  auto info = platform::read_package_info(package);
  if (!info) return fail("Error - the package path specified was invalid: '" + package + "'.");
  // The archive begins right after this line, so its length is the offset: "a.b" and "1.2" give
  // "package a.b 1.2" and a line feed, 16 bytes.
  const std::string head = fmt::format("package {} {}\n", info->identifier, info->version);
  try {
    Unpacked unpacked;
    if (!unpacked.unpack(package, static_cast<off_t>(head.size())))
      return fail("The install failed. (The package is damaged.)");
    fmt::print("installer:PHASE:Running package scripts…\n");
    if (!unpacked.run_script("preinstall", package))
      return fail("The install failed. (The preinstall script has failed.)");
    fmt::print("installer:PHASE:Writing files…\n");
    unpacked.put_in_place();
    // Comes before the postinstall script, so the receipt stays even if that script fails.
    leave_receipt(*info);
    fmt::print("installer:PHASE:Running package scripts…\n");
    if (!unpacked.run_script("postinstall", package))
      return fail("The install failed. (The postinstall script has failed.)");
  } catch (const files::filesystem_error& error) {
    return fail(fmt::format("The install failed. ({})", error.what()));
  }
  fmt::print("installer:%100.000000\ninstaller: The install was successful.\n");
  return 0;
}

int pkgutil(const Arguments& arguments) {
  if (arguments.size() != 2 || (arguments[0] != "--pkg-info" && arguments[0] != "--forget")) {
    fmt::print(stderr, "these arguments are not understood\n");
    return 1;
  }
  const std::string& identifier = arguments[1];
  const files::path receipt = receipt_of(identifier);
  std::error_code failure;
  if (arguments[0] == "--forget" && files::remove(receipt, failure)) {
    fmt::print("Forgot package '{}' on '/'.\n", identifier);
    return 0;
  }
  // A --forget that removed nothing also gets here, and goes on to the message below.
  if (auto version = version_in(receipt); version && arguments[0] == "--pkg-info") {
    fmt::print("package-id: {}\nversion: {}\nvolume: /\nlocation: \n", identifier, *version);
    return 0;
  }
  fmt::print(stderr, "No receipt for '{}' found at '/'.\n", identifier);
  return 1;
}

}  // namespace system_tools
