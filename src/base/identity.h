#pragma once

#include <string>
#include <vector>

std::string RandomUuid();
/// The device id: "ServerUUID", which is the machine id unless it was renewed. Empty
/// when the configuration file cannot be read just now.
std::string GetServerUUID();
/// Replaces the device id by a random one. Empty when that cannot be stored.
std::string CreateServerUUID();

std::string GetHostName();
/// For viewers: the name in the settings, or else the host name.
std::string GetComputerName();
std::string GetOSName();
std::string GetTimeZone();
std::string GetUnameMachine();
bool IsArmArch();

/// Whether the user's own gateway is the back end.
bool IsCloudServerID245();
bool HasRmmCode();
bool IsTeamDeployment();

struct NetDev {
  std::string name;
  std::string mac;  // 12 lower-case hexadecimal digits
  std::string ipv4;
  bool wireless = false;
};
/// Interfaces that are up and have a hardware and an IPv4 address, without loopback, in
/// the order of their index.
std::vector<NetDev> get_net_devs();
