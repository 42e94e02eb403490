#include "qx4_mp_app.h"

int main(int argc, char** argv) {
  return zub::ui::RunWindowedApp(argc, argv, GetTitleAppCreator());
}
