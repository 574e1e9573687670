import { randomUUID } from 'node:crypto';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { EarlierFiles } from '#main/lib/files/artifacts/earlier-files.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { ConversationMap } from '#main/lib/permissions/conversation-map.ts';
import { waitUntimed } from '#platform/agent-sdk/tools/shell-command.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AgentShell, type AgentShellDeps } from '../agent-shell.ts';
import { launchVzxBash } from './launch-bash.ts';
import { shouldForceManagedPythonUserInstall } from '../managed-python.ts';
import { createOutputCollector } from '../output-collector.ts';
import { quietPowerShellCalls } from '../powershell-calls.ts';
import { createPreparationRunner } from './preparation.ts';
import { prepareCommandExecutionEnvironment } from '../command-environment.ts';
import {
  buildShellEnvironment,
  keepHarmlessVariables,
  stripSensitiveKeys,
} from '../shell-environment.ts';
import {
  type AttributeCommand,
  cannotRunExitCode,
  type CommandRelay,
  type LaunchRequest,
  type LaunchResult,
  type OpenCommandRelay,
  type ShellApproval,
  type ShellExecutionRequest,
  type ShellExecutionResult,
  type ShellLauncher,
  toExecutionResult,
} from '../shell-execution.ts';

/** A launcher has this long to end a timed-out command before the service stops waiting for it. */
const SHELL_LIFECYCLE_TIMEOUT_GRACE_MS = 5000;

/** What is known about the last run of a command. */
export interface CommandRun {
  /** The directories in which it started and ended. */
  directories: string[];
  earlierFiles?: EarlierFiles;
}

interface ShellSession {
  running: Set<(reason: unknown) => void>;
  /** Holds the run of each tool call's command until `takeRun` reads it. */
  runs: Map<string, CommandRun>;
}

interface Deps extends AgentShellDeps {
  launch: ShellLauncher;
  managedRoots?: () => Pick<LaunchRequest, 'managedPackageCacheRoot' | 'managedRuntimeRoot'>;
  lifecycleTimeoutGraceMs?: number;
  /** Returns the variables that every command starts with. */
  environment: () => Record<string, string>;
  log: CategoryLogger;
}

/** Describes the interpreters that the application supplies for one command. */
interface CommandRuntimes {
  managedPythonDirectory?: string;
  extend: (variables: Record<string, string>) => Record<string, string>;
}

/** Runs the shell commands of all conversations. */
export class ShellExecutionService {
  readonly #deps: Deps;
  readonly #sessions = new Map<string, ShellSession>();
  /**
   * Each agent has its own shell, keyed by the tool call that started it. Variables can hold secrets, and some have every
   * program run other code.
   */
  readonly #shells = new ConversationMap<Map<string | null, AgentShell>>();
  #findRuntimes: ((request: ShellExecutionRequest) => Promise<CommandRuntimes>) | undefined;
  #openRelay: OpenCommandRelay | undefined;
  #attribute: AttributeCommand | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Makes each command wait for the application's own interpreters, and puts them on its path. */
  useRuntimes(find: (request: ShellExecutionRequest) => Promise<CommandRuntimes>): Dispose {
    this.#findRuntimes = find;
    return () => (this.#findRuntimes = undefined);
  }

  /** Gives each command a relay to tools of the application while it runs. */
  useRelays(open: OpenCommandRelay): Dispose {
    this.#openRelay = open;
    return () => (this.#openRelay = undefined);
  }

  /** Tells the command-line tools that a command starts for which model and conversation they run. */
  useAttribution(attribute: AttributeCommand): Dispose {
    this.#attribute = attribute;
    return () => (this.#attribute = undefined);
  }

  /** Runs a command in the conversation's shell. `cancelSession` stops it. */
  async executeTracked(
    subChatId: string,
    request: ShellExecutionRequest,
  ): Promise<ShellExecutionResult> {
    const { toolUseId, parentToolUseId = null, inBackground = false, onOutput } = request;
    const session = this.#sessionOf(subChatId);
    const shell = this.#shellOf(subChatId, parentToolUseId, request.cwd);
    const { signal, abort } = linkedAbort(request.signal);
    session.running.add(abort);
    // The answer nests a sub-agent's calls under the call that started it.
    const callId = parentToolUseId === null ? toolUseId : `${parentToolUseId}:${toolUseId}`;
    try {
      const cwd = await shell.findStartDirectory();
      const run: CommandRun = { directories: [cwd] };
      if (callId) session.runs.set(callId, run);
      const beforeLaunch = async (): Promise<void> => {
        run.earlierFiles ??= await EarlierFiles.read(request.command, cwd);
      };
      const tracked = { ...request, cwd, signal };
      const result = await this.#execute(subChatId, shell, tracked, beforeLaunch);
      if (inBackground) return result;
      const next = await shell.findStartDirectory();
      run.directories.push(shell.lastDirectory);
      if (next !== cwd || shell.lastDirectory !== cwd)
        onOutput?.(`\n[The next command starts in ${next}]\n`);
      return result;
    } finally {
      session.running.delete(abort);
    }
  }

  async #execute(
    subChatId: string,
    shell: AgentShell,
    request: ShellExecutionRequest,
    beforeLaunch?: () => Promise<void>,
  ): Promise<ShellExecutionResult> {
    const { command, cwd, signal, dirPath, inBackground, parentToolUseId, onRawOutput } = request;
    const { executionId = randomUUID(), environment = 'local' } = request;
    const { description, suspendTimeLimit, isForOthers } = request;
    const { platform = process.platform } = this.#deps;
    const runtimes = await waitUntimed(request, async () => this.#findRuntimes?.(request));
    await request.prepareExecution?.();
    const approval: ShellApproval = (await request.beforeExecute?.({ cwd, signal })) ?? {
      allowed: true,
    };
    const refused = { exitCode: cannotRunExitCode, aborted: true };
    if (!approval.allowed) return toExecutionResult(refused);

    const { onOutput, tails } = createOutputCollector(request);
    const { updateSessionCwd = !inBackground, updateSessionEnvironment = !inBackground } = request;
    const { isStillAuthorized } = approval;
    const context = {
      ...this.#deps.managedRoots?.(),
      subChatId,
      executionId,
      environment,
      agentCommand: command,
      workspace: shell.home,
      dirPath,
      isForOthers,
      isStillAuthorized,
    };
    const env = this.#buildVariables(request, runtimes);
    const launch = async (): Promise<LaunchResult> => {
      await beforeLaunch?.();
      if (isStillAuthorized?.() === false) return refused;
      const attribution = await this.#attribute?.(context);
      const relay = await this.#openRelay?.({ ...context, description, signal, suspendTimeLimit });
      try {
        return await shell.run(
          {
            command: platform === 'win32' ? quietPowerShellCalls(command) : command,
            cwd,
            env: { ...env, ...attribution },
            signal,
            suspendTimeLimit,
            onOutput,
            onRawOutput,
            inBackground,
            parentToolUseId,
          },
          { environment, updateSessionCwd, updateSessionEnvironment },
          (wrapped) =>
            this.#launch(
              { ...wrapped, ...context, attribution, ...withRelay(wrapped, relay) },
              request.timeoutMs,
            ),
        );
      } finally {
        relay?.close();
      }
    };
    const runPreparation = createPreparationRunner({ ...request, executionId }, approval, (step) =>
      this.#execute(subChatId, shell, { ...step, signal: AbortSignal.any([signal, step.signal]) }),
    );
    const result = await (request.executePreparedCommand?.({ launch, runPreparation }) ?? launch());
    return toExecutionResult({ ...tails, aborted: signal.aborted, ...result });
  }

  #buildVariables(
    request: ShellExecutionRequest,
    runtimes?: CommandRuntimes,
  ): Record<string, string> {
    const { command, env, managedPythonDirectory = runtimes?.managedPythonDirectory } = request;
    const base = restrict(this.#deps.environment(), request);
    const prepared = prepareCommandExecutionEnvironment(base, env);
    const environment = runtimes?.extend(prepared) ?? prepared;
    const installsForUser =
      managedPythonDirectory !== undefined &&
      shouldForceManagedPythonUserInstall({ command, environment, managedPythonDirectory });
    return installsForUser ? { ...environment, PIP_USER: '1' } : environment;
  }

  async #launch(request: LaunchRequest, timeoutMs: number | undefined): Promise<LaunchResult> {
    const { launch, lifecycleTimeoutGraceMs = SHELL_LIFECYCLE_TIMEOUT_GRACE_MS } = this.#deps;
    if (timeoutMs === undefined) return launch(request);
    const timeout = AbortSignal.timeout(timeoutMs);
    let timer: NodeJS.Timeout | undefined;
    const abandoned = new Promise<LaunchResult>((resolve) => {
      timer = setTimeout(() => resolve({ exitCode: null }), timeoutMs + lifecycleTimeoutGraceMs);
    });
    try {
      const signal = AbortSignal.any([request.signal, timeout]);
      const result = await Promise.race([launch({ ...request, signal }), abandoned]);
      return timeout.aborted ? { ...result, timedOut: true } : result;
    } finally {
      clearTimeout(timer);
    }
  }

  /** Returns the directory of an agent's next command. `parentToolUseId` is null for the main agent. */
  findStartDirectory(
    subChatId: string,
    cwd: string,
    parentToolUseId: string | null,
  ): Promise<string> {
    return this.#shellOf(subChatId, parentToolUseId, cwd).findStartDirectory();
  }

  /** Returns the variables with which an agent's next command starts because earlier ones have exported them. */
  getExportedVariables(
    subChatId: string,
    parentToolUseId: string | null,
  ): ReadonlyMap<string, string> {
    return this.#shells.get(subChatId)?.get(parentToolUseId)?.exported ?? new Map();
  }

  /** Stops the conversation's commands and discards its shell state. */
  cancelSession(subChatId: string, reason: string): void {
    const session = this.#sessions.get(subChatId);
    if (!session) return;
    this.#sessions.delete(subChatId);
    this.#shells.delete(subChatId);
    const fields = { subChat: subChatId.slice(-8), running: session.running.size, reason };
    this.#deps.log.info('Shell session ended', fields);
    for (const abort of session.running) abort(new Error(reason));
  }

  /** Returns and forgets the run of a tool call's command. */
  takeRun(subChatId: string, toolCallId: string): CommandRun {
    const session = this.#sessions.get(subChatId);
    const run = session?.runs.get(toolCallId) ?? { directories: [] };
    session?.runs.delete(toolCallId);
    return run;
  }

  #sessionOf(subChatId: string): ShellSession {
    const known = this.#sessions.get(subChatId);
    if (known) return known;
    const session = {
      running: new Set<() => void>(),
      runs: new Map(),
    };
    this.#sessions.set(subChatId, session);
    return session;
  }

  #shellOf(subChatId: string, agent: string | null, home: string): AgentShell {
    const shells = this.#shells.get(subChatId) ?? new Map<string | null, AgentShell>();
    const known = shells.get(agent);
    // The user may have moved the conversation to another directory.
    if (known?.home === home) return known;
    const shell = new AgentShell(home, this.#deps);
    this.#shells.set(subChatId, shells.set(agent, shell));
    return shell;
  }
}

function restrict(
  variables: Record<string, string>,
  { environment, isForOthers }: Pick<ShellExecutionRequest, 'environment' | 'isForOthers'>,
): Record<string, string> {
  if (isForOthers) return keepHarmlessVariables(variables);
  // The sandbox hides the user's keys in files, so it must not show those in variables.
  return environment === 'vzx' ? stripSensitiveKeys(variables) : variables;
}

/** An earlier command may have exported a path of its own, so the relay's entries are added last. */
function withRelay(
  { env = {} }: Pick<LaunchRequest, 'env'>,
  relay: CommandRelay | undefined,
): Pick<LaunchRequest, 'env' | 'relayPort'> {
  return relay ? { env: relay.extend(env), relayPort: relay.port } : { env };
}

export const shellExecutionService = new ShellExecutionService({
  launch: launchVzxBash,
  managedRoots: () => ({
    managedPackageCacheRoot: getDevizovevPath('package-cache'),
    managedRuntimeRoot: getDevizovevPath('sandbox-runtime'),
  }),
  temporaryDirectory: () => getShell().app.temporaryDirectory,
  environment: buildShellEnvironment,
  log: createCategoryLogger('Shell'),
});
