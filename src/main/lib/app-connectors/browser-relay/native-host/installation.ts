import { spawnSync } from 'node:child_process';
import { chmod, mkdir } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { nativeHostName } from '#shared/app-connectors/browser-relay.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { PORT_FILE_VARIABLE } from './host-program.ts';

/** Edge reads this key too. */
export const WINDOWS_NATIVE_HOST_REG_KEY = `HKCU\\Software\\Google\\Chrome\\NativeMessagingHosts\\${nativeHostName}`;

const folderName = 'NativeMessagingHosts';

interface HostProgram {
  /** Runs the script. */
  executable: string;
  script: string;
  /** Says where the relay listens. */
  portFile: string;
}

interface InstallOptions extends HostProgram {
  platform: NodeJS.Platform;
  homeDirectory: string;
  /** Receives the wrapper script and, on Windows, the manifest. */
  directory: string;
  extensionIds: readonly string[];
  runRegistry?: typeof spawnSync;
  log: CategoryLogger;
}

/** Returns where Chrome and Edge look for native hosts. Windows has the registry instead. */
export function getNativeHostDirectories(
  platform: NodeJS.Platform,
  homeDirectory: string,
): string[] {
  return listIn(platform, homeDirectory, {
    darwin: ['Google/Chrome', 'Microsoft Edge'],
    linux: ['google-chrome', 'microsoft-edge'],
  });
}

/** Chromium, which many Linux systems have in place of Chrome, does not read Chrome's folder. */
function getChromiumHostDirectories(platform: NodeJS.Platform, homeDirectory: string): string[] {
  return listIn(platform, homeDirectory, { darwin: ['Chromium'], linux: ['chromium'] });
}

function listIn(
  platform: NodeJS.Platform,
  homeDirectory: string,
  browsers: Record<'darwin' | 'linux', string[]>,
): string[] {
  if (platform !== 'darwin' && platform !== 'linux') return [];
  const settings = platform === 'darwin' ? 'Library/Application Support' : '.config';
  return browsers[platform].map((name) =>
    path.posix.join(homeDirectory, settings, name, folderName),
  );
}

/** Returns the script that the browser starts. It lets the application's own runtime run the host. */
export function generateWrapperContent(platform: NodeJS.Platform, program: HostProgram): string {
  if (platform === 'win32') return createWindowsNativeHostWrapper(program);
  const { executable, script, portFile } = program;
  const command = `${PORT_FILE_VARIABLE}=${quote(portFile)} exec ${quote(executable)} ${quote(script)}`;
  return `#!/bin/bash\n${command}\n`;
}

export function createWindowsNativeHostWrapper({
  executable,
  script,
  portFile,
}: HostProgram): string {
  // Windows forbids quotes in paths, but a percent sign would begin a variable.
  const [runtime, host, file] = [executable, script, portFile].map((text) =>
    text.replaceAll('%', '%%'),
  );
  const lines = [
    '@echo off',
    // Paths may have characters that are missing from the system's old code page.
    'chcp 65001 >nul',
    `set "${PORT_FILE_VARIABLE}=${file}"`,
    `"${runtime}" "${host}"`,
  ];
  return `${lines.join('\r\n')}\r\n`;
}

/** Tells the browsers on Windows where the manifest is. A failure is only logged. */
export function syncWindowsNativeMessagingRegistry(
  manifestPath: string,
  { run = spawnSync, log }: { run?: typeof spawnSync; log: CategoryLogger },
): void {
  const values = ['/ve', '/t', 'REG_SZ', '/d', manifestPath, '/f'];
  try {
    const { error, status } = run('reg', ['add', WINDOWS_NATIVE_HOST_REG_KEY, ...values], {
      stdio: 'ignore',
      windowsHide: true,
    });
    if (error) throw error;
    if (status !== 0) throw new Error(`reg ended with ${status}`);
    log.info('Native messaging registry synchronized', { manifestPath });
  } catch (error) {
    const fields = { manifestPath, error: errorMessage(error) };
    log.warn('Failed to synchronize native messaging registry', fields);
  }
}

/** Makes the browsers of this user able to start the host. */
export async function installNativeHost(options: InstallOptions): Promise<void> {
  const { platform, homeDirectory, directory, extensionIds, runRegistry, log } = options;
  const isWindows = platform === 'win32';
  await mkdir(directory, { recursive: true, mode: 0o700 });
  const wrapper = path.join(directory, `native-messaging-host.${isWindows ? 'bat' : 'sh'}`);
  await writeFileAtomic(wrapper, generateWrapperContent(platform, options), { mode: 0o700 });
  if (!isWindows) await chmod(wrapper, 0o700);
  const manifest = JSON.stringify(createManifest(wrapper, extensionIds), null, 2);
  if (isWindows) {
    const manifestPath = path.join(directory, `${nativeHostName}.json`);
    await writeFileAtomic(manifestPath, manifest);
    syncWindowsNativeMessagingRegistry(manifestPath, { run: runRegistry, log });
    return;
  }
  const directories = [
    ...getNativeHostDirectories(platform, homeDirectory),
    ...getChromiumHostDirectories(platform, homeDirectory),
  ];
  for (const folder of directories) {
    // The browser's own folder shows that the user has it.
    if (!(await pathExists(path.dirname(folder)))) continue;
    await mkdir(folder, { recursive: true });
    await writeFileAtomic(path.join(folder, `${nativeHostName}.json`), manifest);
  }
}

export function createManifest(wrapper: string, extensionIds: readonly string[]) {
  return {
    name: nativeHostName,
    description: 'Connects the browser extension to the application',
    path: wrapper,
    type: 'stdio',
    allowed_origins: extensionIds.map((id) => `chrome-extension://${id}/`),
  };
}

function quote(text: string): string {
  return `"${text.replaceAll(/[\\"$`]/g, String.raw`\$&`)}"`;
}
