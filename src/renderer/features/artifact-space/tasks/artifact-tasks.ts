import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage, errorName } from '#shared/errors.ts';
import type { PendingSubmission, RecoveryRecord } from './recovery.ts';

const log = createPageLogger('ArtifactSpace');

export interface TaskHandle {
  scopeKey: string;
  itemId: string;
  pending: PendingSubmission;
  recovery: RecoveryRecord;
  phase: 'prepared' | 'handed-off';
  /** True if the handle was rebuilt from its recovery record. */
  resumed: boolean;
}

export interface CreationSteps {
  /** Creates the task with its first turn. Repeating it creates no second one. */
  stageFirstTurn: (pending: PendingSubmission) => Promise<unknown>;
  /** Moves what the user has written or marked since into the new conversation's composer. */
  preserveInput: (pending: PendingSubmission) => void;
}

/**
 * Reserves the ids of a conversation without taking the draft of the window's own new task. The draft
 * `earlierId` is used again if it is still free.
 */
export async function prepareArtifactConversationDraft(
  chats: RpcApi['chats'],
  isCurrent: () => boolean,
  earlierId?: string,
) {
  const assertCurrent = (): void => {
    if (!isCurrent()) throw new Error('Artifact context changed');
  };
  assertCurrent();
  const { subChatId: originDraftId } = await chats.getOrCreateSessionDraft.mutate({});
  try {
    const earlier =
      earlierId && earlierId !== originDraftId
        ? await chats.getSessionDraft.query({ subChatId: earlierId }).catch(() => undefined)
        : undefined;
    const record =
      earlier?.status === 'draft'
        ? earlier
        : await chats.getOrCreateSessionDraft.mutate({ forceNew: true });
    assertCurrent();
    if (record.status !== 'draft') throw new Error('Artifact conversation draft is unavailable');
    return { record, originDraftId };
  } finally {
    // Reading a draft makes it the window's own again.
    if (isCurrent())
      await chats.getSessionDraft.query({ subChatId: originDraftId }).catch(() => {});
  }
}

/** Holds the submissions of one window that have not been handed over to their conversations. */
export class ArtifactTaskHandleRegistry {
  readonly #handles = new Map<string, TaskHandle>();
  readonly #submissions = new SingleFlight<string, PendingSubmission>();

  get(scopeKey: string, itemId: string): TaskHandle | undefined {
    const key = JSON.stringify([scopeKey, itemId]);
    const handle = this.#handles.get(key);
    if (handle && isLive(handle)) return handle;
    this.#handles.delete(key);
    return undefined;
  }

  remember(handle: TaskHandle): void {
    const key = JSON.stringify([handle.scopeKey, handle.itemId]);
    if (isLive(handle)) this.#handles.set(key, handle);
    else this.#handles.delete(key);
  }

  /** Returns the live handle, or one rebuilt from the recovery record. */
  resumeArtifactTask(
    scopeKey: string,
    itemId: string,
    recovery: RecoveryRecord,
  ): TaskHandle | undefined {
    const live = this.get(scopeKey, itemId);
    const pending = live ? undefined : recovery.read();
    if (!pending) return live;
    const handle: TaskHandle = {
      scopeKey,
      itemId,
      pending,
      recovery,
      phase: 'prepared',
      resumed: true,
    };
    this.remember(handle);
    return handle;
  }

  /** Runs the steps that the submission still lacks. Concurrent calls for one draft share the work. */
  submitArtifactTask(handle: TaskHandle, steps: CreationSteps): Promise<PendingSubmission> {
    return this.#submissions.run(
      JSON.stringify([handle.scopeKey, handle.pending.request.subChatId]),
      async () => {
        this.remember(handle);
        try {
          return await runMissingSteps(handle, steps);
        } catch (error) {
          log.warn('Artifact task submission failed', { error: errorMessage(error) });
          throw error;
        }
      },
    );
  }
}

/** Closes a submission that the main process has refused. Its message and annotations return to the composer. */
export function rejectPendingArtifactTask(handle: TaskHandle): void {
  handle.recovery.finish(handle.pending.submissionId);
  handle.phase = 'handed-off';
}

async function runMissingSteps(
  handle: TaskHandle,
  steps: CreationSteps,
): Promise<PendingSubmission> {
  const { recovery } = handle;
  const pending = handle.resumed ? recovery.pending(handle.pending.submissionId) : handle.pending;
  if (pending) {
    recovery.save(pending);
    for (const step of ['stageFirstTurn', 'preserveInput'] as const) {
      if (pending.finishedSteps.includes(step)) continue;
      if (step === 'stageFirstTurn') await steps.stageFirstTurn(pending);
      else preserveInput(steps, pending);
      pending.finishedSteps.push(step);
      recovery.save(pending);
    }
    recovery.finish(pending.submissionId);
  }
  handle.phase = 'handed-off';
  return handle.pending;
}

function preserveInput(steps: CreationSteps, pending: PendingSubmission): void {
  try {
    steps.preserveInput(pending);
  } catch (error) {
    log.warn('Failed to save the created artifact conversation composer', {
      errorName: errorName(error),
    });
  }
}

function isLive({ phase, recovery }: TaskHandle): boolean {
  try {
    recovery.assertCurrent();
    return phase !== 'handed-off';
  } catch {
    return false;
  }
}
