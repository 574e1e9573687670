import { expect, it } from 'vitest';
import { readWebIdentityCredential, requireWebIdentityOrigin } from './web-identity-credential.ts';

const tokenUntil = (exp: number): string =>
  `a.${Buffer.from(JSON.stringify({ exp })).toString('base64url')}.c`;
const good = tokenUntil(4_000_000_000);
const other = tokenUntil(4_000_000_001);
const ambiguous = 'identity response has no unambiguous token cookie';

function readFrom(cookies: readonly string[]) {
  const headers = new Headers();
  for (const cookie of cookies) headers.append('set-cookie', cookie);
  return readWebIdentityCredential(new Response(null, { headers }));
}

it.each([
  [[`TOKEN=${good}; Path=/; Max-Age=60`, 'theme=dark', `token=${good}`]],
  [[`token=${other}; Max-Age=0; Expires=Fri, 01 Jan 2100 00:00:00 GMT`, `token=${good}`]],
  [[`token=${other}; Expires=Thu, 01 Jan 1970 00:00:00 GMT`, `token=${good}`]],
])('finds the one token among the cookies %j', (cookies) => {
  expect(readFrom(cookies)).toEqual({ token: good, expiresAt: '2096-10-02T07:06:40.000Z' });
});

it.each([
  [[`token=${good}`, `token=${other}`], ambiguous],
  [[`token=${good}`, 'token= '], ambiguous],
  [['theme=dark'], ambiguous],
  [[`token=${tokenUntil(1)}`], 'identity token expiry is invalid'],
  [['token=nonsense'], 'identity token expiry is invalid'],
])('rejects the cookies %j', (cookies, failure) => {
  expect(() => readFrom(cookies)).toThrow(failure);
});

it('accepts only a plain HTTPS origin', () => {
  expect(requireWebIdentityOrigin('https://Login.example/')).toBe('https://login.example');
  for (const wrong of ['http://login.example', 'https://login.example/a', 'login.example']) {
    expect(() => requireWebIdentityOrigin(wrong)).toThrow('web identity origin is invalid');
  }
  expect(() => requireWebIdentityOrigin(undefined)).toThrow('web identity origin is missing');
});
