import { expect, test } from 'vitest';
import { createTranslator } from '#shared/locale/translate.ts';
import {
  buildNetworkErrorMessage,
  generatePKCE,
  getSafeErrorResponseDetail,
} from './old-account-sign-in.ts';

test('each sign-in gets a new verifier with its challenge', async () => {
  const [first, second] = await Promise.all([generatePKCE(), generatePKCE()]);
  expect(first.verifier).toMatch(/^[\w.~-]{43,128}$/);
  expect(first.challenge).toMatch(/^[\w-]{43}$/);
  expect(first).not.toEqual(second);
});

test('only harmless fields of an error response are kept', async () => {
  const read = (body: unknown) => getSafeErrorResponseDetail(new Response(JSON.stringify(body)));
  const message = 'm'.repeat(2000);
  expect(await read({ code: 7, message, email: 'a@example.com', detail: {} })).toEqual({
    code: 7,
    message: message.slice(0, 500),
  });
  for (const body of [[{ code: 7 }], { email: 'a@example.com' }, null])
    expect(await read(body)).toBeUndefined();
  expect(await getSafeErrorResponseDetail(new Response('<html>'))).toBeUndefined();
  expect(await getSafeErrorResponseDetail(new Response(null))).toBeUndefined();
  const broken = new Response(new ReadableStream({ pull: () => Promise.reject(new Error('cut')) }));
  expect(await getSafeErrorResponseDetail(broken)).toBeUndefined();
});

test('a network failure names the server, as far as it is known', () => {
  const t = createTranslator('en');
  const describe = (failure: Partial<Parameters<typeof buildNetworkErrorMessage>[0]>) =>
    buildNetworkErrorMessage({ type: 'unknown', rawMessage: 'reset', ...failure }, t);
  const endpoint = { address: '192.0.2.10', port: 443 };
  expect(describe({ type: 'connection_refused', code: 'ECONNREFUSED', ...endpoint })).toBe(
    'Cannot connect to server at 192.0.2.10:443 (ECONNREFUSED). Please check your network connection.',
  );
  expect(describe({ type: 'proxy_unreachable' })).toBe(
    'Cannot connect to proxy server (unknown). Please check your proxy settings.',
  );
  expect(describe({ type: 'timeout' })).toContain('timed out');
  expect(describe({})).toBe('Network error: reset');
});
