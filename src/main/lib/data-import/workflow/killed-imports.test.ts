import { copyFileSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { closeDatabase, getDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { connectDatabase } from '#main/lib/data/db/open-database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { listActiveTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { bundleProgram } from '#test/bundle-program.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { killRuns } from '#test/kill-runs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createSampleSource, killSample } from './test/sample-source.ts';
import { createTaskImport } from './test/task-import-fixture.ts';

/** `IMPORT_KILLS=200` takes a minute. */
const wantedKills = Number(process.env.IMPORT_KILLS ?? 16);
const atOnce = 4;
const program = bundleProgram(path.join(import.meta.dirname, 'test/killed-import.ts'));

/** Checks the tasks of an application whose import was killed and has finished at last. */
async function assertImportedOnce(directory: string): Promise<void> {
  const { run, removeLeftovers, configDirectory } = createTaskImport(directory);
  await removeLeftovers();
  const source = createSampleSource({ home: path.join(directory, 'home'), ...killSample });
  expect(await run(source)).toMatchObject({ counts: { chats: 0 }, issues: [] });
  const tasks = listActiveTasks(100).map(({ id }) => getChatWithDetails(id)!);
  const names = Array.from({ length: killSample.chats }, (_, index) => `Task ${index}`);
  expect(tasks.map(({ name }) => String(name)).toSorted()).toEqual(names);
  const schedules = getDatabase().select().from(scheduledTasks).all();
  expect(new Set(schedules.map(({ name }) => name)).size).toBe(killSample.schedules);
  expect(schedules).toHaveLength(killSample.schedules);
  expect(getDatabase().select().from(taskRunLogs).all()).toHaveLength(killSample.schedules);
  for (const { worktreePath, subChats } of tasks) {
    const cwd = worktreePath!;
    expect(readFileSync(path.join(cwd, 'notes/report.md'), 'utf8')).toBe('Up by 4 %');
    expect(subChats).toHaveLength(1);
    const { id, sessionId } = subChats[0]!;
    expect(getAllMessagesBySubChat(id)).toHaveLength(killSample.messages);
    const transcript = mainSessionTranscriptPath(cwd, sessionId!, configDirectory);
    expect(readFileSync(transcript, 'utf8').match(/\n/g)).toHaveLength(killSample.messages);
  }
}

test('everything is there once, however often the import is killed', async () => {
  const template = openTestDatabase().$client.name;
  closeDatabase();
  const directories: string[] = [];
  const createPlace = (): [string] => {
    const directory = temporaryDirectory();
    copyFileSync(template, path.join(directory, 'main.db'));
    directories.push(directory);
    return [directory];
  };
  await killRuns({ program, kills: wantedKills, atOnce, createPlace });
  // The first import runs undisturbed.
  expect(directories.length).toBeGreaterThan(1);
  for (const directory of directories) {
    initDatabase({ consume: () => connectDatabase(path.join(directory, 'main.db')) });
    await runWithTestIdentity(() => assertImportedOnce(directory));
    closeDatabase();
  }
}, 600_000);
