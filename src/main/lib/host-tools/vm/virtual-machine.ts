import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DownloadManager } from '../runtimes/downloads/download-manager.ts';
import { VmTaskRuntime } from './guest/task-runtime.ts';
import { VmExec } from './guest/vm-exec.ts';
import { type VmConversation, VmShell } from './guest/vm-shell.ts';
import type { MachineFacts } from './host/machine-arch.ts';
import type { VmDriver } from './host/vm-driver.ts';
import { VmHost, type VmMcpBinding } from './host/vm-host.ts';
import { type VmBroadcast, VmStatusReporter } from './host/vm-status.ts';
import { BootPackage } from './image/boot-package.ts';
import { VmUpdater } from './image/vm-updater.ts';
import { VmWorkspace } from './image/vm-workspace.ts';
import type { VmLayout } from './vm-layout.ts';

interface Deps {
  layout: VmLayout;
  driver: VmDriver;
  machine: MachineFacts;
  mcp: VmMcpBinding;
  /** Holds the addresses that the guest has reported. */
  addresses: { info?: unknown };
  broadcast: VmBroadcast;
  getConversation: (subChatId: string) => VmConversation;
  downloads: DownloadManager;
  getManifestUrl: () => string;
  isCn: boolean;
  fallbackRegistry?: string;
  fetch: NetworkFetch;
  runProgram: RunProgram;
  statfs?: (directory: string) => Promise<{ bavail: number; bsize: number }>;
  delay: (milliseconds: number) => Promise<void>;
  healthCheckIntervalMs?: number;
  taskPollIntervalMs?: number;
  log: CategoryLogger;
}

/** Assembles the image, the host and the shell of the virtual machine. It starts nothing. */
export function assembleVirtualMachine(deps: Deps) {
  const { layout, addresses, mcp } = deps;
  const workspace = new VmWorkspace(deps);
  const boot = new BootPackage({ ...deps, workspace });
  const updater = new VmUpdater({ ...deps, workspace, boot });
  const exec = new VmExec(deps);
  const clearRuntimeState = (): void => {
    addresses.info = undefined;
    exec.clearMountCache();
    if (layout.platform === 'win32') mcp.stop();
  };
  const status = new VmStatusReporter({ ...deps, clearRuntimeState });
  const host = new VmHost({ ...deps, boot, updater, exec, status });
  const tasks = new VmTaskRuntime({ ...deps, exec, getVmStatus: () => status.getLastVmStatus() });
  const shell = new VmShell({ ...deps, exec, tasks, ensureRunning: () => host.ensureRunning() });
  return { workspace, boot, updater, exec, status, host, tasks, shell };
}
