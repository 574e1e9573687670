import type * as z from 'zod';
import { untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  CHANNEL,
  type JoinAnswer,
  joinAnswerSchema,
  type PromptBlock,
  SESSION_METHOD,
  type sessionRequestSchemas,
} from '#shared/cloud-sessions/protocol.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { type ConnectionState, type Payload, WsClient, type WsClientOptions } from './ws-client.ts';

const dataTimeout = { ms: 10_000, message: 'Session data request timeout (10s)' };

export type TransportEvent =
  | { type: 'connection_state'; data: ConnectionState }
  | { type: 'connection_error'; data: { message: string } }
  /** What a client has read of the session is no longer valid. */
  | { type: 'history_invalidated'; data: { sessionId: string } }
  /** A notification that belongs to no joined session. */
  | { type: 'notification'; data: Payload };

type JoinParams = z.input<typeof sessionRequestSchemas.join>;
type Answer = Omit<z.input<typeof sessionRequestSchemas.answer>, 'sessionId'>;

/** Receives the events of one joined session. Holds them until the owner has dealt with the answer to the join. */
export class SessionBinding {
  readonly sessionId: string;
  readonly #onEvent: (payload: Payload) => void;
  #held: Payload[] | undefined = [];
  #isDetached = false;

  constructor(sessionId: string, onEvent: (payload: Payload) => void) {
    this.sessionId = sessionId;
    this.#onEvent = onEvent;
  }

  receive(payload: Payload): void {
    if (this.#isDetached) return;
    if (this.#held) this.#held.push(payload);
    else this.#onEvent(payload);
  }

  start(): void {
    const held = this.#held ?? [];
    this.#held = undefined;
    for (const payload of held) this.receive(payload);
  }

  detach(): void {
    this.#isDetached = true;
    this.#held = undefined;
  }
}

interface Options extends Omit<WsClientOptions, 'onState' | 'onData' | 'onControl' | 'onError'> {
  onDispose?: Dispose;
}

/** Joins the sessions of one source over its connection, one at a time, and sends commands to them. */
export class SessionTransport {
  readonly #client: WsClient;
  readonly #onDispose: Dispose | undefined;
  readonly #events = new Emitter<TransportEvent>();
  #binding: SessionBinding | undefined;
  /** Aborts what waits for an answer. */
  #ended = new AbortController();
  /** Requests to this connection count down from here. */
  #lastDataId = 0;

  constructor({ onDispose, ...options }: Options) {
    this.#onDispose = onDispose;
    this.#client = new WsClient({
      ...options,
      onState: (state) => {
        // The gateway forgets who has joined when a connection ends.
        if (state !== 'connected') this.#detach();
        this.#events.emit({ type: 'connection_state', data: state });
      },
      onControl: (data) => this.#events.emit({ type: 'notification', data }),
      onData: (payload) => this.#receive(payload),
      onError: (error) =>
        this.#events.emit({ type: 'connection_error', data: { message: errorMessage(error) } }),
    });
  }

  get isOpen(): boolean {
    return this.#client.isConnected();
  }

  get subscribe(): (listener: (event: TransportEvent) => void) => Dispose {
    return this.#events.on;
  }

  connect(): Promise<void> {
    return this.#client.connect();
  }

  /** Ends the connection. Whoever waits for an answer learns that it will not come. */
  disconnect(): void {
    this.#detach();
    this.#ended.abort(new Error('WebSocket disconnected'));
    this.#ended = new AbortController();
    this.#client.disconnect();
  }

  dispose(): void {
    this.#onDispose?.();
    this.disconnect();
  }

  /** Replaces a connection on which the gateway no longer behaves as expected. */
  reconnect(): void {
    this.#client.forceClose();
  }

  /** Leaves the joined session and joins another. Its events wait until `binding.start` is called. */
  async join(
    params: JoinParams,
    onEvent: (payload: Payload) => void,
    signal?: AbortSignal,
  ): Promise<{ answer: JoinAnswer; binding: SessionBinding }> {
    // Only some events name their session, so those of the last one must have ended.
    await this.leave();
    signal?.throwIfAborted();
    const binding = new SessionBinding(params.sessionId, onEvent);
    this.#binding = binding;
    try {
      const answer = await this.requestData(SESSION_METHOD.join, params, signal);
      return { answer: joinAnswerSchema.parse(answer), binding };
    } catch (error) {
      if (this.#binding === binding) await this.leave();
      throw error;
    }
  }

  /** Never throws: without an answer, the connection is replaced. */
  async leave(): Promise<void> {
    const binding = this.#binding;
    this.#detach();
    if (!binding || !this.isOpen) return;
    const { sessionId } = binding;
    try {
      await this.requestData(SESSION_METHOD.leave, { sessionId });
    } catch {
      if (this.isOpen) this.reconnect();
    }
  }

  /** A repeat with the same id has no further effect. */
  async prompt(sessionId: string, promptId: string, prompt: readonly PromptBlock[]): Promise<void> {
    await this.#send(SESSION_METHOD.prompt, { sessionId, promptId, prompt });
  }

  async cancel(sessionId: string): Promise<void> {
    await this.#send(SESSION_METHOD.cancel, { sessionId });
  }

  async answerQuestion(sessionId: string, answer: Answer): Promise<void> {
    await this.#send(SESSION_METHOD.answer, { sessionId, ...answer });
  }

  /** Sends a request that the gateway answers at once. */
  requestData(method: string, params: object, signal?: AbortSignal): Promise<unknown> {
    return this.#send(method, params, signal, dataTimeout);
  }

  async #send(
    method: string,
    params: object,
    signal?: AbortSignal,
    timeout?: typeof dataTimeout,
  ): Promise<unknown> {
    signal?.throwIfAborted();
    const id = --this.#lastDataId;
    const payload = { jsonrpc: '2.0' as const, id, method, params: { ...params } };
    const answer = this.#client.sendRequest({ type: CHANNEL.data, payload }, id, timeout);
    try {
      const { signal: ended } = this.#ended;
      return await untilAborted(answer, signal ? AbortSignal.any([signal, ended]) : ended);
    } finally {
      this.#client.cancelPendingRequest(id);
    }
  }

  #receive(payload: Payload): void {
    const binding = this.bindingForData(payload);
    if (binding) binding.receive(payload);
    else if (payload.method !== undefined && payload._meta === undefined)
      this.#events.emit({ type: 'notification', data: payload });
  }

  /** Returns the joined session that an event belongs to, if any. */
  bindingForData({ params, _meta: meta }: Payload): SessionBinding | undefined {
    if (meta === undefined) return undefined;
    const sessionId = isRecord(params) ? params.sessionId : undefined;
    const isOwn = sessionId === undefined || sessionId === this.#binding?.sessionId;
    return isOwn ? this.#binding : undefined;
  }

  #detach(): void {
    this.#binding?.detach();
    this.#binding = undefined;
  }
}
