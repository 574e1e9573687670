import * as z from 'zod';
import { backoffDelay } from '#shared/async/backoff.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { createSessionSchema, type PromptReceipt } from '#shared/cloud-sessions/protocol.ts';
import {
  type CloudCreateResult,
  type CloudDelivery,
  cloudWindowCreateAttemptsInputSchema,
  dismissWindowCreateAttemptInputSchema,
} from '#shared/cloud-tasks/attempts.ts';
import {
  type CloudScope,
  cloudScopeSchema,
  sameCloudScope,
} from '#shared/cloud-tasks/cloud-scope.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AttemptFile, StoredAttempt } from './attempt-file.ts';
import {
  classifyCloudProviderError,
  CloudProviderError,
  type CloudProviderErrorCode,
} from './provider-error.ts';
import type { SessionWriter } from './session-writer.ts';

/** The delivery of one message, which starts or continues a task. */
export interface CloudAttempt extends Omit<StoredAttempt, 'hasFailed' | 'errorCode'> {
  /** The window that sent the message. Absent if it is gone; then every window can recover the draft. */
  owner?: string;
  sequence: number;
  state: CloudDelivery['state'];
  errorCode?: string;
  /** The service has the message. */
  sent: boolean;
  /** The service has refused the message. */
  rejected: boolean;
  started: boolean;
  ended: boolean;
  turnId?: string;
  requestId?: string;
  resourceState?: CloudCreateResult['resourceState'];
}

type Submission = Pick<
  CloudAttempt,
  'attemptId' | 'operation' | 'taskId' | 'draftRevision' | 'request' | 'draft' | 'projectAssignment'
> & { owner: string };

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
  file: AttemptFile;
  log: CategoryLogger;
  /** The first pause before a message is sent again. */
  firstRetryMs?: number;
}

const maxCursorLength = 2048;
const cursorSchema = z.object({ scope: cloudScopeSchema, owner: z.string(), before: z.int() });
/** After these, the message may have arrived or may still be accepted. */
const undecided: readonly CloudProviderErrorCode[] = [
  'AUTH_REQUIRED',
  'IDENTITY_NOT_READY',
  'NETWORK_UNAVAILABLE',
  'PROXY_UNAVAILABLE',
  'RATE_LIMITED',
  'STALE_CONTEXT',
  'ABORTED',
];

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
    for (const { hasFailed, ...stored } of await this.#options.file.read()) {
      if (this.#attempts.has(stored.attemptId)) continue;
      this.#add({ ...stored, state: hasFailed ? 'failed' : 'unknown', rejected: hasFailed });
    }
    await this.settle();
  }

  /**
   * Sends a message. Resolves once the service has accepted or refused it, or with the state "unknown" if it cannot be
   * reached. A repeat with the same attempt id asks again for the same message.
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
      try {
        // After a crash, only the file can tell that the message may have arrived.
        await this.#save();
      } catch (error) {
        this.#attempts.delete(attemptId);
        throw error;
      }
    }
    await this.#send(attempt);
    return attempt;
  }

  /** Asks again about every message that may or may not have arrived. */
  async settle(): Promise<void> {
    clearTimeout(this.#retryTimer);
    const open = this.all().filter(({ state }) => state === 'unknown');
    await Promise.all(open.map((attempt) => this.#send(attempt)));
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

  delivery({
    attemptId,
    operation,
    state,
    errorCode,
    taskId,
    turnId,
  }: CloudAttempt): CloudDelivery {
    return {
      attemptId,
      operation,
      state,
      ...(errorCode !== undefined && { errorCode }),
      ...(taskId !== undefined && { taskId }),
      ...(turnId !== undefined && { turnId }),
    };
  }

  /** Returns undefined as long as nothing is known about the new task. */
  createResult(attempt: CloudAttempt): CloudCreateResult | undefined {
    const { attemptId, operation, resourceState, state, taskId, projectAssignment } = attempt;
    if (operation !== 'create' || !resourceState || state === 'sending') return undefined;
    return {
      scope: this.scope,
      attemptId,
      resourceState,
      ...(resourceState === 'created' && { taskId }),
      ...(resourceState === 'created' && projectAssignment !== undefined && { projectAssignment }),
      delivery: this.delivery(attempt),
    };
  }

  /** Tells whether a message to the task is on its way or being answered. */
  occupancy(task: TaskInScope): CloudOccupancy {
    const active = this.all().filter(
      ({ taskId, ended, state }) => taskId === task.taskId && !ended && state !== 'failed',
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

  /** Returns the new tasks whose draft the window can restore, newest first. */
  list(owner: string, input: z.input<typeof cloudWindowCreateAttemptsInputSchema>) {
    const { scope, cursor, limit } = cloudWindowCreateAttemptsInputSchema.parse(input);
    this.assertScope(scope);
    const before = cursor ? this.#readCursor(owner, cursor) : Number.MAX_SAFE_INTEGER;
    const found = this.all()
      .filter((attempt) => attempt.draft && attempt.sequence < before && isOwnedBy(attempt, owner))
      .toSorted((a, b) => b.sequence - a.sequence);
    const items = found.slice(0, limit).map((attempt) => ({
      attemptId: attempt.attemptId,
      draft: structuredClone(attempt.draft!),
      delivery: this.delivery(attempt),
      ...(attempt.resourceState && { result: this.createResult(attempt) }),
    }));
    const last = found[limit - 1];
    const next = { scope: this.scope, owner, before: last?.sequence };
    const nextCursor =
      found.length > limit ? Buffer.from(JSON.stringify(next)).toString('base64url') : null;
    return { scope: { ...this.scope }, items, nextCursor };
  }

  /** Forgets the draft of a new task that was created or refused. */
  async dismiss(owner: string, input: z.input<typeof dismissWindowCreateAttemptInputSchema>) {
    const { scope, attemptId, draftRevision } = dismissWindowCreateAttemptInputSchema.parse(input);
    this.assertScope(scope);
    const attempt = this.#attempts.get(attemptId);
    if (!attempt || !isOwnedBy(attempt, owner) || attempt.draftRevision !== draftRevision)
      throw new CloudProviderError('FORBIDDEN');
    if (attempt.state === 'sending' || attempt.state === 'unknown')
      throw new CloudProviderError('ATTEMPT_UNRESOLVED');
    delete attempt.draft;
    attempt.owner = owner;
    await this.#save();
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

  /** Ends the service with its scope. What is not settled stays in the file. */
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
      Pick<CloudAttempt, 'state' | 'owner' | 'errorCode'> &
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
    if (attempt.state === 'accepted' || attempt.state === 'failed') return;
    await this.#sending.run(attempt.attemptId, async () => {
      const patch = await this.#ask(attempt).then(
        (receipt) => accepted(attempt, receipt),
        (error: unknown) => this.#explain(attempt, error),
      );
      if (this.#stopped.signal.aborted) return;
      this.update(attempt, patch);
      await this.#save().catch((error: unknown) => {
        // At the next start the message is sent again, without a further effect.
        this.#options.log.warn('Failed to store a delivery', { error: errorMessage(error) });
      });
      if (attempt.state === 'unknown') this.#retryLater();
      else this.#retries = 0;
    });
  }

  #ask({ attemptId: key, operation, request, taskId = '' }: CloudAttempt): Promise<PromptReceipt> {
    const { writer } = this.#options;
    const { signal } = this.#stopped;
    return operation === 'create'
      ? writer.create(request, { key, signal })
      : writer.prompt(taskId, request, { key, signal });
  }

  #explain({ operation }: CloudAttempt, error: unknown): Partial<CloudAttempt> {
    const errorCode = classifyCloudProviderError(error);
    const isUndecided = undecided.includes(errorCode);
    const resourceState = isUndecided ? 'unknown' : 'rejected';
    this.#options.log.warn('Failed to deliver a message to a cloud task', { code: errorCode });
    return {
      state: isUndecided ? 'unknown' : 'failed',
      rejected: !isUndecided,
      errorCode,
      ...(operation === 'create' && { resourceState }),
    };
  }

  #retryLater(): void {
    if (this.#stopped.signal.aborted) return;
    clearTimeout(this.#retryTimer);
    const { firstRetryMs: firstMs = 2000 } = this.#options;
    const delay = backoffDelay(this.#retries++, { firstMs, maxMs: 60_000 });
    this.#retryTimer = setTimeout(() => void this.settle(), delay).unref();
  }

  #save(): Promise<void> {
    const open = this.all().flatMap((attempt) => {
      const { state, draft, owner } = attempt;
      const hasFailed = state === 'failed';
      // Without an owner, nobody has learnt of the failure yet.
      const isSettled = state === 'accepted' || (hasFailed && !draft && owner !== undefined);
      return isSettled ? [] : { ...attempt, hasFailed };
    });
    return this.#options.file.write(open);
  }

  #readCursor(owner: string, cursor: string): number {
    const text = cursor.length > maxCursorLength ? '' : Buffer.from(cursor, 'base64url').toString();
    const { data } = cursorSchema.safeParse(parseJson(text));
    if (data?.owner !== owner || !sameCloudScope(data.scope, this.scope))
      throw new CloudProviderError('FORBIDDEN');
    return data.before;
  }
}

function isOwnedBy({ owner }: CloudAttempt, window: string): boolean {
  return owner === undefined || owner === window;
}

function accepted(
  { operation }: CloudAttempt,
  { session_id: taskId, turn_id: turnId }: PromptReceipt,
): Partial<CloudAttempt> {
  return {
    state: 'accepted',
    errorCode: undefined,
    sent: true,
    taskId,
    turnId,
    ...(operation === 'create' && { resourceState: 'created' }),
  };
}
