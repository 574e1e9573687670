import { backoffDelay } from '#shared/async/backoff.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import {
  type CloudDirectoryHead,
  cloudDirectoryHeadSchema,
} from '#shared/cloud-tasks/directory.ts';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { CloudTaskError, type CloudTaskErrorCode } from '../connection/cloud-task-error.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import { type ActivityHint, DirectoryEntries } from './directory-entries.ts';
import type { TaskPage } from './directory-provider.ts';

interface Options {
  /** Returns the computer whose tasks are listed, or undefined if they run in the cloud. */
  deviceId: () => string | undefined;
  scope: () => CloudScope;
  ready: () => boolean;
  /** Whether the service announces changes now. Otherwise the list is read from time to time. */
  isNotified: () => boolean;
  publish: (head: CloudDirectoryHead) => void;
  /** Called for a task that the user has started or continued. */
  onActive: (taskId: string) => void;
  list: (signal: AbortSignal) => Promise<TaskPage>;
  get: (taskId: string, signal: AbortSignal) => Promise<CloudTaskItem>;
  log: CategoryLogger;
}

const minIntervalMs = 1000;
const minWaitMs = 100;
const cacheMs = 3000;
const periodMs = 30_000;
const retryBackoff = { firstMs: 1000, maxMs: 60_000 };
const maxConsumers = 20;

/** Another attempt would fail in the same way until the configuration or the identity changes. */
const finalErrors: readonly CloudTaskErrorCode[] = [
  'AUTH_REQUIRED',
  'CAPABILITY_UNAVAILABLE',
  'FORBIDDEN',
  'PROTOCOL_UNSUPPORTED',
];

/** Keeps one list of the newest tasks current for all windows that watch it, with as few requests as possible. */
export class CloudDirectoryRefreshCoordinator {
  readonly #options: Options;
  /** The subscriptions of each window. */
  readonly #windows = new Map<string, Set<string>>();
  readonly #entries = new DirectoryEntries();
  #head: CloudDirectoryHead;
  #fingerprint = '';
  #fetchedAt = 0;
  #flight: { controller: AbortController; done: Promise<void> } | undefined;
  #timer: NodeJS.Timeout | undefined;
  /** When the timer fires. */
  #dueAt = Infinity;
  #isDirty = true;
  #failures = 0;
  #nextAllowedAt = 0;
  #lastStartedAt = -Infinity;
  #nextPeriodicAt = 0;
  #isBlocked = false;
  #isSuspended = false;

  constructor(options: Options) {
    this.#options = options;
    this.#head = {
      scope: options.scope(),
      directoryGeneration: 0,
      revision: 0,
      fetchedAt: 0,
      items: [],
      updated: [],
      removedIds: [],
    };
  }

  get isWatched(): boolean {
    return [...this.#windows.values()].some(({ size }) => size > 0);
  }

  get #isEligible(): boolean {
    return this.isWatched && !this.#isSuspended && !this.#isBlocked && this.#options.ready();
  }

  /** Whether the last refresh has failed. */
  get hasFailed(): boolean {
    return this.#failures > 0;
  }

  registerWindow(owner: string): void {
    if (!this.#windows.has(owner)) this.#windows.set(owner, new Set());
  }

  releaseWindow(owner: string): void {
    this.#windows.delete(owner);
    this.#pump();
  }

  /** Begins or ends a subscription of a registered window. A window has at most 20. */
  watch(owner: string, subscriptionId: string, isActive: boolean): void {
    const consumers = this.#windows.get(owner);
    if (!consumers) return;
    const isAccepted = consumers.has(subscriptionId) || consumers.size < maxConsumers;
    if (isActive && isAccepted) consumers.add(subscriptionId);
    else consumers.delete(subscriptionId);
    const { deviceId, log } = this.#options;
    const change = { owner, subscriptionId, active: isActive };
    if (deviceId() !== undefined)
      log.info('Remote directory subscription changed', { ...this.diagnostic(), ...change });
    this.#pump();
  }

  /** Takes what an open session says, which is known before the service reports it. */
  observe(taskId: string, hint: ActivityHint, connected: boolean): void {
    const hasChanged = this.#entries.observe(taskId, hint, connected);
    if (hint === 'active') this.#options.onActive(taskId);
    if (!hasChanged) return;
    this.publish();
    this.#nextPeriodicAt = Math.min(this.#nextPeriodicAt, Date.now() + periodMs);
    this.#pump();
  }

  /** Takes a task that was read on its own. */
  observeTask(task: CloudTaskItem): void {
    this.#entries.put(task);
    this.publish();
  }

  /** Takes note that a task no longer exists. */
  remove(taskId: string): void {
    this.#entries.remove(taskId);
    this.publish();
  }

  /** Has the list read again, as soon as somebody looks at it. */
  invalidate(taskId?: string): void {
    if (taskId !== undefined) this.#entries.tracked.add(taskId);
    this.#isDirty = true;
    this.#pump();
  }

  /** Tries again at once after failures, because the service can be reached again or the configuration has changed. */
  unblock(): void {
    this.#isBlocked = false;
    this.#failures = 0;
    this.#nextAllowedAt = 0;
    this.invalidate();
  }

  /** Looks for changes from time to time from now on, because the service can no longer announce them. */
  onNotificationsLost(): void {
    this.#nextPeriodicAt = Date.now() + periodMs;
    this.#pump();
  }

  /** Ends or begins the refreshes while the computer sleeps. */
  suspend(isSuspended: boolean): void {
    this.#isSuspended = isSuspended;
    if (isSuspended) this.#pump();
    else this.invalidate();
  }

  /** Returns a list that is at most three seconds old, or the last known one while no refresh may start. */
  async head(force = false): Promise<CloudDirectoryHead> {
    const now = Date.now();
    if (!force && now - this.#fetchedAt < cacheMs) return this.#head;
    if (force) this.#isDirty = true;
    const mayStart =
      this.#isEligible && now >= this.#nextAllowedAt && now - this.#lastStartedAt >= minIntervalMs;
    if (this.#flight) await this.#flight.done;
    else if (mayStart) await this.#start();
    else {
      this.#pump();
      if (!this.#entries.page) throw new CloudTaskError('NETWORK_UNAVAILABLE');
    }
    return this.#head;
  }

  /** Reads the list at the user's request, also after failures. */
  async retryHead(): Promise<CloudDirectoryHead> {
    const { directoryGeneration } = this.#head;
    if (!this.#flight) {
      this.unblock();
      if (!this.#isEligible) throw new CloudTaskError('NETWORK_UNAVAILABLE');
      const waitMs = this.#lastStartedAt + minIntervalMs - Date.now();
      if (waitMs > 0) await new Promise((resolve) => setTimeout(resolve, waitMs));
    }
    if (directoryGeneration !== this.#head.directoryGeneration)
      throw new CloudTaskError('STALE_CONTEXT');
    await (this.#flight?.done ?? this.#start());
    return this.#head;
  }

  getSnapshot(): CloudDirectoryHead {
    return this.#head;
  }

  /** Publishes the list if it has changed. */
  publish(force = false): void {
    const { scope, publish } = this.#options;
    const content = {
      scope: scope(),
      directoryGeneration: this.#head.directoryGeneration,
      ...this.#entries.read(),
      ...(this.#options.deviceId() !== undefined &&
        this.#entries.page && { complete: !this.#entries.page.hasMore }),
    };
    const fingerprint = JSON.stringify(content);
    if (!force && fingerprint === this.#fingerprint) return;
    this.#fingerprint = fingerprint;
    const revision = this.#head.revision + 1;
    const fetchedAt = this.#fetchedAt;
    this.#head = cloudDirectoryHeadSchema.parse({ ...content, revision, fetchedAt });
    publish(this.#head);
  }

  /** Forgets everything that was read. After a change of identity, the windows have to watch again. */
  reset(identityChanged: boolean): void {
    const { deviceId, log } = this.#options;
    this.#flight?.controller.abort();
    this.#flight = undefined;
    this.#entries.clear();
    this.#fetchedAt = 0;
    this.#lastStartedAt = -Infinity;
    this.#nextPeriodicAt = 0;
    if (identityChanged) for (const consumers of this.#windows.values()) consumers.clear();
    const directoryGeneration = this.#head.directoryGeneration + 1;
    this.#head = { ...this.#head, directoryGeneration, revision: -1 };
    if (deviceId() !== undefined)
      log.info('Remote directory reset', { ...this.diagnostic(), identityChanged });
    this.publish(true);
    // The first list is published even if it is empty.
    this.#fingerprint = '';
    this.unblock();
  }

  /** Ends all refreshes. */
  dispose(): void {
    this.#windows.clear();
    this.#flight?.controller.abort();
    this.#stopTimer();
  }

  diagnostic(): Record<string, unknown> {
    const { deviceId, scope, ready } = this.#options;
    return {
      deviceId: deviceId(),
      scope: scope(),
      directoryGeneration: this.#head.directoryGeneration,
      ready: ready(),
      suspended: this.#isSuspended,
      blocked: this.#isBlocked,
      windows: Array.from(this.#windows, ([owner, { size }]) => ({ owner, consumers: size })),
      activities: Object.fromEntries(this.#entries.activities),
    };
  }

  /** Plans the next refresh. */
  #pump(): void {
    if (this.#flight || !this.#isEligible) return this.#stopTimer();
    const now = Date.now();
    const periodicAt = this.#options.isNotified() ? Infinity : this.#nextPeriodicAt;
    const at = Math.max(
      this.#nextAllowedAt,
      this.#lastStartedAt + minIntervalMs,
      this.#isDirty ? now : periodicAt,
    );
    const dueAt = Math.max(at, now + minWaitMs);
    // A change each moment must not put the refresh off for ever.
    if (this.#dueAt <= dueAt && this.#dueAt >= at) return;
    this.#stopTimer();
    if (dueAt === Infinity) return;
    const refresh = (): void => {
      this.#stopTimer();
      // Whoever needs the list learns of the failure by `head`.
      if (this.#isEligible && !this.#flight) this.#start().catch(() => {});
    };
    this.#dueAt = dueAt;
    this.#timer = setTimeout(refresh, dueAt - now).unref();
  }

  #stopTimer(): void {
    clearTimeout(this.#timer);
    this.#dueAt = Infinity;
  }

  #start(): Promise<void> {
    this.#stopTimer();
    const controller = new AbortController();
    const flight = { controller, done: this.#refresh(controller.signal) };
    this.#flight = flight;
    const end = (): void => {
      if (this.#flight !== flight) return;
      this.#flight = undefined;
      this.#pump();
    };
    flight.done.then(end, end);
    return flight.done;
  }

  async #refresh(signal: AbortSignal): Promise<void> {
    const { list, log } = this.#options;
    const sequence = this.#entries.sequence;
    const tracked = [...this.#entries.tracked];
    this.#lastStartedAt = Date.now();
    this.#isDirty = false;
    this.#entries.tracked.clear();
    try {
      const page = await list(signal);
      const missing = this.#entries.findMissing(page, tracked);
      const found = page.hasMore ? await this.#readEach(missing, signal) : [];
      signal.throwIfAborted();
      this.#entries.replace(page, { missing, found, sequence });
      this.#fetchedAt = Date.now();
      this.#nextPeriodicAt = this.#fetchedAt + periodMs;
      this.#failures = 0;
      this.publish();
    } catch (reason) {
      const error = toCloudTaskError(signal.aborted ? new CloudTaskError('STALE_CONTEXT') : reason);
      if (signal.aborted) throw error;
      for (const id of tracked) this.#entries.tracked.add(id);
      this.#isDirty = true;
      this.#isBlocked = finalErrors.includes(error.code);
      this.#nextAllowedAt = Date.now() + backoffDelay(this.#failures++, retryBackoff);
      log.warn('Failed to read the background tasks', { code: error.code });
      throw error;
    }
  }

  /** Returns those of the tasks that exist. */
  async #readEach(taskIds: readonly string[], signal: AbortSignal): Promise<CloudTaskItem[]> {
    const found = await mapWithConcurrency(taskIds, 4, async (id) => {
      try {
        return [await this.#options.get(id, signal)];
      } catch (error) {
        if (hasErrorCode(toCloudTaskError(error), 'NOT_FOUND')) return [];
        throw error;
      }
    });
    return found.flat();
  }
}
