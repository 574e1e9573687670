import { and, desc, eq, isNull, ne, type SQL, sql } from 'drizzle-orm';
import { nativeChatCondition } from '#main/lib/data/chats/core/chat-conditions.ts';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { updateChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { runMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import {
  assertChatIdentityAccess,
  chatIdentityCondition,
  identityTransaction,
} from '#main/lib/data/ownership.ts';
import { DEFAULT_SESSION_NAMESPACE } from '#shared/profile/mode-entry.ts';
import { type ImChatExt, imChatFields, parseImChatExt } from './im-chat.ts';

export interface ImChatEntry {
  id: string;
  name: string | null;
  ext: ImChatExt;
  additionalDirectories: string | null;
  createdAt: Date;
  archivedAt: Date | null;
}

/** A chat in which turns can run. */
export interface ChatExecutionEntry {
  id: string;
  name: string | null;
  chatType: 'task' | 'im';
  worktreePath: string | null;
  archivedAt: Date | null;
  deletedAt: Date | null;
  latestSubChatId: string | null;
}

export interface BindableChat {
  id: string;
  name: string | null;
  chatType: string;
  updatedAt: Date | null;
}

const isIm = eq(chats.chatType, 'im');
const isNotDeleted = isNull(chats.deletedAt);
const isActive = and(isNotDeleted, isNull(chats.archivedAt));

/** Reads and changes the chats of the channels. Every operation is restricted to the current identity. */
export class SqliteImChatSessionRepository {
  /** Lists the chats that are neither archived nor deleted, most recently used first. */
  listActiveImChats(channelId?: string): ImChatEntry[] {
    const isOfChannel = channelId === undefined ? undefined : isOfPlatform(channelId);
    return listImChats(and(isActive, isOfChannel));
  }

  findActiveImChat(channelId: string, conversationId: string): ImChatEntry | undefined {
    const isConversation = sql`${imChatFields.imConversationId.sql()} = ${conversationId}`;
    return listImChats(and(isActive, isOfPlatform(channelId), isConversation))[0];
  }

  /** Returns the chat, even if it is archived. */
  getImChatById(chatId: string): ImChatEntry | null {
    return listImChats(and(isNotDeleted, eq(chats.id, chatId)))[0] ?? null;
  }

  updateImChat(change: { chatId: string; name?: string; ext?: ImChatExt; updatedAt?: Date }): void {
    const { chatId, ext, ...columns } = change;
    identityTransaction(() => {
      assertChatIdentityAccess(chatId);
      if (ext) updateChatFields(chatId, (fields) => fields.setAll(imChatFields, ext));
      if (Object.keys(columns).length === 0) return;
      const statement = getDatabase().update(chats).set(columns).where(eq(chats.id, chatId));
      runMetadataWrite(getDatabase(), 'chats', statement);
    });
    // Lists show the name. The rest changes with each message.
    if (columns.name !== undefined) notifyManagedConversationChanged(chatId, 'updated');
  }

  getChatExecutionById(chatId: string): ChatExecutionEntry | null {
    const { id, name, chatType, worktreePath, archivedAt, deletedAt } = chats;
    const isNative = nativeChatCondition(chats.ext);
    const chat = getDatabase()
      .select({ id, name, chatType, worktreePath, archivedAt, deletedAt })
      .from(chats)
      .where(and(chatIdentityCondition(), eq(id, chatId), isNative))
      .get();
    return chat ? { ...chat, latestSubChatId: findLatestSubChatId(chatId) } : null;
  }

  /** Lists the tasks that a conversation can be bound to, most recently changed first. */
  listBindableChats(limit: number): BindableChat[] {
    const { id, name, chatType, updatedAt } = chats;
    const isTask = and(
      ne(chatType, 'im'),
      eq(chats.sessionNamespace, DEFAULT_SESSION_NAMESPACE),
      nativeChatCondition(chats.ext),
    );
    return getDatabase()
      .select({ id, name, chatType, updatedAt })
      .from(chats)
      .where(and(chatIdentityCondition(), isActive, isTask))
      .orderBy(desc(updatedAt), desc(id))
      .limit(limit)
      .all();
  }
}

function listImChats(condition: SQL | undefined): ImChatEntry[] {
  const { id, name, ext, additionalDirectories, createdAt, archivedAt } = chats;
  const rows = getDatabase()
    .select({ id, name, ext, additionalDirectories, createdAt, archivedAt })
    .from(chats)
    .where(and(chatIdentityCondition(), isIm, condition))
    .orderBy(desc(chats.updatedAt), desc(id))
    .all();
  return rows.map((row) => ({ ...row, ext: parseImChatExt(row.ext) }));
}

function isOfPlatform(channelId: string): SQL {
  return sql`${imChatFields.channelPlatform.sql()} = ${channelId}`;
}

/** Returns the newest conversation. An older one may have been changed later, by a turn that was still running. */
function findLatestSubChatId(chatId: string): string | null {
  const latest = getDatabase()
    .select({ id: subChats.id })
    .from(subChats)
    .where(eq(subChats.chatId, chatId))
    .orderBy(desc(subChats.createdAt), desc(sql`${subChats}.rowid`))
    .limit(1)
    .get();
  return latest?.id ?? null;
}
