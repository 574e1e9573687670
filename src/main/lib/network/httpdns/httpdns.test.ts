import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import {
  type CredentialProfile,
  defaultHttpdnsPolicy,
  HttpdnsAccountPolicyKeeper,
  parseRemoteValue,
} from './account-policy.ts';
import { DNSResolverImpl } from './dns-resolver.ts';
import type { HttpdnsClientOptions, HttpdnsSdk } from './httpdns-client.ts';
import type { SdkDiagnostic } from './sdk-diagnostics.ts';

describe('the resolver', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  const account = { accountId: '1', secretKey: 'secret' };

  function startResolver(loadSdk?: () => Promise<HttpdnsSdk>) {
    const client = {
      isHealthy: true,
      preResolved: [] as (readonly string[])[],
      options: [] as HttpdnsClientOptions[],
    };
    const diagnostics: SdkDiagnostic[] = [];
    const sdk: HttpdnsSdk = {
      createHTTPDNSClient(_accountId, _secretKey, options) {
        client.options.push(options);
        return {
          close: async () => {},
          isHealthy: () => client.isHealthy,
          setPreResolveHosts: (hosts) => void client.preResolved.push(hosts),
          getHttpDnsResultForHostSync: () => new Promise(() => {}),
        };
      },
    };
    const resolver = new DNSResolverImpl({
      loadSdk: loadSdk ?? (async () => sdk),
      log: silentLogger,
      onDiagnostic: (diagnostic) => void diagnostics.push(diagnostic),
    });
    return { resolver, client, diagnostics };
  }

  it('opens one client for an account and hands it the names that waited for it', async () => {
    const { resolver, client } = startResolver();
    resolver.preResolve(Array.from({ length: 150 }, (_, index) => `host-${index}`));
    await Promise.all([resolver.configure(account), resolver.configure({ ...account })]);
    expect(client.options).toHaveLength(1);
    expect(client.preResolved.map((hosts) => hosts.length)).toEqual([100]);
    expect(resolver.health).toBe('healthy');
  });

  it('notices a client that is not well, and when it has recovered', async () => {
    const { resolver, client } = startResolver();
    await resolver.configure(account);
    client.isHealthy = false;
    const answer = resolver.resolve('host');
    await vi.advanceTimersByTimeAsync(2000);
    expect(await answer).toBeUndefined();
    expect(resolver.health).toBe('degraded');
    client.isHealthy = true;
    await vi.advanceTimersByTimeAsync(60_000);
    expect(resolver.health).toBe('healthy');
  });

  it('tries a few times to load a client that is not there', async () => {
    const loadSdk = vi.fn<() => Promise<HttpdnsSdk>>().mockRejectedValue(new Error('none'));
    const { resolver } = startResolver(loadSdk);
    await resolver.configure(account);
    for (let minute = 0; minute < 10; minute += 1) {
      expect(await resolver.resolve('host')).toBeUndefined();
      await vi.advanceTimersByTimeAsync(60_000);
    }
    expect(loadSdk).toHaveBeenCalledTimes(3);
    expect(resolver.health).toBe('unavailable');
  });

  it('reports the same complaint of the client once a minute', async () => {
    const { resolver, client, diagnostics } = startResolver();
    await resolver.configure(account);
    const complain = (code: string) =>
      client.options[0]?.logger.warn(`IPv4 no_ip_code for a.test: ${code}`);
    complain('Unknown');
    complain('RRNotExist');
    complain('RRNotExist');
    await vi.advanceTimersByTimeAsync(60_000);
    complain('RRNotExist');
    expect(diagnostics.map(({ mergedCount }) => mergedCount)).toEqual([1, 2]);
  });
});

describe('the account', () => {
  const valid = `123:${'a'.repeat(16)}`;
  const remote = {
    value: { credentialProfile: 'nuvikwork' as const, revision: '7' },
    decisionReason: 'rollout',
    status: 'confirmed',
    receivedAtMs: 1,
  };

  it.each<{
    chosen?: CredentialProfile;
    isCurrent?: boolean;
    credentials?: string;
    expected: Record<string, unknown>;
  }>([
    { expected: { ...defaultHttpdnsPolicy, errorCode: 'credentials_unavailable' } },
    {
      chosen: 'legacy',
      isCurrent: true,
      expected: { source: 'profile', requestedProfile: 'legacy', remoteStatus: 'confirmed' },
    },
    { isCurrent: false, expected: { source: 'default', decisionReason: 'identity_reset' } },
    {
      isCurrent: true,
      credentials: '123:tooshort',
      expected: { source: 'mirt', revision: '7', errorCode: 'credentials_unavailable' },
    },
    {
      isCurrent: true,
      credentials: valid,
      expected: { account: '123', source: 'mirt', effectiveProfile: 'nuvikwork' },
    },
  ])('is chosen by the profile, the remote configuration or nobody: %j', (row) => {
    const keeper = new HttpdnsAccountPolicyKeeper({
      getProfileChoice: () => row.chosen,
      onProfileChange: () => () => {},
      readCredentials: () => row.credentials,
      readLegacyCredentials: () => undefined,
    });
    let applied: Record<string, unknown> = {};
    keeper.applyHTTPDNSAccountPolicy({
      configureHTTPDNS: (accountId, _secretKey, policy) =>
        (applied = { account: accountId, ...policy }),
      clearHTTPDNSCredentials: (policy) => (applied = { ...policy }),
    });
    if (row.isCurrent !== undefined) {
      keeper.setRemoteDecision({ ...remote, isScopeCurrent: () => row.isCurrent === true });
    }
    expect(applied).toMatchObject(row.expected);
  });

  it.each([
    ['{"credentialProfile":"legacy","revision":"a.1"}', true],
    [{ credentialProfile: 'nuvikwork', revision: 'a'.repeat(129) }, false],
    [{ credentialProfile: 'legacy', revision: '.1' }, false],
    ['[]', false],
  ])('reads the remote value %j', (value, isGood) => {
    expect(parseRemoteValue(value) !== undefined).toBe(isGood);
  });
});
