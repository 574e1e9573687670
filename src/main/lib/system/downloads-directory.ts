import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';

/** Returns the user's downloads folder. On Linux it may have a translated name or lie on another disk. */
export function getDownloadsDirectory({ env, platform } = process, home = homedir()): string {
  const standard = path.join(home, 'Downloads');
  if (platform !== 'linux') return standard;
  const configuration = env.XDG_CONFIG_HOME || path.join(home, '.config');
  let text: string;
  try {
    text = readFileSync(path.join(configuration, 'user-dirs.dirs'), 'utf8');
  } catch {
    return standard;
  }
  const [, inHome, folder] =
    /^\s*XDG_DOWNLOAD_DIR="(\$HOME)?(\/(?:[^"\\]|\\.)*)"/m.exec(text) ?? [];
  return folder ? path.join(inHome ? home : '/', folder.replaceAll(/\\(.)/g, '$1')) : standard;
}
