import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { runProcess, waitUntimed } from '#platform/agent-sdk/tools/shell-command.ts';
import { delay, untilAborted } from '#shared/async/abort.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  cannotRunExitCode,
  type LaunchRequest,
  type LaunchResult,
} from '../../shell/shell-execution.ts';
import type { VmLayout } from '../vm-layout.ts';
import {
  type ActivePackageInstalls,
  getPackageInstallKey,
  isPackageInstallCommand,
  resolvePackageInstallCwd,
  reuseActivePackageInstallTask,
} from './package-installs.ts';
import { runTaskByIdOperation, runTaskOperation } from './task-operations.ts';
import { isTaskRunning, type VmTaskRuntime } from './task-runtime.ts';
import { buildVmCommand } from './vm-command.ts';
import type { VmExec } from './vm-exec.ts';

export interface VmConversation {
  chatId: string;
  additionalDirectories: readonly string[];
  /** The folders of the task's attachments and of the skills that the conversation has loaded. */
  readOnlyDirectories: readonly string[];
}

interface Deps {
  layout: VmLayout;
  ensureRunning: () => Promise<void>;
  exec: VmExec;
  tasks: VmTaskRuntime;
  getConversation: (subChatId: string) => VmConversation;
  isCn: boolean;
  /** Serves the package installs of the Chinese edition. */
  fallbackRegistry?: string;
  taskPollIntervalMs?: number;
}

/** The caller enforces the real time limit. This one only bounds a command whose caller has vanished. */
const commandTimeoutSeconds = 3600;

/** Runs the agents' shell commands in the guest. None of the host's variables reach them. */
export class VmShell {
  readonly #deps: Deps;
  readonly #installs: ActivePackageInstalls = new Map();
  readonly #taskStarts = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts the machine if need be. Never falls back to the host. */
  async launch(request: LaunchRequest): Promise<LaunchResult> {
    const { layout, exec, getConversation, isCn, fallbackRegistry } = this.#deps;
    const { subChatId, signal } = request;
    const { chatId, ...folders } = getConversation(subChatId);
    let mount: string;
    try {
      mount = await waitUntimed(request, () =>
        untilAborted(this.#prepare(request, folders), signal),
      );
    } catch (error) {
      if (signal.aborted) return { exitCode: null };
      request.onOutput(
        `The virtual machine is not available: ${errorMessage(error)}. Nothing was run.`,
      );
      return { exitCode: cannotRunExitCode };
    }
    // Booting can take minutes, during which the approval may have been withdrawn.
    if (request.isStillAuthorized?.() === false) {
      return { exitCode: cannotRunExitCode, aborted: true };
    }
    const script = withWorkingDirectory(request, mount);
    const { attribution, agentCommand } = request;
    const command = buildVmCommand(script, chatId, isCn, {
      attribution,
      sourceSubChatId: subChatId,
      ...(isPackageInstallCommand(agentCommand) && { fallbackRegistry }),
    });
    if (request.inBackground) return this.#runTask(request, command, mount);
    const args = exec.buildExecArgs(command, commandTimeoutSeconds);
    const options = { ...request, cwd: layout.getVirtualhostDir(), env: undefined };
    return runProcess(layout.getProgramPath(), args, options);
  }

  async #prepare(
    request: LaunchRequest,
    { additionalDirectories, readOnlyDirectories }: Omit<VmConversation, 'chatId'>,
  ): Promise<string> {
    const { ensureRunning, exec, tasks } = this.#deps;
    await ensureRunning();
    if (request.inBackground && !(await tasks.isRirodTaskCommandAvailable())) {
      throw new Error('its program cannot run background commands');
    }
    const mount = await exec.ensureVmMounts(request.workspace, additionalDirectories);
    if (!mount) throw new Error("the task's folder could not be mounted");
    // Each has its own mount, so that it hides nothing in the task's folder. A failure fails only what uses it.
    for (const directory of readOnlyDirectories)
      await exec.ensureVmMounts(directory, [], { readOnly: true });
    return mount;
  }

  async #runTask(request: LaunchRequest, command: string, mount: string): Promise<LaunchResult> {
    const { taskId, isReused } = await this.#taskStarts.run(mount, () =>
      this.#startTask(request, command, mount),
    );
    try {
      return await this.#followTask(taskId, request);
    } catch (error) {
      // A reused install belongs to the command that started it.
      if (!isReused) {
        const stop = { action: 'stop', taskId } as const;
        await runTaskOperation(stop, undefined, this.#deps.tasks, this.#installs);
      }
      if (request.signal.aborted) return { exitCode: null };
      throw error;
    }
  }

  async #startTask(
    { agentCommand, workspace, onOutput }: LaunchRequest,
    command: string,
    mount: string,
  ): Promise<{ taskId: string; isReused: boolean }> {
    const { tasks } = this.#deps;
    const cwd = resolvePackageInstallCwd(agentCommand, mount);
    const install = cwd === null ? undefined : { cwd, command: agentCommand };
    const reused = install && (await reuseActivePackageInstallTask(this.#installs, install, tasks));
    if (reused) {
      onOutput(`${String(reused.message)}\n`);
      return { taskId: reused.taskId, isReused: true };
    }
    const sessionId = tasks.computeSessionId(workspace);
    const task = await tasks.runTaskCommand({ action: 'start', cwd: mount, sessionId, command });
    const { taskId } = task;
    if (!taskId) throw new Error('The VM program did not start the task');
    if (install) this.#installs.set(getPackageInstallKey(install), { ...task, taskId });
    return { taskId, isReused: false };
  }

  async #followTask(taskId: string, { signal, onOutput }: LaunchRequest): Promise<LaunchResult> {
    const { tasks, taskPollIntervalMs = 1000 } = this.#deps;
    const ask = async (action: 'status' | 'logs') => {
      // A machine that is only too busy to answer keeps its tasks.
      while (tasks.getVmStatus() === 'unhealthy') await delay(taskPollIntervalMs, signal);
      return runTaskByIdOperation(taskId, action, tasks, undefined, signal);
    };
    let shownLength = 0;
    for (;;) {
      // The status is read first, so that the log of an ended task is complete.
      const task = await ask('status');
      const { logs = '' } = await ask('logs');
      if (logs.length > shownLength) onOutput(logs.slice(shownLength));
      shownLength = logs.length;
      if (!isTaskRunning(task)) return { exitCode: task.exitCode ?? null };
      await delay(taskPollIntervalMs, signal);
    }
  }
}

/** Carries an agent's directory from one command to the next, in a file of the guest. */
function withWorkingDirectory(request: LaunchRequest, mount: string): string {
  const { subChatId, parentToolUseId = null, inBackground, agentCommand } = request;
  const file = `/tmp/.cwd-${sha256Hex(JSON.stringify([subChatId, parentToolUseId, mount]))}`;
  return [
    `cd ${quoteForBash(mount)} || exit`,
    `[ -s ${file} ] && cd "$(cat ${file})" 2>/dev/null`,
    ...(inBackground ? [] : [`trap 'pwd -P >| ${file}' EXIT`]),
    agentCommand,
  ].join('\n');
}
