import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { type AppDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import { messages } from '#main/lib/data/messages/schema.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { localProjects, projects } from '#main/lib/data/projects/schema.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { nudgeLogs } from '#main/lib/memory/schema.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { migrationsFolder } from '#test/database.ts';

interface OldDataOptions {
  /** Every third one has its messages in the old form, every fifth is deleted and every sixth belongs to a channel. */
  chats?: number;
  /** The number of messages in each chat. */
  messages?: number;
  /** Writes more, for example rows that a claim refuses. */
  fill?: (database: AppDatabase) => void;
}

const createdAt = new Date(Date.UTC(2026, 0, 5, 9));
const times = { createdAt, updatedAt: createdAt };

/**
 * Writes the data of an installation whose accounts shared it: `chat-0`, `chat-1` and so on with a file, a conversation
 * (`sub-0`) and an engine's transcript (`session-0`) each, the schedule `task-1`, which was created in the first chat and
 * has run in the fourth, and the memory of an agent. Returns the path of `agents.db`.
 */
export function createOldSharedData(
  { userData, sdkRoot }: SelectiveRoots,
  { chats: chatCount = 6, messages: messageCount = 4, fill }: OldDataOptions = {},
): string {
  const { path: file, directory } = PathManager.selectiveDatabase(userData);
  mkdirSync(directory, { recursive: true });
  writeFileSync(file, '');
  const { database } = openApplicationDatabase(file, migrationsFolder);
  const writeText = (text: string, ...segments: string[]): string => {
    const target = path.join(sdkRoot, ...segments);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, text);
    return target;
  };

  const createChat = (index: number): void => {
    const id = `chat-${index}`;
    const subChatId = `sub-${index}`;
    const sessionId = `session-${index}`;
    const report = writeText(`# Report ${index}\n`, 'workspace', id, 'report.md');
    const worktreePath = path.dirname(report);
    const transcript = mainSessionTranscriptPath(worktreePath, sessionId, sdkRoot);
    const entry = { type: 'user', cwd: worktreePath, message: { role: 'user', content: report } };
    writeText(`${JSON.stringify(entry)}\n`, path.relative(sdkRoot, transcript));
    const list = Array.from({ length: messageCount }, (_, turn) => ({
      id: `${id}-${turn}`,
      role: turn % 2 ? ('assistant' as const) : ('user' as const),
      parts: [
        { type: 'text', text: turn % 2 ? `Done: @[file:local:${report}]` : '整理一下 "报告"' },
      ],
    }));
    const isOldForm = index % 3 === 0;
    database
      .insert(chats)
      .values({
        id,
        name: `季度复盘 ${index}`,
        chatType: index % 6 === 5 ? 'im' : 'task',
        ext: index % 6 === 3 ? '{"isCronChat":true}' : null,
        projectId: index % 2 ? 'p1' : null,
        localProjectId: index % 2 ? 'group-1' : null,
        worktreePath,
        deletedAt: index % 5 === 4 ? createdAt : null,
        ...times,
      })
      .run();
    const old = isOldForm ? { messages: JSON.stringify(list) } : {};
    const subChat = { id: subChatId, chatId: id, sessionId, ...old, ...times };
    database.insert(subChats).values(subChat).run();
    if (isOldForm) return;
    for (const [sequence, { id: messageId, role, parts }] of list.entries()) {
      const row = { id: messageId, messageId, chatId: id, subChatId, sequence, role, ...times };
      database
        .insert(messages)
        .values({ ...row, parts: JSON.stringify(parts) })
        .run();
    }
  };

  writeTransaction(() => {
    const folder = path.join(sdkRoot, 'workspace/p1');
    database
      .insert(projects)
      .values({ id: 'p1', name: '市场部', path: folder, ...times })
      .run();
    const group = { id: 'group-1', name: '市场部', icon: 'folder', iconColor: 'red', ...times };
    database.insert(localProjects).values(group).run();
    for (let index = 0; index < chatCount; index += 1) createChat(index);
    database
      .insert(scheduledTasks)
      .values({
        id: 'task-1',
        name: '周报',
        schedule: JSON.stringify({ kind: 'cron', expr: '0 9 * * 1', tz: 'Asia/Shanghai' }),
        payload: JSON.stringify({ kind: 'agentTurn', version: 2, message: '写周报' }),
        sourceChatId: 'chat-0',
        sourceSubChatId: 'sub-0',
        ...times,
      })
      .run();
    const run = { taskId: 'task-1', runAt: createdAt.getTime(), status: 'ok' } as const;
    database
      .insert(taskRunLogs)
      .values({ id: 'run-1', chatId: 'chat-3', ...run })
      .run();
    const log = { type: 'memory_saved', reviewType: 'agent', title: 'Likes short reports' };
    database
      .insert(nudgeLogs)
      .values({ id: 'log-1', subChatId: 'sub-0', ...log })
      .run();
    writeText('Likes short reports.\n', 'awareness', 'default', 'MEMORY.md');
    fill?.(database);
  }, database);
  database.$client.close();
  return file;
}
