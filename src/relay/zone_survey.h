#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "base/boost_asio.h"
#include "base/timer.h"
#include "relay/relay_times.h"
#include "relay/relay_zone.h"

/// Finds the relay zone with the fastest echo and stores its name, with which the back end is
/// then asked for relays. Three rounds, each over when every zone has reported; the choice
/// counts for a day.
///
/// Belongs to the thread of `pool`; the echoes run on GLOBAL_ASIO.
class ZoneSurvey : public std::enable_shared_from_this<ZoneSurvey> {
 public:
  ZoneSurvey(std::shared_ptr<BoostAsio> pool, const RelayTimes& times);

  /// The zones that the relay offers. After a change call StartIfDue.
  RelayZones& zones() { return zones_; }
  void StartIfDue();
  void Cancel() { timer_.Cancel(); }

 private:
  void ScheduleRound(std::chrono::milliseconds delay);
  void MeasureZones();
  void OnEcho(const std::shared_ptr<RelayZone>& zone, RelayZone::Duration sample);
  void EvaluateZones();

  const std::shared_ptr<BoostAsio> pool_;
  const RelayTimes times_;
  RelayZones zones_;
  std::string best_zone_;
  std::chrono::system_clock::time_point best_zone_time_;
  Timer timer_;
};
