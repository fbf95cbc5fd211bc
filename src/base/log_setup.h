#pragma once

/// Makes the log directories, starts watching the configuration, attaches both module
/// loggers to their files and writes the start banner. The service's first work, once.
void InitLogging();

/// The source revision that this program was built from.
const char* GetRevision();
