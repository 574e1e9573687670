import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { beforeEach, expect, test } from 'vitest';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import { listLocalProjects } from '#main/lib/data/projects/local-projects.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { readSession } from '#platform/agent-sdk/session/session-files.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { delegatedMessage } from '#shared/messages/foreign-messages.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ScheduledTaskImportService } from '../schedules/scheduled-task-import-service.ts';
import {
  resolveMigrationSourcePaths,
  type SiblingSource,
  type SiblingSourcePaths,
} from '../sources/source-paths.ts';
import { createSiblingData } from '../test/sibling-data.ts';
import { createTaskImport } from '../workflow/test/task-import-fixture.ts';
import { createSiblingStrategy } from './sibling-strategy.ts';

const edition: SiblingSource = {
  id: 'international',
  method: 'devizovev-app-data',
  appDataDirectoryName: 'Sibling',
  sdkDirectoryName: '.sibling',
  legacyProjectRootNames: ['Sibling'],
};
const { signal } = new AbortController();

let directory: string;
let paths: SiblingSourcePaths;
let strategy: ReturnType<typeof createSiblingStrategy>;

beforeEach(() => {
  openTestDatabase();
  directory = temporaryDirectory();
  const directories = {
    home: path.join(directory, 'home'),
    applicationData: path.join(directory, 'home/.config'),
  };
  paths = resolveMigrationSourcePaths(edition, directories);
  strategy = createSiblingStrategy(directories, path.join(directory, 'snapshots'));
});

function digestSource(): string {
  const home = path.join(directory, 'home');
  const files = readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.join(entry.parentPath, entry.name))
    .toSorted();
  return sha256Hex(files.map((file) => file + sha256Hex(readFileSync(file))).join('\n'));
}

test('imports the tasks, schedules and runs of the older edition', () =>
  runWithTestIdentity(async () => {
    expect(await strategy.isInstalled(edition)).toBe(false);
    expect(await strategy.open(edition, signal)).toBeNull();
    createSiblingData(paths);
    const before = digestSource();
    expect(await strategy.isInstalled(edition)).toBe(true);

    const onEnabled: string[] = [];
    const schedules = new ScheduledTaskImportService(new DataImportRecordRepository(), (id) =>
      onEnabled.push(id),
    );
    const { run, configDirectory, deps } = createTaskImport(directory, { schedules });
    const importAll = async () => {
      const source = (await strategy.open(edition, signal))!;
      const result = await run(source);
      await source[Symbol.asyncDispose]();
      return result;
    };
    const { counts, issues, failure } = await importAll();
    const damaged = { code: 'SCHEDULE_DAMAGED', item: '周报' };
    expect({ issues, failure }).toEqual({ issues: [damaged], failure: undefined });
    expect(counts).toMatchObject({ chats: 4, messages: 5, scheduledTasks: 1, scheduledRuns: 1 });
    expect(digestSource()).toBe(before);
    expect(readdirSync(path.join(directory, 'snapshots'))).toEqual([]);

    const rows = getDatabase().select().from(chats).all();
    expect(rows.map(({ name }) => String(name)).toSorted()).toEqual([
      'attached',
      'rows',
      'run',
      'text',
      'transcript',
    ]);
    const find = (name: string) => getChatWithDetails(rows.find((row) => row.name === name)!.id)!;
    const textsOf = (name: string) =>
      getAllMessagesBySubChat(find(name).subChats[0]!.id).map(({ parts }) =>
        getUserMessageText(parts),
      );
    const { worktreePath, subChats, localProjectId } = find('transcript');
    expect(textsOf('rows')).toEqual([`Write ${find('rows').worktreePath}/report.md`, 'Done']);
    const [asked, answered] = getAllMessagesBySubChat(find('rows').subChats[0]!.id);
    expect(asked!.metadata).toEqual(delegatedMessage);
    expect(answered!.metadata).toMatchObject({ status: 'cancelled', taskStatus: 'interrupted' });
    const uploads = deps.workspaces.getChatUploadsDirectoryById(find('attached').id);
    expect(textsOf('attached')).toEqual([`See ${uploads}/plan.pdf`]);
    expect(readdirSync(uploads)).toEqual(['plan.pdf']);
    expect(textsOf('text')).toEqual(['From an early version']);
    const [early] = getAllMessagesBySubChat(find('text').subChats[0]!.id);
    expect(early!.createdAt).toEqual(find('text').createdAt);
    expect(textsOf('transcript')).toEqual([`Look into ${worktreePath}`]);
    expect(find('text').archivedAt).not.toBeNull();
    const projects = listLocalProjects().items;
    const projectOf = (name: string) =>
      projects.find(({ id }) => id === find(name).localProjectId)?.name;
    expect([projectOf('rows'), projectOf('text')]).toEqual(['Marketing', 'Red']);
    expect(localProjectId).toBeNull();
    const transcript = await withSdkConfigDirectory(configDirectory, () =>
      readSession(subChats[0]!.sessionId!, { dir: worktreePath! }),
    );
    expect(transcript).toMatchObject([{ message: { content: `Look into ${worktreePath}` } }]);

    const [task, ...others] = getDatabase().select().from(scheduledTasks).all();
    expect(others).toEqual([]);
    expect(task).toMatchObject({ name: '周报', enabled: true, sourceChatId: find('rows').id });
    // Each run gets a new folder, as before.
    expect(JSON.parse(task!.payload)).not.toHaveProperty('cwd');
    expect(onEnabled).toEqual([task!.id]);
    expect(getDatabase().select().from(taskRunLogs).all()).toMatchObject([
      { taskId: task!.id, chatId: find('run').id, status: 'ok' },
    ]);

    const again = await importAll();
    expect(again.counts).toMatchObject({ chats: 0, scheduledTasks: 0, scheduledRuns: 0 });
  }));

test('brings what a damaged database still has', () =>
  runWithTestIdentity(async () => {
    createSiblingData(paths);
    const content = readFileSync(paths.databasePath);
    const page = Math.floor(content.indexOf('uploads/plan.pdf') / 4096) * 4096;
    writeFileSync(paths.databasePath, content.fill(0xff, page, page + 4096));
    await using source = (await strategy.open(edition, signal))!;
    const { counts, issues, failure } = await createTaskImport(directory).run(source);
    expect(failure).toBeUndefined();
    expect(counts).toMatchObject({ chats: 4, scheduledTasks: 1 });
    expect(issues).toContainEqual(
      expect.objectContaining({ code: 'TRANSCRIPT_UNREADABLE', item: 'attached' }),
    );
  }));

test('refuses a version that is too old, and names what it lacks', async () => {
  createSiblingData(paths);
  const database = new Database(paths.databasePath);
  database.exec('ALTER TABLE chats RENAME COLUMN name TO title');
  database.close();
  await expect(strategy.open(edition, signal)).rejects.toMatchObject({
    issue: { code: 'SOURCE_DATABASE_INCOMPATIBLE', missing: ['chats.name'] },
  });
  expect(readdirSync(path.join(directory, 'snapshots'))).toEqual([]);
});
