/*
 * Builds small trees of executable scripts under a temporary root and looks for "tool" with
 * "trusted" as the one trusted folder. find() sets PATH for the whole process, so the fixture
 * saves the old value when it is constructed and puts it back when it is destroyed.
 */
#include "child_process/trusted_location.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace child_process {
namespace {

namespace files = std::filesystem;

class TrustedLocation : public testing::Test {
 protected:
  ~TrustedLocation() override { ::setenv("PATH", search_path_.c_str(), 1); }

  std::string make(const std::string& program) {
    const files::path path = folder(program);
    files::create_directories(path.parent_path());
    std::ofstream(path) << "#!/bin/sh\n";
    files::permissions(path, files::perms(0755));
    return path;
  }
  std::string folder(const std::string& name) const { return platform::resolve("/" + name); }

  // The program found, or why there is none.
  std::string find(const std::string& search_path) const {
    ::setenv("PATH", search_path.c_str(), 1);
    auto command = create_command_from_trusted_locations("tool", {folder("trusted")});
    return command ? command->program : command.error().to_text();
  }

  platform::TemporaryRoot root_;

 private:
  const std::string search_path_ = std::getenv("PATH");
};

TEST_F(TrustedLocation, IsWhereTheFolderReallyLies) {
  const std::string good = make("trusted/bin/tool");
  make("trusted-not/tool");
  make("other/tool");
  const std::string untrusted = "Could not find tool in trusted locations: " + folder("trusted");

  // The untrusted copy comes first on PATH and is skipped.
  EXPECT_EQ(find(folder("other") + ":" + folder("trusted/bin")), good);
  // "trusted-not" begins with the text of the trusted folder but is another path component.
  EXPECT_EQ(find(folder("other") + "::" + folder("trusted-not")), untrusted);
  // Begins inside the trusted folder, yet resolves to "other"; the link below does the same.
  EXPECT_EQ(find(folder("trusted/bin/../../other")), untrusted);
  files::create_symlink(folder("other"), folder("trusted/link"));
  EXPECT_EQ(find(folder("trusted/link")), untrusted);
  files::permissions(good, files::perms(0644));
  EXPECT_EQ(find(folder("trusted/bin")), untrusted);
}

TEST_F(TrustedLocation, MustBeRootsAloneForRoot) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can tell";
  const std::string good = make("trusted/tool");
  EXPECT_EQ(find(folder("trusted")), good);
  // Others could now swap the tool, since the folder is writable and not sticky.
  files::permissions(folder("trusted"), files::perms(0777));
  EXPECT_NE(find(folder("trusted")), good);
  // Back to the mode that passed, so that the owner alone decides the next search.
  files::permissions(folder("trusted"), files::perms(0755));
  ASSERT_EQ(::chown(good.c_str(), 65534, 65534), 0);
  EXPECT_NE(find(folder("trusted")), good);
}

}  // namespace
}  // namespace child_process
