import { expect, onTestFinished, test, vi } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createLocalProject, updateLocalProject } from '#main/lib/data/projects/local-projects.ts';
import { scheduledTasks } from '#main/lib/data/scheduled-tasks/schema.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { UserTaskDefinition } from '#shared/scheduled-tasks/records.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { listScheduledTasks } from '../run-logs.ts';
import type { RunResult } from '../task-repository.ts';
import { minute, TestScheduler } from '../test/test-scheduler.ts';

const hour = 60 * minute;
const day = 24 * hour;
const start = '2027-01-04T08:00:00Z';
const daily = { kind: 'cron', expr: '0 9 * * *', tz: 'UTC' } as const;
const everyTenMinutes = { kind: 'every', everyMs: 10 * minute } as const;

/** Makes every run last until it is ended or aborted. Returns the function that ends the oldest one. */
function holdRuns(clock: TestScheduler): () => void {
  const endings: ((result: RunResult) => void)[] = [];
  clock.execute = ({ signal }) =>
    new Promise((resolve) => {
      endings.push(resolve);
      signal.addEventListener('abort', () => resolve({ status: 'error', error: 'cancelled' }));
    });
  return () => endings.shift()?.({ status: 'ok' });
}

test('a single run takes place once, and an interval keeps its grid through an edit', async () => {
  const clock = new TestScheduler(start);
  const once = await clock.create({ kind: 'at', at: '2027-01-04T08:02:00Z' });
  const repeated = await clock.create(everyTenMinutes);
  await clock.pass(15 * minute);
  const { payload } = clock.asUser((service) => service.getTask(repeated));
  await clock.asUser((service) =>
    service.updateTask(repeated, { name: 'New', schedule: everyTenMinutes, payload }),
  );
  await clock.pass(16 * minute);
  expect(clock.history(once)).toEqual(['08:02 ok']);
  expect(clock.history(repeated)).toEqual(['08:10 ok', '08:20 ok', '08:30 ok']);
});

test.each<[string, (clock: TestScheduler) => unknown]>([
  ['startup', (clock) => clock.kill(2 * day)],
  ['sleep', (clock) => clock.sleep(2 * day)],
  ['timer_late', (clock) => clock.jump(2 * day)],
])('occurrences that pass unseen are one visible miss: %s', async (reason, beAway) => {
  const clock = new TestScheduler(start);
  const id = await clock.create(daily);
  // By now the first occurrence has its admission record.
  await clock.pass(55 * minute);
  await beAway(clock);
  await clock.pass(10 * minute);
  expect(clock.history(id)).toEqual([`09:00 missed ${reason} 2`, '09:00 ok']);
  expect(clock.asUser((service) => service.getTask(id)).nextRunAt).toBe(
    Date.parse('2027-01-07T09:00Z'),
  );
});

test('a task that ends with its run stays if the user has given it another time meanwhile', async () => {
  const clock = new TestScheduler(start);
  const finish = holdRuns(clock);
  const at = (time: string) => ({ kind: 'at', at: `2027-01-04T${time}:00Z` }) as const;
  const ids = [await clock.create(at('08:02')), await clock.create(at('08:02'))];
  const edit = (id: string, time: string) =>
    clock.asUser((service) => {
      const { name, payload } = service.getTask(id);
      return service.updateTask(id, { name, payload, schedule: at(time), deleteAfterRun: true });
    });
  for (const id of ids) await edit(id, '08:03');
  await clock.pass(4 * minute);
  await edit(ids[1]!, '09:00');
  finish();
  finish();
  await clock.pass(minute);
  expect(clock.asUser(() => listScheduledTasks()).map(({ id }) => id)).toEqual([ids[1]]);
});

test('a run that a kill cut off is closed, and the task runs at its next time', async () => {
  const clock = new TestScheduler(start);
  const finish = holdRuns(clock);
  const id = await clock.create(everyTenMinutes);
  await clock.pass(11 * minute);
  await clock.kill(minute);
  finish();
  await clock.pass(9 * minute);
  expect(clock.history(id)).toEqual(['08:10 error app_restart', '08:20 running']);
});

test('a full disk at the end of a run does not block the task', async () => {
  const clock = new TestScheduler(start);
  const finish = holdRuns(clock);
  const id = await clock.create(everyTenMinutes);
  await clock.pass(11 * minute);
  const { $client: database } = getDatabase();
  database.exec(`CREATE TEMP TRIGGER full BEFORE UPDATE ON task_run_logs
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`);
  finish();
  await clock.pass(minute);
  expect(clock.history(id)).toEqual(['08:10 running']);
  database.exec('DROP TRIGGER full');
  await clock.pass(9 * minute);
  expect(clock.history(id)).toEqual(['08:10 ok', '08:20 running']);
});

test('a long run holds back its own task only, and all but the latest held occurrence are missed', async () => {
  const clock = new TestScheduler(start);
  const finish = holdRuns(clock);
  const slow = await clock.create(everyTenMinutes);
  await clock.pass(11 * minute);
  clock.execute = async () => ({ status: 'ok' });
  const other = await clock.create({ kind: 'at', at: '2027-01-04T08:15:00Z' });
  await clock.pass(25 * minute);
  expect(clock.asUser((service) => service.runNow(slow))).toEqual({
    success: false,
    reason: 'task_running',
  });
  finish();
  await clock.pass(minute);
  expect(clock.history(other)).toEqual(['08:15 ok']);
  expect(clock.history(slow)).toEqual(['08:10 ok', '08:20 missed superseded 1', '08:36 ok']);
});

test('a pause owes nothing, a resumed occurrence runs once, and a clock set back repeats nothing', async () => {
  const clock = new TestScheduler(start);
  const id = await clock.create(daily);
  const toggle = (enabled: boolean) =>
    clock.asUser((service) => service.toggleEnabled(id, enabled));
  await clock.pass(58 * minute);
  toggle(false);
  toggle(true);
  await clock.pass(3 * minute);
  clock.jump(-10 * minute);
  toggle(false);
  toggle(true);
  await clock.pass(20 * minute);
  toggle(false);
  await clock.sleep(3 * day);
  expect(clock.history(id)).toEqual(['09:00 ok']);
});

test('a task that an import brought without instructions can be neither switched on nor run', async () => {
  const clock = new TestScheduler(start);
  const id = await clock.create(daily);
  const toggle = (enabled: boolean) =>
    clock.asUser((service) => service.toggleEnabled(id, enabled));
  toggle(false);
  getDatabase().$client.exec(`UPDATE scheduled_tasks SET payload = '{"message":" "}'`);
  expect(() => toggle(true)).toThrow('CRON_PAYLOAD_INVALID');
  expect(() => clock.asUser((service) => service.runNow(id))).toThrow('CRON_PAYLOAD_INVALID');
  expect(clock.history(id)).toEqual([]);
});

test('a task returns to its schedule once a wrong date has been corrected', async () => {
  const clock = new TestScheduler(start);
  const id = await clock.create(daily);
  await clock.pass(minute);
  clock.jump(365 * day);
  await clock.pass(2 * minute);
  clock.jump(-364 * day);
  await clock.pass(hour);
  expect(clock.history(id)).toEqual(['09:00 missed timer_late 100', '09:00 ok']);
});

// A computer with two operating systems can start some hours ahead, until it has asked a time server.
test('what a clock that was hours ahead has skipped runs when its time really comes', async () => {
  const clock = new TestScheduler(start);
  const report = await clock.create(daily);
  const reminder = await clock.create({ kind: 'at', at: '2027-01-04T08:50:00Z' });
  const check = await clock.create(everyTenMinutes);
  await clock.pass(minute);
  clock.jump(8 * hour);
  await clock.pass(2 * minute);
  clock.jump(-8 * hour);
  await clock.pass(62 * minute);
  expect(clock.history(report)).toEqual(['09:00 ok']);
  expect(clock.history(reminder)).toEqual(['08:50 ok']);
  expect(clock.history(check)).toContain('08:40 ok');
});

test('a time without a zone follows the computer to another zone from its next start on', async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('TZ', 'UTC');
  const clock = new TestScheduler(start);
  const id = await clock.create({ kind: 'cron', expr: '0 9 * * *' });
  vi.stubEnv('TZ', 'Asia/Tokyo');
  await clock.kill(minute);
  const { nextRunAt } = clock.asUser((service) => service.getTask(id));
  expect(new Date(nextRunAt!).getHours()).toBe(9);
});

test('records that were planned in another time zone do not keep the timer firing', async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('TZ', 'UTC');
  const clock = new TestScheduler(start);
  const id = await clock.create({ kind: 'cron', expr: '5,10 8 * * *' });
  await clock.pass(minute);
  vi.stubEnv('TZ', 'Asia/Shanghai');
  await clock.pass(10 * minute);
  const before = Date.now();
  for (let pass = 0; pass < 5; pass += 1) await clock.waitForNextPass();
  expect(Date.now() - before).toBeGreaterThan(minute / 4);
  expect(clock.history(id)).toEqual(['08:05 ok']);
});

test('each run is reported when it starts and when it ends', async () => {
  const clock = new TestScheduler(start);
  clock.execute = async () => {
    clock.execute = () => Promise.reject(new Error('No answer'));
    return { status: 'ok' };
  };
  await clock.create(everyTenMinutes);
  await clock.pass(25 * minute);
  expect(clock.events.filter((type) => type.startsWith('cron_task_execution'))).toEqual([
    'cron_task_execution_start',
    'cron_task_execution_success',
    'cron_task_execution_start',
    'cron_task_execution_error',
  ]);
});

test('a task that cannot start does not hold up the others', async () => {
  const clock = new TestScheduler(start);
  const broken = await clock.create({ kind: 'at', at: '2027-01-04T08:01:00Z' });
  const sound = await clock.create({ kind: 'at', at: '2027-01-04T08:01:01Z' });
  await clock.pass(1000);
  clock.asUser(() => {
    const { tasks } = clock.scheduler;
    tasks.revise(tasks.find(broken)!, { runningAt: new Date() });
  });
  await clock.pass(5 * minute);
  expect(clock.history(broken)).toEqual(['08:01 missed timer_late 1']);
  expect(clock.history(sound)).toEqual(['08:02 ok']);
});

test('an identity switch interrupts runs and hides tasks until their owner returns', async () => {
  const clock = new TestScheduler(start);
  holdRuns(clock);
  const id = await clock.create(everyTenMinutes);
  await clock.pass(11 * minute);
  await clock.switchIdentity('other');
  await clock.pass(20 * minute);
  expect(clock.events).not.toContain('cron_task_execution_error');
  expect(clock.runs(id)).toEqual([]);
  expect(clock.asUser((service) => service.runNow(id))).toEqual({
    success: false,
    reason: 'task_not_found',
  });
  await clock.switchIdentity('owner');
  expect(clock.history(id)).toEqual(['08:10 error identity_unavailable', '08:20 missed startup 2']);
});

test('a task of an inactive app mode is missed, and suspending the mode disables it once', async () => {
  const clock = new TestScheduler(start);
  const id = await clock.create(everyTenMinutes);
  clock.scheduler.setModeAdmission(() => false);
  await clock.pass(11 * minute);
  const suspend = () =>
    clock.asUser((service) => service.suspendTasksForNamespace(AppProfile.sessionNamespace));
  expect([suspend(), suspend()]).toEqual([{ suspended: 1 }, { suspended: 0 }]);
  await clock.pass(20 * minute);
  expect(clock.history(id)).toEqual(['08:10 missed mode_policy_rejected 1']);
});

test('a year of sleeps, kills and clock changes in three zones accounts for every day exactly once', async () => {
  const clock = new TestScheduler('2026-12-31T12:00:00Z');
  // In these zones the time is skipped in spring, or doubled in autumn, or both by half an hour.
  const times = {
    'Europe/Berlin': '30 2',
    'America/New_York': '30 1',
    'Australia/Lord_Howe': '15 2',
  };
  const tasks = await Promise.all(
    Object.entries(times).map(async ([tz, time]) => ({
      tz,
      id: await clock.create({ kind: 'cron', expr: `${time} * * *`, tz }),
    })),
  );
  const nextRunOf = (id: string): number =>
    clock.asUser((service) => service.getTask(id)).nextRunAt!;
  const dayOf = (instant: number, timeZone: string): number =>
    Date.parse(new Date(instant).toLocaleDateString('en-CA', { timeZone })) / day;
  const firstDays = tasks.map(({ id, tz }) => dayOf(nextRunOf(id), tz));

  for (let step = 0; Date.now() < Date.parse('2028-01-01'); step++) {
    // Nothing is due before the next run, so the time until then can be skipped.
    clock.jump(
      Math.max(0, Math.min(...tasks.map(({ id }) => nextRunOf(id))) - Date.now() - 30_000),
    );
    if (step % 13 === 3) await clock.sleep((step % 70) * hour + minute);
    else if (step % 17 === 5) await clock.kill((step % 50) * hour + minute);
    else if (step % 29 === 7) clock.jump(5 * hour);
    await clock.pass(2 * minute);
    if (step % 31 === 11) {
      clock.jump(-5 * minute);
      await clock.pass(6 * minute);
    }
  }

  for (const [index, { id, tz }] of tasks.entries()) {
    const runs = clock.runs(id);
    const days = runs.flatMap(({ runAt, missedCount }) =>
      Array.from({ length: missedCount ?? 1 }, (_, later) => dayOf(runAt, tz) + later),
    );
    const length = dayOf(nextRunOf(id), tz) - firstDays[index]!;
    expect(days).toEqual(Array.from({ length }, (_, later) => firstDays[index]! + later));
    expect(new Set(runs.map(({ error }) => error))).toEqual(
      new Set([null, 'sleep', 'startup', 'timer_late']),
    );
  }
}, 300_000);

test('what the user lets a task do unasked holds for its instructions and folder only', async () => {
  const clock = new TestScheduler(start);
  const payload = { message: 'Write it', cwd: temporaryDirectory() };
  const definition = { name: 'Report', schedule: daily, payload };
  const { id } = await clock.asUser((service) =>
    service.createTask({ ...definition, agreedAccess: 'folder' }),
  );
  const access = () => clock.asUser((service) => service.getTask(id).agreedAccess);
  const update = (changes: Partial<UserTaskDefinition>) =>
    clock.asUser((service) => service.updateTask(id, { ...definition, ...changes }));
  await update({ name: 'Monthly report', schedule: everyTenMinutes });
  expect(access()).toBe('folder');
  // An agent changes tasks without a say in what they may do.
  await update({ payload: { ...payload, message: 'Send it' } });
  expect(access()).toBeNull();
  await update({ agreedAccess: 'full' });
  expect(access()).toBe('full');
  await update({ payload: { ...payload, cwd: temporaryDirectory() } });
  expect(access()).toBeNull();

  await update({ agreedAccess: 'full' });
  const stored = getDatabase().select().from(scheduledTasks).get()!.payload;
  const other = await clock.create(daily);
  getDatabase().update(scheduledTasks).set({ payload: stored }).run();
  expect(clock.asUser((service) => service.getTask(other).agreedAccess)).toBeNull();
  await update({ agreedAccess: null });
  expect(access()).toBeNull();

  const fields = { name: 'Sales', icon: 'folder', iconColor: 'gray' } as const;
  const { project } = clock.asUser(() =>
    createLocalProject({ ...fields, rootPaths: [temporaryDirectory()] }),
  );
  const inProject = { localProjectId: project.id, payload: { message: 'Write it' } };
  await update({ ...inProject, agreedAccess: 'folder' });
  expect(access()).toBe('folder');
  const { id: projectId, updatedAt: expectedUpdatedAt } = project;
  const moved = { ...fields, id: projectId, expectedUpdatedAt, rootPaths: [temporaryDirectory()] };
  clock.asUser(() => updateLocalProject(moved));
  expect(access()).toBeNull();
});

test('a schedule goes on in its folder, with its access, when its project is deleted', async () => {
  const clock = new TestScheduler(start);
  const [folder, ownFolder] = [temporaryDirectory(), temporaryDirectory()];
  const { project } = clock.asUser(() =>
    createLocalProject({
      name: 'Sales',
      icon: 'folder',
      iconColor: 'gray',
      rootPaths: [folder, temporaryDirectory()],
    }),
  );
  const create = async (cwd?: string) =>
    clock.asUser((service) =>
      service.createTask({
        name: 'Report',
        schedule: daily,
        localProjectId: project.id,
        payload: { message: 'Write it', cwd },
        agreedAccess: 'folder',
      }),
    );
  const ids = [(await create()).id, (await create(ownFolder)).id];
  clock.asUser((service) => service.deleteProject(project.id));
  const read = (id: string) => clock.asUser((service) => service.getTask(id));
  expect(ids.map(read)).toMatchObject([
    { localProjectId: null, payload: { cwd: folder }, agreedAccess: 'folder' },
    { localProjectId: null, payload: { cwd: ownFolder }, agreedAccess: 'folder' },
  ]);
});
