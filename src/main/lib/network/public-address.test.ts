import type { NetworkInterfaceInfo } from 'node:os';
import { expect, it, onTestFinished } from 'vitest';
import { startProxy, startSecureServer, startServer } from '#test/http-servers.ts';
import { createTestNetworkRuntime, lookupOf } from '#test/network.ts';
import { isPublicAddress, isPublicWebAddress } from '#platform/sandbox-network/public-address.ts';
import { toPublicFetch } from './request-options.ts';

const publicAddress = '93.184.215.14';

it.each([
  ['https://cdn.example.com/a.png', true],
  [`http://${publicAddress}/`, true],
  ['http://100.128.0.1/', true],
  ['https://[2606:2800:21f:cb07::1]/', true],
  ['http://[64:ff9b::5db8:d70e]/', true],
  ['http://198.18.0.9/', true],
  ['ftp://example.com/', false],
  ['file:///etc/passwd', false],
  ['https://ann@example.com/', false],
  ['https://:secret@example.com/', false],
  ['http://LOCALHOST./', false],
  ['http://printer.localhost:8080/', false],
  ['http://0x7f.1/', false],
  ['http://0177.0.0.1/', false],
  ['http://2130706433/', false],
  ['http://0/', false],
  ['http://192.168.1.1/', false],
  ['http://172.16.0.1/', false],
  ['http://100.64.0.1/', false],
  ['http://169.254.169.254/latest/meta-data', false],
  ['http://[::1]/', false],
  ['http://[::]/', false],
  ['http://[::ffff:127.0.0.1]/', false],
  ['http://[::127.0.0.1]/', false],
  ['http://[64:ff9b::7f00:1]/', false],
  ['http://[2002:7f00:1::]/', false],
  ['http://[fd00::1]/', false],
  ['http://[fe80::1]/', false],
  ['http://[2001:db8::1]/', false],
  ['/a.png', false],
])('whether %s is public: %s', (url, isPublic) => {
  expect(isPublicWebAddress(url)).toBe(isPublic);
});

it.each(['2606:2800:21f:cb07::1', '64:ff9b::5db8:d70e'])(
  "refuses %s if it is this computer's own address",
  (address) => {
    const own = (ip: string, family: 'IPv4' | 'IPv6') =>
      ({ address: ip, family }) as NetworkInterfaceInfo;
    const interfaces = { eth0: [own(publicAddress, 'IPv4'), own('2606:2800:21f:cb07::1', 'IPv6')] };
    expect(isPublicAddress(address)).toBe(true);
    expect(isPublicAddress(address, interfaces)).toBe(false);
  },
);

/** Starts a server on this computer and a `fetch` for public addresses. */
async function open(options: Parameters<typeof createTestNetworkRuntime>[0], proxied = '') {
  const visits: (string | undefined)[] = [];
  const port = await startServer((request, response) => {
    visits.push(request.headers.host);
    response.end('internal');
  });
  const network = createTestNetworkRuntime(options);
  onTestFinished(() => network.reset());
  const proxy = proxied && (await startProxy({ [proxied]: port })).url;
  network.initialize({ proxy });
  return { port, visits, fetch: toPublicFetch(network.getFetch()) };
}

it.each([
  ['to this computer', ['127.0.0.1']],
  ['to this computer on the second look', [publicAddress, '127.0.0.1']],
  ['also to the local network', [[publicAddress, '10.0.0.7']]],
  ['to a scoped address', ['fe80::1%lo']],
])('a name that leads %s reaches no server there', async (_what, answers) => {
  const { port, visits, fetch } = await open({ lookup: lookupOf(...answers) });
  const signal = AbortSignal.timeout(300);
  const requests = [1, 2].map(() => fetch(`http://docs.example:${port}/`, { signal }));
  for (const { status } of await Promise.allSettled(requests)) expect(status).toBe('rejected');
  expect(visits).toEqual([]);
});

it('follows no redirect of a server elsewhere to this computer', async () => {
  const { port, visits } = await open({});
  const redirecting = await startServer((_request, response) =>
    response.writeHead(307, { location: `http://127.0.0.1:${port}/_shutdown` }).end(),
  );
  const network = createTestNetworkRuntime({ lookup: lookupOf('127.0.0.1') });
  onTestFinished(() => network.reset());
  network.initialize({});
  const post = (host: string): Promise<Response> =>
    network.getFetch()(`http://${host}:${redirecting}/`, { method: 'POST', body: '{}' });
  await expect(post('docs.example')).rejects.toThrow('fetch failed');
  expect(visits).toEqual([]);
  expect((await post('127.0.0.1')).status).toBe(200);
});

it.each([
  ['a public server', publicAddress, 'fetch failed'],
  ['a server of the local network', '10.0.0.8', 'internal'],
])('a redirect of %s to a name of the local network', async (_what, address, outcome) => {
  const visits: string[] = [];
  const port = await startServer(({ headers: { host = '' } }, response) => {
    visits.push(host);
    if (host === 'wiki.example') response.end('internal');
    else response.writeHead(307, { location: 'http://wiki.example/' }).end();
  });
  const found = new Map([['docs.example', address]]);
  const network = createTestNetworkRuntime({
    lookup: (host, ...rest) => lookupOf(found.get(host) ?? '10.0.0.7')(host, ...rest),
  });
  onTestFinished(() => network.reset());
  const { url } = await startProxy({ 'docs.example': port, 'wiki.example': port });
  network.initialize({ proxy: url });
  const answer = network
    .getFetch()('http://docs.example/')
    .then((response) => response.text());
  expect(await answer.catch(({ message }: Error) => message)).toBe(outcome);
  expect(visits.includes('wiki.example')).toBe(outcome === 'internal');
});

it('follows no redirect to a name that leads to this computer', async () => {
  const visits: (string | undefined)[] = [];
  const port = await startServer(({ headers: { host } }, response) => {
    visits.push(host);
    response.writeHead(307, { location: `http://other.example:${port}/` }).end();
  });
  // The first connection needs a server here. Then the same name leads to its public address.
  const lookUpFirst = lookupOf('127.0.0.1', publicAddress);
  const network = createTestNetworkRuntime({
    lookup: (host, ...rest) =>
      (host === 'docs.example' ? lookUpFirst : lookupOf('127.0.0.1'))(host, ...rest),
  });
  onTestFinished(() => network.reset());
  network.initialize({});
  await expect(network.getFetch()(`http://docs.example:${port}/`)).rejects.toThrow('fetch failed');
  expect(visits).toEqual([`docs.example:${port}`]);
});

it('says why an address is refused', async () => {
  const { port, fetch } = await open({ lookup: lookupOf('127.0.0.1') });
  const refusal = { code: 'ADDRESS_NOT_PUBLIC' };
  await expect(fetch(`http://docs.example:${port}/`)).rejects.toMatchObject(refusal);
  await expect(fetch(`http://127.0.0.1:${port}/`)).rejects.toMatchObject(refusal);
});

it('a proxy is asked for public names only, and for those that only it can resolve', async () => {
  const host = 'docs.example';
  const inside = await open({ lookup: lookupOf('10.0.0.7') }, host);
  await expect(inside.fetch(`http://${host}/`)).rejects.toThrow('local network');
  expect(inside.visits).toEqual([]);
  const unknown = await open(
    { lookup: (_host, _options, done) => done(new Error('No DNS'), '') },
    host,
  );
  expect(await (await unknown.fetch(`http://${host}/`)).text()).toBe('internal');
});

it('reaches the development servers, which are on this computer', async () => {
  const host = 'pages.example.test';
  const server = await startSecureServer([host], (_request, response) => response.end('page'));
  const { port, authority: certificateAuthority, clientIdentity } = server;
  const addressMap = { hosts: { [host]: port }, certificateAuthority, clientIdentity };
  const { fetch } = await open({ readAddressMap: () => addressMap });
  expect(await (await fetch(`https://${host}/`)).text()).toBe('page');
});
