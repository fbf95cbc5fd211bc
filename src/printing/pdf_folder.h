#pragma once

#include <string>

#include "desktop/session.h"

/// The folder in which cups-pdf puts a user's documents, as its configuration says. Empty when it
/// cannot be told. May run the user's login shell.
std::string FindPdfFolder(const Systemd::Session& user,
                          const std::string& configuration = "/etc/cups/cups-pdf.conf");

/// The document of a job in `folder`: its name tells the job's number, or at least it was written
/// within 3 s of the job's end. Empty when there is none.
std::string FindJobPdf(const std::string& folder, int job, time_t completed);
