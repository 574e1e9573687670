import { randomUUID } from 'node:crypto';
import { accessSync, statSync } from 'node:fs';
import path from 'node:path';
import type { InitializeRequest } from '@agentclientprotocol/sdk';
import type { ProcessExit } from '#main/lib/system/lifecycle/child-process.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { fieldsOf } from '../events/wire-values.ts';
import {
  AcpTransportError,
  EngineLaunchError,
  JSON_RPC_CODES,
  JsonRpcError,
} from '../failures/acp-errors.ts';
import type { EngineFailureDecoder, EngineFailureObservation } from '../failures/engine-failure.ts';
import { EngineFailureError } from '../failures/engine-failure-error.ts';
import { ENGINE_DIAGNOSTICS } from '../processes/engine-diagnostics.ts';
import type { EngineKernel } from '../processes/engine-kernel.ts';
import { type EngineLaunch, EngineProcess } from '../processes/engine-process.ts';
import {
  openProcessTelemetry,
  type ProcessTelemetryHandle,
} from '../processes/process-telemetry.ts';
import { type AcpAgent, readAgent } from './acp-agent.ts';
import { ACP_PROCESS_EXIT_OBSERVATION_MS, observeExit } from './exit-observation.ts';
import { JsonRpcConnection, type JsonRpcHandlers } from './json-rpc-connection.ts';

const requestTimeoutMs = 60_000;

const initializeRequest: InitializeRequest = {
  protocolVersion: 1,
  clientInfo: { name: 'nuvikwork', version: '1' },
  clientCapabilities: {
    elicitation: { form: {}, url: {} },
    // Without notices, Codex puts its warnings into the answer.
    session: { notices: {}, compaction: {} },
    _meta: { terminal_output_delta: true },
  },
};

/** A session on a process. One that is still opening has no id. */
export interface AcpPeer extends JsonRpcHandlers {
  readonly harnessSessionId: string | undefined;
  handleUnexpectedProcessExit(code: number | null, signal: string | null): void;
}

/** An engine process with its connection. It hands each message to the session that it names. */
export class AcpProcess {
  readonly process: EngineProcess;
  readonly connection: JsonRpcConnection;
  readonly telemetry: ProcessTelemetryHandle | undefined;
  readonly #kernel: EngineKernel;
  readonly #peers = new Set<AcpPeer>();
  agent: AcpAgent = readAgent({});

  /** Starts and initialises an engine. Rejects with an `EngineFailureError`, and then leaves nothing behind. */
  static async start(
    launch: EngineLaunch,
    kernel: EngineKernel,
    decoder: EngineFailureDecoder,
    signal?: AbortSignal,
  ): Promise<AcpProcess> {
    const { telemetryProvider, onDiagnostic } = kernel;
    const { engineId } = launch;
    const telemetry = await openProcessTelemetry(
      telemetryProvider,
      randomUUID(),
      signal,
      onDiagnostic,
      { engineId },
    );
    const started = await EngineProcess.start(launch, kernel, telemetry).catch(
      async (error: unknown) => {
        reportProcessLaunchFailure(error, launch, kernel);
        await Promise.all([launch.release?.(), telemetry?.close()]);
        const cause = new EngineLaunchError(error);
        throw new EngineFailureError(
          decoder.decode({ phase: 'initialize', protocol: 'process', cause }),
          error,
        );
      },
    );
    const acp = new AcpProcess(started, kernel, telemetry);
    try {
      acp.agent = readAgent(await acp.request('initialize', initializeRequest, { signal }));
      return acp;
    } catch (error) {
      const failure = await acp.explain(error, 'initialize', decoder);
      await acp.stop().catch((cleanupError: unknown) => acp.reportCleanupFailure(cleanupError));
      throw failure;
    }
  }

  private constructor(
    process: EngineProcess,
    kernel: EngineKernel,
    telemetry?: ProcessTelemetryHandle,
  ) {
    this.process = process;
    this.telemetry = telemetry;
    this.#kernel = kernel;
    this.connection = new JsonRpcConnection(process.child.stdout, process.child.stdin, {
      onNotification: (method, params) => this.#peerOf(params)?.onNotification(method, params),
      onRequest: async (method, params, id) => {
        const peer = this.#peerOf(params);
        if (peer) return peer.onRequest(method, params, id);
        const message = 'Unknown session';
        throw new JsonRpcError(method, { code: JSON_RPC_CODES.invalidParams, message });
      },
      onResponse: (record) => this.#peers.forEach((peer) => peer.onResponse(record)),
      onTransportFailure: (failure) => {
        this.#peers.forEach((peer) => peer.onTransportFailure(failure));
        // The sessions get the time to see whether the process exits by itself.
        setTimeout(() => this.#stopInBackground(), ACP_PROCESS_EXIT_OBSERVATION_MS * 2).unref();
      },
    });
    void process.exited.then((exit) => this.#handleExit(exit));
  }

  attach(peer: AcpPeer): Dispose {
    this.#peers.add(peer);
    return () => void this.#peers.delete(peer);
  }

  /** Sends a request that must be answered promptly. */
  request(
    method: string,
    params: object,
    { signal, label = method }: { signal?: AbortSignal; label?: string } = {},
  ): Promise<unknown> {
    const send = () => this.connection.request(method, params);
    return withDeadline(requestTimeoutMs, send, { signal, what: label });
  }

  /** Wraps the failure of a request. A broken connection is told as the exit that caused it, if one follows. */
  async explain(
    cause: unknown,
    phase: EngineFailureObservation['phase'],
    decoder: EngineFailureDecoder,
  ): Promise<EngineFailureError> {
    const exit = cause instanceof AcpTransportError ? await this.waitForExit() : undefined;
    const observation = exit ? observeExit(exit) : ({ phase, protocol: 'acp', cause } as const);
    return new EngineFailureError(
      decoder.decode({ ...observation, phase }),
      this.withStderrContext(cause),
    );
  }

  /** Returns the exit of the process if it is under way, and else undefined. */
  waitForExit(): Promise<ProcessExit | undefined> {
    const { exited } = this.process;
    return withDeadline(ACP_PROCESS_EXIT_OBSERVATION_MS, () => exited).catch(() => undefined);
  }

  withStderrContext(thrown: unknown): Error {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown));
    const lines = this.process.recentStderr;
    if (lines.length === 0) return error;
    const heading = `--- engine stderr (last ${lines.length} lines) ---`;
    const detailed = new Error([error.message, heading, ...lines].join('\n'), { cause: error });
    detailed.stack = error.stack;
    return detailed;
  }

  async stop(): Promise<void> {
    this.connection.close('engine process stopped');
    await this.process.terminate();
    await this.telemetry?.close();
  }

  reportCleanupFailure(error: unknown): void {
    const detail = { pid: this.process.child.pid, error: errorMessage(error) };
    this.#kernel.onDiagnostic(ENGINE_DIAGNOSTICS.cleanupFailed, { level: 'warn', ...detail });
  }

  #stopInBackground(): void {
    this.stop().catch((error: unknown) => this.reportCleanupFailure(error));
  }

  #handleExit({ code, signal }: ProcessExit): void {
    const wasStopped = !this.connection.isOpen && !this.connection.transportFailure;
    if (wasStopped) return;
    this.#peers.forEach((peer) => peer.handleUnexpectedProcessExit(code, signal));
    // The descendants of a crashed engine keep running.
    this.#stopInBackground();
  }

  #peerOf(params: unknown): AcpPeer | undefined {
    const { sessionId } = fieldsOf(params);
    const peers = [...this.#peers];
    if (sessionId === undefined) return peers[0];
    return (
      peers.find((peer) => peer.harnessSessionId === sessionId) ??
      peers.find((peer) => peer.harnessSessionId === undefined)
    );
  }
}

function reportProcessLaunchFailure(
  error: unknown,
  launch: EngineLaunch,
  kernel: EngineKernel,
): void {
  const [entrypoint = ''] = launch.args;
  kernel.onDiagnostic(ENGINE_DIAGNOSTICS.launchFailed, {
    level: 'warn',
    engineId: launch.engineId,
    errorCode: errorCode(error) ?? 'unknown',
    binaryPathState: inspectLaunchPath(launch.binaryPath),
    workingDirState: inspectLaunchPath(launch.workingDir),
    entrypointState: path.isAbsolute(entrypoint) ? inspectLaunchPath(entrypoint) : 'not-configured',
    pidAvailable: false,
  });
}

function inspectLaunchPath(file: string): string {
  try {
    accessSync(file);
    return statSync(file).isDirectory() ? 'directory' : 'file';
  } catch (error) {
    return errorCode(error) === 'ENOENT' ? 'missing' : 'inaccessible';
  }
}
