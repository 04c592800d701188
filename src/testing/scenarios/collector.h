#pragma once

#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/paths.h"
#include "scenarios/product.h"

namespace scenarios {

// An ordinary user runs vayl-diag, and a support engineer unpacks what it has made.
class Collector : public Product {
 protected:
  bed::Words collector(const bed::Words& options) {
    bed::Words words = {"--nobody", mac.program("vayl-diag")};
    words.insert(words.end(), options.begin(), options.end());
    return words;
  }

  // A folder that anybody may write to.
  static std::string desktop() {
    const std::string path = platform::resolve("/Users/Shared/Desktop");
    std::filesystem::create_directories(path);
    std::filesystem::permissions(path, std::filesystem::perms(0777));
    return path;
  }

  // Gives what the program has told its user.
  std::string collect(bed::Words options = {}) {
    const std::string archive = desktop() + "/archive.zip";
    std::filesystem::remove(archive);
    options.insert(options.begin(), {"--output", archive});
    const bed::Outcome outcome = mac.run(collector(options));
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
    EXPECT_THAT(outcome.output,
                testing::EndsWith("Debugging information stored in: " + archive + "\n"));
    unpack(archive);
    return outcome.output;
  }

  void unpack(const std::string& archive) {
    std::filesystem::remove_all(unpacked());
    std::filesystem::create_directories(unpacked());
    const bed::Outcome unzip = mac.run({"unzip", "-q", archive, "-d", unpacked()});
    EXPECT_EQ(unzip.status, 0) << unzip.errors << unzip.output;
  }
  static std::string unpacked() { return platform::resolve("/Users/Shared/archive"); }

  static std::string entry(const std::string& name) {
    std::ifstream file(unpacked() + "/" + name, std::ios::binary);
    EXPECT_TRUE(file) << "there is no " << name;
    return (std::ostringstream() << file.rdbuf()).str();
  }
  // Those that hold the text, whatever their form.
  std::string entries_with(const std::string& text) {
    return mac
        .run({"grep", "--recursive", "--files-with-matches", "--text", "--fixed-strings",
              "--regexp", text, unpacked()})
        .output;
  }
};

}  // namespace scenarios
