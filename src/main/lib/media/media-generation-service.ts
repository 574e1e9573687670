import { and, eq } from 'drizzle-orm';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { MediaValues } from '#platform/media-router/endpoint.ts';
import { delay, untilAborted } from '#shared/async/abort.ts';
import { MEDIA_GENERATION_EVENTS as events } from '#shared/tracking-events/resources.ts';
import { kindOf } from './capabilities.ts';
import type { MediaGenerationContext as Context } from './context.ts';
import {
  isTransient,
  MediaGenerationInputError,
  mediaErrorFields,
  MediaSubmissionError,
} from './errors.ts';
import type { MaasMediaGenerationGateway } from './gateway/maas-gateway.ts';
import { type MediaTask, phaseOf } from './gateway/media-task.ts';
import type { MediaRequest } from './requests.ts';
import {
  captureActiveImTurn,
  deliverToImTurn,
  mediaOutputSettings,
  publicTaskMetadata,
  validateDelivery,
} from './results/delivery.ts';
import { saveMediaTaskArtifacts } from './results/save-artifacts.ts';
import { type FileAccess, inlineReferences } from './router/references.ts';
import { mediaGenerationTasks as records, type MediaTaskRecord } from './schema.ts';

export const mediaTaskToolName = 'nuvikwork_media_task';

interface Deps {
  gateway: MaasMediaGenerationGateway;
  authorize: (file: { subChatId: string; path: string }) => Promise<string>;
  track: (event: { event_type: string; [field: string]: unknown }) => void;
  /** Returns who submitted the conversation's running turn. It is the same object for the whole turn. */
  readActiveContext?: (subChatId: string) => Record<string, unknown> | undefined;
  firstPollMs?: number;
}

/** One wait ends before an engine's tool time-out. The agent then waits again. */
const maxWaitMs = 4 * 60_000;
const maxPollMs = 10_000;

/** Generates media for the agent. Its results are the JSON records that the tools return. */
export class MediaGenerationService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  accessFor({ subChatId, ...context }: Context): FileAccess {
    return { ...context, authorize: (path) => this.#deps.authorize({ subChatId, path }) };
  }

  /** Submits one task and returns at once. `prepare` checks the arguments, so that its failures are tracked too. */
  submit(prepare: () => MediaRequest, options: unknown, context: Context): Promise<MediaValues> {
    return this.#tracked(events.SUBMISSION, context, async () => {
      const { endpoint, body } = prepare();
      const delivery = validateDelivery(options);
      const inlined = await inlineReferences(body, this.accessFor(context));
      context.assertActive();
      const record = insertRecord({ endpoint, body }, delivery, context);
      const task = await this.#submitRecord(record, inlined, context);
      return { ...describe(record, task), next_action: nextAction(record) };
    });
  }

  async getTask(taskId: string, context: Context): Promise<MediaValues> {
    const record = requireRecord(taskId, context);
    return describe(record, await this.#deps.gateway.getTask(record, context));
  }

  async cancelTask(taskId: string, context: Context): Promise<MediaValues> {
    const record = requireRecord(taskId, context);
    const { task, cancellation } = await this.#deps.gateway.cancelTask(record, context);
    return { ...describe(record, task), cancellation };
  }

  /** Waits for the task and saves its outputs in the conversation's folder. */
  async waitForTask(taskId: string, context: Context): Promise<MediaValues> {
    const record = requireRecord(taskId, context);
    const { readActiveContext = () => undefined } = this.#deps;
    const imTurn = captureActiveImTurn(context.subChatId, readActiveContext);
    const task = await this.#tracked(events.WAIT, context, () => this.#poll(record, context));
    if (isUnderWay(task)) return { ...describe(record, task), next_action: nextAction(record) };
    this.#deps.track({
      event_type: events.TERMINAL,
      media_type: record.mediaType,
      status: task.status,
    });
    if (phaseOf(task) !== 'succeeded' || task.artifacts.length === 0) {
      const error = task.error ?? `The task ended as "${task.status}" without an output`;
      return { ...describe(record, task), success: false, error };
    }
    const download = (url: string, file: string) => this.#deps.gateway.download(url, file, context);
    const { files } = await this.#tracked(
      events.DELIVERY,
      context,
      () => saveMediaTaskArtifacts({ task, record, directory: context.cwd, download }),
      ({ files: saved, reused }) => ({ stage: 'save', file_count: saved.length, reused }),
    );
    // Only "files" become cards in the conversation.
    const key = record.artifactPurpose === 'intermediate' ? 'intermediate_files' : 'files';
    if (key === 'files') deliverToImTurn(imTurn, context.subChatId, files);
    return { ...describe(record, task), [key]: files };
  }

  /** If the turn ends first, the task is still stored under its local id, so that a later turn can fetch its output. */
  async #submitRecord(
    record: MediaTaskRecord,
    body: MediaValues,
    context: Context,
  ): Promise<MediaTask> {
    const isRecord = eq(records.id, record.id);
    const submit = async (): Promise<MediaTask> => {
      try {
        const task = await this.#deps.gateway.submit(record, body, context);
        const stored = { upstreamTaskId: task.taskId };
        getDatabase().update(records).set(stored).where(isRecord).run();
        return task;
      } catch (error) {
        const isRejected =
          error instanceof MediaSubmissionError && error.failure.state === 'rejected';
        // There is no task to ask for.
        if (isRejected) getDatabase().delete(records).where(isRecord).run();
        throw error;
      }
    };
    try {
      const task = await untilAborted(submit(), context.signal);
      context.assertActive();
      return task;
    } catch (error) {
      if (error instanceof MediaSubmissionError) throw error;
      throw new MediaSubmissionError({ taskId: record.id, state: 'submission_unknown' });
    }
  }

  async #poll(record: MediaTaskRecord, context: Context): Promise<MediaTask> {
    const { gateway, firstPollMs = 500 } = this.#deps;
    const until = Date.now() + maxWaitMs;
    for (let pauseMs = firstPollMs; ; pauseMs = Math.min(pauseMs * 1.5, maxPollMs)) {
      const isLast = Date.now() + pauseMs > until;
      try {
        const task = await gateway.getTask(record, context);
        if (isLast || !isUnderWay(task)) return task;
      } catch (error) {
        context.assertActive();
        if (isLast || !isTransient(error)) throw error;
      }
      await delay(pauseMs, context.signal);
    }
  }

  async #tracked<Result>(
    eventType: string,
    { sessionId, signal }: Context,
    work: () => Promise<Result>,
    describeResult?: (result: Result) => MediaValues,
  ): Promise<Result> {
    const startedAt = Date.now();
    const report = (fields: MediaValues): void =>
      this.#deps.track({
        event_type: eventType,
        session_id: sessionId,
        duration_ms: Date.now() - startedAt,
        ...fields,
      });
    try {
      const result = await work();
      report({ result: 'success', ...describeResult?.(result) });
      return result;
    } catch (error) {
      report({ result: signal.aborted ? 'interrupted' : 'failure', ...mediaErrorFields(error) });
      throw error;
    }
  }
}

function insertRecord(
  { endpoint, body }: MediaRequest,
  delivery: ReturnType<typeof validateDelivery>,
  context: Context,
) {
  const { subChatId, sessionId, turnId, toolCallId } = context;
  assertSubChatIdentityAccess(subChatId);
  return getDatabase()
    .insert(records)
    .values({
      subChatId,
      sessionId,
      turnId,
      toolCallId,
      route: endpoint.apiPath,
      mediaType: kindOf(endpoint),
      model: endpoint.modelName,
      outputName: delivery.output_name,
      artifactPurpose: delivery.artifact_purpose,
      outputSettings: JSON.stringify(mediaOutputSettings(body)),
    })
    .returning()
    .get();
}

/** A conversation reaches only the tasks that it has submitted. */
function requireRecord(taskId: string, { subChatId }: Context): MediaTaskRecord {
  assertSubChatIdentityAccess(subChatId);
  const isOwn = and(eq(records.id, taskId), eq(records.subChatId, subChatId));
  const record = getDatabase().select().from(records).where(isOwn).get();
  if (!record)
    throw new MediaGenerationInputError('This conversation has no media task with that task_id');
  if (!record.upstreamTaskId)
    throw new MediaSubmissionError({ taskId, state: 'submission_unknown' });
  return record;
}

function isUnderWay(task: MediaTask): boolean {
  return phaseOf(task) === 'waiting' || phaseOf(task) === 'working';
}

function describe(record: MediaTaskRecord, task: MediaTask): MediaValues {
  const {
    status,
    progress,
    mediaType,
    operation = record.route.split('/').at(-1),
    model = record.model,
  } = task;
  const state = {
    task_id: record.id,
    status,
    progress,
    media_type: mediaType,
    model,
    operation,
    error: task.error,
  };
  return { success: true, ...state, ...publicTaskMetadata(record, task) };
}

function nextAction({ id }: MediaTaskRecord): string {
  return (
    `Call ${mediaTaskToolName} with ${JSON.stringify({ action: 'wait', task_id: id })}. Copy task_id exactly; ` +
    'do not substitute another ID or submit a new generation request while this task is pending.'
  );
}
