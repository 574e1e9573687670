import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { type AppDatabase, getDatabase, withDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { listActiveTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import { getNudgeLogs } from '#main/lib/memory/nudges/nudge-log.ts';
import { IdentityCronRepository } from '#main/lib/scheduled-tasks/task-repository.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { MigrationRuntimeDeps } from '../runtime/migration-runtime.ts';
import { me, OldDevice } from '../runtime/test/device.ts';
import { components, createDevice, migrate } from './test/migrate.ts';
import { createOldSharedData } from './test/old-shared-data.ts';

/** Describes what a user finds after signing in. */
function describeAccount(database: AppDatabase, { roots }: OldDevice, name: string) {
  return withDatabase(database, () =>
    runWithTestIdentity(() => {
      const tasks = listActiveTasks(10).map(({ id }) => {
        const index = id.split('-')[1]!;
        const cwd = readChatDirectories(id)!.worktreePath!;
        const { messages } = readRecentMessages({ subChatId: `sub-${index}`, limit: 10 });
        const report = path.join(cwd, 'report.md');
        const transcript = mainSessionTranscriptPath(cwd, `session-${index}`, roots.sdkRoot);
        const isComplete =
          messages.length === 4 &&
          JSON.stringify(messages).includes(`@[file:local:${report}]`) &&
          readFileSync(report, 'utf8') === `# Report ${index}\n` &&
          readFileSync(transcript, 'utf8').includes(report);
        return isComplete ? id : `${id} is incomplete`;
      });
      const schedules = new IdentityCronRepository(database, testIdentityScope(name)).listAll();
      return {
        tasks: tasks.toSorted(),
        schedules: schedules.map(({ name: title, sourceChatId }) => [title, sourceChatId]),
        remembered: getNudgeLogs().logs.map(({ title }) => title),
      };
    }, name),
  );
}

it.each(['copy', 'in place'])(
  'each account receives its own chats with messages, files and schedule (%s)',
  async (road) => {
    const device = createDevice();
    const isCopy = road === 'copy';
    const before = readFileSync(device.database);
    const openDirectDatabase = isCopy ? undefined : () => device.openDirectDatabase();
    expect(await migrate(device, { openDirectDatabase })).toBeUndefined();
    const database = isCopy ? getDatabase() : connectDatabase(device.database);
    expect(describeAccount(database, device, 'me')).toEqual({
      tasks: ['chat-0', 'chat-3'],
      schedules: [['周报', 'chat-0']],
      remembered: ['Likes short reports'],
    });
    expect(describeAccount(database, device, 'company')).toEqual({
      tasks: ['chat-1', 'chat-2'],
      schedules: [],
      remembered: [],
    });
    const runs = database.$client.prepare('SELECT task_id, chat_id FROM task_run_logs').all();
    expect(runs).toEqual([{ task_id: 'task-1', chat_id: 'chat-3' }]);
    expect(readFileSync(device.database).equals(before)).toBe(isCopy);
    if (!isCopy) database.$client.close();
  },
);

it('a folder of the same name is neither replaced nor mixed with the old one', async () => {
  const device = createDevice();
  const root = PathManager.sdkResourceDirectory(device.roots.sdkRoot, me, 'workspace');
  const own = path.join(root, 'chat-0/report.md');
  mkdirSync(path.dirname(own), { recursive: true });
  writeFileSync(own, 'New');
  expect(await migrate(device)).toBeUndefined();
  expect(readFileSync(own, 'utf8')).toBe('New');
  expect(describeAccount(getDatabase(), device, 'me').tasks).toEqual(['chat-0', 'chat-3']);
  expect(existsSync(path.join(root, 'chat-0-2/report.md'))).toBe(true);
});

it('tasks move to folders of their own if the old data has the real paths of a linked home', async () => {
  openTestDatabase();
  const home = path.join(temporaryDirectory(), 'home');
  symlinkSync(temporaryDirectory(), home);
  const device = new OldDevice(home);
  const { userData, sdkRoot } = device.roots;
  createOldSharedData({ userData, sdkRoot: realpathSync(sdkRoot) }, { chats: 4 });
  expect(await migrate(device)).toBeUndefined();
  const { tasks } = describeAccount(getDatabase(), device, 'me');
  expect(tasks).toEqual(['chat-0', 'chat-3']);
  const folders = getDatabase().$client.prepare('SELECT worktree_path FROM chats').pluck().all();
  const own = path.join(sdkRoot, 'identities');
  expect(folders.filter((folder) => !String(folder).startsWith(own))).toEqual([]);
});

it('nothing arrives if the old data changes meanwhile, and a repetition brings all of it', async () => {
  const device = createDevice();
  const rename = () => {
    const { $client } = connectDatabase(device.database);
    $client.exec(`UPDATE chats SET name = 'Renamed' WHERE id = 'chat-0'`);
    $client.close();
  };
  const changing: MigrationRuntimeDeps['components'] = {
    ...components,
    async cron(claim) {
      const component = await components.cron!(claim);
      return component && { ...component, prepare: async () => rename() };
    },
  };
  expect(await migrate(device, { components: changing })).toMatchObject({
    code: 'CLAIM_SOURCE_CHANGED',
  });
  const { $client } = getDatabase();
  const count = (table: string) => $client.prepare(`SELECT count(*) FROM ${table}`).pluck().get();
  const tables = ['chats', 'messages', 'scheduled_tasks', 'nudge_logs', 'projects'];
  expect(tables.map(count)).toEqual([0, 0, 0, 0, 0]);
  const names = readdirSync(device.roots.sdkRoot, { recursive: true }) as string[];
  expect(names.filter((name) => name.startsWith('identities') && name.endsWith('.md'))).toEqual([]);

  expect(await migrate(device)).toBeUndefined();
  expect(describeAccount(getDatabase(), device, 'me').tasks).toEqual(['chat-0', 'chat-3']);
});

it('a chat keeps the files that it used from other folders', async () => {
  const device = createDevice();
  const { sdkRoot, userData } = device.roots;
  const write = (...names: string[]): string => {
    const file = path.join(...names);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, names.at(-1)!);
    return file;
  };
  const foreign = path.join(sdkRoot, 'workspace/chat-0/report.md');
  const pasted = write(userData, 'devizovev-sessions/sub-1/pasted', 'text 1.txt');
  const media = write(userData, 'data/channel/team/media', 'photo.png');
  const own = write(temporaryDirectory(), 'own.md');
  const gone = path.join(sdkRoot, 'workspace/chat-3/gone.md');
  const attach = (filePath: string) => ({ type: 'data-file', data: { filePath } });
  const parts = [
    { type: 'text', text: `See @[pasted:1:a|${pasted}]` },
    ...[foreign, media, own, gone].map(attach),
  ];
  const { $client } = connectDatabase(device.database);
  $client.prepare(`UPDATE messages SET parts = ? WHERE id = 'chat-1-0'`).run(JSON.stringify(parts));
  $client.close();
  expect(await migrate(device)).toBeUndefined();

  const moved = getDatabase().$client.prepare(
    `SELECT parts, worktree_path AS folder, metadata FROM messages JOIN chats ON chats.id = chat_id
     WHERE message_id = 'chat-1-0'`,
  );
  const row = moved.get() as { parts: string; folder: string; metadata: string };
  const references = path.join(row.folder, '.migration-references');
  const [text, ...files] = JSON.parse(row.parts) as [
    { text: string },
    ...{ data: { filePath: string; migrationStatus?: string } }[],
  ];
  expect(text.text).toBe(`See @[pasted:1:a|${references}/pasted/text 1.txt]`);
  expect(files.slice(0, 3).map(({ data }) => data.filePath)).toEqual([
    `${references}/chat-0/report.md`,
    media,
    own,
  ]);
  expect(readFileSync(files[0]!.data.filePath, 'utf8')).toBe('# Report 0\n');
  expect(existsSync(`${references}/pasted/text 1.txt`)).toBe(true);
  expect(files[3]!.data.migrationStatus).toBe('source_missing');
  expect(row.metadata).toContain('migrationMissingFiles');
});

it('tasks that an early version kept in coloured groups are in projects of that name', async () => {
  const device = createDevice();
  const { $client: old } = connectDatabase(device.database);
  const group = (id: string, ext: object) =>
    old
      .prepare('UPDATE chats SET ext = ?, local_project_id = NULL WHERE id = ?')
      .run(JSON.stringify(ext), id);
  group('chat-0', { sidebarGroupColor: 'red' });
  group('chat-1', { sidebarGroupId: 'red' });
  group('chat-2', { sidebarGroupId: 'gone' });
  group('chat-3', { sidebarGroupId: 'red', isCronChat: true });
  old.close();
  expect(await migrate(device)).toBeUndefined();
  const query = `SELECT chats.id, local_projects.name, local_projects.identity_key = chats.identity_key AS isOwn
    FROM chats LEFT JOIN local_projects ON local_projects.id = local_project_id ORDER BY chats.id`;
  expect(getDatabase().$client.prepare(query).all()).toEqual([
    { id: 'chat-0', name: 'Red', isOwn: 1 },
    { id: 'chat-1', name: 'Red', isOwn: 1 },
    { id: 'chat-2', name: null, isOwn: null },
    { id: 'chat-3', name: null, isOwn: null },
  ]);
});
