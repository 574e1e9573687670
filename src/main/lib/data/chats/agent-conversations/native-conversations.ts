import { and, eq, isNull } from 'drizzle-orm';
import * as z from 'zod';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { getDatabase } from '../../db/database.ts';
import { runMetadataWrite } from '../../db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  assertSubChatIdentityAccess,
  identityTransaction,
} from '../../ownership.ts';
import { getAllPinnedTaskIds } from '../../sidebar/layout-orders.ts';
import { readLayout } from '../../sidebar/sidebar-layout.ts';
import { listChatIdsOfRow } from '../../sidebar/task-groups.ts';
import { compareAndSwapSession } from '../chat-records.ts';
import { captureConversationTarget } from '../conversation-target.ts';
import { notifyManagedConversationChanged } from '../core/conversation-changes.ts';
import { defineSubChatField, SubChatFields } from '../core/define-chat-field.ts';
import { chats, subChats } from '../schema.ts';

/** What applications store with a conversation of the user: its session's state, and how they list it. */
const hostAgentSession = defineSubChatField({
  name: 'hostAgentSession',
  schema: z.looseObject({ state: z.unknown(), management: z.unknown() }).partial(),
  sync: false,
});

/** Gives the sessions of applications a narrow view of the user's own chats. */
export class NativeConversationRepository {
  /** Replaces what `update` returns for the current value. Returns false, and changes nothing, if it returns null. */
  updateHostManagement(
    chatId: string,
    subChatId: string,
    update: (management: unknown) => unknown,
  ): boolean {
    const isChanged = identityTransaction(() => {
      const row = readSubChat(chatId, subChatId);
      if (!row) throw notFound('Native Session was not found');
      const management = update(readHostSession(row.ext).management);
      if (management === null) return false;
      compareAndSwapSession({ sessionId: chatId, patch: {} });
      writeHostSession(subChatId, row.ext, { management });
      return true;
    });
    if (isChanged) notifyManagedConversationChanged(chatId, 'updated', subChatId);
    return isChanged;
  }

  target(chatId: string, subChatId: string): { cwd: string; archivedAt: Date | null } | null {
    const row = readSubChat(chatId, subChatId);
    return row?.cwd ? { cwd: row.cwd, archivedAt: row.archivedAt } : null;
  }

  /** Moves the chat to the trash. The caller must have stopped its turns. */
  delete(chatId: string, expectedVersion: number): void {
    const target = identityTransaction(() => {
      assertChatIdentityAccess(chatId);
      compareAndSwapSession({ sessionId: chatId, expectedVersion, patch: {} });
      const captured = captureConversationTarget(chatId, { isPermanent: false });
      const remove = getDatabase().update(chats).set({ deletedAt: new Date() });
      runMetadataWrite(getDatabase(), 'chats', remove.where(eq(chats.id, chatId)));
      return captured;
    });
    notifyManagedConversationChanged(chatId, 'deleted', undefined, target);
  }

  /** Returns whether the chat, or the group in which the sidebar shows it, is pinned. */
  pinned(chatId: string): boolean {
    assertChatIdentityAccess(chatId);
    const pins = [...getAllPinnedTaskIds(readLayout())];
    return pins.some((orderId) => listChatIdsOfRow(orderId).includes(chatId));
  }
}

/** Returns the conversation of a chat that is not in the trash. */
function readSubChat(chatId: string, subChatId: string) {
  assertSubChatIdentityAccess(subChatId);
  return getDatabase()
    .select({ ext: subChats.ext, cwd: chats.worktreePath, archivedAt: chats.archivedAt })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(eq(subChats.id, subChatId), eq(chats.id, chatId), isNull(chats.deletedAt)))
    .get();
}

function readHostSession(ext: string | null): { state?: unknown; management?: unknown } {
  if (ext && !isRecord(parseJson(ext))) {
    throw new AgentCapabilityError('STORAGE_CORRUPTED', 'Native Session metadata is invalid');
  }
  return new SubChatFields(ext).get(hostAgentSession) ?? {};
}

function writeHostSession(
  subChatId: string,
  ext: string | null,
  changes: { state?: unknown; management?: unknown },
): void {
  hostAgentSession.write(subChatId, { ...readHostSession(ext), ...changes });
  const touch = getDatabase().update(subChats).set({ updatedAt: new Date() });
  runMetadataWrite(getDatabase(), 'subChats', touch.where(eq(subChats.id, subChatId)));
}

function notFound(message: string): AgentCapabilityError {
  return new AgentCapabilityError('SESSION_NOT_FOUND', message);
}
