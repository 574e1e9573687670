import { createServer } from 'node:http';
import { expect, it, onTestFinished, vi } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { listen } from '#test/http-servers.ts';
import { createTestNetworkRuntime } from '#test/network.ts';
import { NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK } from '../request-options.ts';
import { HttpdnsAccountPolicyKeeper } from './account-policy.ts';
import { DNSResolverImpl, type ResolverHealth } from './dns-resolver.ts';
import { loadHttpdnsSdk } from './httpdns-client.ts';

const secretKey = 'k'.repeat(16);
const host = 'files.invalid';

async function startService() {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  backend.httpdns.setZone({ accounts: { 7: secretKey }, records: { [host]: ['127.0.0.1'] } });
  return backend;
}

it('reaches a host that only HTTP-DNS knows, with the legacy account as a fallback', async () => {
  const { addressMap } = await startService();
  const port = await listen(createServer((_request, response) => response.end('found')));
  const runtime = createTestNetworkRuntime({
    readAddressMap: () => addressMap,
    shouldHandleRequest: (url) => url.hostname === host,
  });
  onTestFinished(() => runtime.reset());
  const modes: string[] = [];
  runtime.onModeChange(({ to }) => modes.push(to));
  runtime.initialize();
  new HttpdnsAccountPolicyKeeper({
    getProfileChoice: () => 'nuvikwork',
    onProfileChange: () => () => {},
    readCredentials: () => '1:too-short',
    readLegacyCredentials: () => `7:${secretKey}`,
  }).applyHTTPDNSAccountPolicy(runtime);
  await eventually(() => runtime.getNetworkDiagnosticsState().httpdns).toMatchObject({
    health: 'healthy',
    effective_profile: 'legacy',
  });

  const init = { [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]: true };
  const response = await runtime.getFetch()(`http://${host}:${port}/`, init);
  expect(await response.text()).toBe('found');
  expect(runtime.getRecentNetworkRuntimeEvents()).toContainEqual(
    expect.objectContaining({ error_code: 'nuvikwork_credentials_unavailable' }),
  );
  runtime.disableHTTPDNS();
  expect(modes).toEqual(['direct', 'httpdns', 'direct']);
});

it.each([
  ['8', secretKey, host, 'InvalidAccount'],
  ['7', 'wrong', host, 'SignatureNotMatch'],
  ['7', secretKey, 'other.invalid', 'NonWhitelistDomain'],
])(
  'reports a refusal for account %s, key %s and host %s',
  async (accountId, key, hostname, errorCode) => {
    const { fetch } = await startService();
    const onDiagnostic = vi.fn<() => void>();
    const resolver = new DNSResolverImpl({
      loadSdk: () => loadHttpdnsSdk(fetch),
      log: silentLogger,
      onDiagnostic,
    });
    await resolver.configure({ accountId, secretKey: key });
    expect(await resolver.resolve(hostname)).toBeUndefined();
    expect(onDiagnostic).toHaveBeenCalledWith({ hostname, errorCode, mergedCount: 1 });
  },
);

it('keeps answering from its cache while the service is down, and reports degraded health', async () => {
  const backend = await startService();
  let isDown = false;
  const health: ResolverHealth[] = [];
  const resolver = new DNSResolverImpl({
    loadSdk: () =>
      loadHttpdnsSdk((input, init) =>
        isDown ? Promise.reject(new Error('down')) : backend.fetch(input, init),
      ),
    log: silentLogger,
    onDiagnostic() {},
    onHealthTransition: (_from, to) => health.push(to),
  });
  await resolver.configure({ accountId: '7', secretKey });
  await resolver.resolve(host);
  isDown = true;
  vi.useFakeTimers({ now: Date.now() + 3_600_000, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  expect(await resolver.resolve('other.invalid')).toBeUndefined();
  expect(await resolver.resolve(host)).toMatchObject({ addresses: ['127.0.0.1'] });
  expect(health).toEqual(['healthy', 'degraded']);
});
