import type * as z from 'zod';
import { toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import type {
  CloudScheduleDefinition,
  SchedulerDelivery,
  SchedulerOperationView,
  schedulerCreateInputSchema,
  schedulerManageInputSchema,
  schedulerOperationInputSchema,
  schedulerOperationListInputSchema,
  schedulerPrepareInputSchema,
} from '#shared/cloud-schedules/records.ts';
import { toSchedule } from '#shared/cloud-schedules/trigger.ts';
import type { CloudAttachmentContext } from '#shared/cloud-tasks/attachments.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import { findScheduleProblem } from '#shared/scheduled-tasks/occurrences.ts';
import { ScheduleBaselines } from './schedule-baselines.ts';
import { isSameConfiguration, pathOf, ScheduleDirectory } from './schedule-directory.ts';
import {
  type AccessDeps,
  keptCodes,
  SchedulerAccess,
  type SchedulerCredential,
} from './scheduler-access.ts';
import type { SchedulerRequest } from './scheduler-client.ts';
import { SchedulerError } from './scheduler-error.ts';
import { type SchedulerOperation, SchedulerOperations, viewOf } from './scheduler-operations.ts';
import { mapSchedulerTask, schedulerTriggerToWire } from './scheduler-wire.ts';

/** What can keep the models or the files of a schedule from being read. */
const preparationCodes = [...keptCodes, 'CAPABILITY_UNAVAILABLE', 'STALE_CONTEXT'] as const;

type Input<Schema extends z.ZodType> = z.infer<Schema>;

interface PreparedFile {
  fileName: string;
  jupaId: string;
}

interface Deps extends AccessDeps {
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

/** Manages the schedules of tasks that run while the application is closed. */
export class CloudScheduledTaskService {
  readonly directory: ScheduleDirectory;
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #access: SchedulerAccess;
  readonly #operations: SchedulerOperations;
  readonly #baselines: ScheduleBaselines;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
    this.#access = new SchedulerAccess(deps, this.#now);
    this.#baselines = new ScheduleBaselines(this.#now);
    this.#operations = new SchedulerOperations(this.#now);
    this.directory = new ScheduleDirectory({
      access: this.#access,
      baselines: this.#baselines,
      admitSessions: deps.admitSessions,
    });
  }

  /** Another epoch means that the window has reloaded. Returns false for a known window. */
  registerWindow(window: string, epoch: string): boolean {
    const known = this.#access.windows.get(window);
    if (known !== undefined && known !== epoch) this.closeWindow(window);
    this.#access.registerWindow(window, epoch);
    return known === undefined;
  }

  closeWindow(window: string): void {
    this.#access.closeWindow(window);
    this.#operations.closeWindow(window);
    this.#baselines.closeWindow(window);
  }

  dispose(): void {
    for (const window of this.#access.windows.keys()) this.closeWindow(window);
    this.#access.dispose();
    this.prune();
  }

  /** Reserves an operation, whose outcome can then be asked for by its id. */
  prepare(
    window: string,
    input: Input<typeof schedulerPrepareInputSchema>,
  ): { operationId: string } {
    this.#access.guard(window, input.scope);
    this.#access.requireConfiguration();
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
    this.#access.guard(window, scope);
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
      const { raw, task } = await this.directory.readTask(window, scope, taskId, limited);
      if (action === 'delete') return { method: 'DELETE', path, query: user };
      if (!task.supported) throw new SchedulerError('CAPABILITY_UNAVAILABLE');
      if (action === 'run-once' && task.status !== 'active') throw new SchedulerError('CONFLICT');
      if (action !== 'update') return { method: 'POST', path: `${path}/${action}`, body: user };
      if (!change) throw new SchedulerError('PROTOCOL_UNSUPPORTED');
      const { definition, baselineId } = change;
      const baseline = this.#baselines.require(window, scope, taskId, baselineId);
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
    const { scope } = this.#access;
    this.#operations.prune(scope);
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
      this.#access.invalidate();
      return result;
    };
    try {
      this.#operations.lock(operation);
      const credential = await this.#access.acquire(window, scope, limited);
      const request = await build(credential, limited);
      this.#access.guard(window, scope, credential.epoch);
      limited.throwIfAborted();
      operation.state = 'pending';
      operation.sent = true;
      const answer = await this.#access.send(credential, { ...request, signal: limited });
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
    this.#access.guard(window, scope);
    this.prune();
    return this.#operations.require(window, scope, operationId);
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
