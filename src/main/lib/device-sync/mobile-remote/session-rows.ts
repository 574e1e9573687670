import { and, eq, isNull, like, type SQL, sql } from 'drizzle-orm';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import type { ChatRow } from '#main/lib/data/chats/read-chats.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, prepared } from '#main/lib/data/db/database.ts';
import { assertChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { listLocalProjects } from '#main/lib/data/projects/local-projects.ts';
import { readActiveChatRows, readHistoricalChatRows } from '#main/lib/data/sidebar/chat-queries.ts';
import { readActiveTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { ownTaskCondition } from '#main/lib/data/sidebar/task-conditions.ts';
import { showTaskStates, type TaskStateSources } from '#main/lib/data/sidebar/task-states.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { getWorkspaceCwdByChatId } from '#main/lib/data/workspaces/chat-directories.ts';
import { parseJson } from '#shared/json.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import type { ArchivedFilter, SdkSession } from '../session-sdk/api.ts';
import { invalidRequest } from '../session-sdk/errors.ts';
import { cleanName } from './frames/projection-context.ts';
import { projectSessions, type SessionRow, toSdkSession } from './session-projection.ts';

type Kind = 'active' | 'archived';

interface Cursor {
  kind: Kind;
  after?: { updatedAt: Date; id: string };
}

interface ListRequest {
  archivedFilter?: ArchivedFilter | undefined;
  query?: string | undefined;
  pageSize: number;
  pageToken?: string | undefined;
}

/** Reads the tasks that the user sees in the sidebar or in the archive, most recently used first. */
export function listSessionChats(request: ListRequest): {
  rows: ChatRow[];
  nextPageToken?: string;
} {
  const { archivedFilter = 'active_only', query = '', pageSize, pageToken } = request;
  const kinds: Kind[] = archivedFilter === 'archived_only' ? ['archived'] : ['active'];
  if (archivedFilter === 'all') kinds.push('archived');
  const cursor: Cursor = pageToken === undefined ? { kind: kinds[0]! } : readPageToken(pageToken);
  if (!kinds.includes(cursor.kind)) throw invalidRequest('invalid page token', 'pageToken');
  const conditions = [ownTaskCondition(getCurrentSessionNamespace()), hasTitle(query)];
  const rows: ChatRow[] = [];
  for (const kind of kinds.slice(kinds.indexOf(cursor.kind))) {
    const after = kind === cursor.kind ? cursor.after : undefined;
    // One more row tells whether there is another page.
    const page = { limit: pageSize + 1 - rows.length, ...(after && { after }) };
    rows.push(
      ...(kind === 'active'
        ? readActiveChatRows(conditions, page)
        : readHistoricalChatRows('archived', conditions, page)),
    );
    if (rows.length > pageSize) break;
  }
  if (rows.length <= pageSize) return { rows };
  const shown = rows.slice(0, pageSize);
  return { rows: shown, nextPageToken: toPageToken(shown.at(-1)!) };
}

/** Returns the task, or undefined if it is deleted or does not belong to the user's own tasks. */
export function findSessionChat(sessionId: string): ChatRow | undefined {
  assertChatIdentityAccess(sessionId);
  return getDatabase()
    .select()
    .from(chats)
    .where(
      and(
        eq(chats.id, sessionId),
        isNull(chats.deletedAt),
        ownTaskCondition(getCurrentSessionNamespace()),
      ),
    )
    .get();
}

interface SessionContext {
  runtimeId: string;
  agentId: string;
  states: TaskStateSources;
}

/** Returns the tasks as other devices see them. */
export function toSdkSessions(rows: readonly ChatRow[], context: SessionContext): SdkSession[] {
  if (rows.length === 0) return [];
  const ids = rows.map(({ id }) => id);
  const tasks = new Map(
    showTaskStates(readActiveTasks(ids), context.states).map((task) => [task.id, task]),
  );
  const conversations = readLatestConversations(ids);
  const projectIds = new Set(rows.map(({ localProjectId }) => localProjectId));
  const projects = new Map(
    listLocalProjects()
      .items.filter(({ id }) => projectIds.has(id))
      .map(({ id, name }) => [id, cleanName(name)]),
  );
  const sessionRows = rows.map((chat): SessionRow => {
    const conversation = conversations.get(chat.id);
    return {
      sessionId: chat.id,
      title: chat.name && cleanName(chat.name),
      projectName: projects.get(chat.localProjectId ?? '') ?? null,
      // A deleted project keeps its row, and its tasks leave it only later.
      localProjectId: projects.has(chat.localProjectId ?? '') ? chat.localProjectId : null,
      sidebarTaskId: tasks.get(chat.id)?.group?.id ?? null,
      archivedAt: chat.archivedAt,
      createdAt: chat.createdAt,
      // Each new message counts, or a task that was just continued would stay far down in a phone's list.
      updatedAt: new Date(Math.max(Number(chat.updatedAt), +chat.lastRoundStartedAt)),
      version: chat.version,
      modelLevel: conversation?.modelLevel ?? null,
      subChatExt: conversation?.ext ?? null,
      workspaceRoot: readWorkspaceRoot(chat.id),
    };
  });
  const getRuntimeState = (id: string): SidebarTask['state'] => tasks.get(id)?.state ?? 'idle';
  return projectSessions(sessionRows, { ...context, getRuntimeState }).map((summary) => ({
    ...toSdkSession(summary),
    ...(tasks.get(summary.sessionId)?.isUnread && { unread: true as const }),
  }));
}

/** Returns the folder in which the task works. It may not exist yet. */
export function readWorkspaceRoot(sessionId: string): string {
  return getWorkspaceCwdByChatId(sessionId) ?? chatWorkspaces.getChatDirectory(sessionId);
}

interface Conversation {
  chatId: string;
  modelLevel: string | null;
  ext: string | null;
}

function readLatestConversations(chatIds: readonly string[]): Map<string, Conversation> {
  const rows = prepared<Conversation>(
    `SELECT chat_id AS chatId, model_level AS modelLevel, ext FROM json_each($chatIds) AS asked
     JOIN sub_chats ON sub_chats.id = (SELECT id FROM sub_chats WHERE chat_id = asked.value
       ORDER BY created_at DESC, rowid DESC LIMIT 1)`,
  ).all({ chatIds: JSON.stringify(chatIds) });
  return new Map(rows.map((row) => [row.chatId, row]));
}

function hasTitle(query: string): SQL | undefined {
  const text = query.trim();
  if (text === '') return undefined;
  return sql`${like(chats.name, `%${text.replaceAll(/[\\%_]/g, String.raw`\$&`)}%`)} ESCAPE '\\'`;
}

function toPageToken({ id, archivedAt, lastRoundStartedAt }: ChatRow): string {
  const [kind, time] = archivedAt ? ['archived', archivedAt] : ['active', lastRoundStartedAt];
  return Buffer.from(JSON.stringify([kind, +time, id])).toString('base64url');
}

function readPageToken(token: string): Cursor {
  const value = parseJson(Buffer.from(token, 'base64url').toString());
  const [kind, time, id] = Array.isArray(value) ? (value as unknown[]) : [];
  const isValid =
    (kind === 'active' || kind === 'archived') &&
    Number.isSafeInteger(time) &&
    typeof id === 'string';
  if (!isValid) throw invalidRequest('invalid page token', 'pageToken');
  return { kind, after: { updatedAt: new Date(time as number), id } };
}
