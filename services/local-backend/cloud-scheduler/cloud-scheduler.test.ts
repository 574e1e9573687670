import { appendFileSync, cpSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { writePrivateFile } from '../core/private-file.ts';
import { SessionService } from '../sessions/session-service.ts';
import type { SessionFiles } from '../sessions/session-store.ts';
import { EchoRunner } from '../sessions/test-runner.ts';
import { Accounts } from '../sign-in/accounts.ts';
import { CloudScheduler } from './cloud-scheduler.ts';
import type { Definition, StoredSchedule } from './schedule-store.ts';

const minuteMs = 60_000;
const hourMs = 60 * minuteMs;
const everyHour = { kind: 'cron', spec: { expr: '0 * * * *', tz: 'UTC' } };

const define = (trigger: Definition['trigger'], prompt = 'write it'): Definition => ({
  name: 'Report',
  description: '',
  trigger,
  target: { kind: 'cloud_session', payload: { delivery_mode: 'isolated', prompt } },
});

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2027-01-01T08:30:00Z') });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Starts the scheduler as a new process does, signed in unless told otherwise. */
function start(folder = temporaryDirectory(), sessionFiles?: SessionFiles) {
  const options = { folder, localName: 'Alex', accessTokenSeconds: 3600 };
  const accounts = new Accounts(options);
  const tokens = accounts.signIn(accounts.identities[0]);
  const runner = new EchoRunner();
  const sessions = new SessionService({ folder, taskRunner: runner, sessionFiles });
  const scheduler = new CloudScheduler({ folder, accounts, sessions, assertResources() {} });
  const stop = () => scheduler.dispose();
  onTestFinished(stop);
  const runsOf = ({ id }: StoredSchedule) => scheduler.store.get(id)!.executions;
  return { folder, accounts, tokens, sessions, scheduler, runner, runsOf, stop };
}

test.each([
  ['2027-03-28', ['2027-03-27T01:30Z', '2027-03-28T01:30Z', '2027-03-29T00:30Z']],
  ['2027-10-31', ['2027-10-30T00:30Z', '2027-10-31T00:30Z', '2027-11-01T01:30Z']],
])('a daily run takes place once on %s, when the clocks change', (day, expected) => {
  const begin = Date.parse(`${day}T00:00Z`) - 24 * hourMs;
  vi.setSystemTime(begin);
  const { scheduler, runsOf, runner } = start();
  const trigger = { kind: 'cron', spec: { expr: '30 2 * * *', tz: 'Europe/Berlin' } };
  const schedule = scheduler.create('local', define(trigger), false);
  for (let at = begin; at < begin + 72 * hourMs; at += 30 * minuteMs) {
    vi.setSystemTime(at);
    scheduler.check();
  }
  expect(runsOf(schedule)).toMatchObject(
    expected.map((at) => ({ scheduledAt: Date.parse(at), status: 'completed' })),
  );
  expect(runner.prompts).toHaveLength(3);
});

/** Lets a run begin, and keeps what a process that ends at the given write leaves on the disk. */
async function killAt(write: number): Promise<string | undefined> {
  const left = temporaryDirectory();
  let writes = 0;
  const note = (): void => {
    if (writes === write) cpSync(first.folder, left, { recursive: true });
    writes += 1;
  };
  const first = start(temporaryDirectory(), {
    append: (file, text) => (note(), appendFileSync(file, text)),
    replace: (file, text) => (note(), writePrivateFile(file, text)),
  });
  first.scheduler.create('local', define(everyHour), false);
  await vi.advanceTimersByTimeAsync(31 * minuteMs);
  first.stop();
  return writes > write ? left : undefined;
}

test('a run takes place once, wherever its process is killed', async () => {
  for (let write = 0, left; (left = await killAt(write)); write++) {
    const { scheduler, sessions, stop } = start(left);
    await vi.advanceTimersByTimeAsync(minuteMs);
    const [run, ...others] = scheduler.store.list()[0]!.executions;
    expect(others).toEqual([]);
    expect(sessions.findCreated('local', run!.id)?.record.id).toBe(run!.sessionId);
    expect(['completed', 'failed']).toContain(run!.status);
    stop();
    vi.setSystemTime(Date.parse('2027-01-01T08:30:00Z'));
    expect(write).toBeLessThan(50);
  }
});

test('a run whose process was killed is not started hours later', async () => {
  const left = await killAt(0);
  vi.setSystemTime(Date.now() + 10 * minuteMs);
  const { scheduler, runner } = start(left);
  expect(scheduler.store.list()[0]?.executions).toMatchObject([
    { status: 'failed', error: 'interrupted' },
  ]);
  expect(runner.prompts).toEqual([]);
});

describe('runs that cannot take place are recorded', () => {
  test('while the computer was off', async () => {
    const { folder, scheduler, stop } = start();
    const schedule = scheduler.create('local', define(everyHour), false);
    stop();
    vi.setSystemTime(Date.parse('2027-01-02T08:02:00Z'));
    const { runsOf, runner } = start(folder);
    expect(runsOf(schedule)).toMatchObject([
      { status: 'missed', error: 'offline', missedCount: 23 },
      { scheduledAt: Date.parse('2027-01-02T08:00:00Z') },
    ]);
    expect(runner.prompts).toHaveLength(1);
  });

  test('while the clock was wrong, after which the schedule goes on', async () => {
    const { scheduler, runsOf, runner } = start();
    const schedule = scheduler.create('local', define(everyHour), false);
    vi.setSystemTime(Date.parse('2028-01-01T08:30:00Z'));
    await vi.advanceTimersByTimeAsync(2 * minuteMs);
    expect(runsOf(schedule)).toMatchObject([{ status: 'missed', missedCount: 100 }]);
    vi.setSystemTime(Date.parse('2027-01-01T08:33:00Z'));
    await vi.advanceTimersByTimeAsync(hourMs);
    expect(runsOf(schedule).slice(1)).toMatchObject([
      { scheduledAt: Date.parse('2027-01-01T09:00:00Z') },
    ]);
    expect(runner.prompts).toHaveLength(1);
  });

  test('while the clock was hours ahead, after which nothing is left out or repeated', async () => {
    const { scheduler, runsOf } = start();
    const schedule = scheduler.create('local', define(everyHour), false);
    await vi.advanceTimersByTimeAsync(31 * minuteMs);
    vi.setSystemTime(Date.parse('2027-01-01T16:30:00Z'));
    await vi.advanceTimersByTimeAsync(2 * minuteMs);
    vi.setSystemTime(Date.parse('2027-01-01T08:55:00Z'));
    await vi.advanceTimersByTimeAsync(70 * minuteMs);
    const runs = runsOf(schedule).filter(({ status }) => status !== 'missed');
    expect(runs.map(({ scheduledAt }) => new Date(scheduledAt).toJSON().slice(11, 16))).toEqual([
      '09:00',
      '10:00',
    ]);
  });

  test('while the user was signed out', async () => {
    const { accounts, tokens, scheduler, runsOf, runner } = start();
    const schedule = scheduler.create('local', define(everyHour), false);
    accounts.signOut(tokens.refreshToken);
    expect(scheduler.hasActiveSchedules()).toBe(false);
    await vi.advanceTimersByTimeAsync(3 * hourMs);
    expect(runner.prompts).toEqual([]);
    accounts.signIn(accounts.identities[0]);
    await vi.advanceTimersByTimeAsync(minuteMs);
    expect(runsOf(schedule)).toMatchObject([{ status: 'missed', missedCount: 3 }]);
    expect(scheduler.hasActiveSchedules()).toBe(true);
  });

  test('while the previous one goes on, until the user stops it', async () => {
    const { scheduler, sessions, runsOf } = start();
    const schedule = scheduler.create('local', define(everyHour, 'forever'), false);
    await vi.advanceTimersByTimeAsync(2 * hourMs);
    expect(scheduler.runNow(scheduler.store.get(schedule.id)!)).toBe(false);
    await sessions.cancel('local', runsOf(schedule)[0]!.sessionId!);
    expect(runsOf(schedule)).toMatchObject([
      { status: 'failed', error: 'cancelled' },
      { status: 'missed', error: 'previous_run', missedCount: 1 },
    ]);
  });

  test('with the reason of the runner', async () => {
    const { scheduler, runsOf } = start();
    const schedule = scheduler.create('local', define(everyHour, 'fail'), false);
    await vi.advanceTimersByTimeAsync(hourMs);
    expect(runsOf(schedule)).toMatchObject([{ status: 'failed', error: 'No sandbox' }]);
  });
});

test('a paused schedule and one that is over keep nothing awake', async () => {
  const { scheduler, runner } = start();
  const fire = '2027-01-01T09:00:00Z';
  const once = scheduler.create('local', define({ kind: 'at', spec: { fire } }), false);
  const hourly = scheduler.create('local', define(everyHour), false);
  scheduler.update(hourly, { status: 'paused' });
  expect(scheduler.nextRunOf(once)).toBe(Date.parse(fire));
  await vi.advanceTimersByTimeAsync(2 * hourMs);
  expect(runner.prompts).toHaveLength(1);
  expect(scheduler.hasActiveSchedules()).toBe(false);
  expect(vi.getTimerCount()).toBe(0);
});

test('a change while a run is due does not lose it', async () => {
  const { scheduler, runsOf, runner } = start();
  const schedule = scheduler.create('local', define(everyHour), false);
  // The computer wakes up, and the change comes before the timer.
  vi.setSystemTime(Date.parse('2027-01-01T09:01:00Z'));
  scheduler.update(schedule, { ...define(everyHour, 'write more'), name: 'Other' });
  expect(runsOf(schedule)).toMatchObject([{ scheduledAt: Date.parse('2027-01-01T09:00:00Z') }]);
  expect(runner.prompts).toHaveLength(1);
});

test('a run that cannot be recorded is tried again each minute until it is', async () => {
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const { folder, scheduler, runsOf, runner } = start();
  const schedule = scheduler.create('local', define(everyHour), false);
  const schedules = path.join(folder, 'schedules');
  renameSync(schedules, `${schedules}.away`);
  writeFileSync(schedules, '');
  await vi.advanceTimersByTimeAsync(32 * minuteMs);
  expect(report.mock.calls.length).toBeLessThan(5);
  expect(runner.prompts).toEqual([]);
  rmSync(schedules);
  await vi.advanceTimersByTimeAsync(minuteMs);
  expect(runsOf(schedule)).toMatchObject([{ status: 'completed' }]);
});

test('a damaged file hides only its own schedule', () => {
  const report = vi.spyOn(console, 'error').mockReturnValue();
  const { folder, scheduler, stop } = start();
  scheduler.create('local', define(everyHour), false);
  appendFileSync(path.join(folder, 'schedules', 'damaged.json'), '{');
  stop();
  expect(start(folder).scheduler.store.list()).toHaveLength(1);
  expect(report).toHaveBeenCalledOnce();
});
