import { expect, test } from 'vitest';
import { unattendedApprovalTimeoutMs } from '#main/lib/chat-sessions/turns/turn-policies.ts';
import { ApplicationRuns } from '#main/lib/scheduled-tasks/engine/application-runs.ts';
import { listScheduledTasks } from '#main/lib/scheduled-tasks/run-logs.ts';
import { minute, TestScheduler } from '#main/lib/scheduled-tasks/test/test-scheduler.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import { eventually } from '#test/eventually.ts';
import { sampleAppId } from '../../host/test/installed-sample.ts';
import { openDatabase } from '../responses/test/test-responses.ts';
import { createTestUser, startTestAgents } from '../runtime/test/test-agents.ts';
import { AppScheduledTaskService } from './scheduled-task-service.ts';
import { validateAppSchedule } from './validate-schedule.ts';

const now = Date.parse('2027-01-04T08:00:00Z');
const cron = { kind: 'cron', expr: '0 9 * * 1-5', tz: 'Europe/Berlin' };

test.each<[object, string]>([
  [{ kind: 'at', at: '2027-01-04T10:00:00+01:00' }, 'at'],
  [{ kind: 'at', at: '2027-01-04T09:00:00z' }, 'at'],
  [{ kind: 'at', at: '2027-01-04T09:00:00' }, 'One-time schedule requires a timestamp'],
  [{ kind: 'at', at: 'soonZ' }, 'One-time schedule requires a timestamp'],
  [{ kind: 'at', at: '2027-01-04T08:00:00Z' }, 'Schedule has no future occurrence'],
  [{ kind: 'every', everyMs: 60_000 }, 'every'],
  [{ kind: 'every', everyMs: 59_999 }, 'Interval is outside the supported range'],
  [{ kind: 'every', everyMs: 31_536_000_000 }, 'every'],
  [{ kind: 'every', everyMs: 31_536_000_001 }, 'Interval is outside the supported range'],
  [{ kind: 'every', everyMs: 90_000.5 }, 'Interval is outside the supported range'],
  [cron, 'cron'],
  [{ ...cron, tz: undefined }, 'Use a five-field cron expression and explicit timezone'],
  [{ ...cron, tz: 'Europe/Atlantis' }, 'Invalid schedule timezone'],
  [{ ...cron, expr: `0 ${cron.expr}` }, 'Use a five-field cron expression and explicit timezone'],
  [{ ...cron, expr: '0 9 31 2 *' }, 'Schedule has no future occurrence'],
  [{ kind: 'sometimes' }, 'Schedule has no future occurrence'],
])('an application schedules %j: %s', (schedule, outcome) => {
  const validate = (): string => {
    try {
      return validateAppSchedule(schedule, now).kind;
    } catch (error) {
      return errorMessage(error);
    }
  };
  expect(validate()).toContain(outcome);
});

/** Returns the tasks of applications on a fake clock. `answer` is what the user says to new ones. */
function startTasks({ answer = async () => true, permissions = ['scheduledTasks.manage'] } = {}) {
  const clock = new TestScheduler('2027-01-04T08:00:00Z');
  const database = openDatabase();
  const questions: string[] = [];
  const planned: object[] = [];
  const service = new AppScheduledTaskService({
    getScheduledTasks: () => ({ cronScheduler: clock.scheduler, cronService: clock.service }),
    databases: { forApp: () => database },
    findInstalled: () => ({ manifest: { name: 'Notes', permissions } }),
    confirmSchedules(_application, task) {
      questions.push(task.name);
      planned.push(task);
      return answer();
    },
  });
  const as = <Result>(
    work: (tasks: AppScheduledTaskService, caller: Parameters<typeof service.scope>[0]) => Result,
    app = { appId: 'notes', installationId: '1' },
  ): Result => clock.asUser(() => work(service, { ...app, assertCurrent() {} }));
  const create = (name = 'Report', app?: { appId: string; installationId: string }) =>
    as(
      (tasks, caller) =>
        tasks.create({ name, schedule: { kind: 'every', everyMs: minute }, execution }, caller),
      app,
    );
  return { clock, questions, planned, as, create };
}

const execution = { kind: 'appAgent', sessionKind: 'agentDock', input: 'Write it' };

test('an application changes only its own tasks, and only what it has seen', async () => {
  const { clock, as, create } = startTasks();
  const task = await create();
  const revised = { taskId: task.id, expectedRevision: task.revision };
  expect(
    await as((tasks, caller) => tasks.update({ ...revised, name: 'Summary' }, caller)),
  ).toEqual({
    ...task,
    name: 'Summary',
    revision: task.revision + 1,
    updatedAt: expect.any(Number),
  });
  expect(() => as((tasks, caller) => tasks.delete(revised, caller))).toThrow('has changed');
  await expect(as((tasks, caller) => tasks.update(revised, caller))).rejects.toThrow(
    'No task fields',
  );
  for (const other of [
    { appId: 'spy', installationId: '1' },
    { appId: 'notes', installationId: '2' },
  ]) {
    expect(as((tasks, caller) => tasks.list({}, caller), other)).toEqual({ data: [], total: 0 });
    expect(() => as((tasks, caller) => tasks.get(task.id, caller), other)).toThrow('not found');
    const runs = { taskId: task.id };
    expect(() => as((tasks, caller) => tasks.runsList(runs, caller), other)).toThrow('not found');
  }
  const own = await clock.create({ kind: 'every', everyMs: minute });
  expect(() => as((tasks, caller) => tasks.get(own, caller))).toThrow('not found');

  const scope = as((tasks, caller) => tasks.scope(caller));
  await clock.switchIdentity('organisation');
  expect(() => clock.asUser(scope.check)).toThrow('Scheduled task identity changed');
  expect(as((tasks, caller) => tasks.list({}, caller)).total).toBe(0);
});

test('a task is deleted between its runs, and can still be read', async () => {
  const { clock, as, create } = startTasks();
  let finish = (): void => {};
  clock.execute = () => new Promise((resolve) => (finish = () => resolve({ status: 'ok' })));
  const { id: taskId } = await create();
  await clock.pass(minute + 1000);
  const remove = () =>
    as((tasks, caller) => {
      const { revision: expectedRevision } = tasks.get(taskId, caller);
      return tasks.delete({ taskId, expectedRevision }, caller);
    });
  expect(remove).toThrow('Wait for the current execution');
  expect(() => as((tasks, caller) => tasks.runNow(taskId, caller))).toThrow('running already');
  finish();
  await clock.pass(0);
  expect(remove()).toMatchObject({ enabled: false, nextRunAt: null, deletedAt: Date.now() });
  expect(as((tasks, caller) => tasks.list({}, caller)).total).toBe(0);
  const { data, total } = as((tasks, caller) => tasks.runsList({ taskId }, caller));
  expect([total, data[0]]).toMatchObject([1, { taskId, status: 'ok', sessionId: null }]);
  const run = { taskId, runId: data[0]!.id };
  expect(as((tasks, caller) => tasks.runGet(run, caller))).toEqual(data[0]);
  expect(() => as((tasks, caller) => tasks.runGet({ ...run, runId: 'x' }, caller))).toThrow(
    'Application task run was not found',
  );
});

test('the user is asked before the first task of an application', async () => {
  const { as, create, questions, planned } = startTasks();
  const { id: taskId, revision: expectedRevision } = await create('Report');
  await create('Summary');
  expect(questions).toEqual(['Report']);
  const schedule = { kind: 'every', everyMs: minute };
  expect(planned).toEqual([{ name: 'Report', schedule, input: 'Write it' }]);
  await create('Spy', { appId: 'spy', installationId: '1' });
  as((tasks, caller) => tasks.delete({ taskId, expectedRevision }, caller));
  await create('Report');
  expect(questions).toEqual(['Report', 'Spy']);
});

test('an application resumes only what it has paused itself', async () => {
  const { clock, as, create, questions } = startTasks();
  const { id: taskId } = await create();
  const change = (work: 'setEnabled' | 'update', fields: object) =>
    as((tasks, caller) => {
      const { revision: expectedRevision } = tasks.get(taskId, caller);
      return tasks[work]({ taskId, expectedRevision, ...fields }, caller);
    });
  const userSets = (enabled: boolean) =>
    clock.asUser((service) => service.toggleEnabled(taskId, enabled));
  await change('setEnabled', { enabled: false });
  await change('update', { name: 'Summary' });
  await create('Another');
  expect(change('setEnabled', { enabled: true })).toMatchObject({ enabled: true });

  await change('setEnabled', { enabled: false });
  userSets(true);
  userSets(false);
  await change('setEnabled', { enabled: false });
  await change('update', { name: 'Report' });
  expect(() => change('setEnabled', { enabled: true })).toThrow('only the user can resume');
  userSets(true);
  expect(change('setEnabled', { enabled: true })).toMatchObject({ enabled: true });
  expect(questions).toEqual(['Report']);
});

test('an application whose tasks the user has paused needs a new agreement for another one', async () => {
  const { clock, create, questions } = startTasks();
  const { id } = await create('Report');
  clock.asUser((service) => service.toggleEnabled(id, false));
  await create('Summary');
  expect(questions).toEqual(['Report', 'Summary']);
});

test('the user sees other instructions and times of an application before they count', async () => {
  const answers = [Promise.resolve(true), Promise.resolve(true), Promise.resolve(false)];
  const { as, create, planned } = startTasks({ answer: () => answers[planned.length - 1]! });
  const { id: taskId } = await create();
  const read = () => as((tasks, caller) => tasks.get(taskId, caller));
  const change = (fields: object) =>
    as((tasks, caller) =>
      tasks.update({ taskId, expectedRevision: read().revision, ...fields }, caller),
    );
  const other = { ...execution, input: 'Send it to everybody' };
  const hourly = { kind: 'every', everyMs: 60 * minute };
  await change({ execution: other });
  const refused = [change({ schedule: hourly }), change({ execution }), create('Report')];
  for (const each of refused) await expect(each).rejects.toThrow('does not want');
  expect(planned).toEqual([
    { name: 'Report', schedule: { kind: 'every', everyMs: minute }, input: 'Write it' },
    { name: 'Report', schedule: { kind: 'every', everyMs: minute }, input: other.input },
    { name: 'Report', schedule: hourly, input: other.input },
  ]);
  expect(read()).toMatchObject({ schedule: { everyMs: minute }, execution: other });
});

test('a user who refuses is not asked again', async () => {
  const refused = startTasks({ answer: async () => false });
  await expect(refused.create()).rejects.toMatchObject({ code: 'PERMISSION_DENIED' });
  await expect(refused.create()).rejects.toMatchObject({ code: 'PERMISSION_DENIED' });
  expect(refused.questions).toHaveLength(1);
  expect(refused.as((tasks, caller) => tasks.list({}, caller)).total).toBe(0);
});

test('the user is not asked for an application whose manifest lacks the permission', async () => {
  const { create, questions } = startTasks({ permissions: [] });
  await expect(create()).rejects.toThrow('scheduledTasks.manage');
  expect(questions).toEqual([]);
});

test('the tasks of a removed application are paused, and no others', async () => {
  const { clock, as, create } = startTasks();
  const [removed, kept] = [
    await create(),
    await create('Kept', { appId: 'b', installationId: '2' }),
  ];
  const own = await clock.create({ kind: 'every', everyMs: minute });
  await as((tasks) => tasks.pauseUnavailable((appId) => appId === 'b'));
  const states = clock.asUser((service) =>
    service.listTasks().map(({ id, enabled, application }) => [id, enabled, application?.name]),
  );
  expect(new Set(states)).toEqual(
    new Set([
      [removed.id, false, 'Notes'],
      [kept.id, true, 'Notes'],
      [own, true, undefined],
    ]),
  );
});

test('a run waits until the applications have started, but not for ever', async () => {
  const { clock, create } = startTasks();
  const runs = new ApplicationRuns();
  clock.execute = runs.or(async () => ({ status: 'error', error: 'not its agent' }));
  const { id } = await create();
  await clock.pass(minute + 1000);
  const stop = runs.provide(async () => ({ status: 'ok' }));
  await clock.pass(0);
  stop();
  await clock.pass(2 * minute);
  expect(clock.history(id).slice(0, 2)).toEqual(['08:01 ok', '08:02 error CAPABILITY_UNAVAILABLE']);
});

const obstacle = await findConfinementObstacle();

test.runIf(obstacle === undefined)(
  'the code of an application has its agent work on a schedule, and reads what came of it',
  async () => {
    const user = await createTestUser();
    const { chat } = user;
    const { install, startSchedules, readConversation } = await startTestAgents(user);
    const agent = await install();
    const task = (await agent('schedules.create', {
      name: 'Overdue reminders',
      schedule: { kind: 'cron', expr: '0 9 * * 1-5', tz: 'Europe/Berlin' },
      input: 'Draft what is overdue',
    })) as { id: string };
    expect(chat.asUser(() => listScheduledTasks())).toMatchObject([
      { id: task.id, name: 'Overdue reminders', application: { name: 'Follow-ups' } },
    ]);

    chat.account.backend.models.arrange([{ text: 'Dear Ann' }, { text: 'Dear Ben' }]);
    const run = (await agent('schedules.runNow', task.id)) as { id: string };
    // The run waits until the applications have started.
    const app = { appId: sampleAppId, installationId: 'installation', enabled: true };
    const managementSnapshot = { status: 'ready', generation: 1, items: [app] } as never;
    const stop = startSchedules({ managementSnapshot, onManagementChanged: () => () => {} });
    const policies: TurnPolicy[] = [];
    chat.extensions.policies.register((policy) => {
      policies.push(policy);
      return policy;
    });
    const readRun = () => agent('schedules.getRun', task.id, run.id);
    await eventually(readRun).toMatchObject({ status: 'ok', error: null });
    const { sessionId, responseId } = (await readRun()) as Record<string, string>;
    expect(await agent('responses.get', responseId)).toMatchObject({ status: 'completed' });
    expect(readConversation()).toMatchObject({
      name: 'Overdue reminders',
      texts: ['Draft what is overdue', 'Dear Ann'],
    });
    expect(chat.lastModelRequest()).toContain('the user may be away');
    const approvals = { answeredBy: 'window', timeoutMs: unattendedApprovalTimeoutMs };
    expect(policies).toMatchObject([{ approvals }]);

    await agent('content.save', { id: 'ben', title: 'Ben', content: 'He owes us the budget' });
    await agent('content.attach', sessionId, ['ben']);
    expect(await agent('content.list', { sessionId })).toMatchObject({ data: [{ id: 'ben' }] });
    const question = { sessionId, clientRequestId: 'ben', input: 'And Ben?' };
    await agent('events', (await agent('ask', question)).id);
    expect(chat.lastModelRequest()).toContain('He owes us the budget');

    expect(await agent('schedules.update', task.id, { input: 'Draft all' })).toMatchObject({
      execution: { input: 'Draft all' },
    });
    expect(await agent('schedules.setEnabled', task.id, false)).toMatchObject({ nextRunAt: null });
    expect(await agent('schedules.delete', task.id)).toMatchObject({ enabled: false });
    expect(await agent('schedules.list')).toEqual({ data: [], total: 0 });
    expect(await agent('schedules.runs', task.id)).toMatchObject({ data: [{ id: run.id }] });
    stop();
  },
);
