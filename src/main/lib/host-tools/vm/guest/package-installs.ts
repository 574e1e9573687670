import { posix } from 'node:path';
import { isTaskRunning, type VmTaskResult, type VmTaskRuntime } from './task-runtime.ts';

/** Holds the running package installs, by `getPackageInstallKey`. */
export type ActivePackageInstalls = Map<string, VmTaskResult & { taskId: string }>;

interface InstallKeyParts {
  /** The directory in the guest that the packages go to. */
  cwd: string;
  command: string;
}

const install = String.raw`(?:npm|pnpm|yarn)\s+(?:install|i|ci|add)\b`;
const installPattern = new RegExp(String.raw`(?:^|[;&])\s*${install}`);
const directoryPattern = new RegExp(
  String.raw`(?:^|[;&])\s*cd\s+(?:"([^"]+)"|'([^']+)'|([^&;\s](?:[^&;]*[^&;\s])?))\s*&&\s*${install}`,
);

export function isPackageInstallCommand(command: string): boolean {
  return installPattern.test(command);
}

/** Returns the directory that a package install works in, or null for any other command. */
export function resolvePackageInstallCwd(command: string, cwd: string): string | null {
  if (!isPackageInstallCommand(command)) return null;
  const directory = directoryPattern.exec(command)?.slice(1).find(Boolean);
  return posix.resolve(cwd, directory ?? '.');
}

export function getPackageInstallKey({ cwd, command }: InstallKeyParts): string {
  return JSON.stringify([cwd, command.trim()]);
}

export function forgetPackageInstall(installs: ActivePackageInstalls, taskId: string): void {
  for (const [key, task] of installs) if (task.taskId === taskId) installs.delete(key);
}

/** Returns the same install if it is still running, because two of them would corrupt each other's files. */
export async function reuseActivePackageInstallTask(
  installs: ActivePackageInstalls,
  keyParts: InstallKeyParts,
  runtime: Pick<VmTaskRuntime, 'runTaskCommand'>,
): Promise<(VmTaskResult & { taskId: string }) | null> {
  const key = getPackageInstallKey(keyParts);
  const stored = installs.get(key);
  if (!stored) return null;
  const { taskId, name } = stored;
  const fresh = await runtime.runTaskCommand({ action: 'status', taskId }).catch(() => undefined);
  const status = fresh?.status ?? stored.status ?? 'running';
  if (!fresh || !isTaskRunning({ status })) {
    installs.delete(key);
    return null;
  }
  const message = `Reusing active package install task: ${taskId}`;
  return { ...stored, ...fresh, taskId, name, status, message };
}
