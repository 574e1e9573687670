import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { and, count, desc, eq, exists, inArray, lt, type SQL } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { getPersonalSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { skillDocumentName } from '#main/lib/extensions/skills/skill-document.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';
import type { SkillSuggestion, SuggestionStatus } from '#shared/memory/awareness-records.ts';
import { assertAwarenessRuntimeAllowed } from '../awareness-settings.ts';
import { skillSuggestions } from '../schema.ts';

export const MAX_PENDING_SUGGESTIONS_PER_SUBCHAT = 3;

const SKILL_EVOLUTION_ERRORS = {
  NOT_FOUND: 'Skill suggestion not found',
  NOT_FOUND_OR_PROCESSED: 'Skill suggestion not found or already processed',
};

const log = createCategoryLogger('SkillEvolution');

/** Returns a page of the identity's suggestions, newest first. */
export function getSkillSuggestions({
  status = [],
  limit = 20,
  offset = 0,
}: {
  status?: readonly SuggestionStatus[];
  limit?: number;
  offset?: number;
}): { suggestions: SkillSuggestion[]; total: number } {
  expireOverdue();
  const condition = and(suggestionIdentityCondition(), hasStatus(status));
  const suggestions = getDatabase()
    .select()
    .from(skillSuggestions)
    .where(condition)
    .orderBy(desc(skillSuggestions.createdAt))
    .limit(limit)
    .offset(offset)
    .all();
  const total = getDatabase()
    .select({ total: count() })
    .from(skillSuggestions)
    .where(condition)
    .get()!.total;
  return { suggestions, total };
}

export function getSkillSuggestionsBySubChat({
  subChatId,
  status = [],
}: {
  subChatId: string;
  status?: readonly SuggestionStatus[];
}): { suggestions: SkillSuggestion[] } {
  assertAwarenessRuntimeAllowed();
  const ofSubChat = eq(skillSuggestions.sourceSubChatId, subChatId);
  expireOverdue(ofSubChat);
  const suggestions = getDatabase()
    .select()
    .from(skillSuggestions)
    .where(and(ofSubChat, suggestionIdentityCondition(), hasStatus(status)))
    .orderBy(desc(skillSuggestions.createdAt))
    .all();
  return { suggestions };
}

/** Returns a suggestion with the task it comes from. `hashValid` is false if its skill has changed since. */
export async function getSkillSuggestion(id: string): Promise<{
  suggestion: SkillSuggestion;
  hashValid: boolean;
  sourceChatId: string | null;
  sourceChatName: string | null;
}> {
  const suggestion = getDatabase()
    .select()
    .from(skillSuggestions)
    .where(and(eq(skillSuggestions.id, id), suggestionIdentityCondition()))
    .get();
  if (!suggestion) throw notFound(SKILL_EVOLUTION_ERRORS.NOT_FOUND);
  const { action, skillFileHash, skillName, sourceSubChatId } = suggestion;
  const isBound = action === 'update' && skillFileHash !== null;
  const hashValid = !isBound || (await computeSkillFileHash(skillName)) === skillFileHash;
  const source = getDatabase()
    .select({ chatId: subChats.chatId })
    .from(subChats)
    .where(eq(subChats.id, sourceSubChatId))
    .get();
  const chat = source && getChatRow(source.chatId);
  return {
    suggestion,
    hashValid,
    sourceChatId: chat?.id ?? null,
    sourceChatName: chat?.name ?? null,
  };
}

export function dismissSkillSuggestion(id: string): { success: true } {
  changeStatus(id, ['pending'], { status: 'dismissed' });
  log.info('Skill evolution suggestion dismissed', { id });
  return { success: true };
}

export function updateSuggestionStatus(request: {
  id: string;
  status: SuggestionStatus;
  evolutionChatId?: string;
}): { success: true } {
  const { id, status, evolutionChatId } = request;
  if (evolutionChatId !== undefined) assertChatIdentityAccess(evolutionChatId);
  changeStatus(id, status === 'evolved' ? ['pending', 'evolving'] : ['pending'], {
    status,
    ...(evolutionChatId !== undefined && { evolutionChatId }),
  });
  log.info('Skill evolution suggestion status updated', { id, status, evolutionChatId });
  return { success: true };
}

/** Marks the suggestions whose skills have been written since. */
export async function checkSkillEvolutionOutcomes(
  suggestionIds: readonly string[],
): Promise<{ checked: number; evolved: number }> {
  const condition = and(
    inArray(skillSuggestions.id, [...suggestionIds]),
    eq(skillSuggestions.status, 'evolving'),
    suggestionIdentityCondition(),
  );
  const evolving = getDatabase().select().from(skillSuggestions).where(condition).all();
  let evolved = 0;
  for (const { id, skillName, action, skillFileHash } of evolving) {
    const hash = await computeSkillFileHash(skillName);
    const isWritten =
      hash !== null && (action === 'create' || (skillFileHash !== null && hash !== skillFileHash));
    if (!isWritten) continue;
    // The user may have changed the status meanwhile.
    const { changes } = setStatus(and(eq(skillSuggestions.id, id), condition), 'evolved');
    evolved += changes;
    log.info('Skill evolution auto-marked as evolved by hash check', { id, skillName, action });
  }
  return { checked: evolving.length, evolved };
}

/** Expires the least confident pending suggestions of a conversation that has too many. */
export function enforcePendingSuggestionLimit(subChatId: string): void {
  const pending = getDatabase()
    .select()
    .from(skillSuggestions)
    .where(
      and(eq(skillSuggestions.sourceSubChatId, subChatId), eq(skillSuggestions.status, 'pending')),
    )
    .all();
  const surplus = pending
    .toSorted(
      (a, b) => a.confidence - b.confidence || a.createdAt.getTime() - b.createdAt.getTime(),
    )
    .slice(0, Math.max(0, pending.length - MAX_PENDING_SUGGESTIONS_PER_SUBCHAT));
  for (const { id, skillName, confidence } of surplus) {
    setStatus(eq(skillSuggestions.id, id), 'expired');
    log.info('Expired low-confidence pending skill suggestion', {
      subChatId: subChatId.slice(0, 8),
      id: id.slice(0, 8),
      skillName,
      confidence,
      limit: MAX_PENDING_SUGGESTIONS_PER_SUBCHAT,
    });
  }
}

/** Returns the digest of the user's skill, or null if there is none that can be read. */
export async function computeSkillFileHash(skillName: string): Promise<string | null> {
  if (!isPathSegment(skillName)) return null;
  try {
    const file = path.join(getPersonalSkillsDir(), skillName, skillDocumentName);
    if (getChatIdentityScope()) assertIdentityFileAccess(file, 'local-artifact');
    return sha256Hex(await readFile(file, 'utf8'));
  } catch {
    return null;
  }
}

export function isPathSegment(name: string): boolean {
  return name !== '' && name !== '.' && name !== '..' && !/[/\\\0]/.test(name);
}

/** Limits a query to suggestions that come from the identity's own conversations. */
export function suggestionIdentityCondition(): SQL | undefined {
  const scope = getChatIdentityScope();
  if (!scope) return undefined;
  const source = getDatabase()
    .select({ id: subChats.id })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(
      and(
        eq(subChats.id, skillSuggestions.sourceSubChatId),
        eq(chats.identityKey, scope.identityKey),
      ),
    );
  return exists(source);
}

function hasStatus(status: readonly SuggestionStatus[]): SQL | undefined {
  return status.length > 0 ? inArray(skillSuggestions.status, [...status]) : undefined;
}

function expireOverdue(condition?: SQL): void {
  const isOverdue = and(
    condition,
    suggestionIdentityCondition(),
    hasStatus(['pending', 'evolving']),
    lt(skillSuggestions.expiresAt, new Date()),
  );
  setStatus(isOverdue, 'expired');
}

function changeStatus(
  id: string,
  expected: readonly SuggestionStatus[],
  values: { status: SuggestionStatus; evolutionChatId?: string },
): void {
  const { changes } = getDatabase()
    .update(skillSuggestions)
    .set({ ...values, updatedAt: new Date() })
    .where(and(eq(skillSuggestions.id, id), suggestionIdentityCondition(), hasStatus(expected)))
    .run();
  if (changes === 0) throw notFound(SKILL_EVOLUTION_ERRORS.NOT_FOUND_OR_PROCESSED);
}

function setStatus(condition: SQL | undefined, status: SuggestionStatus): { changes: number } {
  return getDatabase()
    .update(skillSuggestions)
    .set({ status, updatedAt: new Date() })
    .where(condition)
    .run();
}

function notFound(message: string): CodedError {
  return new CodedError('SKILL_SUGGESTION_NOT_FOUND', { message });
}
