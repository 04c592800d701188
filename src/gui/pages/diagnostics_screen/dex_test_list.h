#pragma once

#include <QWidget>
#include <vector>

#include "connection_quality/dex_tests.h"

namespace diagnostics_screen {

// The administrator's tests with their latest results, one row each. A row opens to show where the
// time went.
class DexTestList : public QWidget {
 public:
  DexTestList();
  void show_tests(const std::vector<connection_quality::DexTest>& tests, timing::WallTime now);

 private:
  class Row;
  QWidget* rows_place_;
  std::vector<Row*> rows_;
};

}  // namespace diagnostics_screen
