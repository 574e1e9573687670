import { and, asc, eq, isNull } from 'drizzle-orm';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { SessionDraft } from '#shared/chats/session-drafts.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createRecordId } from '../db/columns.ts';
import { getDatabase, writeTransaction } from '../db/database.ts';
import { identityTransaction } from '../ownership.ts';
import { findChatIdOfSubChat } from '../workspaces/chat-directories.ts';
import { sessionDrafts } from './schema.ts';
import { draftInactive, SessionDraftError, submissionConflict } from './session-draft-error.ts';

type DraftRow = typeof sessionDrafts.$inferSelect;

/** The draft that the window has, or a new one. */
export function getOrCreateSessionDraft({
  windowStorageId,
  forceNew,
  isBeingCreated,
}: {
  windowStorageId: string;
  /** Beside the one that the window has. */
  forceNew?: boolean;
  /** Whether its first message is on its way, so that the next task needs another draft. */
  isBeingCreated: (subChatId: string) => boolean;
}): SessionDraft {
  return identityTransaction(({ identityKey }) => {
    const owner = { identityKey, windowStorageId, sessionNamespace: AppProfile.sessionNamespace };
    const known = forceNew
      ? undefined
      : listOpenDrafts(owner).find(({ subChatId }) => !isBeingCreated(subChatId));
    if (known) return toSessionDraft(known);
    const draft = { ...owner, subChatId: createRecordId(), chatId: createRecordId() };
    return toSessionDraft(getDatabase().insert(sessionDrafts).values(draft).returning().get());
  });
}

export function getSessionDraft(subChatId: string, windowStorageId: string): SessionDraft {
  return toSessionDraft(assertSessionDraftAccess(subChatId, windowStorageId));
}

/** The chat that a conversation belongs to, or will belong to once its first message is sent. */
export function getReservedChatId(subChatId: string, windowStorageId: string): string {
  const chatId = findChatIdOfSubChat(subChatId);
  return chatId ?? assertSessionDraftAccess(subChatId, windowStorageId).chatId;
}

/** The draft, which must be one of this window and of the running operation's identity. */
export function assertSessionDraftAccess(subChatId: string, windowStorageId: string): DraftRow {
  const { identityKey } = requireChatIdentityScope();
  const isIt = eq(sessionDrafts.subChatId, subChatId);
  const draft = getDatabase().select().from(sessionDrafts).where(isIt).get();
  if (draft && draft.identityKey !== identityKey) {
    throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
  }
  if (draft?.sessionNamespace !== AppProfile.sessionNamespace) {
    throw draftInactive('Session draft is not available for this operation');
  }
  if (draft.windowStorageId !== windowStorageId) {
    const reason = 'Session draft belongs to another window storage partition';
    throw new SessionDraftError('DRAFT_WINDOW_MISMATCH', reason);
  }
  return draft;
}

/** Fails when the message may not make a task of the draft. */
export function assertSubmissionOpen(draft: DraftRow, submissionId: string): void {
  if (draft.submissionId) {
    throw submissionConflict('An unresolved or created submission cannot change its request');
  }
  if (readRetiredIds(draft).includes(submissionId)) {
    throw submissionConflict('A completed failed attempt requires a new submission ID');
  }
}

/** Within the transaction that makes the task. */
export function recordDraftCreated(subChatId: string, submissionId: string): void {
  updateDraft(subChatId, { submissionId });
}

export function retireSubmission(subChatId: string, submissionId: string): void {
  // Also when whoever sent it has signed out meanwhile.
  writeTransaction(() => {
    const isIt = eq(sessionDrafts.subChatId, subChatId);
    const draft = getDatabase().select().from(sessionDrafts).where(isIt).get();
    if (!draft) return;
    const ids = [...readRetiredIds(draft), submissionId];
    updateDraft(subChatId, { retiredSubmissionIds: JSON.stringify(ids) });
  });
}

export function deleteSessionDraft(subChatId: string): void {
  getDatabase().delete(sessionDrafts).where(eq(sessionDrafts.subChatId, subChatId)).run();
}

function listOpenDrafts(
  owner: Pick<DraftRow, 'identityKey' | 'windowStorageId' | 'sessionNamespace'>,
): DraftRow[] {
  const { identityKey, windowStorageId, sessionNamespace, submissionId, createdAt } = sessionDrafts;
  return getDatabase()
    .select()
    .from(sessionDrafts)
    .where(
      and(
        eq(identityKey, owner.identityKey),
        isNull(submissionId),
        eq(windowStorageId, owner.windowStorageId),
        eq(sessionNamespace, owner.sessionNamespace),
      ),
    )
    .orderBy(asc(createdAt))
    .all();
}

function updateDraft(subChatId: string, changes: Partial<DraftRow>): void {
  getDatabase()
    .update(sessionDrafts)
    .set({ ...changes, updatedAt: new Date() })
    .where(eq(sessionDrafts.subChatId, subChatId))
    .run();
}

function readRetiredIds({ retiredSubmissionIds }: DraftRow): string[] {
  return JSON.parse(retiredSubmissionIds) as string[];
}

function toSessionDraft({ chatId, subChatId, submissionId }: DraftRow): SessionDraft {
  return { chatId, subChatId, status: submissionId ? 'created' : 'draft' };
}
