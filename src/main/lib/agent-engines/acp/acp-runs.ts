import { randomUUID } from 'node:crypto';
import { failureOfResponse } from '#platform/agent-sdk/model/model-failure.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import type { AcpEventMapper } from '../events/acp-event-mapper.ts';
import type { AcpUpdate } from '../events/acp-status-updates.ts';
import { type EngineEvent, engineEvent, type EngineEventScope } from '../events/engine-event.ts';
import type {
  EngineModelEndpoint,
  EnginePromptInput,
  EnginePromptOptions,
  EngineRunResult,
} from '../events/engine-session.ts';
import { readPromptUsage } from '../events/token-usage.ts';
import { fieldsOf, HOST_METADATA_KEY, metadataOf, textOf } from '../events/wire-values.ts';
import { AcpStopError, AcpTransportError, JsonRpcError } from '../failures/acp-errors.ts';
import { isFailingStopReason } from '../failures/acp-failures.ts';
import type { EngineFailureDecoder } from '../failures/engine-failure.ts';
import type { AcpProcess } from './acp-process.ts';
import type { UpdateReader } from './engine-profiles.ts';
import {
  describeExit,
  type ExitObservationResult,
  observeExit,
  type ProcessExitFailure,
  StdoutExitObservation,
} from './exit-observation.ts';
import { buildAcpPromptContent } from './open-session.ts';
import type { SessionDiagnostics } from './session-diagnostics.ts';

/** An engine that has not ended a cancelled turn by then is stopped. */
const cancelTimeoutMs = 3000;

/** Outside a run, engines replay history and send stragglers. Only these updates count then. */
const sessionStateUpdates = new Set<unknown>(['available_commands_update', 'usage_update']);

interface RunDeps {
  acp: AcpProcess;
  model: EngineModelEndpoint;
  mapper: AcpEventMapper;
  failureDecoder: EngineFailureDecoder;
  diagnostics: SessionDiagnostics;
  createUpdateReader?: (model: EngineModelEndpoint) => UpdateReader;
  emit: (event: EngineEvent, scope?: EngineEventScope) => void;
}

/** Holds a run's result, and the `_meta` of the engine's response if there was one. */
export type AcpRunResult = EngineRunResult & { metadata?: Record<string, unknown> };

interface ActiveRun {
  runId: string;
  sessionId: string;
  /** Fires when the run is cancelled or ends. */
  abort: AbortController;
  reader?: UpdateReader;
  steering?: { close(): void };
  promptCancelled: boolean;
  /** Set once the run is over. A run ends once. */
  terminal?: AcpRunResult;
  ended: Promise<AcpRunResult>;
  end: (result: AcpRunResult) => void;
}

/** Runs the prompts of one session, and ends each with one event however it fails. */
export class AcpRuns {
  readonly #deps: RunDeps;
  #activeRun: ActiveRun | undefined;
  #stdoutExitObservation: StdoutExitObservation | undefined;
  #processExitFailure: ProcessExitFailure | undefined;

  constructor(deps: RunDeps) {
    this.#deps = deps;
  }

  /** Returns the signal of the run in progress. */
  get signal(): AbortSignal | undefined {
    return this.#activeRun?.abort.signal;
  }

  async run(
    sessionId: string,
    input: EnginePromptInput,
    { runId = randomUUID(), signal, steering, source, traceparent }: EnginePromptOptions,
  ): Promise<AcpRunResult> {
    if (this.#activeRun) throw new CodedError('ENGINE_RUN_ACTIVE');
    const { acp, model, diagnostics, emit } = this.#deps;
    const run = createRun({
      runId,
      sessionId,
      steering,
      reader: this.#deps.createUpdateReader?.(model),
    });
    const cancel = (): void => void this.cancel();
    this.#activeRun = run;
    model.takeLastFailure?.();
    diagnostics.beginRun(runId);
    emit(engineEvent('RunStatusUpdated', { status: 'running' }));
    if (signal?.aborted || run.promptCancelled)
      this.#finish(run, { runId, stopReason: 'cancelled' });
    else void this.#send(run, input, { source, traceparent });
    signal?.addEventListener('abort', cancel, { once: true });
    const result = await run.ended;
    signal?.removeEventListener('abort', cancel);
    // A dead engine's descendants are gone by the time the caller hears of it.
    if (acp.connection.transportFailure || this.#processExitFailure) await this.#stopProcess();
    this.#activeRun = undefined;
    return result;
  }

  handleUpdate(received: AcpUpdate): void {
    const run = this.#activeRun;
    if ((!run || run.terminal) && !sessionStateUpdates.has(received.sessionUpdate)) return;
    const update = run?.reader ? run.reader.read(received) : received;
    if (!update) return;
    for (const { event, scope } of this.#deps.mapper.mapUpdate(update))
      this.#deps.emit(event, scope);
  }

  async cancel(): Promise<void> {
    const run = this.#activeRun;
    if (!run || run.terminal) return;
    const { runId, sessionId } = run;
    if (!run.promptCancelled) this.#deps.acp.connection.notify('session/cancel', { sessionId });
    run.promptCancelled = true;
    run.abort.abort();
    await withDeadline(cancelTimeoutMs, () => run.ended).catch(async () => {
      await this.#stopProcess();
      this.#finish(run, { runId, stopReason: 'cancelled' });
    });
  }

  /** Ends the run in progress without waiting for the engine. Returns false if there is none. */
  abandon(): boolean {
    const run = this.#activeRun;
    if (!run || run.terminal) return false;
    const { runId, sessionId } = run;
    this.#deps.acp.connection.notify('session/cancel', { sessionId });
    this.#finish(run, { runId, stopReason: 'cancelled', errorMessage: 'session closed' });
    return true;
  }

  handleUnexpectedProcessExit(
    code: number | null,
    signal: string | null,
    closeConnection = true,
  ): void {
    if (this.#processExitFailure) return;
    const { acp, diagnostics, failureDecoder } = this.#deps;
    const exit = describeExit({ code, signal });
    this.#processExitFailure = exit;
    const observation = this.#stdoutExitObservation;
    const isObserved = observation?.result === null && observation.runId === this.#activeRun?.runId;
    if (isObserved) observation.confirm(exit);
    diagnostics.reportProcessExit(exit, acp.process.recentStderr);
    if (!isObserved) this.failActiveRun(failureDecoder.decode(observeExit(exit)));
    if (closeConnection) acp.connection.close('engine process exited');
  }

  /** Fails the run in progress, unless it has ended. Returns the failure that stands for it. */
  failActiveRun(failure: EngineFailure, exitObservation?: ExitObservationResult): EngineFailure {
    const run = this.#activeRun;
    if (!run || run.terminal) return run?.terminal?.failure ?? failure;
    const { runId } = run;
    this.#deps.diagnostics.reportRunFailure(failure, exitObservation);
    this.#finish(run, { runId, stopReason: 'error', errorMessage: failure.safeMessage, failure });
    return failure;
  }

  async #send(
    run: ActiveRun,
    input: EnginePromptInput,
    { source, traceparent }: Pick<EnginePromptOptions, 'source' | 'traceparent'>,
  ): Promise<void> {
    const { runId, sessionId } = run;
    try {
      const answer = await this.#deps.acp.connection.request('session/prompt', {
        sessionId,
        prompt: buildAcpPromptContent(input),
        _meta: {
          [HOST_METADATA_KEY]: { promptId: runId, ...source },
          ...(traceparent && { traceparent }),
        },
      });
      const { stopReason: reported, usage } = fieldsOf(answer);
      const message = run.reader?.errorText;
      const metadata = metadataOf(answer);
      const end = textOf(reported) ?? 'end_turn';
      const isCut = end === 'end_turn' && this.#deps.model.getAnswerNotes?.().isCut;
      const stopReason = message === undefined ? (isCut ? 'max_tokens' : end) : 'error';
      if (isFailingStopReason(stopReason))
        throw new AcpStopError(stopReason, { message, data: metadata });
      this.#finish(run, {
        runId,
        stopReason: run.promptCancelled ? 'cancelled' : stopReason,
        usage: readPromptUsage(usage),
        metadata,
      });
    } catch (error) {
      await this.#handlePromptFailure(run, error);
    }
  }

  async #handlePromptFailure(run: ActiveRun, error: unknown): Promise<void> {
    const observed = await this.#beginStdoutExitObservation(run, error)?.completion;
    if (run.terminal) return;
    if (run.promptCancelled)
      return this.#finish(run, { runId: run.runId, stopReason: 'cancelled' });
    const exit = this.#processExitFailure;
    const observation = exit
      ? observeExit(exit)
      : ({ phase: 'turn', protocol: 'acp', cause: this.#findCause(error) } as const);
    this.failActiveRun(this.#deps.failureDecoder.decode(observation), observed);
  }

  #beginStdoutExitObservation(run: ActiveRun, error: unknown): StdoutExitObservation | undefined {
    // A write to an engine that has just died fails before its output is seen to close.
    const mayHaveExited =
      error instanceof AcpTransportError && ['stdout-closed', 'stdin-error'].includes(error.reason);
    if (!mayHaveExited || this.#processExitFailure || run.abort.signal.aborted) return undefined;
    this.#stdoutExitObservation = new StdoutExitObservation(run.runId, run.abort.signal);
    return this.#stdoutExitObservation;
  }

  /** Engines report a refused model request without its status, which only the proxy has seen. */
  #findCause(error: unknown): unknown {
    const { takeLastFailure, isOwnKey } = this.#deps.model;
    const isOfEngine = error instanceof JsonRpcError || error instanceof AcpStopError;
    const upstream = isOfEngine ? takeLastFailure?.() : undefined;
    if (!upstream) return error;
    const failure = failureOfResponse(upstream.status, upstream.body);
    if (isOwnKey) failure.source.own_key = true;
    return failure;
  }

  #finish(run: ActiveRun, result: AcpRunResult): void {
    if (run.terminal) return;
    const { mapper, diagnostics, emit } = this.#deps;
    const { runId, stopReason, failure } = result;
    run.terminal = result;
    run.abort.abort();
    run.steering?.close();
    for (const { event, scope } of mapper.finishRun()) emit(event, scope);
    emit(engineEvent('RunStatusUpdated', { status: 'idle' }));
    if (failure) {
      const code = failure.source?.code?.toString() ?? null;
      emit(engineEvent('RunError', { runId, failure, message: failure.safeMessage, code }));
    } else emit(engineEvent('RunFinished', { runId, stopReason }));
    diagnostics.markIdle();
    run.end(result);
  }

  async #stopProcess(): Promise<void> {
    const { acp } = this.#deps;
    await acp.stop().catch((error: unknown) => acp.reportCleanupFailure(error));
  }
}

function createRun(
  fields: Pick<ActiveRun, 'runId' | 'sessionId' | 'reader' | 'steering'>,
): ActiveRun {
  let end!: ActiveRun['end'];
  const ended = new Promise<AcpRunResult>((resolve) => (end = resolve));
  return { ...fields, abort: new AbortController(), promptCancelled: false, ended, end };
}
