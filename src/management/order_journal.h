#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "base/json.h"

/// What there is to report of each order, in a file that outlives the service and the computer's
/// restart. An order is therefore carried out once, though it may be delivered by several roads,
/// and one that a restart cut off is neither repeated nor forgotten.
///
/// A report names its order by "action_kind", "action_id" and "action_log_id". Usable from any
/// thread.
class OrderJournal {
 public:
  /// Orders that the file tells of and that have no final report were cut off.
  explicit OrderJournal(std::string path);

  /// `report`: what is true of the order if nothing more is heard of it. False for an order that
  /// came before. One that differs and uses the ids of an older one is new, once the back end knows
  /// what became of that; and so is one that was refused: nothing was done for it, and it may bring
  /// the right credentials now.
  ///
  /// False also when the file cannot be written, or the order would be carried out again after each
  /// restart. Its report is open then.
  bool Begin(const Json& report, const Json& order);
  /// Replaces that report by a newer one.
  void Update(const Json& report);
  /// Nobody works on the order any more. `delivered`: the back end has its report.
  void End(const Json& report, bool delivered);

  /// The reports that nobody works on and that the back end does not have. Whoever takes them
  /// ends them.
  std::vector<Json> TakeOpen();

 private:
  struct Entry {
    Json report;
    std::string order;  // its digest: it may hold secrets
    bool in_work = false;
    bool delivered = false;
  };
  Entry* Find(const Json& report);
  bool Save();

  const std::string path_;
  std::mutex mutex_;  // guards entries_ and the file
  std::vector<Entry> entries_;
};
