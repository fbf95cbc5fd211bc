// The requests of Xcb about monitors and their modes.
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <span>

#include "base/byte_reader.h"
#include "base/logger.h"
#include "base/process.h"
#include "capture/xcb.h"
#include "desktop/active_session_monitor.h"

namespace {

constexpr char kTag[] = "XCB";
constexpr size_t kEdidSize = 128;

std::span<const xcb_randr_mode_t> Modes(const xcb_randr_get_output_info_reply_t* info) {
  return {xcb_randr_get_output_info_modes(info),
          static_cast<size_t>(xcb_randr_get_output_info_modes_length(info))};
}

}  // namespace

void Xcb::RefreshResources(const Connection& x) {
  // The current resources cost no probing of the hardware, and know monitors that came later.
  XReply<Resources> resources(xcb_randr_get_screen_resources_current_reply(
      x.raw, xcb_randr_get_screen_resources_current(x.raw, x.screen->root), nullptr));
  resources = Whole(std::move(resources), [](auto& r) {
    return 4 * (uint64_t{r.num_crtcs} + r.num_outputs) +
           sizeof(xcb_randr_mode_info_t) * r.num_modes + r.names_len;
  });
  if (!resources) LogError(LOG_OBJ, "[{}] Unable to get default screen resources", kTag);
  resources_ = std::move(resources);
}

std::vector<MonitorInfo> Xcb::update_outputs() {
  std::lock_guard lock(outputs_mutex_);
  outputs_.clear();
  auto x = Use();
  if (!x) return {};
  RefreshResources(*x);
  if (!resources_) return {};
  const auto* outputs = xcb_randr_get_screen_resources_current_outputs(resources_.get());
  const int count = xcb_randr_get_screen_resources_current_outputs_length(resources_.get());
  if (count == 0) {
    LogError(LOG_OBJ, "[{}] Failed to get screen outputs!", kTag);
    return {};
  }
  const xcb_randr_output_t primary = get_primary_output();
  for (xcb_randr_output_t output : std::span(outputs, static_cast<size_t>(count))) {
    auto info = get_output_info(output);
    if (!info || info->connection != XCB_RANDR_CONNECTION_CONNECTED || info->num_crtcs == 0)
      continue;
    XReply<xcb_randr_get_crtc_info_reply_t> crtc(xcb_randr_get_crtc_info_reply(
        x->raw, xcb_randr_get_crtc_info(x->raw, info->crtc, resources_->config_timestamp),
        nullptr));
    if (!crtc || crtc->mode == 0) continue;  // connected, but shows nothing

    MonitorInfo monitor;
    monitor.id = static_cast<int32_t>(outputs_.size() + 1);
    monitor.output_name = get_output_name(info.get());
    read_edid(output, &monitor);
    monitor.name = monitor.edid_name.empty() ? monitor.output_name : monitor.edid_name;
    monitor.is_primary = output == primary;
    monitor.x = crtc->x;
    monitor.y = crtc->y;
    monitor.width = monitor.randr_width = crtc->width;
    monitor.height = monitor.randr_height = crtc->height;
    monitor.mm_width = info->mm_width;
    monitor.mm_height = info->mm_height;
    monitor.output = output;
    monitor.crtc = info->crtc;
    monitor.mode = monitor.initial_mode = crtc->mode;
    monitor.preferred_mode = PreferredMode(*x, info.get());
    read_output_gamma(&monitor);
    monitor.modes = ListModes(info.get());
    LogInfo(LOG_OBJ, "[{}] Monitor {}: {} {}x{} +{}+{} {}mm x {}mm {} Output: {}", kTag, monitor.id,
            monitor.name, monitor.width, monitor.height, monitor.x, monitor.y, monitor.mm_width,
            monitor.mm_height, monitor.is_primary ? " *primary*" : "", monitor.output_name);
    LogModes(monitor);
    outputs_.push_back(std::move(monitor));
  }
  return outputs_;
}

void Xcb::LogModes(const MonitorInfo& monitor) const {
  if (!ShouldLog(LOG_OBJ, spdlog::level::info)) return;
  std::string line, name;
  for (uint32_t id : monitor.modes) {
    const MonitorMode& mode = mode_table_.at(id);
    if (mode.name != name) {
      if (!line.empty()) LogInfo(LOG_OBJ, "[{}] {}", kTag, line);
      name = mode.name;
      line = "   " + name;
    }
    line += fmt::format(" {:.2f}{}{}", mode.refresh_rate, id == monitor.mode ? "*" : " ",
                        id == monitor.preferred_mode ? "+" : "");
  }
  LogInfo(LOG_OBJ, "[{}] {}", kTag, line);
}

XReply<xcb_randr_get_output_info_reply_t> Xcb::get_output_info(xcb_randr_output_t output) {
  auto x = Use();
  if (!x) return nullptr;
  XReply<xcb_randr_get_output_info_reply_t> reply(xcb_randr_get_output_info_reply(
      x->raw, xcb_randr_get_output_info(x->raw, output, XCB_CURRENT_TIME), nullptr));
  return Whole(std::move(reply), [](auto& r) {
    return 4 * (uint64_t{r.num_crtcs} + r.num_modes + r.num_clones) + r.name_len;
  });
}

std::string Xcb::get_output_name(const xcb_randr_get_output_info_reply_t* info) {
  if (!info) return "";
  return {reinterpret_cast<const char*>(xcb_randr_get_output_info_name(info)),
          static_cast<size_t>(xcb_randr_get_output_info_name_length(info))};
}

xcb_randr_output_t Xcb::get_primary_output() {
  auto x = Use();
  if (!x) return 0;
  XReply<xcb_randr_get_output_primary_reply_t> reply(xcb_randr_get_output_primary_reply(
      x->raw, xcb_randr_get_output_primary(x->raw, x->screen->root), nullptr));
  if (!reply) LogWarning(LOG_OBJ, "[{}] Failed to get primary output!", kTag);
  return reply ? reply->output : 0;
}

void Xcb::read_edid(xcb_randr_output_t output, MonitorInfo* monitor) {
  auto x = Use();
  const xcb_atom_t atom = intern_atom("EDID", false);
  if (!x || output == 0) return;
  XReply<xcb_randr_get_output_property_reply_t> reply;
  if (atom != 0)
    reply.reset(xcb_randr_get_output_property_reply(
        x->raw,
        xcb_randr_get_output_property(x->raw, output, atom, XCB_ATOM_ANY, 0, 100, false, false),
        nullptr));
  reply = Whole(std::move(reply), [](auto& r) { return uint64_t{r.num_items} * (r.format / 8); });
  if (!reply) {
    LogError(LOG_OBJ, "[{}] Failed to get EDID property for output {}", kTag, output);
    return;
  }
  const std::span<const uint8_t> edid(
      xcb_randr_get_output_property_data(reply.get()),
      static_cast<size_t>(xcb_randr_get_output_property_data_length(reply.get())));
  if (edid.empty()) LogError(LOG_OBJ, "[{}] Failed to get EDID data for output {}", kTag, output);
  if (edid.size() < kEdidSize) return;

  // The vendor: three letters of 5 bits, where 1 is A.
  const unsigned vendor = static_cast<unsigned>(edid[8]) << 8 | edid[9];
  monitor->edid_vendor.clear();
  for (int shift : {10, 5, 0})
    monitor->edid_vendor.push_back(static_cast<char>('@' + (vendor >> shift & 31)));

  // Four descriptors of 18 bytes; type 0xFC holds the name, ended by a line feed.
  for (size_t offset : {54, 72, 90, 108}) {
    if (edid[offset] != 0 || edid[offset + 3] != 0xFC) continue;
    std::string name(reinterpret_cast<const char*>(&edid[offset + 5]), 13);
    monitor->edid_name = name.substr(0, name.find_first_of(std::string_view("\n\0", 2)));
  }
}

const xcb_randr_mode_info_t* Xcb::FindMode(uint32_t mode) const {
  if (!resources_) return nullptr;
  const std::span modes(
      xcb_randr_get_screen_resources_current_modes(resources_.get()),
      static_cast<size_t>(xcb_randr_get_screen_resources_current_modes_length(resources_.get())));
  const auto found = std::find_if(modes.begin(), modes.end(),
                                  [mode](const auto& info) { return info.id == mode; });
  return found == modes.end() ? nullptr : &*found;
}

std::string Xcb::ModeName(uint32_t mode) const {
  if (!resources_) return "";
  // The names stand in one block, in the order of the modes.
  ByteReader names(xcb_randr_get_screen_resources_current_names(resources_.get()),
                   resources_->names_len);
  auto info = xcb_randr_get_screen_resources_current_modes_iterator(resources_.get());
  for (; info.rem; xcb_randr_mode_info_next(&info)) {
    const auto name = names.Bytes(info.data->name_len);
    if (info.data->id == mode) return {reinterpret_cast<const char*>(name.data()), name.size()};
  }
  return "";
}

std::vector<uint32_t> Xcb::ListModes(const xcb_randr_get_output_info_reply_t* info) {
  std::vector<uint32_t> result;
  for (uint32_t id : Modes(info)) {
    const auto* mode = FindMode(id);
    std::string name = ModeName(id);
    if (!mode || mode->width == 0 || mode->height == 0 || name.empty()) continue;
    mode_table_[id] = {std::move(name), mode->width, mode->height, get_refresh_rate(mode)};
    result.push_back(id);
  }
  return result;
}

std::map<uint32_t, MonitorMode> Xcb::get_mode_table() const {
  std::lock_guard lock(outputs_mutex_);
  return mode_table_;
}

double Xcb::get_refresh_rate(const xcb_randr_mode_info_t* mode) {
  if (!mode) return 0;
  double lines = mode->vtotal;
  if (mode->mode_flags & XCB_RANDR_MODE_FLAG_DOUBLE_SCAN) lines *= 2;
  if (mode->mode_flags & XCB_RANDR_MODE_FLAG_INTERLACE) lines /= 2;
  const double pixels = mode->htotal * lines;
  return pixels > 0 ? mode->dot_clock / pixels : 0;
}

uint32_t Xcb::PreferredMode(const Connection& x,
                            const xcb_randr_get_output_info_reply_t* info) const {
  // Without a preferred mode: the one whose dots come nearest to the screen's.
  const int screen_height = x.screen->height_in_pixels;
  const int screen_mm = x.screen->height_in_millimeters;
  const int output_mm = static_cast<int>(info->mm_height);
  uint32_t best = 0;
  int best_distance = 0;
  for (int i = 0; uint32_t id : Modes(info)) {
    const bool preferred = i++ < info->num_preferred;
    const auto* mode = FindMode(id);
    if (!mode) continue;
    int distance = 0;
    if (!preferred)
      distance = output_mm > 0 && screen_mm > 0
                     ? 1000 * screen_height / screen_mm - 1000 * mode->height / output_mm
                     : screen_height - mode->height;
    distance = std::abs(distance);
    if (best != 0 && distance >= best_distance) continue;
    best = id;
    best_distance = distance;
  }
  return best;
}

uint32_t Xcb::FindOutputMode(uint32_t index, uint32_t width, uint32_t height, double rate) const {
  if (index >= outputs_.size()) return 0;
  uint32_t best = 0;
  double best_distance = 0;
  for (uint32_t id : outputs_[index].modes) {
    const MonitorMode& mode = mode_table_.at(id);
    if (mode.width != width || mode.height != height) continue;
    const double distance = rate > 0 ? std::abs(mode.refresh_rate - rate) : 0;
    if (best != 0 && distance >= best_distance) continue;
    best = id;
    best_distance = distance;
  }
  return best;
}

uint32_t Xcb::find_output_mode(uint32_t index, uint32_t width, uint32_t height, double rate) {
  std::lock_guard lock(outputs_mutex_);
  return FindOutputMode(index, width, height, rate);
}

uint32_t Xcb::find_nearest_output_mode(uint32_t index, uint32_t* width, uint32_t* height,
                                       double rate) {
  std::lock_guard lock(outputs_mutex_);
  if (index >= outputs_.size() || *width == 0 || *height == 0 || rate <= 0) return 0;
  if (uint32_t exact = FindOutputMode(index, *width, *height, rate)) return exact;

  const MonitorMode* best = nullptr;
  uint32_t best_id = 0;
  for (uint32_t id : outputs_[index].modes) {
    const MonitorMode& mode = mode_table_.at(id);
    if (uint64_t{mode.width} * *height != uint64_t{mode.height} * *width) continue;  // the shape
    if (mode.width > *width) continue;
    const bool better = !best || mode.width > best->width ||
                        (mode.width == best->width &&
                         std::abs(mode.refresh_rate - rate) < std::abs(best->refresh_rate - rate));
    if (!better) continue;
    best = &mode;
    best_id = id;
  }
  if (!best) return 0;
  *width = best->width;
  *height = best->height;
  return best_id;
}

bool Xcb::set_monitor_mode(uint32_t index, uint32_t mode) {
  if (has_error()) return false;
  std::lock_guard lock(outputs_mutex_);
  if (index >= outputs_.size()) {
    LogError(LOG_OBJ, "[{}] monitor index ({}) out of range (monitor size = {})", kTag, index,
             outputs_.size());
    return false;
  }
  const std::string mode_name = ModeName(mode);
  if (mode_name.empty()) {
    LogError(LOG_OBJ, "[{}] {} Failed to find mode {} for monitor {}", kTag, __func__, mode, index);
    return false;
  }
  MonitorInfo& monitor = outputs_[index];
  // Modes of one name differ in their rate, so the tool gets both.
  const std::string rate = fmt::format("{:.2f}", get_refresh_rate(FindMode(mode)));
  return RunXrandr({"--output", monitor.output_name, "--mode", mode_name, "--rate", rate});
}

bool Xcb::set_screen_size(uint32_t width, uint32_t height) {
  return width != 0 && height != 0 && RunXrandr({"--fb", fmt::format("{}x{}", width, height)});
}

bool Xcb::RunXrandr(const std::vector<std::string>& arguments) {
  LogInfo(LOG_OBJ, "[{}] xrandr {}", kTag, fmt::join(arguments, " "));
  // The shell only joins the two outputs; the arguments reach the tool as they are.
  std::vector<std::string> command = {"-k", "1", "10"};
  // With root's rights it would show a false server the key to somebody else's display.
  const auto session = Systemd::ActiveSessionMonitor::Instance().GetActiveSession();
  if (geteuid() == 0 && !session.user.empty())
    command.insert(command.end(), {"runuser", "-u", session.user, "--"});
  command.insert(command.end(), {"/bin/sh", "-c", "exec xrandr \"$@\" 2>&1", "xrandr"});
  command.insert(command.end(), arguments.begin(), arguments.end());
  std::vector<std::string> output;
  const int status = SystemFull("timeout", command, "", &output);
  const bool complained = std::any_of(output.begin(), output.end(), [](const std::string& line) {
    return line.starts_with("xrandr");
  });
  if (status == 0 && !complained) return true;
  LogError(LOG_OBJ, "[{}] {}", kTag, fmt::join(output, " "));
  return false;
}
