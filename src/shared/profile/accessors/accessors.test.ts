import { expect, test } from 'vitest';
import { AppProfileFacade } from '../app-profile.ts';
import { profileDefinition } from '../profile-definition.ts';
import type { ProfileRuntime } from '../runtime-schema.ts';

function withRuntime(runtime: ProfileRuntime): AppProfileFacade {
  const profile = new AppProfileFacade();
  profile.bootstrap({ ...profileDefinition, runtime });
  return profile;
}

test('texts come in the language of the reader, or the nearest one', () => {
  const { homepage, imageInput } = withRuntime({
    homepage: {
      text: {
        greetingDefault: 'Hello',
        greetingZhHans: '你好',
        welcomeWithProjectZhCN: '项目',
        welcomeEn: 'Old',
      },
    },
    imageInput: { text: { tooLargeTitleZhCN: '太大', tooLargeTitleEn: 'Too large' } },
  });
  expect(['zh-CN', 'zh_TW', 'fr'].map((language) => homepage.greeting(language))).toEqual([
    '你好',
    'Hello',
    'Hello',
  ]);
  expect(homepage.welcome('withProject', 'zh_TW')).toBe('项目');
  expect(homepage.welcome('withProject', 'fr')).toBe('项目');
  expect(homepage.welcome('withoutProject', 'fr')).toBeUndefined();
  expect(['zh-MO', 'zh-TW', 'ja'].map((tag) => imageInput.resolveTooLarge(tag).title)).toEqual([
    '太大',
    undefined,
    'Too large',
  ]);
});

test('configured links are used only if they are web URLs', () => {
  const usage = (url: string, policy: object) =>
    withRuntime({ usage: { sources: { url }, policy } }).creditUsage.resolve();
  const page = 'https://credits.example/';
  expect(usage(page, { mode: 'embedded', embeddedSize: { width: 1, height: 2 } })).toEqual({
    mode: 'embedded',
    url: page,
    embeddedSize: { width: 1, height: 2 },
  });
  expect(usage('javascript:alert(1)', { mode: 'redirect' })).toEqual({ mode: 'default' });

  const { userMenu } = withRuntime({
    userMenu: { links: { help: page, about: false, docs: 'file:///etc/passwd' } },
  });
  expect(['help', 'about', 'docs', 'other'].map((key) => userMenu.link(key))).toEqual([
    page,
    false,
    undefined,
    undefined,
  ]);

  const shortage = (actionUrl: string) =>
    withRuntime({
      creditShortage: {
        visibility: { card: { visible: true }, action: { visible: true } },
        text: { titleEn: 'Empty', descriptionEn: 'Ask', actionNameEn: 'Top up' },
        sources: { actionUrl },
      },
    }).creditShortage.resolve('en')?.action;
  expect(shortage(page)).toEqual({ name: 'Top up', url: page });
  expect(shortage('http://credits.example')).toBeUndefined();
});

test('hiding an entry disables its feature only if the feature has no setting', () => {
  const hidden = { sidebar: { visibility: { pages: { visible: false } } } };
  expect(withRuntime(hidden).pages.isEnabled()).toBe(false);
  expect(withRuntime({ ...hidden, pages: { policy: { enabled: true } } }).pages.isEnabled()).toBe(
    true,
  );
});

test('only the configured protection fields count as managed', () => {
  const managed = (globalProtection: object) =>
    withRuntime({ agent: { policy: { globalProtection } } }).agent.managedGlobalProtectionFields();
  expect(managed({})).toEqual([]);
  expect(managed({ sensitiveDataDetection: false, bulkDeleteThreshold: 1 })).toEqual([
    'sensitiveDataDetection',
    'bulkDeleteThreshold',
  ]);
  expect(
    managed({ sensitiveDataDetection: { defaultAction: '', rules: [{ name: 'a' }] } }),
  ).toEqual(['sensitiveDataRules']);
});

test('a rule document replaces the built-in one of its mode only', () => {
  const off = { enabled: false };
  const { agent } = withRuntime({
    agent: { policy: { securityPolicy: { modes: { fullAccess: off } } } },
  });
  expect(agent.securityPolicy().full_access).toEqual(off);
  expect(agent.securityPolicy().request_approval.rules).toContain('id = "dangerous-command"');
});
