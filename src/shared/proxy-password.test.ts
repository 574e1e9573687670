import { expect, it } from 'vitest';
import { escapeCredentials, hidePassword, restorePassword } from './proxy-password.ts';

it.each([
  ['http://proxy.example:80', 'http://proxy.example:80'],
  ['http://ann@proxy.example:80', 'http://ann@proxy.example:80'],
  ['socks5://ann:密码$&:@x@[::1]:1080', 'socks5://ann:••••••@[::1]:1080'],
  ['http://ann@corp.example:secret@proxy:80', 'http://ann@corp.example:••••••@proxy:80'],
])('shows %s without its password, and saves it unchanged', (stored, shown) => {
  expect(hidePassword(stored)).toBe(shown);
  expect(restorePassword(shown, stored)).toBe(stored);
});

it('keeps the password when the port changes, and takes a newly typed one', () => {
  const stored = 'http://ann:old@proxy:80';
  expect(restorePassword('http://ann:••••••@proxy:81', stored)).toBe('http://ann:old@proxy:81');
  expect(restorePassword('http://ann:new@proxy:80', stored)).toBe('http://ann:new@proxy:80');
});

it.each([
  ['http://ann:50%off@proxy:80', 'http://ann:50%25off@proxy:80'],
  ['http://a%40b:100%@proxy:80', 'http://a%40b:100%25@proxy:80'],
  ['http://ann:50%25off@proxy:80', 'http://ann:50%25off@proxy:80'],
  ['http://proxy:80', 'http://proxy:80'],
])('makes the credentials of %s fit to be decoded', (typed, escaped) => {
  expect(escapeCredentials(typed)).toBe(escaped);
});
