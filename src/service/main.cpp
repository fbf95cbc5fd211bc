#include <malloc.h>
#include <sys/stat.h>

#include <chrono>
#include <memory>

#include "base/boost_asio.h"
#include "base/log_setup.h"
#include "base/logger.h"
#include "base/obj_mgr.h"
#include "base/paths.h"
#include "base/process.h"
#include "base/timer.h"
#include "crash/crash_handler.h"
#include "crypto/keyring.h"
#include "crypto/lib_crypto.h"
#include "dbus/service.h"
#include "desktop/active_session_monitor.h"
#include "input/uinput.h"
#include "media/pulse_audio.h"
#include "service/service_process.h"
#include "service/termination.h"

namespace {

constexpr char kTag[] = "Core";
constexpr int kStartFailed = 255;

/// Lets the memory of ended sessions go back to the system. Their dozens of threads would each get
/// an arena, and their pictures would soon lie within these: 60 MB stayed after 200 sessions.
void LimitMemory() {
  mallopt(M_ARENA_MAX, 2);
  mallopt(M_MMAP_THRESHOLD, 256 * 1024);
}

void PrepareCrashDumps() {
  const std::string directory = GetExeDir() + "/dump", of_users = directory + "/user";
  InstallCrashHandler(directory);
  // The programs of the desktop put theirs here. As in /tmp, each user removes only his own.
  if (mkdir(of_users.c_str(), 0700) == 0) chmod(of_users.c_str(), 01777);
}

/// Looks for the desktop's sound server, which is up a little later than its user, until it is
/// found and freed from what a killed run left there.
void FreeSoundLater(int tries = 15) {
  if (tries == 0) return;
  RunLater(*GLOBAL_ASIO, std::chrono::seconds(2), [tries, &sound = PulseAudio::Instance()] {
    if (!sound.SetEnvironmentVariables()) FreeSoundLater(tries - 1);
  });
}

}  // namespace

int main() {
  LimitMemory();
  RaiseFileLimit();  // each transfer of a viewer's holds files open
  InitLogRegistry();
  InitLogging();
  GLOBAL_ASIO = std::make_shared<BoostAsio>("GLOBAL_ASIO", 4);
  PrepareCrashDumps();
  Termination::Watch();
  // First of all: what follows touches things that another instance may be using.
  if (!DBus::Service::Start()) {
    LogError(LOG_QMF, "[{}] The service cannot work without its name on the bus", kTag);
    Termination::ExitNow(kStartFailed);
  }
  Termination::CleanRuntimeDir();  // of a run that was killed
  LIB_CRYPTO::Init();
  Keyring::Instance().Init();
  Systemd::ActiveSessionMonitor::Instance().connect([](auto...) { FreeSoundLater(); });
  FreeSoundLater();
  UInput::Instance().Create(1920, 1080);

  auto service = std::make_unique<ServiceProcess>();
  service->Start();
  Termination::Wait();

  bool ended = service->Stop();
  ended &= CObjMgr::Instance().Stop();
  Termination::CleanRuntimeDir();
  LogInfo(LOG_QMF, "[{}] QMFeature exit(0)", kTag);
  if (!ended) Termination::ExitNow(0);  // a thread still uses what would be destroyed now

  service.reset();
  UInput::Instance().Destroy();
  Termination::Finish();
  GLOBAL_ASIO.reset();
  return 0;
}
