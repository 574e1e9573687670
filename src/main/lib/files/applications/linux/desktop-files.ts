import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';

export const desktopIdPattern = /^[\p{L}\p{N}_][\p{L}\p{N}_.+@ -]*\.desktop$/u;

const escapes: Record<string, string> = { s: ' ', n: '\n', t: '\t', r: '\r', '\\': '\\' };

/** Returns the keys of one section of an ini-style file. */
export function parseSection(text: string, section: string): Map<string, string> {
  const entries = new Map<string, string>();
  let isInside = false;
  for (const line of text.split('\n').map((raw) => raw.trim())) {
    const equals = line.indexOf('=');
    if (line.startsWith('[') && line.endsWith(']')) isInside = line === `[${section}]`;
    else if (isInside && equals > 0 && !line.startsWith('#')) {
      const value = line.slice(equals + 1).trim();
      const unescaped = value.replaceAll(/\\([sntr\\])/g, (_all, name: string) => escapes[name]!);
      entries.set(line.slice(0, equals).trim(), unescaped);
    }
  }
  return entries;
}

/** Returns the XDG data directories, the user's first. */
export function dataDirectories(env: NodeJS.ProcessEnv): string[] {
  return [
    env.XDG_DATA_HOME || path.join(env.HOME ?? homedir(), '.local', 'share'),
    ...(env.XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(path.delimiter),
  ].filter((directory) => path.isAbsolute(directory));
}

export function findDesktopFile(id: string, env: NodeJS.ProcessEnv): string | undefined {
  // The id of a file in a vendor's subfolder has a hyphen in place of the slash.
  return dataDirectories(env)
    .flatMap((root) =>
      [id, id.replace('-', '/')].map((name) => path.join(root, 'applications', name)),
    )
    .find((file) => existsSync(file));
}
