#pragma once

/// Carries out the one job that the command line names. Returns the exit status: 0, or 1 with the
/// reason on standard error, also when it names none.
int ParseOptions(int argc, char** argv);
