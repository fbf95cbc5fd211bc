#!/bin/sh
# Runs a command that ends the service: at once, or, where an order of the back end leads here, when
# that order has ended and its log is sent. All that the service has started ends with it.
#
#   after-order.sh COMMAND
set -e
grep -q /QMStreamer.service /proc/self/cgroup || exec sh -c "$1"
service=$(systemctl show --property MainPID --value QMStreamer.service)
order=$$ parent=$PPID
while [ "$parent" -gt 1 ] && [ "$parent" != "$service" ]; do
  order=$parent
  parent=$(sed -n 's/^PPid:[[:space:]]*//p' "/proc/$order/status")
done
# An hour at most: what leads here may live as long as the service.
exec systemd-run --quiet sh -c "timeout 1h tail --pid=$order -f /dev/null; sleep 10; $1"
