import { randomUUID } from 'node:crypto';
import type * as z from 'zod';
import { toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import type {
  CloudExecution,
  CloudScheduleDefinition,
  CloudScheduledTask,
  SchedulerDelivery,
  SchedulerExecutionPage,
  SchedulerOperationView,
  SchedulerPage,
  SchedulerSessionPage,
  schedulerCreateInputSchema,
  schedulerExecutionInputSchema,
  schedulerExecutionsInputSchema,
  schedulerGetInputSchema,
  schedulerListInputSchema,
  schedulerManageInputSchema,
  schedulerOperationInputSchema,
  schedulerOperationListInputSchema,
  schedulerPeekInputSchema,
  schedulerPrepareInputSchema,
  schedulerSessionsInputSchema,
} from '#shared/cloud-schedules/records.ts';
import { toSchedule } from '#shared/cloud-schedules/trigger.ts';
import type { CloudAttachmentContext } from '#shared/cloud-tasks/attachments.ts';
import { cloudIdSchema } from '#shared/cloud-tasks/cloud-records.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import { findScheduleProblem } from '#shared/scheduled-tasks/occurrences.ts';
import type { CloudContext, CloudLease } from '../connection/cloud-context.ts';
import { SchedulerReadCache } from './read-cache.ts';
import { requestScheduler, type SchedulerRequest } from './scheduler-client.ts';
import { SchedulerError } from './scheduler-error.ts';
import { type SchedulerOperation, SchedulerOperations, viewOf } from './scheduler-operations.ts';
import {
  mapSchedulerExecutions,
  mapSchedulerList,
  mapSchedulerSessions,
  mapSchedulerTask,
  schedulerConfigurationFingerprint,
  schedulerTriggerToWire,
} from './scheduler-wire.ts';

const maxBaselines = 100;
const maxBaselineBytes = 20 * 1024 * 1024;
const baselineMs = 5 * 60_000;
const maxLookupPages = 5;
const keptCodes = ['AUTH_REQUIRED', 'NETWORK_UNAVAILABLE', 'IDENTITY_NOT_READY'] as const;
/** What can keep the models or the files of a schedule from being read. */
const preparationCodes = [...keptCodes, 'CAPABILITY_UNAVAILABLE', 'STALE_CONTEXT'] as const;

type Input<Schema extends z.ZodType> = z.infer<Schema>;

interface SchedulerBaseline {
  owner: string;
  scope: CloudScope;
  taskId: string;
  raw: Record<string, unknown>;
  bytes: number;
  expires: number;
}

interface SchedulerCredential {
  lease: CloudLease;
  owner: { userId: string };
  apiBaseUrl: string;
  revision: number;
  epoch: string;
}

interface PreparedFile {
  fileName: string;
  jupaId: string;
}

interface Deps {
  context: Pick<
    CloudContext,
    'acquireSchedulerCredential' | 'getCredentialRevision' | 'getScopeSnapshot' | 'isCurrent'
  >;
  /** Returns undefined if the deployment has no scheduler. */
  configuration: () => { apiBaseUrl: string } | undefined;
  fetch: typeof globalThis.fetch;
  /** Lets the window open the tasks that schedules have started. */
  admitSessions: (window: string, scope: CloudScope, taskIds: string[]) => void;
  /** Returns the ids of the models that tasks can use. */
  listModes: (window: string, scope: CloudScope, signal?: AbortSignal) => Promise<string[]>;
  /** Keeps uploaded files until they are released. */
  holdAttachments: (
    window: string,
    scope: CloudScope,
    items: { id: string; context: CloudAttachmentContext }[],
  ) => { attachments: PreparedFile[]; release: () => void };
  now?: () => number;
}

/**
 * Calls the scheduler that runs tasks while the application is closed. Every call is made for one window and one cloud
 * scope, and fails once either has changed.
 */
export class CloudScheduledTaskService {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #cache: SchedulerReadCache;
  readonly #operations: SchedulerOperations;
  readonly #baselines = new Map<string, SchedulerBaseline>();
  /** The epoch of each registered window. */
  readonly #windows = new Map<string, string>();
  #configuration: { apiBaseUrl?: string; revision: number } = { revision: 0 };
  #isDisposed = false;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
    this.#cache = new SchedulerReadCache(this.#now);
    this.#operations = new SchedulerOperations(this.#now);
  }

  /** Another epoch means that the window has reloaded. Returns false for a known window. */
  registerWindow(window: string, epoch: string): boolean {
    const known = this.#windows.get(window);
    if (known !== undefined && known !== epoch) this.closeWindow(window);
    this.#windows.set(window, epoch);
    return known === undefined;
  }

  closeWindow(window: string): void {
    this.#windows.delete(window);
    this.#operations.closeWindow(window);
    for (const [id, { owner }] of this.#baselines) if (owner === window) this.#baselines.delete(id);
  }

  dispose(): void {
    for (const window of this.#windows.keys()) this.closeWindow(window);
    this.#isDisposed = true;
    this.prune();
  }

  /** Throws unless the window may still act in the scope. */
  guard(window: string, scope: CloudScope, epoch?: string): void {
    const snapshot = this.#deps.context.getScopeSnapshot();
    if (this.#isDisposed || !sameCloudScope(scope, snapshot.scope))
      throw new SchedulerError('STALE_CONTEXT');
    const current = this.#windows.get(window);
    if (current === undefined) throw new SchedulerError('FORBIDDEN');
    if (epoch !== undefined && epoch !== current) throw new SchedulerError('ABORTED');
    if (!snapshot.ready) throw new SchedulerError('IDENTITY_NOT_READY');
  }

  async acquire(
    window: string,
    scope: CloudScope,
    signal?: AbortSignal,
  ): Promise<SchedulerCredential> {
    this.guard(window, scope);
    const epoch = this.#windows.get(window)!;
    const { apiBaseUrl, revision } = this.#requireConfiguration();
    const result = await this.#deps.context.acquireSchedulerCredential(scope, signal);
    this.guard(window, scope, epoch);
    if (signal?.aborted || result.kind === 'aborted') throw new SchedulerError('ABORTED');
    if (result.kind === 'not-ready') throw new SchedulerError('IDENTITY_NOT_READY');
    if (result.kind === 'error')
      throw new SchedulerError(keptCodes.find((code) => code === result.code) ?? 'STALE_CONTEXT');
    const { lease, owner } = result;
    if (this.#readConfiguration().revision !== revision || !this.#deps.context.isCurrent(lease))
      throw new SchedulerError('STALE_CONTEXT');
    if (!cloudIdSchema.safeParse(owner.userId).success)
      throw new SchedulerError('IDENTITY_NOT_READY');
    return { lease, owner, apiBaseUrl, revision, epoch };
  }

  /** Runs a read and returns its result, unless what it depended on has changed. */
  async readDirectory<Result>(
    window: string,
    scope: CloudScope,
    read: () => Promise<Result>,
  ): Promise<Result> {
    this.guard(window, scope);
    const { revision } = this.#requireConfiguration();
    const epoch = this.#windows.get(window);
    const credentialRevision = this.#deps.context.getCredentialRevision();
    const result = await read();
    this.guard(window, scope, epoch);
    const configuration = this.#readConfiguration();
    const isSame =
      configuration.apiBaseUrl !== undefined &&
      configuration.revision === revision &&
      this.#deps.context.getCredentialRevision() === credentialRevision;
    if (!isSame) throw new SchedulerError('STALE_CONTEXT');
    return result;
  }

  async list(
    window: string,
    { scope, page, size, sort, keyword, background }: Input<typeof schedulerListInputSchema>,
  ): Promise<SchedulerPage<CloudScheduledTask>> {
    const query = { page, size, sort, keyword };
    const result = await this.#read(window, scope, { path: '/tasks', query, background }, (body) =>
      mapSchedulerList(body, page, size),
    );
    this.#admit(
      window,
      scope,
      result.items.map(({ latestExecution }) => latestExecution?.sessionId),
    );
    return result;
  }

  async get(
    window: string,
    { scope, taskId, retainBaseline }: Input<typeof schedulerGetInputSchema>,
  ): Promise<{ task: CloudScheduledTask; baselineId: string }> {
    const { raw, task } = await this.#readTask(window, scope, taskId);
    this.prune();
    // An editor that was closed does not say so.
    if (retainBaseline) this.#dropRetainedBaselines(window, taskId);
    const bytes = Buffer.byteLength(toExactJson(raw));
    const held = Array.from(this.#baselines.values(), (baseline) => baseline.bytes);
    const total = held.reduce((sum, size) => sum + size, bytes);
    if (held.length >= maxBaselines || total > maxBaselineBytes)
      throw new SchedulerError('CAPACITY_EXCEEDED');
    const baselineId = randomUUID();
    const expires = retainBaseline ? Infinity : this.#now() + baselineMs;
    this.#baselines.set(baselineId, { owner: window, scope, taskId, raw, bytes, expires });
    return { task, baselineId };
  }

  /** Tells whether the task has changed since `get` returned the baseline. */
  async peek(
    window: string,
    { scope, baselineId, taskId }: Input<typeof schedulerPeekInputSchema>,
  ): Promise<{ missing: boolean; changed: boolean; task?: CloudScheduledTask }> {
    this.guard(window, scope);
    const baseline = this.#requireBaseline(window, scope, taskId, baselineId);
    try {
      const { raw, task } = await this.#readTask(window, scope, taskId);
      return { missing: false, changed: !isSameConfiguration(baseline.raw, raw), task };
    } catch (error) {
      if (error instanceof SchedulerError && error.code === 'NOT_FOUND' && error.status === 404)
        return { missing: true, changed: true };
      throw error;
    }
  }

  async executions(
    window: string,
    input: Input<typeof schedulerExecutionsInputSchema>,
  ): Promise<SchedulerExecutionPage> {
    const { scope, taskId, from, to, limit, cursor, background } = input;
    const path = taskId === undefined ? '/executions' : `${pathOf(taskId)}/executions`;
    const query = { from, to, limit, cursor, statuses: input.statuses?.join(',') };
    const page = await this.#read(window, scope, { path, query, background }, (body) =>
      mapSchedulerExecutions(body, limit),
    );
    this.#admit(
      window,
      scope,
      page.items.map(({ sessionId }) => sessionId),
    );
    return page;
  }

  /** Looks for one run among those that were due at its time. */
  async execution(
    window: string,
    { scope, taskId, executionId, scheduledAt }: Input<typeof schedulerExecutionInputSchema>,
  ): Promise<{ kind: 'found'; execution: CloudExecution } | { kind: 'unresolved' }> {
    const instant = Date.parse(scheduledAt);
    const from = new Date(instant - 1).toISOString();
    const to = new Date(instant + 2).toISOString();
    const followed = new Set<string>();
    let cursor: string | undefined;
    for (let page = 0; page < maxLookupPages; page++) {
      const found = await this.executions(window, { scope, from, to, limit: 100, cursor });
      const execution = found.items.find((run) => run.id === executionId && run.taskId === taskId);
      if (execution) return { kind: 'found', execution };
      if (!found.hasMore) break;
      cursor = found.nextCursor;
      if (cursor === undefined || followed.has(cursor))
        throw new SchedulerError('PROTOCOL_UNSUPPORTED');
      followed.add(cursor);
    }
    return { kind: 'unresolved' };
  }

  async sessions(
    window: string,
    { scope, taskId, offset, limit }: Input<typeof schedulerSessionsInputSchema>,
  ): Promise<SchedulerSessionPage> {
    const path = `${pathOf(taskId)}/sessions`;
    const page = await this.#read(window, scope, { path, query: { offset, limit } }, (body) =>
      mapSchedulerSessions(body, offset, limit),
    );
    this.#admit(
      window,
      scope,
      page.items.map(({ sessionId }) => sessionId),
    );
    return page;
  }

  /** Reserves an operation, whose outcome can then be asked for by its id. */
  prepare(
    window: string,
    input: Input<typeof schedulerPrepareInputSchema>,
  ): { operationId: string } {
    this.guard(window, input.scope);
    this.#requireConfiguration();
    this.prune();
    const { operationId } = this.#operations.add(window, input.scope, input);
    return { operationId };
  }

  operation(
    window: string,
    { scope, operationId }: Input<typeof schedulerOperationInputSchema>,
  ): SchedulerOperationView {
    return viewOf(this.#requireOperation(window, scope, operationId));
  }

  operationList(
    window: string,
    { scope, offset, limit }: Input<typeof schedulerOperationListInputSchema>,
  ): { items: SchedulerOperationView[]; hasMore: boolean } {
    this.guard(window, scope);
    this.prune();
    const all = this.#operations.list(window, scope);
    const items = all.slice(offset, offset + limit).map(viewOf);
    return { items, hasMore: offset + limit < all.length };
  }

  dismiss(
    window: string,
    { scope, operationId }: Input<typeof schedulerOperationInputSchema>,
  ): void {
    const operation = this.#requireOperation(window, scope, operationId);
    if (operation.state === 'pending') throw new SchedulerError('TASK_BUSY');
    this.#operations.remove(operation);
  }

  create(
    window: string,
    input: Input<typeof schedulerCreateInputSchema>,
    signal?: AbortSignal,
  ): Promise<SchedulerDelivery> {
    const { scope, operationId, definition, enabled, draftId = '', attachmentIds = [] } = input;
    const operation = this.#takeOperation(window, scope, operationId, 'create');
    return this.#run(operation, signal, async ({ owner }, limited) => {
      await this.#assertDefinition(window, scope, definition, limited);
      const context = { kind: 'create' as const, draftId };
      const held =
        attachmentIds.length > 0
          ? this.#deps.holdAttachments(
              window,
              scope,
              attachmentIds.map((id) => ({ id, context })),
            )
          : undefined;
      operation.releaseAttachments = held?.release;
      const { name, trigger } = definition;
      const files = held?.attachments.map(({ fileName, jupaId }) => {
        return { file_name: fileName, jupa_id: jupaId };
      });
      const body = {
        owner: { user_id: owner.userId },
        name,
        description: '',
        trigger: schedulerTriggerToWire(trigger),
        target: { kind: 'cloud_session', payload: { ...toPayload(definition), files } },
        schedule_by: 'cloud',
        status: enabled === false ? 'paused' : 'active',
        delete_after_run: false,
      };
      return { method: 'POST', path: '/tasks', body };
    });
  }

  manage(
    window: string,
    { action, scope, operationId, taskId, change }: Input<typeof schedulerManageInputSchema>,
    signal?: AbortSignal,
  ): Promise<SchedulerDelivery> {
    const operation = this.#takeOperation(window, scope, operationId, action);
    if (operation.taskId !== taskId) throw new SchedulerError('CONFLICT');
    const path = pathOf(taskId);
    return this.#run(operation, signal, async ({ owner }, limited) => {
      const user = { user_id: owner.userId };
      const { raw, task } = await this.#readTask(window, scope, taskId, limited);
      if (action === 'delete') return { method: 'DELETE', path, query: user };
      if (!task.supported) throw new SchedulerError('CAPABILITY_UNAVAILABLE');
      if (action === 'run-once' && task.status !== 'active') throw new SchedulerError('CONFLICT');
      if (action !== 'update') return { method: 'POST', path: `${path}/${action}`, body: user };
      if (!change) throw new SchedulerError('PROTOCOL_UNSUPPORTED');
      const { definition, baselineId } = change;
      const baseline = this.#requireBaseline(window, scope, taskId, baselineId);
      if (!isSameConfiguration(baseline.raw, raw)) throw new SchedulerError('CONFLICT');
      await this.#assertDefinition(window, scope, definition, limited, raw);
      const target = isRecord(raw.target) ? raw.target : {};
      const kept = isRecord(target.payload) ? target.payload : {};
      const { name, trigger } = definition;
      const body = {
        ...user,
        name,
        trigger: schedulerTriggerToWire(trigger, isRecord(raw.trigger) ? raw.trigger : undefined),
        target: { ...target, payload: { ...kept, ...toPayload(definition) } },
      };
      return { method: 'PATCH', path, body };
    });
  }

  /** Drops what belongs to another scope or is too old. */
  prune(): void {
    const { scope } = this.#deps.context.getScopeSnapshot();
    this.#operations.prune(this.#isDisposed ? undefined : scope);
    const now = this.#now();
    for (const [id, baseline] of this.#baselines)
      if (baseline.expires <= now || !sameCloudScope(baseline.scope, scope))
        this.#baselines.delete(id);
  }

  /** Sends the request that `build` returns. Failures before that are thrown, because nothing has happened. */
  async #run(
    operation: SchedulerOperation,
    signal: AbortSignal | undefined,
    build: (credential: SchedulerCredential, signal: AbortSignal) => Promise<SchedulerRequest>,
  ): Promise<SchedulerDelivery> {
    const { scope, owner: window, abort } = operation;
    const limited = signal ? AbortSignal.any([signal, abort.signal]) : abort.signal;
    const settle = (result: SchedulerDelivery): SchedulerDelivery => {
      operation.state = result.delivery;
      operation.result = result;
      operation.releaseAttachments?.();
      if (result.delivery !== 'unknown') this.#operations.unlock(operation);
      this.#cache.invalidate();
      return result;
    };
    try {
      this.#operations.lock(operation);
      const credential = await this.acquire(window, scope, limited);
      const request = await build(credential, limited);
      this.guard(window, scope, credential.epoch);
      limited.throwIfAborted();
      operation.state = 'pending';
      operation.sent = true;
      const answer = await this.#send(credential, { ...request, signal: limited });
      const taskId = operation.taskId ?? mapSchedulerTask(answer).id;
      return settle({ delivery: 'confirmed', taskId });
    } catch (reason) {
      const error =
        reason instanceof SchedulerError
          ? reason
          : new SchedulerError(
              preparationCodes.find((known) => hasErrorCode(reason, known)) ?? 'ABORTED',
            );
      const { code, status = 0 } = error;
      if (!operation.sent) {
        settle({ delivery: 'rejected', code });
        throw error;
      }
      const isRefused = status >= 400 && status < 500 && code !== 'NETWORK_UNAVAILABLE';
      return settle({ delivery: isRefused ? 'rejected' : 'unknown', code });
    }
  }

  #takeOperation(
    window: string,
    scope: CloudScope,
    operationId: string,
    kind: SchedulerOperation['kind'],
  ): SchedulerOperation {
    const operation = this.#requireOperation(window, scope, operationId);
    if (operation.owner !== window || operation.kind !== kind) throw new SchedulerError('CONFLICT');
    // A repeat must not send the request again.
    if (operation.state !== 'prepared') throw new SchedulerError('TASK_BUSY');
    return operation;
  }

  #requireOperation(window: string, scope: CloudScope, operationId: string): SchedulerOperation {
    this.guard(window, scope);
    this.prune();
    return this.#operations.require(window, scope, operationId);
  }

  #requireBaseline(
    window: string,
    scope: CloudScope,
    taskId: string,
    baselineId: string,
  ): SchedulerBaseline {
    this.prune();
    const baseline = this.#baselines.get(baselineId);
    const isOwn =
      baseline?.owner === window &&
      baseline.taskId === taskId &&
      sameCloudScope(baseline.scope, scope);
    if (!isOwn) throw new SchedulerError('CONFLICT');
    return baseline;
  }

  #dropRetainedBaselines(window: string, taskId: string): void {
    for (const [id, { owner, expires, taskId: known }] of this.#baselines)
      if (owner === window && known === taskId && expires === Infinity) this.#baselines.delete(id);
  }

  async #assertDefinition(
    window: string,
    scope: CloudScope,
    { trigger, modeId }: CloudScheduleDefinition,
    signal: AbortSignal,
    current?: Record<string, unknown>,
  ): Promise<void> {
    const known = current && mapSchedulerTask(current);
    // A schedule that is over can still be renamed.
    const isSame = known?.trigger && toExactJson(known.trigger) === toExactJson(trigger);
    if (!isSame && findScheduleProblem(toSchedule(trigger), this.#now()))
      throw new SchedulerError('PROTOCOL_UNSUPPORTED');
    if (modeId === undefined || modeId === known?.modeId) return;
    const modes = await this.#deps.listModes(window, scope, signal);
    if (!modes.includes(modeId)) throw new SchedulerError('CAPABILITY_UNAVAILABLE');
  }

  async #readTask(
    window: string,
    scope: CloudScope,
    taskId: string,
    signal?: AbortSignal,
  ): Promise<{ raw: Record<string, unknown>; task: CloudScheduledTask }> {
    const read = { path: pathOf(taskId), signal };
    const result = await this.#read(window, scope, read, (body) => {
      const task = mapSchedulerTask(body);
      if (task.id !== taskId) throw new SchedulerError('PROTOCOL_UNSUPPORTED');
      return { raw: body as Record<string, unknown>, task };
    });
    this.#admit(window, scope, [result.task.latestExecution?.sessionId]);
    return result;
  }

  async #read<Result extends object>(
    window: string,
    scope: CloudScope,
    { background, ...request }: Omit<SchedulerRequest, 'method'> & { background?: boolean },
    decode: (body: unknown) => Result,
  ): Promise<Result> {
    // The token may be renewed here, which would look like a change during the read.
    const credential = await this.acquire(window, scope, request.signal);
    return this.readDirectory(window, scope, async () => {
      const { owner, apiBaseUrl } = credential;
      const key = JSON.stringify([scope, owner.userId, apiBaseUrl, request.path, request.query]);
      const cached = background ? this.#cache.get(key) : undefined;
      if (cached) return cached as Result;
      const { epoch } = this.#cache;
      const result = decode(await this.#send(credential, { ...request, method: 'GET' }));
      if (background) this.#cache.set(key, result, epoch);
      return result;
    });
  }

  #send({ apiBaseUrl, lease }: SchedulerCredential, request: SchedulerRequest): Promise<unknown> {
    return requestScheduler({ apiBaseUrl, token: lease.token }, request, this.#deps.fetch);
  }

  #admit(window: string, scope: CloudScope, ids: (string | undefined)[]): void {
    const known = ids.filter((id) => id !== undefined);
    if (known.length > 0) this.#deps.admitSessions(window, scope, known);
  }

  #requireConfiguration(): { apiBaseUrl: string; revision: number } {
    const { apiBaseUrl, revision } = this.#readConfiguration();
    if (apiBaseUrl === undefined) throw new SchedulerError('CAPABILITY_UNAVAILABLE');
    return { apiBaseUrl, revision };
  }

  /** Counts each change of the configuration. */
  #readConfiguration(): { apiBaseUrl?: string; revision: number } {
    const apiBaseUrl = this.#deps.configuration()?.apiBaseUrl;
    const { revision } = this.#configuration;
    if (apiBaseUrl !== this.#configuration.apiBaseUrl) {
      this.#configuration = { apiBaseUrl, revision: revision + 1 };
      this.#cache.invalidate();
    }
    return this.#configuration;
  }
}

function pathOf(taskId: string): string {
  return `/tasks/${encodeURIComponent(taskId)}`;
}

function isSameConfiguration(a: unknown, b: unknown): boolean {
  return schedulerConfigurationFingerprint(a) === schedulerConfigurationFingerprint(b);
}

function toPayload({ prompt, modeId }: CloudScheduleDefinition): Record<string, unknown> {
  const keys = findMentionTokens(prompt).flatMap(({ kind, body }) =>
    kind === 'mcp-server' ? (/^[^:\s]+(?=:|$)/.exec(body) ?? []) : [],
  );
  const connectors = [...new Set(keys)];
  return {
    delivery_mode: 'isolated',
    prompt,
    required_connectors: connectors.length > 0 ? connectors : undefined,
    mode: modeId,
  };
}
