import { and, desc, eq, getTableColumns, not, type SQL } from 'drizzle-orm';
import type { HiddenChat } from '#shared/chats/chat-records.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { getDatabase } from '../db/database.ts';
import { assertChatIdentityAccess, chatIdentityCondition } from '../ownership.ts';
import { projects } from '../projects/schema.ts';
import { readHistoricalChatRows } from '../sidebar/chat-queries.ts';
import { readChatDirectories } from '../workspaces/chat-directories.ts';
import { isIncomplete } from './incomplete-chats.ts';
import { chats, subChats } from './schema.ts';
import { getCurrentSessionNamespace } from './core/session-namespace.ts';

export type ChatRow = typeof chats.$inferSelect;
export type SubChatRow = Omit<typeof subChats.$inferSelect, 'messages'>;
type ProjectRow = typeof projects.$inferSelect;

/** A chat's row with its effective directories, its workspace project and its conversations, newest first. */
type ChatDetails = Omit<ChatRow, 'additionalDirectories'> & {
  additionalDirectories: string[];
  project: ProjectRow | null;
  subChats: SubChatRow[];
};

/** Returns the columns of a conversation without the legacy `messages`, which can be large. */
export function subChatColumns() {
  const { messages: _legacy, ...columns } = getTableColumns(subChats);
  return columns;
}

/** Returns the user's feedback on the conversation's answers, by message id. */
export function parseMessageFeedbacks(
  row: Pick<SubChatRow, 'messageFeedbacks'> | null,
): Record<string, string> {
  const feedbacks = parseJson(row?.messageFeedbacks ?? '');
  return isRecord(feedbacks) ? (feedbacks as Record<string, string>) : {};
}

/** Returns a chat's row, or undefined if it does not exist. Throws if it belongs to another identity. */
export function getChatRow(chatId: string): ChatRow | undefined {
  assertChatIdentityAccess(chatId);
  return getDatabase().select().from(chats).where(eq(chats.id, chatId)).get();
}

/** Returns a task with its conversations, even from the trash, or null if it does not exist. */
export function getChatWithDetails(chatId: string): ChatDetails | null {
  const chat = getChatRow(chatId);
  if (!chat) return null;
  const conversations = getDatabase()
    .select(subChatColumns())
    .from(subChats)
    .where(eq(subChats.chatId, chatId))
    .orderBy(desc(subChats.updatedAt), desc(subChats.id))
    .all();
  const directories = readChatDirectories(chatId)!;
  return { ...chat, ...directories, project: readProject(chat), subChats: conversations };
}

/** Returns a conversation with its chat and project, or null if the identity has no such conversation. */
export function getSubChatById(
  subChatId: string,
): (SubChatRow & { chat: ChatRow & { project: ProjectRow | null } }) | null {
  const row = getDatabase()
    .select({ subChat: subChatColumns(), chat: chats })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(eq(subChats.id, subChatId), chatIdentityCondition()))
    .get();
  return row ? { ...row.subChat, chat: { ...row.chat, project: readProject(row.chat) } } : null;
}

/**
 * Returns whether the conversation takes place in a chat app. Its guests must not learn what the owner has said and attached in the
 * window. A task that the owner has opened to a chat app is another matter: it is shared as a whole.
 */
export function isInChatApp(subChatId: string): boolean {
  return getSubChatById(subChatId)?.chat.chatType === 'im';
}

/** Returns the app mode of the task that makes a call, or undefined if it is not a live task of this identity. */
export function findCallerNamespace({
  chatId,
  subChatId,
}: {
  chatId: string;
  subChatId: string;
}): string | undefined {
  const chat = getSubChatById(subChatId)?.chat;
  return chat?.id === chatId && !chat.deletedAt ? chat.sessionNamespace : undefined;
}

function readProject({ projectId }: ChatRow): ProjectRow | null {
  if (projectId === null) return null;
  return getDatabase().select().from(projects).where(eq(projects.id, projectId)).get() ?? null;
}

/** Lists the archived chats, most recently archived first. */
export function listArchivedChats(): HiddenChat[] {
  return listHiddenChats('archived');
}

export function listDeletedChats(): HiddenChat[] {
  return listHiddenChats('deleted', not(isIncomplete()));
}

function listHiddenChats(kind: 'archived' | 'deleted', condition?: SQL): HiddenChat[] {
  const isInMode = eq(chats.sessionNamespace, getCurrentSessionNamespace());
  const rows = readHistoricalChatRows(kind, [chatIdentityCondition(), isInMode, condition]);
  return rows.map(({ id, name, archivedAt, deletedAt, cronTaskName, cronRunAt }) => ({
    id,
    name,
    since: (deletedAt ?? archivedAt)!,
    cronTaskName,
    cronRunAt,
  }));
}
