import { expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { closedPort, startProxy, startSecureServer, startServer } from '#test/http-servers.ts';
import { createTestProxyNetwork } from '#test/network.ts';
import { defaultHttpdnsPolicy } from '../httpdns/account-policy.ts';
import { AutoProbe, defaultAutoProbeConfig } from './auto-probe.ts';
import { NetworkProber, type ProbeOptions } from './network-prober.ts';

async function probe(endpoint: string, { proxy = '', timeoutMs = 15_000, isManaged = false } = {}) {
  const { controller, runtime, effectiveProxy } = createTestProxyNetwork(
    {},
    {
      loadHttpdnsSdk: async () => ({
        createHTTPDNSClient: () => ({
          async close() {},
          setPreResolveHosts() {},
          isHealthy: () => true,
          getHttpDnsResultForHostSync: async () => ({ addresses: ['10.0.0.1', '198.19.0.1'] }),
        }),
      }),
    },
  );
  runtime.configureHTTPDNS('1', 'secret', defaultHttpdnsPolicy);
  await controller.apply({ mode: proxy ? 'manual' : 'direct', url: proxy });
  const prober = new NetworkProber({
    runtime,
    getProxyUrl: () => effectiveProxy.current.proxyUrl,
    getRuntimeInfo: () => ({
      endpoint,
      openApiDomain: 'api.test',
      fallbackDomains: [],
      isManaged: () => isManaged,
    }),
  });
  const [target] = (await prober.runProbe({ reason: 'test', endpoint, timeoutMs })).targets;
  return {
    steps: target!.steps,
    failed: target!.steps.find(({ success, required }) => required && !success),
  };
}

async function serve(status: number, page = ''): Promise<string> {
  const port = await startServer((_incoming, outgoing) => outgoing.writeHead(status).end(page));
  return `http://0.0.0.0:${port}`;
}

const blockPage = '<p>岚盾</p><p>您要访问的域名不在安全策略默认允许的范围内</p>';

it.each([
  ['system_dns', 'client.dns.system_failed', async () => 'http://nowhere.invalid'],
  [
    'ping_endpoint',
    'client.tcp.connect_failed',
    async () => `http://127.0.0.1:${await closedPort()}`,
  ],
  ['ping_endpoint', 'server.http.5xx', () => serve(503)],
  ['ping_endpoint', 'server.http.4xx', () => serve(403, 'No')],
  ['ping_endpoint', 'client.security_gateway.blocked', () => serve(403, blockPage)],
  [
    'ping_endpoint',
    'client.tls.failed',
    async () => `https://localhost:${(await startSecureServer(['localhost'], () => {})).port}`,
  ],
])('names the step %s for the failure %s', async (name, category, start) => {
  expect((await probe(await start())).failed).toMatchObject({ name, category });
});

it('gives up on a server that stays silent', async () => {
  const { steps } = await probe(`http://127.0.0.1:${await startServer(() => {})}`, {
    timeoutMs: 200,
  });
  expect(steps.at(-1)).toMatchObject({ category: 'client.request.timeout', timedOut: true });
});

it('skips the proxy steps without a proxy, and needs no public address from HTTP-DNS', async () => {
  const { steps, failed } = await probe(await serve(200), { isManaged: true });
  expect(failed).toBeUndefined();
  expect(steps).toMatchObject([
    { success: true, details: { reason: 'no_proxy' } },
    { success: true, details: { reason: 'no_proxy' } },
    { name: 'system_dns', success: true },
    { category: 'client.httpdns.resolve_failed', details: { ipCount: 0, ipSource: 'httpdns' } },
    { name: 'ping_endpoint', success: true },
  ]);
});

it('tells a dead proxy from a working one in front of a failing server', async () => {
  const endpoint = await serve(404);
  const dead = await probe(endpoint, { proxy: `socks5://127.0.0.1:${await closedPort()}` });
  expect(dead.steps.slice(0, 2).map(({ success }) => success)).toEqual([false, false]);
  const working = await probe(endpoint, {
    proxy: (await startProxy()).url.replace('//', '//me:secret@'),
  });
  expect(working.failed).toMatchObject({ name: 'ping_endpoint', details: { status: 404 } });
  expect(JSON.stringify(working.steps)).not.toContain('secret');
});

it('probes once within the cool-down, and once more for the latest failure', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const runs: ProbeOptions[] = [];
  const probes = new AutoProbe({
    getNetworkTelemetryConfig: () => defaultAutoProbeConfig,
    runProbe: async (options) => runs.push(options),
    log: silentLogger,
  });
  for (const trigger of ['first', 'second']) {
    await probes.startAutoProbe(trigger);
    probes.scheduleRecoveryProbe(trigger, 'https://a.test');
  }
  await vi.runAllTimersAsync();
  expect(runs).toMatchObject([
    { trigger: 'first', maxTargets: 4 },
    { trigger: 'second:recovery', maxTargets: 1 },
  ]);
});
