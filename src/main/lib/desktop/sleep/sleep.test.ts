import path from 'node:path';
import { expect, it } from 'vitest';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { ExceptionPrechecks } from './exception-prechecks.ts';
import { PreventSleep } from './prevent-sleep.ts';

function createPrechecks() {
  const suspending = new Emitter();
  const resumed = new Emitter<{ asleepSince: number }>();
  const state = { isEnabled: true, isKeptAwake: false };
  const gateChanged = new Emitter<boolean>();
  const prechecks = new ExceptionPrechecks({
    directory: path.join(applicationDirectory(), 'resources/exception-prechecks'),
    power: { onSuspending: suspending.on, onResumed: resumed.on },
    gate: { get: () => state.isEnabled, onChange: gateChanged.on },
    isKeptAwake: () => state.isKeptAwake,
    isHarmony: false,
    runProgram,
    flushLogs: async () => {},
    getLogDirectory: () => '/logs',
    log: silentLogger,
  });
  const stop = prechecks.registerExceptionPrechecks();
  const check = (occurredAt = Date.now()) =>
    prechecks.checkExceptionBeforeDisplay({ chatId: 'chat', occurredAt });
  return { check, state, stop, resumed, gateChanged };
}

it('blames a sleep for the failure that follows it, and nothing else', async () => {
  const { check, resumed } = createPrechecks();
  expect(await check()).toBeUndefined();
  resumed.emit({ asleepSince: Date.now() - 60_000 });
  const result = await check();
  expect(result).toMatchObject({ checkId: 'system-sleep', action: 'open_prevent_sleep_settings' });
  expect(result?.eventId).toMatch(/^[0-9a-f]{64}$/);
  // Another task that failed with the same sleep has the same event.
  expect(await check()).toEqual(result);
  expect(await check(Date.now() - 3_600_000)).toBeUndefined();
});

it.each([
  ['switched off', (parts: ReturnType<typeof createPrechecks>) => (parts.state.isEnabled = false)],
  ['kept awake', (parts: ReturnType<typeof createPrechecks>) => (parts.state.isKeptAwake = true)],
  [
    'switched off and on again',
    ({ gateChanged }: ReturnType<typeof createPrechecks>) => gateChanged.emit(true),
  ],
  ['ended', (parts: ReturnType<typeof createPrechecks>) => parts.stop()],
])('gives no cause while a check runs and it is %s', async (_name, change) => {
  const parts = createPrechecks();
  parts.resumed.emit({ asleepSince: Date.now() - 60_000 });
  const answer = parts.check();
  change(parts);
  expect(await answer).toBeUndefined();
});

it('holds one blocker however often it is started, and releases it', async () => {
  let held = 0;
  const keepAwake = async () => {
    held += 1;
    return () => void (held -= 1);
  };
  const blocker = new PreventSleep({ power: { keepAwake }, log: silentLogger });
  const announced: boolean[] = [];
  blocker.onPreventSleepChanged(() => announced.push(blocker.isPreventSleepActive()));
  const results = await Promise.all([blocker.startPreventSleep(), blocker.startPreventSleep()]);
  expect({ results, held }).toEqual({ results: [true, true], held: 1 });
  void blocker.startPreventSleep();
  await blocker.stopPreventSleep();
  expect({ held, isActive: blocker.isPreventSleepActive() }).toEqual({ held: 0, isActive: false });
  expect(announced).toEqual([true, false]);
});
