import { release } from 'node:os';

/** Returns a readable name of this computer's operating system. */
export function getReadableOsName({
  platform = process.platform,
  version = release(),
}: { platform?: string; version?: string } = {}): string {
  const [major = '', ...rest] = version.split('.');
  switch (platform) {
    case 'darwin':
      // Since version 11, the kernel's major version is nine ahead.
      return Number(major) >= 20 && rest.length > 0
        ? `macOS ${Number(major) - 9}.${rest.join('.')}`
        : `macOS (${version})`;
    case 'win32':
      return `Windows ${Number(rest.at(-1)) >= 22_000 ? 11 : 10} (${version})`;
    case 'linux':
      return `Linux (${version})`;
    default:
      return `${platform} (${version})`;
  }
}
