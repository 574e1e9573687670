import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';

/** The usual name of each folder, by its name in the desktop's configuration. */
const usualNames = { DESKTOP: 'Desktop', DOCUMENTS: 'Documents', DOWNLOAD: 'Downloads' };

/** Returns one of the user's standard folders. On Linux it may have a translated name or lie on another disk. */
export function findUserFolder(
  kind: keyof typeof usualNames,
  { env, platform } = process,
  home = homedir(),
): string {
  const usual = path.join(home, usualNames[kind]);
  if (platform !== 'linux') return usual;
  const configuration = env.XDG_CONFIG_HOME || path.join(home, '.config');
  let text: string;
  try {
    text = readFileSync(path.join(configuration, 'user-dirs.dirs'), 'utf8');
  } catch {
    return usual;
  }
  const entry = new RegExp(String.raw`^\s*XDG_${kind}_DIR="(\$HOME)?(\/(?:[^"\\]|\\.)*)"`, 'm');
  const [, inHome, folder] = entry.exec(text) ?? [];
  return folder ? path.join(inHome ? home : '/', folder.replaceAll(/\\(.)/g, '$1')) : usual;
}
