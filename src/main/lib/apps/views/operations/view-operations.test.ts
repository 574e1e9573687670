import {
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { CodedError } from '#shared/errors.ts';
import type { AppAlertMessage, OpenedTask } from '#shared/apps/alerts.ts';
import type { AppToastMessage } from '#shared/apps/toasts.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { AppAlertService, createAlertOperation } from './app-alerts.ts';
import { createSessionOperation, provideViewSessions } from './app-sessions.ts';
import { AppToastService, createToastOperations, FeedbackWindows } from './app-toasts.ts';
import { AppTracking, createTrackingOperation, trackViewOperation } from './app-tracking.ts';
import { createLegacyChatOperations } from './legacy-chat.ts';
import { createFileOperations, FileSaveOperation } from './view-files.ts';
import { listUiIntrinsics, type ViewCaller, ViewOperations } from './view-operations.ts';

const scope = { appId: 'app', installationId: 'installation' };

function createCaller(operations: ViewOperations, change: Partial<ViewCaller> = {}): ViewCaller {
  const { trustLevel = 'public' } = change;
  const manifest = { manifestVersion: 4, permissions: [] } as const;
  return {
    scope,
    appVersion: '1.0.0',
    trustLevel,
    uiCapabilities: listUiIntrinsics(manifest, trustLevel, operations.catalog),
    identityGeneration: 1,
    routingSessionId: 'session',
    origin: { mountId: 'mount', routeId: 'route', bindingId: 'binding', webContentsId: 1 },
    assertCurrent() {},
    signal: new AbortController().signal,
    ...change,
  };
}

describe('toasts', () => {
  function setUp() {
    const toasts = new AppToastService();
    const windows = new FeedbackWindows();
    const operations = new ViewOperations(createToastOperations(toasts, windows));
    const caller = createCaller(operations);
    const call = (name: string, input: object) =>
      operations.invoke(`ui.toast.${name}`, caller, input);
    const messages: AppToastMessage[] = [];
    const view = new AbortController();
    const show = (isAnswering = true) => {
      void (async () => {
        for await (const message of windows.watch(1, 'route', view.signal)) {
          if (!('requestId' in message)) continue;
          if (message.operation !== 'ui.alert.show') messages.push(message);
          if (isAnswering) toasts.answer(1, message.requestId, true);
        }
      })();
    };
    return { toasts, call, messages, view, show };
  }

  test('a view shows, changes and removes its toasts in its own window', async () => {
    const { call, messages, show, view, toasts } = setUp();
    await expect(call('show', { message: 'Too early' })).rejects.toThrow('window closed');
    show();
    const shown = (await call('show', { message: 'Saving', type: 'loading' })) as object;
    await call('update', { ...shown, message: 'Saved', type: 'success' });
    await call('dismiss', shown);
    await expect(call('dismiss', shown)).rejects.toThrow('no such toast');
    await expect(call('show', { message: '' })).rejects.toMatchObject({ code: 'INVALID_INPUT' });
    expect(messages.map(({ operation, input }) => [operation, input])).toEqual([
      ['ui.toast.show', { message: 'Saving', type: 'loading' }],
      ['ui.toast.update', { message: 'Saved', type: 'success' }],
      ['ui.toast.dismiss', {}],
    ]);
    const other = (await call('show', { message: 'Hello' })) as { toastId: string };
    toasts.closedByUser(2, other.toastId);
    view.abort();
    await expect(call('dismiss', other)).rejects.toThrow('window closed');
  });

  test('updates apply in their order, whatever the order of the answers', async () => {
    const { toasts, call, messages, show } = setUp();
    show(false);
    const answer = async (index: number) => {
      await eventually(() => messages.length > index).toBe(true);
      toasts.answer(1, messages[index]!.requestId, true);
    };
    const showing = call('show', { message: 'One', durationMs: 1000 });
    await answer(0);
    const shown = (await showing) as object;
    const first = call('update', { ...shown, type: 'loading' });
    const second = call('update', { ...shown, durationMs: 1000, type: 'info' });
    await answer(2);
    await second;
    expect(messages).toHaveLength(3);
    await answer(1);
    await first;
    // The last update ends the toast, although its answer came first.
    await eventually(() => messages.at(-1)?.operation).toBe('ui.toast.dismiss');
  });
});

test('events of the maker’s applications are counted only for the identity under which they arose', async () => {
  let identity: string | undefined = 'ann';
  const sent: unknown[] = [];
  const tracking = new AppTracking({
    readIdentity: () => identity,
    async send(event, canDeliver) {
      if (canDeliver()) sent.push(event);
    },
  });
  const operations = new ViewOperations([createTrackingOperation(tracking)]);
  const caller = createCaller(operations, { trustLevel: 'first-party' });
  const event = { module: 'editor', event: 'opened', occurredAt: 1, properties: { app_id: 'x' } };
  const track = (input: object) => operations.invoke(trackViewOperation, caller, input);
  const stale = await track(event);
  expect(stale).toEqual({ trackingIdentityProof: expect.stringMatching(/^[\da-f]{64}$/) });
  expect(await track({ ...event, ...(stale as object) })).toBeNull();
  expect(sent).toMatchObject([{ module: 'editor', event_type: 'opened', app_id: 'app' }]);
  await track({ ...event, ...(stale as object), occurredAt: 0 });
  identity = 'bob';
  expect(await track({ ...event, ...(stale as object) })).not.toEqual(stale);
  expect(sent).toHaveLength(1);
  expect(Object.fromEntries(tracking.drops)).toEqual({ IDENTITY_CHANGED: 2, INVALID_INPUT: 1 });
  await expect(
    operations.invoke(trackViewOperation, createCaller(operations), event),
  ).rejects.toMatchObject({ code: 'PERMISSION_DENIED' });
});

describe('the file of a view', () => {
  function setUp() {
    const folder = temporaryDirectory();
    const file = path.join(folder, 'table.csv');
    writeFileSync(file, 'one', { mode: 0o640 });
    const state: { chosen: string | null; held?: string } = { chosen: null };
    const files = new FileSaveOperation({
      viewers: { resolveMainFile: async () => ({ name: 'table.csv', realPath: file }) },
      chooseSavePath: async () => state.chosen,
      async assertFileIsFree(target) {
        if (target === state.held) throw new CodedError('FILE_VIEW_BUSY');
      },
    });
    const operations = new ViewOperations(createFileOperations(files));
    const call = (name: string, input: object = {}) =>
      operations.invoke(`ui.file.${name}`, createCaller(operations), input);
    return { folder, file, files, state, call };
  }
  const content = (text: string) => Buffer.from(text).toString('base64');

  test('is saved unless somebody else has changed it', async () => {
    const { file, call } = setUp();
    const read = (await call('read')) as { revision: string };
    expect(read).toMatchObject({ name: 'table.csv', content: content('one') });
    const saved = await call('save', { content: content('two'), revision: read.revision });
    expect(saved).toMatchObject({ state: 'saved' });
    writeFileSync(file, 'by the agent');
    const { revision } = saved as { revision: string };
    expect(await call('save', { content: content('three'), revision })).toEqual({
      state: 'failed',
      errorCode: 'FILE_CHANGED',
    });
    expect(readFileSync(file, 'utf8')).toBe('by the agent');
  });

  test('is saved elsewhere where the user says, but never over a file that another view holds', async () => {
    const { folder, file, state, call } = setUp();
    const saveAs = () => call('save', { content: content('two'), saveAs: {} });
    expect(await saveAs()).toEqual({ state: 'cancelled' });
    state.chosen = path.join(folder, 'copy.csv');
    expect(await saveAs()).toMatchObject({ state: 'saved', name: 'copy.csv' });
    expect(readFileSync(state.chosen, 'utf8')).toBe('two');
    state.held = state.chosen;
    expect(await saveAs()).toEqual({ state: 'failed', errorCode: 'FILE_VIEW_BUSY' });
    state.chosen = file;
    expect(await saveAs()).toEqual({ state: 'failed', errorCode: 'FILE_CHANGED' });
  });

  test.each([
    ['table.csv', true],
    ['linked/table.csv', true],
    ['other/table.csv', false],
    ['missing/table.csv', false],
    ['TABLE.csv', true],
    ['Table.csv', false],
    ['copy.csv', false],
  ])('is itself the target %s: %s', async (target, expected) => {
    const { folder, file, files } = setUp();
    mkdirSync(path.join(folder, 'other'));
    symlinkSync(folder, path.join(folder, 'linked'));
    // A second name stands for a file system that ignores the case of names.
    linkSync(file, path.join(folder, 'TABLE.csv'));
    writeFileSync(path.join(folder, 'Table.csv'), 'another');
    const chosen = path.join(folder, target);
    const canonical = existsSync(chosen) ? realpathSync(chosen) : chosen;
    expect(await files.originalMatchesTarget(file, chosen, canonical)).toBe(expected);
  });
});

test.each([
  [2, ['chat.input.write', 'chat.messages.submit'], 'chat.input.write'],
  [4, ['scheduledTasks.manage'], undefined],
] as const)('views of format %d with %j may call %s', (manifestVersion, permissions, expected) => {
  const names = listUiIntrinsics({ manifestVersion, permissions }, 'public', []);
  expect(names.filter((name) => permissions.some((permission) => permission === name))).toEqual(
    expected ? [expected] : [],
  );
  expect(names.includes('chat.getInfo')).toBe(manifestVersion === 2);
});

test('a view learns what the user has answered to its alert, or that nobody could ask', async () => {
  const alerts = new AppAlertService();
  const windows = new FeedbackWindows();
  const operations = new ViewOperations([createAlertOperation(alerts, windows)]);
  const view = new AbortController();
  const caller = createCaller(operations, { signal: view.signal });
  const ask = () => operations.invoke('ui.alert.show', caller, { message: 'Go on?' });
  await expect(ask()).rejects.toMatchObject({ code: 'CAPABILITY_REVOKED' });
  const page = new AbortController();
  const messages = windows.watch(1, 'route', page.signal);
  const next = async () => ((await messages.next()).value as AppAlertMessage).requestId;
  const first = next();
  const answered = ask();
  alerts.answer(2, await first, { ok: true, confirmed: false });
  alerts.answer(1, await first, { ok: true, confirmed: true });
  expect(await answered).toEqual({ confirmed: true });
  const second = next();
  const refused = ask();
  const failure = { ok: false, code: 'DEADLINE_EXCEEDED', message: 'Too late' } as const;
  alerts.answer(1, await second, failure);
  await expect(refused).rejects.toMatchObject({ code: 'DEADLINE_EXCEEDED' });
  const left = ask();
  page.abort();
  await expect(left).rejects.toThrow('Feedback window closed');
});

test('a view cannot keep the user from the window with one alert after another', async () => {
  const alerts = new AppAlertService();
  const windows = new FeedbackWindows();
  const operations = new ViewOperations([createAlertOperation(alerts, windows)]);
  const caller = createCaller(operations, { scope: { ...scope, appId: 'pest' } });
  const messages = windows.watch(1, 'route', new AbortController().signal);
  const ask = async (): Promise<void> => {
    const next = messages.next();
    const answered = operations.invoke('ui.alert.show', caller, { message: 'Stay!' });
    const { value } = await Promise.race([next, answered.then(() => next)]);
    alerts.answer(1, (value as AppAlertMessage).requestId, { ok: true, confirmed: false });
    await answered;
  };
  for (let count = 0; count < 5; count += 1) await ask();
  await expect(ask()).rejects.toMatchObject({ code: 'INVALID_REQUEST' });
});

function provideOwnSession(task: OpenedTask) {
  return provideViewSessions({
    findTask: (appId, sessionId) =>
      appId === scope.appId && sessionId === 'own' ? task : undefined,
    findSession: (appId, subChatId) =>
      appId === scope.appId && subChatId === 'sub-chat'
        ? { kind: 'agentDock', sessionId: 'own' }
        : undefined,
  });
}

test('a view takes the user to a conversation of its own application', async () => {
  const windows = new FeedbackWindows();
  const operations = new ViewOperations([createSessionOperation(windows)]);
  const caller = createCaller(operations);
  const open = (sessionId: string) => operations.invoke('ui.session.open', caller, { sessionId });
  await expect(open('own')).rejects.toMatchObject({ code: 'SESSION_NOT_FOUND' });
  const task = { chatId: 'chat', kind: 'desk' } as const;
  onTestFinished(provideOwnSession(task));
  await expect(open('own')).rejects.toMatchObject({ code: 'CAPABILITY_REVOKED' });
  const messages = windows.watch(1, 'route', new AbortController().signal);
  const message = messages.next();
  await expect(open('other')).rejects.toMatchObject({ code: 'SESSION_NOT_FOUND' });
  await open('own');
  expect((await message).value).toEqual({ operation: 'ui.session.open', ...task });
});

test('a view of format 2 reads and arranges the conversation of its application', async () => {
  const windows = new FeedbackWindows();
  const workspace = { workingDirectory: '/work' };
  const operations = new ViewOperations(createLegacyChatOperations(windows, () => workspace));
  const manifest = { manifestVersion: 2, permissions: [] } as const;
  const uiCapabilities = listUiIntrinsics(manifest, 'public', operations.catalog);
  const caller = createCaller(operations, { uiCapabilities, subChatId: 'sub-chat' });
  const call = (name: string, input = {}, from = caller) =>
    operations.invoke(`chat.${name}`, from, input);
  const task = { chatId: 'chat', kind: 'agentDock' } as const;
  onTestFinished(provideOwnSession(task));
  expect(await call('getInfo')).toEqual({ session: { kind: 'agentDock', sessionId: 'own' } });
  expect(await call('getWorkspace')).toEqual(workspace);
  // The user's own conversations stay closed.
  const besideOther = { ...caller, subChatId: 'other' };
  expect(await call('getInfo', {}, besideOther)).toEqual({ session: null });
  expect(await call('getWorkspace', {}, besideOther)).toBeNull();

  await expect(call('clearActiveSession')).rejects.toMatchObject({ code: 'CAPABILITY_REVOKED' });
  const messages = windows.watch(1, 'route', new AbortController().signal);
  const answerTo = async (name: string, input?: object) => {
    const message = messages.next();
    return [await call(name, input), (await message).value];
  };
  expect(await answerTo('setActiveSession', { sessionId: 'own' })).toEqual([
    { state: 'selected', sessionId: 'own' },
    { operation: 'ui.session.open', ...task },
  ]);
  const clear = { operation: 'chat.clearActiveSession' };
  expect(await answerTo('clearActiveSession')).toEqual([{ state: 'unselected' }, clear]);
  const resize = { operation: 'chat.setAgentDockWidth', width: 400 };
  expect(await answerTo('setAgentDockWidth', { width: 400 })).toEqual([null, resize]);

  // Later formats have other names for all this.
  await expect(call('getInfo', {}, createCaller(operations))).rejects.toMatchObject({
    code: 'PERMISSION_DENIED',
  });
});
