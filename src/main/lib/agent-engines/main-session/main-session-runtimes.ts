import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ContextUsageSnapshot } from '#main/lib/data/chats/context-usage.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { ContextUsage } from '#platform/agent-sdk/context-usage.ts';
import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { conversationLogger } from '#shared/bound-logger.ts';
import { CodedError, errorMessage, errorName } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { createEngineCleanupError } from '../failures/engine-failure-error.ts';
import type { SessionRoute } from '../session-routes/session-model-route-service.ts';
import { getSessionModelExecutionRouteV2 } from '../session-routes/session-route-store.ts';
import { DetachedTasks, type RequestedWork } from './detached-tasks.ts';
import { RuntimeEntry } from './runtime-entry.ts';
import { type MainSessionStart, openRuntime, type RuntimeEnvironment } from './open-runtime.ts';
import type { QueryRuntime, RuntimeEvents } from './query-runtime.ts';
import { describeUserEnvironment } from './reminders.ts';
import type { SteeringOutcome } from './steering-commands.ts';

export type CloseReason =
  | 'user-cancel'
  | 'subchat-cleanup'
  | 'sub-chat-deleted'
  | 'identity-switch'
  | 'legacy-session-migration'
  | 'remote-idle-reclaim'
  | 'idle'
  | 'shutdown';

/** The result of closing a runtime. After "timed-out" the runtime may still be running. */
export type CloseStatus = 'not-needed' | 'closed' | 'timed-out';

interface MainSessionRuntimesOptions extends RuntimeEnvironment {
  language: () => string;
}

const closeTimeoutMs = 10_000;

/** Manages one runtime per conversation and keeps it open between turns. */
export class MainSessionRuntimes {
  readonly #options: MainSessionRuntimesOptions;
  /** An entry stays here until its runtime has fully stopped, including while it closes. */
  readonly #runtimes = new Map<string, RuntimeEntry>();
  readonly #detachedTasks = new DetachedTasks();
  readonly #pendingRuntimeStarts = new Map<
    string,
    { abort: () => void; ended: Promise<unknown> }
  >();
  readonly #pendingRemindersBeforeRuntime = new Map<string, string[]>();
  #onPassiveTurn: ((runtime: QueryRuntime) => void) | undefined;

  constructor(options: MainSessionRuntimesOptions) {
    this.#options = options;
  }

  /** Starts a runtime, after closing the conversation's previous one. */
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

  /** Returns the open runtime if its session, policy, gateway and identity all fit the next turn. */
  getReusableMainSessionQueryRuntime(
    subChatId: string,
    sessionId: string,
    policySignature?: string,
  ): QueryRuntime | undefined {
    const identityScope = requireChatIdentityScope();
    assertSubChatIdentityAccess(subChatId);
    const entry = this.#runtimes.get(subChatId);
    const runtime = entry?.runtime;
    const isReusable =
      runtime?.isReusable &&
      runtime.sessionId === sessionId &&
      entry?.policySignature === policySignature &&
      runtime.gatewayOrigin === this.#options.gateway.origin &&
      isSameIdentityScope(runtime.identityScope, identityScope);
    if (!isReusable) return undefined;
    entry?.noteActivity();
    return runtime;
  }

  /** Sets the model that the open runtime uses from its next turn on. */
  setMainSessionSelectedModel(subChatId: string, model: SessionRoute): void {
    const runtime = this.#findOpen(subChatId);
    if (!runtime) return;
    if (!getSessionModelExecutionRouteV2(subChatId)) {
      throw new Error('Complete session model execution route is unavailable');
    }
    const previous = runtime.model.route.modeKey;
    runtime.model = model;
    const { modeKey, harness, apiProtocol, catalogVersion } = model.route;
    if (modeKey === previous) return;
    const details = { previous, modeKey, harness, apiProtocol, catalogVersion };
    runtime.log.info('Main session model state updated', details);
  }

  /** Identifies the conversation's open runtime. Returns undefined if there is none. */
  getMainSessionRuntimeScope(subChatId: string): ContextUsageSnapshot['runtimeScope'] {
    const runtime = this.#findOpen(subChatId);
    return (
      runtime && {
        hostSessionId: subChatId,
        runtimeEpochId: runtime.epochId,
        harnessId: runtime.model.route.harness,
        harnessSessionId: runtime.sessionId,
      }
    );
  }

  hasMainSessionDirectoryRuntime(subChatId: string): boolean {
    return this.#findOpen(subChatId) !== undefined;
  }

  /** Returns true if the agent has confirmed the interrupt. The runtime stays open either way. */
  async interruptMainSessionTurn(subChatId: string): Promise<boolean> {
    return (await this.#findOpen(subChatId)?.interruptTurn()) ?? false;
  }

  /** Stops the running turn. Returns false if some of its work may still be running. */
  async terminateMainSessionTurn(subChatId: string): Promise<boolean> {
    assertSubChatIdentityAccess(subChatId);
    const isInterrupted = await this.interruptMainSessionTurn(subChatId);
    // Closing the runtime also ends the background work of earlier turns.
    const closeStatus = isInterrupted
      ? 'not-needed'
      : await this.closeMainSessionQueryRuntime(subChatId, 'user-cancel');
    const isTerminated = closeStatus !== 'timed-out';
    const log = conversationLogger(this.#options.log, subChatId);
    log.info('Main session turn termination finished', {
      isInterrupted,
      closeStatus,
      isTerminated,
    });
    return isTerminated;
  }

  /** Closes the runtime and aborts a start in progress. */
  async closeMainSessionQueryRuntime(subChatId: string, reason: CloseReason): Promise<CloseStatus> {
    const start = this.#pendingRuntimeStarts.get(subChatId);
    start?.abort();
    const status = await this.#waitForEnd(async () => {
      await start?.ended;
      await this.#runtimes.get(subChatId)?.runtime.close();
      await this.#detachedTasks.endConversation(subChatId, reason);
    });
    const log = conversationLogger(this.#options.log, subChatId);
    log.info('Main session runtime closed', { reason, status });
    return status;
  }

  /** Closes an idle runtime, usually so that another engine can take over. Returns false if it is still in use. */
  async releaseMainSessionForHarnessChange(
    subChatId: string,
    reason: CloseReason = 'legacy-session-migration',
  ): Promise<boolean> {
    const runtime = this.#findOpen(subChatId);
    if (runtime?.hasRunningTurn || runtime?.hasBackgroundTasks) return false;
    try {
      const status = await this.closeMainSessionQueryRuntime(subChatId, reason);
      return status !== 'timed-out';
    } catch (error) {
      const log = conversationLogger(this.#options.log, subChatId);
      log.warn('Main session runtime shutdown unconfirmed for migration', {
        errorName: errorName(error),
      });
      return false;
    }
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
    if (reason === 'shutdown') await this.#detachedTasks.stop(() => true);
  }

  async closeMainSessionsFor(isEnded: (work: RequestedWork) => boolean): Promise<void> {
    const ended = [...this.#runtimes].filter(([subChatId, { requester }]) =>
      isEnded({ subChatId, requester }),
    );
    const subChatIds = ended.map(([subChatId]) => subChatId);
    await this.closeMainSessionRuntimeSet('user-cancel', subChatIds);
    await this.#detachedTasks.stop(isEnded);
  }

  /** Closes the runtimes of every identity except the given one. */
  async closeMainSessionsOfOthers(scope: LocalIdentityScope | undefined): Promise<void> {
    const isOthers = ({ identityScope }: Pick<QueryRuntime, 'identityScope'>): boolean =>
      !scope || !isSameIdentityScope(identityScope, scope);
    const others = [...this.#runtimes.values()].map(({ runtime }) => runtime).filter(isOthers);
    const subChatIds = others.map(({ subChatId }) => subChatId);
    await this.closeMainSessionRuntimeSet('identity-switch', subChatIds);
    await this.#detachedTasks.stop(isOthers);
  }

  isMainSessionPhysicallyStopped(subChatId: string): boolean {
    return !this.#runtimes.has(subChatId) && !this.#pendingRuntimeStarts.has(subChatId);
  }

  /** Sets the handler that is called when an agent starts a run by itself. */
  setMainSessionPassiveTurnHandler(handler: (runtime: QueryRuntime) => void): void {
    this.#onPassiveTurn = handler;
  }

  /** Sends a message into the turn. Returns false if the turn no longer accepts messages. */
  steerMainSessionTurn(
    subChatId: string,
    hostTurnId: string,
    message: PromptMessage,
    outcome: SteeringOutcome,
  ): boolean {
    return this.#findOpen(subChatId)?.steerTurn(hostTurnId, message, outcome) ?? false;
  }

  /** Rewinds the transcript to before the message. Returns undefined if the conversation has no open runtime. */
  async rewindMainSessionUserTurn(
    subChatId: string,
    sessionId: string,
    userMessageId: string,
  ): Promise<{ historyEmpty: boolean } | undefined> {
    const entry = this.#findOpenEntry(subChatId);
    if (!entry) return undefined;
    if (entry.runtime.sessionId !== sessionId) throw new CodedError('TURN_REPLAY_CONFLICT');
    try {
      const result = await entry.runtime.rewindUserTurn(userMessageId);
      // The removed message may have carried the session's reminders.
      entry.enqueueSessionReminders();
      return result;
    } finally {
      entry.noteActivity();
    }
  }

  async getMainSessionContextUsage(
    subChatId: string,
  ): Promise<(ContextUsage & { updatedAt: number }) | null> {
    const runtime = this.#findOpen(subChatId);
    const usage = await runtime?.getContextUsage().catch((error: unknown) => {
      runtime.log.warn('Main session context usage fetch failed', { error: errorMessage(error) });
    });
    assertSubChatIdentityAccess(subChatId);
    return usage ? { ...usage, updatedAt: Date.now() } : null;
  }

  /**
   * Queues a reminder for the next user message, even if no runtime is open yet. Returns false for blank text.
   */
  pushMainSessionReminder(subChatId: string, text: string): boolean {
    const runtime = this.#findOpen(subChatId);
    const reminder = text.trim();
    if (reminder === '') return false;
    if (runtime) runtime.addReminder(reminder);
    else {
      const waiting = this.#pendingRemindersBeforeRuntime.get(subChatId) ?? [];
      this.#pendingRemindersBeforeRuntime.set(subChatId, [...waiting, reminder]);
    }
    return true;
  }

  /**
   * Opens directories to the agent, even in the middle of a turn, and retries those refused earlier. Returns the
   * paths that could not be opened, or null if there is no open runtime or nothing to add.
   */
  async addMainSessionDirectories(
    subChatId: string,
    directories: readonly string[],
  ): Promise<{ failed: string[] } | null> {
    return (await this.#findOpenEntry(subChatId)?.addDirectories(directories)) ?? null;
  }

  /** Makes every runtime reload its plugins and tool servers. */
  reloadMainSessionPlugins(reason: string): void {
    for (const entry of this.#runtimes.values()) entry.reloadPlugins(reason);
  }

  async #start(
    start: MainSessionStart,
    identityScope: LocalIdentityScope,
    signal: AbortSignal,
  ): Promise<QueryRuntime> {
    const { subChatId, requester = 'owner' } = start;
    // Two agents must never write into one conversation.
    const status = await this.#waitForEnd(async () => {
      const previous = this.#runtimes.get(subChatId);
      if (!previous) return;
      const tasks = await previous.runtime.release();
      const owner = previous.runtime.identityScope;
      const { requester: starter } = previous;
      this.#detachedTasks.keep({ subChatId, identityScope: owner, requester: starter, tasks });
    });
    if (status === 'timed-out') {
      throw createEngineCleanupError(new CodedError('MAIN_SESSION_NOT_STOPPED'));
    }

    const events = this.#eventsOf(start);
    const runtime = await openRuntime(this.#options, start, events, { identityScope, signal });
    const onIdle = (): void => void this.closeMainSessionQueryRuntime(subChatId, 'idle');
    const entry = new RuntimeEntry(runtime, {
      requester,
      policySignature: start.policySignature,
      readVmPaths: start.readVmPaths,
      buildEnvironmentReminder: () => describeUserEnvironment(this.#options.language()),
      buildToolListReminder: start.buildToolListReminder,
      onIdle,
    });
    this.#runtimes.set(subChatId, entry);
    for (const tasks of this.#detachedTasks.take(subChatId, requester)) {
      runtime.takeOverTasks(tasks);
    }
    entry.enqueueSessionReminders();
    for (const reminder of this.#pendingRemindersBeforeRuntime.get(subChatId) ?? []) {
      runtime.addReminder(reminder);
    }
    this.#pendingRemindersBeforeRuntime.delete(subChatId);
    // The SDK does not say which of the initial directories it has refused, so they are added once more.
    await entry.openSessionDirectories(start.additionalDirectories);
    return runtime;
  }

  #eventsOf({ subChatId, onTurnEnd, onClose }: MainSessionStart): RuntimeEvents {
    return {
      onTurnEnd: (turn) => {
        this.#runtimes.get(subChatId)?.noteActivity();
        onTurnEnd?.(turn);
      },
      onBackgroundTasksChanged: () => this.#runtimes.get(subChatId)?.noteActivity(),
      onPassiveTurnStarted: () => {
        const runtime = this.#runtimes.get(subChatId)?.runtime;
        if (runtime) this.#onPassiveTurn?.(runtime);
      },
      onClose: () => {
        const entry = this.#runtimes.get(subChatId);
        // There is no entry if the start itself failed.
        if (!entry) return;
        entry.dispose();
        this.#runtimes.delete(subChatId);
        onClose?.();
      },
    };
  }

  #findOpen(subChatId: string): QueryRuntime | undefined {
    return this.#findOpenEntry(subChatId)?.runtime;
  }

  #findOpenEntry(subChatId: string): RuntimeEntry | undefined {
    assertSubChatIdentityAccess(subChatId);
    const entry = this.#runtimes.get(subChatId);
    return entry?.runtime.isClosed ? undefined : entry;
  }

  async #waitForEnd(end: () => Promise<void>): Promise<CloseStatus> {
    try {
      await withDeadline(closeTimeoutMs, end, { what: 'Closing the main session' });
      return 'closed';
    } catch (error) {
      if (error instanceof DeadlineError) return 'timed-out';
      throw error;
    }
  }
}
