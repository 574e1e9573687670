import type * as z from 'zod';
import { toPublicProjectId } from '#main/lib/device-sync/mobile-remote/project-ids.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { ChatMode, CreateSession } from '#shared/cloud-sessions/protocol.ts';
import type { CloudCreateResult, CloudDelivery } from '#shared/cloud-tasks/attempts.ts';
import type { CloudAttachmentContext } from '#shared/cloud-tasks/attachments.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import {
  type CloudContinueTaskInput,
  cloudContinueTaskInputSchema,
  type CloudCreateTaskInput,
  cloudCreateTaskInputSchema,
  type CloudMessageFields,
  type CloudWindowDraft,
} from '#shared/cloud-tasks/window-draft.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { blockStart as agentContentStart } from '#shared/messages/agent-content.ts';
import { CLOUD_TASK_EVENTS } from '#shared/tracking-events/cloud-tasks.ts';
import type { CloudContext } from '../connection/cloud-context.ts';
import { CloudTaskError, type CloudTaskErrorCode } from '../connection/cloud-task-error.ts';
import type { PreparedAttachment } from '../files/attachment-slot.ts';
import type { CloudTaskFileService } from '../files/cloud-task-file-service.ts';
import { type CloudAttempt, toCreateResult, toDelivery } from '../provider/cloud-attempt.ts';
import type { CloudAttemptService } from '../provider/cloud-attempts.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import { buildCloudPrompt } from './prompt.ts';

const log = createCategoryLogger('CloudTasks');

export type TrackEvent = (event: { event_type: string } & Record<string, unknown>) => void;

export interface SubmissionDeps {
  context: Pick<CloudContext, 'getScopeSnapshot'>;
  /** Reads the models that can run a task now. */
  readModels: (owner: string, scope: CloudScope, signal: AbortSignal) => Promise<ChatMode[]>;
  /** Throws if the message mentions something that the task could not use. */
  validateReferences: (
    owner: string,
    input: CloudMessageFields & { scope: CloudScope; taskId?: string },
  ) => Promise<void>;
  /** Returns a function that reports the skills and connectors of a message once it has arrived. */
  captureResourceSend?: (
    input: CloudMessageFields,
  ) => ((attemptId: string, taskId: string) => void) | undefined;
  attachments: CloudTaskFileService;
  track: TrackEvent;
  writeMs?: number;
}

/** Returns what delivers messages in the scope. Throws if the window may not send one. */
type Begin = (scope: CloudScope) => CloudAttemptService;

type Input = CloudCreateTaskInput | CloudContinueTaskInput;

/** The reasons of the project directory for which a task cannot be placed in a project. */
const metadataCodes: Partial<Record<string, CloudTaskErrorCode>> = {
  METADATA_DIRECTORY_STALE: 'STALE_CONTEXT',
  METADATA_ITEM_UNAVAILABLE: 'NOT_FOUND',
  METADATA_CLOUD_CREATION_UNAVAILABLE: 'CAPABILITY_UNAVAILABLE',
  METADATA_CONFIGURATION_EXPIRED: 'CAPABILITY_UNAVAILABLE',
  METADATA_DIRECTORY_REFRESH_REQUIRED: 'CAPABILITY_UNAVAILABLE',
};

/**
 * Prepares messages and hands them to the attempts, which deliver each once. As long as a message is being prepared, nothing of
 * it has left: then a failure is thrown, and the window still has the draft.
 */
export class CloudSubmissions {
  readonly #deps: SubmissionDeps;
  readonly #running = new SingleFlight<string, CloudAttempt>();
  /** The messages that are being prepared, with their windows. */
  readonly #preparing = new Map<AbortController, string>();

  constructor(deps: SubmissionDeps) {
    this.#deps = deps;
  }

  async create(owner: string, value: unknown, begin: Begin): Promise<CloudCreateResult> {
    const input = await this.#parse(cloudCreateTaskInputSchema, value, 'create');
    const { scope: _scope, attemptId: _id, ...draft } = input;
    const { attempts, attempt } = await this.#submit({
      owner,
      input,
      begin,
      operation: 'create',
      context: { kind: 'create', draftId: draft.draftId },
      fields: {
        draftRevision: draft.draftRevision,
        draft,
        ...(draft.projectId !== undefined && { projectAssignment: draft.projectId }),
      },
    });
    const result = toCreateResult(attempts.scope, attempt);
    if (!result) throw new CloudTaskError('STALE_CONTEXT');
    return result;
  }

  async continue(owner: string, value: unknown, begin: Begin): Promise<CloudDelivery> {
    const input = await this.#parse(cloudContinueTaskInputSchema, value, 'continue');
    const { scope: _scope, taskId, attemptId, ...message } = input;
    const { attempt } = await this.#submit({
      owner,
      input,
      begin,
      operation: 'continue',
      context: { kind: 'task', taskId },
      // The service may refuse the message after the window has let go of it.
      fields: {
        draftRevision: 0,
        taskId,
        draft: { ...message, draftId: attemptId, draftRevision: 0 },
      },
    });
    return toDelivery(attempt);
  }

  /** Ends the preparation of messages, of one window or of all. */
  abort(reason: CloudTaskError, owner?: string): void {
    for (const [controller, window] of this.#preparing)
      if (owner === undefined || owner === window) controller.abort(reason);
  }

  /** Hands the attachments of a draft over to the task that was made of it. */
  promote(
    owner: string,
    scope: CloudScope,
    { draftId, attachmentIds }: Pick<CloudWindowDraft, 'draftId' | 'attachmentIds'>,
    taskId: string,
  ): void {
    try {
      this.#deps.attachments.promote(Number(owner), scope, draftId, taskId, attachmentIds);
    } catch {
      log.debug('Initial attachment staging already released');
    }
  }

  async #parse<Fields>(
    schema: z.ZodType<Fields>,
    value: unknown,
    operation: CloudDelivery['operation'],
  ): Promise<Fields> {
    const { data } = schema.safeParse(value);
    return data ?? this.#refuse(operation, new CloudTaskError('PROTOCOL_UNSUPPORTED'));
  }

  async #submit({
    owner,
    input,
    begin,
    operation,
    context,
    fields,
  }: {
    owner: string;
    input: Input;
    begin: Begin;
    operation: CloudDelivery['operation'];
    context: CloudAttachmentContext;
    fields: Pick<CloudAttempt, 'draftRevision' | 'draft' | 'taskId' | 'projectAssignment'>;
  }): Promise<{ attempts: CloudAttemptService; attempt: CloudAttempt }> {
    const registeredAt = Date.now();
    const { attemptId } = input;
    let attempts: CloudAttemptService | undefined;
    let attempt: CloudAttempt | undefined;
    try {
      const services = (attempts = begin(input.scope));
      attempt = await this.#running.run(attemptId, async () => {
        const known = services.get(attemptId);
        // The window asks again what has become of the message, which was prepared before.
        if (known && hasText(known, input.text))
          return services.submit({ ...known, ...fields, owner, registeredAt });
        const held = this.#deps.attachments.hold(
          Number(owner),
          input.scope,
          input.attachmentIds.map((id) => ({ id, context })),
        );
        try {
          const request = await this.#prepare(owner, input, context, () => held.attachments);
          begin(input.scope);
          const reportSend = this.#deps.captureResourceSend?.(input);
          const submission = { attemptId, operation, owner, registeredAt, request, ...fields };
          const sent = await services.submit(submission);
          if (sent.state === 'accepted' && sent.taskId) reportSend?.(attemptId, sent.taskId);
          return sent;
        } finally {
          held.release();
        }
      });
      begin(input.scope);
      return { attempts: services, attempt };
    } catch (error) {
      const hasLeft = attempt !== undefined || attempts?.get(attemptId) !== undefined;
      return this.#refuse(operation, error, hasLeft ? undefined : input);
    }
  }

  /** Checks everything that the service would refuse, and returns the request. */
  async #prepare(
    owner: string,
    input: Input,
    context: CloudAttachmentContext,
    readHeld: () => PreparedAttachment[],
  ): Promise<CreateSession> {
    const { attachments, readModels, validateReferences, writeMs = 30_000 } = this.#deps;
    const { scope, modeId, thinkingLevel } = input;
    const { computerId, projectId } = 'draftId' in input ? input : {};
    const controller = new AbortController();
    this.#preparing.set(controller, owner);
    try {
      return await withDeadline(
        writeMs,
        async (signal) => {
          await validateReferences(owner, input);
          if (modeId !== undefined) {
            const models = await readModels(owner, scope, signal);
            if (!models.some(({ mode }) => mode === modeId))
              throw new CloudTaskError('CAPABILITY_UNAVAILABLE');
          }
          const files =
            context.kind === 'task'
              ? await attachments.prepareHeld(
                  Number(owner),
                  scope,
                  context.taskId,
                  readHeld,
                  signal,
                )
              : readHeld();
          return {
            prompt: buildCloudPrompt(input, files),
            ...(modeId !== undefined && { mode_id: modeId }),
            ...(thinkingLevel !== undefined && { thinking_level: thinkingLevel }),
            ...(computerId !== undefined && { desktop_device_id: computerId }),
            ...(projectId !== undefined && { project_id: toPublicProjectId(projectId) }),
          };
        },
        { signal: controller.signal, what: 'Preparing a message' },
      );
    } catch (error) {
      throw error instanceof DeadlineError ? new CloudTaskError('NETWORK_UNAVAILABLE') : error;
    } finally {
      this.#preparing.delete(controller);
    }
  }

  /** Reports a message that could not be sent. With `input`, the error says that nothing of it has left. */
  #refuse(operation: CloudDelivery['operation'], error: unknown, input?: Input): never {
    // The caller explains a full or damaged database.
    if (errorCode(error)?.startsWith('SQLITE_')) throw error;
    const metadataReason = errorMessage(error);
    const metadataCode = metadataCodes[metadataReason];
    const { code } = metadataCode
      ? { code: metadataCode }
      : errorCode(error) === undefined
        ? new CloudTaskError('PROTOCOL_UNSUPPORTED')
        : toCloudTaskError(error);
    if (metadataCode)
      log.warn('Cloud project preparation blocked', { source: 'cloud', code, metadataReason });
    if (this.#deps.context.getScopeSnapshot().ready)
      this.#deps.track({ event_type: CLOUD_TASK_EVENTS.SUBMIT_BLOCKED, operation, reason: code });
    throw new CloudTaskError(code, {
      ...(metadataCode && { metadataReason }),
      ...(input && {
        cloudSubmissionPhase: 'before-registration',
        cloudOperation: operation,
        cloudAttemptId: input.attemptId,
        cloudRuntimeId: input.scope.runtimeId,
        cloudGeneration: String(input.scope.generation),
      }),
    });
  }
}

function hasText({ request }: CloudAttempt, text: string): boolean {
  const [first] = request.prompt;
  const isWritten = first?.type === 'text' && !String(first.text).startsWith(agentContentStart);
  return (isWritten ? first.text : '') === text;
}
