// Sound of a real sound server, decoded as the viewer does it.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <complex>
#include <filesystem>
#include <numbers>
#include <thread>

#include "base/process.h"
#include "base/registry.h"
#include "base/test_dir.h"
#include "capture/screen_mgr.h"
#include "capture/testing/x_server.h"
#include "media/captor_audio_pulse.h"
#include "media/celt.h"
#include "media/media_mgr.h"
#include "media/pulse_audio.h"
#include "media/testing/viewer.h"

namespace {

using namespace std::chrono_literals;

constexpr uid_t kNobody = 65534;
constexpr int kRate = 48000;
constexpr int kPacket = 960;
constexpr double kTone = 1013;  // no whole number of waves in a packet, so that a gap shows

/// A sound server of its own that plays a sine. It refuses to run as root.
class SoundServer {
 public:
  explicit SoundServer(const std::string& directory) {
    const std::string socket = directory + "/native";
    const std::string protocol = "module-native-protocol-unix auth-anonymous=1 socket=" + socket;
    const std::string sink = "module-null-sink sink_name=speaker rate=" + std::to_string(kRate);
    const std::string sine = "module-sine frequency=" + std::to_string(static_cast<int>(kTone));
    std::filesystem::remove(socket);  // of a killed server
    const std::string program = directory + "/pulseaudio/pulseaudio";
    const std::string home = "HOME=" + directory, runtime = "XDG_RUNTIME_DIR=" + directory;
    pid_ = fork();
    if (pid_ == 0) {  // of a process with threads: what allocates here may wait for ever
      if (getuid() == 0 && (seteuid(0) != 0 || setuid(kNobody) != 0)) _exit(1);
      prctl(PR_SET_PDEATHSIG, SIGKILL);
      execl("/usr/bin/env", "env", home.c_str(), runtime.c_str(), program.c_str(), "-n",
            "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no", "--log-level=error", "-L",
            sink.c_str(), "-L", sine.c_str(), "-L", protocol.c_str(), nullptr);
      _exit(127);
    }
    SetProcessEnv("PULSE_SERVER", "unix:" + socket);
    for (int i = 0; i < 100 && !std::filesystem::exists(socket); ++i)
      std::this_thread::sleep_for(100ms);
  }
  ~SoundServer() {
    kill(pid_, SIGKILL);
    waitpid(pid_, nullptr, 0);
  }
  void Hang() { kill(pid_, SIGSTOP); }

 private:
  pid_t pid_;
};

class SoundTest : public testing::Test {
 protected:
  void SetUp() override {
    dir_.emplace();
    // The server's user may not be able to read the project.
    std::filesystem::copy(SOUND_SERVER, dir_->path() + "/pulseaudio",
                          std::filesystem::copy_options::recursive);
    // As root the service looks for the sound server of the user who is logged in.
    ASSERT_TRUE(geteuid() != 0 ||
                (chown(dir_->path().c_str(), kNobody, -1) == 0 && seteuid(kNobody) == 0));
    Registry::Instance().SetPath(dir_->path() + "/global.conf");
    Registry::Instance().WriteInt("NoAudioToClient", 0);
    server_.emplace(dir_->path());
  }
  void TearDown() override {
    if (media_) media_->Stop();
    media_.reset();
    server_.reset();
    ASSERT_TRUE(getuid() != 0 || seteuid(0) == 0);
    dir_.reset();
  }

  void StartSession() {
    env_ = std::make_shared<CEnvData>();
    viewer_ = std::make_unique<MediaViewer>(*env_);
    media_ = std::make_shared<CMediaMgr>(nullptr, env_);
    ASSERT_EQ(media_->Init(), 0);
    media_->Start();
  }

  /// Decodes the next `count` packets and checks that they are one unbroken sine.
  void ExpectTone(int count) {
    CELTMode* mode = celt_mode_create(kRate, kPacket, nullptr);
    CELTDecoder* decoder = celt_decoder_create(mode, 2, nullptr);
    std::optional<double> last;
    for (int i = 0; i < count; ++i) {
      const auto packet = viewer_->ReadSound();
      ASSERT_TRUE(packet);
      ASSERT_FALSE(packet->bytes.empty()) << "packet " << i;
      int16_t pcm[kPacket * 2];
      ASSERT_GE(
          celt_decode(decoder, packet->bytes.data(), static_cast<int>(packet->bytes.size()), pcm),
          0);
      if (i < 5) continue;  // decoder and encoder find into the sound
      std::complex<double> sum;
      double power = 0;
      for (int n = 0; n < kPacket; ++n) {
        sum += std::polar(pcm[2 * n] / 32768.0, -2 * std::numbers::pi * kTone * n / kRate);
        power += std::pow(pcm[2 * n] / 32768.0, 2);
      }
      // All of the power is at the tone's frequency ...
      ASSERT_GT(power, 1) << "packet " << i;
      EXPECT_GT(2 * std::norm(sum) / kPacket, 0.9 * power) << "packet " << i;
      // ... and each packet goes on where the one before ended.
      if (last) {
        const double step = 2 * std::numbers::pi * kTone * kPacket / kRate;
        EXPECT_LT(std::abs(std::remainder(std::arg(sum) - *last - step, 2 * std::numbers::pi)), 0.4)
            << "packet " << i;
      }
      last = std::arg(sum);
    }
    celt_decoder_destroy(decoder);
    celt_mode_destroy(mode);
  }

  /// The viewer is told of it by an empty packet.
  void WaitForInterruption() {
    for (int i = 0; i < 1000; ++i) {
      const auto packet = viewer_->ReadSound();
      ASSERT_TRUE(packet);
      if (packet->bytes.empty()) return;
    }
    FAIL() << "the sound goes on";
  }

  std::optional<TestDir> dir_;
  std::optional<SoundServer> server_;
  std::shared_ptr<CEnvData> env_;
  std::unique_ptr<MediaViewer> viewer_;
  std::shared_ptr<CMediaMgr> media_;
};

TEST_F(SoundTest, ViewerHearsTheSineWithoutGapsAndAgainAfterTheServerDied) {
  StartSession();
  EXPECT_EQ(viewer_->Read(TLV_AUDIO, 8),
            (std::vector<uint8_t>{0x00, 0x00, 0xBB, 0x80, 0x00, 0x10, 0x03, 0xC0}));
  ExpectTone(150);
  PulseAudio& server = PulseAudio::Instance();
  EXPECT_NE(server.LoadVirtualSource(dir_->path() + "/mic.in"), 0u);
  EXPECT_TRUE(server.SetDefaultSource("Quillmere-Vitrual-Audio-Device"));
  ExpectTone(50);  // and not the microphone that he lends meanwhile
  server_.reset();
  WaitForInterruption();
  server_.emplace(dir_->path());
  ExpectTone(50);
}

TEST_F(SoundTest, ViewerHearsTheOutputThatTheUserTurnsTo) {
  StartSession();
  viewer_->Read(TLV_AUDIO, 8);
  ExpectTone(50);
  const std::vector<std::string> commands[] = {
      {"unload-module", "module-sine"},  // it would follow, and could cancel out the next one
      {"load-module", "module-null-sink", "sink_name=headphones"},
      {"load-module", "module-sine", "sink=headphones", "frequency=1013"},
      {"set-default-sink", "headphones"}};
  for (const auto& command : commands) EXPECT_EQ(SystemFull("pactl", command, ""), 0);
  WaitForInterruption();
  ExpectTone(50);
}

TEST_F(SoundTest, PictureDoesNotWaitForAHangingServer) {
  server_->Hang();
  auto display = XServer::Virtual(640, 480);
  GLOBAL_ASIO = std::make_shared<BoostAsio>("asio", 2);
  ScreenMgr::SetInstance(std::make_shared<ScreenMgr>(GLOBAL_ASIO, false));
  const auto start = std::chrono::steady_clock::now();
  StartSession();
  EXPECT_TRUE(viewer_->FetchPicture());
  EXPECT_LT(std::chrono::steady_clock::now() - start, 2s);
  media_->Stop();
  ScreenMgr::SetInstance(nullptr);
  GLOBAL_ASIO.reset();
}

TEST_F(SoundTest, MutedHostIsHeardByTheViewerOnly) {
  const auto sinks = [] {
    std::vector<std::string> lines;
    SystemFull("pactl", {"list", "short", "sinks"}, "", &lines);
    return lines.size();
  };
  const auto default_sink = [] {
    std::vector<std::string> lines;
    SystemFull("pactl", {"get-default-sink"}, "", &lines);
    return lines.empty() ? "" : lines.front();
  };
  SystemFull("pactl", {"load-module", "module-null-sink", "sink_name=headphones"}, "");
  SystemFull("pactl", {"set-default-sink", "headphones"}, "");
  Registry::Instance().WriteInt("MuteServerAudio", 1);
  StartSession();
  viewer_->Read(TLV_AUDIO, 8);
  const auto packet = viewer_->ReadSound();
  ASSERT_TRUE(packet);
  EXPECT_GT(packet->bytes.size(), 20u);
  EXPECT_EQ(sinks(), 3u);
  const uint64_t module = Registry::Instance().ReadUint64("PulseAudioSinkIdx");
  EXPECT_EQ(PulseAudio::Instance().FindSink(module), "Quillmere-Streamer");

  // A second viewer changes nothing for the first, whoever of them leaves.
  CaptorAudioPulseAudio second;
  EXPECT_EQ(second.Init(), 0);
  EXPECT_EQ(sinks(), 3u);
  second.Stop();
  EXPECT_EQ(sinks(), 3u);
  EXPECT_EQ(Registry::Instance().ReadUint64("PulseAudioSinkIdx"), module);

  media_->Stop();
  EXPECT_EQ(sinks(), 2u);
  EXPECT_FALSE(Registry::Instance().HasKey("PulseAudioSinkIdx"));
  EXPECT_EQ(default_sink(), "headphones");

  // What a killed service leaves behind.
  EXPECT_NE(PulseAudio::Instance().LoadSink(), 0u);
  PulseAudio::Instance().DeleteNullSinks();
  EXPECT_EQ(sinks(), 2u);
}

TEST_F(SoundTest, MicrophoneSourceComesAndGoes) {
  PulseAudio& server = PulseAudio::Instance();
  std::vector<int64_t> told;
  boost::signals2::scoped_connection connection =
      server.source_creater_changed_.connect([&](int64_t id) { told.push_back(id); });
  EXPECT_FALSE(server.ListSources());
  EXPECT_NE(server.LoadVirtualSource(dir_->path() + "/mic.in"), 0u);
  EXPECT_TRUE(server.ListSources());
  EXPECT_TRUE(server.SetDefaultSource("Quillmere-Vitrual-Audio-Device"));
  server.SetSourceCreater(5);
  server.DeleteVirtualSources();
  EXPECT_FALSE(server.ListSources());
  EXPECT_EQ(told, (std::vector<int64_t>{5, 0}));
}

}  // namespace
