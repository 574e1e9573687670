import { constants } from 'node:fs';
import { access, mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import {
  desktopEntryNames,
  quoteForDesktopEntry,
} from '#main/lib/desktop/deep-links/register-scheme.ts';
import { errorCode } from '#shared/errors.ts';

export interface LinuxAutostartDeps {
  /** The user's configuration folder, usually `~/.config`. */
  configHome: string;
  env: NodeJS.ProcessEnv;
  /** The running executable. */
  execPath: string;
  /** What the executable needs to start the application. An AppImage needs nothing. */
  startArguments: readonly string[];
  id: string;
}

/** Registers or removes the entry with which the desktop starts the application at login. */
export async function setLinuxAutoLaunchRegistered(
  enabled: boolean,
  deps: LinuxAutostartDeps,
): Promise<void> {
  const file = path.join(deps.configHome, 'autostart', `${deps.id}.desktop`);
  if (!enabled) {
    await rm(file, { force: true });
    return;
  }
  const command = await resolveCommand(deps);
  const entry = buildDesktopEntry(command);
  if ((await readIfPresent(file)) === entry) return;
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  await writeFile(file, entry, { encoding: 'utf8', mode: 0o600 });
}

/** Returns the executable that will still exist after the application has ended. */
export async function resolveExecutablePath({
  env,
  execPath,
}: Pick<LinuxAutostartDeps, 'env' | 'execPath'>): Promise<string> {
  const appImage = env.APPIMAGE?.trim();
  const executable = appImage || execPath;
  // A running AppImage is mounted in a folder that disappears with the process.
  const isStable = Boolean(appImage) || !execPath.includes('/.mount_');
  if (!path.isAbsolute(executable) || !isStable) {
    throw new Error('No stable Linux auto-launch executable is available');
  }
  if (!(await stat(executable)).isFile()) {
    throw new Error('Linux auto-launch executable is not a regular file');
  }
  await access(executable, constants.X_OK);
  return executable;
}

async function resolveCommand(deps: LinuxAutostartDeps): Promise<string[]> {
  const executable = await resolveExecutablePath(deps);
  return executable === deps.execPath ? [executable, ...deps.startArguments] : [executable];
}

function buildDesktopEntry(command: readonly string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    ...desktopEntryNames,
    `Exec=${command.map(quoteForDesktopEntry).join(' ')}`,
    'Terminal=false',
    'X-GNOME-Autostart-enabled=true',
    '',
  ].join('\n');
}

async function readIfPresent(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}
