import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { createInterface } from 'node:readline';
import { type ProcessExit, SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';
import { CodedError } from '#shared/errors.ts';
import type { EngineLaunchConfig } from '../availability/engine-manifest.ts';
import { ENGINE_DIAGNOSTICS } from './engine-diagnostics.ts';
import type { EngineKernel } from './engine-kernel.ts';
import { assertReservedEnvironmentPrefixes, omitVariables } from './process-environment.ts';
import type { ProcessTelemetryHandle } from './process-telemetry.ts';
import { stderrRedactor } from './stderr-redactor.ts';
import { terminateEngineProcessTree } from './terminate-process-tree.ts';

export const MAX_STDERR_LINES_IN_ERROR = 20;

/** Describes one start of an engine, after its files have been written. */
export interface EngineLaunch extends EngineLaunchConfig {
  workingDir: string;
  /** The variables that `env` is laid over. */
  baseEnvironment: Record<string, string | undefined>;
  /** Names the launch's files in the lease, so that they are removed after a crash too. */
  resourceId?: string;
  /** Bounds a start whose configuration travels in the environment. */
  processLaunchLimits?: { maxVariableBytes: number };
  /** Removes the launch's files. */
  release?: () => Promise<void>;
}

/** An engine's child process, in a process group of its own and under a lease. */
export class EngineProcess {
  readonly child: ChildProcessWithoutNullStreams;
  /** The latest lines of standard error, redacted. */
  readonly recentStderr: string[] = [];
  readonly exited: Promise<ProcessExit>;
  readonly #process: SupervisedProcess;
  readonly #pid: number;
  readonly #launch: EngineLaunch;
  readonly #kernel: EngineKernel;
  readonly #releaseLease: () => Promise<void>;
  #terminating: Promise<void> | undefined;

  /** Rejects with the system's error if the program cannot be started. */
  static async start(
    launch: EngineLaunch,
    kernel: EngineKernel,
    telemetry?: ProcessTelemetryHandle,
  ): Promise<EngineProcess> {
    const started = new SupervisedProcess(launch.binaryPath, launch.args, {
      cwd: launch.workingDir,
      env: buildEnvironment(launch, kernel, telemetry),
      // `terminate` gives the engine's own programs time to end.
      keepsGroup: true,
    });
    await started.started;
    return new EngineProcess(started, launch, kernel);
  }

  private constructor(process: SupervisedProcess, launch: EngineLaunch, kernel: EngineKernel) {
    const { engineId, binaryPath, resourceId } = launch;
    const { child } = process;
    const pid = child.pid!;
    this.child = child;
    this.exited = process.exited;
    this.#process = process;
    this.#pid = pid;
    this.#launch = launch;
    this.#kernel = kernel;
    const lease = { pid, engineId, binaryPath, resourceId, startedAtMs: Date.now() };
    this.#releaseLease = kernel.lifecycleObserver.register(lease);
    const redactor = stderrRedactor(child, false);
    createInterface({ input: child.stderr }).on('line', (text) => {
      const line = redactor.redact(text);
      if (!line.trim()) return;
      if (this.recentStderr.push(line) > MAX_STDERR_LINES_IN_ERROR) this.recentStderr.shift();
      kernel.onDiagnostic(ENGINE_DIAGNOSTICS.stderr, { engineId, pid, line });
    });
  }

  /** Ends the process and its descendants, and releases what it held. A failed call may be repeated. */
  terminate(): Promise<void> {
    this.#terminating ??= this.#terminate().catch((error: unknown) => {
      this.#terminating = undefined;
      throw error;
    });
    return this.#terminating;
  }

  async #terminate(): Promise<void> {
    const { platform, onDiagnostic } = this.#kernel;
    const pid = this.#pid;
    this.child.stdin.end();
    // Windows hands the id of an exited process to the next one, which must not be signalled.
    const isGone = platform.isWindows && this.child.exitCode !== null;
    if (!isGone && !(await terminateEngineProcessTree({ pid, platform, onDiagnostic }))) {
      throw new CodedError('ENGINE_PROCESS_NOT_STOPPED');
    }
    this.#process.release();
    await this.#launch.release?.();
    await this.#releaseLease();
  }
}

function buildEnvironment(
  { engineId, env, baseEnvironment, processLaunchLimits }: EngineLaunch,
  { platform, omittedProcessEnvironmentKeys }: EngineKernel,
  { environment: hostVariables = {}, reservedPrefixes = [] }: Partial<ProcessTelemetryHandle> = {},
): NodeJS.ProcessEnv {
  const host = { ...baseEnvironment, ...hostVariables };
  assertReservedEnvironmentPrefixes(engineId, env, host, reservedPrefixes, platform.isWindows);
  const maxBytes = processLaunchLimits?.maxVariableBytes ?? Infinity;
  for (const [name, value] of Object.entries(env ?? {})) {
    if (Buffer.byteLength(`${name}=${value}`) > maxBytes) {
      throw new Error(`The variable ${name} is too long to start ${engineId}`);
    }
  }
  return omitVariables({ ...host, ...env }, (name) => omittedProcessEnvironmentKeys.includes(name));
}
