import { expect, onTestFinished, test, vi } from 'vitest';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import {
  createReminderCapability,
  createScheduledTaskCapability,
  type ScheduledTaskService,
} from './session-capabilities.ts';
import { createDownloadsCapability } from './worker-capabilities.ts';

const app = { appId: 'app', installationId: 'installation' };

function createContext(change: Partial<CapabilityContext> = {}): CapabilityContext {
  return {
    identity: {
      ...app,
      workerId: 'app:main',
      role: 'app',
      generation: 1,
      processInstanceId: 'process',
      pid: 7,
    },
    runtimeEntity: { kind: 'main', mainInstanceId: 'main' },
    requestId: 'request',
    traceId: 'trace',
    deadlineAt: 100,
    signal: new AbortController().signal,
    ...change,
  };
}

test('an application asks the user for a place, which begins in the folder for downloads', async () => {
  const asked: unknown[] = [];
  const answers = ['/home/ann/a.csv', null];
  const downloads = createDownloadsCapability({
    findWindow: () => null,
    downloadsDirectory: '/home/ann/Downloads',
    dialogs: {
      async save(_window, options) {
        asked.push(options);
        return answers.shift() ?? null;
      },
      open: async () => [],
    },
  });
  const choose = () =>
    downloads(app, 'chooseSavePath', { suggestedName: '../../.ssh/a:b.csv' }, createContext());
  const first = choose();
  await expect(choose()).rejects.toThrow('has a dialog open already');
  expect(await first).toEqual({ canceled: false, path: '/home/ann/a.csv' });
  expect(await choose()).toEqual({ canceled: true });
  expect(asked[0]).toEqual({ name: 'a_b.csv', start: '/home/ann/Downloads' });
  expect(await downloads(app, 'chooseDirectory', {}, createContext())).toEqual({ canceled: true });
});

test('an application cannot keep the user from the window with one dialog after another', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  let answer: string | null = '/home/ann/a.csv';
  const downloads = createDownloadsCapability({
    findWindow: () => null,
    downloadsDirectory: '/home/ann/Downloads',
    dialogs: {
      // The user reads for a while.
      save: async () => (vi.setSystemTime(Date.now() + 20_000), answer),
      open: async () => [],
    },
  });
  const pest = { ...app, appId: 'pest' };
  const choose = () => downloads(pest, 'chooseSavePath', { suggestedName: 'a' }, createContext());
  for (let count = 0; count < 10; count += 1) await choose();
  answer = null;
  for (let count = 0; count < 5; count += 1) await choose();
  await expect(choose()).rejects.toThrow('asks too much');
  vi.setSystemTime(Date.now() + 30_000);
  expect(await choose()).toEqual({ canceled: true });
});

test('only the Main sets reminders, and only for sessions that are still what they were', () => {
  const calls: unknown[] = [];
  const note = (...call: unknown[]): void => void calls.push(call);
  const reminders = createReminderCapability({
    reminders: { set: note, get: note, remove: note },
    requireSession: (_appId, { sessionId }) => ({ kind: 'desk', sessionId }),
    findPackageOperationId: () => 'operation',
  });
  const set = (kind: string, context = createContext()) =>
    reminders(app, 'set', { session: { kind, sessionId: 's' }, text: 'later' }, context);
  set('agentDock');
  expect(calls).toEqual([
    [
      { ...app, packageOperationId: 'operation' },
      { session: { kind: 'desk', sessionId: 's' }, text: 'later' },
    ],
  ]);
  expect(() => set('native')).toThrow('Session kind no longer matches its Owner');
  const runtimeEntity = { kind: 'definition', operation: 'onInstall' } as const;
  expect(() => set('desk', createContext({ runtimeEntity }))).toThrow('require a current App Main');
});

test('an application manages its tasks until it is disabled, and cannot change who runs them', async () => {
  const state = { installationId: 'installation', now: 0 };
  let stored = { id: 't', execution: { sessionKind: 'agentDock', prompt: 'Look' } };
  const change = (next: object) => (stored = { ...stored, ...next });
  const tasks = createScheduledTaskCapability({
    tasks: { get: () => stored, update: change } as unknown as ScheduledTaskService,
    readIdentity: () => 'ann',
    findInstallationId: () => state.installationId,
    now: () => state.now,
  });
  const execution = { sessionKind: 'native', prompt: 'Look again' };
  const update = (context = createContext()) =>
    tasks(app, 'update', { taskId: 't', execution }, context);
  expect(await update()).toMatchObject({
    execution: { sessionKind: 'nkapp', prompt: 'Look again' },
  });
  expect(stored.execution.sessionKind).toBe('agentDock');
  state.now = 100;
  await expect(update()).rejects.toMatchObject({ code: 'DEADLINE_EXCEEDED' });
  state.now = 99;
  state.installationId = 'another';
  await expect(update()).rejects.toMatchObject({ code: 'CAPABILITY_REVOKED' });
  const runtimeEntity = { kind: 'definition', operation: 'onInstall' } as const;
  await expect(update(createContext({ runtimeEntity }))).rejects.toThrow('cannot manage schedules');
});
