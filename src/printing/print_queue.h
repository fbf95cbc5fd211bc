#pragma once

#include <ctime>
#include <string>
#include <vector>

/// The virtual printer that remote sessions share: a CUPS queue whose documents cups-pdf writes as
/// PDF files.
///
/// All calls ask the CUPS server of this computer, and block for some seconds when it hangs.
/// Without CUPS they fail.
namespace PrintQueue {

constexpr char kName[] = "Quillmere_PDF_Printer";

bool InstallPrinter();
bool RemovePrinter();
bool PrinterExists();

struct Job {
  int id = 0;
  std::string title;
  time_t completed = 0;
};
/// What was printed, the oldest first. CUPS keeps a few hundred, by default. None when the queue
/// does not exist.
std::vector<Job> CompletedJobs();

}  // namespace PrintQueue
