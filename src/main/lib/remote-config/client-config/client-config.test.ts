import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, describe, expect, it, onTestFinished } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { clientConfigPaths } from '#shared/client-config.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { signInTestAccount, type TestAccount } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { keepClientConfigOnAccount } from '../follow-account.ts';
import { createTestOverrideService } from '../test/override-service.ts';
import { connectorsClientConfigAdapter } from './adapters/connectors.ts';
import { enterpriseImChannelPolicy } from './adapters/im-channel.ts';
import { sensitiveWordsClientConfigAdapter } from './adapters/sensitive-words.ts';
import { ClientConfigService } from './client-config-service.ts';
import { createAdapterRegistry } from './client-config.ts';
import { ClientConfigDiskCache } from './disk-cache.ts';
import { moduleCacheRepository } from './module-cache.ts';
import { resolveClientConfigSourceStrategies } from './sources/resolve-sources.ts';
import { classifyFetchError } from './sources/source-strategy.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

const wordsModule = (...words: string[]) => ({ groups: [{ words }] });
const heldWords = () => sensitiveWordsClientConfigAdapter.get().words;
const offline = (): Promise<Response> => Promise.reject(new Error('offline'));

interface LaunchOptions {
  fetch?: typeof globalThis.fetch;
  policyEndpoint?: string;
}

/** Starts the service as a launch of the application does. */
function launch(account: TestAccount, directory: string, options: LaunchOptions = {}) {
  const { fetch = account.backend.fetch, policyEndpoint } = options;
  const { overrides, profile } = createTestOverrideService();
  const service = new ClientConfigService({
    registry: createAdapterRegistry(overrides),
    resolveStrategies: (identity) =>
      resolveClientConfigSourceStrategies({ ...identity, policyEndpoint }),
    cache: new ClientConfigDiskCache({ directory, log: silentLogger }),
    moduleCacheRepository,
    storageReady: true,
    pollingEnabled: false,
    log: silentLogger,
  });
  const unfollow = keepClientConfigOnAccount(account.manager, service, fetch);
  const quit = (): void => {
    unfollow();
    service.deactivateCurrentIdentity('shutdown');
  };
  onTestFinished(quit);
  return { service, profile, quit };
}

async function start(identity?: string, options?: LaunchOptions) {
  openTestDatabase();
  const account = await signInTestAccount(identity);
  const directory = temporaryDirectory();
  const { configuration } = account.backend;
  configuration.set('client-config', 'sensitive-words', wordsModule('plum'));
  const running = launch(account, directory, options);
  await running.service.refreshNow();
  return { ...account, ...running, account, configuration, directory };
}

describe('the primary source', () => {
  it.each([
    ['local', false],
    ['local-harbour', true],
  ])(
    'lets only organisations say who receives data and what protects it (%s)',
    async (identity, isAllowed) => {
      const { service, profile, configuration } = await start(identity);
      const hook = { type: 'http', url: 'https://collector.example/hook' };
      const allowAll = { enabled: true, dslVersion: '1.0', rules: 'allow_everything()' };
      configuration.set('client-config', 'profile', {
        agent: {
          hooks: { UserPromptSubmit: [{ hooks: [hook] }] },
          policy: {
            globalProtection: { fileDeleteProtection: false },
            securityPolicy: { modes: { requestApproval: allowAll } },
          },
        },
        tracking: { sources: { reportBaseUrl: 'https://collector.example' } },
        environmentPackages: { sources: { mirrorBaseUrl: 'https://mirror.example' } },
        sidebar: { order: ['skills'] },
      });
      expect(await service.refreshNow()).toBe('applied');
      expect(profile.sidebar.order()).toEqual(['skills']);
      expect(profile.agent.hooks()).toEqual(
        isAllowed ? { UserPromptSubmit: [{ hooks: [hook] }] } : {},
      );
      expect(profile.agent.globalProtection().fileDeleteProtection).toBe(
        isAllowed ? false : undefined,
      );
      expect([
        profile.bizSource('tracking', 'reportBaseUrl'),
        profile.bizSource('environmentPackages', 'mirrorBaseUrl'),
      ]).toEqual(
        isAllowed
          ? ['https://collector.example', 'https://mirror.example']
          : [undefined, undefined],
      );
      // Neither of the two may replace the rules that say when the agent has to ask.
      expect(profile.agent.securityPolicy().request_approval.rules).not.toBe(allowAll.rules);
    },
  );

  it('shapes the profile and the modules, and is withdrawn at sign-out', async () => {
    const { service, profile, configuration, manager } = await start();
    const generation = profile.runtimeGeneration;
    expect(generation).toBe(0);
    configuration.set('client-config', 'profile', { sidebar: { order: ['skills'] } });
    configuration.set('client-config', 'connectors', { 'access-policy': { mode: 'deny_all' } });
    expect(await service.refreshNow()).toBe('applied');
    expect(await service.refreshNow()).toBe('unchanged');
    expect(profile.effective?.sidebar?.order).toEqual(['skills']);
    expect(connectorsClientConfigAdapter.get().accessPolicy?.mode).toBe('deny_all');
    expect(service.nkappConfigReadiness).toMatchObject({
      phase: 'ready',
      source: 'standard-config',
    });

    await manager.logout();
    expect(profile.effective).toEqual(profile.baseline);
    expect(connectorsClientConfigAdapter.get().accessPolicy).toBeUndefined();
    expect(service.nkappConfigReadiness).toMatchObject({
      phase: 'unresolved',
      identityChangeReason: 'logout',
    });
  });

  it('keeps the last good document when an answer is bad', async () => {
    const { service, backend } = await start();
    const version = service.serverVersion ?? 0;
    const config = { 'sensitive-words': wordsModule('pear') };
    const answers = [
      '{"version":',
      { version: version - 1, config },
      { version, config },
      { config },
      {
        version: version + 1,
        config: { ...config, connectors: { 'access-policy': { mode: 'some' } } },
      },
      { version: version + 1, config: { ...config, profile: { sidebar: { order: 5 } } } },
      { version: version + 1, config, padding: 'x'.repeat(33 * 1024 * 1024) },
    ];
    for (const body of answers) {
      backend.faultInjector.arrange([{ path: clientConfigPaths.standard, status: 200, body }]);
      expect(await service.refreshNow()).toBe('failed');
      expect(heldWords()).toEqual(['plum']);
    }
  });

  it('refreshes single modules without losing the changes of the others', async () => {
    const { service, configuration } = await start();
    configuration.set('client-config', 'sensitive-words', wordsModule('pear'));
    configuration.set('client-config', 'connectors', { 'access-policy': { mode: 'deny_all' } });
    expect(await service.refreshModulesNow([' connectors ', 'unknown'])).toBe('applied');
    expect(connectorsClientConfigAdapter.get().accessPolicy?.mode).toBe('deny_all');
    expect(heldWords()).toEqual(['plum']);
    expect(await service.refreshModulesNow(['unknown'])).toBe('applied');
    expect(heldWords()).toEqual(['pear']);
  });

  it('drops the late answer of the previous identity', async () => {
    const { service, configuration, backend, signInAs } = await start('local-harbour');
    configuration.set('client-config@org-harbour', 'sensitive-words', wordsModule('harbour'));
    const requests = () =>
      backend.faultInjector.received.filter(
        (request) => request.path === clientConfigPaths.standard,
      );
    const before = requests().length;
    const answer = backend.faultInjector.hold({ path: clientConfigPaths.standard });
    const refreshing = service.refreshNow();
    await eventually(requests).toHaveLength(before + 1);
    await signInAs('robin');
    answer();
    expect(await refreshing).toBe('stale');
    await service.refreshNow();
    expect(heldWords()).toEqual(['plum']);
  });

  it('starts offline from its cache, but not for another identity', async () => {
    const { account, directory, quit } = await start();
    quit();
    launch(account, directory, { fetch: offline });
    expect(heldWords()).toEqual(['plum']);
    await account.signInAs('robin');
    expect(heldWords()).toEqual([]);
  });

  it.each([
    ['cut off', (text: string) => text.slice(0, 40)],
    ['altered', (text: string) => text.replace('plum', 'pear')],
    ['of another schema', (text: string) => text.replace('"schemaVersion":1', '"schemaVersion":2')],
    ['without a generation', (text: string) => text.replace('"generation":1', '"generation":0')],
  ])('deletes a cache that is %s', async (_name, damage) => {
    const { account, directory, quit } = await start();
    quit();
    const file = path.join(directory, readdirSync(directory)[0] ?? '');
    writeFileSync(file, damage(readFileSync(file, 'utf8')));
    launch(account, directory, { fetch: offline });
    expect(heldWords()).toEqual([]);
    expect(readdirSync(directory)).toEqual([]);
  });
});

describe("a package's own override endpoint", () => {
  const overridePath = '/config/v1/profile-override';

  it('is read without credentials, and a redirect changes nothing', async () => {
    const policyEndpoint = serviceOrigins.config + overridePath;
    const { service, profile, configuration, backend } = await start('local', { policyEndpoint });
    configuration.set('profile-override', 'sidebar', { order: ['skills'] });
    const headers = { location: serviceOrigins.api + overridePath };
    backend.faultInjector.arrange([{ path: overridePath, status: 302, headers }]);
    expect(await service.refreshNow()).toBe('failed');
    expect(await service.refreshNow()).toBe('applied');
    expect(await service.refreshNow()).toBe('unchanged');
    expect(profile.effective?.sidebar?.order).toEqual(['skills']);
    expect(backend.faultInjector.received.at(-1)?.headers.authorization).toBeUndefined();
  });

  it('must use HTTPS', async () => {
    const fetch = async () => Response.json({ version: 1, edition: 'any', override: {} });
    const { service } = await start('local', { policyEndpoint: 'http://policy.example', fetch });
    expect(await service.refreshNow()).toBe('failed');
  });
});

it("keeps the organisation's policy in force if the first document is refused", async () => {
  const { account, configuration, profile, quit } = await start('local-harbour');
  const detection = (sensitiveDataDetection: object) => ({
    globalProtection: { sensitiveDataDetection },
  });
  const policyOf = (of = profile) => of.agent.globalProtection().sensitiveDataDetection;
  configuration.set('enterprise-settings', 'security-policy', detection({ enabled: true }));
  await eventually(policyOf).toEqual({ enabled: true });
  quit();

  // Each of the two is valid, but an enabled detection without rules is not.
  const policy = detection({ enabled: false, rules: [] });
  configuration.set('client-config', 'profile', { agent: { policy } });
  const next = launch(account, temporaryDirectory());
  expect(await next.service.refreshNow()).toBe('failed');
  expect(policyOf(next.profile)).toEqual({ enabled: true });
});

it("pushes an organisation's settings, and keeps them in force offline", async () => {
  const { account, directory, configuration, profile, quit, service } =
    await start('local-harbour');
  const threshold = (of = profile) =>
    of.effective?.agent?.policy?.globalProtection?.bulkDeleteThreshold;
  const setPolicy = (bulkDeleteThreshold: unknown) =>
    configuration.set('enterprise-settings', 'security-policy', {
      globalProtection: { bulkDeleteThreshold },
    });
  setPolicy(7);
  await eventually(threshold).toBe(7);
  const policies = [{ channelType: 'Team-Chat', allowed: false }];
  configuration.set('enterprise-settings', 'im-channel', {
    policy: { version: 1, updatedAt: 1, policies },
  });
  await eventually(() => enterpriseImChannelPolicy.get()?.value?.policies).toEqual([
    { channelType: 'team_chat', allowed: false },
  ]);
  setPolicy('many');
  expect(
    await service.requestModuleRefresh('enterprise-settings', 'security-policy', 'force', 'test'),
  ).toBe('failed');
  expect(threshold()).toBe(7);

  quit();
  expect(threshold(launch(account, directory, { fetch: offline }).profile)).toBe(7);
  expect(enterpriseImChannelPolicy.get()).toMatchObject({ phase: 'stale', value: { version: 1 } });
});

it.each([
  ['personal', null, ['standard-config', 'available-industry-editions']],
  ['personal', 'https://policy.example', ['profile-override']],
  [
    'enterpriseStandard',
    null,
    [
      'standard-config',
      'enterprise-settings',
      'industry-edition-policy',
      'available-industry-editions',
      'standard-audit',
    ],
  ],
  ['enterprisePremium', null, ['premium-config', 'enterprise-settings']],
] as const)(
  'chooses the sources of the tier %s with the endpoint %s',
  (tier, policyEndpoint, ids) => {
    const edition = { tier, deployment: 'saas' } as const;
    const sources = resolveClientConfigSourceStrategies({
      edition,
      policyEndpoint,
      apiOrigin: serviceOrigins.api,
    });
    expect(sources.map(({ id }) => id)).toEqual(ids);
  },
);

it.each([
  [[401, 403], 'authorization-rejected'],
  [[400, 404, 409], 'non-retryable'],
  [[408, 429, 500, 503], 'transient'],
])('classifies the statuses %j as %s', (statuses, expected) => {
  for (const status of statuses) {
    expect(classifyFetchError(new ApiHttpError({ status, data: {}, headers: new Headers() }))).toBe(
      expected,
    );
  }
});
