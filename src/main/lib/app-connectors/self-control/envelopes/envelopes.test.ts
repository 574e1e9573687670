import { expect, it } from 'vitest';
import type {
  CapabilityDescriptor,
  CapabilityNavigation,
  CapabilityResult,
} from '#main/lib/capabilities/capability.ts';
import { buildNavigationBreadcrumb } from '../navigation/breadcrumb.ts';
import { CapabilityDeeplinks, type SystemViewOverride } from '../navigation/deep-links.ts';
import { createCustomRenderers } from '../result-view/custom-renderers.ts';
import { t } from '../test/self-control-window.ts';
import { Envelopes } from './envelopes.ts';
import {
  buildOperationMeta,
  buildUpdatePresentationChanges,
  getActionObjectTitle,
} from './presentation.ts';

const descriptor = {
  pattern: 'nuvikwork.settings.keyboard',
  supportedActions: ['query'],
  title: 'devizovev-connector.settings.title',
  navigation: { type: 'settings_tab', deeplink: 'dovri-work://settings/keyboard' },
} as const as unknown as CapabilityDescriptor;

it('prefers the deep link of the result, and never leaves a failure without a text', () => {
  const envelopes = new Envelopes(new CapabilityDeeplinks({ scheme: 'test' }));
  const common = { key: descriptor.pattern, descriptor, language: 'en' };
  const own = { success: true, deeplink: 'test://own' };
  const shown = { ...common, actionType: 'open', locale: 'en', theme: 'dark' } as const;
  expect(envelopes.buildQueryEnvelope({ ...common, result: own }).deeplink).toBe('test://own');
  expect(envelopes.buildActionEnvelope({ ...shown, result: own }).deeplink).toBe('test://own');
  const result = { success: true };
  expect(envelopes.buildQueryEnvelope({ ...common, result }).deeplink).toBe(
    'test://settings/keyboard',
  );
  expect(envelopes.buildActionEnvelope({ ...shown, result })).not.toHaveProperty('deeplink');
  expect(
    envelopes.buildActionResultEnvelope({
      ...common,
      actionType: 'query',
      result: { success: false, error: '', message: 'Not shown' },
    }),
  ).toEqual({
    ok: false,
    key: descriptor.pattern,
    deeplink: 'test://settings/keyboard',
    error: { code: 'OPERATION_FAILED', message: 'Something went wrong' },
  });
});

it('shows in the conversation how an action has failed, and the code that the user has to scan', () => {
  const envelopes = new Envelopes(new CapabilityDeeplinks({ scheme: 'test' }));
  const show = (result: CapabilityResult) =>
    envelopes.buildActionEnvelope({
      key: 'nuvikwork.channels.weixin',
      actionType: 'enable',
      result,
      language: 'en',
      locale: 'en',
      theme: 'dark',
    }).action?.presentation;
  expect(show({ success: false, error: 'The service is down' })?.summary).toBe(
    'The service is down',
  );
  const qrCode = 'data:image/png;base64,AAAA';
  expect(show({ success: true, data: { qrcodeImg: qrCode } })?.qrCode).toBe(qrCode);
});

it('names the object of an action, and reports only well-formed changes', () => {
  const title = (key: string, data?: unknown) =>
    getActionObjectTitle(key, { success: true, data }, descriptor, t);
  expect(title('nuvikwork.settings.connector.market', {})).toBe('Settings');
  expect(title('nuvikwork.settings.connector.builtin.lark')).toBe('lark');
  expect(title('nuvikwork.settings.connector.builtin.lark', { name: ' ', title: ' Feishu ' })).toBe(
    'Feishu',
  );
  expect(title('nuvikwork.settings.connector.builtin.lark', [{ name: 'x' }])).toBe('lark');
  expect(buildOperationMeta('execute', { operation: '  ' }, t)).toBeUndefined();
  expect(buildOperationMeta('add', { name: ' Ann ' }, t)).toMatchObject([
    { key: 'name', value: 'Ann' },
  ]);
  const changedFields = [
    { field: 'a', before: null },
    { field: '' },
    'b',
    { field: 'c', after: 1, label: 2 },
  ];
  expect(buildUpdatePresentationChanges({ changedFields })).toEqual([
    { field: 'a', before: null },
    { field: 'c', after: 1 },
  ]);
});

it.each<[key: string, navigation: CapabilityNavigation | undefined, link: string | undefined]>([
  ['nuvikwork.settings', { type: 'settings_tab' }, 'settings'],
  ['nuvikwork.settings.a..50%', { type: 'settings_tab' }, 'settings/a/50%25'],
  ['nuvikwork.else', { type: 'settings_tab', settingsTab: '' }, 'settings/preferences'],
  ['nuvikwork.x', { type: 'main_view', mainView: 'connectors', deeplink: 'a://b' }, 'connectors'],
  ['nuvikwork.x', { type: 'main_view', mainView: 'skills' }, 'skills'],
  ['nuvikwork.x', { type: 'none', deeplink: 'a://b' }, undefined],
  ['nuvikwork.feedback', { type: 'dialog' }, 'feedback'],
  ['nuvikwork.skills.a.b', undefined, 'skills'],
  ['nuvikwork.unknown.a', undefined, undefined],
  ['replaced', { type: 'main_view', mainView: 'skills' }, 'embedded-app/own-skills'],
  ['hidden', { type: 'main_view', mainView: 'skills' }, undefined],
])('links %s in %o to %s', (key, navigation, link) => {
  const overrides: Record<string, SystemViewOverride> = {
    replaced: { type: 'embedded-app', embeddedAppId: 'own-skills' },
    hidden: { type: 'unavailable' },
  };
  const deeplinks = new CapabilityDeeplinks({
    scheme: 'test',
    resolveSystemViewOverride: (wanted) => overrides[wanted],
  });
  expect(deeplinks.resolveDeeplinkForKey(key, navigation)).toBe(link && `test://${link}`);
});

it('refuses a breadcrumb with a missing part', () => {
  const build = (breadcrumb: unknown, pathParams = {}) =>
    buildNavigationBreadcrumb(
      { pattern: 'p', navigation: { type: 'main_view', breadcrumb } as CapabilityNavigation },
      pathParams,
      t,
    );
  expect(build([{ type: 'param', name: 'id' }], { id: ' 7 ' })).toEqual({
    success: true,
    breadcrumb: ['7'],
  });
  expect(build([{ type: 'param', name: 'id' }], { id: ' ' })).toMatchObject({
    error: 'Navigation breadcrumb param "id" is missing for key pattern "p".',
  });
  expect(build([{ type: 'i18n', key: 'no.text' }])).toMatchObject({
    error: 'Navigation breadcrumb i18n key is not translated: no.text',
  });
  expect(build(undefined)).toMatchObject({ success: false });
});

it('renders with the first custom renderer that matches and works', () => {
  const { registerCustomRenderer, renderCustomContent } = createCustomRenderers();
  expect(renderCustomContent({})).toBeNull();
  registerCustomRenderer({ match: () => true });
  registerCustomRenderer(null);
  registerCustomRenderer({
    match() {
      throw new Error('Broken');
    },
    render: () => 'never',
  });
  registerCustomRenderer({ match: () => true, render: () => '' });
  registerCustomRenderer({ match: () => true, render: () => 'later' });
  expect(renderCustomContent({})).toBe('');
});
