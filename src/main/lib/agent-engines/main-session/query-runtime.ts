import { setImmediate } from 'node:timers/promises';
import type { PromptMessage, QueryOptions } from '#platform/agent-sdk/options.ts';
import type { Query, query } from '#platform/agent-sdk/query.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { SessionRoute } from '../session-routes/session-model-route-service.ts';
import { BackgroundTasks } from './background-tasks.ts';
import { toModelSettings } from './model-settings.ts';
import { addSystemRemindersToUserMessage } from './reminders.ts';
import {
  RuntimeTurn,
  type TurnListener,
  type TurnOutcome,
  type TurnRequest,
} from './runtime-turn.ts';
import type { SteeringOutcome } from './steering-commands.ts';

export interface RuntimeEvents {
  onTurnEnd?: (turn: { hostTurnId: string; outcome: TurnOutcome }) => void;
  /** The agent began to answer without being asked. `takePassiveTurn` makes a turn of it. */
  onPassiveTurnStarted?: () => void;
  onBackgroundTasksChanged?: () => void;
  /** Nothing of the agent runs any more. */
  onClose?: () => void;
}

interface QueryRuntimeOptions extends RuntimeEvents {
  subChatId: string;
  identityScope: LocalIdentityScope;
  model: SessionRoute;
  query: typeof query;
  queryOptions: Omit<QueryOptions, 'model' | 'onModelRetry'>;
  log: CategoryLogger;
}

const interruptDeadline = 5000;

/**
 * The agent of one conversation, which stays ready between the turns. There is one turn at a time: submit
 * it, read its `output` to the end, then complete it.
 */
export class QueryRuntime {
  readonly subChatId: string;
  readonly sessionId: string;
  readonly identityScope: LocalIdentityScope;
  readonly cwd: string;
  /** The gateway through which it reaches the models. */
  readonly gatewayOrigin: string;
  /** Read when a turn begins. */
  model: SessionRoute;
  /** What the agent has at hand, also if others were installed since. */
  skillNames: readonly string[] = [];
  readonly #events: RuntimeEvents;
  readonly #log: CategoryLogger;
  readonly #prompt = new AsyncInputQueue<PromptMessage>();
  readonly #query: Query;
  readonly #backgroundTasks = new BackgroundTasks();
  readonly #pendingReminders: string[] = [];
  #currentTurn: RuntimeTurn | undefined;
  /** Hears what comes between the turns. */
  #lastListener: TurnListener | undefined;
  /** What the agent says unasked, until somebody makes a turn of it or the next turn takes it along. */
  #passiveMessages: SdkMessage[] | undefined;
  /** Of the run that the agent is at: whether somebody wrote to it. Known from its first model request on. */
  #isRunPassive: boolean | undefined;
  /** The agent did not stop when it was told to. It says nothing that anybody wants until it does. */
  #isAbandoned = false;
  #closing: Promise<void> | undefined;

  constructor(options: QueryRuntimeOptions) {
    const { queryOptions, subChatId, identityScope, log } = options;
    this.subChatId = subChatId;
    this.sessionId = queryOptions.sessionId;
    this.identityScope = identityScope;
    this.cwd = queryOptions.cwd;
    this.gatewayOrigin = queryOptions.transport.baseUrl;
    this.model = options.model;
    this.#events = options;
    this.#log = log;
    this.#query = options.query({
      prompt: this.#prompt,
      options: {
        ...queryOptions,
        model: () => toModelSettings(this.model),
        auth: async (request) => {
          this.#noteModelRequest(request.turnId);
          return (await queryOptions.auth?.(request)) ?? {};
        },
        onModelRetry: (retry) => this.#currentTurn?.listener.onModelRetry?.(retry),
      },
    });
    void this.#readMessages();
  }

  /** Settles when the agent is ready, or fails with why it cannot be. */
  async initialize(): Promise<void> {
    this.skillNames = (await this.#query.initializationResult()).skills;
  }

  get isClosed(): boolean {
    return this.#closing !== undefined;
  }

  /** Whether it may get the next turn, or has to make way for another one. */
  get isReusable(): boolean {
    return !this.isClosed && !this.#isAbandoned;
  }

  get hasRunningTurn(): boolean {
    const isAsked = this.#currentTurn?.resultReceived === false;
    return isAsked || this.#isAbandoned || this.#isRunPassive === true;
  }

  get hasBackgroundTasks(): boolean {
    return !this.#backgroundTasks.isEmpty;
  }

  get hasCurrentTurnObservedProtocol(): boolean {
    return this.#currentTurn?.hasObservedProtocol ?? false;
  }

  submitTurn(request: TurnRequest): RuntimeTurn {
    assertLocalIdentityScope(this.identityScope);
    if (this.isClosed) throw new Error('QueryRuntime is closed');
    if (this.#currentTurn?.resultReceived === false || this.#isAbandoned) {
      throw new Error('QueryRuntime already has a running turn');
    }
    const reminders = this.#pendingReminders.splice(0);
    const message = addSystemRemindersToUserMessage(request.message, reminders);
    const turn = this.#openTurn(new RuntimeTurn(request));
    this.#prompt.push({ ...message, request_set_id: request.hostTurnId });
    return turn;
  }

  /** Undefined when the next turn has already taken along what the agent said. */
  takePassiveTurn(listener: TurnListener): RuntimeTurn | undefined {
    assertLocalIdentityScope(this.identityScope);
    if (this.isClosed || !this.#passiveMessages) return undefined;
    return this.#openTurn(new RuntimeTurn(listener, { isPassive: true }));
  }

  completeTurn(turn: RuntimeTurn): void {
    turn.steering.settle('turn_ended_unhandled');
    turn.output.close();
    this.#endTurn(turn, turn.isInterrupted ? 'interrupted' : 'completed');
  }

  /** True once the agent and everything it had started for the turn have stopped. */
  async interruptTurn(): Promise<boolean> {
    const turn = this.#currentTurn;
    if (this.isClosed || !turn) return false;
    turn.isInterrupted = true;
    try {
      await withDeadline(interruptDeadline, () => this.#query.interrupt(), { what: 'Interrupt' });
      // The result is still on its way to us.
      await setImmediate();
      this.#log.info('Query runtime turn interrupted', this.#facts());
      return true;
    } catch (error) {
      this.#isAbandoned = !turn.resultReceived;
      const facts = this.#facts({ error: errorMessage(error) });
      this.#log.warn('Query runtime turn interrupt failed', facts);
      return false;
    } finally {
      turn.steering.settle('steer_cancelled');
      turn.output.close();
      this.#endTurn(turn, 'interrupted');
    }
  }

  /** Sends a message into the running turn. False when there is none to take it. */
  steerTurn(hostTurnId: string, message: PromptMessage, outcome: SteeringOutcome): boolean {
    assertLocalIdentityScope(this.identityScope);
    const turn = this.#currentTurn;
    const { uuid } = message;
    const isOpen = turn?.hostTurnId === hostTurnId && !turn.resultReceived && !turn.isInterrupted;
    if (!isOpen || this.isClosed || uuid === undefined) return false;
    turn.steering.add(uuid, outcome);
    this.#prompt.push({ ...message, steering: true });
    return true;
  }

  /** Back to before that message, as if it had never been sent. */
  async rewindUserTurn(userMessageId: string): Promise<void> {
    if (this.isClosed || this.hasRunningTurn) throw new CodedError('TURN_REPLAY_BUSY');
    const answer = await this.#query.rewind(userMessageId, { scope: 'conversation' });
    const { status, error, targetUserMessageId } = answer;
    if (status !== 'success' || targetUserMessageId !== userMessageId) {
      throw new Error(`TURN_REPLAY_UNAVAILABLE: ${error ?? status}`);
    }
    this.#passiveMessages = undefined;
    this.#pendingReminders.length = 0;
    if (this.#currentTurn) this.#endTurn(this.#currentTurn, 'rewound');
    this.#lastListener = undefined;
  }

  /** Reaches the agent in front of the next message. */
  addReminder(text: string): void {
    this.#pendingReminders.push(text);
  }

  getContextUsage(): ReturnType<Query['getContextUsage']> {
    return this.#query.getContextUsage();
  }

  addDirectories(paths: string[]): ReturnType<Query['addDirectories']> {
    return this.#query.addDirectories(paths);
  }

  async reloadPlugins(): Promise<void> {
    this.skillNames = (await this.#query.reloadPlugins()).skills;
  }

  /** Resolves when nothing of the agent runs any more. */
  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    await this.#query.close();
    this.#events.onClose?.();
  }

  async #readMessages(): Promise<void> {
    try {
      for await (const message of this.#query) this.#receive(message);
    } catch (error) {
      this.#log.warn('Query runtime broke down', this.#facts({ error: errorMessage(error) }));
      this.#currentTurn?.output.fail(error);
    }
    this.#currentTurn?.steering.settle('turn_ended_unhandled');
    this.#currentTurn?.output.close();
    await this.close();
  }

  #receive(message: SdkMessage): void {
    if (message.type === 'command_lifecycle') {
      this.#currentTurn?.steering.report(message);
      return;
    }
    if (this.#backgroundTasks.observe(message)) this.#events.onBackgroundTasksChanged?.();
    const isResult = message.type === 'result';
    const isPassive = this.#isRunPassive === true;
    if (isResult) this.#isRunPassive = undefined;

    const turn = this.#currentTurn;
    if (this.#isAbandoned) {
      if (isResult && !isPassive) this.#isAbandoned = false;
    } else if (turn?.resultReceived === false) {
      // What the agent began before it was asked belongs to the answer, but does not end it.
      if (!isResult || isPassive === turn.isPassive) turn.receive(message);
    } else if (isPassive) {
      this.#passiveMessages?.push(message);
    } else {
      this.#dispatchSessionEvent(message);
    }
  }

  /** Only the first request of a run tells: those of sub-agents name no turn either. */
  #noteModelRequest(turnId: string | undefined): void {
    if (this.#isRunPassive !== undefined) return;
    this.#isRunPassive = turnId === undefined;
    if (!this.#isRunPassive || this.#currentTurn?.resultReceived === false) return;
    // Runs that nobody has taken yet become one turn, and so have one result.
    const earlier = this.#passiveMessages ?? [];
    this.#passiveMessages = earlier.filter(({ type }) => type !== 'result');
    this.#events.onPassiveTurnStarted?.();
  }

  #openTurn(turn: RuntimeTurn): RuntimeTurn {
    if (this.#currentTurn) this.completeTurn(this.#currentTurn);
    this.#currentTurn = turn;
    this.#lastListener = undefined;
    const earlier = this.#passiveMessages ?? [];
    this.#passiveMessages = undefined;
    for (const message of earlier) {
      if (turn.isPassive || message.type !== 'result') turn.receive(message);
    }
    return turn;
  }

  #endTurn(turn: RuntimeTurn, outcome: TurnOutcome): void {
    if (this.#currentTurn !== turn) return;
    this.#currentTurn = undefined;
    if (outcome === 'completed') this.#lastListener = turn.listener;
    this.#events.onTurnEnd?.({ hostTurnId: turn.hostTurnId, outcome });
  }

  #dispatchSessionEvent(message: SdkMessage): void {
    try {
      this.#lastListener?.onSessionEvent?.(message);
    } catch (error) {
      const facts = this.#facts({ error: errorMessage(error) });
      this.#log.error('Main session event handler failed', facts);
    }
  }

  #facts(more: Record<string, unknown> = {}): Record<string, unknown> {
    return { subChat: this.subChatId.slice(-8), ...more };
  }
}
