// Pictures of a moving desktop: this chain, up to the sink, against ffmpeg's x11grab into the
// same encoder with the same settings.
//
// Both run in turns, so that they share whatever else the machine does. Then it measures the time
// from a changed pixel to the first byte of the picture that shows it. Prints "name TAB value"
// lines, and "ratio NAME VALUE".
#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fstream>
#include <random>
#include <sstream>
#include <thread>

#include "base/byte_reader.h"
#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "capture/captor_video.h"
#include "capture/screen_mgr.h"
#include "capture/testing/x_server.h"
#include "media/encoder_video.h"
#include "media/media_mgr.h"
#include "media/testing/viewer.h"
#include "media/transport_sink.h"
#include "screencast/shared_memory.h"
#include "transport/socket_stream_virtual.h"

namespace {

using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;
using namespace std::chrono_literals;

constexpr int kWidth = 1920, kHeight = 1080;
constexpr int kRounds = 5;
constexpr auto kWarmUp = 1s, kRound = 3s;
constexpr uint16_t kUnthrottled = 2000;  // frames per second
// MoveDesktop copies its text to 60, 40 and beyond, clear of this square at 0, 0. The crop in
// MeasureDelay has the same size.
constexpr int kMarker = 32;              // a square in the corner that the movement leaves alone
constexpr int kMarkerChanges = 60;

// Covers all threads of the process but not its children. Gives 0 when the clock can't be read,
// for instance because the process is gone.
double ProcessCpuMs(pid_t pid) {
  clockid_t clock{};
  timespec time{};
  if (clock_getcpuclockid(pid, &clock) != 0 || clock_gettime(clock, &time) != 0) return 0;
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

/// A window of text that scrolls until it is killed, faster than anybody takes pictures: so each
/// picture is a new one for the faster side too.
[[noreturn]] void MoveDesktop(const std::string& display) {
  constexpr int kTextWidth = 1800, kTextHeight = 1000, kPageHeight = 8000, kLine = 14;
  xcb_connection_t* x = xcb_connect(display.c_str(), nullptr);
  const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(x)).data;
  const xcb_font_t font = xcb_generate_id(x);
  xcb_open_font(x, font, 5, "fixed");
  const xcb_gcontext_t context = xcb_generate_id(x);
  // The values must stand in the order of the mask's bits: foreground, background, font.
  const uint32_t colours[] = {0x202020, 0xF8F8F8, font};
  xcb_create_gc(x, context, screen->root, XCB_GC_FOREGROUND | XCB_GC_BACKGROUND | XCB_GC_FONT,
                colours);
  // The whole text is drawn once, off the screen, so that a step of the movement costs the X
  // server just one copy.
  const xcb_pixmap_t page = xcb_generate_id(x);
  xcb_create_pixmap(x, screen->root_depth, page, screen->root, kTextWidth, kPageHeight);
  const uint32_t white = 0xF8F8F8, black = 0x202020;
  xcb_change_gc(x, context, XCB_GC_FOREGROUND, &white);
  const xcb_rectangle_t all = {0, 0, kTextWidth, kPageHeight};
  xcb_poly_fill_rectangle(x, page, context, 1, &all);
  xcb_change_gc(x, context, XCB_GC_FOREGROUND, &black);
  std::mt19937 random(1);  // the same text each time
  for (int y = kLine; y < kPageHeight; y += kLine) {
    // 50 to 249 letters, which fits the one-byte length that xcb_image_text_8 takes.
    std::string text(random() % 200 + 50, ' ');
    for (char& letter : text)
      if (random() % 6 != 0) letter = static_cast<char>('a' + random() % 26);
    xcb_image_text_8(x, static_cast<uint8_t>(text.size()), page, context, 4,
                     static_cast<int16_t>(y), text.c_str());
  }
  for (auto next = Clock::now();; next += 4ms) {
    // The number of 4 ms steps on the clock picks the line to begin with, so the text moves by one
    // pixel a step and starts over after 7000 steps, or 28 seconds.
    const auto step =
        std::chrono::duration_cast<std::chrono::microseconds>(next.time_since_epoch()) / 4ms;
    xcb_copy_area(x, page, screen->root, context, 0,
                  static_cast<int16_t>(step % (kPageHeight - kTextHeight)), 60, 40, kTextWidth,
                  kTextHeight);
    // xcb keeps requests in a buffer; without this the copies would reach the screen late and in
    // bunches.
    xcb_flush(x);
    std::this_thread::sleep_until(next);
  }
}

/// Shows the same movement as the screencast program of a Wayland desktop does, until it is killed.
/// Stops once it is ready.
[[noreturn]] void FilmDesktop(const std::string& display) {
  Xcb xcb;
  xcb.connect(display.c_str());
  const size_t row = kWidth * 4, size = row * kHeight;
  // A page of two screens, which scrolls past.
  std::string page;
  // Takes two screenshots of the moving text, a second apart, and puts one below the other.
  for (int i = 0; i < 2; ++i) {
    const auto image = xcb.get_image(XCB_IMAGE_FORMAT_Z_PIXMAP, 0, 0, kWidth, kHeight, ~0u);
    if (!image) _exit(1);
    page.append(reinterpret_cast<const char*>(xcb_get_image_data(image.get())), size);
    std::this_thread::sleep_for(1s);  // it has moved on
  }
  std::string header(9, '\0');
  PutLe(header, kWidth, 4);
  PutLe(header, kHeight, 4);
  // Fills up with zeros, so that the length of a row and the size of the picture come next, from
  // byte 33.
  header.resize(33);
  PutLe(header, row, 4);
  PutLe(header, size, 4);
  header.resize(ShmFrameHeader::kSize);
  const std::string name = ShmFrameHeader::ObjectName("screen");
  // Removes what an earlier run may have left, so that the object begins empty.
  shm_unlink(name.c_str());
  const int object = shm_open(name.c_str(), O_RDWR | O_CREAT, 0600);
  if (write(object, header.data(), header.size()) < 0) _exit(1);
  // The parent's waitpid with WUNTRACED returns at this stop, and SIGCONT lets the loop below
  // begin. The screenshots are taken by then and don't disturb a measurement.
  raise(SIGSTOP);  // until it is wanted
  for (size_t line = 0;; line = (line + 1) % kHeight) {
    const auto next = Clock::now() + 4ms;
    // Writes a full screen from a start that is one row lower each time, behind the header, which
    // stays as it is. The last start, row 1079, ends at row 2158 of the page's 2160.
    if (pwrite(object, &page[line * row], size, ShmFrameHeader::kSize) < 0) _exit(1);
    std::this_thread::sleep_until(next);
  }
}

/// Takes pictures as fast as they come and pays at once.
class InstantViewer : public TlvLink {
 public:
  struct Arrival {
    Clock::time_point first_byte;
    ReceivedPicture picture;
  };

  bool IsConnected() const override { return true; }
  void Close() override {}
  // Follows the video stream by counting. With nothing missing, a call brings the size of the next
  // picture; the calls after it bring the data. After a size of 5000, pieces of 3000 and 2000
  // bring missing_ back to 0. This needs the size in a call of its own and no piece that reaches
  // into the next picture, since missing_ is unsigned and would wrap.
  ssize_t SendTlvData(TLV_TAG tag, const void* data, size_t size) override {
    if (tag != TLV_VIDEO1) return static_cast<ssize_t>(size);
    if (missing_ == 0) {
      uint32_t picture_size = 0;
      memcpy(&picture_size, data, sizeof picture_size);
      missing_ = picture_size;
      // The time is taken when the size arrives, ahead of the picture's data.
      if (keep) arrivals.push_back({Clock::now(), {}});
      return static_cast<ssize_t>(size);
    }
    missing_ -= size;
    if (keep) {
      auto& bytes = arrivals.back().picture.bytes;
      const auto* begin = static_cast<const uint8_t*>(data);
      bytes.insert(bytes.end(), begin, begin + size);
    }
    return static_cast<ssize_t>(size);
  }
  // Answers each read at once with the same four bytes, or fewer if the buffer is smaller, so the
  // sender never has to wait for this side.
  ssize_t recv_tlv(TLV_TAG, void* buffer, size_t size, int) override {
    constexpr uint32_t kToken = 0x12340000;
    memcpy(buffer, &kToken, std::min(size, sizeof kToken));
    return static_cast<ssize_t>(std::min(size, sizeof kToken));
  }
  ssize_t peek_tlv(TLV_TAG, void*, size_t) override { return 0; }
  ssize_t tlv_size(TLV_TAG) override { return 0; }

  bool keep = false;  // set before the session, read after it
  std::vector<Arrival> arrivals;

 private:
  size_t missing_ = 0;  // of the present picture
};

struct X11Session {
  explicit X11Session(uint16_t fps, bool keep = false) {
    viewer->keep = keep;
    env->video_stream_ = std::make_shared<socket_stream_virtual>(TLV_VIDEO1, viewer, true);
    // The audio stream is laid over the video stream, which must therefore exist first.
    env->audio_stream_ =
        std::make_shared<socket_stream_virtual>(TLV_AUDIO, env->video_stream_, false);
    env->SetFps(fps, fps, 0);
    if (media->Init() != 0) exit(1);
    media->Start();
  }
  // MeasureDelay and SameSettings have already called Stop to read the arrivals, so it must bear a
  // second call.
  ~X11Session() { media->Stop(); }

  std::shared_ptr<InstantViewer> viewer = std::make_shared<InstantViewer>();
  std::shared_ptr<CEnvData> env = std::make_shared<CEnvData>();
  // Stays below env, which its initializer takes. Members are destroyed in reverse order, so the
  // manager goes before the streams and the viewer.
  std::shared_ptr<CMediaMgr> media = std::make_shared<CMediaMgr>(nullptr, env);
};

/// The chain that a session has on a Wayland desktop, which this machine isn't.
struct WaylandSession {
  explicit WaylandSession(uint16_t fps) {
    env->video_stream_ = std::make_shared<socket_stream_virtual>(
        TLV_VIDEO1, std::make_shared<InstantViewer>(), true);
    env->SetFps(fps, fps, 0);
    // The chain is wired from captor to encoder to sink before Init and Start. The encoder starts
    // before the captor that feeds it.
    captor->Bind(env, 0, false);
    encoder->Bind(env, 0);
    captor->Connect("VideoReconfig", encoder.get());
    captor->SetSink(encoder.get());
    encoder->SetSource(captor.get());
    encoder->SetSink(sink.get());
    if (captor->Init() != 0 || encoder->Init() != 0) exit(1);
    encoder->Start();
    captor->Start();
  }
  ~WaylandSession() {
    encoder->Stop();
    captor->Stop();
  }

  std::shared_ptr<CEnvData> env = std::make_shared<CEnvData>();
  std::shared_ptr<CTransportSink> sink = std::make_shared<CTransportSink>(nullptr, env);
  std::shared_ptr<CaptorVideo> captor = MediaFactory::CreateVideoCaptor(CAPTOR_VIDEO_WAYLAND);
  std::shared_ptr<CEncoderVideo> encoder = MediaFactory::CreateVideoEncoder(ENCODER_VIDEO_X264);
};

// Either a reading of running counters or the difference of two. Adding up the rounds before
// dividing gives long rounds their due weight.
struct Sample {
  uint64_t frames = 0;
  double wall_ms = 0;
  double cpu_ms = 0;

  Sample& operator+=(const Sample& other) {
    frames += other.frames;
    wall_ms += other.wall_ms;
    cpu_ms += other.cpu_ms;
    return *this;
  }
  // 900 frames in 3000 ms make 300. Without frames, CpuPerFrame divides by zero as a double and
  // gives no usable number, but doesn't trap.
  double Fps() const { return static_cast<double>(frames) * 1e3 / wall_ms; }
  double CpuPerFrame() const { return cpu_ms / static_cast<double>(frames); }
};

double NowMs() { return Milliseconds(Clock::now().time_since_epoch()).count(); }

template <typename AnySession>
Sample MeasureChain() {
  AnySession session(kUnthrottled);
  const auto now = [&] {
    // The CPU time is that of this whole process. The movement and the film run in processes of
    // their own and don't count.
    return Sample{session.env->GetVideoCfg(0).packets, NowMs(), ProcessCpuMs(getpid())};
  };
  std::this_thread::sleep_for(kWarmUp);
  const Sample begin = now();
  std::this_thread::sleep_for(kRound);
  // Read while the session still runs, so that neither its start nor its end is in the difference.
  const Sample end = now();
  return {end.frames - begin.frames, end.wall_ms - begin.wall_ms, end.cpu_ms - begin.cpu_ms};
}

/// What libQMx264Wrapper sets for this picture size, in libx264's own words.
constexpr char kX264Settings[] =
    "threads=1:sliced-threads=0:sync-lookahead=0:ref=1:keyint=infinite:bframes=0:no-deblock=1:"
    "cabac=0:partitions=i4x4,i8x8:weightp=0:weightb=0:me=dia:subme=1:mixed-refs=0:trellis=0:"
    "crf=27:qpmin=23:qpmax=51:vbv-maxrate=11250:vbv-bufsize=11250:mbtree=0:rc-lookahead=0:"
    "force-cfr=1:fps=30005/1000:slice-max-size=10000";

// Everything but the output, which each caller appends. The frame rate of 1000 keeps x11grab from
// waiting, and passthrough keeps ffmpeg from repeating or dropping pictures to hold a rate.
std::vector<std::string> FfmpegArguments(const std::string& display) {
  return {"ffmpeg",      "-loglevel",   "error",
          "-nostdin",    "-f",          "x11grab",
          "-draw_mouse", "0",           "-framerate",
          "1000",        "-video_size", std::to_string(kWidth) + "x" + std::to_string(kHeight),
          "-i",          display,       "-vsync",
          "passthrough", "-pix_fmt",    "yuv420p",
          "-c:v",        "libx264",     "-x264-params",
          kX264Settings};
}

Sample MeasureFfmpeg(const std::string& display) {
  auto arguments = FfmpegArguments(display);
  arguments.insert(arguments.end(), {"-progress", "pipe:1", "-stats_period", "0.25", "-f", "h264",
                                     "-y", "/dev/null"});
  std::vector<char*> argv;
  // The pointers lead into the strings of arguments, which must stay unchanged until execvp.
  for (std::string& argument : arguments) argv.push_back(argument.data());
  argv.push_back(nullptr);
  int out[2];
  if (pipe(out) != 0) exit(1);
  const pid_t pid = fork();
  if (pid == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    dup2(out[1], STDOUT_FILENO);
    execvp(argv[0], argv.data());
    // Reached only if execvp fails. _exit leaves the output buffers copied from the parent
    // unwritten.
    _exit(127);
  }
  // With this end still open in the parent, fgets would never see the end of the pipe if ffmpeg
  // quit early.
  close(out[1]);
  FILE* progress = fdopen(out[0], "r");
  char line[256];
  Sample begin, end;
  const auto start = Clock::now();
  while (Clock::now() - start < kWarmUp + kRound && fgets(line, sizeof line, progress)) {
    unsigned long frames = 0;
    // Progress comes as blocks of name=value lines, about four a second; the other names are
    // passed over.
    if (sscanf(line, "frame=%lu", &frames) != 1) continue;
    end = {frames, NowMs(), ProcessCpuMs(pid)};
    // begin ends up as the last reading within the warm-up. The time between the readings is
    // measured too, so it needn't be exactly kRound.
    if (Clock::now() - start < kWarmUp) begin = end;
  }
  kill(pid, SIGKILL);
  waitpid(pid, nullptr, 0);
  fclose(progress);
  return {end.frames - begin.frames, end.wall_ms - begin.wall_ms, end.cpu_ms - begin.cpu_ms};
}

/// The settings that libx264 writes into the first picture.
std::string SettingsIn(const std::string& stream) {
  // libx264 puts them as text ending with a zero byte into the stream. c_str() cuts the copy
  // there, before the picture's binary data. Without such text the result is empty.
  const size_t begin = stream.find("options: ");
  return begin == std::string::npos ? "" : stream.substr(begin).c_str();
}

// Has ffmpeg and the chain each encode the screen and compares the settings found in their first
// pictures, so that the measurement sets like against like.
bool SameSettings(const std::string& display) {
  TestDir dir;
  const std::string file = dir.path() + "/one.h264";
  auto arguments = FfmpegArguments(display);
  arguments.insert(arguments.end(), {"-frames:v", "1", "-f", "h264", file});
  // The first argument is the program's name, which SystemFull is given separately.
  SystemFull("ffmpeg", {arguments.begin() + 1, arguments.end()});
  std::stringstream theirs;
  theirs << std::ifstream(file, std::ios::binary).rdbuf();

  std::string ours;
  {
    X11Session session(kUnthrottled, true);
    std::this_thread::sleep_for(500ms);
    // The arrivals may be read only once the session no longer adds to them.
    session.media->Stop();
    if (session.viewer->arrivals.empty()) return false;
    const auto& bytes = session.viewer->arrivals.front().picture.bytes;
    ours.assign(bytes.begin(), bytes.end());
  }
  // Two empty texts would be equal too, so finding no settings counts as a difference.
  if (!SettingsIn(ours).empty() && SettingsIn(ours) == SettingsIn(theirs.str())) return true;
  printf("The encoder settings differ.\n  chain:  %s\n  ffmpeg: %s\n", SettingsIn(ours).c_str(),
         SettingsIn(theirs.str()).c_str());
  return false;
}

/// Milliseconds from each change of the marker to the first byte that tells of it.
std::vector<double> MeasureDelay(XServer& server, uint16_t fps) {
  std::vector<Clock::time_point> changes;
  std::vector<InstantViewer::Arrival> arrivals;
  const auto paint = [&](int index) {
    server.Paint(0, 0, kMarker, kMarker, index % 2 ? 0xFFFFFF : 0);
  };
  paint(0);
  {
    X11Session session(fps, true);
    std::this_thread::sleep_for(kWarmUp);
    std::mt19937 random(2);
    for (int i = 1; i <= kMarkerChanges; ++i) {
      // Taken before painting, so the time that Paint needs is part of the delay.
      changes.push_back(Clock::now());
      paint(i);
      // 150 to 200 ms, several frames at 30 a second, so that each change can get a picture of its
      // own. The random part keeps the changes from falling in step with the frame clock.
      std::this_thread::sleep_for(std::chrono::microseconds(150000 + random() % 50000));
    }
    session.media->Stop();
    arrivals = std::move(session.viewer->arrivals);
  }
  std::vector<ReceivedPicture> pictures;
  for (const auto& arrival : arrivals) pictures.push_back(arrival.picture);
  const auto images = Decode(pictures, "crop=32:32:0:0");
  std::vector<double> delays;
  for (size_t i = 0; i < images.size() && delays.size() < changes.size(); ++i) {
    // The middle of the square against half brightness, so that blur from the encoder doesn't
    // matter.
    const bool white = (images[i].At(kMarker / 2, kMarker / 2) & 255) > 127;
    // delays.size() is also the index of the change awaited. Change 0 turns the marker white, so
    // black pictures are passed over until the first white one, then white ones until the next
    // black one. If a change is never seen, the list ends up short, which main checks.
    if (white == (delays.size() % 2 == 0))
      delays.push_back(Milliseconds(arrivals[i].first_byte - changes[delays.size()]).count());
  }
  std::ranges::sort(delays);
  return delays;
}

}  // namespace

int main() {
  TestDir dir;
  // Keeps the settings of the machine out of the run.
  Registry::Instance().SetPath(dir.path() + "/global.conf");
  auto server = XServer::Virtual(kWidth, kHeight);
  // Both children are forked before GLOBAL_ASIO exists, because fork copies only the calling
  // thread. MoveDesktop and FilmDesktop never return, so no child gets to the code below.
  const pid_t movement = fork();
  if (movement == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    MoveDesktop(server->display());
  }
  const pid_t film = fork();
  if (film == 0) {
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    FilmDesktop(server->display());
  }
  // WUNTRACED makes this return when the film stops itself, not just when it ends.
  waitpid(film, nullptr, WUNTRACED);
  GLOBAL_ASIO = std::make_shared<BoostAsio>("asio", 2);
  ScreenMgr::SetInstance(std::make_shared<ScreenMgr>(GLOBAL_ASIO, false));
  ScreenMgr::Instance()->Start();
  int result = 1;
  if (SameSettings(server->display())) {
    Sample chain, ffmpeg;
    for (int i = 0; i < kRounds; ++i) {
      chain += MeasureChain<X11Session>();
      ffmpeg += MeasureFfmpeg(server->display());
    }
    printf("pictures per second\t%.1f\n", chain.Fps());
    printf("  ffmpeg\t%.1f\n", ffmpeg.Fps());
    printf("CPU time per picture\t%.2f ms\n", chain.CpuPerFrame());
    printf("  ffmpeg\t%.2f ms\n", ffmpeg.CpuPerFrame());
    // The film runs for this measurement alone, so its writes take no time from the others.
    kill(film, SIGCONT);
    const Sample wayland = MeasureChain<WaylandSession>();
    kill(film, SIGSTOP);
    printf("Wayland, pictures per second\t%.1f\n", wayland.Fps());
    printf("  CPU time per picture\t%.2f ms\n", wayland.CpuPerFrame());
    // More than 1 means that the chain takes more pictures than ffmpeg; for the CPU time, less
    // than 1 is better.
    printf("ratio frames %.2f\n", chain.Fps() / ffmpeg.Fps());
    printf("ratio cpu %.2f\n", chain.CpuPerFrame() / ffmpeg.CpuPerFrame());

    constexpr uint16_t kFps = 30;
    const auto delays = MeasureDelay(*server, kFps);
    // From here on the marker is the only thing this program changes on the screen.
    kill(movement, SIGSTOP);
    const auto still_delays = MeasureDelay(*server, kFps);
    // The median and the worst case count only if every change was seen; this also keeps the
    // indexing below within the lists.
    if (delays.size() == kMarkerChanges && still_delays.size() == kMarkerChanges) {
      printf("changed pixel to first byte, median\t%.1f ms\n", delays[delays.size() / 2]);
      printf("  worst\t%.1f ms\n", delays.back());
      // A yardstick for the delays: at 30 frames a second and a chain that reaches 300, it is 33.3
      // + 3.3, or 36.7 ms.
      printf("  frame interval and encoding\t%.1f ms\n", 1e3 / kFps + 1e3 / chain.Fps());
      printf("  on a still desktop, median\t%.1f ms\n", still_delays[still_delays.size() / 2]);
      result = 0;
    } else {
      printf("Only %zu and %zu of %d changes were seen.\n", delays.size(), still_delays.size(),
             kMarkerChanges);
    }
  }
  // The manager was built with GLOBAL_ASIO, so it is let go first.
  ScreenMgr::SetInstance(nullptr);
  GLOBAL_ASIO.reset();
  for (pid_t pid : {movement, film}) {
    // SIGKILL also ends a stopped process, so neither child has to be continued first.
    kill(pid, SIGKILL);
    waitpid(pid, nullptr, 0);
  }
  // The film ends by a signal and can't remove its object itself.
  shm_unlink(ShmFrameHeader::ObjectName("screen").c_str());
  return result;
}
