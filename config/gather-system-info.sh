#!/bin/sh
# Describes this computer for whoever looks into a problem. The service runs it in the
# directory whose files it then uploads. Command lines of processes stay out: they may hold
# passwords.

show() {
  printf '\n==== %s\n' "$*"
  timeout 10 "$@" 2>&1
}

{
  date
  show uname -a
  show cat /etc/os-release
  show uptime
  show lscpu
  show free -m
  show df -hT
  show lspci -nnk
  show ip address
  show ip route
  show cat /etc/resolv.conf
  show loginctl list-sessions --no-pager
  show ps -eo pid,ppid,user,stat,etime,time,rss,nlwp,comm
  show ls -lR /dev/dri /dev/uinput
} >system-info.txt

timeout 20 journalctl --no-pager -u QMStreamer.service -n 2000 >service-journal.txt 2>&1
