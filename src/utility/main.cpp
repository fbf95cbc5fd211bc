#include "base/paths.h"
#include "utility/launcher.h"
#include "utility/options.h"
#include "utility/start_up.h"

int main(int argc, char** argv) {
  SetupLogAndRegistry();
  if (GetProgramName() == kLauncherName) {
    LaunchKIV();
    return 0;
  }
  return ParseOptions(argc, argv);
}
