import { expect, it } from 'vitest';
import { buildNoProxySummary, isProxyBypassed } from './bypass-list.ts';
import { isAddressPrivate, isHostPrivate } from '#platform/sandbox-network/private-address.ts';

it.each([
  ['http://localhost:3000', undefined, true],
  ['http://[::1]', undefined, true],
  ['http://127.8.0.1', '', true],
  ['https://a.test', undefined, false],
  ['https://a.test', '*', true],
  ['https://a.test', 'b.test, A.test', true],
  ['https://sub.a.test', '.a.test', true],
  ['https://nota.test', 'a.test', false],
  ['https://a.test', 'a.test:8443', false],
  ['https://a.test:8443', 'a.test:8443', true],
  ['http://10.1.2.3', '10.0.0.0/8', true],
  ['http://11.1.2.3', '10.0.0.0/8,1/99', false],
  ['http://[fd00::1]', 'fd00::/8', true],
  ['http://[fd00::1]:81', '[fd00::1]:81', true],
])('whether %s goes past the proxy with the list %j: %s', (origin, noProxy, expected) => {
  expect(isProxyBypassed(new URL(origin), noProxy)).toBe(expected);
});

it('says about a bypass list what gives no rule away', () => {
  expect(buildNoProxySummary('127.0.0.1:80, .Dovri.test,')).toMatchObject({
    present: true,
    rule_count: 2,
    contains_loopback: true,
    contains_dovri: true,
  });
  expect(buildNoProxySummary(undefined)).toMatchObject({ present: false, rule_count: 0 });
});

it('knows private addresses', () => {
  const hosts = ['localhost', '10.0.0.1', '198.19.0.1', '255.255.255.255', '1.2.3'];
  const others = ['8.8.8.8', '172.32.0.1', 'a.test'];
  expect([...hosts, ...others].filter(isHostPrivate)).toEqual(hosts);
  const addresses = ['::1', 'fd00::1', 'example.com', '10.0.0.1', '8.8.8.8'];
  expect(addresses.filter((address) => !isAddressPrivate(address))).toEqual(['8.8.8.8']);
});
