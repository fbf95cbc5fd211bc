// Throughput of frames over loopback TLS, beside plain SSL_write of the same bytes.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <future>
#include <limits>
#include <thread>
#include <vector>

#include "base/registry.h"
#include "relay/relay_connection.h"
#include "relay/relay_tls.h"
#include "relay/tcp_connect.h"
#include "relay/testing/test_relay.h"

namespace {

using std::chrono::duration;
using std::chrono::steady_clock;

constexpr int kBatch = 64;

/// Reads everything, as fast as the session gives it.
std::thread Drain(RelayPeer peer) {
  return std::thread([peer = std::move(peer)]() mutable { peer.WaitForClose(); });
}

template <typename Send>
double Seconds(Send send) {
  const auto start = steady_clock::now();
  for (int i = 0; i < kBatch; ++i) send();
  return duration<double>(steady_clock::now() - start).count();
}

/// Sends both ways in turns. "ratio" is the throughput of frames over that of plain writes, each
/// in its fastest batch: whatever else the machine does slows the others down.
void BM_Frames(benchmark::State& state) {
  TestRelay relay;
  RelayInfo info("remote", 0);
  info.fqdn_ = "localhost";
  info.port_ = relay.port();
  auto connection = std::make_shared<RelayConnection>(info);
  auto connected = std::async(std::launch::async, [&] { return connection->Connect(); });
  std::thread frame_reader = Drain(relay.Accept());

  const std::atomic<bool> cancelled = false;
  UniqueFd fd = ConnectTcp("localhost", relay.port(), std::chrono::seconds(1), cancelled);
  SetBlocking(fd.get(), true);
  SslPtr session = NewRelayClientSession("localhost");
  SSL_set_fd(session.get(), fd.get());
  auto plain_connected = std::async(std::launch::async, [&] { return SSL_connect(session.get()); });
  std::thread plain_reader = Drain(relay.Accept());
  if (!connected.get() || plain_connected.get() != 1) state.SkipWithError("not connected");

  const std::vector<char> bytes(state.range(0) + kTlvHeaderSize);
  double frames = std::numeric_limits<double>::max();
  double plain = frames;
  for (auto _ : state) {
    const double seconds = Seconds(
        [&] { connection->SendTlvData(TLV_VIDEO1, bytes.data(), bytes.size() - kTlvHeaderSize); });
    state.SetIterationTime(seconds);
    frames = std::min(frames, seconds);
    plain = std::min(plain, Seconds([&] {
                       SSL_write(session.get(), bytes.data(), static_cast<int>(bytes.size()));
                     }));
  }
  state.SetBytesProcessed(state.iterations() * kBatch * bytes.size());
  state.counters["ratio"] = plain / frames;
  connection->Close();
  fd.reset();
  frame_reader.join();
  plain_reader.join();
}

BENCHMARK(BM_Frames)->Arg(1024)->Arg(16384)->Arg(65535)->UseManualTime();

}  // namespace

BENCHMARK_MAIN();
