import { execFile } from 'node:child_process';
import { readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { getShell } from '#main/lib/desktop/shell.ts';
import type { OpenResult } from '#shared/files/file-actions.ts';
import { discoverLocalDevTools } from './dev-tools/discover.ts';
import { createProbeHost } from './dev-tools/probe.ts';
import { spawnDetachedProcess } from './launcher.ts';
import { assertFileIsFree, handOverHeldFile } from './held-files.ts';
import { openLinuxDefaultPath, resolveLinuxOpenPath, runGio } from './linux/gio.ts';
import { LinuxFileApplicationProvider } from './linux/linux-provider.ts';
import { MacFileApplicationProvider } from './mac-provider.ts';
import type { FileApplicationProvider } from './provider.ts';
import { RegisteredTargets } from './registered-targets.ts';
import { SystemFileApplicationService } from './system-file-application-service.ts';
import { WindowsFileApplicationProvider } from './windows-provider.ts';

const maxIconBytes = 64 * 1024;

let service: SystemFileApplicationService | undefined;

export function getSystemFileApplications(): SystemFileApplicationService {
  const { platform } = process;
  service ??= new SystemFileApplicationService({
    platform,
    provider: createProvider(platform),
    assertUnhandedOpen: assertFileIsFree,
    handOver: handOverHeldFile,
    registered: new RegisteredTargets({
      discoverTools: () => discoverLocalDevTools(platform, createProbeHost()),
      launchTool,
      openDefault,
      showInFolder: (file) => getShell().app.showInFolder(file),
    }),
  });
  return service;
}

function createProvider(platform: string): FileApplicationProvider | undefined {
  const host = createProbeHost();
  if (platform === 'darwin') {
    const open = (args: string[]) => promisify(execFile)('open', args, { timeout: 10_000 });
    return new MacFileApplicationProvider({ host, open });
  }
  if (platform === 'win32') {
    return new WindowsFileApplicationProvider({ host, spawnDetached: spawnDetachedProcess });
  }
  if (platform !== 'linux') return undefined;
  const { env } = process;
  const configDirectory = () => env.XDG_CONFIG_HOME || path.join(homedir(), '.config');
  return new LinuxFileApplicationProvider({ env, run: runGio, configDirectory, readIcon });
}

async function readIcon(file: string): Promise<string | null> {
  const type = { '.png': 'image/png', '.svg': 'image/svg+xml' }[path.extname(file)];
  if (!type || (await stat(file)).size > maxIconBytes) return null;
  return `data:${type};base64,${await readFile(file, 'base64')}`;
}

function launchTool(appPath: string, file: string): Promise<boolean> {
  if (appPath.endsWith('.app')) return spawnDetachedProcess('open', ['-a', appPath, file]);
  if (appPath.endsWith('.desktop')) return spawnDetachedProcess('gio', ['launch', appPath, file]);
  return spawnDetachedProcess(appPath, [file], path.dirname(file));
}

async function openDefault(file: string, onUnavailable?: () => void): Promise<OpenResult> {
  if (process.platform === 'linux') {
    return openLinuxDefaultPath(await resolveLinuxOpenPath(file), onUnavailable);
  }
  await getShell().app.openPath(file);
  return { success: true };
}
