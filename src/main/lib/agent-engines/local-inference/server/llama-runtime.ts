import { type ChildProcess, spawn, type SpawnOptions } from 'node:child_process';
import { randomBytes, randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import path from 'node:path';
import { SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';
import { forceKillProcessTree } from '#main/lib/system/lifecycle/force-kill.ts';
import { linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { type AsyncDispose, type Dispose, DisposableStore } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { abortError } from '../artifacts/failures.ts';
import type { ArtifactManifest, DeviceSnapshot, InstalledArtifacts } from '../artifacts/types.ts';
import {
  buildLlamaRuntimeEnvironment,
  createLlamaConfigIsolation,
  type LlamaConfigIsolation,
  normalizeRuntimePathEntries,
} from './launch-environment.ts';
import {
  classifyRuntimeBackend,
  type DiagnosticObserver,
  drainDiagnostics,
  RuntimeDiagnostics,
  writeDiagnosticRecord,
} from './runtime-diagnostics.ts';
import type { RuntimeEndpoint, RuntimeStatus } from './types.ts';

export type SpawnProgram = (file: string, args: string[], options: SpawnOptions) => ChildProcess;

export interface RuntimeLaunchRequest {
  manifest: ArtifactManifest;
  artifacts: InstalledArtifacts;
  device?: DeviceSnapshot;
  signal: AbortSignal;
}

export interface LaunchEnvironment {
  environment: Readonly<Record<string, string | undefined>>;
  pathEntries: readonly string[];
}

/** What the functions that prepare a launch get. */
export interface RuntimeLaunch extends RuntimeLaunchRequest {
  diagnostics: RuntimeDiagnostics;
  /** Releases a resource when the server has ended or could not be started. */
  whenEnded: (release: AsyncDispose) => void;
}

export interface LlamaRuntimeOptions {
  monotonicNow?: () => number;
  spawn?: SpawnProgram;
  host?: string;
  /** Without a port, a free one is found for each launch. */
  port?: number;
  resolveAvailablePort?: (host: string) => Promise<number>;
  /** Arguments for every launch. */
  additionalArgs?: readonly string[];
  env?: Readonly<Record<string, string | undefined>>;
  /** Speeds up Intel's graphics cards with Vulkan. */
  intelMmvOptimization?: boolean;
  cwd?: string;
  stopTimeoutMs?: number;
  closeDrainTimeoutMs?: number;
  beforeStart?: (launch: RuntimeLaunch) => Promise<void>;
  resolveAdditionalArgs?: (
    launch: RuntimeLaunch,
    environment: LaunchEnvironment,
  ) => Promise<readonly string[]>;
  /** Returns the directories in which the server looks for libraries first. */
  resolvePathEntries?: (launch: RuntimeLaunch) => Promise<readonly string[]>;
  diagnosticObserver?: DiagnosticObserver;
  createConfigIsolation?: () => Promise<LlamaConfigIsolation>;
}

interface PendingLaunch {
  abort: (reason: unknown) => void;
  settled: Promise<unknown>;
}

interface RunningServer {
  child: ChildProcess;
  generation: number;
  endpoint: RuntimeEndpoint;
  diagnostics: RuntimeDiagnostics;
  exited: Promise<void>;
  /** Waits for the rest of the output, and releases what the launch has used. */
  complete: () => Promise<void>;
  isStopping: boolean;
}

const defaultStopTimeoutMs = 10_000;
const defaultCloseDrainTimeoutMs = 2000;
const killTimeoutMs = 5000;
const maxReasonLength = 300;

/** Runs the llama.cpp server with the installed model. It runs at most once at a time. */
export class LlamaRuntimeProcess {
  readonly onStatus: (listener: (status: RuntimeStatus) => void) => Dispose;
  readonly #options: LlamaRuntimeOptions;
  readonly #host: string;
  readonly #statuses = new Emitter<RuntimeStatus>();
  #status: RuntimeStatus = { phase: 'stopped' };
  /** Tells the work of an earlier launch that a newer one has begun. */
  #generation = 0;
  #launch: PendingLaunch | undefined;
  #server: RunningServer | undefined;

  constructor(options: LlamaRuntimeOptions = {}) {
    this.#options = options;
    this.#host = options.host ?? '127.0.0.1';
    this.onStatus = this.#statuses.on;
  }

  /** Starts the server and returns its address. It may still be loading its model. */
  async start(request: RuntimeLaunchRequest): Promise<RuntimeEndpoint> {
    if (this.#launch || this.#server) throw new Error('Local runtime is already running');
    const generation = ++this.#generation;
    const { signal, abort } = linkedAbort(request.signal);
    const launched = this.#startServer({ ...request, signal }, generation);
    const launch = { abort, settled: launched.catch(() => {}) };
    this.#launch = launch;
    try {
      const server = await launched;
      const { endpoint, child } = server;
      this.#report({ phase: 'running', pid: child.pid!, endpoint });
      void this.#followExit(server);
      return endpoint;
    } catch (error) {
      if (signal.aborted) {
        if (this.#status.phase === 'starting') this.#report({ phase: 'stopped' });
        throw request.signal.aborted ? abortError('Runtime startup was aborted') : signal.reason;
      }
      const code = errorCode(error) ?? 'LOCAL_RUNTIME_START_FAILED';
      this.#report({ phase: 'failed', error: errorMessage(error), errorCode: code });
      throw error;
    } finally {
      this.#launch = undefined;
    }
  }

  /** Ends the server, or the launch that has not started it yet. Throws if the server cannot be ended. */
  async stop(): Promise<void> {
    const server = this.#server;
    if (server) {
      await this.#stopServer(server);
      return;
    }
    const launch = this.#launch;
    launch?.abort(abortError('Runtime startup was stopped'));
    this.#report({ phase: 'stopped' });
    // The programs of the launch still use the installed files.
    if (launch) await waitAtMost(this.#stopTimeoutMs, launch.settled);
  }

  get #stopTimeoutMs(): number {
    return this.#options.stopTimeoutMs ?? defaultStopTimeoutMs;
  }

  async #startServer(request: RuntimeLaunchRequest, generation: number): Promise<RunningServer> {
    const { manifest, artifacts, signal } = request;
    const options = this.#options;
    const resources = new DisposableStore();
    const diagnostics = this.resetDiagnostics(artifacts);
    const launch: RuntimeLaunch = {
      ...request,
      diagnostics,
      whenEnded: (release) => void resources.add(release),
    };
    try {
      this.#report({ phase: 'starting' });
      await options.beforeStart?.(launch);
      const port = options.port ?? (await this.resolvePortWithAbort(this.#host, signal));
      const isolation = await (options.createConfigIsolation ?? createLlamaConfigIsolation)();
      resources.add(isolation.cleanup);
      const pathEntries = normalizeRuntimePathEntries(
        (await options.resolvePathEntries?.(launch)) ?? [],
      );
      const environment = buildLlamaRuntimeEnvironment({
        isolation,
        pathEntries,
        ...(options.env && { environment: options.env }),
        intelMmvOptimization: options.intelMmvOptimization === true,
      });
      // Other programs, and websites in the user's browser, reach the port too. Arguments are visible to all programs.
      const apiKey = randomBytes(32).toString('base64url');
      const keyFile = path.join(isolation.environment.APPDATA, 'api-key');
      await writeFile(keyFile, apiKey, { mode: 0o600, flag: 'wx' });
      const args = [
        '--model',
        artifacts.modelPath,
        '--alias',
        manifest.model.id,
        '--host',
        this.#host,
        '--port',
        String(port),
        '--api-key-file',
        keyFile,
        '--offline',
        '--jinja',
        ...(options.additionalArgs ?? []),
        ...((await options.resolveAdditionalArgs?.(launch, { environment, pathEntries })) ?? []),
      ];
      signal.throwIfAborted();
      const process = new SupervisedProcess(artifacts.runtimePath, args, {
        env: environment,
        stdio: ['ignore', 'pipe', 'pipe'],
        spawn: options.spawn ?? spawn,
        ...(options.cwd !== undefined && { cwd: options.cwd }),
      });
      const exited = new Promise<void>((resolve) => process.child.once('exit', () => resolve()));
      const complete = this.#collectOutput(process, diagnostics, resources);
      await process.started;
      if (signal.aborted) {
        process.kill();
        await complete();
        throw signal.reason;
      }
      diagnostics.recordLaunch({
        backend: classifyRuntimeBackend(launch, args),
        modelId: manifest.model.id,
        host: this.#host,
        port,
        parameters: args,
      });
      const address = this.#host.includes(':') ? `[${this.#host}]` : this.#host;
      const endpoint = { url: `http://${address}:${port}`, apiKey, generation: randomUUID() };
      const { child } = process;
      const server = { child, generation, endpoint, diagnostics, exited, complete };
      return (this.#server = { ...server, isStopping: false });
    } catch (error) {
      await resources.dispose().catch(() => {});
      throw error;
    }
  }

  /** Starts the record of a new launch, which never names these files. */
  resetDiagnostics({
    rootDir,
    runtimePath,
    modelPath,
  }: Pick<InstalledArtifacts, 'rootDir' | 'runtimePath' | 'modelPath'>): RuntimeDiagnostics {
    const { diagnosticObserver = writeDiagnosticRecord, monotonicNow = () => performance.now() } =
      this.#options;
    const paths = [rootDir, runtimePath, modelPath];
    return new RuntimeDiagnostics(paths, diagnosticObserver, monotonicNow);
  }

  async resolvePortWithAbort(host: string, signal: AbortSignal): Promise<number> {
    const { resolveAvailablePort = findAvailablePort } = this.#options;
    const aborted = () => abortError('Runtime startup was aborted');
    if (signal.aborted) throw aborted();
    try {
      return await untilAborted(resolveAvailablePort(host), signal);
    } catch (error) {
      throw signal.aborted ? aborted() : error;
    }
  }

  #collectOutput(
    { child }: SupervisedProcess,
    diagnostics: RuntimeDiagnostics,
    resources: DisposableStore,
  ): () => Promise<void> {
    const { closeDrainTimeoutMs = defaultCloseDrainTimeoutMs } = this.#options;
    const closed = new Promise((resolve) => child.once('close', resolve));
    const drains = (['stdout', 'stderr'] as const).map((channel) =>
      drainDiagnostics(child[channel], channel, (from, line) => diagnostics.addLine(from, line)),
    );
    const complete = async (): Promise<void> => {
      await waitAtMost(closeDrainTimeoutMs, closed);
      for (const drain of drains) {
        drain?.flush();
        drain?.dispose();
      }
      await resources.dispose().catch(() => {
        // The next start of the application removes temporary directories that are left.
        diagnostics.record('lifecycle', { event: 'cleanup-failed' });
      });
    };
    let completion: Promise<void> | undefined;
    return () => (completion ??= complete());
  }

  async #followExit(server: RunningServer): Promise<void> {
    await server.exited;
    const { child, diagnostics, generation, complete } = server;
    if (server.isStopping) {
      await complete();
      this.#forget(server);
      return;
    }
    this.#server = undefined;
    const failure = {
      phase: 'failed',
      pid: child.pid!,
      error: `Local runtime exited unexpectedly (${describeExit(child)})`,
      errorCode: 'LOCAL_RUNTIME_EXITED',
    } as const;
    this.#report({ ...failure, diagnosticsPending: true });
    await complete();
    diagnostics.record('lifecycle', { event: 'exited', exit: describeExit(child) });
    if (this.#generation !== generation || this.#status.phase !== 'failed') return;
    const reason = findReason(diagnostics.tail);
    this.#report({
      ...failure,
      error: reason ? `${failure.error}: ${reason}` : failure.error,
      ...(diagnostics.hasMemoryFailure && { errorCode: 'LOCAL_RUNTIME_MEMORY_INSUFFICIENT' }),
      diagnosticsPending: false,
    });
  }

  async #stopServer(server: RunningServer): Promise<void> {
    const { child, endpoint, exited, complete } = server;
    server.isStopping = true;
    this.#report({ phase: 'stopping', pid: child.pid!, endpoint });
    try {
      child.kill('SIGTERM');
    } catch {
      child.kill('SIGKILL');
    }
    await waitAtMost(this.#stopTimeoutMs, exited);
    if (isRunning(child)) {
      await forceKillProcessTree(child.pid, 'the local model server did not end');
      await waitAtMost(killTimeoutMs, exited);
      if (isRunning(child)) throw new Error('The local model server could not be stopped');
    }
    await complete();
    this.#forget(server);
  }

  #forget(server: RunningServer): void {
    if (this.#server === server) this.#server = undefined;
    if (this.#generation !== server.generation || this.#status.phase !== 'stopping') return;
    this.#report({ phase: 'stopped' });
  }

  #report(status: RuntimeStatus): void {
    this.#status = status;
    this.#statuses.emit(status);
  }
}

function isRunning({ exitCode, signalCode }: ChildProcess): boolean {
  return exitCode === null && signalCode === null;
}

/** Windows reports a missing library or a crash as a number that is known in hexadecimal form. */
function describeExit({ exitCode, signalCode }: ChildProcess): string {
  if (exitCode === null) return signalCode ?? 'no exit code';
  return `exit code ${exitCode > 255 ? `0x${exitCode.toString(16)}` : exitCode}`;
}

/** Returns the last line that reads like an error, or else the last line. */
function findReason(output: string): string | undefined {
  // The server's last words only say that there was an error.
  const lines = output.split('\n').filter((line) => line && !line.includes('exiting due to'));
  const reason = lines.findLast((line) =>
    /error|fail|unable|could ?n[o']t|invalid|out of memory/i.test(line),
  );
  return (reason ?? lines.at(-1))?.slice(0, maxReasonLength);
}

async function findAvailablePort(host: string): Promise<number> {
  const server = createServer();
  return new Promise((resolve, reject) => {
    server.once('error', reject).listen(0, host, () => {
      const address = server.address();
      const port = typeof address === 'object' && address ? address.port : 0;
      server.close(() => resolve(port));
    });
  });
}
