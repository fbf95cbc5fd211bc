#pragma once

#include <atomic>
#include <cstdint>
#include <string>

#include "base/json.h"
#include "presence/be_state.h"

/// The state of a policy exchange. It takes two passes: the first applies the answer's
/// commands, the second only reads the policy again.
struct PolicyFlags {
  void BeginPass(bool apply) {
    commands_applied = false;
    apply_commands = apply;
  }
  void ClearOrders() { force_logoff = reboot = reset_relay = infra_gen_changed = false; }

  std::atomic<bool> commands_applied = false;
  std::atomic<bool> apply_commands = false;
  // What the last answer ordered
  std::atomic<bool> force_logoff = false;
  std::atomic<bool> reboot = false;
  std::atomic<bool> reset_relay = false;
  std::atomic<bool> infra_gen_changed = false;
};
extern PolicyFlags g_PolicyFlags;

/// {"setting": ..., "mode": ...}
OrderedJson PolicySetting(const std::string& setting, const char* mode);
/// Adds the session limits and what the capability bits (word 0) allow to a policy object.
void BuildPolicyJson(OrderedJson& policy, uint64_t capabilities);
/// Carries out the commands and takes over the policy of an answer. False when it is none.
bool ApplyServerCommands(QMSZorBEMach& mach, const Json& answer, PolicyFlags& flags);

/// Reads the policy after a login.
class QMSZorBEStateBEPolicy : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  int OnEvent(int code) override;

 private:
  enum { READ = 11, CARRIED_OUT = 12 };
  int Work() override { return GetPolicy(); }
  int GetPolicy();
};

/// Fetches what the back end has announced: single commands by their bitmap, or the policy.
class QMSZorBEStateBERelayPolicyNotify : public QMSZorBEWorkerState {
 public:
  using QMSZorBEWorkerState::QMSZorBEWorkerState;
  int OnEvent(int code) override;

 private:
  enum { READ = 11, CARRIED_OUT = 12, FORCE_LOGOFF = 14, COMMANDS_DONE = 17 };
  int Work() override { return GetPolicyCommand(); }
  int GetPolicyCommand();
};
