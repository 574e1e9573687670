import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';

/** The usual name of each folder, by its name in the desktop's configuration. */
const usualNames = { DESKTOP: 'Desktop', DOCUMENTS: 'Documents', DOWNLOAD: 'Downloads' };

/** Their names in the registry of Windows. */
const registryNames = {
  DESKTOP: 'Desktop',
  DOCUMENTS: 'Personal',
  DOWNLOAD: '{374DE290-123F-4565-9164-39C4925E467B}',
};
const registryKey = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Explorer\User Shell Folders`;

/**
 * Returns one of the user's standard folders. On Linux it may have a translated name or lie on another disk, and on
 * Windows, OneDrive moves them into its own folder.
 */
export function findUserFolder(
  kind: keyof typeof usualNames,
  { env, platform } = process,
  home = homedir(),
  readRegistry = queryRegistry,
): string {
  const usual = path.join(home, usualNames[kind]);
  if (platform === 'win32') return findMovedFolder(kind, env, readRegistry) ?? usual;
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

function findMovedFolder(
  kind: keyof typeof usualNames,
  env: NodeJS.ProcessEnv,
  readRegistry: typeof queryRegistry,
): string | undefined {
  const lines = readRegistry(registryKey).split(/\r?\n/);
  const name = registryNames[kind];
  const entry = lines.map((line) => line.trim()).find((line) => line.startsWith(`${name} `));
  const [, folder] = /\sREG_(?:EXPAND_)?SZ\s+(.+)/.exec(entry ?? '') ?? [];
  return folder?.replaceAll(/%([^%]+)%/g, (text, variable: string) => env[variable] ?? text);
}

/** Returns the values of a key, or nothing if it cannot be read. */
function queryRegistry(key: string): string {
  // The program writes in the code page of its console, and the usual one lacks many letters.
  const command = `chcp 65001 >nul & reg query "${key}"`;
  const { stdout } = spawnSync('cmd.exe', ['/d', '/s', '/c', `"${command}"`], {
    encoding: 'utf8',
    windowsHide: true,
    windowsVerbatimArguments: true,
    timeout: 5000,
  });
  // It is missing if the program could not start.
  return stdout ?? '';
}
