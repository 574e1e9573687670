import { and, desc, eq, type SQL } from 'drizzle-orm';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type {
  SuggestionScope,
  SuggestionSnapshot,
  SuggestionToken,
} from '#shared/chat-session/prompt-suggestions.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { promptSuggestions as records, promptSuggestionStates as states } from './schema.ts';
import { isSameToken, type SuggestionOwner } from './suggestion-owner.ts';

type StateRow = typeof states.$inferInsert;

interface DisplayState {
  suggestion: SuggestionSnapshot | null;
  inputRevision: number;
  /** Says why there is no suggestion. */
  reason?: string;
}

const noJob = { canonicalSourceTurnId: null, jobId: null, activeId: null };

/** Stores suggestions. Every method throws `PROMPT_SUGGESTION_SCOPE_MISMATCH` for a foreign conversation. */
export class PromptSuggestionRepository {
  assertAccess(
    { chatId, subChatId }: SuggestionScope,
    owner: SuggestionOwner,
    database = getDatabase(),
  ): void {
    try {
      assertSubChatIdentityAccess(subChatId, owner.scope, chatId);
    } catch (error) {
      if (!hasErrorCode(error, 'IDENTITY_OWNER_MISMATCH')) throw error;
      throw new CodedError('PROMPT_SUGGESTION_SCOPE_MISMATCH', { cause: error });
    }
    const row = database
      .select({ chatId: chats.id, identityKey: chats.identityKey })
      .from(subChats)
      .innerJoin(chats, eq(chats.id, subChats.chatId))
      .where(eq(subChats.id, subChatId))
      .get();
    if (row?.chatId !== chatId || (owner.scope && row.identityKey !== owner.identityKey)) {
      throw new CodedError('PROMPT_SUGGESTION_SCOPE_MISMATCH');
    }
  }

  /** Records that the job runs. Returns false if its source turn already has a suggestion. */
  start(token: SuggestionToken, owner: SuggestionOwner): boolean {
    return this.#write(token, owner, () => {
      const { mainEpoch, inputRevision, canonicalSourceTurnId, jobId } = token;
      const hasSource = eq(records.canonicalSourceTurnId, canonicalSourceTurnId);
      if (findRecord(and(recordsOf(token, owner), hasSource))) return false;
      const job = { canonicalSourceTurnId, jobId, activeId: null };
      upsertState(token, owner, { mainEpoch, inputRevision, status: 'running', ...job });
      return true;
    });
  }

  /** Stores a job's text. Returns false if the job is no longer the running one. */
  save(token: SuggestionToken, owner: SuggestionOwner, text: string): boolean {
    return this.#write(token, owner, () => {
      if (!findState(and(stateOf(token, owner), eq(states.status, 'running')))) return false;
      const { identityKey, continuityKey: ownerContinuityKey } = owner;
      const record = { ...token, identityKey, ownerContinuityKey, text, createdAt: Date.now() };
      getDatabase().insert(records).values(record).run();
      return true;
    });
  }

  /** Makes the job's stored text, if any, the active one. Returns false if the row has moved on. */
  markCompleted(token: SuggestionToken, owner: SuggestionOwner): boolean {
    return this.#write(token, owner, () => {
      const record = findRecord(and(recordsOf(token, owner), eq(records.jobId, token.jobId)));
      const change = { status: 'completed', activeId: record?.id ?? null };
      return updateState(and(stateOf(token, owner), eq(states.status, 'running')), change);
    });
  }

  invalidate(
    scope: SuggestionScope,
    owner: SuggestionOwner,
    mainEpoch: string,
    inputRevision: number,
    status = 'invalidated',
  ): void {
    this.#write(scope, owner, () =>
      upsertState(scope, owner, { mainEpoch, inputRevision, status, ...noJob }),
    );
  }

  /** Invalidates one job's suggestion, unless the row belongs to a later job. */
  invalidateJob(token: SuggestionToken, owner: SuggestionOwner, inputRevision: number): void {
    this.#write(token, owner, () =>
      updateState(stateOf(token, owner), { inputRevision, status: 'invalidated', ...noJob }),
    );
  }

  /** Invalidates every active suggestion that was produced during the owner's current sign-in. */
  invalidateSaved(owner: SuggestionOwner): void {
    const { identityKey, continuityKey } = owner;
    if (!continuityKey) return;
    writeTransaction(() => {
      const active = getDatabase()
        .select({ record: records })
        .from(states)
        .innerJoin(records, eq(records.id, states.activeId))
        .where(
          and(
            eq(states.identityKey, identityKey),
            eq(states.status, 'completed'),
            eq(records.identityKey, identityKey),
            eq(records.ownerContinuityKey, continuityKey),
          ),
        )
        .all();
      for (const { record } of active) this.invalidateJob(record, owner, record.inputRevision + 1);
      assertLocalIdentityScope(owner.scope);
    });
  }

  readActive(token: SuggestionToken, owner: SuggestionOwner): SuggestionSnapshot | null {
    this.assertAccess(token, owner);
    const record = findActiveRecord(findState(stateOf(token, owner)));
    const isOwn = record?.identityKey === owner.identityKey && isSameToken(record, token);
    return isOwn ? toSnapshot(record) : null;
  }

  /** Returns what the conversation showed last, possibly in an earlier run of the application. */
  readDisplayState(scope: SuggestionScope, owner: SuggestionOwner): DisplayState {
    this.assertAccess(scope, owner);
    const state = findState(stateOfConversation(scope, owner));
    const inputRevision = state?.inputRevision ?? 0;
    const record = findActiveRecord(state);
    if (!record) return { suggestion: null, inputRevision, reason: 'no-saved-suggestion' };
    if (owner.continuityKey && record.ownerContinuityKey !== owner.continuityKey) {
      return { suggestion: null, inputRevision, reason: 'owner-continuity-changed' };
    }
    return { suggestion: toSnapshot(record), inputRevision };
  }

  /** Ends the display of a suggestion with the caller's status. Returns whether it was the active one. */
  retire(
    token: SuggestionToken,
    owner: SuggestionOwner,
    activeId: string,
    inputRevision: number,
    status: string,
  ): boolean {
    const isShown = and(eq(states.activeId, activeId), eq(states.status, 'completed'));
    return this.#write(token, owner, () =>
      updateState(and(stateOf(token, owner), isShown), { status, activeId: null, inputRevision }),
    );
  }

  /** Returns the conversation's suggestions, newest first. */
  listForEvaluation(
    scope: SuggestionScope,
    owner: SuggestionOwner,
    limit = 100,
  ): SuggestionSnapshot[] {
    this.assertAccess(scope, owner);
    return getDatabase()
      .select()
      .from(records)
      .where(recordsOf(scope, owner))
      .orderBy(desc(records.createdAt), desc(records.inputRevision))
      .limit(Math.min(1000, Math.max(1, limit)))
      .all()
      .map(toSnapshot);
  }

  #write<Result>(scope: SuggestionScope, owner: SuggestionOwner, work: () => Result): Result {
    return writeTransaction(() => {
      this.assertAccess(scope, owner);
      const result = work();
      assertLocalIdentityScope(owner.scope);
      return result;
    });
  }
}

function recordsOf({ chatId, subChatId }: SuggestionScope, { identityKey }: SuggestionOwner) {
  return and(
    eq(records.subChatId, subChatId),
    eq(records.identityKey, identityKey),
    eq(records.chatId, chatId),
  );
}

function stateOfConversation(scope: SuggestionScope, { identityKey }: SuggestionOwner) {
  return and(
    eq(states.subChatId, scope.subChatId),
    eq(states.chatId, scope.chatId),
    eq(states.identityKey, identityKey),
  );
}

function stateOf(token: SuggestionToken, owner: SuggestionOwner) {
  return and(
    stateOfConversation(token, owner),
    eq(states.mainEpoch, token.mainEpoch),
    eq(states.inputRevision, token.inputRevision),
    eq(states.jobId, token.jobId),
  );
}

function findState(condition: SQL | undefined) {
  return getDatabase().select().from(states).where(condition).get();
}

function findRecord(condition: SQL | undefined) {
  return getDatabase().select().from(records).where(condition).get();
}

function findActiveRecord(state: StateRow | undefined) {
  if (state?.status !== 'completed' || !state.activeId) return undefined;
  return findRecord(eq(records.id, state.activeId));
}

function updateState(condition: SQL | undefined, change: Partial<StateRow>): boolean {
  return getDatabase().update(states).set(change).where(condition).run().changes === 1;
}

function upsertState(
  { chatId, subChatId }: SuggestionScope,
  { identityKey }: SuggestionOwner,
  fields: Omit<StateRow, 'chatId' | 'subChatId' | 'identityKey'>,
): void {
  const set = { chatId, identityKey, ...fields };
  getDatabase()
    .insert(states)
    .values({ subChatId, ...set })
    .onConflictDoUpdate({ target: states.subChatId, set })
    .run();
}

function toSnapshot(record: typeof records.$inferSelect): SuggestionSnapshot {
  const { id, identityKey: _owner, ownerContinuityKey: _continuity, ...snapshot } = record;
  return { ...snapshot, suggestionId: id };
}
