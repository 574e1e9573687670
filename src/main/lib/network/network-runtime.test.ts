import { createServer, type RequestListener } from 'node:http';
import type { TLSSocket } from 'node:tls';
import { describe, expect, it, vi } from 'vitest';
import {
  closedPort,
  listen,
  startProxy,
  startSecureServer,
  startServer,
} from '#test/http-servers.ts';
import { createTestNetworkRuntime } from '#test/network.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { applicationProxyHeader } from '#shared/address-map.ts';
import { NETWORK_EVENTS } from '#shared/tracking-events/network.ts';
import { eventually } from '#test/eventually.ts';
import { defaultHttpdnsPolicy } from './httpdns/account-policy.ts';
import type { HttpdnsSdk } from './httpdns/httpdns-client.ts';
import {
  classifyNetworkError,
  isConnectFailure,
  isProxyUnavailableFailure,
} from './network-error.ts';
import {
  NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK,
  NETWORK_RUNTIME_NO_REPLAY,
  NETWORK_RUNTIME_PHASE_OBSERVER,
  type NetworkRequestInit,
} from './request-options.ts';

function startRuntime(options: Parameters<typeof createTestNetworkRuntime>[0] = {}) {
  const logged: string[] = [];
  const write = (message: string, data?: unknown): void =>
    void logged.push(`${message} ${JSON.stringify(data)}`);
  const reported: Record<string, unknown>[] = [];
  const cacheDirectory = temporaryDirectory();
  const runtime = createTestNetworkRuntime({
    log: { debug: write, info: write, warn: write, error: write },
    shouldHandleRequest: (url) => url.hostname.endsWith('.managed.test'),
    getCacheDirectory: () => cacheDirectory,
    telemetrySink: (event) => reported.push(event),
    ...options,
  });
  return { runtime, fetch: runtime.getFetch(), logged, reported };
}

it('leads the hosts of the address map to this machine and trusts its authority for them only', async () => {
  const host = 'service.managed.test';
  const { port, authority, clientIdentity } = await startSecureServer(
    [host, 'localhost'],
    ({ headers, socket }, outgoing) =>
      outgoing.end(`${headers.host} ${(socket as TLSSocket).authorized}`),
  );
  const addressMap = { hosts: { [host]: port }, certificateAuthority: authority, clientIdentity };
  const { fetch } = startRuntime({ readAddressMap: () => addressMap });
  addressMap.hosts[host] = await closedPort();
  await expect(fetch(`https://${host}/a`)).rejects.toMatchObject({
    cause: { code: 'ECONNREFUSED' },
  });
  // The server comes back on another port.
  addressMap.hosts[host] = port;
  expect(await (await fetch(`https://${host}/a`)).text()).toBe(`${host} true`);
  await expect(fetch(`https://localhost:${port}`)).rejects.toMatchObject({
    cause: { code: 'SELF_SIGNED_CERT_IN_CHAIN' },
  });
});

it('passes a stream on as it comes, for as long as something comes', async () => {
  let write = (_word: string): void => {};
  const port = await startServer((_incoming, outgoing) => {
    write = (word) => void outgoing.write(word);
    write('one');
  });
  const { fetch } = startRuntime();
  const phases: string[] = [];
  const response = await fetch(`http://localhost:${port}`, {
    dovriRequestTimeoutMs: 900,
    dovriBodyIdleTimeoutMs: 1000,
    [NETWORK_RUNTIME_PHASE_OBSERVER]: {
      recordPhaseStart: (phase) => phases.push(`${phase} begins`),
      recordPhaseEnd: (phase, { outcome }) => phases.push(`${phase}: ${outcome}`),
    },
  });
  const reader = response.body!.getReader();
  const read = async () => new TextDecoder().decode((await reader.read()).value);
  expect(await read()).toBe('one');
  write('two');
  expect(await read()).toBe('two');
  // The server now stays silent, so the body's idle time-out applies rather than the headers' one.
  await expect(read()).rejects.toMatchObject({ cause: { code: 'UND_ERR_BODY_TIMEOUT' } });
  expect(phases.slice(-4)).toEqual([
    'wait_headers begins',
    'wait_headers: success',
    'read_body begins',
    'read_body: failure',
  ]);
});

it('says why there was no answer', async () => {
  const silent = await startServer(() => {});
  const { fetch, logged } = startRuntime();
  const failure = async (url: string) =>
    classifyNetworkError(
      await fetch(url, { dovriRequestTimeoutMs: 50 }).catch((error: unknown) => error),
    );
  const down = await closedPort();
  expect(await failure(`http://127.0.0.1:${down}`)).toMatchObject({
    type: 'connection_refused',
    address: '127.0.0.1',
    port: down,
  });
  expect(await failure('http://nowhere.invalid')).toMatchObject({ type: 'dns_failed' });
  expect(await failure(`http://127.0.0.1:${silent}/?token=secret`)).toMatchObject({
    type: 'timeout',
    code: 'UND_ERR_HEADERS_TIMEOUT',
  });
  expect(logged.filter((line) => line.startsWith('[network-attempt] {'))).toHaveLength(3);
  expect(logged.join()).not.toContain('secret');
});

it('sends everything through the proxy but what its bypass list and the address map exempt', async () => {
  const host = 'service.managed.test';
  const toldProxies: unknown[] = [];
  const answer: RequestListener = ({ url, headers }, outgoing) => {
    toldProxies.push(headers[applicationProxyHeader]);
    outgoing.end(url);
  };
  const secure = await startSecureServer([host], answer);
  const plain = await startServer(answer);
  const proxy = await startProxy({ 'plain.test': plain });
  const { port, authority, clientIdentity } = secure;
  const addressMap = { hosts: { [host]: port }, certificateAuthority: authority, clientIdentity };
  const { runtime, fetch, logged } = startRuntime({
    readAddressMap: () => addressMap,
    getNoProxy: () => 'other.test, .invalid',
  });
  runtime.initialize({ proxy: proxy.url.replace('//', '//me:p%40ss@') });

  const get = async (url: string) => (await fetch(url)).text();
  expect(await get('http://plain.test/a?b')).toBe('/a?b');
  expect(await get(`https://${host}/mapped`)).toBe('/mapped');
  expect(await get(`http://127.0.0.1:${plain}/local`)).toBe('/local');
  await expect(fetch('http://nowhere.invalid')).rejects.toMatchObject({
    cause: { code: 'ENOTFOUND' },
  });
  expect(proxy.seen).toEqual(['GET http://plain.test/a?b']);
  // The proxy setting is disclosed only to the local services.
  expect(toldProxies).toEqual([
    undefined,
    `${proxy.url.replace('//', '//me:p%40ss@')}/`,
    undefined,
  ]);
  expect(proxy.authorizations).toEqual([`Basic ${btoa('me:p@ss')}`]);
  expect(logged.join()).not.toMatch(/p@ss|p%40ss/);

  const refused = await fetch('https://away.test').catch((error: unknown) => error);
  expect(proxy.seen.at(-1)).toBe('CONNECT away.test:443');
  expect(isProxyUnavailableFailure(refused)).toBe(false);
});

/** This address reaches the local machine without matching a bypass rule. */
const ownAddress = 'http://0.0.0.0';

it('never sends directly what was meant for a proxy', async () => {
  const reached: (string | undefined)[] = [];
  const port = await startServer((incoming, outgoing) => {
    reached.push(incoming.method);
    outgoing.end();
  });
  const { runtime, fetch } = startRuntime();
  await fetch(`${ownAddress}:${port}`, { method: 'HEAD' });

  runtime.initialize({ proxy: `http://127.0.0.1:${await closedPort()}` });
  for (const method of ['GET', 'POST']) {
    const error = await fetch(`${ownAddress}:${port}`, { method }).catch((reason) => reason);
    expect(classifyNetworkError(error).type).toBe('proxy_unreachable');
  }
  expect(() => runtime.setProxy('ftp://proxy')).toThrow('PROXY_URL_INVALID');
  expect(runtime.mode).toBe('proxy');
  expect(reached).toEqual(['HEAD']);

  runtime.setProxy(undefined);
  await fetch(`${ownAddress}:${port}`);
  expect(reached).toEqual(['HEAD', 'GET']);
});

describe('with other addresses of a host', () => {
  const allowed = { [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]: true };

  /** A server that hangs up where the system finds the host, and one that answers at another address. */
  async function startTwoServers() {
    const reached: string[] = [];
    const answer = (where: string) =>
      createServer((incoming, outgoing) => {
        reached.push(`${incoming.method} ${where}`);
        if (where === 'other') outgoing.end(incoming.headers['x-dovri-httpdns-ip']);
        else incoming.destroy();
      });
    const port = await listen(answer('usual'));
    await listen(answer('other'), port, '127.0.0.2');
    return { port, reached };
  }

  it('sends a request again only if that cannot do it twice', async () => {
    const { port, reached } = await startTwoServers();
    const { runtime, fetch } = startRuntime();
    runtime.initialize();
    runtime.configureFallbackIPs({ localhost: ['127.0.0.2'], 'gone.invalid': ['127.0.0.2'] });
    const send = async (host: string, init: NetworkRequestInit) => {
      const response = await fetch(`http://${host}:${port}`, { ...allowed, ...init });
      return response.text();
    };
    const noReplay = { [NETWORK_RUNTIME_NO_REPLAY]: true };
    const answers = await Promise.allSettled([
      send('localhost', {}),
      send('localhost', { method: 'POST' }),
      send('localhost', { method: 'HEAD', ...noReplay }),
    ]);
    expect(answers.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected']);
    expect(reached.toSorted()).toEqual(['GET other', 'GET usual', 'HEAD usual', 'POST usual']);

    // A request whose host did not resolve was never sent, so even a POST is retried.
    expect(await send('gone.invalid', { method: 'POST', body: 'a' })).toBe('127.0.0.2');
    const blocked = send('gone.invalid', { [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]: false });
    await expect(blocked).rejects.toMatchObject({ cause: { code: 'ENOTFOUND' } });
  });

  it('goes where HTTP-DNS leads, and where it led last when it is away', async () => {
    const { port, reached } = await startTwoServers();
    let addresses = ['127.0.0.2'];
    const createHTTPDNSClient = vi.fn<HttpdnsSdk['createHTTPDNSClient']>(() => ({
      close: async () => {},
      isHealthy: () => true,
      setPreResolveHosts() {},
      getHttpDnsResultForHostSync: async () => ({ addresses }),
    }));
    const { runtime, fetch, reported } = startRuntime({
      loadHttpdnsSdk: async () => ({ createHTTPDNSClient }),
    });
    runtime.initialize();
    const url = new URL(`http://a.managed.test:${port}`);
    expect(runtime.getDnsFallbackDispatcher(url)).toBeUndefined();

    const policy = { ...defaultHttpdnsPolicy, effectiveProfile: 'nuvikwork' as const };
    runtime.configureHTTPDNS('1', 'secret', policy);
    expect(runtime.mode).toBe('httpdns');
    await eventually(() => createHTTPDNSClient.mock.results.length).toBe(1);
    const get = async () => (await fetch(url, allowed)).text();
    expect([await get(), await get()]).toEqual(['127.0.0.2', '127.0.0.2']);
    addresses = [];
    expect(await get()).toBe('127.0.0.2');
    expect(reached).toEqual(Array(3).fill('GET other'));
    const outcomes = reported.filter(
      ({ event_type }) => event_type === NETWORK_EVENTS.HTTPDNS_RESOLVED,
    );
    expect(outcomes.map(({ source }) => source)).toEqual(['httpdns', 'none', 'disk-cache']);

    addresses = ['127.0.0.2'];
    const dispatcher = runtime.getDnsFallbackDispatcher(url);
    expect((await fetch(url, { dispatcher })).headers.get('Content-Length')).toBe('0');
    runtime.clearHTTPDNSCredentials(defaultHttpdnsPolicy);
    expect(runtime.mode).toBe('direct');
  });
});

it('does not call a request unsent that a fallback address has received', async () => {
  const { runtime, fetch } = startRuntime();
  runtime.initialize();
  runtime.configureFallbackIPs({ 'unknown.test': ['127.0.0.1'] });
  const port = await startServer((incoming) => incoming.socket.destroy());
  const sent = fetch(`http://unknown.test:${port}`, {
    method: 'POST',
    body: 'order',
    [NETWORK_RUNTIME_ALLOW_PRIVATE_NETWORK]: true,
  });
  const failure = await sent.catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  expect(isConnectFailure(failure)).toBe(false);
});
