import { and, asc, eq, inArray } from 'drizzle-orm';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { createRecordId } from '../db/columns.ts';
import { getDatabase, writeTransaction } from '../db/database.ts';
import { identityTransaction } from '../ownership.ts';
import { sessionDrafts } from './schema.ts';

export type SessionDraftRow = typeof sessionDrafts.$inferSelect;
type Status = SessionDraftRow['status'];

/** Stores drafts, separately for each identity, app mode and window. */
export const sessionDraftRepository = {
  /** Returns the draft, or undefined if there is none. Throws if another identity owns it. */
  get(subChatId: string): SessionDraftRow | undefined {
    const { identityKey } = requireChatIdentityScope();
    const draft = read(subChatId);
    if (draft && draft.identityKey !== identityKey) {
      throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
    }
    return draft;
  },

  /** Returns a window's drafts, oldest first. */
  list(windowStorageId: string, statuses: readonly Status[]): SessionDraftRow[] {
    return getDatabase()
      .select()
      .from(sessionDrafts)
      .where(
        and(
          eq(sessionDrafts.identityKey, requireChatIdentityScope().identityKey),
          inArray(sessionDrafts.status, [...statuses]),
          eq(sessionDrafts.windowStorageId, windowStorageId),
          eq(sessionDrafts.sessionNamespace, getCurrentSessionNamespace()),
        ),
      )
      .orderBy(asc(sessionDrafts.createdAt))
      .all();
  },

  create(windowStorageId: string): SessionDraftRow {
    return identityTransaction(({ identityKey }) => {
      const owner = {
        identityKey,
        windowStorageId,
        sessionNamespace: getCurrentSessionNamespace(),
      };
      const draft = { ...owner, subChatId: createRecordId(), chatId: createRecordId() };
      return getDatabase().insert(sessionDrafts).values(draft).returning().get();
    });
  },

  /** Records a new creation attempt and retires the previous one. */
  beginAttempt(
    { subChatId, submissionId: before }: SessionDraftRow,
    { submissionId, requestHash }: { submissionId: string; requestHash: string },
  ): void {
    identityTransaction(() => {
      const retired = readRetiredIds(read(subChatId));
      if (before !== null && before !== submissionId) retired.push(before);
      const retiredSubmissionIds = JSON.stringify(retired);
      const attempt = { submissionId, requestHash, retiredSubmissionIds };
      update(subChatId, { ...attempt, status: 'creating' });
    });
  },

  isRetiredAttempt(subChatId: string, submissionId: string): boolean {
    return readRetiredIds(read(subChatId)).includes(submissionId);
  },

  /** Changes the status if it is still one of `from`. It also works after a sign-out. */
  changeStatus(subChatId: string, from: readonly Status[], status: Status): void {
    writeTransaction(() => {
      const current = read(subChatId)?.status;
      if (current && from.includes(current)) update(subChatId, { status });
    });
  },

  delete(subChatId: string): void {
    getDatabase().delete(sessionDrafts).where(eq(sessionDrafts.subChatId, subChatId)).run();
  },
};

function read(subChatId: string): SessionDraftRow | undefined {
  return getDatabase()
    .select()
    .from(sessionDrafts)
    .where(eq(sessionDrafts.subChatId, subChatId))
    .get();
}

function update(subChatId: string, changes: Partial<SessionDraftRow>): void {
  getDatabase()
    .update(sessionDrafts)
    .set({ ...changes, updatedAt: new Date() })
    .where(eq(sessionDrafts.subChatId, subChatId))
    .run();
}

function readRetiredIds(draft: SessionDraftRow | undefined): string[] {
  return draft ? (JSON.parse(draft.retiredSubmissionIds) as string[]) : [];
}
