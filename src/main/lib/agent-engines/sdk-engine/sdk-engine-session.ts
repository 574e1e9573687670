import { randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { isImageTooLarge } from '#platform/agent-sdk/model/model-image.ts';
import type { PromptMessage, QueryOptions } from '#platform/agent-sdk/options.ts';
import type { Query } from '#platform/agent-sdk/query.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import type { SdkMessage, SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import { type EngineEvent, engineEvent, type ScopedEngineEvent } from '../events/engine-event.ts';
import { EngineEventChannel, type EngineEventListener } from '../events/engine-event-channel.ts';
import type { EngineInteractionHandler } from '../events/engine-interaction.ts';
import type {
  EngineCapability,
  EnginePromptInput,
  EnginePromptOptions,
  EngineRunResult,
  EngineSession,
} from '../events/engine-session.ts';
import { decodeUsage } from '../events/token-usage.ts';
import { EngineFailureError } from '../failures/engine-failure-error.ts';
import {
  decodeZezeziziResultFailure,
  decodeZezeziziRuntimeFailure,
  imageTooLargeMessage,
} from '../failures/sdk-failures.ts';
import type { SdkHostExtension } from './sdk-engine-adapter.ts';
import { ZezeziziEventMapper } from './sdk-event-mapper.ts';
import { createElicitationCallback, createPermissionCallback } from './sdk-interactions.ts';

type SdkQuery = AsyncIterable<SdkMessage> &
  Pick<
    Query,
    'initializationResult' | 'interrupt' | 'close' | 'addDirectories' | 'getContextUsage'
  >;

export interface AgentSdk {
  query(request: { prompt: AsyncIterable<PromptMessage>; options: QueryOptions }): SdkQuery;
}

interface Deps {
  sdk: AgentSdk;
  hostExtension: SdkHostExtension;
  interactionHandler: EngineInteractionHandler;
  capabilities: readonly EngineCapability[];
}

type RunEnd = Omit<EngineRunResult, 'runId'>;

const cancelled: RunEnd = { stopReason: 'cancelled' };

/** Runs the turns of one conversation on one query of the agent SDK. */
export class ZezeziziEngineSession implements EngineSession {
  readonly engineId = 'dovri-cli';
  readonly residentProcess = false;
  readonly harnessSessionId: string;
  readonly resumed: boolean;
  readonly capabilities: EngineSession['capabilities'];
  readonly #deps: Deps;
  readonly #inputQueue = new AsyncInputQueue<PromptMessage>();
  readonly #abortController = new AbortController();
  readonly #mapper = new ZezeziziEventMapper({ compactionOutcomesV2: true });
  readonly #eventChannel = new EngineEventChannel();
  #query: SdkQuery | null = null;
  #currentTurn: { runId: string; end: (result: EngineRunResult) => void } | undefined;
  #drainPromise: Promise<void> | undefined;
  #closed = false;
  #promptCancelled = false;
  #runtimeAvailable = true;

  constructor(deps: Deps) {
    const { sessionId, resume = false } = deps.hostExtension.options;
    this.#deps = deps;
    this.harnessSessionId = sessionId;
    this.resumed = resume;
    this.capabilities = { effective: deps.capabilities };
  }

  get isReusable(): boolean {
    return this.#runtimeAvailable && !this.#closed;
  }

  async start(): Promise<void> {
    const { sdk, hostExtension, interactionHandler } = this.#deps;
    const { options, transportProvider, auth, debugFile } = hostExtension;
    const query = sdk.query({
      prompt: this.#inputQueue,
      options: {
        ...options,
        transport: transportProvider,
        ...(auth && { auth }),
        ...(debugFile && { debugFile }),
        abortController: this.#abortController,
        canUseTool: createPermissionCallback(interactionHandler),
        onElicitation: createElicitationCallback(interactionHandler),
      },
    });
    this.#query = query;
    try {
      await query.initializationResult();
    } catch (error) {
      await this.close();
      throw new EngineFailureError(decodeZezeziziRuntimeFailure(error, 'initialize'), error);
    }
    this.#drainPromise = this.#drainMessages(query);
  }

  subscribe(listener: EngineEventListener): Dispose {
    return this.#eventChannel.subscribe(listener);
  }

  async prompt(
    input: EnginePromptInput,
    { runId = randomUUID(), signal, source, steering }: EnginePromptOptions = {},
  ): Promise<EngineRunResult> {
    if (this.#currentTurn) throw new CodedError('ENGINE_RUN_ACTIVE');
    this.#promptCancelled = false;
    this.#mapper.resetTurn();
    const ended = new Promise<EngineRunResult>((end) => (this.#currentTurn = { runId, end }));
    const cancel = (): void => void this.cancel();
    this.#dispatch([engineEvent('RunStatusUpdated', { status: 'running' })]);
    if (signal?.aborted || this.#closed) this.#finishCurrentTurn(cancelled);
    else if (!this.#runtimeAvailable) this.failRuntime('dovri-cli runtime is unavailable');
    else this.#send(input, source?.requestSetId);
    signal?.addEventListener('abort', cancel, { once: true });
    const result = await ended;
    signal?.removeEventListener('abort', cancel);
    steering?.close();
    return result;
  }

  async cancel(): Promise<void> {
    const turn = this.#currentTurn;
    this.#promptCancelled = true;
    this.#dispatch(this.#mapper.settleInterruptedCompaction('cancelled'));
    if (!this.#query || this.#closed) return;
    await this.#query.interrupt().catch(() => {});
    // The result of the interrupted turn must be drained now, or it would end the next one.
    await setImmediate();
    if (this.#currentTurn === turn) this.#finishCurrentTurn(cancelled);
  }

  async addDirectories(directories: readonly string[]): Promise<string[]> {
    return (await this.#requireQuery().addDirectories([...directories])).directories;
  }

  getContextUsage(): ReturnType<Query['getContextUsage']> {
    return this.#requireQuery().getContextUsage();
  }

  async close(): Promise<void> {
    if (this.#closed) return;
    this.#dispatch(this.#mapper.settleInterruptedCompaction('cancelled'));
    this.#closed = true;
    this.#finishCurrentTurn({ ...cancelled, errorMessage: 'session closed' });
    this.#abortController.abort();
    this.#inputQueue.close();
    await this.#drainPromise?.catch(() => {});
    await this.#query?.close().catch(() => {});
    this.#query = null;
    this.#eventChannel.clear();
  }

  /** Fails the running turn. The session takes no further ones. */
  failRuntime(error: unknown): void {
    this.#runtimeAvailable = false;
    if (!this.#currentTurn) return;
    const settled = this.#mapper.settleInterruptedCompaction('failed');
    this.#dispatch(settled);
    const failure = decodeZezeziziRuntimeFailure(error);
    this.#finishCurrentTurn(failedRun(settled.length > 0 ? asCompactionFailure(failure) : failure));
  }

  #send(input: EnginePromptInput, requestSetId: string | undefined): void {
    if (input.images?.some(({ data }) => isImageTooLarge(Buffer.byteLength(data, 'base64')))) {
      this.#finishCurrentTurn(
        failedRun(decodeZezeziziRuntimeFailure(new Error(imageTooLargeMessage))),
      );
    } else this.#inputQueue.push({ ...toPromptMessage(input), request_set_id: requestSetId });
  }

  async #drainMessages(query: SdkQuery): Promise<void> {
    try {
      for await (const message of query) {
        if (this.#closed) break;
        this.#dispatchScoped(this.#mapper.mapScopedMessage(message));
        if (message.type === 'result') this.#handleResultMessage(message);
      }
      this.#dispatchScoped(this.#mapper.closeOpenScopedStreams());
      if (!this.#closed) this.failRuntime('dovri-cli message stream ended unexpectedly');
    } catch (error) {
      if (!this.#closed) this.failRuntime(error);
    }
  }

  #handleResultMessage(result: SdkResultMessage): void {
    // The agent's reaction to a finished background task may end while a prompt waits behind it.
    if (result.origin) return;
    const counts = Object.entries(result.usage ?? {}).filter(([, count]) => count !== null);
    const usage = decodeUsage(Object.fromEntries(counts));
    if (this.#promptCancelled || result.terminal_reason === 'interrupted') {
      return this.#finishCurrentTurn({ ...cancelled, usage });
    }
    if (!result.is_error) {
      const stopReason = result.stop_reason === 'max_tokens' ? 'max_tokens' : 'end_turn';
      return this.#finishCurrentTurn({ stopReason, usage });
    }
    const failure = decodeZezeziziResultFailure(result);
    const isOfCompaction = this.#mapper.lastResultCompactionOutcome && failure.kind === 'unknown';
    this.#finishCurrentTurn({
      ...failedRun(isOfCompaction ? asCompactionFailure(failure) : failure),
      usage,
    });
  }

  /** Closes what the turn has left open, and ends it with one `RunFinished` or `RunError`. */
  #finishCurrentTurn(end: RunEnd): void {
    const turn = this.#currentTurn;
    if (!turn) return;
    const { runId } = turn;
    const { failure, stopReason } = end;
    const code = failure?.source?.code?.toString() ?? null;
    this.#currentTurn = undefined;
    this.#dispatchScoped([
      ...this.#mapper.closeOpenScopedStreams(),
      ...this.#mapper.cancelOpenToolCalls(),
    ]);
    this.#dispatch([
      failure
        ? engineEvent('RunError', { runId, failure, message: failure.safeMessage, code })
        : engineEvent('RunFinished', { runId, stopReason }),
    ]);
    turn.end({ runId, ...end });
  }

  #dispatch(events: EngineEvent[]): void {
    for (const event of events) this.#eventChannel.emit(event);
  }

  #dispatchScoped(events: ScopedEngineEvent[]): void {
    for (const { event, scope } of events) this.#eventChannel.emit(event, scope);
  }

  #requireQuery(): SdkQuery {
    if (!this.#query) throw new CodedError('SESSION_NOT_OPEN');
    return this.#query;
  }
}

function failedRun(failure: EngineFailure): RunEnd {
  return { stopReason: 'error', errorMessage: failure.safeMessage, failure };
}

function asCompactionFailure(failure: EngineFailure): EngineFailure {
  return {
    ...failure,
    kind: 'protocol-error',
    reason: 'compaction-failed',
    retryDisposition: 'user-retryable',
  };
}

function toPromptMessage({
  text,
  images = [],
  resourceLinks = [],
}: EnginePromptInput): PromptMessage {
  const texts = [...resourceLinks.map(({ name, uri }) => `[${name}](${uri})`), text];
  const content: ContentBlock[] = [
    ...images.map(({ data, mimeType }): ContentBlock => ({
      type: 'image',
      source: { type: 'base64', media_type: mimeType, data },
    })),
    ...texts.filter(Boolean).map((each): ContentBlock => ({ type: 'text', text: each })),
  ];
  return {
    type: 'user',
    uuid: randomUUID(),
    parent_tool_use_id: null,
    message: { role: 'user', content },
  };
}
