import path from 'node:path';
import { refuse } from './failures.ts';

/** Windows reads these names as devices in every folder, whatever extension they have. */
const deviceName = /^(?:con|prn|aux|nul|clock\$|conin\$|conout\$|(?:com|lpt)[1-9¹²³])$/i;
// oxlint-disable-next-line no-control-regex
const forbiddenInSegment = /[\0-\x1f<>:"|?*\\/]/;
// oxlint-disable-next-line no-control-regex
const forbiddenInDirectory = /[\0-\x1f\x7f<>:"|?*]/;

export function isWindowsDeviceName(name: string): boolean {
  const [base = ''] = name.split('.');
  return deviceName.test(base.trimEnd());
}

/** Returns whether Windows creates a file of exactly this name. */
export function isSafeWindowsSegment(name: string): boolean {
  return (
    name !== '' &&
    !forbiddenInSegment.test(name) &&
    !/[ .]$/.test(name) &&
    !isWindowsDeviceName(name)
  );
}

/** Returns whether the path, written with "/", stays below its folder and names the same file on every system. */
export function isSafeArtifactPath(relative: string): boolean {
  return relative.split('/').every(isSafeWindowsSegment);
}

/** Returns the path in lower case, as Windows compares it. Throws if it is not a safe relative path. */
export function checkedPath(relative: string): string {
  if (isSafeArtifactPath(relative)) return relative.toLowerCase();
  throw refuse(`Artifact path must be a safe relative path: ${relative}`);
}

/** Returns the normalised path. Throws unless it is an absolute path on a drive of this computer. */
export function normalizeLocalWindowsDirectory(directory: string, label: string): string {
  const normalized = path.win32.normalize(directory);
  const rest = normalized.slice(3);
  const isLocal =
    /^[a-z]:\\/i.test(normalized) &&
    !forbiddenInDirectory.test(rest) &&
    rest.split('\\').every((name) => !/[ .]$/.test(name) && !isWindowsDeviceName(name));
  if (isLocal) return normalized;
  throw refuse(`${label} must be an absolute path on a local Windows drive`);
}
