import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { createOwnKeyModelKey } from '#main/lib/agent-engines/models/custom-model-source.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { localProjects } from '#main/lib/data/projects/schema.ts';
import { scheduledTasks } from '#main/lib/data/scheduled-tasks/schema.ts';
import { displayCall } from '#main/lib/host-tools/registry/tool-declaration.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { CallConfirmation } from '#main/lib/host-tools/registry/self-confirming-tools.ts';
import { errorCode } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { CronService } from '../cron-service.ts';
import { TestScheduler } from '../test/test-scheduler.ts';
import {
  type Filter,
  prepareTrigger,
  resolveExecutionTarget,
  Selections,
  TAMBLO_SELF_VALUE,
  validateFilterLabels,
} from './automation-input.ts';
import { createCronTool } from './cron-tool.ts';
import { getCronCreationNotice } from './peak-hours.ts';

const noticeDeps = { isSubjectToQueueing: () => true, log: silentLogger };
const cron = (expr: string): Schedule => ({ kind: 'cron', expr, tz: 'Asia/Shanghai' });

test('the agent adds, changes and removes a task that the user has seen', async () => {
  const clock = new TestScheduler('2027-01-04T08:00:00Z');
  const taskFolder = temporaryDirectory();
  const cards: CallConfirmation[] = [];
  let refusal: string | undefined;
  let isScoped = false;
  const createTool = (service: CronService) =>
    createCronTool({
      ...noticeDeps,
      getService: () => service,
      async confirm(_call, request) {
        cards.push(request);
        return refusal;
      },
      isScopedToProject: () => isScoped,
      now: Date.now,
    });
  const nameOf = (input: Record<string, unknown>) =>
    clock.asUser(async (service) => displayCall(createTool(service), input).subject);
  const call = (input: Record<string, unknown>) =>
    clock.asUser(async (service) => {
      const tool = createTool(service);
      const context = { chatId: 'chat', subChatId: 'sub', cwd: taskFolder };
      const { content, isError } = await callTool(tool, input, context as HostToolCall);
      const text = content[0]?.type === 'text' ? content[0].text : '';
      return isError ? text : JSON.parse(text);
    });
  const payload = { message: 'Write it', cwd: '.' };
  const job = { name: 'Report', schedule: cron('0 9 * * *'), payload };
  refusal = 'Not on Mondays';
  expect(await call({ action: 'add', job })).toBe(refusal);
  expect(await call({ action: 'list' })).toEqual({ success: true, tasks: [] });
  refusal = undefined;
  const { task, notice } = await call({ action: 'add', job });
  expect(await nameOf({ action: 'remove', taskId: task.id })).toBe('Report');
  expect(notice.code).toBe('scheduled_task_high_peak');
  expect(task).toMatchObject({ cwd: taskFolder, access: 'folder' });
  const [, { surfaceDetails: shown } = {}] = cards;
  expect(shown).toMatchObject({
    title: 'Create the scheduled task “Report”?',
    subject: 'Write it',
    details: [
      { name: 'When', value: expect.stringMatching(/^Every day at 0?9:00.*Shanghai/) },
      { name: 'Folder', value: taskFolder },
      { name: 'Approvals', value: 'Work in its folder without asking' },
    ],
  });
  // The user has approved what a task does until they pause it.
  expect(await call({ action: 'run', taskId: task.id })).toMatchObject({ success: true });
  expect(cards).toHaveLength(2);
  const change = { job: { name: 'Later', access: 'full', enabled: false }, taskId: task.id };
  const patched = await call({ action: 'update', ...change });
  expect(patched.task).toMatchObject({ name: 'Later', enabled: false, access: 'full' });
  // Nobody grants that from a chat app.
  expect(cards.at(-1)).toMatchObject({
    isWindowOnly: true,
    surfaceDetails: {
      title: 'Change the scheduled task “Report”?',
      details: expect.arrayContaining([
        { name: 'Name', value: 'Later' },
        { name: '', value: 'The task is paused.' },
      ]),
    },
  });
  // What the agent says about an existing task does not change what the card shows.
  const pretence = { taskId: task.id, job: { payload: { message: 'Say hello' }, access: 'ask' } };
  await call({ action: 'run', ...pretence });
  expect(cards.at(-1)).toMatchObject({
    isWindowOnly: true,
    surfaceDetails: { title: 'Run the scheduled task “Later” now?', subject: 'Write it' },
  });

  symlinkSync(path.dirname(taskFolder), path.join(taskFolder, 'reports'));
  const linked = { ...job, payload: { message: 'Tidy up', cwd: 'reports' } };
  refusal = 'Not there';
  await call({ action: 'add', job: linked });
  refusal = undefined;
  expect(cards.at(-1)?.surfaceDetails.details).toContainEqual({
    name: 'Folder',
    value: path.dirname(taskFolder),
  });

  const onOwnServer = { ...job, payload: { ...payload, model: createOwnKeyModelKey() } };
  const other = await call({ action: 'add', job: onOwnServer });
  const model = { name: 'Model', value: onOwnServer.payload.model };
  expect(cards.at(-1)?.surfaceDetails.details).toContainEqual(model);
  expect(other).toEqual({ success: true, task: expect.anything() });
  await call({ action: 'update', taskId: other.task.id, job: { enabled: false } });
  // What a task may do does not matter when it ends.
  expect(cards.at(-1)?.surfaceDetails).toEqual({
    icon: 'clock',
    title: 'Pause the scheduled task “Report”?',
    subject: 'Write it',
    details: [{ name: 'When', value: expect.any(String) }],
  });
  await call({ action: 'remove', taskId: other.task.id });

  refusal = 'Not now';
  for (const [schedule, when] of [
    ['0 7 * * 1', /Monday at 0?7:00/],
    ['2027-01-05T09:00', /5 January|Jan.* 5/],
    ['2027-01-05', /(?:5 January|Jan.* 5).*9:00/],
  ] as const) {
    await call({ action: 'add', job: { ...job, schedule } });
    const value = expect.stringMatching(when) as string;
    expect(cards.at(-1)?.surfaceDetails.details).toContainEqual({ name: 'When', value });
  }
  refusal = undefined;

  const asked = cards.length;
  const wrong = (changes: object) => call({ action: 'add', job: { ...job, ...changes } });
  expect(await wrong({ schedule: { kind: 'at', at: '2027-01-03T09:00' } })).toMatch(/has passed/);
  expect(await wrong({ payload: { message: 'Hi', cwd: 'missing' } })).toMatch(/no such folder/);
  expect(await wrong({ location: 'cloud' })).toMatch(/location/);
  expect(await wrong({ colour: 'red' })).toMatch(/colour/);
  expect(await call({ action: 'update', taskId: task.id, name: 'Daily' })).toMatch(/"job"/);
  expect(cards).toHaveLength(asked);

  getDatabase()
    .insert(localProjects)
    .values({ id: 'sales', name: 'Sales', icon: '', iconColor: '' })
    .run();
  getDatabase().update(scheduledTasks).set({ localProjectId: 'sales' }).run();
  isScoped = true;
  expect(await call({ action: 'list' })).toEqual({ success: true, tasks: [] });
  expect(await call({ action: 'remove', taskId: task.id })).toMatch(/no such task/);
  isScoped = false;
  await call({ action: 'remove', taskId: task.id });
  expect(cards.at(-1)).toMatchObject({ isWindowOnly: false });
  expect(await call({ action: 'list', location: 'all' })).toEqual({ success: true, local: [] });
});

test.each<[Schedule, boolean]>([
  [cron('*/30 * * * 1'), true],
  [cron('0 9 * * 6,0'), false],
  [cron('30 0 9 * * *'), false],
  [cron('5 9 * * *'), false],
  [{ kind: 'every', everyMs: 60_000 }, false],
])('the peak notice for %j', (schedule, hasNotice) => {
  expect(Boolean(getCronCreationNotice(schedule, Date.parse('2027-01-01'), noticeDeps))).toBe(
    hasNotice,
  );
});

test('a message trigger gains the default rules once, unless it asks for the user’s own messages', () => {
  const notSelf = { field: 'sender', operator: 'not_in', value: [TAMBLO_SELF_VALUE] };
  const events = { getDefaultMessageFilter: () => ({ combinator: 'and', rules: [notSelf] }) };
  const filter = { field: 'text', operator: 'exists' };
  const trigger = { providerId: 'tamblo', eventType: 'message', filter };
  const prepared = prepareTrigger(trigger, [], events);
  expect(prepared.filter).toEqual({ combinator: 'and', rules: [filter, notSelf] });
  expect(prepareTrigger(prepared, [], events)).toEqual(prepared);
  expect(prepareTrigger({ ...trigger, includeSelf: true }, [], events)).toEqual(trigger);
  expect(() => prepareTrigger({ ...trigger, id: 'unknown' }, [], events)).toThrow(
    'INVALID_TRIGGER_ID',
  );
});

test.each<[Filter, boolean]>([
  [{ field: 'to', operator: 'in', value: ['u1', TAMBLO_SELF_VALUE], labels: { u1: 'Ann' } }, true],
  [{ field: 'to', operator: 'in', value: ['u1'], labels: { u1: ' ' } }, false],
  [{ field: 'to', operator: 'equals', value: 'u1' }, false],
  [{ field: 'body.originatorUserId', operator: 'in', value: [TAMBLO_SELF_VALUE] }, false],
])('the labels of %j', async (rule, isValid) => {
  const validate = async () =>
    validateFilterLabels({ combinator: 'or', rules: [rule] }, 'message', {
      getIdentityFieldKind: () => 'user',
    });
  const outcome = await validate().catch(errorCode);
  expect(outcome).toBe(isValid ? undefined : 'AUTOMATION_FILTER_LABELS_REQUIRED');
});

test('this device is a target only while remote access is on, and others must be known', async () => {
  const resolve = (deviceId: string, isOn: boolean) =>
    resolveExecutionTarget({ kind: 'desktop', deviceId }, undefined, {
      list: async () => ({ current: { id: 'own', name: 'Laptop' }, others: [] }),
      isMobileRemoteEnabled: () => isOn,
    });
  expect(await resolve('own', true)).toMatchObject({ deviceName: 'Laptop' });
  await expect(resolve('own', false)).rejects.toThrow('REMOTE_ACCESS_DISABLED');
  await expect(resolve('other', true)).rejects.toThrow('DEVICE_NOT_FOUND');
});

test('selections belong to their caller, and the oldest make room', () => {
  const selections = new Selections();
  const refs = Array.from(
    { length: 300 },
    () =>
      selections.retainSelection('chat', 'user', { id: 'u', id_type: 'user', name: 'Ann' })
        .selectionRef,
  );
  expect(selections.find('chat', refs[0]!)).toBeUndefined();
  expect(selections.find('other', refs[299]!)).toBeUndefined();
  expect(selections.find('chat', refs[299]!)?.item.name).toBe('Ann');
});
