import { describe, expect, it } from 'vitest';
import { destination, markdownEmbeddedAssets } from './markdown-assets.ts';

const urlsOf = (text: string): string[] => markdownEmbeddedAssets(text).map(({ url }) => url);

it.each([
  ['inline images', '![a](one.png) and ![b](two.png "title")', ['one.png', 'two.png']],
  ['no links', '[a](one.png) <a href="two.png">', []],
  ['spaces in angle brackets', '![a](<one two.png>)', ['one two.png']],
  ['balanced parentheses', '![a](one_(1).png) )', ['one_(1).png']],
  ['no unbalanced ones', '![a](one_(1.png)', []],
  ['escapes and entities', String.raw`![a](one\)&amp;two.png)`, ['one)&two.png']],
  ['an address on the next line', '![a](\n  one.png\n  (title)\n)', ['one.png']],
  ['one backslash', String.raw`\![a](one.png)`, []],
  ['two backslashes', String.raw`\\![a](one.png)`, ['one.png']],
  ['a comment', '<!-- ![a](one.png) --> ![b](two.png) <!-- ![c](three.png)', ['two.png']],
  ['a fence', '```md\n![a](one.png)\n``\n````\n![b](two.png)', ['two.png']],
  ['an open fence', '~~~\n![a](one.png)\n```\n![b](two.png)', []],
  ['code', '`![a](one.png)` ``![b](`two.png)`` ` ![c](three.png)', ['three.png']],
  ['brackets in the text', '![a [b] c](one.png)', ['one.png']],
  ['no closing bracket', '![a ![b](one.png)', ['one.png']],
  [
    'HTML',
    `<img alt="x" src="one.png"/><VIDEO controls SRC=two.mp4 poster='three.png'><img poster="no.png"><image src="no.png">`,
    ['one.png', 'two.mp4', 'three.png'],
  ],
  [
    'references',
    '![Ä  b][] ![x][ä B] ![c]\n\n[ä b]: one.png\n[Ä B]: two.png',
    ['one.png', 'one.png'],
  ],
  ['a hidden definition', '![a]\n\n```\n[a]: one.png\n```', []],
])('finds %s', (_what, text, urls) => {
  expect(urlsOf(text)).toEqual(urls);
});

describe('the range of a reference', () => {
  const replace = (text: string): string => {
    const [found] = markdownEmbeddedAssets(text);
    const { start, end, prefix = '', suffix = '' } = found!;
    return `${text.slice(0, start)}${prefix}NEW${suffix}${text.slice(end)}`;
  };

  it.each([
    ['![图](<one two.png> "t") end', '![图](<NEW> "t") end'],
    [`<img src='a.png' alt="">`, `<img src='NEW' alt="">`],
    ["![a][b].\n\n[b]: one.png 'It'", "![a](NEW 'It').\n\n[b]: one.png 'It'"],
    ['![b]!\n\n[b]:\n  <one.png>', '![b](NEW)!\n\n[b]:\n  <one.png>'],
  ])('lets another address take its place in %j', (text, replaced) => {
    expect(replace(text)).toBe(replaced);
  });
});

it('says where the text goes on after a destination', () => {
  expect(destination('x  a(b) c', 1)).toEqual({ start: 3, end: 7, next: 7, url: 'a(b)' });
  expect(destination('<a b>)', 0)).toEqual({ start: 1, end: 4, next: 5, url: 'a b' });
  for (const text of ['<a\nb>', '<a', '', ' ) ']) {
    expect(destination(text, 0)).toMatchObject({ url: '', invalid: true });
  }
});

it('reads crafted texts before the test times out, which quadratic time would not', () => {
  const length = 400_000;
  const pieces = ['![', '![a](', '![a](b "', '<img a=', '[a]:\n', '`` ` ', '\\', '```\n'];
  for (const piece of pieces) {
    const text = piece.repeat(length / piece.length);
    expect(markdownEmbeddedAssets(`${text}![a](b${' '.repeat(length)}${piece}`)).toEqual([]);
  }
});
