import { describe, expect, it, onTestFinished, vi } from 'vitest';
import * as catalogue from '#main/lib/config/gates/catalogue.ts';
import {
  addGateFeature,
  getGateRegistry,
  setLocalGateOverrideSource,
} from '#main/lib/config/gates/gate-registry.ts';
import { defineGate, type Gate } from '#main/lib/config/gates/gate.ts';
import { pluginMarketSourceGate } from '#main/lib/config/gates/plugin-market-source.ts';
import { exactlyTrue } from '#main/lib/config/gates/value-rules.ts';
import { getHistoryReadLimitBytes } from '#main/lib/data/messages/history-window.ts';
import { type FeatureFlag, readFeatureFlag } from '#shared/feature-flags.ts';
import { silentLogger } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { signInTestAccount, type TestAccount } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { keepGatesOnAccount } from './follow-account.ts';
import { registerHistoryDisplayLimitFeature } from './gates/history-display-limit.ts';
import { ImChannelPolicyFeed } from './gates/im-channel-policy.ts';
import {
  isPagesDirectoryPublishEnabled,
  registerPersistedRolloutFeatures,
} from './gates/persisted-rollouts.ts';
import { exposeFeatureFlag, getFeatureFlags, onFeatureFlagsChanged } from './page-flags.ts';
import { ConfigService } from './service/config-service.ts';
import { resolveConfigServiceParams } from './service/service-params.ts';
import { createValueCache } from './service/value-cache.ts';

const valuesPath = '/config/v1/values';
const params = { baseUrl: serviceOrigins.config };
const mebibyte = 1024 * 1024;

async function start(identity?: string) {
  openTestDatabase();
  const account = await signInTestAccount(identity);
  let isOffline = false;
  const service = new ConfigService({
    accounts: account.manager,
    registry: getGateRegistry(),
    resolveParams: () => params,
    resolveConfigServiceClientVersion: () => '1.0.0',
    fetch: (input, init) =>
      isOffline ? Promise.reject(new Error('offline')) : account.backend.fetch(input, init),
    cache: createValueCache(silentLogger),
    log: silentLogger,
  });
  onTestFinished(() => service.stopConfigService('test'));
  onTestFinished(keepGatesOnAccount(account.manager, service, () => () => {}));
  await eventually(() => service.ready.isReady).toBe(true);
  return {
    ...account,
    service,
    deliver: async (key: string, value: unknown, namespace = 'feature') => {
      account.backend.configuration.set(namespace, key, value);
      expect(await service.refreshConfigService()).toEqual({ status: 'success' });
    },
    restartOffline: async () => {
      isOffline = true;
      await service.restartConfigService();
    },
  };
}

function countFetches({ backend }: TestAccount): number {
  return backend.faultInjector.received.filter(({ path }) => path === valuesPath).length;
}

describe('gates', () => {
  it('reach the pages through the switch that a feature declares', async () => {
    const { deliver } = await start();
    const gate = defineGate({ key: 'export.enabled', defaultValue: false, rule: exactlyTrue });
    const flag: FeatureFlag = { name: 'exportEnabled', defaultValue: false };
    const sent: unknown[] = [];
    const disposals = [onFeatureFlagsChanged((changed) => void sent.push(changed))];
    disposals.push(exposeFeatureFlag(flag, gate));
    expect(readFeatureFlag(getFeatureFlags(), flag)).toBe(false);
    await deliver('export.enabled', true);
    expect(readFeatureFlag(getFeatureFlags(), flag)).toBe(true);
    expect(sent).toEqual([{ exportEnabled: true }]);
    for (const dispose of disposals) dispose();
    expect(readFeatureFlag(getFeatureFlags(), flag)).toBe(false);
  });

  it('follow a pushed change, also if they are declared late or in a new namespace', async () => {
    const { backend } = await start();
    backend.configuration.setGate('debug-tab', { enabled: true });
    await eventually(catalogue.debugTabGate.get).toBe(true);
    backend.configuration.setGate('debug-tab');
    await eventually(catalogue.debugTabGate.get).toBe(false);

    backend.configuration.set('late', 'thing', true);
    const late = defineGate({
      namespace: 'late',
      key: 'thing',
      defaultValue: false,
      rule: exactlyTrue,
    });
    expect(late.get()).toBe(false);
    await eventually(late.get).toBe(true);
  });

  it('map each value by their rule', async () => {
    const { deliver } = await start();
    const local = { mode: 'local', fallbackToLocalOnServerError: true };
    const cases: [Pick<Gate<unknown>, 'get'>, string, [unknown, unknown][]][] = [
      [
        catalogue.artifactSpaceGate,
        'artifact-space.enabled',
        [
          [false, false],
          [null, true],
          ['true', false],
        ],
      ],
      [
        catalogue.loadingGameGate,
        'loading-game',
        [
          ['{"enabled":true}', true],
          ['{', false],
          [true, false],
        ],
      ],
      [
        catalogue.pageMentionGate,
        'page-mention',
        [
          ['{', false],
          [null, true],
        ],
      ],
      [
        catalogue.halvoMigrationGate,
        'migration-source.halvo',
        [
          [true, true],
          [{ enabled: 'yes' }, false],
        ],
      ],
      [
        catalogue.allowByokGate,
        'allowBYOK',
        [
          [0, false],
          [1, true],
          [false, false],
        ],
      ],
      [
        catalogue.featureAnnouncementDisabledGate,
        'feature-announcement.disabled',
        [
          [true, true],
          [null, false],
        ],
      ],
      [
        pluginMarketSourceGate,
        'plugin-market.source',
        [
          ['{"mode":"local"}', local],
          [{ mode: 'other' }, local],
        ],
      ],
    ];
    for (const [gate, key, steps] of cases) {
      for (const [value, expected] of steps) {
        await deliver(key, value);
        expect({ key, value, state: gate.get() }).toEqual({ key, value, state: expected });
      }
    }
  });

  it.each([
    ['malformed', { status: 200, body: '{"namespaces":' }],
    ['of another shape', { status: 200, body: { namespaces: [] } }],
    ['too large', { status: 200, body: { namespaces: {}, padding: 'x'.repeat(5 * mebibyte) } }],
    ['an error', { status: 500 }],
  ])(
    'keep their value if the answer is %s, unless they are meant to fall back',
    async (_name, fault) => {
      const { backend, deliver, service } = await start();
      await deliver('proactive-work', { enabled: true });
      const states: boolean[] = [];
      onTestFinished(catalogue.mcpToolRegistryDedupGate.onChange((state) => states.push(state)));
      const changed = vi.fn<() => void>();
      onTestFinished(catalogue.proactiveWorkGate.onChange(changed));

      backend.faultInjector.arrange([{ path: valuesPath, ...fault }]);
      await service.refreshConfigService();
      await service.refreshConfigService();
      expect(states).toEqual([false, true]);
      expect(changed).not.toHaveBeenCalled();
      expect(catalogue.isProactiveWorkEnabled()).toBe(true);
    },
  );

  it('never take the late answer of the previous identity', async () => {
    const account = await start('local-harbour');
    const { backend, service, signInAs } = account;
    const fetches = countFetches(account);
    const answer = backend.faultInjector.hold({ path: valuesPath });
    backend.configuration.set('feature@org-harbour', 'debug-tab', { enabled: true });
    const refreshing = service.refreshConfigService();
    await eventually(() => countFetches(account)).toBeGreaterThan(fetches);

    await signInAs('robin');
    answer();
    await refreshing;
    await eventually(() => service.ready.isReady).toBe(true);
    expect(catalogue.debugTabGate.get()).toBe(false);

    await signInAs('local-harbour');
    await eventually(catalogue.debugTabGate.get).toBe(true);
    await account.manager.logout();
    expect(catalogue.debugTabGate.get()).toBe(false);
    await eventually(() => service.getClientInstance()).toBeUndefined();
  });

  it('start offline from the cache, except those that need a confirmed answer', async () => {
    onTestFinished(addGateFeature(registerHistoryDisplayLimitFeature));
    onTestFinished(addGateFeature(registerPersistedRolloutFeatures));
    const { deliver, restartOffline, manager } = await start();
    const defaultLimit = getHistoryReadLimitBytes();
    await deliver('allowBYOK', false);
    await deliver('debug-tab', { enabled: true });
    await deliver('pages.directory-publish.enabled', false);
    await deliver('pages.directory-publish.enabled', 1);
    await deliver('history.display-limit', { maxDisplayMiB: 5 });
    await deliver('history.display-limit', { maxDisplayMiB: -1 });
    expect(getHistoryReadLimitBytes()).toBe(defaultLimit);
    await deliver('history.display-limit', { maxDisplayMiB: 3 });

    await restartOffline();
    expect(catalogue.allowByokGate.get()).toBe(false);
    expect(catalogue.debugTabGate.get()).toBe(false);
    expect(isPagesDirectoryPublishEnabled()).toBe(false);
    expect(getHistoryReadLimitBytes()).toBe(3 * mebibyte);
    await manager.logout();
    expect(getHistoryReadLimitBytes()).toBe(defaultLimit);
  });

  it('apply an override of this device without storing it, unless they are remote only', async () => {
    onTestFinished(addGateFeature(registerPersistedRolloutFeatures));
    const { restartOffline } = await start();
    const removeOverrides = setLocalGateOverrideSource(() => false);
    onTestFinished(removeOverrides);
    expect(isPagesDirectoryPublishEnabled()).toBe(false);
    expect(catalogue.isMcpToolRegistryDedupEnabled()).toBe(true);
    await restartOffline();
    removeOverrides();
    await restartOffline();
    expect(isPagesDirectoryPublishEnabled()).toBe(true);
  });
});

describe('the service', () => {
  it('refreshes a refused token', async () => {
    const { backend, deliver } = await start();
    backend.accounts.expireTokens();
    await deliver('debug-tab', { enabled: true });
    expect(catalogue.debugTabGate.get()).toBe(true);
  });

  it('calls ready listeners in order, once, whether or not one fails', async () => {
    const { service } = await start();
    const calls: string[] = [];
    const restarting = service.restartConfigService();
    service.ready.onConfigServiceReady(() => Promise.reject(new Error('broken')));
    service.ready.onConfigServiceReady(
      async (_isCurrent, scope) => void calls.push(`${scope?.userId}`),
    );
    service.ready.onConfigServiceReady(async () => void calls.push('removed'))();
    await restarting;
    await eventually(() => calls).toEqual(['user-local']);
    await service.refreshConfigService();
    service.ready.onConfigServiceReady(async (isCurrent) => void calls.push(`late ${isCurrent()}`));
    expect(calls).toHaveLength(1);
    await eventually(() => calls).toEqual(['user-local', 'late true']);
  });

  it('reads one value on its own, and fails if aborted or out of date', async () => {
    const account = await start();
    const { service, backend } = account;
    await service.stopConfigService('test');
    const aborter = new AbortController();
    const read = (isCurrent = true) =>
      service.resolveConfigValueOnce(
        params,
        '1.0.0',
        'feature',
        'allowBYOK',
        aborter.signal,
        () => isCurrent,
      );
    expect(await read()).toBe(true);
    await expect(read(false)).rejects.toThrow('Mirt configuration scope expired');

    const fetches = countFetches(account);
    onTestFinished(backend.faultInjector.hold({ path: valuesPath }));
    const reading = read();
    await eventually(() => countFetches(account)).toBeGreaterThan(fetches);
    aborter.abort(new Error('no longer needed'));
    await expect(reading).rejects.toThrow('no longer needed');
  });

  it('hands on the chat platform policy, and never takes a malformed one for none', async () => {
    const { service, deliver } = await start('local-harbour');
    const received: unknown[] = [];
    const feed = new ImChannelPolicyFeed({
      service,
      handleIMChannelPolicyChange: async (policy, { writeCache, orgId }) =>
        void received.push([policy?.version, writeCache, orgId]),
      isPremiumLoginSession: () => false,
      log: silentLogger,
    });
    onTestFinished(addGateFeature(feed.register));
    await eventually(() => received).toHaveLength(1);
    await feed.applyConfirmedIMChannelPolicyForOrg('org-harbour');
    await deliver('policy', { version: 2, updatedAt: 1, policies: [] }, 'im-channel');
    await feed.applyConfirmedIMChannelPolicyForOrg('org-harbour');
    await deliver('policy', { version: 'broken' }, 'im-channel');
    expect(received).toEqual([
      [undefined, undefined, 'org-harbour'],
      [undefined, false, 'org-harbour'],
      [2, undefined, 'org-harbour'],
      [2, 'ifMissingOrNewer', 'org-harbour'],
    ]);
  });

  it.each([
    ['config.example:8443', 'https://config.example:8443'],
    ['localhost:8080', 'http://localhost:8080'],
    ['HTTPS://Config.example', 'HTTPS://Config.example'],
  ])('reads the address %s as %s', (address, baseUrl) => {
    expect(resolveConfigServiceParams({}, { DOVRI_CONFIG_SERVICE_URL: address })).toEqual({
      baseUrl,
    });
  });

  it('sends no token over plain HTTP to another computer', async () => {
    const { service } = await start();
    const { signal } = new AbortController();
    const plain = { baseUrl: 'http://config.nuvikwork.test' };
    const reading = service.resolveConfigValueOnce(
      plain,
      '1.0.0',
      'feature',
      'key',
      signal,
      () => true,
    );
    await expect(reading).rejects.toThrow('must use HTTPS');
  });
});
