#pragma once

#include <memory>
#include <vector>

#include "base/boost_asio.h"
#include "base/job_threads.h"
#include "presence/be_mach.h"
#include "printing/printer_job.h"
#include "relay/relay_command.h"
#include "service/companion.h"
#include "service/ctrl_mon.h"
#include "service/parts.h"
#include "service/pipe_dispatch.h"
#include "service/pipe_mon.h"
#include "service/utility_requests.h"

/// All parts of the service and their connections, and the order in which they start and end.
class ServiceProcess {
 public:
  /// Makes the parts; nothing works yet.
  ServiceProcess();
  ~ServiceProcess();

  /// DBus::Service runs already.
  void Start();
  /// False when a thread is still busy with a part: then nothing may be destroyed any more.
  bool Stop();

 private:
  PresenceLinks MakeBackendLinks();
  void OpenPipes();
  void FollowDesktopUser();
  void OnUserChanged(unsigned uid);

  void ClosePipes();
  bool WaitForBackend();

  JobThreads jobs_{"Management"};  // what the back end orders may take hours
  const std::shared_ptr<BoostAsio> cloud_pool_;
  const std::unique_ptr<QMSZorBEMach> backend_;
  const std::unique_ptr<RelayCommand> relay_;
  const std::shared_ptr<PrinterJob> printer_;
  Parts parts_;
  CtrlMon ctrl_mon_;
  PipeDispatch dispatch_{parts_};
  UtilityRequests requests_{parts_, dispatch_};
  std::vector<std::unique_ptr<PipeMon>> listeners_;
  AgentSupervisor agent_{[this] { dispatch_.EndComponent(); }};
  KivWindow kiv_window_;
};
