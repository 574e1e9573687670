import { expect, it, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { DNSResolverImpl } from './dns-resolver.ts';

it('sends no query while suspended, and pre-resolves the buffered hosts on resuming', async () => {
  const setPreResolveHosts = vi.fn<(hosts: readonly string[]) => void>();
  const resolver = new DNSResolverImpl({
    loadSdk: async () => ({
      createHTTPDNSClient: () => ({
        setPreResolveHosts,
        close: async () => {},
        isHealthy: () => true,
        getHttpDnsResultForHostSync: async () => undefined,
      }),
    }),
    onDiagnostic: () => {},
    log: silentLogger,
  });

  resolver.preResolve(['early.test']);
  resolver.setSuspended(true);
  await resolver.configure({ accountId: '1', secretKey: 'secret' });
  resolver.preResolve(['late.test']);
  expect(setPreResolveHosts).not.toHaveBeenCalled();

  resolver.setSuspended(false);
  expect(setPreResolveHosts.mock.calls).toEqual([[['early.test', 'late.test']]]);
});
