import { and, eq, isNull, type SQL, sql } from 'drizzle-orm';
import { type AppDatabase, getDatabase } from '../db/database.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { automationExecutionOrigin } from './core/chat-fields.ts';
import { chats } from './schema.ts';

/** Bounds the walk along `sourceChatId`, which could form a cycle. */
const maxAncestors = 8;

function taskChatBaseConditions(): SQL[] {
  return [eq(chats.chatType, 'task'), isNull(chats.archivedAt), isNull(chats.deletedAt)];
}

/** Lists the active tasks that automation rules have started, optionally restricted to one chat. */
export function listAutomationExecutionChatIds(
  only: { database?: AppDatabase; chatId?: string } = {},
): string[] {
  const { id, ext } = chats;
  const hasOrigin = sql`${automationExecutionOrigin.typeSql()} = 'object'`;
  return (only.database ?? getDatabase())
    .select({ id, ext })
    .from(chats)
    .where(
      and(
        chatIdentityCondition(),
        ...taskChatBaseConditions(),
        hasOrigin,
        only.chatId === undefined ? undefined : eq(id, only.chatId),
      ),
    )
    .all()
    .filter((row) => automationExecutionOrigin.read(row))
    .map((row) => row.id);
}

/** Returns whether the chat belongs to a messaging channel or was started from such a chat. */
export function isImDescendantChat(chatId: string): boolean {
  let next: string | null = chatId;
  for (let step = 0; next && step < maxAncestors; step += 1) {
    const chat: { chatType: string; sourceChatId: string | null } | undefined = getDatabase()
      .select({ chatType: chats.chatType, sourceChatId: chats.sourceChatId })
      .from(chats)
      .where(and(chatIdentityCondition(), eq(chats.id, next)))
      .get();
    if (chat?.chatType === 'im') return true;
    next = chat?.sourceChatId ?? null;
  }
  return false;
}
