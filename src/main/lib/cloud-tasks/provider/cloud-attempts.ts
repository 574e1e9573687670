import * as z from 'zod';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import {
  type CreateSession,
  createSessionSchema,
  type PromptReceipt,
} from '#shared/cloud-sessions/protocol.ts';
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
import type { CloudWindowDraft } from '#shared/cloud-tasks/window-draft.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AttemptStore } from './attempt-store.ts';
import {
  classifyCloudProviderError,
  CloudProviderError,
  type CloudProviderErrorCode,
} from './provider-error.ts';
import type { SessionWriter } from './session-writer.ts';

/** The delivery of one message, which starts or continues a task. */
export interface CloudAttempt {
  /** Also the `Idempotency-Key` of the request. */
  attemptId: string;
  operation: CloudDelivery['operation'];
  /** The task that is continued. Absent for a new task until the service has created it. */
  taskId?: string;
  registeredAt: number;
  draftRevision: number;
  request: CreateSession;
  /** What the window can restore if the message has failed. */
  draft?: CloudWindowDraft;
  projectAssignment?: string;
  /** The window that sent the message. Absent if it is gone; then every window can recover the draft. */
  owner?: string;
  sequence: number;
  state: CloudDelivery['state'];
  errorCode?: string;
  /** The user has stopped the task before the message was sent. It waits for `resume`. */
  isHeld?: boolean;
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
> & {
  owner: string;
  /** When the user has sent the message. The default is now. */
  registeredAt?: number;
};

/** A message that the service does not have yet. */
export interface WaitingMessage {
  attemptId: string;
  text: string;
  fileCount: number;
  registeredAt: number;
  /** The message waits for `resume`. */
  isHeld: boolean;
  /** False while nobody can tell whether the message has arrived. */
  canWithdraw: boolean;
}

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
      .map((attempt) => {
        const { attemptId, request, registeredAt, isHeld = false, draft } = attempt;
        const [first] = request.prompt;
        return {
          attemptId,
          text: draft?.text ?? (first?.type === 'text' ? first.text : ''),
          fileCount: request.prompt.filter(({ type }) => type === 'resource_link').length,
          registeredAt,
          isHeld,
          canWithdraw: hasNotLeft(attempt),
        };
      });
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

  #explain({ operation }: CloudAttempt, error: unknown): Partial<CloudAttempt> {
    const errorCode = classifyCloudProviderError(error);
    if (errorCode === 'TASK_BUSY') return undecidedPatch(errorCode);
    this.#options.log.warn('Failed to deliver a message to a cloud task', { code: errorCode });
    if (undecided.includes(errorCode)) return undecidedPatch(errorCode);
    const refused = { state: 'failed', rejected: true } as const;
    if (operation === 'continue') return { ...refused, errorCode };
    const taskId = readTaskOfRefusedPrompt(error);
    return taskId === undefined
      ? { ...refused, errorCode, resourceState: 'rejected' }
      : { ...refused, errorCode: undefined, resourceState: 'created', taskId };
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

  #readCursor(owner: string, cursor: string): number {
    const text = cursor.length > maxCursorLength ? '' : Buffer.from(cursor, 'base64url').toString();
    const { data } = cursorSchema.safeParse(parseJson(text));
    if (data?.owner !== owner || !sameCloudScope(data.scope, this.scope))
      throw new CloudProviderError('FORBIDDEN');
    return data.before;
  }
}

/** Tells whether a message is still here for certain. */
function hasNotLeft({ state, errorCode }: CloudAttempt): boolean {
  return state === 'unknown' && errorCode === 'TASK_BUSY';
}

function isOwnedBy({ owner }: CloudAttempt, window: string): boolean {
  return owner === undefined || owner === window;
}

function undecidedPatch(errorCode: CloudProviderErrorCode): Partial<CloudAttempt> {
  return {
    state: 'unknown',
    errorCode,
    resourceState: 'unknown',
    // One that may have arrived cannot be kept back.
    ...(errorCode !== 'TASK_BUSY' && { isHeld: false }),
  };
}

const refusedPromptSchema = z.object({ detail: z.object({ session_id: z.string().min(1) }) });

/** Returns the new task whose first message was refused. */
function readTaskOfRefusedPrompt(error: unknown): string | undefined {
  if (!(error instanceof ApiHttpError) || error.status !== 409) return undefined;
  return refusedPromptSchema.safeParse(error.payload).data?.detail.session_id;
}

function accepted(
  { operation }: CloudAttempt,
  { session_id: taskId, turn_id: turnId }: PromptReceipt,
): Partial<CloudAttempt> {
  return {
    state: 'accepted',
    errorCode: undefined,
    isHeld: false,
    sent: true,
    taskId,
    turnId,
    ...(operation === 'create' && { resourceState: 'created' }),
  };
}
