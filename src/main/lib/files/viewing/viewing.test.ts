import { renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { SchemeRegistry } from '#platform/shell/host/scheme-registry.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { serveDocumentFrame } from './document-frame-scheme.ts';
import { HtmlPreviews } from './html-previews.ts';
import { readViewedText } from './read-text.ts';
import { watchFile } from './watch-file.ts';

/** Encodes a text by looking its characters up among all sequences of one and two bytes. */
function encode(text: string, encoding: string): Buffer {
  const decoder = new TextDecoder(encoding);
  const codes = new Map<string, number[]>();
  for (let code = 0xff_ff; code >= 0; code -= 1) {
    const bytes = code > 0xff ? [code >> 8, code & 0xff] : [code];
    codes.set(decoder.decode(Uint8Array.from(bytes)), bytes);
  }
  return Buffer.from(Array.from(text, (character) => codes.get(character)!).flat());
}

it.each([
  ['windows-1252', 'Artikel;Preis\nKäse;3,50\nSüßwaren;12,00\nGröße;1'],
  ['windows-1252', 'name,city\nRené,Orléans\nZoë,Besançon'],
  ['gbk', '姓名,部门\n张三,销售\n李四,财务'],
  ['big5', '姓名,部門,說明\n張三,銷售,這是我們公司今年的第一個產品\n李四,財務,他們在台北工作'],
  ['shift_jis', '名前,部署\nさとう,えいぎょうのしごとです\nすずき,けいりのしごとです'],
  ['windows-1251', 'Имя;Отдел\nИванов;Отдел продаж и поставок\nПетрова;Бухгалтерия и контроль'],
])('reads a table in %s', async (encoding, content) => {
  const file = path.join(temporaryDirectory(), 'table.csv');
  writeFileSync(file, encode(content, encoding));
  expect(await readViewedText(file)).toMatchObject({ state: 'ready', content });
});

it('follows a file that is replaced, deleted and written again', async () => {
  const file = path.join(temporaryDirectory(), 'a.md');
  writeFileSync(file, '1');
  const states = watchFile({ authorize: async () => file, intervalMs: 1 });
  const next = async () => (await states.next()).value as unknown;
  expect(await next()).toMatchObject({ state: 'ready', size: 1 });
  writeFileSync(`${file}.new`, '22');
  renameSync(`${file}.new`, file);
  expect(await next()).toMatchObject({ size: 2 });
  rmSync(file);
  expect(await next()).toEqual({ state: 'missing' });
  writeFileSync(file, '333');
  expect(await next()).toMatchObject({ size: 3 });
});

it.each(['/index.html', '/assets/..%2F..%2F..%2Fpackage.json', '/pdfjs/package.json'])(
  'does not serve %s to the document frame',
  async (pathname) => {
    const response = await serveDocumentFrame(new Request(`document-viewer://frame${pathname}`));
    expect(response.status).toBe(404);
  },
);

it('gives an HTML preview a host name that every browser can resolve', async () => {
  const file = path.join(temporaryDirectory(), 'page.html');
  writeFileSync(file, '<!doctype html>');
  const previews = new HtmlPreviews({ authorize: async () => file });
  const preview = await runWithTestIdentity(() => previews.openOwn(file, async () => file));
  const origin = 'http://a.localhost:1';
  const registry = new SchemeRegistry({ secret: () => 'secret', origin: () => origin });
  registry.register('html-preview', (request) => previews.serve(request));
  const { hostname } = new URL(registry.toPageAddress(preview.address));
  preview.close();
  expect(Math.max(...hostname.split('.').map(({ length }) => length))).toBeLessThanOrEqual(63);
});
