import { mkdtemp } from 'node:fs/promises';
import path from 'node:path';

const suffixLength = 6;
/** Windows leaves 12 characters of its limit of 260 for a file name in the directory. */
const windowsDirectoryLimit = 247;

interface System {
  platform: NodeJS.Platform;
  mkdtemp: (prefix: string) => Promise<string>;
}

/** Creates a directory whose path is the prefix and a random suffix. On Windows the path may be a long one. */
export async function createTemporaryDirectory(
  prefix: string,
  system: System = { platform: process.platform, mkdtemp },
): Promise<string> {
  const isTooLong = prefix.length + suffixLength > windowsDirectoryLimit;
  if (system.platform !== 'win32' || !path.win32.isAbsolute(prefix) || !isTooLong) {
    return system.mkdtemp(prefix);
  }
  const namespaced = path.win32.toNamespacedPath(prefix);
  // The conversion drops a separator at the end, which would join the suffix to the last folder's name.
  const separator = /[/\\]$/.test(prefix) && !namespaced.endsWith('\\') ? '\\' : '';
  const created = await system.mkdtemp(namespaced + separator);
  return prefix + created.slice((namespaced + separator).length);
}
