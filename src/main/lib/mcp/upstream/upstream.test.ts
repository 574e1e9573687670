import { expect, test } from 'vitest';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { extractJsonRpcMethods } from './json-rpc-body.ts';
import { buildNkUpstreamRequestHeaders } from './request-headers.ts';
import { buildProfileSignedFetch } from './signed-fetch.ts';

test('upstream requests carry attribution headers but no internal ones', () => {
  const headers = buildNkUpstreamRequestHeaders({
    headers: { Accept: 'text/plain' },
    multiValueHeaders: {
      accept: ['a', 'b'],
      team: ['x', 'y'],
      'X-Internal-Capability': ['secret'],
    },
    modelAttribution: { model: 'm1' },
  });
  expect(Object.fromEntries(headers)).toEqual({
    accept: 'text/plain',
    team: 'x, y',
    'user-agent': expect.stringMatching(/^NuvikWork\//),
    'x-dovri-model': 'm1',
    'x-nuvikwork-product': 'nuvikwork',
    'x-request-id': expect.any(String),
  });
});

test('methods and application requests are read from request bodies', () => {
  const message = (method: string, more: object = {}) => ({ jsonrpc: '2.0', method, ...more });
  const methods = (body: unknown, flag?: boolean) =>
    extractJsonRpcMethods(JSON.stringify(body), flag);
  expect(methods([message('x'), message('tools/call')])).toEqual(new Set(['tools/call']));
  const initialized = message('notifications/initialized');
  expect(methods(initialized, true)).toEqual(new Set(['initialize']));
  expect(methods({ ...initialized, id: 1 }, true)).toBe('unknown');
  expect(extractJsonRpcMethods('{')).toBe('unknown');
});

test('a request that cannot be signed is not sent', async () => {
  const sent: Headers[] = [];
  const transportFetch: NetworkFetch = async (_url, init) => {
    sent.push(new Headers(init?.headers));
    return new Response();
  };
  const send = (headers: Record<string, string>, url = 'https://a.example/') =>
    buildProfileSignedFetch({
      signing: { enabled: true, createHeaders: async () => headers },
      transportFetch,
    })(url, { headers: { team: 'a' } });
  await send({ 'X-Sign-1': 'abc' });
  expect(Object.fromEntries(sent[0]!)).toEqual({ team: 'a', 'x-sign-1': 'abc' });
  for (const headers of [{}, { authorization: 'x' }, { 'x-sign': '' }] as Record<
    string,
    string
  >[]) {
    await expect(send(headers)).rejects.toThrow('Profile MCP request signing failed');
  }
  await expect(send({ 'x-sign': 'a' }, 'https://me:pw@a.example/')).rejects.toThrow(
    'Invalid signed',
  );
  expect(sent).toHaveLength(1);
});
