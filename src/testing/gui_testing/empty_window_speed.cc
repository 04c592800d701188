// A window with nothing in it: the least that an app with Qt takes.

#include <QApplication>
#include <QWidget>

int main(int argc, char** argv) {
  QApplication application(argc, argv);
  QWidget window;
  window.setWindowTitle("Empty");
  window.resize(900, 680);
  window.show();
  return QApplication::exec();
}
