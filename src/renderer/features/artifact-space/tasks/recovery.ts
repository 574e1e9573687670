import * as z from 'zod';
import { readPrivate, writePrivate } from '#renderer/platform/storage/private-storage.ts';
import { firstTurnSchema } from '#shared/chats/session-drafts.ts';

const pendingSubmissionSchema = z.object({
  /** Also the id of the first message, by which the main process recognises a repeated request. */
  submissionId: z.string(),
  request: z.custom<z.input<typeof firstTurnSchema>>(
    (value) => firstTurnSchema.safeParse(value).success,
  ),
  /** The scope in which the user sent it. No other one may finish it. */
  scope: z.object({ accountId: z.string(), tenantId: z.string(), appModeId: z.string() }),
  finishedSteps: z.array(z.enum(['stageFirstTurn', 'preserveInput'])),
});

export type PendingSubmission = z.infer<typeof pendingSubmissionSchema>;
export type RecoveryRecord = ReturnType<typeof artifactTaskRecoveryMode>;

export interface RecoveryOwner {
  scope: PendingSubmission['scope'];
  /** Names the identity and the session namespace of its app mode. */
  namespaceKey: string;
  windowStorageId: string;
  isCurrent: () => boolean;
}

/** Returns the stored record of a submission, with which a reloaded window can finish it. */
export function artifactTaskRecoveryMode(owner: RecoveryOwner, itemKey: string) {
  const key = `artifact-task-recovery:v1:${JSON.stringify([owner.namespaceKey, owner.windowStorageId, itemKey])}`;
  const assertCurrent = (): void => {
    if (!owner.isCurrent()) throw new Error('Artifact task recovery mode changed');
  };
  const read = (): PendingSubmission | undefined => {
    assertCurrent();
    const stored = readPrivate(key, pendingSubmissionSchema);
    const fields = ['accountId', 'tenantId', 'appModeId'] as const;
    return fields.every((field) => stored?.scope[field] === owner.scope[field])
      ? stored
      : undefined;
  };
  const pending = (submissionId: string): PendingSubmission | undefined => {
    const stored = read();
    return stored?.submissionId === submissionId ? stored : undefined;
  };
  return {
    assertCurrent,
    read,
    pending,
    /** Returns the reserved draft, whose folder holds the files that were pasted into the unsent message. */
    readDraftId: () => readPrivate(`${key}:draft`, z.string()),
    saveDraftId: (subChatId: string | undefined) => writePrivate(`${key}:draft`, subChatId),
    save(submission: PendingSubmission): void {
      assertCurrent();
      writePrivate(key, submission);
    },
    finish(submissionId: string): void {
      if (pending(submissionId)) writePrivate(key, undefined);
    },
  };
}
