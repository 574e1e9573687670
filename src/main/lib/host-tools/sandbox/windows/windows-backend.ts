import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { waitUntimed } from '#platform/agent-sdk/tools/shell-command.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import { cannotRunExitCode, type LaunchResult } from '../../shell/shell-execution.ts';
import { buildSandboxPolicy } from '../build-policy.ts';
import {
  type HostPreparationStatus,
  type HostRepair,
  type SandboxBackend,
  type SandboxRequest,
  unprivilegedHostStatus,
} from '../../shell/sandbox-backend.ts';
import { isFile } from './files.ts';
import { HostPreparation, type PreparationOptions } from './host-preparation.ts';
import type { PathCapability } from './path-rules.ts';
import {
  type AttemptDeps,
  type AttemptRequest,
  type AttemptResult,
  runAttempt,
} from './runner/bash-attempt.ts';
import type { WindowsHost } from './runner/launch-plan.ts';

const repairCheckText = 'vzx-repair-ok';

interface Deps extends Omit<AttemptDeps, 'runner' | 'launcher'> {
  platform: NodeJS.Platform;
  /** The architecture of the machine, which may differ from this process's. */
  arch: string;
  env: NodeJS.ProcessEnv;
  home: string;
  findResource: (name: string) => string;
  getAgentHome: () => string;
  /** Returns the path of bash, installing it first if necessary. */
  prepareBash: () => Promise<string>;
  readSettings: () => Pick<WindowsHost, 'runtimePaths' | 'usesNewHook' | 'protectsDeletion'>;
  /** Returns a value that changes whenever the user changes where commands run. */
  getSettingsGeneration: () => number;
}

interface AttemptBudget {
  /** How many further attempts may follow. */
  remaining: number;
  generation: number;
}

/** Runs commands as a restricted Windows user, through the runner and its hooks. */
export class VzxWindowsBackend implements SandboxBackend {
  readonly id = 'restricted-user';
  readonly displayName = 'Windows Restricted User';
  readonly #deps: Deps;
  readonly #preparation: HostPreparation;
  #hostShell: string | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#preparation = new HostPreparation({
      program: deps.findResource('vzx-host-prep.exe'),
      hostEnv: deps.env,
      assertAvailable: () => {
        if (!this.isAvailable()) throw new Error(this.getUnavailableReason());
      },
      verifyRepairedExecution: (signal) => this.#verifyRepairedExecution(signal),
    });
  }

  isSupported(): boolean {
    return this.#deps.platform === 'win32' && ['x64', 'arm64'].includes(this.#deps.arch);
  }

  isAvailable(): boolean {
    return this.isSupported() && this.#listMissingPrograms().length === 0;
  }

  getUnavailableReason(): string {
    const { platform, arch } = this.#deps;
    if (!this.isSupported()) return `The Windows sandbox is not supported on ${platform}-${arch}`;
    return `The sandbox's programs are missing: ${this.#listMissingPrograms().join(', ')}`;
  }

  async getHostPreparationStatus(): Promise<HostPreparationStatus> {
    return this.isAvailable()
      ? this.#preparation.getStatus()
      : unprivilegedHostStatus(this.getUnavailableReason());
  }

  prepareHost(options?: PreparationOptions): Promise<void> {
    return this.#preparation.prepareHost(options);
  }

  repairHost(repair: HostRepair): Promise<void> {
    return this.prepareHost({ ...repair, repair: true, verifyLogin: true });
  }

  async prepareHostShell(): Promise<string> {
    // The search starts programs and blocks this process while they run.
    if (this.#hostShell && isFile(this.#hostShell)) return this.#hostShell;
    try {
      this.#hostShell = await this.#deps.prepareBash();
      return this.#hostShell;
    } catch (cause) {
      const reason = errorMessage(cause);
      const message = `Commands need Git for Windows. Ask the user to install it from git-scm.com. Only the scripts of skills run without it, one call at a time. (The application could not install it: ${reason})`;
      throw new Error(message, { cause });
    }
  }

  scheduleRuntimePreparation(): void {
    const { prepareBash, log } = this.#deps;
    if (this.isAvailable())
      prepareBash().catch((error: unknown) => log.warn('Failed to prepare Git Bash', { error }));
  }

  async runBash(request: SandboxRequest): Promise<LaunchResult> {
    await waitUntimed(request, () => untilAborted(this.prepareHost(), request.signal));
    const budget = { remaining: 1, generation: this.#deps.getSettingsGeneration() };
    const {
      blockedAccess,
      startupFailure,
      outputTail: _tail,
      ...result
    } = await this.#runBashAttempt(request, budget, []);
    if (startupFailure) {
      request.onOutput(
        `The sandbox failed, and nothing was run: ${startupFailure.reason}\n`,
        'stderr',
      );
      return { exitCode: cannotRunExitCode };
    }
    if (!blockedAccess || result.exitCode === 0) return result;
    const { operation, path: file, targetPath } = blockedAccess;
    request.onOutput(
      `\n[Sandbox] Access was refused: ${operation} ${targetPath ?? file}\n`,
      'stderr',
    );
    return { ...result, blockedAccessDecision: { decision: 'deny' } };
  }

  /** Retries only after a failed log-on, when nothing of the command has run. */
  async #runBashAttempt(
    request: AttemptRequest,
    budget: AttemptBudget,
    capabilities: PathCapability[],
  ): Promise<AttemptResult> {
    const {
      platform,
      env,
      findResource,
      getAgentHome,
      prepareBash,
      readSettings,
      getSettingsGeneration,
    } = this.#deps;
    const bash = await waitUntimed(request, () => untilAborted(prepareBash(), request.signal));
    const host = {
      ...readSettings(),
      platform,
      env,
      bash,
      binRoot: path.join(getAgentHome(), 'bin'),
    };
    const programs = {
      runner: findResource('vzx-runner.exe'),
      launcher: findResource('vzx-cli-launcher.exe'),
    };
    const result = await runAttempt(request, host, capabilities, { ...this.#deps, ...programs });
    const mayRetry = (): boolean =>
      budget.remaining > 0 && budget.generation === getSettingsGeneration();
    if (result.startupFailure?.stage !== 'logon' || !mayRetry()) return result;
    await this.repairHost({ allowElevation: false, fault: 'logon', signal: request.signal });
    if (!mayRetry()) return result;
    return this.#runBashAttempt(
      request,
      { ...budget, remaining: budget.remaining - 1 },
      capabilities,
    );
  }

  async #verifyRepairedExecution(signal = new AbortController().signal): Promise<void> {
    signal.throwIfAborted();
    const { platform, home: homeDirectory, getAgentHome, getSettingsGeneration } = this.#deps;
    const id = randomUUID();
    const directory = path.join(getAgentHome(), 'vzx', `repair-check-${id}`);
    const command = `printf '%s' '${repairCheckText}'`;
    await mkdir(directory, { recursive: true });
    try {
      const folders = {
        writableRoots: [directory],
        readableRoots: [],
        applicationData: [getAgentHome()],
      };
      const request: AttemptRequest = {
        subChatId: `vzx-repair-${id}`,
        executionId: id,
        environment: 'vzx',
        command,
        agentCommand: command,
        cwd: directory,
        workspace: directory,
        stateDirectory: directory,
        policy: buildSandboxPolicy({
          ...folders,
          platform,
          homeDirectory,
          strictReadControl: true,
          grants: [],
        }),
        timeoutMs: 15_000,
        signal,
        onOutput() {},
      };
      const result = await this.#runBashAttempt(
        request,
        { remaining: 0, generation: getSettingsGeneration() },
        [],
      );
      const isClean =
        result.exitCode === 0 && !result.signal && !result.timedOut && !result.blockedAccess;
      if (!isClean || !result.outputTail.includes(repairCheckText)) {
        throw new Error('Sandbox execution verification failed after credential repair');
      }
    } finally {
      await rm(directory, { recursive: true, force: true });
    }
  }

  #listMissingPrograms(): string[] {
    const architectures = ['x64', 'x86', ...(this.#deps.arch === 'arm64' ? ['arm64'] : [])];
    const hooks = architectures.flatMap((arch) => [
      `vzx-hook-${arch}.dll`,
      `vzx-injector-${arch}.exe`,
    ]);
    const names = ['vzx-runner.exe', 'vzx-host-prep.exe', 'vzx-cli-launcher.exe', ...hooks];
    return names.filter((name) => !isFile(this.#deps.findResource(name)));
  }
}
