import { randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { PromptMessage, QueryOptions } from '#platform/agent-sdk/options.ts';
import type { Query, query } from '#platform/agent-sdk/query.ts';
import type { BackgroundTasks as DetachedTasks } from '#platform/agent-sdk/tools/background-tasks.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { type BoundLogger, conversationLogger } from '#shared/bound-logger.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';
import { getRawEngineMessageLog } from '../diagnostics/raw-message-log.ts';
import { withTracedServer } from '../model-gateway/request-traces.ts';
import type { SessionRoute } from '../session-routes/session-model-route-service.ts';
import { BackgroundTasks } from './background-tasks.ts';
import { toModelSettings } from './model-settings.ts';
import { PassiveRuns } from './passive-runs.ts';
import { addSystemRemindersToUserMessage } from './reminders.ts';
import {
  RuntimeTurn,
  type TurnListener,
  type TurnOutcome,
  type TurnRequest,
} from './runtime-turn.ts';
import type { SteeringOutcome } from './steering-commands.ts';
import {
  emitStreamEvent,
  failureFromStreamError,
  type StreamLifecycleRecorder,
  type StreamPhase,
} from './stream-lifecycle.ts';
import { RuntimeToolCallContext, RuntimeToolCallIdentity } from './tool-calls.ts';

export interface RuntimeEvents {
  onTurnEnd?: (turn: { hostTurnId: string; outcome: TurnOutcome }) => void;
  /** Called when the agent starts a run by itself. `takePassiveTurn` turns that run into a turn. */
  onPassiveTurnStarted?: () => void;
  onBackgroundTasksChanged?: () => void;
  /** Called once the agent and all its child processes have stopped. */
  onClose?: () => void;
}

interface QueryRuntimeOptions extends RuntimeEvents {
  subChatId: string;
  identityScope: LocalIdentityScope;
  model: SessionRoute;
  query: typeof query;
  queryOptions: Omit<QueryOptions, 'model' | 'onModelRequest' | 'onModelRetry' | 'claimSteering'>;
  recordStream: StreamLifecycleRecorder;
  log: CategoryLogger;
}

type SessionEventHandler = NonNullable<TurnListener['onSessionEvent']>;

type RuntimeState =
  /** `lastHandler` belongs to the last completed turn and receives the messages between turns. */
  | { kind: 'idle'; turn?: undefined; lastHandler?: SessionEventHandler }
  | { kind: 'turn'; turn: RuntimeTurn }
  /** An interrupt failed. Messages are dropped until the interrupted run sends its result. */
  | { kind: 'discarding'; turn?: RuntimeTurn }
  | { kind: 'closed'; turn?: RuntimeTurn; stopped: Promise<void> };

type DirectoryAddResult = Awaited<ReturnType<Query['addDirectories']>>;

const interruptTimeoutMs = 5000;

/**
 * Wraps the long-lived SDK query of one conversation. It runs one turn at a time: submit the turn, read its
 * `output` to the end, then complete it.
 */
export class QueryRuntime {
  readonly subChatId: string;
  readonly sessionId: string;
  /** Tells this runtime from earlier and later ones of the same session. */
  readonly epochId: string = randomUUID();
  readonly identityScope: LocalIdentityScope;
  readonly cwd: string;
  readonly gatewayOrigin: string;
  readonly log: BoundLogger;
  readonly toolCallIdentity = new RuntimeToolCallIdentity();
  /** A change takes effect with the next turn. */
  model: SessionRoute;
  /** The skills that the agent has loaded. Skills installed since then are missing until a plugin reload. */
  skillNames: readonly string[] = [];
  pluginNames: readonly string[] = [];
  /** The background task that ended last, which is what a passive run reacts to. */
  lastFinishedTaskId: string | undefined;
  readonly #options: QueryRuntimeOptions;
  readonly #prompt = new AsyncInputQueue<PromptMessage>();
  readonly #query: Query;
  readonly #backgroundTasks = new BackgroundTasks();
  readonly #passiveRuns = new PassiveRuns();
  readonly #pendingReminders: string[] = [];
  #toolCalls = new RuntimeToolCallContext();
  #state: RuntimeState = { kind: 'idle' };

  constructor(options: QueryRuntimeOptions) {
    const { queryOptions, subChatId } = options;
    this.subChatId = subChatId;
    this.sessionId = queryOptions.sessionId;
    this.identityScope = options.identityScope;
    this.cwd = queryOptions.cwd;
    this.gatewayOrigin = queryOptions.transport.baseUrl;
    this.model = options.model;
    this.log = conversationLogger(options.log, subChatId);
    this.#options = options;
    this.#query = options.query({
      prompt: this.#prompt,
      options: {
        ...queryOptions,
        model: () => withTracedServer(toModelSettings(this.model), subChatId),
        onModelRequest: ({ turnId }) => this.#noteModelRequest(turnId),
        onModelRetry: (retry) => this.#state.turn?.listener.onModelRetry?.(retry),
        claimSteering: async (uuid) => (await this.#state.turn?.steering.claim(uuid)) ?? false,
      },
    });
    void this.#readMessages();
  }

  /** Resolves when the agent can take turns. Rejects if the session cannot be opened. */
  async initialize(): Promise<void> {
    const { skills, plugins } = await this.#query.initializationResult();
    this.skillNames = skills;
    this.pluginNames = plugins;
  }

  get isClosed(): boolean {
    return this.#state.kind === 'closed';
  }

  get isReusable(): boolean {
    return this.#state.kind === 'idle' || this.#state.kind === 'turn';
  }

  get isRewindReady(): boolean {
    return !this.isClosed && !this.hasRunningTurn;
  }

  get hasRunningTurn(): boolean {
    return this.#isAwaitingResult || this.#passiveRuns.isRunning;
  }

  get hasBackgroundTasks(): boolean {
    return !this.#backgroundTasks.isEmpty;
  }

  get hasPassiveOutput(): boolean {
    return !this.isClosed && this.#passiveRuns.hasOutput;
  }

  get #isAwaitingResult(): boolean {
    return this.#state.kind === 'discarding' || this.#state.turn?.resultReceived === false;
  }

  submitTurn(request: TurnRequest): RuntimeTurn {
    assertLocalIdentityScope(this.identityScope);
    if (this.isClosed) throw new Error('QueryRuntime is closed');
    if (this.#isAwaitingResult) throw new Error('QueryRuntime already has a running turn');
    const reminders = this.#pendingReminders.splice(0);
    const message = addSystemRemindersToUserMessage(request.message, reminders);
    const turn = this.#openTurn(new RuntimeTurn(request));
    this.#logRaw(message);
    this.#prompt.push({ ...message, request_set_id: request.hostTurnId });
    return turn;
  }

  /** Opens a turn for the output of a passive run. Returns undefined if another turn has taken that output. */
  takePassiveTurn(listener: TurnListener): RuntimeTurn | undefined {
    assertLocalIdentityScope(this.identityScope);
    if (!this.hasPassiveOutput || !this.isReusable) return undefined;
    return this.#openTurn(new RuntimeTurn(listener, { isPassive: true }));
  }

  completeTurn(turn: RuntimeTurn): void {
    turn.close('turn_ended_unhandled');
    this.#endTurn(turn, turn.isInterrupted ? 'interrupted' : 'completed');
  }

  /** Returns true once the agent and the turn's child processes have stopped. */
  async interruptTurn(): Promise<boolean> {
    const { turn } = this.#state;
    if (this.isClosed || !turn) return false;
    turn.isInterrupted = true;
    try {
      await withDeadline(interruptTimeoutMs, () => this.#query.interrupt(), { what: 'Interrupt' });
      // The result message is queued but has not been read yet.
      await setImmediate();
      this.log.info('Query runtime turn interrupted');
      return true;
    } catch (error) {
      if (!turn.resultReceived && !this.isClosed) {
        this.#state = { kind: 'discarding', turn: this.#state.turn };
      }
      this.log.warn('Query runtime turn interrupt failed', {
        error: errorMessage(error),
        runningTools: this.#toolCalls.runningTools,
      });
      return false;
    } finally {
      this.#toolCalls = new RuntimeToolCallContext();
      turn.close('steer_cancelled');
      this.#endTurn(turn, 'interrupted');
    }
  }

  /** Sends a message into the running turn. Returns false if that turn no longer accepts messages. */
  steerTurn(hostTurnId: string, message: PromptMessage, outcome: SteeringOutcome): boolean {
    assertLocalIdentityScope(this.identityScope);
    const { turn } = this.#state;
    const { uuid } = message;
    const isOpen = turn?.hostTurnId === hostTurnId && !turn.resultReceived && !turn.isInterrupted;
    if (!isOpen || this.isClosed || uuid === undefined) return false;
    turn.steering.add(uuid, outcome);
    this.#logRaw(message);
    this.#prompt.push({ ...message, steering: true });
    return true;
  }

  /** Removes the user message and everything after it from the transcript, and drops pending reminders. */
  async rewindUserTurn(userMessageId: string): Promise<{ historyEmpty: boolean }> {
    if (!this.isRewindReady) throw new CodedError('TURN_REPLAY_BUSY');
    const result = await this.#query.rewind(userMessageId, { scope: 'conversation' });
    if (result.status !== 'success' || result.targetUserMessageId !== userMessageId) {
      const message = `TURN_REPLAY_UNAVAILABLE: ${result.error ?? result.status}`;
      throw new CodedError('TURN_REPLAY_UNAVAILABLE', { message });
    }
    this.#passiveRuns.takeOutput();
    this.#pendingReminders.length = 0;
    this.#toolCalls = new RuntimeToolCallContext();
    if (this.#state.turn) this.#endTurn(this.#state.turn, 'rewound');
    if (this.#state.kind === 'idle') this.#state = { kind: 'idle' };
    return { historyEmpty: result.retainedLeafId === null };
  }

  /** Queues a system reminder for the next user message. */
  addReminder(text: string): void {
    this.#pendingReminders.push(text);
  }

  getContextUsage(): ReturnType<Query['getContextUsage']> {
    return this.#query.getContextUsage();
  }

  /** Returns null if the runtime is closed or the request has failed. */
  async addDirectories(paths: string[]): Promise<DirectoryAddResult | null> {
    assertLocalIdentityScope(this.identityScope);
    if (this.isClosed) return null;
    try {
      const result = await this.#query.addDirectories(paths);
      this.log.info('Main session directories added', {
        requested: paths.length,
        added: result.added.length,
        failed: result.failed.length,
      });
      return result;
    } catch (error) {
      this.log.warn('Main session directories add failed', { error: errorMessage(error) });
      return null;
    }
  }

  /** The change that calls for it may have come from outside of any operation of the identity. */
  async reloadPlugins(): Promise<void> {
    const { skills, plugins, commands, agents, mcpServers, error_count } =
      await runWithChatIdentityScope(this.identityScope, () => this.#query.reloadPlugins());
    this.skillNames = skills;
    this.pluginNames = plugins;
    const lists = Object.entries({ skills, plugins, commands, agents, mcpServers });
    const counts = Object.fromEntries(lists.map(([name, list]) => [name, list.length]));
    this.log.info('Main session plugins reloaded', { ...counts, errors: error_count });
  }

  /** Continues the background tasks of an earlier runtime. */
  takeOverTasks(tasks: DetachedTasks): void {
    this.#query.takeOverTasks(tasks);
  }

  /** Closes the runtime, but lets its background tasks go on until another one takes them over. */
  async release(): Promise<DetachedTasks> {
    const tasks = this.#query.detachTasks();
    await this.close();
    return tasks;
  }

  /** Resolves once the agent and all its child processes have stopped. */
  close(): Promise<void> {
    if (this.#state.kind === 'closed') return this.#state.stopped;
    const stopped = this.#query.close().then(() => this.#options.onClose?.());
    this.#state = { kind: 'closed', turn: this.#state.turn, stopped };
    return stopped;
  }

  async #readMessages(): Promise<void> {
    try {
      for await (const message of this.#query) this.#receive(message);
    } catch (error) {
      this.log.warn('Failed to read from the query runtime', { error: errorMessage(error) });
      this.#state.turn?.fail(error);
    }
    this.#state.turn?.close('turn_ended_unhandled');
    await this.close();
  }

  /** Leaves out stream events: the complete message follows, and a secret split across them could not be redacted. */
  #logRaw(message: SdkMessage): void {
    if (message.type === 'stream_event') return;
    void getRawEngineMessageLog().logRawClaudeMessage(this.sessionId, message);
  }

  #receive(message: SdkMessage): void {
    this.#logRaw(message);
    const state = this.#state;
    if (message.type === 'command_lifecycle') {
      // The interrupt itself settles the messages that the agent has not read.
      const isUnread = state.turn?.isInterrupted && message.state === 'cancelled';
      if (!isUnread) state.turn?.steering.report(message);
      return;
    }
    this.#observeBackgroundTasks(message);
    const isResult = message.type === 'result';
    const isPassive = this.#passiveRuns.isRunning;
    if (isResult) this.#passiveRuns.noteResult();

    if (state.kind === 'discarding') {
      if (isResult && !isPassive) {
        this.#state = { kind: 'idle' };
        this.toolCallIdentity.endTurn();
      }
    } else if (state.turn?.resultReceived === false) {
      this.#toolCalls.observe(message);
      // A passive run that was under way at submission adds to the answer, but its result does not end the turn.
      if (!isResult || isPassive === state.turn.isPassive) state.turn.receive(message);
      if (state.turn.resultReceived) this.toolCallIdentity.endTurn();
    } else if (isPassive) {
      this.#passiveRuns.buffer(message);
    } else if (state.kind === 'idle') {
      this.#dispatchSessionEvent(state.lastHandler, message);
    }
  }

  #observeBackgroundTasks(message: SdkMessage): void {
    if (!this.#backgroundTasks.observe(message)) return;
    if (message.type === 'system' && message.subtype === 'task_notification') {
      this.lastFinishedTaskId = message.task_id;
    }
    this.#options.onBackgroundTasksChanged?.();
  }

  #noteModelRequest(turnId: string | undefined): void {
    const isPassive = this.#passiveRuns.noteModelRequest(turnId);
    if (!isPassive || this.#state.turn?.resultReceived === false) return;
    this.#passiveRuns.startBuffering();
    this.#options.onPassiveTurnStarted?.();
  }

  #openTurn(turn: RuntimeTurn): RuntimeTurn {
    if (this.#state.turn) this.completeTurn(this.#state.turn);
    this.#state = { kind: 'turn', turn };
    this.toolCallIdentity.startTurn(turn.hostTurnId);
    this.#recordStream(turn, 'started');
    for (const message of this.#passiveRuns.takeOutput()) {
      if (turn.isPassive || message.type !== 'result') turn.receive(message);
    }
    if (turn.resultReceived) this.toolCallIdentity.endTurn();
    return turn;
  }

  #endTurn(turn: RuntimeTurn, outcome: TurnOutcome): void {
    const state = this.#state;
    if (state.turn !== turn) return;
    const isCompleted = outcome === 'completed';
    this.#state =
      state.kind === 'turn'
        ? { kind: 'idle', lastHandler: isCompleted ? turn.listener.onSessionEvent : undefined }
        : { ...state, turn: undefined };
    // A runtime that is closing, or discards its run, may still make tool calls.
    if (state.kind === 'turn') this.toolCallIdentity.endTurn();
    this.#recordStream(turn, turn.failure ? 'failed' : isCompleted ? 'completed' : 'interrupted');
    this.#options.onTurnEnd?.({ hostTurnId: turn.hostTurnId, outcome });
  }

  #recordStream({ hostTurnId, stream, failure }: RuntimeTurn, phase: StreamPhase): void {
    const context = { sessionId: this.sessionId, subChatId: this.subChatId, runId: hostTurnId };
    const described = failure && failureFromStreamError(failure.error);
    emitStreamEvent(this.#options.recordStream, context, stream, phase, described);
  }

  #dispatchSessionEvent(handle: SessionEventHandler | undefined, message: SdkMessage): void {
    try {
      if (handle) handle(message);
      else this.log.debug('Dropping SDK session event without handler', { type: message.type });
    } catch (error) {
      this.log.error('Main session event handler failed', { error: errorMessage(error) });
    }
  }
}
