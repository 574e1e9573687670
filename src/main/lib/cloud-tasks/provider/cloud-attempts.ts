import type * as z from 'zod';
import { backoffDelay } from '#shared/async/backoff.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { createSessionSchema, type PromptReceipt } from '#shared/cloud-sessions/protocol.ts';
import {
  cloudWindowCreateAttemptsInputSchema,
  dismissWindowCreateAttemptInputSchema,
} from '#shared/cloud-tasks/attempts.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isOwnedBy, listDrafts } from './attempt-drafts.ts';
import type { AttemptStore } from './attempt-store.ts';
import {
  accepted,
  type CloudAttempt,
  failed,
  hasNotLeft,
  toWaitingMessage,
  undecidedPatch,
  type WaitingMessage,
} from './cloud-attempt.ts';
import { classifyCloudProviderError, CloudProviderError } from './provider-error.ts';
import type { SessionWriter } from './session-writer.ts';

type Submission = Pick<
  CloudAttempt,
  'attemptId' | 'operation' | 'taskId' | 'draftRevision' | 'request' | 'draft' | 'projectAssignment'
> & {
  owner: string;
  /** When the user has sent the message. The default is now. */
  registeredAt?: number;
};

interface TaskInScope {
  scope: CloudScope;
  taskId: string;
}

export type CloudOccupancy = TaskInScope &
  (
    | { kind: 'delivery-pending' | 'accepted-awaiting-start'; attemptId: string }
    | { kind: 'accepted-turn-running'; attemptId: string; turnId?: string }
    | { kind: 'none' }
  );

interface Options {
  scope: CloudScope;
  writer: SessionWriter;
  store: AttemptStore;
  log: CategoryLogger;
  /** The first pause before a message is sent again. */
  firstRetryMs?: number;
  /** How long a window waits for an answer after it has sent a message. */
  writeMs?: number;
}

/** Is stored in place of an error for a message that waits for `resume`. */
const heldMark = 'HELD';

/** Delivers messages to cloud tasks, each once, for one identity. Knows which tasks still wait for one. */
export class CloudAttemptService {
  readonly scope: CloudScope;
  readonly #options: Options;
  readonly #attempts = new Map<string, CloudAttempt>();
  readonly #sending = new SingleFlight<string, void>();
  readonly #stopped = new AbortController();
  readonly #changed = new Emitter<CloudAttempt>();
  #lastSequence = 0;
  #retries = 0;
  #retryTimer: NodeJS.Timeout | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.scope = options.scope;
  }

  /** Takes over the messages whose delivery an earlier run of the application has not settled. */
  async restore(): Promise<void> {
    for (const { hasFailed, ...stored } of this.#options.store.read()) {
      if (this.#attempts.has(stored.attemptId)) continue;
      this.#add({
        ...stored,
        taskId: stored.taskId ?? undefined,
        draft: stored.draft ?? undefined,
        projectAssignment: stored.projectAssignment ?? undefined,
        ...(stored.errorCode === heldMark
          ? { errorCode: 'TASK_BUSY', isHeld: true }
          : { errorCode: stored.errorCode ?? undefined }),
        state: hasFailed ? 'failed' : 'unknown',
        rejected: hasFailed,
      });
    }
    await this.settle();
  }

  /**
   * Sends a message. Resolves once the service has accepted or refused it, or with the state "unknown" if it does not
   * answer in time. A repeat with the same attempt id asks again for the same message.
   */
  async submit(submission: Submission): Promise<CloudAttempt> {
    this.#assertOpen();
    const { attemptId, request, taskId, operation } = submission;
    if (!createSessionSchema.safeParse(request).success)
      throw new CloudProviderError('PROTOCOL_UNSUPPORTED');
    const known = this.#attempts.get(attemptId);
    if (known) {
      const isSame =
        known.operation === operation &&
        (operation === 'create' || known.taskId === taskId) &&
        canonicalJson(known.request) === canonicalJson(request);
      if (!isSame) throw new CloudProviderError('ATTEMPT_CONFLICT');
    }
    const attempt = known ?? this.#add({ ...submission, state: 'sending' });
    if (!known) {
      this.#retries = 0;
      try {
        // After a crash, only the database can tell that the message may have arrived.
        this.#save(attempt);
      } catch (error) {
        this.#attempts.delete(attemptId);
        throw error;
      }
    }
    const { writeMs = 30_000 } = this.#options;
    const { registeredAt = Date.now() } = submission;
    await waitAtMost(registeredAt + writeMs - Date.now(), this.#send(attempt));
    // The message may have left, so nobody can say yet that it has failed. The request goes on.
    if (attempt.state === 'sending') this.update(attempt, undecidedPatch('NETWORK_UNAVAILABLE'));
    // The window of a known task still has the message.
    if (operation === 'continue' && attempt.state === 'failed') {
      delete attempt.draft;
      this.#save(attempt);
    }
    return attempt;
  }

  /** Asks again about every message that may or may not have arrived, and sends those whose turn has come. */
  async settle(): Promise<void> {
    clearTimeout(this.#retryTimer);
    const open = this.all().filter(({ state }) => state === 'unknown');
    await Promise.all(open.map((attempt) => this.#send(attempt)));
  }

  /** Returns the messages to a task that wait for the end of its turn or for the service, in their order. */
  waiting(taskId: string): WaitingMessage[] {
    return this.#open(taskId)
      .filter(({ state }) => state === 'unknown')
      .map(toWaitingMessage);
  }

  /** Keeps the waiting messages of a task back until `resume`, also across a restart. */
  hold(taskId: string): void {
    for (const attempt of this.#open(taskId)) if (hasNotLeft(attempt)) this.#setHeld(attempt, true);
  }

  resume(taskId: string): void {
    for (const attempt of this.#open(taskId)) if (attempt.isHeld) this.#setHeld(attempt, false);
    void this.settle();
  }

  /** Takes a waiting message back. Throws `ATTEMPT_UNRESOLVED` if it may have arrived. */
  async withdraw(taskId: string, attemptId: string): Promise<void> {
    // An attempt to send it may be under way.
    await this.#sending.run(attemptId, async () => {});
    const attempt = this.#open(taskId).find((each) => each.attemptId === attemptId);
    if (!attempt) throw new CloudProviderError('NOT_FOUND');
    if (!hasNotLeft(attempt)) throw new CloudProviderError('ATTEMPT_UNRESOLVED');
    this.#options.store.remove(attemptId);
    delete attempt.draft;
    this.update(attempt, { state: 'failed', rejected: true, errorCode: undefined });
  }

  assertScope(scope: CloudScope): void {
    if (!sameCloudScope(scope, this.scope)) throw new CloudProviderError('STALE_CONTEXT');
  }

  /** Returns the attempts in the order of their registration. */
  all(): CloudAttempt[] {
    return [...this.#attempts.values()];
  }

  get(attemptId: string): CloudAttempt | undefined {
    return this.#attempts.get(attemptId);
  }

  update(attempt: CloudAttempt, patch: Partial<CloudAttempt>): void {
    Object.assign(attempt, patch);
    this.#changed.emit(attempt);
  }

  /** Calls the listener after each change of an attempt. */
  subscribe(listener: (attempt: CloudAttempt) => void): Dispose {
    return this.#changed.on(listener);
  }

  /** Tells whether a message to the task is on its way or being answered. */
  occupancy(task: TaskInScope): CloudOccupancy {
    const active = this.all().filter(
      ({ taskId, ended, state, isHeld }) =>
        taskId === task.taskId && !ended && state !== 'failed' && !isHeld,
    );
    const pending = active.find(({ state }) => state !== 'accepted');
    if (pending) return { ...task, kind: 'delivery-pending', attemptId: pending.attemptId };
    const waiting = active.find(({ started }) => !started);
    if (waiting) return { ...task, kind: 'accepted-awaiting-start', attemptId: waiting.attemptId };
    const [running] = active;
    if (!running) return { ...task, kind: 'none' };
    const { attemptId, turnId } = running;
    return { ...task, kind: 'accepted-turn-running', attemptId, turnId };
  }

  /** Returns the messages whose draft the window can restore, newest first. */
  list(owner: string, input: z.input<typeof cloudWindowCreateAttemptsInputSchema>) {
    const { scope, ...page } = cloudWindowCreateAttemptsInputSchema.parse(input);
    this.assertScope(scope);
    return listDrafts(this.all(), { ...page, owner, scope: this.scope });
  }

  /** Forgets the draft of a new task that was created or refused. */
  dismiss(owner: string, input: z.input<typeof dismissWindowCreateAttemptInputSchema>) {
    const { scope, attemptId, draftRevision } = dismissWindowCreateAttemptInputSchema.parse(input);
    this.assertScope(scope);
    const attempt = this.#attempts.get(attemptId);
    if (!attempt || !isOwnedBy(attempt, owner) || attempt.draftRevision !== draftRevision)
      throw new CloudProviderError('FORBIDDEN');
    if (attempt.state === 'sending' || attempt.state === 'unknown')
      throw new CloudProviderError('ATTEMPT_UNRESOLVED');
    delete attempt.draft;
    attempt.owner = owner;
    this.#save(attempt);
    return { scope: { ...this.scope }, removed: true as const };
  }

  /** Leaves the drafts that were not delivered to the other windows. */
  closeWindow(owner: string): void {
    for (const attempt of this.all()) {
      if (attempt.owner !== owner) continue;
      delete attempt.owner;
      if (attempt.state === 'accepted') delete attempt.draft;
    }
  }

  /** Ends the service with its scope. What is not settled stays stored. */
  clear(): void {
    this.#stopped.abort(new CloudProviderError('ABORTED'));
    clearTimeout(this.#retryTimer);
    this.#attempts.clear();
  }

  #assertOpen(): void {
    if (this.#stopped.signal.aborted) throw new CloudProviderError('STALE_CONTEXT');
  }

  #add(
    attempt: Omit<Submission, 'owner'> &
      Pick<CloudAttempt, 'state' | 'owner' | 'errorCode' | 'isHeld'> &
      Partial<Pick<CloudAttempt, 'registeredAt' | 'rejected'>>,
  ): CloudAttempt {
    const added: CloudAttempt = {
      registeredAt: Date.now(),
      rejected: false,
      ...attempt,
      sequence: ++this.#lastSequence,
      sent: false,
      started: false,
      ended: false,
      ...(attempt.operation === 'create' &&
        attempt.state !== 'sending' && {
          resourceState: attempt.state === 'failed' ? 'rejected' : 'unknown',
        }),
    };
    this.#attempts.set(added.attemptId, added);
    this.#changed.emit(added);
    return added;
  }

  /** Never throws. The attempt says how it went. */
  async #send(attempt: CloudAttempt): Promise<void> {
    if (attempt.state === 'accepted' || attempt.state === 'failed' || attempt.isHeld) return;
    await this.#sending.run(attempt.attemptId, async () => {
      const patch = this.#isBehind(attempt)
        ? undecidedPatch('TASK_BUSY')
        : await this.#ask(attempt).then(
            (receipt) => accepted(attempt, receipt),
            (error: unknown) => this.#explain(attempt, error),
          );
      if (this.#stopped.signal.aborted) return;
      this.update(attempt, patch);
      if (attempt.operation === 'continue' && attempt.state === 'accepted') delete attempt.draft;
      this.#trySave(attempt);
      if (attempt.state === 'unknown') this.#retryLater();
      else this.#retries = 0;
    });
  }

  /** Returns the messages to a task that are neither accepted nor refused, in their order. */
  #open(taskId: string): CloudAttempt[] {
    return this.all().filter(
      ({ operation, state, ...attempt }) =>
        operation === 'continue' &&
        attempt.taskId === taskId &&
        (state === 'sending' || state === 'unknown'),
    );
  }

  /** Tells whether an earlier message to the same task has to be sent first. */
  #isBehind(attempt: CloudAttempt): boolean {
    const { taskId = '', sequence, state } = attempt;
    // One that may have arrived must not be taken for one that waits.
    if (state !== 'sending' && !hasNotLeft(attempt)) return false;
    return this.#open(taskId).some((other) => other.sequence < sequence && !other.isHeld);
  }

  #setHeld(attempt: CloudAttempt, isHeld: boolean): void {
    this.update(attempt, { isHeld });
    this.#trySave(attempt);
  }

  #ask({ attemptId: key, operation, request, taskId = '' }: CloudAttempt): Promise<PromptReceipt> {
    const { writer } = this.#options;
    const { signal } = this.#stopped;
    return operation === 'create'
      ? writer.create(request, { key, signal })
      : writer.prompt(taskId, request, { key, signal });
  }

  #explain(attempt: CloudAttempt, error: unknown): Partial<CloudAttempt> {
    const errorCode = classifyCloudProviderError(error);
    if (errorCode !== 'TASK_BUSY')
      this.#options.log.warn('Failed to deliver a message to a cloud task', { code: errorCode });
    return failed(attempt, errorCode, error);
  }

  #retryLater(): void {
    if (this.#stopped.signal.aborted) return;
    clearTimeout(this.#retryTimer);
    const { firstRetryMs: firstMs = 2000 } = this.#options;
    const delay = backoffDelay(this.#retries, { firstMs, maxMs: 60_000 });
    const retry = (): void => {
      this.#retries += 1;
      void this.settle();
    };
    this.#retryTimer = setTimeout(retry, delay).unref();
  }

  /** Never throws. What is not stored is sent again at the next start, without a further effect. */
  #trySave(attempt: CloudAttempt): void {
    try {
      this.#save(attempt);
    } catch (error) {
      this.#options.log.warn('Failed to store a delivery', { error: errorMessage(error) });
    }
  }

  #save(attempt: CloudAttempt): void {
    const { store } = this.#options;
    const { attemptId, operation, registeredAt, draftRevision, request, state } = attempt;
    const hasFailed = state === 'failed';
    if (state === 'accepted' || (hasFailed && !attempt.draft)) return store.remove(attemptId);
    store.save({
      attemptId,
      operation,
      registeredAt,
      draftRevision,
      request,
      hasFailed,
      taskId: attempt.taskId ?? null,
      draft: attempt.draft ?? null,
      projectAssignment: attempt.projectAssignment ?? null,
      errorCode: (attempt.isHeld ? heldMark : attempt.errorCode) ?? null,
    });
  }
}
