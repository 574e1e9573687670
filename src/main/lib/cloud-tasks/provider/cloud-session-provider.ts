import { waitAtMost, withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { cloudAnswersSchema } from '#shared/cloud-tasks/cloud-records.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type * as z from 'zod';
import type { DesktopTarget } from '../connection/session-target.ts';
import type { CloudEvent } from '../records/decode-records.ts';
import type { OpenInteraction } from '../records/project-records.ts';
import { AgentEventFeed, type AgentEventListener } from './agent-events.ts';
import type { WaitingMessage } from './cloud-attempt.ts';
import type { CloudOccupancy } from './cloud-attempts.ts';
import {
  classifyCloudProviderError,
  CloudProviderError,
  type CloudProviderErrorCode,
} from './provider-error.ts';
import {
  type ConfirmationDecision,
  type SessionAnswer,
  toConfirmationAnswer,
  toQuestionAnswer,
} from './session-answers.ts';
import {
  type CloudBinding,
  type CloudViewSnapshot,
  computeCloudViewSnapshot,
} from './view-snapshot.ts';

/** Follows one session. Its events come once and in the order of the log, also after a lost connection. */
export interface FollowedSession {
  readonly events: readonly CloudEvent[];
  readonly currentSessionId: string | null;
  /** "live" while new events arrive. */
  readonly sessionPhase: string;
  loadSession(sessionId: string, target?: DesktopTarget): Promise<void>;
  cancelTurn(): Promise<void>;
  answerQuestion(answer: SessionAnswer): Promise<void>;
  on(channel: 'event', handler: (event: CloudEvent) => void): Dispose;
  on(channel: 'event:superseded', handler: (eventIds: readonly string[]) => void): Dispose;
  on(channel: 'connection_state', handler: () => void): Dispose;
  on(channel: 'session_joined', handler: () => void): Dispose;
  on(channel: 'session_ended', handler: (end: { reason: string }) => void): Dispose;
  dispose(): void;
}

interface ContextSnapshot {
  ready: boolean;
  scope: CloudScope;
}

export interface ProviderOptions {
  createSession: () => FollowedSession;
  /** Returns the computer on which the session runs, or undefined if it runs in the cloud. */
  findTarget?: (sessionId: string) => Promise<DesktopTarget | undefined>;
  context: {
    getScopeSnapshot(): ContextSnapshot;
    subscribeContext(listener: (snapshot: ContextSnapshot) => void): Dispose;
  };
  occupancy: (binding: CloudBinding) => CloudOccupancy;
  /** Returns the messages that the task does not have yet. */
  waiting: (binding: CloudBinding) => WaitingMessage[];
  log: CategoryLogger;
  /** The pauses before a session that failed to open is opened again. */
  retryDelays?: readonly number[];
  loadMs?: number;
  /** The pause in which changes are collected before they are published. */
  publishMs?: number;
}

export interface CloudSessionSnapshot {
  state: 'idle' | 'loading' | 'ready' | 'auth-required' | 'disconnected' | 'disposed';
  errorCode?: CloudProviderErrorCode;
  view: CloudViewSnapshot;
  /** What the user has sent and the task does not have yet. */
  waiting: WaitingMessage[];
}

const defaultLoadMs = 30_000;
const defaultRetryDelays = [1000, 3000, 10_000, 30_000];
/** Another attempt would fail in the same way. */
const finalErrors: readonly CloudProviderErrorCode[] = [
  'FORBIDDEN',
  'NOT_FOUND',
  'PROTOCOL_UNSUPPORTED',
  'DESKTOP_UPGRADE_REQUIRED',
  'STALE_CONTEXT',
];

/** Keeps the view of one cloud task current and passes on what the user answers. */
export class CloudSessionProvider {
  readonly binding: CloudBinding;
  readonly #options: ProviderOptions;
  readonly #changed = new Emitter<CloudSessionSnapshot>();
  /** What the session has been told and has not confirmed yet. */
  readonly #writes = new Set<Promise<void>>();
  /** The ids of the requests that have an answer. */
  readonly #responding = new Set<string>();
  readonly #agentEvents = new AgentEventFeed();
  readonly #unfollowContext: Dispose;
  #session: FollowedSession | undefined;
  #unfollowSession: Dispose[] = [];
  #events: readonly CloudEvent[] = [];
  #state: CloudSessionSnapshot['state'] = 'idle';
  #errorCode: CloudProviderErrorCode | undefined;
  #isRetired = false;
  #opening: Promise<CloudSessionSnapshot> | undefined;
  #retries = 0;
  #retryTimer: NodeJS.Timeout | undefined;
  #publishTimer: NodeJS.Timeout | undefined;
  #revision = 0;
  /** How long the last snapshot took. */
  #computeMs = 0;
  #snapshot: CloudSessionSnapshot | undefined;

  constructor(binding: CloudBinding, options: ProviderOptions) {
    this.binding = binding;
    this.#options = options;
    this.#unfollowContext = options.context.subscribeContext(({ ready, scope }) => {
      if (!sameCloudScope(scope, binding.scope)) this.dispose('STALE_CONTEXT');
      else if (ready && this.#state === 'auth-required') void this.open();
      else this.#change();
    });
  }

  getSnapshot(): CloudSessionSnapshot {
    if (!this.#snapshot) {
      const startedAt = performance.now();
      this.#snapshot = this.#compute();
      this.#computeMs = performance.now() - startedAt;
    }
    return this.#snapshot;
  }

  subscribe(listener: (snapshot: CloudSessionSnapshot) => void): Dispose {
    return this.#changed.on(listener);
  }

  /** Opens the session, unless it is open. Resolves with the snapshot also if that fails. */
  open(): Promise<CloudSessionSnapshot> {
    if (this.#state === 'ready' || this.#state === 'disposed' || this.#isRetired)
      return Promise.resolve(this.getSnapshot());
    this.#opening ??= this.#open().finally(() => {
      this.#opening = undefined;
    });
    return this.#opening;
  }

  /** Has the view computed again, because the state of a delivery has changed. */
  refresh(): void {
    this.#change();
  }

  /** Passes on the live events, without gaps, until the listener is closed. Throws unless the session is open. */
  subscribeAgentEvents(listener: AgentEventListener): Dispose {
    const { currentSessionId, sessionPhase } = this.#session ?? {};
    const isLive = sessionPhase === 'live' && currentSessionId === this.binding.taskId;
    if (this.#state !== 'ready' || !isLive) throw new CloudProviderError('CAPABILITY_UNAVAILABLE');
    return this.#agentEvents.add(listener);
  }

  /** Stops the running turn. */
  async stop(): Promise<void> {
    await this.#write((session) => session.cancelTurn());
  }

  /** Answers the questions, each named by its text. Without an answer to any of them, the user has declined. */
  async answerQuestion(
    questionKey: string,
    answers: z.infer<typeof cloudAnswersSchema>,
  ): Promise<void> {
    await this.#respond(toQuestionAnswer(this.#findInteraction(questionKey), answers));
  }

  /** Approves or refuses what the agent has asked for. */
  async respondConfirmation(
    confirmationKey: string,
    decision: ConfirmationDecision,
    isCurrent: () => boolean = () => true,
  ): Promise<void> {
    if (!isCurrent()) throw new CloudProviderError('STALE_CONTEXT');
    await this.#respond(toConfirmationAnswer(this.#findInteraction(confirmationKey), decision));
  }

  /**
   * Disposes the provider because the service has another address or policy by now. What the user has just answered may
   * still arrive.
   */
  retire(): void {
    if (this.#isRetired || this.#state === 'disposed') return;
    this.#isRetired = true;
    clearTimeout(this.#retryTimer);
    const code = 'CONFIG_INVALID';
    if (this.#writes.size === 0) return this.dispose(code);
    this.#set('disconnected', code);
    const { loadMs = defaultLoadMs } = this.#options;
    void waitAtMost(loadMs, Promise.allSettled(this.#writes)).then(() => this.dispose(code));
  }

  dispose(code: CloudProviderErrorCode = 'ABORTED'): void {
    if (this.#state === 'disposed') return;
    this.#unfollowContext();
    this.#close();
    clearTimeout(this.#retryTimer);
    this.#set('disposed', code);
    this.#publish();
  }

  async #open(): Promise<CloudSessionSnapshot> {
    const { createSession, findTarget, context, loadMs = defaultLoadMs } = this.#options;
    clearTimeout(this.#retryTimer);
    this.#close();
    if (!context.getScopeSnapshot().ready) {
      this.#set('auth-required', 'IDENTITY_NOT_READY');
      return this.getSnapshot();
    }
    this.#set('loading');
    const { taskId } = this.binding;
    let session: FollowedSession | undefined;
    try {
      session = createSession();
      this.#follow(session);
      const load = async (): Promise<void> =>
        session!.loadSession(taskId, await findTarget?.(taskId));
      await withDeadline(loadMs, load, { what: 'Opening a task' });
      if (this.#session === session) {
        this.#retries = 0;
        this.#set('ready');
      }
    } catch (error) {
      // After `dispose`, nobody waits for the session any more.
      if (session === this.#session) this.#fail(classifyCloudProviderError(error));
    }
    return this.getSnapshot();
  }

  #follow(session: FollowedSession): void {
    this.#session = session;
    const change = (): void => this.#change();
    this.#unfollowSession = [
      session.on('event', (event) => {
        this.#agentEvents.deliver(event);
        change();
      }),
      session.on('event:superseded', (eventIds) => {
        const { taskId: session_id } = this.binding;
        this.#agentEvents.deliver({ type: 'event_superseded', session_id, eventIds });
        change();
      }),
      session.on('connection_state', change),
      session.on('session_joined', change),
      session.on('session_ended', () => {
        if (this.#state === 'ready') this.#fail('NETWORK_UNAVAILABLE');
      }),
    ];
  }

  #close(): void {
    this.#readEvents();
    const session = this.#session;
    this.#session = undefined;
    this.#unfollowSession.forEach((unfollow) => unfollow());
    this.#unfollowSession = [];
    this.#agentEvents.end('SOURCE_UNAVAILABLE');
    session?.dispose();
  }

  #fail(code: CloudProviderErrorCode): void {
    const { log, retryDelays = defaultRetryDelays } = this.#options;
    log.warn('Failed to follow a cloud task', { code });
    this.#close();
    if (code === 'AUTH_REQUIRED' || code === 'IDENTITY_NOT_READY') {
      this.#set('auth-required', code);
      return;
    }
    const delay = finalErrors.includes(code) ? undefined : retryDelays[this.#retries++];
    this.#set(delay === undefined ? 'disconnected' : 'loading', code);
    // The next call of `open` starts from the beginning.
    if (delay === undefined) this.#retries = 0;
    else this.#retryTimer = setTimeout(() => void this.open(), delay).unref();
  }

  #set(state: CloudSessionSnapshot['state'], errorCode?: CloudProviderErrorCode): void {
    this.#state = state;
    this.#errorCode = errorCode;
    this.#change();
  }

  #change(): void {
    this.#snapshot = undefined;
    this.#revision += 1;
    const { publishMs = 50 } = this.#options;
    // A long session takes longer to read, and must leave time for everything else.
    const pause = Math.max(publishMs, this.#computeMs * 5);
    this.#publishTimer ??= setTimeout(() => this.#publish(), pause).unref();
  }

  #publish(): void {
    clearTimeout(this.#publishTimer);
    this.#publishTimer = undefined;
    this.#changed.emit(this.getSnapshot());
  }

  #compute(): CloudSessionSnapshot {
    const { context, occupancy, waiting } = this.#options;
    const state = this.#state;
    const phase = this.#session?.sessionPhase;
    const isOpen = state === 'ready';
    const isLost = isOpen && phase !== 'live';
    const view = computeCloudViewSnapshot({
      ...this.binding,
      stateRevision: this.#revision,
      events: this.#readEvents(),
      occupancy: occupancy(this.binding),
      identityReady: context.getScopeSnapshot().ready,
      connection:
        isLost || state === 'loading' ? 'connecting' : isOpen ? 'connected' : 'disconnected',
      sessionState: isOpen ? 'open' : state === 'loading' ? 'loading' : 'closed',
    });
    const submitting = view.facts.activeInteractions
      .filter(({ requestId }) => this.#responding.has(requestId))
      .map(({ interactionKey }) => interactionKey);
    for (const part of view.projection.messages.flatMap(({ parts }) => parts)) {
      const isAsked = part.type === 'question' || part.type === 'confirmation';
      if (isAsked && part.state === 'pending' && submitting.includes(part.partId))
        part.state = 'submitting';
    }
    const errorCode = this.#errorCode;
    return { state, ...(errorCode && { errorCode }), view, waiting: waiting(this.binding) };
  }

  /** Returns what was last read while the session is opened again. */
  #readEvents(): readonly CloudEvent[] {
    const events = this.#session?.events ?? [];
    if (events.length > 0) this.#events = [...events];
    return this.#events;
  }

  #requireSession(): FollowedSession {
    const session = this.#session;
    if (this.#state !== 'ready' || !session) throw new CloudProviderError('IDENTITY_NOT_READY');
    if (session.currentSessionId !== this.binding.taskId)
      throw new CloudProviderError('STALE_CONTEXT');
    return session;
  }

  #findInteraction(key: string): OpenInteraction {
    this.#requireSession();
    const { activeInteractions } = this.getSnapshot().view.facts;
    const interaction = activeInteractions.find(({ interactionKey }) => interactionKey === key);
    if (!interaction) throw new CloudProviderError('NOT_FOUND');
    return interaction;
  }

  async #respond(answer: SessionAnswer): Promise<void> {
    const { permissionRequestId: id } = answer;
    if (this.#responding.has(id)) throw new CloudProviderError('TASK_BUSY');
    this.#requireSession();
    // After a success, the request stays marked until the log closes it.
    this.#responding.add(id);
    this.#change();
    try {
      await this.#write((session) => session.answerQuestion(answer));
    } catch (error) {
      this.#responding.delete(id);
      this.#change();
      throw error;
    }
  }

  async #write(send: (session: FollowedSession) => Promise<void>): Promise<void> {
    const writing = send(this.#requireSession());
    this.#writes.add(writing);
    try {
      await writing;
    } catch (error) {
      throw new CloudProviderError(classifyCloudProviderError(error), error);
    } finally {
      this.#writes.delete(writing);
    }
  }
}
