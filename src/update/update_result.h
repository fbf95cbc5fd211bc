#pragma once

#include <optional>
#include <string>

/// Why an update was not made.
enum UpdateReason : int {
  UPDATE_NO_FAILURE = 0,
  UPDATE_SWITCHED_OFF = 101,
  UPDATE_IN_SESSION = 102,
  UPDATE_NO_PACKAGE = 201,
  UPDATE_NOT_INSTALLED = 202,  // the version after it is not the one that was to come
  UPDATE_FAILED = 999,
};

enum UpdateTrigger : int {
  TRIGGER_DESKTOP_PROGRAM = 2,
  TRIGGER_BACKEND = 3,
  TRIGGER_PERSON = 4,  // installed the package by hand
};

/// One update of the service. The process that starts it does not see its end, so it is kept in
/// the configuration file for the next one.
struct UpdateResult {
  std::string target_version;
  int reason_code = UPDATE_NO_FAILURE;
  int trigger_by = TRIGGER_BACKEND;

  void Save() const;
  /// What there is to report after a restart, judged by the running version.
  static std::optional<UpdateResult> Load();
  static void Forget();

  /// Tells the back end a failure, and the statistics every result.
  void Report(const std::string& access_token) const;
};
