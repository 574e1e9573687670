import { expect, it } from 'vitest';
import {
  redactSensitiveFields,
  sanitizeFeedbackDiagnosticMaterial,
  sanitizeFeedbackDiagnosticText,
} from './feedback-redaction.ts';

it.each<readonly [string, string]>([
  ['{"password": "a\\"b", "user": "me"}', '{[redacted], "user": "me"}'],
  [`{"token":{"a":["}",'x]']},"user":1}`, '{[redacted],"user":1}'],
  ['a {"token":{"a":[1}},"user":1}', 'a {[redacted]'],
  ['x\nAuthorization: Digest a, b\nHost: c', 'x\n[redacted]'],
  ["{'API\\u005fKEY' = 'a', n: 1}", '{[redacted], n: 1}'],
  ...['Access-Key-Id', 'access_token', 'X-Amz-Signature', 'API_KEY', 'screenshots'].map(
    (name) => [`${name}: 1`, '[redacted]'] as const,
  ),
  ...['tokens: 1', 'my_token: 1', 'passwords: 1', '"to\\xken": 1'].map(
    (text) => [text, text] as const,
  ),
])('redacts the named values of %s', (text, expected) => {
  expect(redactSensitiveFields(text)).toBe(expected);
});

it.each([
  ['GET https://me:pw@host:81/a?b=c#d 5', 'GET https://host:81/a 5'],
  [
    'POST https://hooks.example/services/T01/B02/x8GhQ2mNp4RtYw6Z failed',
    'POST https://hooks.example/services/T01/B02/[redacted] failed',
  ],
  ['curl -u me:secret https://host/a', 'curl -u [redacted] https://host/a'],
  ['PGPASSWORD=a', '[redacted]'],
  ['x-api-key: a', '[redacted]'],
  ['open file:///home/me/a "x"', 'open [redacted] "x"'],
  ['(-----begin rsa private key-----\na\n-----END RSA PRIVATE KEY-----) b', '([redacted]) b'],
  ['-----BEGIN PRIVATE KEY-----\na b', '[redacted]'],
  ['bearer abc, next', '[redacted], next'],
  ['a eyJhbGciOi.eyJzdWIi.c2ln b', 'a [redacted] b'],
  ['id LTAI5tAbCdEf1234 x', 'id [redacted] x'],
  ['open C:\\Users\\me or \\\\server\\x', 'open [redacted] or [redacted]'],
  ['/home/me: at (/usr/bin/x) and=/etc a/b', '[redacted] at ([redacted] and=[redacted] a/b'],
  [`${'a'.repeat(127)} ${'a'.repeat(128)}`, `${'a'.repeat(127)} [redacted]`],
])('sanitises %s', (text, expected) => {
  expect(sanitizeFeedbackDiagnosticText(text)).toBe(expected);
});

it('cuts a text between characters before any rule applies', () => {
  expect(sanitizeFeedbackDiagnosticText('ab 密码', 7)).toBe('ab 密');
  expect(sanitizeFeedbackDiagnosticText('password=1', 8)).toBe('password');
});

it('keeps the structure of material, the origins of addresses and nothing of the user', () => {
  const material = {
    refreshToken: 'a',
    dnsCacheEntries: [1],
    tokenizer: 'b',
    'api-key': 'c',
    'Proxy-Authorization': 'd',
    privatePath: 'e',
    name: 'Failed to open "C:\\Users\\me\\a b.txt" for https://me:x@host:81/a?b=c. ⟪URL7⟫',
    list: [{ ok: true, address: 'wss://host/path and http://[' }, null, 5],
  };
  expect(sanitizeFeedbackDiagnosticMaterial(material)).toEqual({
    name: 'Failed to open [路径已省略] for https://host:81/ [URL]',
    list: [{ ok: true, address: 'wss://host/ and [URL]' }, null, 5],
  });
});
