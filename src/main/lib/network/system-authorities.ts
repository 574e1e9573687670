import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { parseCaCertBlocks } from '#main/lib/config/device-environment/certificates.ts';

/** Runs a program to its end and returns its output. Throws if the program fails. */
type RunSync = (file: string, args: string[], input?: string) => string;

const linuxBundles = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
];

const macSecurity = '/usr/bin/security';
const macRootKeychain = '/System/Library/Keychains/SystemRootCertificates.keychain';
const macAdminKeychain = '/Library/Keychains/System.keychain';

const listWindowsRoots = String.raw`Get-ChildItem Cert:\CurrentUser\Root | ForEach-Object { [Convert]::ToBase64String($_.RawData) }`;

const runSync: RunSync = (file, args, input) =>
  execFileSync(file, args, {
    input,
    encoding: 'utf8',
    stdio: 'pipe',
    timeout: 10_000,
    maxBuffer: 16 * 1024 * 1024,
    windowsHide: true,
  });

/** Returns the certificate authorities that the operating system trusts, as PEM blocks. Throws on failure. */
export function readSystemAuthorities(
  platform: string = process.platform,
  run = runSync,
): string[] {
  if (platform === 'win32') return readWindowsAuthorities(run);
  if (platform === 'darwin') return readMacAuthorities(run);
  const bundle = linuxBundles.find((file) => existsSync(file));
  if (!bundle) throw new Error('No certificate bundle');
  return parseCaCertBlocks(readFileSync(bundle, 'utf8'));
}

/** The user's root store includes the machine's and those installed by group policy. */
function readWindowsAuthorities(run: RunSync): string[] {
  return run('powershell.exe', ['-NoProfile', '-NonInteractive', '-Command', listWindowsRoots])
    .split(/\s+/)
    .filter(Boolean)
    .map((base64) => base64.match(/.{1,64}/g)!.join('\n'))
    .map((body) => `-----BEGIN CERTIFICATE-----\n${body}\n-----END CERTIFICATE-----`);
}

function readMacAuthorities(run: RunSync): string[] {
  const list = (keychain: string): string[] => {
    const output = run(macSecurity, ['find-certificate', '-a', '-p', keychain]);
    return output.trim() ? parseCaCertBlocks(output) : [];
  };
  // The administrator's keychain also stores certificates that nobody has marked as trusted.
  const isTrusted = (certificate: string): boolean => {
    try {
      run(macSecurity, ['verify-cert', '-c', '/dev/stdin', '-p', 'ssl', '-l', '-L'], certificate);
      return true;
    } catch {
      return false;
    }
  };
  return [...list(macRootKeychain), ...list(macAdminKeychain).filter(isTrusted)];
}
