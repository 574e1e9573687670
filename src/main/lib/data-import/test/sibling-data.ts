import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import type { SiblingSourcePaths } from '../sources/source-paths.ts';
import { migrationsFolder } from '#test/database.ts';

const now = Date.UTC(2026, 0, 5, 9) / 1000;
const times = { created_at: now, updated_at: now };

/**
 * Writes the data of the older edition: a task with rows, one whose messages are one text, one that only the engine's
 * transcript knows, one with an attachment, a scheduled one with a run, and chats and a schedule that are not the user's.
 */
export function createSiblingData({
  appDataPath,
  databasePath,
  devizovevDirPath,
}: SiblingSourcePaths): void {
  mkdirSync(path.dirname(databasePath), { recursive: true });
  writeFileSync(databasePath, '');
  const { $client: db } = openApplicationDatabase(databasePath, migrationsFolder).database;
  const insert = (table: string, row: Record<string, unknown>): void => {
    const names = Object.keys(row);
    const marks = names.map(() => '?').join();
    db.prepare(`INSERT INTO ${table} (${names.join()}) VALUES (${marks})`).run(Object.values(row));
  };
  const createTask = (id: string, more: object = {}, subChat: object = {}): string => {
    const folder = path.join(devizovevDirPath, 'workspace', id);
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, 'report.md'), id);
    insert('chats', { id, name: id, worktree_path: folder, ...times, ...more });
    insert('sub_chats', { id: `${id}-1`, chat_id: id, ...times, ...subChat });
    return folder;
  };

  insert('local_projects', { id: 'lp', name: 'Marketing', icon: 'x', icon_color: 'x', ...times });
  insert('projects', {
    id: 'p',
    name: 'x',
    path: path.join(appDataPath, 'workspace'),
    ...times,
  });
  const folder = createTask('rows', { local_project_id: 'lp' });
  const parts = [
    [{ type: 'text', text: `Write ${folder}/report.md` }],
    [
      { type: 'text', text: 'Done' },
      {
        type: 'tool-present_files',
        toolName: 'present_files',
        toolCallId: 'a',
        state: 'input-available',
        input: {},
      },
    ],
  ];
  for (const [sequence, content] of parts.entries()) {
    const ids = { id: `m${sequence}`, message_id: `m${sequence}`, chat_id: 'rows' };
    const role = sequence === 0 ? 'user' : 'assistant';
    // Another task has asked, and the application is still running.
    const metadata = JSON.stringify(
      sequence === 0 ? { source: 'task', sdkMessageUuid: 'u' } : { status: 'streaming' },
    );
    const message = { ...ids, sub_chat_id: 'rows-1', sequence, role, metadata, ...times };
    insert('messages', { ...message, parts: JSON.stringify(content) });
  }
  const text = [{ id: 'old', role: 'user', content: 'From an early version' }];
  const ext = '{"sidebarGroupColor":"red"}';
  createTask('text', { archived_at: now, ext }, { messages: JSON.stringify(text) });

  const cwd = createTask('transcript', {}, { session_id: 'session-1' });
  const transcript = mainSessionTranscriptPath(cwd, 'session-1', devizovevDirPath);
  mkdirSync(path.dirname(transcript), { recursive: true });
  const entry = { type: 'user', uuid: 'u1', parentUuid: null, sessionId: 'session-1' };
  const message = { role: 'user', content: `Look into ${cwd}` };
  const line = JSON.stringify({ ...entry, timestamp: '2026-01-05T09:00:00Z', message });
  writeFileSync(transcript, `${line}\n`);

  const attached = createTask('attached', { worktree_path: path.dirname(devizovevDirPath) });
  mkdirSync(path.join(attached, 'uploads'));
  writeFileSync(path.join(attached, 'uploads/plan.pdf'), 'plan');
  const question = [{ type: 'text', text: `See ${attached}/uploads/plan.pdf` }];
  const ids = { id: 'a', message_id: 'a', chat_id: 'attached', sub_chat_id: 'attached-1' };
  const content = { sequence: 0, role: 'user', parts: JSON.stringify(question) };
  insert('messages', { ...ids, ...content, ...times });

  createTask('run', { ext: '{"isCronChat":1}' });
  createTask('other-run', { ext: '{"isCronChat":true}' });
  createTask('channel', { chat_type: 'im' });
  createTask('deleted', { deleted_at: now });
  createTask('application', { ext: '{"agentExecutionOwner":{"appId":"notes"}}' });
  const schedule = JSON.stringify({ kind: 'cron', expr: '0 9 * * 1', tz: 'Asia/Shanghai' });
  const payload = JSON.stringify({ kind: 'agentTurn', message: '写周报' });
  const task = {
    name: '周报',
    schedule,
    payload,
    project_id: 'p',
    source_chat_id: 'rows',
    ...times,
  };
  insert('scheduled_tasks', { id: 'weekly', ...task });
  insert('scheduled_tasks', { id: 'broken', ...task, schedule: '{"kind":"every","everyMs":0}' });
  const application = { appId: 'notes', installationId: 'i', name: 'Notes' };
  const ofApplication = JSON.stringify({ kind: 'agentTurn', message: 'Tidy up', application });
  insert('scheduled_tasks', { id: 'application', ...task, payload: ofApplication });
  const run = { chat_id: 'run', sub_chat_id: 'run-1', run_at: now * 1000, status: 'ok' };
  insert('task_run_logs', { id: 'run-1', task_id: 'weekly', ...run });
  db.close();
}
