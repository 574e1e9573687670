import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { buildConfirmationDeniedResult } from '#main/lib/capabilities/denied-results.ts';
import { createApprovalHandler } from './approval.ts';
import { createSelfControl, t } from './test/self-control-window.ts';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

const preferences = 'nuvikwork.settings.preferences';
const keyboard = 'nuvikwork.settings.keyboard';

it('switches the theme at once, and opens a page only after the user has agreed', async () => {
  const { act, actForView, query, questions, opened, storage, confirmations } = createSelfControl();
  const changed = await actForView(preferences, 'update', { themeBrightness: 'dark' });
  expect(storage.get('theme')).toBe('"dark"');
  expect(changed.structuredContent).toMatchObject({
    title: 'General',
    action: {
      presentation: {
        changes: [{ field: 'themeBrightness', before: 'system', after: 'dark' }],
      },
    },
  });
  expect((await query(preferences)).data.preferences).toMatchObject({
    themeBrightness: { value: 'dark' },
  });
  expect(questions).toEqual([]);

  const opening = act(keyboard, 'open');
  await vi.waitFor(() =>
    expect(questions).toMatchObject([{ breadcrumb: ['Settings', 'Keyboard shortcuts'] }]),
  );
  expect(opened).toEqual([]);
  confirmations.navigation.answer(questions[0]!.requestId, true);
  expect(await opening).toMatchObject({
    ok: true,
    message: 'Keyboard settings page opened',
    deeplink: 'test://settings/keyboard',
  });
  expect(opened).toEqual([{ settingsTab: 'keyboard' }]);
});

it('does not ask again about a page that the user has just refused', async () => {
  const { act, questions, hidden, opened, confirmations } = createSelfControl();
  const refused = act(keyboard, 'open');
  const atTheSameTime = act(keyboard, 'open');
  await vi.waitFor(() => expect(questions).toHaveLength(1));
  confirmations.navigation.answer(questions[0]!.requestId, false);
  expect((await atTheSameTime).error?.message).toContain('suppressed');
  expect(await refused).toMatchObject({
    ok: false,
    error: { code: 'NOT_CONFIRMED', message: expect.stringContaining('was cancelled before') },
  });
  expect(hidden).toEqual([questions[0]!.requestId]);
  expect((await act(keyboard, 'open')).error?.message).toContain('suppressed for 60 seconds');
  expect(questions).toHaveLength(1);

  // Another page is another question, and so is this one after a while.
  const expired = act('nuvikwork.settings.about', 'open');
  await vi.waitFor(() => expect(questions).toHaveLength(2));
  await vi.advanceTimersByTimeAsync(60_000);
  expect((await expired).error?.message).toContain(
    'did not approve navigation to "Settings > About"',
  );
  void act(keyboard, 'open');
  await vi.waitFor(() => expect(questions).toHaveLength(3));
  expect(opened).toEqual([]);
});

it('calls a user who does not look, and shows the question to a page that was loaded meanwhile', async () => {
  const { act, questions, notified, confirmations } = createSelfControl();
  const opening = act(keyboard, 'open');
  await vi.waitFor(() => expect(notified).toEqual(['conversation']));
  confirmations.navigation.showAgain();
  expect(questions).toEqual([questions[0], questions[0]]);
  confirmations.navigation.answer(questions[0]!.requestId, true);
  expect((await opening).ok).toBe(true);
  confirmations.navigation.showAgain();
  expect(questions).toHaveLength(2);
});

it('changes nothing that needs consent until the user gives it', async () => {
  const { act, context, confirmations, questions, abort } = createSelfControl();
  const disabled: string[] = [];
  context.register({
    pattern: 'nuvikwork.settings.connector.custom.{name}',
    kind: 'settings',
    supportedActions: ['disable'],
    title: 'devizovev-connector.settings.title',
    description: 'devizovev-connector.settings.desc',
    owner: 'test',
    domain: 'settings',
    visibility: { agentVisible: true },
    docs: { examples: [] },
    runtime: {
      async handle({ pathParams: { name = '' }, requestContext, signal }) {
        const config = {
          command: 'node',
          args: ['server.js', '--key', 'secret'],
        };
        const request = { ...requestContext, action: 'disable', name, config } as const;
        const decision = await confirmations.requestMcpConfigConfirmation(request, signal);
        if (!decision.approved) return buildConfirmationDeniedResult(decision, 'disable', name);
        disabled.push(name);
        return { success: true };
      },
    },
  });
  const key = 'nuvikwork.settings.connector.custom.my.server';
  const expired = act(key, 'disable');
  await vi.waitFor(() => expect(questions).toHaveLength(1));
  expect(confirmations.actions.hasPending('conversation')).toBe(true);
  expect(questions).toMatchObject([{ details: [{ value: 'node server.js --key [redacted]' }] }]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect((await expired).error?.message).toContain(
    'did not approve disabling custom MCP server "my.server"',
  );

  const aborted = act(key, 'disable');
  await vi.waitFor(() => expect(questions).toHaveLength(2));
  abort();
  await aborted;
  expect(confirmations.actions.answer(questions[1]!.requestId, true)).toBe(false);
  expect(disabled).toEqual([]);
});

it('takes a remote answer only to a question that the remote client has shown, and in time', async () => {
  const { confirmations, questions } = createSelfControl();
  const { actions } = confirmations;
  const settled: string[] = [];
  actions.onSettled(({ status }) => settled.push(status));
  const ask = () =>
    confirmations.requestActionConfirmation({
      sourceChatId: 'task',
      subChatId: 'conversation',
      action: 'disable',
      subject: 'connector',
      name: 'Google',
    });
  const yes = { approved: true, reason: 'approved' };
  const first = ask();
  const [{ requestId }] = questions as [{ requestId: string }];
  expect(actions.resolveRemotePendingConfirmation(requestId, yes)).toBe(false);
  expect(actions.observeRemotely()).toMatchObject([{ requestId, name: 'Google' }]);
  expect(actions.resolveRemotePendingConfirmation(requestId, yes)).toBe(true);
  expect(await first).toEqual(yes);
  expect(actions.resolveRemotePendingConfirmation(requestId, yes)).toBe(false);

  const late = ask();
  const { expiresAt } = actions.observeRemotely()[0]!;
  vi.setSystemTime(expiresAt);
  expect(actions.resolveRemotePendingConfirmation(questions[1]!.requestId, yes)).toBe(false);
  expect(await late).toEqual({ approved: false, reason: 'timed_out' });
  expect(settled).toEqual(['approved', 'timed_out']);
});

it.each([
  { key: 'nuvikwork.nothing', action: 'open', code: 'UNKNOWN_KEY' },
  { key: keyboard, action: 'update', code: 'UNSUPPORTED_ACTION' },
  {
    key: preferences,
    action: 'update',
    params: { themeBrightness: 'pink' },
    code: 'INVALID_PARAMS',
  },
  { key: preferences, action: 'update', params: { language: 'xx' }, code: 'INVALID_PARAMS' },
  { key: preferences, action: 'update', params: {}, code: 'INVALID_PARAMS' },
  {
    key: 'nuvikwork.settings.system',
    action: 'update',
    params: { closeWindowAction: 'Minimize' },
    code: 'INVALID_PARAMS',
  },
])('refuses $action $params of $key with $code', async ({ key, action, params, code }) => {
  const { act, storage } = createSelfControl();
  expect(await act(key, action, params)).toMatchObject({ ok: false, error: { code } });
  expect(storage.size).toBe(0);
});

it('shows defaults without a window, and does not claim to have changed the theme', async () => {
  const { act, query, window, storage } = createSelfControl();
  storage.set('theme', '"dark"');
  window.isClosed = true;
  expect((await query(preferences)).data.preferences).toMatchObject({
    language: { value: 'en' },
    themeBrightness: { value: 'system' },
  });
  expect((await act(preferences, 'update', { key: 'themeBrightness', value: 'light' })).ok).toBe(
    false,
  );
});

it('asks in the conversation about every change that is neither harmless nor asks by itself', async () => {
  const { server, context } = createSelfControl();
  const names = new Map<string, string>();
  context.register({
    pattern: 'nuvikwork.x.{id}',
    kind: 'settings',
    supportedActions: ['query', 'install', 'disable'],
    title: 'devizovev-connector.settings.title',
    description: 'devizovev-connector.settings.desc',
    owner: 'test',
    domain: 'settings',
    visibility: { agentVisible: true },
    docs: { examples: [] },
    unaskedActions: ['disable'],
    isFollowUp: ({ isNext }) => isNext === true,
    findName: ({ id = '' }) => names.get(id),
    runtime: { handle: () => ({ success: true }) },
  });
  const titles: string[] = [];
  const approve = createApprovalHandler({ getServer: async () => server, t });
  const { signal } = new AbortController();
  const call = { subChatId: 'conversation', toolUseId: '1', signal, replaceInput: () => {} };
  const run = (key: string, action: string, params?: object) =>
    approve(
      { key, action, params },
      {
        ...call,
        async ask({ surfaceDetails: { title } }) {
          titles.push(title);
          return false;
        },
      },
    );
  expect(await run('nuvikwork.x.7', 'install')).toBe(false);
  names.set('8', 'Weekly report');
  expect(await run('nuvikwork.x.8', 'install')).toBe(false);
  expect(titles).toEqual(['Install “Settings: 7”?', 'Install “Settings: Weekly report”?']);
  expect(await run('nuvikwork.x.7', 'disable')).toBe(true);
  expect(await run('nuvikwork.x.7', 'install', { isNext: true })).toBe(true);
  expect(await run('nuvikwork.x.7', 'query')).toBe(true);
  expect(await run(preferences, 'update')).toBe(true);
  expect(await run('nuvikwork.x.7', 'remove')).toBe(true);
  expect(titles).toHaveLength(2);
});
