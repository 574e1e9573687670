import { existsSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import * as z from 'zod';
import { getEffectiveVmVersion } from '#main/lib/config/endpoints/service-urls.ts';
import { getApplicationVersion, getInstallation } from '#main/lib/config/release.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { getChatWorkspacePath, getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { resolveChatFileContextBySubChatId } from '#main/lib/data/chats/file-context.ts';
import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import {
  provideHostPathResolver,
  resolveHostPath,
} from '#main/lib/files/applications/host-path.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { delay } from '#shared/async/abort.ts';
import { type AsyncDispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { IS_CN } from '#shared/profile/product-identity.ts';
import { CDN_DOWNLOAD_DOMAIN } from '#shared/profile/product-links.ts';
import { readPackageRegistry } from '#shared/profile/static-records.ts';
import { downloadManager } from '../runtimes/downloads/download-manager.ts';
import { shellEnvironmentChoice } from '../shell/execution-environment.ts';
import { captureSubChatExecutionEnvironment } from '../shell/execution-environment-store.ts';
import { registerVmBackend } from '../shell/vm-backend.ts';
import { MacVmDriver } from './host/mac-driver.ts';
import { spawnInTerminal } from './host/pseudo-terminal.ts';
import type { VmDriver } from './host/vm-driver.ts';
import type { VmMcpBinding } from './host/vm-host.ts';
import type { VmBroadcast, VmStatusReporter } from './host/vm-status.ts';
import { getVmElevatorPath } from './host/windows-checks.ts';
import { WindowsVmDriver } from './host/windows-driver.ts';
import type { VmUpdater } from './image/vm-updater.ts';
import { readVmMounts } from './task-folders.ts';
import { assembleVirtualMachine } from './virtual-machine.ts';
import { VmLayout } from './vm-layout.ts';
import { getVmMountPath } from './vm-paths.ts';

interface Links {
  mcp: VmMcpBinding;
  addresses: { info?: unknown };
}

interface Environment {
  layout: VmLayout;
  choice: Pick<typeof shellEnvironmentChoice, 'getShellExecutionEnvironment' | 'onChanged'>;
  broadcast: VmBroadcast;
  fetch: NetworkFetch;
}

const builtInVersion = '1.0.0';
const versionOverrideSetting = defineSetting({
  key: 'vmVersionOverride',
  schema: z.unknown(),
  default: null,
  scope: 'device',
});
const log = createCategoryLogger('VirtualMachine');

/** What other features may do with the virtual machine. */
export interface VirtualMachineControls {
  getLastVmStatus: VmStatusReporter['getLastVmStatus'];
  isVirtualHostReady: () => Promise<boolean>;
  getManifestCheckState: VmUpdater['getManifestCheckState'];
  resetManifestCheckState: () => void;
  cancelVmDownloads: () => void;
  stopVirtualHost: () => Promise<void>;
  /** Returns the addresses that the guest has reported. */
  getBuiltinVmInfo: () => unknown;
}

let controls: VirtualMachineControls | undefined;

/** Returns undefined where there is no virtual machine. */
export function findVirtualMachine(): VirtualMachineControls | undefined {
  return controls;
}

/** Offers the virtual machine to the shell, and runs it while it is the chosen environment. */
export function startVirtualMachine(
  { mcp, addresses }: Links,
  { layout, choice, broadcast, fetch } = readEnvironment(),
): AsyncDispose {
  const { platform, arch } = layout;
  const driver = createDriver(layout);
  const { host, shell, status, updater } = assembleVirtualMachine({
    layout,
    driver,
    machine: { platform, arch, env: process.env, getMachine: os.machine, isTranslated },
    mcp,
    addresses,
    broadcast,
    getConversation(subChatId) {
      const chatId = getSubChatById(subChatId)?.chatId;
      if (!chatId) throw new Error('The conversation does not exist');
      return { chatId, ...readVmMounts(chatId, subChatId) };
    },
    downloads: downloadManager,
    getManifestUrl,
    isCn: IS_CN,
    fallbackRegistry: readPackageRegistry(AppProfile.npmToolRelease),
    fetch,
    runProgram,
    delay,
    log,
  });
  const own: VirtualMachineControls = {
    getLastVmStatus: () => status.getLastVmStatus(),
    isVirtualHostReady: () => driver.isVirtualHostRunning(),
    getManifestCheckState: () => updater.getManifestCheckState(),
    resetManifestCheckState: () => updater.resetManifestCheckState(),
    cancelVmDownloads: () => updater.cancel(),
    stopVirtualHost: () => host.stop(),
    getBuiltinVmInfo: () => addresses.info,
  };
  controls = own;
  const stop = async (): Promise<void> => {
    if (status.getLastVmStatus() !== 'stopped') await host.stop();
  };
  const followChoice = (): void => {
    const isChosen = choice.getShellExecutionEnvironment() === 'vm';
    (isChosen ? host.ensureRunning() : stop()).catch((error: unknown) =>
      log.warn('Failed to follow the chosen environment', { error: errorMessage(error) }),
    );
  };
  const disposals = [
    registerVmBackend({
      async prepare() {
        if (!existsSync(layout.getProgramPath())) return { success: false, error: 'unsupported' };
        const missing = await driver.setUp?.();
        if (missing) return { success: false, error: 'prerequisites_needed', ...missing };
        return { success: true };
      },
      launch: (request) => shell.launch(request),
    }),
    provideHostPathResolver(resolveGuestFile),
    choice.onChanged(followChoice),
  ];
  followChoice();
  return async () => {
    if (controls === own) controls = undefined;
    disposeAll(disposals);
    await stop();
    mcp.stop();
  };
}

/** Most paths are those of the host and need no look-up. */
function resolveGuestFile({ subChatId, path: file }: ConversationFile): string | null {
  const folders = file.startsWith('/sessions/') && resolveChatFileContextBySubChatId(subChatId);
  if (!folders) return null;
  const { chatId } = folders;
  const worktreePath = folders.worktreePath ?? getChatWorkspacePath(chatId);
  const { executionEnv } = captureSubChatExecutionEnvironment(chatId, subChatId);
  return resolveHostPath(file, { ...folders, worktreePath }, executionEnv, getVmMountPath);
}

function readEnvironment(): Environment {
  const { isPackaged, appPath } = getInstallation();
  return {
    layout: new VmLayout({
      platform: process.platform,
      arch: process.arch,
      isPackaged,
      dataDirectory: getDevizovevPath('vm'),
      resourcesDirectory: path.join(appPath, 'resources'),
    }),
    choice: shellEnvironmentChoice,
    broadcast: (channel, payload) => desktopApiIpc.broadcast(channel, payload),
    fetch: getNetworkRuntime().getFetch(),
  };
}

function createDriver(layout: VmLayout): VmDriver {
  const common = { layout, runProgram, delay, log };
  if (layout.platform === 'win32') {
    const getElevatorPath = () => getVmElevatorPath(getInstallation(), log);
    return new WindowsVmDriver({ ...common, memory: os, getElevatorPath });
  }
  const kill = (pid: number, signal: NodeJS.Signals): void => void process.kill(pid, signal);
  return new MacVmDriver({ ...common, spawnInTerminal, kill });
}

async function isTranslated(): Promise<boolean> {
  // Windows shows a translated process the real processor only in this variable.
  if (process.platform === 'win32') {
    return process.arch !== 'arm64' && /^ARM/i.test(process.env.PROCESSOR_IDENTIFIER ?? '');
  }
  const { stdout } = await runProgram('/usr/sbin/sysctl', ['-in', 'sysctl.proc_translated']);
  return stdout.trim() === '1';
}

function getManifestUrl(): string {
  const current = { builtInVersion, clientBuildId: getApplicationVersion() };
  const version = getEffectiveVmVersion(getSetting(versionOverrideSetting), current);
  return `${CDN_DOWNLOAD_DOMAIN}/nuvikwork/vm/${encodeURIComponent(version)}/manifest.json`;
}
