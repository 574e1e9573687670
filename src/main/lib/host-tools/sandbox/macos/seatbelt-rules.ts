/** Denies everything except what any process needs in order to start and run. */
export const VZX_SEATBELT_BASE_POLICY = `(version 1)
(deny default)
(allow process-exec process-fork)
(allow signal process-info* (target same-sandbox))
(allow sysctl-read)
(allow ipc-posix-sem ipc-posix-shm)
(allow file-map-executable)
(allow file-read* file-test-existence (literal "/") (literal "/tmp") (literal "/var") (literal "/etc"))
(allow file-read* (literal "/dev/random") (literal "/dev/urandom"))
(allow file-read* file-write-data file-ioctl (literal "/dev/null") (literal "/dev/zero") (subpath "/dev/fd"))
(allow mach-lookup
  (global-name "com.apple.system.opendirectoryd.libinfo")
  (global-name "com.apple.system.logger")
  (global-name "com.apple.bsd.dirhelper")
  (global-name "com.apple.trustd.agent")
  (global-name "com.apple.fonts"))`;

/** Older versions of macOS reject these rules. */
export const VZX_SEATBELT_OPTIONAL_RULES = {
  macSyscall: '(allow system-mac-syscall (mac-policy-name "vnguard"))',
  fsctlCasBsdflags: '(allow system-fsctl (fsctl-command FSIOC_CAS_BSDFLAGS))',
};

/** Admits other computers and name resolution, but none of this computer's ports or sockets. */
export const VZX_SEATBELT_NETWORK_POLICY = `(allow system-socket)
(allow network-outbound (remote ip "*:*") (literal "/private/var/run/mDNSResponder"))
(deny network-outbound (remote ip "localhost:*"))
(allow mach-lookup (global-name "com.apple.SystemConfiguration.configd") (global-name "com.apple.dnssd.service"))`;
