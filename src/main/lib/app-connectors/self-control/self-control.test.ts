import { expect, it } from 'vitest';
import type { ConfirmationPresentation } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { createApprovalHandler } from './approval.ts';
import { registerVoiceInputCapability } from './settings/voice-input.ts';
import { createSelfControl, t } from './test/self-control-window.ts';

const preferences = 'nuvikwork.settings.preferences';
const keyboard = 'nuvikwork.settings.keyboard';

it('switches the theme and opens pages', async () => {
  const { act, actForView, query, opened, storage } = createSelfControl();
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
  expect(await act(keyboard, 'open')).toMatchObject({
    ok: true,
    message: 'Keyboard settings page opened',
    deeplink: 'test://settings/keyboard',
  });
  expect(opened).toEqual([{ settingsTab: 'keyboard' }]);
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

it('asks in the conversation about every change that is not harmless', async () => {
  const { server, context } = createSelfControl();
  context.register({
    pattern: 'nuvikwork.x.{id}',
    kind: 'settings',
    supportedActions: ['query', 'install', 'enable', 'disable'],
    title: 'devizovev-connector.settings.title',
    description: 'devizovev-connector.settings.desc',
    owner: 'test',
    domain: 'settings',
    visibility: { agentVisible: true },
    docs: { examples: [] },
    unaskedActions: ['disable'],
    isUnasked: ({ isNext }) => isNext === true,
    describeChange: ({ pathParams: { id }, action }) => {
      if (id === '9') throw new Error('Not found');
      return action === 'enable' ? { name: 'Notes', subject: 'node x', params: { seen: 1 } } : {};
    },
    runtime: { handle: () => ({ success: true }) },
  });
  registerVoiceInputCapability(context, {
    getVoiceInputSnapshot: () => ({ enabled: true }),
    updateVoiceInputSetting: async () => {},
  });
  const asked: ConfirmationPresentation['surfaceDetails'][] = [];
  const answerable: unknown[] = [];
  const inputs: unknown[] = [];
  const approve = createApprovalHandler({ getServer: async () => server, t });
  const run = (key: string, action: string, params?: object) =>
    approve(
      { key, action, params },
      {
        subChatId: 'conversation',
        toolUseId: '1',
        signal: new AbortController().signal,
        replaceInput: (input) => inputs.push(input),
        async ask({ surfaceDetails, isAnswerableInChat }) {
          answerable.push(isAnswerableInChat);
          asked.push(surfaceDetails);
          return false;
        },
      },
    );
  for (const [key, action, params] of [
    ['nuvikwork.x.7', 'install', { from: 'a' }],
    ['nuvikwork.x.7', 'enable'],
    ['nuvikwork.settings.voice_input', 'update', { enabled: false }],
    ['nuvikwork.settings.voice_input', 'open'],
    [keyboard, 'open'],
    // The user might not be able to read the next question.
    [preferences, 'update', { language: 'zh' }],
  ] as const) {
    expect(await run(key, action, params)).toBe(false);
  }
  expect(asked).toMatchObject([
    {
      title: 'Install “Settings: 7”?',
      subject: 'install nuvikwork.x.7\n{\n  "from": "a"\n}',
    },
    { title: 'Switch on “Settings: Notes”?', subject: 'node x' },
    { title: 'Change “Voice input”?', subject: 'enabled: true → false' },
    { title: 'Open “Settings › Voice input”?' },
    { title: 'Open “Settings › Keyboard shortcuts”?' },
    { title: 'Change “General”?' },
  ]);
  // Only the pages may be opened from a phone or a chat app.
  expect(answerable).toEqual([false, false, false, true, true, false]);
  expect(inputs).toEqual([{ key: 'nuvikwork.x.7', action: 'enable', params: { seen: 1 } }]);

  await expect(run('nuvikwork.x.9', 'install')).rejects.toThrow('Not found');
  for (const [key, action, params] of [
    ['nuvikwork.x.7', 'disable'],
    ['nuvikwork.x.7', 'install', { isNext: true }],
    ['nuvikwork.x.7', 'query'],
    [preferences, 'update'],
    ['nuvikwork.x.7', 'remove'],
  ] as const) {
    expect(await run(key, action, params)).toBe(true);
  }
  expect(asked).toHaveLength(6);
});
