import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { ContextUsage } from '#platform/agent-sdk/context-usage.ts';
import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { createEngineCleanupError } from '../failures/engine-failure-error.ts';
import type { SessionRoute } from '../session-routes/session-model-route-service.ts';
import { KeptRuntime } from './kept-runtime.ts';
import { type MainSessionStart, openRuntime, type RuntimeEnvironment } from './open-runtime.ts';
import type { QueryRuntime, RuntimeEvents } from './query-runtime.ts';
import { buildDirectoryAccessReminder, buildEnvironmentReminder } from './reminders.ts';
import type { SteeringOutcome } from './steering-commands.ts';

export type CloseReason =
  | 'user-cancel'
  | 'subchat-cleanup'
  | 'identity-switch'
  | 'idle'
  | 'shutdown';

/** "timed-out": it may still be at work. */
export type CloseStatus = 'not-needed' | 'closed' | 'timed-out';

interface MainSessionRuntimesOptions extends RuntimeEnvironment {
  language: () => string;
}

const closeDeadline = 10_000;

/** Keeps the agents of all conversations: one each, ready between the turns. */
export class MainSessionRuntimes {
  readonly #options: MainSessionRuntimesOptions;
  /** Until nothing of the runtime runs any more, also while it closes. */
  readonly #runtimes = new Map<string, KeptRuntime>();
  readonly #pendingRuntimeStarts = new Map<
    string,
    { abort: () => void; ended: Promise<unknown> }
  >();
  readonly #pendingReminders = new Map<string, string[]>();
  #onPassiveTurn: ((runtime: QueryRuntime) => void) | undefined;

  constructor(options: MainSessionRuntimesOptions) {
    this.#options = options;
  }

  /** Takes the place of an earlier runtime of the conversation. */
  async startMainSessionQueryRuntime(start: MainSessionStart): Promise<QueryRuntime> {
    const { subChatId } = start;
    const identityScope = requireChatIdentityScope();
    assertSubChatIdentityAccess(subChatId);
    if (this.#pendingRuntimeStarts.has(subChatId)) {
      throw new Error('Main session runtime is already initializing');
    }
    const { signal, abort } = linkedAbort(start.signal);
    const starting = this.#start(start, identityScope, signal);
    this.#pendingRuntimeStarts.set(subChatId, { abort, ended: Promise.allSettled([starting]) });
    try {
      return await starting;
    } finally {
      this.#pendingRuntimeStarts.delete(subChatId);
    }
  }

  /** The open runtime of that session, when it can take the next turn. */
  getReusableMainSessionQueryRuntime(
    subChatId: string,
    sessionId: string,
  ): QueryRuntime | undefined {
    const identityScope = requireChatIdentityScope();
    assertSubChatIdentityAccess(subChatId);
    const kept = this.#runtimes.get(subChatId);
    const runtime = kept?.runtime;
    const isReusable =
      runtime?.isReusable &&
      runtime.sessionId === sessionId &&
      runtime.gatewayOrigin === this.#options.gateway.origin &&
      isSameIdentityScope(runtime.identityScope, identityScope);
    if (!isReusable) return undefined;
    kept?.rest();
    return runtime;
  }

  /** From the next turn on. */
  setMainSessionSelectedModel(subChatId: string, model: SessionRoute): void {
    const runtime = this.#findOpen(subChatId);
    if (runtime) runtime.model = model;
  }

  /** False when something of the turn may still be at work. */
  async terminateMainSessionTurn(subChatId: string): Promise<boolean> {
    assertSubChatIdentityAccess(subChatId);
    const runtime = this.#runtimes.get(subChatId)?.runtime;
    // An agent that has not said a word may be stuck before it listens.
    const isResponsive = runtime?.hasCurrentTurnObservedProtocol ?? false;
    const isInterrupted = (await runtime?.interruptTurn()) ?? false;
    const closeStatus =
      isInterrupted && isResponsive
        ? 'not-needed'
        : await this.closeMainSessionQueryRuntime(subChatId, 'user-cancel');
    const isTerminated = closeStatus !== 'timed-out';
    const facts = { ...logFacts(subChatId), isInterrupted, closeStatus, isTerminated };
    this.#options.log.info('Main session turn termination finished', facts);
    return isTerminated;
  }

  /** Also ends a start that is under way. */
  async closeMainSessionQueryRuntime(subChatId: string, reason: CloseReason): Promise<CloseStatus> {
    const start = this.#pendingRuntimeStarts.get(subChatId);
    start?.abort();
    const status = await this.#waitForEnd(async () => {
      await start?.ended;
      await this.#runtimes.get(subChatId)?.runtime.close();
    });
    this.#options.log.info('Main session runtime closed', {
      ...logFacts(subChatId),
      reason,
      status,
    });
    return status;
  }

  async closeMainSessionRuntimeSet(
    reason: CloseReason,
    subChatIds: readonly string[] = [
      ...this.#runtimes.keys(),
      ...this.#pendingRuntimeStarts.keys(),
    ],
  ): Promise<void> {
    await Promise.all(
      subChatIds.map((subChatId) => this.closeMainSessionQueryRuntime(subChatId, reason)),
    );
  }

  /** For whenever somebody else has signed in, or nobody. */
  async closeMainSessionsOfOthers(scope: LocalIdentityScope | undefined): Promise<void> {
    const others = [...this.#runtimes.values()]
      .map(({ runtime }) => runtime)
      .filter(({ identityScope }) => !scope || !isSameIdentityScope(identityScope, scope));
    const subChatIds = others.map(({ subChatId }) => subChatId);
    await this.closeMainSessionRuntimeSet('identity-switch', subChatIds);
  }

  isMainSessionPhysicallyStopped(subChatId: string): boolean {
    return !this.#runtimes.has(subChatId) && !this.#pendingRuntimeStarts.has(subChatId);
  }

  /** Hears when an agent begins to answer unasked; `takePassiveTurn` of the runtime makes a turn of it. */
  setMainSessionPassiveTurnHandler(handler: (runtime: QueryRuntime) => void): void {
    this.#onPassiveTurn = handler;
  }

  /** Of the agent that is open, or none. */
  getMainSessionSkillNames(subChatId: string): readonly string[] {
    return this.#findOpen(subChatId)?.skillNames ?? [];
  }

  /** False when that turn cannot take the message any more. */
  steerMainSessionTurn(
    subChatId: string,
    hostTurnId: string,
    message: PromptMessage,
    outcome: SteeringOutcome,
  ): boolean {
    return this.#findOpen(subChatId)?.steerTurn(hostTurnId, message, outcome) ?? false;
  }

  /** False without a runtime: the transcript has to be rewound by whoever opens it next. */
  async rewindMainSessionUserTurn(
    subChatId: string,
    sessionId: string,
    userMessageId: string,
  ): Promise<boolean> {
    const runtime = this.#findOpen(subChatId);
    if (!runtime) return false;
    if (runtime.sessionId !== sessionId) throw new CodedError('TURN_REPLAY_CONFLICT');
    await runtime.rewindUserTurn(userMessageId);
    return true;
  }

  async getMainSessionContextUsage(
    subChatId: string,
  ): Promise<(ContextUsage & { updatedAt: number }) | null> {
    const usage = await this.#findOpen(subChatId)
      ?.getContextUsage()
      .catch((error: unknown) => {
        const facts = { ...logFacts(subChatId), error: errorMessage(error) };
        this.#options.log.warn('Main session context usage fetch failed', facts);
      });
    assertSubChatIdentityAccess(subChatId);
    return usage ? { ...usage, updatedAt: Date.now() } : null;
  }

  /** Reaches the agent in front of the next message, whether it is there already or not. */
  pushMainSessionReminder(subChatId: string, text: string): boolean {
    const runtime = this.#findOpen(subChatId);
    const reminder = text.trim();
    if (reminder === '') return false;
    if (runtime) runtime.addReminder(reminder);
    else {
      const waiting = this.#pendingReminders.get(subChatId) ?? [];
      this.#pendingReminders.set(subChatId, [...waiting, reminder]);
    }
    return true;
  }

  /** Opens them to the agent at once, also in the middle of a turn. Answers those that could not be opened. */
  async addMainSessionDirectories(
    subChatId: string,
    directories: readonly string[],
  ): Promise<{ failed: string[] } | null> {
    const runtime = this.#findOpen(subChatId);
    const paths = [...new Set(directories.map((path) => path.trim()).filter(Boolean))];
    if (!runtime || paths.length === 0) return null;
    const { failed, directories: open } = await runtime.addDirectories(paths);
    // The working directory is the first one.
    const [cwd = '', ...additional] = open;
    runtime.addReminder(buildDirectoryAccessReminder(cwd, additional));
    return { failed: failed.map(({ path }) => path) };
  }

  /** For changes of plugins and tool servers. */
  reloadMainSessionPlugins(): void {
    for (const kept of this.#runtimes.values()) kept.reloadPlugins();
  }

  async #start(
    start: MainSessionStart,
    identityScope: LocalIdentityScope,
    signal: AbortSignal,
  ): Promise<QueryRuntime> {
    const { subChatId } = start;
    // Two agents must never write into one conversation.
    const status = await this.#waitForEnd(async () => {
      await this.#runtimes.get(subChatId)?.runtime.close();
    });
    if (status === 'timed-out') {
      throw createEngineCleanupError(new CodedError('MAIN_SESSION_NOT_STOPPED'));
    }

    const events = this.#eventsOf(start);
    const runtime = await openRuntime(this.#options, start, events, { identityScope, signal });
    const onIdle = (): void => void this.closeMainSessionQueryRuntime(subChatId, 'idle');
    const kept = new KeptRuntime(runtime, { onIdle, log: this.#options.log });
    this.#runtimes.set(subChatId, kept);
    for (const reminder of this.#firstReminders(start)) runtime.addReminder(reminder);
    return runtime;
  }

  #eventsOf({ subChatId, onTurnEnd, onClose }: MainSessionStart): RuntimeEvents {
    return {
      onTurnEnd: (turn) => {
        this.#runtimes.get(subChatId)?.rest();
        onTurnEnd?.(turn);
      },
      onBackgroundTasksChanged: () => this.#runtimes.get(subChatId)?.rest(),
      onPassiveTurnStarted: () => {
        const runtime = this.#runtimes.get(subChatId)?.runtime;
        if (runtime) this.#onPassiveTurn?.(runtime);
      },
      onClose: () => {
        const kept = this.#runtimes.get(subChatId);
        // None yet when the start itself has failed.
        if (!kept) return;
        kept.dispose();
        this.#runtimes.delete(subChatId);
        onClose?.();
      },
    };
  }

  #firstReminders({ subChatId, cwd, additionalDirectories }: MainSessionStart): string[] {
    const environment = buildEnvironmentReminder({
      timeZone: Intl.DateTimeFormat().resolvedOptions().timeZone,
      timezoneOffset: new Date().getTimezoneOffset(),
      language: this.#options.language(),
      platform: process.platform,
    });
    const waiting = this.#pendingReminders.get(subChatId) ?? [];
    this.#pendingReminders.delete(subChatId);
    if (additionalDirectories.length === 0) return [environment, ...waiting];
    const directories = buildDirectoryAccessReminder(cwd, additionalDirectories);
    return [environment, directories, ...waiting];
  }

  #findOpen(subChatId: string): QueryRuntime | undefined {
    assertSubChatIdentityAccess(subChatId);
    const runtime = this.#runtimes.get(subChatId)?.runtime;
    return runtime?.isClosed ? undefined : runtime;
  }

  async #waitForEnd(end: () => Promise<void>): Promise<CloseStatus> {
    try {
      await withDeadline(closeDeadline, end, { what: 'Closing the main session' });
      return 'closed';
    } catch (error) {
      if (error instanceof DeadlineError) return 'timed-out';
      throw error;
    }
  }
}

function logFacts(subChatId: string): Record<string, unknown> {
  return { subChat: subChatId.slice(-8) };
}
