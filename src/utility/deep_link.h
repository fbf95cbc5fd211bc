#pragma once

#include <string>

/// A deep link carries the settings of a remote-management tool, group "RMM":
///
///   qz-streamer://com.quillmere.streamer?rmm_code=CODE&rmm_session_pwd=...&sec_opt=0
///
/// No desktop opens such links with this program: a web page could write them.
///
/// Applies a link. 0 when all of it was taken over and the service heard of it; 1 with the reasons
/// on standard error, and then what was valid is stored all the same.
int HandleURI(const std::string& uri);

/// Prints the settings as a link, with asterisks for the passwords.
int PrintRmmUri();
