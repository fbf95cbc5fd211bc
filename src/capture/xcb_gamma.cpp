// The requests of Xcb about gamma ramps.
#include <algorithm>
#include <array>
#include <cmath>
#include <span>

#include "base/logger.h"
#include "capture/xcb.h"

namespace {

constexpr char kTag[] = "XCB";
constexpr double kFull = 65535;

/// The last entry below full intensity; behind it the curve has run into the limit.
size_t LastBelowFull(std::span<const uint16_t> ramp) {
  for (size_t i = ramp.size() - 1; i > 0; --i)
    if (ramp[i] < 0xFFFF) return i;
  return 0;
}

double Position(size_t index, size_t size) {
  return static_cast<double>(index + 1) / static_cast<double>(size);
}

/// Fits ramp[i] = brightness * ((i + 1) / size) ^ exponent through the end of the curve, or
/// through its middle and its end when it runs into the limit.
float FitBrightness(std::span<const uint16_t> ramp, size_t last) {
  const double top = ramp[last] / kFull;
  if (last + 1 == ramp.size()) return static_cast<float>(top);
  const size_t middle = last / 2;
  const double x_middle = Position(middle, ramp.size());
  const double x_top = Position(last, ramp.size());
  return static_cast<float>(std::exp(
      (std::log(top) * std::log(x_middle) - std::log(ramp[middle] / kFull) * std::log(x_top)) /
      std::log(x_middle / x_top)));
}

float FitGamma(std::span<const uint16_t> ramp, float brightness) {
  const size_t middle = LastBelowFull(ramp) / 2;
  return static_cast<float>(1.0 /
                            (std::log(ramp[middle] / static_cast<double>(brightness) / kFull) /
                             std::log(Position(middle, ramp.size()))));
}

}  // namespace

std::vector<xcb_randr_crtc_t> Xcb::get_crtcs() {
  std::lock_guard lock(outputs_mutex_);
  if (auto x = Use()) RefreshResources(*x);
  if (!resources_) return {};
  const auto* crtcs = xcb_randr_get_screen_resources_current_crtcs(resources_.get());
  return {crtcs, crtcs + resources_->num_crtcs};
}

uint16_t Xcb::get_crtc_gamma_size(xcb_randr_crtc_t crtc) {
  auto x = Use();
  if (!x) return 0;
  xcb_generic_error_t* failure = nullptr;
  XReply<xcb_randr_get_crtc_gamma_size_reply_t> reply(xcb_randr_get_crtc_gamma_size_reply(
      x->raw, xcb_randr_get_crtc_gamma_size(x->raw, crtc), &failure));
  if (XReply<xcb_generic_error_t> error(failure); error)
    LogError(LOG_OBJ, "[{}] xcb_randr_get_crtc_gamma_size_reply() failed with {},", kTag,
             error->error_code);
  return reply ? reply->size : 0;
}

bool Xcb::get_crtc_gamma(xcb_randr_crtc_t crtc, std::vector<uint16_t>* ramps) {
  auto x = Use();
  if (!x) return false;
  xcb_generic_error_t* failure = nullptr;
  XReply<xcb_randr_get_crtc_gamma_reply_t> reply(
      xcb_randr_get_crtc_gamma_reply(x->raw, xcb_randr_get_crtc_gamma(x->raw, crtc), &failure));
  if (XReply<xcb_generic_error_t> error(failure); error)
    LogError(LOG_OBJ, "[{}] xcb_randr_get_crtc_gamma_reply() failed with {},", kTag,
             error->error_code);
  reply = Whole(std::move(reply), [](auto& r) { return 3 * r.size * sizeof(uint16_t); });
  if (!reply || reply->size == 0) return false;
  const size_t size = reply->size;
  ramps->resize(3 * size);
  std::copy_n(xcb_randr_get_crtc_gamma_red(reply.get()), size, ramps->begin());
  std::copy_n(xcb_randr_get_crtc_gamma_green(reply.get()), size, ramps->data() + size);
  std::copy_n(xcb_randr_get_crtc_gamma_blue(reply.get()), size, ramps->data() + 2 * size);
  return true;
}

bool Xcb::set_crtc_gamma(xcb_randr_crtc_t crtc, const std::vector<uint16_t>& ramps) {
  const uint16_t size = get_crtc_gamma_size(crtc);
  auto x = Use();
  if (!x || size == 0) return false;
  if (ramps.size() != 3u * size) {
    LogDebug(LOG_OBJ, "[{}] gamma_ramps.size() = {} should be triple of gamma_size ({})", kTag,
             ramps.size(), size);
    return false;
  }
  auto cookie = xcb_randr_set_crtc_gamma_checked(x->raw, crtc, size, ramps.data(),
                                                 ramps.data() + size, ramps.data() + 2 * size);
  if (XReply<xcb_generic_error_t> error(xcb_request_check(x->raw, cookie)); error) {
    LogError(LOG_OBJ, "[{}] xcb_randr_set_crtc_gamma_checked() failed with {}", kTag,
             error->error_code);
    return false;
  }
  return true;
}

std::vector<uint16_t> Xcb::make_gamma_ramps(uint16_t size, float red, float green, float blue,
                                            float brightness) {
  std::vector<uint16_t> ramps;
  ramps.reserve(3u * size);
  for (float gamma : {red, green, blue}) {
    const float exponent = gamma == 0 ? 1 : 1 / gamma;
    for (int i = 0; i < size; ++i) {
      double value = size > 1 ? static_cast<double>(i) / (size - 1) : 1.0;
      if (exponent != 1 || brightness != 1)
        value = std::min(std::pow(value, exponent) * brightness, 1.0);
      ramps.push_back(static_cast<uint16_t>(value * kFull));
    }
  }
  return ramps;
}

bool Xcb::read_output_gamma(MonitorInfo* monitor) {
  if (monitor->is_virtual) return false;
  std::vector<uint16_t> ramps;
  if (!get_crtc_gamma(monitor->crtc, &ramps)) return false;
  const size_t size = ramps.size() / 3;
  monitor->gamma_size = static_cast<uint16_t>(size);

  const std::span<const uint16_t> all(ramps);
  const std::array colours = {all.first(size), all.subspan(size, size), all.last(size)};
  const auto best = std::max_element(colours.begin(), colours.end(), [](auto a, auto b) {
    return LastBelowFull(a) < LastBelowFull(b);
  });
  const size_t last = std::min(std::max<size_t>(LastBelowFull(*best), 1), size - 1);
  if ((*best)[last] / kFull < 0.0001) {  // a black screen
    monitor->brightness = 0;
    monitor->gamma_red = monitor->gamma_green = monitor->gamma_blue = 1;
    return true;
  }
  monitor->brightness = FitBrightness(*best, last);
  monitor->gamma_red = FitGamma(colours[0], monitor->brightness);
  monitor->gamma_green = FitGamma(colours[1], monitor->brightness);
  monitor->gamma_blue = FitGamma(colours[2], monitor->brightness);
  return true;
}

bool Xcb::apply_output_gamma(MonitorInfo* monitor) {
  if (monitor->is_virtual) return false;
  monitor->gamma_size = get_crtc_gamma_size(monitor->crtc);
  return monitor->gamma_size != 0 &&
         set_crtc_gamma(monitor->crtc, make_gamma_ramps(monitor->gamma_size, monitor->gamma_red,
                                                        monitor->gamma_green, monitor->gamma_blue,
                                                        monitor->brightness));
}
