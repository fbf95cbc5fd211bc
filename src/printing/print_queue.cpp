#include "printing/print_queue.h"

#include <cups/cups.h>
#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>

#include "base/logger.h"
#include "base/packages.h"
#include "base/process.h"
#include "base/quit_flag.h"
#include "base/within.h"

namespace {

constexpr char kTag[] = "PrintMgr";
/// While CUPS restarts, its socket takes requests and nobody answers.
constexpr std::chrono::seconds kAnswerLimit{3};

/// The CUPS client library. Loaded at run time, since many hosts do without printing.
struct CupsLib {
  CupsLib() {
    void* library = dlopen("libcups.so", RTLD_LAZY);
    if (!library) library = dlopen("libcups.so.2", RTLD_LAZY);
    if (!library) {
      LogError(LOG_QMF, "[{}] libcups cannot be loaded", kTag);
      return;
    }
    Bind(library, "cupsGetDests", &get_dests);
    Bind(library, "cupsFreeDests", &free_dests);
    Bind(library, "cupsGetJobs", &get_jobs);
    Bind(library, "cupsFreeJobs", &free_jobs);
  }
  template <typename Function>
  static void Bind(void* library, const char* name, Function** function) {
    *function = reinterpret_cast<Function*>(dlsym(library, name));
  }
  static const CupsLib& Instance() {
    static const CupsLib library;
    return library;
  }

  decltype(cupsGetDests)* get_dests = nullptr;
  decltype(cupsFreeDests)* free_dests = nullptr;
  decltype(cupsGetJobs)* get_jobs = nullptr;
  decltype(cupsFreeJobs)* free_jobs = nullptr;
};

int RunTool(std::vector<std::string> command) {
  // When the service ends, others wait too; what is left undone is done at its next start.
  command.insert(command.begin(), g_QuitRequested ? "2" : "5");
  return SystemFull("timeout", command);
}

/// The description of a PDF printer that came with cups-pdf; empty when there is none.
std::string FindPpd() {
  const std::vector<std::string> candidates =
      PackageManager::Instance().use_deb_
          ? std::vector<std::string>{"/usr/share/ppd/cups-pdf/CUPS-PDF.ppd",
                                     "/usr/share/ppd/cups-pdf/CUPS-PDF_opt.ppd"}
          : std::vector<std::string>{"/etc/cups/ppd/Cups-PDF.ppd",
                                     "/usr/share/cups/model/CUPS-PDF.ppd",
                                     "/usr/share/cups/model/CUPS-PDF_opt.ppd"};
  std::error_code ignored;
  for (const std::string& path : candidates)
    if (std::filesystem::exists(path, ignored)) return path;
  return "";
}

}  // namespace

namespace PrintQueue {

bool InstallPrinter() {
  const std::string ppd = FindPpd();
  if (ppd.empty()) {
    LogError(LOG_QMF, "[{}] All default ppd paths don't exist", kTag);
    return false;
  }
  LogDebug(LOG_QMF, "[{}] Find CUPS pdf ppd file path: {}", kTag, ppd);
  if (const int status = RunTool({"lpadmin", "-p", kName, "-E", "-v", "cups-pdf:/", "-P", ppd})) {
    LogError(LOG_QMF, "[{}] lpadmin failed with {}", kTag, status);
    return false;
  }
  LogInfo(LOG_QMF, "[{}] Install Quillmere PDF printer finished", kTag);
  return true;
}

bool RemovePrinter() { return RunTool({"lpadmin", "-x", kName}) == 0; }

bool PrinterExists() {
  return Within(kAnswerLimit, 0, "CUPS printers", [] {
    const CupsLib& cups = CupsLib::Instance();
    if (!cups.get_dests || !cups.free_dests) return false;
    cups_dest_t* printers = nullptr;
    const int count = cups.get_dests(&printers);
    bool found = false;
    for (int i = 0; i < count; ++i) found |= strcmp(printers[i].name, kName) == 0;
    cups.free_dests(count, printers);
    return found;
  });
}

std::vector<Job> CompletedJobs() {
  return Within(kAnswerLimit, 0, "CUPS jobs", [] {
    std::vector<Job> list;
    const CupsLib& cups = CupsLib::Instance();
    if (!cups.get_jobs || !cups.free_jobs) return list;
    cups_job_t* jobs = nullptr;
    const int count = cups.get_jobs(&jobs, kName, 0, CUPS_WHICHJOBS_COMPLETED);
    for (int i = 0; i < count; ++i)
      if (jobs[i].state == IPP_JSTATE_COMPLETED)  // not cancelled, say
        list.push_back({jobs[i].id, jobs[i].title ? jobs[i].title : "", jobs[i].completed_time});
    cups.free_jobs(count, jobs);
    std::sort(list.begin(), list.end(), [](const Job& a, const Job& b) { return a.id < b.id; });
    return list;
  });
}

}  // namespace PrintQueue
