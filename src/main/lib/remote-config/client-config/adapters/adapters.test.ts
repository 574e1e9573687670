import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { PrepareContext } from '../adapter-registry.ts';
import { connectorsClientConfigAdapter } from './connectors.ts';
import { normalizeEnvVars } from './embedded-app-env.ts';
import {
  embeddedAppsClientConfigAdapter,
  onDynamicEmbeddedAppConfigChanged,
  resolveDefaultUserMenuUrl,
  userMenuEmbeddedAppId,
} from './embedded-apps.ts';
import { webSignOn } from './web-sign-on.ts';
import { imChannelClientConfigAdapter } from './im-channel.ts';
import { modelTextsClientConfigAdapter } from './model-texts.ts';
import {
  projectOrganizationProfileOverride,
  summarizeClientConfigProfileValidationIssues,
  withSourcePolicyDefaults,
} from './profile-projection.ts';
import { prepareHomepageRecommendedPromptsModule } from './recommended-prompts.ts';
import { sensitiveWordsClientConfigAdapter } from './sensitive-words.ts';

const context: PrepareContext = {
  payloadKind: 'module-config',
  generation: 1,
  edition: { tier: 'personal', deployment: 'saas' },
};

it.each([
  [
    connectorsClientConfigAdapter,
    { connectors: { 'access-policy': 1 } },
    'connectors access-policy schema is invalid',
  ],
  [
    connectorsClientConfigAdapter,
    { connectors: { 'access-policy': 1, 'builtin-policy': 1 } },
    'connectors builtin-policy schema is invalid',
  ],
  [imChannelClientConfigAdapter, { 'im-channel': {} }, 'im-channel schema is invalid'],
  [modelTextsClientConfigAdapter, { models: { texts: 1 } }, 'models slot invalid: texts'],
  [
    sensitiveWordsClientConfigAdapter,
    { 'sensitive-words': [] },
    'sensitive-words schema is invalid',
  ],
])(
  'refuses an invalid module, but only in a document of modules (%#)',
  (adapter, config, reason) => {
    expect(adapter.prepare(config, context)).toEqual({
      ok: false,
      reason: expect.stringContaining(reason),
    });
    expect(adapter.prepare(config, { ...context, payloadKind: 'profile-override' })).toEqual(
      adapter.prepare({}, context),
    );
  },
);

it('normalises words and built-in connectors', () => {
  const groups = [{ words: [' b ', '', 'a'] }, { words: ['b', 'c'] }];
  expect(
    sensitiveWordsClientConfigAdapter.prepare({ 'sensitive-words': { groups } }, context),
  ).toEqual({ ok: true, value: { words: ['b', 'a', 'c'] } });
  const policy = { 'builtin-policy': { items: [{ id: 'google' }] } };
  expect(connectorsClientConfigAdapter.prepare({ connectors: policy }, context).ok).toBe(true);
});

it('leaves out only the access rules that a later version understands', () => {
  const rules = [{ command: 'notes', publisher: 'us' }, { command: 'files' }];
  const connectors = { 'access-policy': { mode: 'rules', rules } };
  expect(connectorsClientConfigAdapter.prepare({ connectors }, context)).toMatchObject({
    value: { accessPolicy: { mode: 'rules', rules: [{ command: 'files' }] } },
  });
});

describe('recommended prompts', () => {
  it('takes the first three usable candidates of a batch and makes their ids unique', () => {
    const prompts = [
      { title: 'Only a title' },
      { id: 'x', prompt: ' One ', title: '1' },
      { id: 'x', text: 'Two' },
      'Three',
      'Four',
    ];
    const batches = [[], { data: { prompts } }];
    expect(prepareHomepageRecommendedPromptsModule({ batches }, 'en')).toMatchObject({
      value: {
        batches: [
          {
            batchId: 'recommended-prompts-en-1',
            items: [
              { id: 'x', displayPrompt: '1', actualPrompt: 'One', type: 'fallback' },
              { id: 'x-2', displayPrompt: 'Two' },
              { id: 'recommended-prompt-3' },
            ],
          },
        ],
      },
    });
  });

  it.each([
    [{ code: 'ok', data: ['a', 'b', 'c', 'd'] }, { value: { batches: { length: 2 } } }],
    [{ items: [] }, { value: { batches: [] } }],
    [
      { code: 'ok', data: { code: 'ok', data: ['a'] } },
      { reason: 'recommended-prompts schema is invalid' },
    ],
    [[' ', {}], { reason: 'recommended-prompts contains no usable items' }],
  ])('reads %j', (payload, expected) => {
    expect(prepareHomepageRecommendedPromptsModule(payload, 'en')).toMatchObject(expected);
  });
});

describe('embedded apps', () => {
  it('takes ten menu items, lets the navigation win, drops bad entries and announces only changes', () => {
    const url = 'https://apps.example/';
    const items = Array.from({ length: 11 }, (_, index) => ({
      id: `m${index}`,
      visible: true,
      url,
      openMode: 'embedded',
    }));
    const route = userMenuEmbeddedAppId('m0');
    const children = [
      { name: 'Wiki', embeddedApp: { route, web: { kind: 'online', url }, envVars: { TEAM: 5 } } },
      {
        name: 'Local file',
        embeddedApp: { route: 'file', web: { kind: 'online', url: 'file:///etc' } },
      },
    ];
    const config = {
      personalization: { userMenu: { items } },
      navigation: { items: [{ children }] },
    };
    const prepared = embeddedAppsClientConfigAdapter.prepare(config, context);
    const apps = prepared.ok ? prepared.value : null;
    expect(Object.keys(apps ?? {})).toHaveLength(10);
    expect(apps?.[route]).toMatchObject({ name: 'Wiki', envVars: { TEAM: '5' } });

    const changed = vi.fn<() => void>();
    onTestFinished(onDynamicEmbeddedAppConfigChanged(changed));
    for (const generation of [1, 2])
      embeddedAppsClientConfigAdapter.apply(structuredClone(apps), { ...context, generation });
    expect(changed).toHaveBeenCalledOnce();
  });

  it.each([
    ['[{"key":" A ","value":true},3,{"key":"B","value":{}}]', { A: 'true' }],
    [{ constructor: 'x', ['K'.repeat(200)]: 'x', LONG: 'x'.repeat(5000), OK: 'x' }, { OK: 'x' }],
    ['{', {}],
    [7, {}],
  ])('keeps only the usable variables (%#)', (raw, expected) => {
    expect(normalizeEnvVars(raw, 'wiki')).toEqual(expected);
  });

  it.each([
    ['helpDocs', {}, expect.stringMatching(/\/zh\/introduction$/)],
    ['helpDocs', { helpDocs: false }, undefined],
    ['helpDocs', { helpDocs: ' https://help.example ' }, 'https://help.example'],
    ['other', { other: 'https://help.example' }, undefined],
  ] as const)('resolves the menu item %s with the links %j', (id, links, expected) => {
    expect(resolveDefaultUserMenuUrl(id, 'zh-CN', links)).toEqual(expected);
  });
});

describe('the sites that users are signed in to', () => {
  const prepare = (module: object) => webSignOn.prepare({ 'web-sign-on': module }, context);
  const origin = 'https://office.example';

  it('reads the origins once each, and the sites with their domain', () => {
    const sites = [{ web_origin: origin, cookie_domain: 'office.example' }];
    expect(prepare({ allowed_origins: [origin, `${origin}:8443`, origin], sites })).toEqual({
      ok: true,
      value: {
        frameOrigins: [origin, `${origin}:8443`],
        sites: [{ webOrigin: origin, cookieDomain: 'office.example' }],
      },
    });
  });

  it.each([
    [{}, 'allowed_origins must be an array'],
    [{ allowed_origins: [origin, ` ${origin}`] }, 'untrimmed'],
    [{ allowed_origins: ['office'] }, 'invalid origin'],
    [{ allowed_origins: [`${origin}/`] }, 'non-canonical'],
    [{ allowed_origins: ['HTTPS://office.example'] }, 'non-canonical'],
    [{ allowed_origins: ['http://office.example'] }, 'non-canonical'],
    [{ allowed_origins: ['https://me@office.example'] }, 'non-canonical'],
    [{ allowed_origins: ['https://*.office.example'] }, 'non-canonical'],
    [
      { allowed_origins: [], sites: [{ web_origin: origin, cookie_domain: 'bank.example' }] },
      'another site',
    ],
    [{ allowed_origins: [], sites: [{ web_origin: origin, cookie_domain: 'example' }] }, 'cookie'],
  ])('refuses %j as a whole', (module, reason) => {
    expect(prepare(module)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
  });
});

describe('the profile projection', () => {
  it("gives the staff's settings to nobody else", () => {
    const override = {
      mobile: { visibility: { remoteGuideNotice: { visible: true } } },
      models: { policy: { catalog: { torvaneLiteSubtaskFallback: true } } },
    };
    const expected = (isStaff: boolean) => ({
      mobile: { visibility: { remoteGuideNotice: { visible: isStaff } } },
      models: { policy: { catalog: { torvaneLiteSubtaskFallback: isStaff } } },
      skills: { policy: { removeBuiltinFindSkills: isStaff } },
    });
    expect(projectOrganizationProfileOverride(override, 'org-harbour')).toEqual(expected(false));
    expect(projectOrganizationProfileOverride({}, 'torvane')).toMatchObject(expected(true));
  });

  it('puts defaults under the envelope and forced values over it', () => {
    const override = {
      auth: { policy: { runtimeInvalidation: 'own' } },
      imChannels: { policy: { presentFilesToChannel: false } },
    };
    const policy = {
      authRuntimeInvalidationStrategyId: 'forced',
      presentFilesToChannel: true,
      queueOriginalFileNames: true,
    };
    expect(
      withSourcePolicyDefaults({ version: 1, edition: 'any', override }, policy).override,
    ).toEqual({
      auth: { policy: { runtimeInvalidation: 'forced' } },
      imChannels: override.imChannels,
      agent: { policy: { queueOriginalFileNames: true } },
    });
  });

  it('names the invalid field, and checks the security policy only where it applies', () => {
    const summarize = (config: Record<string, unknown>, securityPolicyModuleEnabled = false) =>
      summarizeClientConfigProfileValidationIssues(config, { securityPolicyModuleEnabled });
    expect(summarize({ 'media-generation': { image: 1 } })).toMatch(/^media-generation\.image: /);
    expect(summarize({ 'security-policy': { approval: 1 } })).toBeUndefined();
    expect(summarize({ 'security-policy': { approval: 1 } }, true)).toMatch(
      /^security-policy\.approval: /,
    );
  });
});
