import { expect, it } from 'vitest';
import { getPreferredSystemLanguages, getRegionalLocale } from './system-languages.ts';

it('lists each preferred language once, in the order of the system', () => {
  const readLocale = (): string => 'en-US';
  const env = { LANGUAGE: 'zh_CN:en', LANG: 'zh_CN.UTF-8' };
  expect(getPreferredSystemLanguages({ env, readLocale })).toEqual(['zh-CN', 'en', 'en-US']);
  expect(getPreferredSystemLanguages({ env: { LC_ALL: 'C' }, readLocale })).toEqual(['en-US']);
});

it('takes the region from the settings for dates', () => {
  const readLocale = (): string => 'de-AT';
  const regionOf = (platform: NodeJS.Platform, env: NodeJS.ProcessEnv) =>
    getRegionalLocale({ platform, env, readLocale });
  expect(regionOf('linux', { LANG: 'en_US.UTF-8', LC_TIME: 'en_GB.UTF-8' })).toBe('en-GB');
  expect(regionOf('linux', { LANG: 'C.UTF-8' })).toBeUndefined();
  expect(regionOf('win32', {})).toBe('de-AT');
});
