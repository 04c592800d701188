/*
 * Tests files, directories, removal and paths on a real file system, with the links, pipes and
 * deep trees that another user could plant. The fixture gives a test its own directory, and the
 * helpers fill it. Many tests check twice: the error that comes back, and what is left on disk
 * afterwards. The last one runs some of the same operations as tasks.
 */
#include "fs/file.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "async/testing.h"
#include "fs/async.h"
#include "fs/directory.h"
#include "fs/path.h"
#include "fs/remove.h"
#include "platform/paths.h"
#include "platform/temporary_root.h"

namespace fs {
namespace {

using error::IoKind;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

class FileTest : public testing::Test {
 protected:
  // A failed ASSERT in a helper ends the helper, not the test that called it.
  void write(const std::string& path, std::string_view text) {
    ASSERT_TRUE(create_file_nofollow(path)->write_all(text));
  }
  void link(const std::string& to, const std::string& path) {
    ASSERT_EQ(::symlink(to.c_str(), path.c_str()), 0);
  }

  platform::TemporaryRoot root_;
  std::string directory_ = *create_dir_all_safe(platform::resolve("/a/b"));
  std::string file_ = directory_ + "/file";
};

TEST_F(FileTest, ALinkIsRefusedOnlyAsTheLastComponent) {
  write(file_, "text");
  std::string planted = directory_ + "/planted";
  // The link leads to a readable file, so ELOOP can come only from the link itself and not from a
  // missing target.
  link(file_, planted);
  EXPECT_EQ(open_nofollow(planted).error().code(), ELOOP);
  EXPECT_EQ(read_nofollow(planted).error().code(), ELOOP);
  EXPECT_EQ(create_file_nofollow(planted).error().code(), ELOOP);
  EXPECT_EQ(open_append_nofollow(planted).error().code(), ELOOP);
  EXPECT_EQ(copy_nofollow(file_, planted).error().code(), ELOOP);
  // The source is refused before the destination is opened for writing, so the file keeps its
  // text, as the last line of this test confirms.
  EXPECT_EQ(copy_nofollow(planted, file_).error().code(), ELOOP);

  link(directory_, platform::resolve("/way"));
  EXPECT_EQ(read_to_string_nofollow(platform::resolve("/way/file")), "text");
}

TEST_F(FileTest, APlantedPipeStopsNobody) {
  ASSERT_EQ(::mkfifo(file_.c_str(), 0666), 0);
  // A pipe without a writer reads as ended, hence empty and not an error.
  EXPECT_THAT(*read_nofollow(file_), IsEmpty());
  // Opening for writing without waiting fails with ENXIO as long as nobody has the pipe open for
  // reading.
  EXPECT_EQ(create_file_nofollow(file_).error().code(), ENXIO);
  EXPECT_EQ(open_append_nofollow(file_).error().code(), ENXIO);
  // On Linux O_RDWR opens both ends without waiting. Now there is a writer that has sent nothing,
  // so a read reports EAGAIN instead of the end.
  platform::Descriptor other_end(::open(file_.c_str(), O_RDWR));
  EXPECT_EQ(read_nofollow(file_).error().code(), EAGAIN);
}

TEST_F(FileTest, CreatesAppendsAndCopies) {
  EXPECT_TRUE(open_append_nofollow(file_)->write_all("one"));
  EXPECT_TRUE(open_append_nofollow(file_)->write_all(" two"));
  EXPECT_EQ(copy_nofollow(file_, directory_ + "/copy").value(), 7u);
  // Shorter than the old content on purpose: without truncation the file would read "3ne two".
  write(file_, "3");
  EXPECT_EQ(read_to_string_nofollow(file_), "3");
  EXPECT_EQ(read_to_string_nofollow(directory_ + "/copy"), "one two");
}

TEST_F(FileTest, ReadsWhatHasNoSizeAndWhatIsNoText) {
  // Files in /proc report a size of 0, so the content is found only by reading on until the end.
  EXPECT_FALSE(read_nofollow("/proc/self/status")->empty());
  std::string large(300'000, 'x');
  write(file_, large);
  EXPECT_EQ(read_to_string_nofollow(file_), large);

  // The byte 0xff occurs nowhere in UTF-8, so the bytes can be read but not as a string.
  write(file_, "\xff");
  EXPECT_THAT(*read_nofollow(file_), testing::ElementsAre(0xff));
  EXPECT_EQ(read_to_string_nofollow(file_).error().kind(), IoKind::invalid_data);
  EXPECT_EQ(read_nofollow(directory_ + "/none").error().kind(), IoKind::not_found);
}

TEST_F(FileTest, ReadsNoMoreThanAskedForAndWaitsForNobody) {
  write(file_, "12345");
  // The limit is inclusive: 5 bytes pass with 5 and fail with 4.
  EXPECT_EQ(read_nofollow(file_, 5)->size(), 5u);
  EXPECT_EQ(read_nofollow(file_, 4).error().code(), EFBIG);
  // The limit must also bound the memory reserved. For this size and a limit of 4 that is 5 bytes,
  // not a terabyte.
  ASSERT_EQ(::truncate(file_.c_str(), off_t{1} << 40), 0);  // a terabyte without content
  EXPECT_EQ(read_nofollow(file_, 4).error().code(), EFBIG);

  std::string pipe = directory_ + "/pipe";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  EXPECT_THAT(*read_nofollow(pipe), IsEmpty());
}

TEST_F(FileTest, MakesDirectories) {
  std::string deep = directory_ + "/c/d/";
  // The path comes back as it was given, with its slash. The second call finds the directory there
  // and succeeds as well.
  EXPECT_EQ(create_dir_all_safe(deep), deep);
  EXPECT_EQ(create_dir_all_safe(deep), deep);
  EXPECT_TRUE(allow_user_write_access(deep));
  struct stat status = {};
  ASSERT_EQ(::stat(deep.c_str(), &status), 0);
  // The usual umask of 022 would have made this 01755 if it applied.
  EXPECT_EQ(status.st_mode & 07777, 01777u);

  std::string link = directory_ + "/link-to-c";
  ASSERT_EQ(::symlink("c", link.c_str()), 0);
  EXPECT_FALSE(allow_user_write_access(link));
  // A slash at the end makes the system resolve the link, so the refusal depends on the slash
  // being stripped first.
  EXPECT_FALSE(allow_user_write_access(link + "/"));

  write(file_, "");
  // Success does not promise a directory: a plain file at the path counts too. Only going below it
  // fails, with ENOTDIR, and that does not set off the making of parents.
  EXPECT_TRUE(create_dir_all_safe(file_));
  EXPECT_EQ(create_dir_all_safe(file_ + "/below").error().code(), ENOTDIR);
}

TEST_F(FileTest, RemovingATreeLeavesWhatItsLinksPointTo) {
  write(file_, "kept");
  std::string tree = directory_ + "/tree";
  ASSERT_TRUE(create_dir_all_safe(tree + "/deep/deeper"));
  write(tree + "/deep/file", "");
  // Points back to the directory that holds the tree. A removal that followed it would delete the
  // file beside the tree.
  link(directory_, tree + "/deep/up");
  link(file_, tree + "/file");
  link(tree, directory_ + "/link");

  // Despite the slash, just the link is removed; the listing still has the tree it pointed to.
  EXPECT_TRUE(remove_dir_all_nofollow(directory_ + "/link/"));
  EXPECT_THAT(*read_dir(directory_), UnorderedElementsAre("file", "tree"));
  EXPECT_TRUE(remove_dir_all_nofollow(tree));
  EXPECT_THAT(*read_dir(directory_), UnorderedElementsAre("file"));

  EXPECT_EQ(remove_dir_all_nofollow(file_).error().code(), ENOTDIR);
  EXPECT_EQ(remove_dir_all_nofollow(tree).error().kind(), IoKind::not_found);
  EXPECT_EQ(remove_file_nofollow(tree).error().kind(), IoKind::not_found);
  EXPECT_EQ(read_to_string_nofollow(file_), "kept");
}

// A user may have made it, in a folder that root cleans.
TEST_F(FileTest, RemovesATreeThatIsDeeperThanAProcessMayOpenFiles) {
  rlimit before = {};
  ASSERT_EQ(::getrlimit(RLIMIT_NOFILE, &before), 0);
  // Lowers the soft limit to 256 while the tree is over 300 levels deep, so a removal that held a
  // descriptor open for each level would run out.
  const rlimit usual = {.rlim_cur = 256, .rlim_max = before.rlim_max};
  ASSERT_EQ(::setrlimit(RLIMIT_NOFILE, &usual), 0);
  const std::string tree = directory_ + "/tree";
  std::string deepest = tree;
  for (int i = 0; i < 300; ++i) deepest += "/d";
  ASSERT_TRUE(create_dir_all_safe(deepest + "/.removing-1"));
  write(deepest + "/file", "");
  ASSERT_TRUE(create_dir_all_safe(tree + "/.removing-1/full"));
  EXPECT_TRUE(remove_dir_all_nofollow(tree));
  EXPECT_THAT(*read_dir(directory_), IsEmpty());
  // The limit holds for the whole process, so later tests would inherit it.
  EXPECT_EQ(::setrlimit(RLIMIT_NOFILE, &before), 0);
}

TEST_F(FileTest, RemovesBelowABaseThroughRealDirectoriesOnly) {
  std::string outside = platform::resolve("/outside");
  ASSERT_TRUE(create_dir_all_safe(outside + "/c"));
  ASSERT_TRUE(create_dir_all_safe(directory_ + "/c/d"));
  link(outside, directory_ + "/link");
  write(directory_ + "/c/file", "");
  auto remove = [&](const std::string& path) {
    return remove_path_under_nofollow(directory_, path);
  };

  // A link on the way is not followed but refused as no directory. The check of the outside
  // directory at the end shows that its content survived.
  EXPECT_EQ(remove("link/c").error().code(), ENOTDIR);
  // Invalid are paths that are absolute, contain ".." or start with ".", even where, like
  // "c/../../outside", they begin with a real directory.
  for (const char* path : {"../outside", "c/../../outside", "/outside", "./c", "."}) {
    EXPECT_EQ(remove(path).error().kind(), IoKind::invalid_input) << path;
  }
  // Nothing to remove counts as success. The last path does name something: doubled slashes, an
  // inner "." and a slash at the end are ignored, so c/file goes and d stays.
  for (const char* path : {"", "none", "none/none", "c//./file/"})
    EXPECT_TRUE(remove(path)) << path;
  EXPECT_THAT(*read_dir(directory_ + "/c"), UnorderedElementsAre("d"));
  EXPECT_TRUE(remove("c"));
  // As the last component a link may be removed, and what it points to stays.
  EXPECT_TRUE(remove("link"));
  EXPECT_THAT(*read_dir(directory_), IsEmpty());
  EXPECT_THAT(*read_dir(outside), UnorderedElementsAre("c"));
  // The base itself must exist, unlike the path below it.
  EXPECT_FALSE(remove_path_under_nofollow(directory_ + "/none", "c"));
}

TEST(Path, HasTwoHalves) {
  using Half = std::optional<std::string>;
  // A half without a value means that there is none. The root and the empty path have neither, a
  // bare name has the parent ".", and a path ending in ".." has a parent but no name.
  const struct {
    const char* path;
    Half parent;
    Half name;
  } cases[] = {
      {"/a/b", "/a", "b"},
      {"/a", "/", "a"},
      {"a", ".", "a"},
      {"a/b//", "a", "b"},
      {"/a//b/./", "/a", "b"},
      {"/", std::nullopt, std::nullopt},
      {"", std::nullopt, std::nullopt},
      {"/a/..", "/a", std::nullopt},
  };
  for (const auto& [path, parent, name] : cases) {
    EXPECT_EQ(parent_directory(path), parent) << path;
    EXPECT_EQ(file_name(path), name) << path;
  }
}

// Doubled slashes, "." and a slash at the end make no difference, while a leading slash and the
// case of letters do.
TEST(Path, IsTheSameByItsComponents) {
  EXPECT_TRUE(same_path("/a/b", "//a/./b/"));
  EXPECT_TRUE(same_path("/", "//."));
  EXPECT_FALSE(same_path("/a/b", "a/b"));
  EXPECT_FALSE(same_path("/a/b", "/a/b/c"));
  EXPECT_FALSE(same_path("/a/b", "/a/B"));
}

ASYNC_TEST_ON_THREADS(AsyncFile, AnswersAsTheBlockingFunctionsDo) {
  platform::TemporaryRoot root;
  std::string directory = platform::resolve("/x");
  // The ASSERT macros of GoogleTest contain a plain return, which a coroutine may not have.
  CO_ASSERT(co_await async_::create_dir_all_safe(directory));
  std::string file = directory + "/file";
  EXPECT_TRUE(co_await async_::atomic_write(file, "one"));
  EXPECT_EQ(co_await async_::read_to_string_nofollow(file), "one");
  EXPECT_TRUE(co_await async_::remove_dir_all_nofollow(directory));
  // The kind passes through the task unchanged; IoKind::other would mean that an exception had
  // been converted.
  EXPECT_EQ((co_await async_::read_nofollow(file)).error().kind(), IoKind::not_found);
}

}  // namespace
}  // namespace fs
