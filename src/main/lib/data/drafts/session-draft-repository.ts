import { and, asc, eq, inArray } from 'drizzle-orm';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createRecordId } from '../db/columns.ts';
import { getDatabase, writeTransaction } from '../db/database.ts';
import { identityTransaction } from '../ownership.ts';
import { sessionDrafts } from './schema.ts';

export type SessionDraftRow = typeof sessionDrafts.$inferSelect;
type Status = SessionDraftRow['status'];

/** The stored drafts. A person has them for themselves, in each app mode and each window. */
export const sessionDraftRepository = {
  /** Undefined when there is no such draft. Fails when it belongs to somebody else. */
  get(subChatId: string): SessionDraftRow | undefined {
    const { identityKey } = requireChatIdentityScope();
    const draft = read(subChatId);
    if (draft && draft.identityKey !== identityKey) {
      throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
    }
    return draft;
  },

  /** Those of a window, the oldest first. */
  list(windowStorageId: string, statuses: readonly Status[]): SessionDraftRow[] {
    return getDatabase()
      .select()
      .from(sessionDrafts)
      .where(
        and(
          eq(sessionDrafts.identityKey, requireChatIdentityScope().identityKey),
          inArray(sessionDrafts.status, [...statuses]),
          eq(sessionDrafts.windowStorageId, windowStorageId),
          eq(sessionDrafts.sessionNamespace, AppProfile.sessionNamespace),
        ),
      )
      .orderBy(asc(sessionDrafts.createdAt))
      .all();
  },

  create(windowStorageId: string): SessionDraftRow {
    return identityTransaction(({ identityKey }) => {
      const owner = { identityKey, windowStorageId, sessionNamespace: AppProfile.sessionNamespace };
      const draft = { ...owner, subChatId: createRecordId(), chatId: createRecordId() };
      return getDatabase().insert(sessionDrafts).values(draft).returning().get();
    });
  },

  /** A new attempt. The one before it never counts again. */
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

  /** Does nothing when the draft has another status meanwhile. Also for somebody who has signed out. */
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
