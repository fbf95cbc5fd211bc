// Throughput of frames over loopback TLS, beside plain SSL_write of the same bytes.

#include <benchmark/benchmark.h>

#include <future>
#include <thread>
#include <vector>

#include "base/registry.h"
#include "relay/relay_connection.h"
#include "relay/relay_tls.h"
#include "relay/tcp_connect.h"
#include "relay/testing/test_relay.h"

namespace {

/// Reads everything, as fast as the session gives it.
std::thread Drain(RelayPeer peer) {
  return std::thread([peer = std::move(peer)]() mutable { peer.WaitForClose(); });
}

void BM_Frames(benchmark::State& state) {
  TestRelay relay;
  RelayInfo info("remote", 0);
  info.fqdn_ = "localhost";
  info.port_ = relay.port();
  auto connection = std::make_shared<RelayConnection>(info);
  auto connected = std::async(std::launch::async, [&] { return connection->Connect(); });
  std::thread reader = Drain(relay.Accept());
  if (!connected.get()) state.SkipWithError("not connected");
  const std::vector<char> payload(state.range(0));
  for (auto _ : state) connection->SendTlvData(TLV_VIDEO1, payload.data(), payload.size());
  state.SetBytesProcessed(state.iterations() * (payload.size() + kTlvHeaderSize));
  connection->Close();
  reader.join();
}

void BM_PlainSslWrite(benchmark::State& state) {
  TestRelay relay;
  std::atomic<bool> cancelled = false;
  UniqueFd fd = ConnectTcp("localhost", relay.port(), std::chrono::seconds(1), cancelled);
  SetBlocking(fd.get(), true);
  SslPtr session = NewRelayClientSession("localhost");
  SSL_set_fd(session.get(), fd.get());
  auto connected = std::async(std::launch::async, [&] { return SSL_connect(session.get()); });
  std::thread reader = Drain(relay.Accept());
  if (connected.get() != 1) state.SkipWithError("not connected");
  const std::vector<char> bytes(state.range(0) + kTlvHeaderSize);
  for (auto _ : state) SSL_write(session.get(), bytes.data(), static_cast<int>(bytes.size()));
  state.SetBytesProcessed(state.iterations() * bytes.size());
  fd.reset();
  reader.join();
}

BENCHMARK(BM_PlainSslWrite)->Arg(1024)->Arg(16384)->Arg(65535)->UseRealTime();
BENCHMARK(BM_Frames)->Arg(1024)->Arg(16384)->Arg(65535)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
