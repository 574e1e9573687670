import { expect, it } from 'vitest';
import { detectApplicationLanguage } from './languages.ts';

it.each([
  ['zh-CN', 'zh'],
  ['zh-Hant-HK', 'zh-HK'],
  ['zh_TW', 'zh-TW'],
  ['zh-Hant', 'zh-TW'],
  ['pt-PT', 'pt-BR'],
  ['ja', 'ja'],
  ['en-GB', 'en'],
  ['fr', 'en'],
])('reads %s as %s', (language, detected) => {
  expect(detectApplicationLanguage(language)).toBe(detected);
});
