import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PromptBlock, SessionErrorCode } from '#shared/cloud-sessions/protocol.ts';
import { RpcError } from '#shared/embedded-apps/errors.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { EventBus } from './event-bus.ts';
import { JoinedSession } from './joined-session.ts';
import { LatestOperation } from './latest-operation.ts';
import { scopeSessionCache, type SessionCache } from './session-cache.ts';
import { type CloudSessionEvent, normalizeEvent, StatusTracker } from './session-events.ts';
import { maxPages, SessionLists, type SourceContext, type SourceOptions } from './session-lists.ts';
import {
  DesktopJoinError,
  type DesktopTarget,
  parseDesktopJoinAck,
  resolveSessionRef,
  type SessionRef,
  withoutEventStream,
} from './session-target.ts';
import type { SessionBinding, SessionTransport, TransportEvent } from './session-transport.ts';
import type { ConnectionState, Payload } from './ws-client.ts';

export type SessionPhase = 'idle' | 'connecting' | 'connected' | 'joining' | 'live';

export interface SessionManagerEvents {
  /** An event that is new to the client. */
  event: CloudSessionEvent;
  /** The new events of a part of the history. */
  'event:batch': readonly CloudSessionEvent[];
  /** The ids of events that another one replaces. */
  'event:superseded': readonly string[];
  session_joined: SessionRef;
  session_ended: { sessionId: string; reason: 'left' | 'disconnected' };
  loading_session: string | null;
  session_status: { status: string | null; detail: string | null };
  connection_state: ConnectionState;
  connection_error: { message: string };
  history_invalidated: { sessionId: string };
  notification: Payload;
}

interface Options extends SourceOptions {
  /** Statuses after which a session of the default source never changes, and the order of the others. */
  sessionTerminalStates?: readonly string[];
  sessionStatusOrder?: readonly string[];
  /** What is known of a session of the default source before its first event. */
  initialSessionStatus?: string;
  initialStatusInfo?: string;
  /** Belongs to one identity. */
  cache?: SessionCache;
}

/** The phases while no session is joined. */
const idlePhases = {
  disconnected: 'idle',
  connecting: 'connecting',
  connected: 'connected',
  reconnecting: 'idle',
} as const satisfies Record<ConnectionState, SessionPhase>;

const maxLoadAttempts = 3;

/** Follows one session at a time: its history and then its live events, each once and in order. */
export class CloudSessionManager extends SessionLists<Options> {
  readonly #bus: EventBus<SessionManagerEvents>;
  #phase: SessionPhase = 'idle';
  #context: SourceContext | undefined;
  /** The session that is being loaded or joined. */
  #session: JoinedSession | undefined;
  #isJoined = false;
  /** Whether the computer has replaced the session's history since it was read. */
  #isInvalidated = false;
  readonly #operations = new LatestOperation();

  constructor(options: Options) {
    super(options);
    this.#bus = new EventBus(options.log);
  }

  get sessionPhase(): SessionPhase {
    return this.#phase;
  }

  get currentSessionRef(): SessionRef | null {
    return this.#isJoined ? (this.#session?.ref ?? null) : null;
  }

  get currentSessionId(): string | null {
    return this.currentSessionRef?.sessionId ?? null;
  }

  /** Returns the joined session's events in the order of its log. */
  get events(): readonly CloudSessionEvent[] {
    return this.#session?.events ?? [];
  }

  get sessionStatus(): string | null {
    return this.#session?.status.current.status ?? null;
  }

  on<Channel extends keyof SessionManagerEvents>(
    channel: Channel,
    handler: (payload: SessionManagerEvents[Channel]) => void,
  ): Dispose {
    return this.#bus.on(channel, handler);
  }

  /** Opens the connection of the default source. */
  async connect(): Promise<void> {
    const context = this.getContext();
    this.#context ??= context;
    await context.transports.chat.connect();
  }

  /** Reads the history of a session and follows it from there, in place of the session that was joined before. */
  async loadSession(session: SessionRef | string, target?: DesktopTarget): Promise<void> {
    const ref = resolveSessionRef(session, this.options.defaultSourceId, target);
    this.getContext(ref.sourceId);
    await this.#operations.run('loadSession', (signal) => this.#load(ref, signal));
  }

  async leaveSession(): Promise<void> {
    await this.#operations.run('leaveSession', () => this.#leave());
  }

  /** Ends all connections. The manager can be used again. */
  disconnect(): void {
    const error = new Error('WebSocket disconnected');
    this.#operations.abort(error);
    this.abortLists(error);
    this.#endSession('disconnected');
    for (const { transports } of this.contexts.values()) transports.chat.disconnect();
    this.#phase = 'idle';
  }

  dispose(): void {
    if (this.isDisposed) return;
    this.disconnect();
    this.isDisposed = true;
    for (const context of this.contexts.values()) context.dispose();
    this.#bus.removeAllListeners();
  }

  /** Asks the gateway about the joined session. */
  requestSessionData(method: string, params: object = {}, signal?: AbortSignal): Promise<unknown> {
    return this.#command((chat, sessionId) =>
      chat.requestData(method, { sessionId, ...params }, signal),
    );
  }

  /** Continues the joined session. A repeat with the same id has no further effect. */
  prompt(promptId: string, prompt: readonly PromptBlock[]): Promise<void> {
    return this.#command((chat, sessionId) => chat.prompt(sessionId, promptId, prompt));
  }

  /** Stops the running turn of the joined session. */
  cancelTurn(): Promise<void> {
    return this.#command((chat, sessionId) => chat.cancel(sessionId));
  }

  answerQuestion(answer: Parameters<SessionTransport['answerQuestion']>[1]): Promise<void> {
    return this.#command((chat, sessionId) => chat.answerQuestion(sessionId, answer));
  }

  async #load(ref: SessionRef, signal: AbortSignal): Promise<void> {
    this.#bus.emit('loading_session', ref.sessionId);
    let current = ref;
    try {
      for (let attempt = 1; ; attempt++) {
        this.#isInvalidated = false;
        try {
          await this.#tryLoad(current, signal);
          return;
        } catch (error) {
          if (isSessionGone(error)) this.#getCache(current)?.clearSession(current.sessionId);
          const isOutdated = error instanceof DesktopJoinError || this.#isInvalidated;
          if (signal.aborted || !current.deviceId || !isOutdated || attempt === maxLoadAttempts)
            throw error;
          this.#getCache(current)?.clearSession(current.sessionId);
          current = withoutEventStream(current);
        }
      }
    } catch (error) {
      // After `disconnect`, the state belongs to whoever comes next.
      if (this.#session) await this.#leave();
      throw error;
    } finally {
      this.#bus.emit('loading_session', null);
    }
  }

  async #tryLoad(ref: SessionRef, signal: AbortSignal): Promise<void> {
    const context = this.getContext(ref.sourceId);
    const { chat } = context.transports;
    if (this.#context !== context) await this.#context?.transports.chat.leave();
    this.#context = context;
    this.#release();
    const session = new JoinedSession(ref, this.#createStatusTracker(ref.sourceId));
    this.#session = session;
    this.#phase = 'joining';
    // Meanwhile the history arrives.
    chat.connect().catch(() => {});
    this.#restore(session);
    await this.#readHistory(context, session, signal);
    await untilAborted(chat.connect(), signal);
    const binding = await this.#join(context, session, signal);
    this.#isJoined = true;
    this.#bus.emit('session_joined', ref);
    binding.start();
  }

  #createStatusTracker(sourceId: string): StatusTracker {
    const { defaultSourceId, sessionTerminalStates, sessionStatusOrder } = this.options;
    const { initialSessionStatus, initialStatusInfo } = this.options;
    if (sourceId !== defaultSourceId) return new StatusTracker();
    return new StatusTracker(sessionTerminalStates, sessionStatusOrder, {
      status: initialSessionStatus ?? null,
      detail: initialStatusInfo ?? null,
    });
  }

  #getCache({ sourceId, deviceId }: SessionRef): SessionCache | undefined {
    const { cache } = this.options;
    return cache && scopeSessionCache(cache, [sourceId, deviceId ?? null]);
  }

  /** Begins with the events that were known when the session was left. */
  #restore(session: JoinedSession): void {
    const { ref } = session;
    const entry = this.#getCache(ref)?.getEntry(ref.sessionId);
    if (!entry) return;
    const { eventStreamId } = entry.meta;
    if ((ref.eventStreamId ?? eventStreamId) !== eventStreamId) return;
    session.eventStreamId = eventStreamId;
    // What was live then is history now.
    const events = entry.events.map((event) => ({ ...event, source: 'http' as const }));
    this.#acceptBatch(session, events);
  }

  /** Forgets the current session, and keeps the events of a joined one for the next time. */
  #release(): void {
    const session = this.#isJoined ? this.#session : undefined;
    this.#session = undefined;
    this.#isJoined = false;
    if (!session?.eventStreamId || this.#isInvalidated) return;
    const { eventStreamId, events, ref } = session;
    this.#getCache(ref)?.putEvents({ sessionId: ref.sessionId, eventStreamId }, events);
  }

  async #readHistory(
    { transports }: SourceContext,
    session: JoinedSession,
    signal: AbortSignal,
  ): Promise<void> {
    const seen = new Set<string>();
    const { sessionId } = session.ref;
    let cursor = session.lastSeqId > 0 ? String(session.lastSeqId) : undefined;
    do {
      const page = await transports.session.getEvents(session.ref, { cursor, signal });
      signal.throwIfAborted();
      const events = page.events.flatMap(
        (payload) => normalizeEvent(payload, sessionId, 'http', this.options.log) ?? [],
      );
      this.#acceptBatch(session, events);
      cursor = page.next_cursor ?? undefined;
      if (cursor !== undefined && (seen.has(cursor) || seen.size === maxPages))
        throw new Error('History pagination returned an invalid/non-progressing cursor');
      if (cursor !== undefined) seen.add(cursor);
    } while (cursor !== undefined);
  }

  #acceptBatch(session: JoinedSession, events: readonly CloudSessionEvent[]): void {
    let batch: CloudSessionEvent[] = [];
    for (const event of events) {
      const superseded = this.#accept(session, event);
      if (!superseded) continue;
      if (superseded.length > 0)
        batch = batch.filter(({ eventId }) => !superseded.includes(eventId));
      batch.push(event);
    }
    if (batch.length > 0) this.#bus.emit('event:batch', batch);
    this.#reportStatus(session);
  }

  /** Returns the ids of the replaced events, or undefined for a duplicate. */
  #accept(session: JoinedSession, event: CloudSessionEvent): string[] | undefined {
    const superseded = session.accept(event);
    if (!superseded) return undefined;
    if (superseded.length > 0) this.#bus.emit('event:superseded', superseded);
    this.#bus.emit('event', event);
    return superseded;
  }

  #reportStatus(session: JoinedSession): void {
    if (session.followStatus()) this.#bus.emit('session_status', session.status.current);
  }

  async #join(
    { transports }: SourceContext,
    session: JoinedSession,
    signal: AbortSignal,
  ): Promise<SessionBinding> {
    const { deviceId, sessionId } = session.ref;
    const { lastSeqId: afterSeqId, eventStreamId } = session;
    const { answer, binding } = await transports.chat.join(
      { sessionId, afterSeqId, deviceId, eventStreamId },
      (payload) => {
        // The session may have been left while its events were on their way.
        if (this.#session !== session) return;
        const event = normalizeEvent(payload, sessionId, 'ws_live', this.options.log);
        if (event && this.#accept(session, event)) this.#reportStatus(session);
      },
      signal,
    );
    const target = deviceId === undefined ? undefined : { ...session.ref, deviceId };
    session.desktop = parseDesktopJoinAck(target, answer);
    const outdated = session.continueFrom(answer);
    if (outdated.length > 0) this.#bus.emit('event:superseded', outdated);
    this.#phase = 'live';
    return binding;
  }

  /** Continues the session where the last connection has ended. */
  async #rejoin(context: SourceContext, session: JoinedSession): Promise<void> {
    const { log } = this.options;
    try {
      const binding = await this.#operations.run('rejoin', (signal) =>
        this.#join(context, session, signal),
      );
      binding.start();
    } catch (error) {
      if (this.#session !== session || this.#operations.isRunning) return;
      log.warn('Failed to join a session again', { error: errorMessage(error) });
      const { chat } = context.transports;
      if (isSessionGone(error)) {
        this.#endSession('disconnected');
        this.#getCache(session.ref)?.clearSession(session.ref.sessionId);
      } else if (error instanceof DesktopJoinError)
        await this.loadSession(withoutEventStream(session.ref)).catch(() => {});
      // The next connection tries again.
      else if (chat.isOpen) chat.reconnect();
    }
  }

  protected override onTransportEvent(context: SourceContext, event: TransportEvent): void {
    if (context !== this.#context) return;
    if (event.type === 'connection_state') this.#followConnection(context, event.data);
    if (event.type === 'history_invalidated') {
      context.revision += 1;
      const ref = this.#session?.ref;
      if (ref?.sessionId === event.data.sessionId) {
        this.#isInvalidated = true;
        this.#getCache(ref)?.clearSession(ref.sessionId);
      }
    }
    this.#bus.emit(event.type, event.data as never);
  }

  #followConnection(context: SourceContext, state: ConnectionState): void {
    if (!this.#session) this.#phase = idlePhases[state];
    const session = this.#isJoined ? this.#session : undefined;
    if (!session) return;
    if (state === 'disconnected') this.#endSession('disconnected');
    else if (state !== 'connected') this.#phase = 'joining';
    // An operation that is running joins or leaves by itself.
    else if (!this.#operations.isRunning) void this.#rejoin(context, session);
  }

  async #leave(): Promise<void> {
    const chat = this.#context?.transports.chat;
    this.#endSession('left');
    await chat?.leave();
  }

  #endSession(reason: SessionManagerEvents['session_ended']['reason']): void {
    const sessionId = this.currentSessionId;
    this.#release();
    this.#phase = this.#context?.transports.chat.isOpen ? 'connected' : 'idle';
    if (sessionId !== null) this.#bus.emit('session_ended', { sessionId, reason });
  }

  async #command<Result>(
    send: (chat: SessionTransport, sessionId: string) => Promise<Result>,
  ): Promise<Result> {
    const { currentSessionId: sessionId } = this;
    if (sessionId === null || !this.#context) throw new Error('No session is joined');
    return send(this.#context.transports.chat, sessionId);
  }
}

function isSessionGone(error: unknown): boolean {
  if (error instanceof ApiHttpError) return error.status === 404;
  const gone: SessionErrorCode = 'SESSION_NOT_FOUND';
  return error instanceof RpcError && isRecord(error.data) && error.data.code === gone;
}
