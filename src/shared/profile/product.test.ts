import { expect, test } from 'vitest';
import { resolveDistributionChannelConfig } from './distribution-channel.ts';
import { resolvePublicWebsiteDomain, withDefaultCdnScheme } from './product-links.ts';
import { getBundleDisplayName, getLocalizedDisplayName, resolveLocaleGroup } from './product.ts';
import { getBuildNumberFromUpgradeVersion, parseVersion } from './release-version.ts';

test.each([
  ['zh_TW', 'zhHant'],
  ['zh-Hant-CN', 'zhHant'],
  ['zh-Hans-HK', 'zhHans'],
  ['ZH', 'zhHans'],
  ['zhx', 'default'],
  ['', 'default'],
])('"%s" is written in %s', (tag, group) => {
  expect(resolveLocaleGroup(tag)).toBe(group);
});

test('the name is Latin for readers of other languages, not for the operating system', () => {
  expect(getLocalizedDisplayName([' ', 'en-US'])).toBe('NuvikWork');
  expect(getLocalizedDisplayName(['zh-HK'])).toBe('努维办公');
  expect(getLocalizedDisplayName(['en'], { default: 'Acme', zhHans: '顶点' })).toBe('Acme');
  expect(getBundleDisplayName(['en-US'])).toBe('努维办公');
});

test.each([
  ['1.4.2', { core: [1, 4, 2], buildNumber: 0 }, 'unknown'],
  ['1.4.2-87', { core: [1, 4, 2], buildNumber: 87 }, '87'],
  ['1.4.2-rc-1.5', { core: [1, 4, 2], tag: 'rc-1', buildNumber: 5 }, '5'],
  ['01.4.2', undefined, 'unknown'],
  ['1.4.2-beta', undefined, 'unknown'],
  [' 1.4.2', undefined, 'unknown'],
  ['9007199254740992.0.0', undefined, 'unknown'],
])('reads the release version "%s"', (version, expected, build) => {
  expect(parseVersion(version)).toEqual(expected);
  expect(getBuildNumberFromUpgradeVersion(version)).toBe(build);
});

test.each([' Website ', '', '--'])(
  'the channel "%s" is the website and adds no attribution',
  (raw) => {
    expect(resolveDistributionChannelConfig(raw)).toEqual({
      distributionChannel: 'website',
      loginAttributionQueryParams: {},
    });
  },
);

test('a partner channel is normalised and attributed', () => {
  expect(
    resolveDistributionChannelConfig('(Partner Store-01)').loginAttributionQueryParams,
  ).toEqual({ utm_source: 'affiliate', utm_medium: 'partner_store_01', utm_campaign: 'online' });
});

test('links depend on the product word and the configured domains', () => {
  expect(resolvePublicWebsiteDomain('zevudazevud', 'acme.example')).toBe('acme.example');
  expect(['', 'HTTP://a', 'a'].map((value) => withDefaultCdnScheme(value))).toEqual([
    '',
    'HTTP://a',
    'https://a',
  ]);
});
