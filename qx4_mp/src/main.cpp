/*
 * Runs the title as a windowed app, whose result becomes the exit code.
 */
#include "platform/process.h"
#include "qx4_mp_app.h"

int main(int argc, char** argv) {
  platform::ExportComputerName();
  return zub::ui::RunWindowedApp(argc, argv, GetTitleAppCreator());
}
