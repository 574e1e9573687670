import type { CallToolResult } from '@modelcontextprotocol/server';
import { errorResult, textResult } from '../../registry/tool-results.ts';
import { type ActivePackageInstalls, forgetPackageInstall } from './package-installs.ts';
import type { VmTaskRequest } from './task-arguments.ts';
import type { VmTaskResult, VmTaskRuntime } from './task-runtime.ts';

type TaskAction = Exclude<VmTaskRequest['action'], 'start'>;

const notReadyMessage = 'Workspace still starting';

/** Answers a tool's request about background tasks. `projectPath` is a mounted directory of the host. */
export async function runTaskOperation(
  input: { action: TaskAction; taskId?: string; logLines?: number },
  projectPath: string | undefined,
  runtime: VmTaskRuntime,
  installs: ActivePackageInstalls,
  { signal, assertCurrent }: { signal?: AbortSignal; assertCurrent?: () => void } = {},
): Promise<CallToolResult> {
  signal?.throwIfAborted();
  assertCurrent?.();
  if (runtime.getVmStatus() !== 'healthy') return errorResult(notReadyMessage);
  const { action, taskId, logLines } = input;
  const sessionId =
    action === 'list' && projectPath ? runtime.computeSessionId(projectPath) : undefined;
  const result = await runtime.runTaskCommand({ action, taskId, logLines, sessionId }, signal);
  if (action === 'stop' && taskId) forgetPackageInstall(installs, taskId);
  return textResult(JSON.stringify(result));
}

/** Returns the VM program's answer about one task. Throws unless the machine is healthy. */
export async function runTaskByIdOperation(
  taskId: string,
  action: Exclude<TaskAction, 'list'>,
  runtime: VmTaskRuntime,
  logLines?: number,
  signal?: AbortSignal,
): Promise<VmTaskResult> {
  signal?.throwIfAborted();
  if (runtime.getVmStatus() !== 'healthy') throw new Error(notReadyMessage);
  if (!taskId.trim()) throw new Error('Missing required parameter: taskId');
  return runtime.runTaskCommand({ action, taskId: taskId.trim(), logLines }, signal);
}
