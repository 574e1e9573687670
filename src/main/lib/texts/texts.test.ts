import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { resolveApiErrorTextKey } from '#shared/messages/api-error-texts.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { getApiErrorOverrides, getApiErrorTranslation } from './api-error-translation.ts';
import { DynamicTextService } from './dynamic-text-service.ts';
import { QUERY_UI_LOCALE_RESOURCES, toInlineScriptLiteral } from './query-page-locales.ts';
import { TextCache } from './text-cache.ts';

const log = silentLogger;

it('starts from the last good texts of the same server, else from the packaged ones', async () => {
  let body = JSON.stringify({ version: 1, data: { en: { a: 'fetched' } } });
  const origin = `http://127.0.0.1:${await startServer((_incoming, outgoing) => outgoing.end(body))}`;
  const [cacheDirectory, fallbackDirectory] = [temporaryDirectory(), temporaryDirectory()];
  writeFileSync(path.join(fallbackDirectory, 'n.json'), '{"en":{"a":"packaged"}}');
  const cache = new TextCache({ cacheDirectory, fallbackDirectory, log });
  const start = (url = origin) =>
    new DynamicTextService({ cache, getBaseUrl: () => url, fetch, log });

  const service = start();
  expect([service.getSync('n', 'ja'), service.getSync('n', 'zh')]).toEqual([{ a: 'packaged' }, {}]);
  await service.refresh('n');
  body = '{"version":2,"data":{"en":{"a":7}}}';
  await service.refresh('n');
  const texts = [service, start(), start('https://other.test')].map(
    (one) => one.getSync('n', 'en').a,
  );
  expect(texts).toEqual(['fetched', 'fetched', 'packaged']);

  for (const damaged of ['{"data":{}}', '{"version":1}', '{']) {
    writeFileSync(path.join(cacheDirectory, 'n.json'), damaged);
    expect(cache.readDiskCache('n')).toBeUndefined();
  }
});

it('takes each text of an error from the profile, else the server, else the package', () => {
  const published = {
    'error.10413.message': 'Server',
    'error.10413.button': 'Go',
    'error.7.title': 'Seven',
  };
  const action = { name: 'Ask', url: 'https://desk.test/' };
  const sources = {
    dynamicTexts: { getSync: () => published },
    resolveImageTooLarge: () => ({ message: 'Profile' }),
    resolveCreditShortage: () => ({ title: 'Ask Ann', description: 'She buys credits', action }),
  };
  expect(getApiErrorTranslation(10413, 'en', sources)).toEqual({
    title: 'An image is too large',
    message: 'Profile',
    button: 'Go',
  });
  expect(getApiErrorTranslation(7, 'zh', sources)).toMatchObject({
    title: 'Seven',
    message: '回答未能完成，请重试。',
  });
  expect(getApiErrorOverrides('117', 'en', sources)).toEqual({
    title: 'Ask Ann',
    message: 'She buys credits',
    link: action,
  });
  const titles = [110, 404, 8].map((code) => getApiErrorTranslation(code, 'pt-BR', sources).title);
  expect(titles).toEqual([
    'Seus créditos acabaram',
    'This model is not available',
    'Algo deu errado',
  ]);
});

it('files exhausted credits by who pays, and both limits under one key', () => {
  const keys = [true, false, undefined].map((isPersonal) =>
    resolveApiErrorTextKey(402, isPersonal),
  );
  expect(keys).toEqual(['credit-personal', 'credit-enterprise', 'credit']);
  expect([10429, '429', 'other'].map((code) => resolveApiErrorTextKey(code))).toEqual([
    '429',
    '429',
    'other',
  ]);
});

it('writes tables into a page without ending its script', () => {
  const value = { title: QUERY_UI_LOCALE_RESOURCES.en.I18N.title, text: '</script>\u2028' };
  const literal = toInlineScriptLiteral(value);
  expect(literal).not.toMatch(/[<\u2028]/);
  expect(JSON.parse(literal)).toEqual({ ...value, title: 'NuvikWork results' });
});
