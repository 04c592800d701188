#pragma once

#include "scenarios/product.h"

namespace scenarios {

// An ordinary user runs vayl-diag, and a support engineer unpacks what it has made.
class Collector : public Product {
 protected:
  // For Mac::start() and run().
  bed::Words collector(const bed::Words& options);
  // Runs the program, unpacks its archive and gives what it has told its user.
  std::string collect(bed::Words options = {});
  // The file of the last archive.
  static std::string archive();

  void unpack(const std::string& archive);
  // Reads a file of the archive that was unpacked last.
  static std::string entry(const std::string& name);
  // The files that hold the text, whatever their form; a line each.
  std::string entries_with(const std::string& text);
};

}  // namespace scenarios
