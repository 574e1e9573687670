import { type ChildProcess, spawn } from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';

interface LaunchOptions {
  env?: NodeJS.ProcessEnv;
  /** Tells whether a command is on the `PATH` of the environment. */
  commandExists?: (command: string) => boolean;
  startupTimeoutMs?: number;
  revealTimeoutMs?: number;
}

interface RevealStrategy {
  command: string;
  args: string[];
}

/** Programs that open a Debian package given as their argument, those of particular desktops first. */
const debInstallers = [
  'deepin-deb-installer',
  'kylin-installer',
  'gdebi-gtk',
  'gdebi-kde',
  'qapt-deb-installer',
  'plasma-discover',
];
const installerStartupMs = 3000;
const revealMs = 5000;
const fileManager = {
  name: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  method: 'org.freedesktop.FileManager1.ShowItems',
};
const kinds: Readonly<Record<string, string>> = { win32: 'exe', darwin: 'dmg' };
const log = createCategoryLogger('DedicatedInstaller');

/**
 * Starts an installer and returns whether it seems to run. A Debian package that no program can install is shown in the
 * file manager instead. The installer goes on when the application quits.
 */
export async function launchInstaller(
  file: string,
  kind: string = kinds[process.platform] ?? 'deb',
  options: LaunchOptions = {},
): Promise<boolean> {
  const { env = process.env, startupTimeoutMs = installerStartupMs } = options;
  const { commandExists = findsCommand(env) } = options;
  if (kind === 'exe') return spawnWithStartupCheck(file, [], env, startupTimeoutMs, true);
  if (kind === 'dmg') return spawnWithStartupCheck('open', [file], env, startupTimeoutMs, false);
  const command = debInstallers.find(commandExists);
  if (!command) {
    log.warn('[DedicatedInstaller] No Linux deb installer found, falling back to reveal');
  } else {
    if (await spawnWithStartupCheck(command, [file], env, startupTimeoutMs, true)) return true;
    log.warn('[DedicatedInstaller] Linux installer launch failed, falling back to reveal', {
      command,
    });
  }
  return revealDebInFileManager(file, env, { commandExists, timeoutMs: options.revealTimeoutMs });
}

/** Starts a program that outlives the application, and returns false if it fails within the time. */
export async function spawnWithStartupCheck(
  command: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  timeoutMs: number,
  failOnEarlyExit: boolean,
): Promise<boolean> {
  const child = start(command, args, { env, detached: true, windowsHide: false });
  if (!child) return false;
  child.unref();
  return new Promise((resolve) => {
    const settle = (isStarted: boolean): void => {
      clearTimeout(timer);
      child.off('error', onError).off('exit', onExit);
      // An error that comes later has nobody to tell, but would end the application.
      child.on('error', () => {});
      resolve(isStarted);
    };
    const onError = (error: Error): void => {
      logLaunchFailure(command, error);
      settle(false);
    };
    const onExit = (code: number | null): void => {
      if (!failOnEarlyExit) return;
      log.warn('[DedicatedInstaller] Installer exited within startup window', { command, code });
      settle(false);
    };
    const timer = setTimeout(() => {
      log.info('[DedicatedInstaller] Installer alive after startup check, client stays running', {
        command,
        timeoutMs,
      });
      settle(true);
    }, timeoutMs);
    child.on('error', onError).on('exit', onExit);
  });
}

/** Selects the package in the file manager, or opens its folder. Returns false if neither works. */
export async function revealDebInFileManager(
  debPath: string,
  env: NodeJS.ProcessEnv = process.env,
  {
    commandExists = findsCommand(env),
    timeoutMs = revealMs,
  }: { commandExists?: (command: string) => boolean; timeoutMs?: number } = {},
): Promise<boolean> {
  const uri = pathToFileURL(debPath).href;
  for (const { command, args } of buildDebRevealStrategies(uri, commandExists)) {
    if (!(await runRevealCommand(command, args, env, timeoutMs))) continue;
    log.info('[DedicatedInstaller] Revealed deb via file manager', { command });
    return true;
  }
  const folder = path.dirname(debPath);
  if (
    commandExists('xdg-open') &&
    (await spawnWithStartupCheck('xdg-open', [folder], env, timeoutMs, false))
  ) {
    log.info('[DedicatedInstaller] Opened deb folder via xdg-open', { folder });
    return true;
  }
  log.warn('[DedicatedInstaller] Failed to reveal deb in file manager', { debPath });
  return false;
}

/** Returns the commands that ask the file manager to show the item, as far as they are installed. */
export function buildDebRevealStrategies(
  uri: string,
  commandExists: (command: string) => boolean,
): RevealStrategy[] {
  // Both commands would take these characters for the end of the address.
  const item = uri.replaceAll(',', '%2C').replaceAll("'", '%27');
  const { name, path: object, method } = fileManager;
  const strategies = [
    {
      command: 'dbus-send',
      args: [
        '--session',
        '--print-reply',
        `--dest=${name}`,
        object,
        method,
        `array:string:${item}`,
        'string:',
      ],
    },
    {
      command: 'gdbus',
      args: [
        'call',
        '--session',
        '--dest',
        name,
        '--object-path',
        object,
        '--method',
        method,
        `['${item}']`,
        '""',
      ],
    },
  ];
  return strategies.filter(({ command }) => commandExists(command));
}

/** Returns whether the command succeeds within the time. */
export async function runRevealCommand(
  command: string,
  args: string[],
  env: NodeJS.ProcessEnv,
  timeoutMs: number,
): Promise<boolean> {
  const child = start(command, args, { env, detached: false, windowsHide: true });
  if (!child) return false;
  return new Promise((resolve) => {
    const timer = setTimeout(() => {
      child.kill();
      log.warn('[DedicatedInstaller] Reveal command timed out', { command, timeoutMs });
      resolve(false);
    }, timeoutMs);
    child.once('error', (error) => {
      clearTimeout(timer);
      logLaunchFailure(command, error);
      resolve(false);
    });
    child.once('exit', (code) => {
      clearTimeout(timer);
      resolve(code === 0);
    });
  });
}

function start(
  command: string,
  args: string[],
  options: { env: NodeJS.ProcessEnv; detached: boolean; windowsHide: boolean },
): ChildProcess | undefined {
  try {
    return spawn(command, args, { ...options, stdio: 'ignore' });
  } catch (error) {
    logLaunchFailure(command, error);
    return undefined;
  }
}

function logLaunchFailure(command: string, error: unknown): void {
  log.error('[DedicatedInstaller] Failed to launch', { command, error: errorMessage(error) });
}

function findsCommand({ PATH = '' }: NodeJS.ProcessEnv): (command: string) => boolean {
  return (command) =>
    PATH.split(path.delimiter).some((directory) => {
      try {
        accessSync(path.join(directory, command), constants.X_OK);
        return directory !== '';
      } catch {
        return false;
      }
    });
}
