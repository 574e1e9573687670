import { expect, test } from 'vitest';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { buildGuardedFetch, SANDBOX_FETCH_MAX_BODY_BYTES } from './guarded-fetch.ts';

interface Sent {
  url: string;
  method?: string;
  headers: Record<string, string>;
  body?: unknown;
}

/** Answers the requests in turn, and records what they sent. */
function createNetwork(...answers: Response[]) {
  const sent: Sent[] = [];
  const answer: NetworkFetch = async (input, init) => {
    const { method, headers, body, signal } = init ?? {};
    const named = Object.fromEntries(headers as Headers);
    sent.push({ url: input as string, method, headers: named, ...(body != null && { body }) });
    return (
      answers.shift() ??
      new Promise((_resolve, reject) => {
        signal?.addEventListener('abort', () => reject(signal.reason as Error));
      })
    );
  };
  return { sent, fetch: buildGuardedFetch(answer) };
}

const redirect = (status: number, location: string): Response =>
  new Response(null, { status, headers: { location } });

test('sends what the request names and returns the whole answer', async () => {
  const { fetch, sent } = createNetwork(
    new Response('Plüms', { status: 404, headers: { a: 'b' } }),
  );
  const request = {
    url: 'HTTPS://x.example/',
    method: 'post',
    body: 'hi',
    headers: { a: '1', b: 2 },
  };
  expect(await fetch(request)).toMatchObject({
    status: 404,
    ok: false,
    headers: { a: 'b' },
    body: 'Plüms',
  });
  expect(sent).toEqual([{ url: request.url, method: 'POST', headers: { a: '1' }, body: 'hi' }]);
});

test('follows redirects without the credentials of another site', async () => {
  const { fetch, sent } = createNetwork(
    redirect(307, '/next'),
    redirect(302, 'https://y.example/'),
    new Response('ok'),
  );
  const headers = { authorization: 'Bearer plums', accept: 'text/plain' };
  await fetch({ url: 'https://x.example/', method: 'POST', body: 'hi', headers });
  expect(sent.slice(1)).toEqual([
    { url: 'https://x.example/next', method: 'POST', headers, body: 'hi' },
    { url: 'https://y.example/', method: 'GET', headers: { accept: 'text/plain' } },
  ]);
});

test.for([
  'http://127.0.0.1:9/',
  'http://localhost/',
  'http://10.0.0.1/',
  'http://[::1]/',
  'http://169.254.169.254/latest/meta-data',
])('refuses %s, also after a redirect', async (url) => {
  const { fetch, sent } = createNetwork(redirect(302, url));
  await expect(fetch({ url })).rejects.toThrow('not public');
  await expect(fetch({ url: 'https://x.example/' })).rejects.toThrow('not public');
  expect(sent).toHaveLength(1);
});

test('bounds the scheme, the size and the time', async () => {
  const large = 'x'.repeat(SANDBOX_FETCH_MAX_BODY_BYTES);
  const announced = { headers: { 'content-length': String(large.length + 1) } };
  const { fetch } = createNetwork(
    new Response(large),
    new Response(`${large}x`),
    new Response('x', announced),
  );
  const url = 'https://x.example/';
  await expect(fetch({ url: 'file:///etc/passwd' })).rejects.toThrow(
    'fetch 仅支持 http/https 地址',
  );
  expect((await fetch({ url })).body).toHaveLength(large.length);
  await expect(fetch({ url })).rejects.toThrow('BODY_TOO_LARGE');
  await expect(fetch({ url })).rejects.toThrow('BODY_TOO_LARGE');
  await expect(fetch({ url, timeoutMs: 5 })).rejects.toThrow('timed out');
});
