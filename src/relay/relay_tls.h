#pragma once

#include <string>

#include "crypto/openssl_ptr.h"

/// The TLS settings of all relay links.

/// A client session that accepts only a certificate issued for `host` by an authority that the
/// system trusts. Null on failure.
SslPtr NewRelayClientSession(const std::string& host);

/// A session in which this host is the server, for a viewer's inner tunnel. All of them present
/// one self-signed certificate, made at the first use; "QMServer.pem" beside the program stands
/// in when that fails.
SslPtr NewTunnelServerSession();

/// Takes certificate and key from one PEM file. The key may be encrypted with the pass phrase of
/// the setting "ServerPemPassphrase".
bool UseCertificateFile(SSL_CTX* context, const std::string& path);
