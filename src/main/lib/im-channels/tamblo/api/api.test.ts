import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { startServer } from '#test/http-servers.ts';
import { getAccessToken, getOapiAccessToken } from './access-tokens.ts';
import { defaultTambloEndpoints } from './endpoints.ts';
import { fetchTambloWithIpv4Fallback } from './ipv4-fallback.ts';
import { postJSON } from './post-json.ts';
import { createTambloApiRequest, type TambloRequest } from './requests.ts';

const answering =
  (...answers: { status?: number; body: unknown }[]): TambloRequest =>
  async () => {
    const { status = 200, body } = answers.shift() ?? { status: 500, body: 'one request too many' };
    return new Response(JSON.stringify(body), { status });
  };

it('sends requests for the default edition to the configured one', async () => {
  const seen: string[] = [];
  const request = createTambloApiRequest(
    { apiBaseUrl: 'https://api.example', oapiBaseUrl: 'https://old.example' },
    async (address, options) => {
      const sent = new Request(address, options);
      seen.push(`${sent.method} ${sent.url} ${await sent.text()}`);
      return new Response();
    },
  );
  const { apiBaseUrl, oapiBaseUrl } = defaultTambloEndpoints;
  await request(`${oapiBaseUrl}/gettoken?a=1`);
  await request(new Request(`${apiBaseUrl}/v1.0/x`, { method: 'POST', body: 'b' }));
  await request('https://elsewhere.example/y');
  expect(seen).toEqual([
    'GET https://old.example/gettoken?a=1 ',
    'POST https://api.example/v1.0/x b',
    'GET https://elsewhere.example/y ',
  ]);
});

it('reuses tokens while they are valid for more than a minute, and separates applications', async () => {
  let count = 0;
  const lifetimes: Record<string, number> = { short: 60, long: 3600 };
  const port = await startServer((incoming, outgoing) => {
    let body = '';
    incoming.on('data', (chunk) => (body += chunk));
    incoming.on('end', () => {
      const id = incoming.url?.includes('appkey=long') ? 'long' : JSON.parse(body || '{}').appKey;
      count += 1;
      const lifetime = lifetimes[id];
      outgoing.writeHead(lifetime ? 200 : 403);
      const [accessToken, access_token] = [`open-${count}`, `older-${count}`];
      const expiry = { expireIn: lifetime, expires_in: lifetime };
      outgoing.end(JSON.stringify({ errcode: 0, accessToken, access_token, ...expiry }));
    });
  });
  const base = `http://127.0.0.1:${port}`;
  const endpoints = { apiBaseUrl: base, oapiBaseUrl: base };
  const open = (id: string) => getAccessToken(id, 'secret', silentLogger, endpoints);
  expect([await open('long'), await open('long')]).toEqual(['open-1', 'open-1']);
  expect([await open('short'), await open('short')]).toEqual(['open-2', 'open-3']);
  await expect(open('unknown')).rejects.toThrow('Failed to get access token: 403');

  const older = (clientId: string) =>
    getOapiAccessToken({ clientId, clientSecret: 'secret', endpoints });
  expect([await older('long'), await older('long')]).toEqual(['older-5', 'older-5']);
  expect(await older('unknown')).toBeNull();
});

const refusal = { status: 403, body: { code: 'Forbidden.AccessDenied.IpNotInWhiteList' } };
const olderRefusal = { body: { errcode: 60020 } };

it.each([
  ['retries a refused address over IPv4', [refusal], [{ body: 'second' }], '"second"'],
  ['also if the older API refuses', [olderRefusal], [{ body: 'second' }], '"second"'],
  ['returns the second refusal', [refusal], [olderRefusal], '{"errcode":60020}'],
  [
    'does not examine other failures',
    [{ ...refusal, status: 500 }],
    [],
    JSON.stringify(refusal.body),
  ],
])('%s', async (_name, first, second, expected) => {
  const response = await fetchTambloWithIpv4Fallback(
    'https://api.tamblo.test/x',
    undefined,
    silentLogger,
    { sendNormally: answering(...first), sendOverIpv4: answering(...second) },
  );
  expect(await response.text()).toBe(expected);
});

it('leaves the refusals of other hosts, and keeps the first answer if IPv4 fails', async () => {
  const sendOverIpv4 = () => Promise.reject(new Error('no route'));
  for (const host of ['elsewhere.test', 'api.tamblo.test']) {
    const deps = { sendNormally: answering(refusal), sendOverIpv4 };
    const address = `https://${host}/x`;
    const response = await fetchTambloWithIpv4Fallback(address, undefined, silentLogger, deps);
    expect(response.status).toBe(403);
  }
});

it('reports failures of JSON requests by their label', async () => {
  const port = await startServer((incoming, outgoing) => {
    if (incoming.url === '/silent') return;
    outgoing.writeHead(incoming.url === '/down' ? 502 : 200);
    outgoing.end(incoming.url === '/html' ? '<p>' : '{"errcode":1}');
  });
  const post = (path: string, label: string, timeoutMs?: number) =>
    postJSON(`http://127.0.0.1:${port}/${path}`, {}, label, { log: silentLogger, timeoutMs });
  expect(await post('x', 'poll')).toEqual({ errcode: 1 });
  await expect(post('x', 'init')).rejects.toThrow('init errcode=1');
  await expect(post('down', 'init')).rejects.toThrow('init failed: HTTP 502');
  await expect(post('html', 'init')).rejects.toThrow('init invalid JSON response (HTTP 200)');
  await expect(post('silent', 'init', 50)).rejects.toThrow('init request timeout after 50ms');
});
