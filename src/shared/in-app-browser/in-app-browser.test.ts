import { expect, test } from 'vitest';
import { normalizeInAppBrowserUrl } from './browser-url.ts';
import {
  createInAppBrowserGuestBootstrapUrl,
  parseInAppBrowserGuestBootstrapUrl,
} from './guest-bootstrap.ts';
import {
  describeInAppBrowserSessionForLog,
  getInAppBrowserSessionKey,
  getInAppBrowserSessionRef,
} from './session-ref.ts';

test.each<[string, string | undefined]>([
  ['  example.com ', 'https://example.com/'],
  ['HTTP://Example.com/a b', 'http://example.com/a%20b'],
  ['http://127.0.0.1:3000/x', 'http://127.0.0.1:3000/x'],
  ['http://user:pass@127.0.0.1/', 'http://user:pass@127.0.0.1/'],
  ['', undefined],
  ['https://', undefined],
  ['harbour news', undefined],
  ['localhost:3000', undefined],
  ['http://2130706433/', undefined],
  ['http://0x7f.0.0.1/', undefined],
  ['http://127.1/', undefined],
  ['http:127.0.0.1', undefined],
  ['file:///etc/passwd', undefined],
  ['javascript:alert(1)', undefined],
])('the address for "%s" is %s', (text, address) => {
  expect(normalizeInAppBrowserUrl(text)).toBe(address);
});

const scope = { runtimeId: 'r', generation: 2 };

test.each<[unknown, string]>([
  ['chat', 'chat'],
  [{ subChatId: 'chat', tabId: 'ignored' }, 'chat'],
  [{ cloudSource: { kind: 'cloud', scope, taskId: 't' } }, 'cloud-browser:["r",2,"t"]'],
  [
    { cloudSource: { kind: 'cloud-draft', scope, draftId: 'd' } },
    'cloud-draft-browser:["r",2,"d"]',
  ],
  [
    { cloudSource: { kind: 'remote', scope, deviceId: 'p', taskId: 't' } },
    'remote-browser:["r",2,"p","t"]',
  ],
])('the key of %j is %s', (session, key) => {
  expect(getInAppBrowserSessionKey(session)).toBe(key);
});

test.each<[unknown, string]>([
  [' ', 'Browser local conversation is unavailable'],
  [{}, 'Browser local conversation is unavailable'],
  [[], 'Browser source is unavailable'],
  [null, 'Browser source is unavailable'],
  [{ cloudSource: { kind: 'other', scope } }, 'Browser task source is unavailable'],
  [{ cloudSource: {}, subChatId: 'a' }, 'Browser source cannot contain a local conversation'],
])('%j names no session', (input, message) => {
  expect(() => getInAppBrowserSessionRef(input)).toThrow(message);
  expect(describeInAppBrowserSessionForLog(input)).toEqual({ sourceKind: 'invalid' });
});

const bootstrap = { subChatId: 'chat', tabId: 't', guestGeneration: 1, identityGeneration: 1 };

test('a guest learns from its first address which tab it shows', () => {
  const address = createInAppBrowserGuestBootstrapUrl(bootstrap);
  expect(parseInAppBrowserGuestBootstrapUrl(address)).toEqual(bootstrap);
  expect(parseInAppBrowserGuestBootstrapUrl(address.replace('%7B', '%'))).toBeUndefined();
  expect(parseInAppBrowserGuestBootstrapUrl('https://example.com/')).toBeUndefined();
});

test.each([
  { guestGeneration: 0 },
  { guestGeneration: 1.5 },
  { identityGeneration: '1' },
  { tabId: 'x'.repeat(201) },
  { subChatId: 'x'.repeat(201) },
  { draftId: 'd' },
])('a guest with %j is refused', (fields) => {
  const record = { ...bootstrap, ...fields } as typeof bootstrap;
  const address = createInAppBrowserGuestBootstrapUrl(record);
  expect(parseInAppBrowserGuestBootstrapUrl(address)).toBeUndefined();
});
