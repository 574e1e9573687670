import { mkdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { localProjects } from '#main/lib/data/projects/schema.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { executeDashboardStorage } from '#main/lib/dashboards/storage/execute-storage.ts';
import { getDashboardRepository } from '#main/lib/dashboards/storage/repository.ts';
import { writeDashboardSource } from '#main/lib/dashboards/storage/snapshots.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { openTestDatabase } from '#test/database.ts';
import { shareInSuite } from '#test/finish.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTaskImport } from '../workflow/test/task-import-fixture.ts';
import { createOldAccountStrategy } from './old-account-strategy.ts';

const scopeOf = (user: string) => ({
  ...testIdentityScope(user),
  identityKey: `v2:["zevudazev-ud-prod","personal","user-${user}",null]`,
});
const times = { createdAt: new Date(), updatedAt: new Date() };
let current = scopeOf('c');

/** The application accepts its folders only once. */
const installRoots = shareInSuite(async () => {
  const directory = temporaryDirectory();
  const roots = { userData: path.join(directory, 'user'), sdkRoot: path.join(directory, 'sdk') };
  installIdentityStartupRoots(roots, roots);
});

beforeEach(async (context) => {
  await installRoots(context);
  openTestDatabase();
  onTestFinished(followTestIdentity(() => current));
});

function addTask(user: string, name: string, sessionNamespace = 'standard'): void {
  const { identityKey } = scopeOf(user);
  const folder = path.join(pathManager.getChatWorkspacePath(identityKey), name);
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'report.md'), name);
  const chat = { id: name, name, identityKey, sessionNamespace, worktreePath: folder, ...times };
  getDatabase().insert(chats).values(chat).run();
  getDatabase()
    .insert(subChats)
    .values({ id: `${name}-1`, chatId: name, ...times })
    .run();
}

/** Signs in to one account and brings the work of another one along. Returns the problems that the user is told. */
async function bring(from: string, into: string): Promise<string[]> {
  current = scopeOf(into);
  return runWithChatIdentityScope(current, async () => {
    const { identityKey } = scopeOf(from);
    const user = { id: `user-${from}`, name: from };
    const strategy = createOldAccountStrategy({ identityKey, user: user as never, plan: null });
    await using source = await strategy.tasks.open(new AbortController().signal);
    const { failure, issues } = await createTaskImport(temporaryDirectory()).run(source!);
    expect(failure).toBeUndefined();
    return issues.map(({ code }) => code);
  });
}

const tasksOf = (user: string) =>
  getDatabase()
    .select()
    .from(chats)
    .all()
    .filter(({ identityKey }) => identityKey === scopeOf(user).identityKey);
const namesOf = (user: string) =>
  tasksOf(user)
    .map(({ name }) => name ?? '')
    .toSorted();

test.each([
  ['a', 'b'],
  ['b', 'a'],
])('work that one account had from another comes once: %s, then %s', async (first, second) => {
  addTask('a', 'offer');
  addTask('b', 'invoice');
  await bring('a', 'b');
  expect(namesOf('b')).toEqual(['invoice', 'offer']);
  await bring(first, 'c');
  await bring(second, 'c');
  expect(namesOf('c')).toEqual(['invoice', 'offer']);
});

test('work that has gone on since another account took a copy comes as well', async () => {
  addTask('a', 'offer');
  await bring('a', 'b');
  await bring('b', 'c');
  getDatabase()
    .update(chats)
    .set({ lastRoundStartedAt: new Date(Date.now() + 60_000) })
    .where(eq(chats.id, 'offer'))
    .run();
  await bring('a', 'c');
  expect(namesOf('c')).toEqual(['offer', 'offer']);
});

test('no agent works in a folder of another account, however large it is', async () => {
  addTask('a', 'film');
  const folder = path.join(pathManager.getChatWorkspacePath(scopeOf('a').identityKey), 'film');
  truncateSync(path.join(folder, 'report.md'), 11 * 1024 ** 3);
  expect(await bring('a', 'c')).toEqual(['WORKSPACE_LEFT_BEHIND']);
  expect(tasksOf('c')[0]!.worktreePath).not.toBe(folder);
});

test('a task stays in its edition', async () => {
  addTask('a', 'letter');
  addTask('a', 'shop', 'ecommerce');
  await bring('a', 'c');
  const editions = tasksOf('c').map(({ name, sessionNamespace }) => [name, sessionNamespace]);
  expect(Object.fromEntries(editions)).toEqual({ letter: 'standard', shop: 'ecommerce' });
});

const daily = { kind: 'cron', expr: '0 9 * * *', tz: 'Europe/Berlin' };

function addSchedule(user: string, id: string, message: string, sessionNamespace = 'standard') {
  const { identityKey } = scopeOf(user);
  const task = { id, name: id, identityKey, sessionNamespace, projectId: 'p', ...times };
  const payload = JSON.stringify({ kind: 'agentTurn', message });
  getDatabase()
    .insert(scheduledTasks)
    .values({ ...task, schedule: JSON.stringify(daily), payload })
    .run();
}

const schedulesOf = (user: string) =>
  getDatabase()
    .select()
    .from(scheduledTasks)
    .all()
    .filter(({ identityKey }) => identityKey === scopeOf(user).identityKey);

/** Makes a dashboard, which the task shows unless it has been deleted since. */
async function addDashboard(user: string, name: string, chatId: string) {
  current = scopeOf(user);
  return runWithChatIdentityScope(current, async () => {
    const source = temporaryDirectory();
    const content = { blocks: [{ type: 'text' as const, text: 'Hello' }] };
    await writeDashboardSource(source, { name, content });
    const repository = getDashboardRepository();
    const guard = { root: repository.root, assertActive() {}, workspaces: [source] };
    const created = await executeDashboardStorage({ operation: 'create', dir: source }, guard);
    if (!created.ok) throw new Error(created.error.message);
    const { dashboard_id: id } = created;
    const item = await repository.get(id);
    const shown = { chatId, subChatId: `${chatId}-1` };
    await repository.rememberContext(item, shown, () => {}, 'fingerprint');
    await repository.updateSetting(id, { operation: 'set', key: 'name', value: `${name} 27` });
    return { id, root: repository.root };
  });
}

test('a dashboard comes although its task was deleted', async () => {
  const { id } = await addDashboard('h', 'Costs', 'deleted');
  await bring('h', 'i');
  const listed = await runWithChatIdentityScope(current, () => getDashboardRepository().list());
  expect(listed).toMatchObject([{ id, chatId: null }]);
});

test.each([
  // The files of dashboards outlive a test, so each has accounts of its own.
  { outcome: 'comes with its dashboard', from: 'd', into: 'e', isDamaged: false },
  { outcome: 'is paused if its dashboard is damaged', from: 'f', into: 'g', isDamaged: true },
])('a schedule $outcome', async ({ from, into, isDamaged }) => {
  addTask(from, 'sales', 'ecommerce');
  const { id, root } = await addDashboard(from, 'Sales', 'sales');
  const message = createTranslator('en')('dashboards.refresh.message', { name: 'Sales', id });
  addSchedule(from, 'refresh', message, 'ecommerce');
  if (isDamaged) rmSync(path.join(root, id, 'data'), { recursive: true });

  const issues = await bring(from, into);
  const [schedule] = schedulesOf(into);
  const [task] = tasksOf(into);
  const dashboards = await runWithChatIdentityScope(current, async () => {
    const repository = getDashboardRepository();
    const items = await repository.list();
    return Promise.all(
      items.map(async (item) => ({ ...item, settings: await repository.settings(item.id) })),
    );
  });
  const conversation = { chatId: task!.id, settings: { name: 'Sales 27' } };
  expect({ issues, schedule, dashboards }).toMatchObject(
    isDamaged
      ? {
          issues: ['DASHBOARD_FAILED', 'SCHEDULE_DASHBOARD_MISSING'],
          schedule: { enabled: false },
          dashboards: [],
        }
      : {
          issues: [],
          schedule: { enabled: true, sessionNamespace: 'ecommerce' },
          dashboards: [{ ...conversation, id, scheduledTaskId: schedule!.id }],
        },
  );
});

test('the history of a schedule still says which runs were missed, and goes on with the next import', async () => {
  addSchedule('a', 'daily', 'Write the report');
  const missed = { runAt: Date.now(), scheduledAt: Date.now() - 1000, missedCount: 3 };
  const addRun = (id: string, run: object) =>
    getDatabase()
      .insert(taskRunLogs)
      .values({ taskId: 'daily', trigger: 'scheduled', status: 'ok', runAt: 1, id, ...run })
      .run();
  addRun('first', { ...missed, status: 'missed', error: 'app_closed' });
  await bring('a', 'c');
  addRun('second', { runAt: Date.now() + 1 });
  await bring('a', 'c');
  const [schedule, ...others] = schedulesOf('c');
  expect(others).toEqual([]);
  const runs = getDatabase().select().from(taskRunLogs).orderBy(taskRunLogs.runAt).all();
  expect(runs.filter(({ taskId }) => taskId === schedule!.id)).toMatchObject([
    { ...missed, status: 'missed', error: 'app_closed' },
    { status: 'ok' },
  ]);
});

test('projects come with their folders and their look, and those of one name stay apart', async () => {
  const { identityKey } = scopeOf('a');
  const looks = [
    { name: 'Marketing', icon: 'megaphone', iconColor: 'red' },
    { name: 'Marketing', icon: 'star', iconColor: 'blue' },
  ].map((look) => ({ ...look, rootPaths: JSON.stringify([temporaryDirectory()]) }));
  for (const [index, look] of looks.entries()) {
    const id = `project-${index}`;
    getDatabase()
      .insert(localProjects)
      .values({ id, identityKey, ...look, ...times })
      .run();
    for (const name of [`campaign-${index}`, `letter-${index}`]) {
      addTask('a', name);
      getDatabase().update(chats).set({ localProjectId: id }).where(eq(chats.id, name)).run();
    }
  }
  await bring('a', 'c');
  const projects = getDatabase()
    .select()
    .from(localProjects)
    .all()
    .filter((project) => project.identityKey === scopeOf('c').identityKey);
  expect(projects).toHaveLength(2);
  expect(projects).toEqual(
    expect.arrayContaining(looks.map((look) => expect.objectContaining(look))),
  );
});
