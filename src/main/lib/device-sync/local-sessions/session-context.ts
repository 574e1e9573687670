import { and, eq, type SQL } from 'drizzle-orm';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { type ChatRow, subChatColumns, type SubChatRow } from '#main/lib/data/chats/read-chats.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { LocalSessionError } from '#main/lib/data/session-history/local-session-error.ts';
import { activeTaskCondition } from '#main/lib/data/sidebar/task-conditions.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export interface LocalSessionTarget {
  chatId: string;
  subChatId: string;
}

export interface LocalSessionContext {
  readonly identityScope: LocalIdentityScope;
  readonly namespace: string;
  readonly workspaceId: string;
  /** Throws if the user or the app mode has changed since. */
  assertCurrent(): void;
}

/** Returns a conversation with its chat. Throws `ACCESS_DENIED` if it exists, but does not meet the conditions. */
export function readLocalSessionRow(
  scopeConditions: SQL | undefined,
  subChatId: string,
): { subChat: SubChatRow; chat: ChatRow } {
  const read = (conditions?: SQL) =>
    getDatabase()
      .select({ subChat: subChatColumns(), chat: chats })
      .from(subChats)
      .innerJoin(chats, eq(chats.id, subChats.chatId))
      .where(and(eq(subChats.id, subChatId), conditions))
      .get();
  const row = read(scopeConditions);
  if (row) return row;
  const chat = read()?.chat;
  const isGone = !chat || chat.archivedAt !== null || chat.deletedAt !== null;
  throw new LocalSessionError(isGone ? 'NOT_FOUND' : 'ACCESS_DENIED');
}

/** Returns the workspace project of a task. Throws `ACCESS_DENIED` if the user has no such task in the namespace. */
export function readLocalSessionWorkspace(
  { chatId, subChatId }: LocalSessionTarget,
  namespace: string,
): string {
  const row = getDatabase()
    .select({ projectId: chats.projectId })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(eq(subChats.id, subChatId), eq(chats.id, chatId), activeTaskCondition(namespace)))
    .get();
  if (!row?.projectId) throw new LocalSessionError('ACCESS_DENIED');
  return row.projectId;
}

export function captureLocalSessionContext(target: LocalSessionTarget): LocalSessionContext {
  const identityScope = captureLocalIdentityScope();
  const namespace = getCurrentSessionNamespace();
  const workspaceId = runWithChatIdentityScope(identityScope, () =>
    readLocalSessionWorkspace(target, namespace),
  );
  return Object.freeze({
    identityScope,
    namespace,
    workspaceId,
    assertCurrent() {
      assertLocalIdentityScope(identityScope);
      if (getCurrentSessionNamespace() !== namespace) throw new LocalSessionError('SCOPE_STALE');
    },
  });
}
