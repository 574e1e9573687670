import { expect, it } from 'vitest';
import { getPreferredSystemLanguages } from './system-languages.ts';

it('lists each preferred language once, in the order of the system', () => {
  const readLocale = (): string => 'en-US';
  const env = { LANGUAGE: 'zh_CN:en', LANG: 'zh_CN.UTF-8' };
  expect(getPreferredSystemLanguages({ env, readLocale })).toEqual(['zh-CN', 'en', 'en-US']);
  expect(getPreferredSystemLanguages({ env: { LC_ALL: 'C' }, readLocale })).toEqual(['en-US']);
});
