import { and, asc, eq, gt, notExists, sql } from 'drizzle-orm';
import {
  agentExecutionOwner,
  automationExecutionOrigin,
  isCronChat,
} from '../chats/core/chat-fields.ts';
import { chats } from '../chats/schema.ts';
import { type AppDatabase, getDatabase, prepared } from '../db/database.ts';
import { taskRunLogs } from '../scheduled-tasks/schema.ts';
import { type Presence, type SyncScope, toPresences } from './presence.ts';

type Chat = typeof chats.$inferSelect;

/** Device sync reads chats after each write to them, and building a query takes longer than running it. */
const chatQueries = new WeakMap<AppDatabase['$client'], ReturnType<typeof prepareChatQuery>>();

const prepareChatQuery = (database: AppDatabase) =>
  database
    .select()
    .from(chats)
    .where(sql`${chats.id} IN (SELECT value FROM json_each(${sql.placeholder('chatIds')}))`)
    .prepare();

export function readChatPresence(scope: SyncScope, chatId: string): Presence<Chat> {
  return readChatPresences(scope, [chatId]).get(chatId)!;
}

export function readChatPresences(
  scope: SyncScope,
  chatIds: readonly string[],
): Map<string, Presence<Chat>> {
  const database = getDatabase();
  const query = chatQueries.get(database.$client) ?? prepareChatQuery(database);
  chatQueries.set(database.$client, query);
  const rows = query.all({ chatIds: JSON.stringify(chatIds) });
  const runs = new Set(
    prepared<{ chatId: string }>(
      `SELECT DISTINCT chat_id AS chatId FROM task_run_logs
       WHERE chat_id IN (SELECT value FROM json_each($chatIds))`,
    )
      .all({ chatIds: JSON.stringify(chatIds) })
      .map(({ chatId }) => chatId),
  );
  return toPresences(chatIds, rows, (chat) => !runs.has(chat.id) && isReportable(chat, scope));
}

/** Returns a page of the chats that the scope can see, ordered by id. `after` is the previous page's `next`. */
export function readChatLifecyclePage(
  scope: SyncScope,
  { after = '', limit }: { after?: string; limit: number },
): { rows: Chat[]; next: string | null } {
  const hasRun = getDatabase()
    .select({ id: taskRunLogs.id })
    .from(taskRunLogs)
    .where(eq(taskRunLogs.chatId, chats.id));
  const rows = getDatabase()
    .select()
    .from(chats)
    .where(and(eq(chats.identityKey, scope.identityKey), gt(chats.id, after), notExists(hasRun)))
    .orderBy(asc(chats.id))
    .limit(limit)
    .all();
  const next = rows.length === limit ? rows.at(-1)!.id : null;
  return { rows: rows.filter((chat) => isReportable(chat, scope)), next };
}

/** Automated runs, the chats of applications and those of chat platforms do not sync. */
function isReportable(chat: Chat, { identityKey, namespace }: SyncScope): boolean {
  return (
    chat.identityKey === identityKey &&
    chat.sessionNamespace === namespace &&
    chat.chatType === 'task' &&
    chat.deletedAt === null &&
    agentExecutionOwner.read(chat) === undefined &&
    automationExecutionOrigin.read(chat) === undefined &&
    // A run is linked to its schedule only after its chat has been written.
    !isCronChat.read(chat)
  );
}
