/*
 * Mounts a 16 MB tmpfs over the daemon's data directory while a Disk object lives, so that a test
 * can fill it up and free it again.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdio>

#include "bed/process.h"
#include "paths/paths.h"

namespace scenarios {

// A small disk for the daemon's data. Programs see it that are started later.
class Disk {
 public:
  Disk() {
    paths::create_data_dir().value();
    run({"/bin/mount", "-t", "tmpfs", "-o", "size=16m,mode=755", "tmpfs", paths::app_data_path()});
  }
  Disk(const Disk&) = delete;
  // A lazy unmount succeeds even while a program still has files open there.
  ~Disk() { run({"/bin/umount", "--lazy", paths::app_data_path()}); }

  // cat ends only by failing when no space is left, and the leading ! turns that failure into the
  // status 0 that run expects. The ballast path reaches the script as $0.
  void fill() const { run({"/bin/sh", "-c", "! cat /dev/zero >\"$0\" 2>/dev/null", ballast()}); }
  void make_room() const { std::remove(ballast().c_str()); }

 private:
  static std::string ballast() { return paths::app_data_path() + "/ballast"; }
  static void run(const bed::Words& words) {
    auto outcome = bed::Process(words).wait();
    EXPECT_EQ(outcome.status, 0) << outcome.errors;
  }
};

}  // namespace scenarios
