#include "relay/zone_survey.h"

#include <boost/asio/post.hpp>

#include "base/logger.h"
#include "base/paths.h"
#include "base/registry.h"

namespace {

using namespace std::chrono_literals;
using std::chrono::system_clock;

constexpr char kTag[] = "RelayCmd";
constexpr size_t kRounds = 3;
constexpr auto kLifetime = 24h;
constexpr std::chrono::milliseconds kKivRound = 10s;

int64_t Milliseconds(std::chrono::nanoseconds duration) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(duration).count();
}

}  // namespace

ZoneSurvey::ZoneSurvey(std::shared_ptr<BoostAsio> pool, const RelayTimes& times)
    : pool_(std::move(pool)),
      times_(times),
      best_zone_(Registry::Instance().ReadString("CloudRelayZone")),
      timer_(*pool_) {}

void ZoneSurvey::StartIfDue() {
  const auto now = system_clock::now();
  if (!best_zone_.empty() && best_zone_time_ <= now && now - best_zone_time_ < kLifetime) return;
  // Fresh records, because echoes still under way report to the old ones.
  for (auto& [name, zone] : zones_) {
    zone = std::make_shared<RelayZone>(*zone);
    zone->Reset();
  }
  ScheduleRound(IsKivEdition() ? 0ms : times_.zone_start.Draw());
}

void ZoneSurvey::ScheduleRound(std::chrono::milliseconds delay) {
  LogInfo(LOG_OBJ, "[{}] Discover relay zone in {} secs", kTag, Milliseconds(delay) / 1000);
  timer_.Arm(delay, [this] { MeasureZones(); });
}

void ZoneSurvey::MeasureZones() {
  auto workers = GLOBAL_ASIO;
  if (!workers || workers->stopped()) return;
  for (auto& [name, zone] : zones_) {
    auto echo = [weak = weak_from_this(), zone = zone, limit = times_.zone_echo] {
      const RelayZone::Duration sample = zone->SendEcho(limit);
      auto survey = weak.lock();
      if (!survey) return;
      boost::asio::post(survey->pool_->context(), [weak, zone, sample] {
        if (auto survey = weak.lock()) survey->OnEcho(zone, sample);
      });
    };
    boost::asio::post(workers->context(), std::move(echo));
  }
}

void ZoneSurvey::OnEcho(const std::shared_ptr<RelayZone>& zone, RelayZone::Duration sample) {
  const auto present = zones_.find(zone->zone);
  if (present == zones_.end() || present->second != zone) return;
  zone->AddSample(sample);
  LogInfo(LOG_OBJ, "[{}] [#{}] Zone {} echo time - {} ms", kTag, zone->samples, zone->zone,
          Milliseconds(sample));
  EvaluateZones();
}

void ZoneSurvey::EvaluateZones() {
  const RelayZone* best = nullptr;
  for (auto& [name, zone] : zones_) {
    if (best && zone->samples != best->samples) return;  // the round is not over
    if (!best || zone->average < best->average) best = zone.get();
  }
  LogInfo(LOG_OBJ, "[{}] [#{}] Zone {} has the best average echo time - {} ms", kTag, best->samples,
          best->zone, Milliseconds(best->average));
  if (best->samples < kRounds) return ScheduleRound(IsKivEdition() ? kKivRound : times_.zone_round);

  best_zone_ = best->zone;
  best_zone_time_ = system_clock::now();
  LogInfo(LOG_OBJ, "[{}] Best relay zone: {}", kTag, best_zone_);
  Registry& registry = Registry::Instance();
  registry.WriteString("CloudRelayZone", best_zone_);
  registry.WriteUint64("CloudRelayZoneTimeStamp", system_clock::to_time_t(best_zone_time_));
}
