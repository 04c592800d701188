/*
 * Checks that paths lead below a temporary root and back, and that the former root returns when
 * the temporary one ends.
 */
#include "platform/paths.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/temporary_root.h"

namespace platform {

TEST(Paths, LeadIntoTheRootAndBack) {
  const std::string& outer = root();
  {
    TemporaryRoot temporary;
    std::string data = resolve("/Library/Application Support");
    EXPECT_EQ(data, root() + "/Library/Application Support");
    EXPECT_EQ(unresolve(data), "/Library/Application Support");
    EXPECT_EQ(unresolve(root()), "/");
    // Resolving twice must not put the root in front twice.
    EXPECT_EQ(resolve(data), data);
    EXPECT_EQ(resolve("settings.json"), "settings.json");
    // This begins with the root's letters but lies beside it, as no slash follows them.
    std::string neighbour = root() + "2/file";
    EXPECT_EQ(unresolve(neighbour), neighbour);
    EXPECT_TRUE(std::filesystem::is_directory(resolve("/tmp")));
  }
  EXPECT_EQ(root(), outer);
}

}  // namespace platform
