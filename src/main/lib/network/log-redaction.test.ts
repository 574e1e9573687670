import { expect, it } from 'vitest';
import { redactSecrets, sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import { readSecurityGatewayBlockMessage } from './security-gateway.ts';

it.each([
  ['https://me:pass@host/a?b=1', 'https://***@host/a?b=1'],
  ['https://host/?TOKEN=a&x=1&TOKEN=b', 'https://host/?TOKEN=***&x=1'],
  ['https://host/callback#access_token=a', 'https://host/callback#***'],
  ['https://host/docs#part', 'https://host/docs#part'],
  ['ui://view/page?x=1#y', 'ui://view/page'],
  [
    'http://app.localhost/identity-workbench/a/b?c=d',
    'http://app.localhost/identity-workbench/[resource]',
  ],
  ['no address', '[invalid URL]'],
])('logs %s as %s', (address, expected) => {
  expect(sanitizeLogUrl(address)).toBe(expected);
});

it.each([
  ['Authorization: Bearer abc.def\nHost: x', 'Authorization: [REDACTED]\nHost: x'],
  ['set-cookie: a=1; b=2', 'set-cookie: [REDACTED]'],
  ['{"access_token": "a\\"b", "user": "me"}', '{"access_token": [REDACTED], "user": "me"}'],
  ['?code=12&page=3', '?code=[REDACTED]&page=3'],
])('takes the secret out of %j', (text, expected) => {
  expect(redactSecrets(text)).toBe(expected);
});

const blockPage =
  '<html><title>403</title><p>岚盾: 您要访问的域名不在安全策略默认允许的范围内</p> token=abc</html>';

it.each([
  [403, blockPage, '岚盾: 您要访问的域名不在安全策略默认允许的范围内 token=[REDACTED]'],
  [403, '岚盾', undefined],
  [404, blockPage, undefined],
  [403, `${' '.repeat(70_000)}${blockPage}`, undefined],
])('knows whose answer a %i was', async (status, body, expected) => {
  const response = new Response(body, { status });
  const options = { deadlineMs: Date.now() + 1000 };
  expect(await readSecurityGatewayBlockMessage(response, options)).toBe(expected);
});

it('does not wait for a block page beyond the deadline', async () => {
  let isCancelled = false;
  const body = new ReadableStream({ cancel: () => void (isCancelled = true) });
  const response = new Response(body, { status: 403 });
  const options = { deadlineMs: Date.now() + 20 };
  expect(await readSecurityGatewayBlockMessage(response, options)).toBeUndefined();
  expect(isCancelled).toBe(true);
  expect(body.locked).toBe(false);
});

it('leaves a body alone that somebody else is reading', async () => {
  const response = new Response(blockPage, { status: 403 });
  response.body!.getReader();
  const options = { deadlineMs: Date.now() + 10_000 };
  expect(await readSecurityGatewayBlockMessage(response, options)).toBeUndefined();
});

it('handles a block page that is full of unclosed tags', async () => {
  const message = '岚盾 您要访问的域名不在安全策略默认允许的范围内';
  const response = new Response(`${message}${'<'.repeat(65_000)}`, { status: 403 });
  const options = { deadlineMs: Date.now() + 10_000 };
  expect(await readSecurityGatewayBlockMessage(response, options)).toBe(message);
});
