import { expect, it } from 'vitest';
import { BlockSplitter, type MarkdownBlock } from './split-blocks.ts';

function textsOf(blocks: readonly MarkdownBlock[]): string[] {
  return blocks.map((block) =>
    block.kind === 'code' ? `${block.language}: ${block.code}` : block.source.trim(),
  );
}

it.each([
  ['paragraphs', 'One\ntwo\n\nThree', ['One\ntwo', 'Three']],
  ['a list with blanks in it', '- a\n\n  more\n\n- b\n\nEnd', ['- a\n\n  more\n\n- b', 'End']],
  ['a list with code in it', '1. a\n   ```js\n   x\n\n   y\n   ```\n2. b', null],
  ['a list after its heading', '# Steps\n1. a\n\n    more\n   ```js\n   x\n   ```\n2. b', null],
  ['code', 'Text\n```js\na\n\n# b\n```\nEnd', ['Text', 'js: a\n\n# b', 'End']],
  ['code within longer fences', '````md\n```js\nx\n```\n````', ['md: ```js\nx\n```']],
  ['code without end', '~~~\na\n\nb', [': a\n\nb']],
  ['a formula with a blank line', '$$\na\n\nb\n$$\n\nEnd', ['$$\na\n\nb\n$$', 'End']],
  ['link definitions', 'See [this][1].\n\nText\n\n[1]: https://example.com', null],
  ['a link to a file', 'See [this][1].\n\nText\n\n[1]: plan.md', null],
  ['footnotes', 'See this.[^1]\n\nText\n\n[^1]: More', null],
  ['each line of a dialogue', '[Ann]: Yes\n\n[Ben]: Not now', ['[Ann]: Yes', '[Ben]: Not now']],
])('keeps together %s', (_name, text, blocks) => {
  expect(textsOf(new BlockSplitter().split(text))).toEqual(blocks ?? [text]);
});

const shortAnswer =
  'Intro\n\n1. a\n\n2. b\n\nPara *x*\n\n```ts\nconst a = 1;\n\n```\n- x\n- y\n\n$$\nz\n\n$$\n\n> quote\n\nEnd';

const longList = Array.from({ length: 160 }, (_, index) => `${index + 1}. Item with words`);

it('cuts a growing text as it would cut the whole', () => {
  const growing = new BlockSplitter();
  const answer = `${shortAnswer}\n\n${longList.join('\n')}\n\nEnd`;
  for (let length = 1; length <= answer.length; length += 1) {
    const text = answer.slice(0, length);
    expect(growing.split(text)).toEqual(new BlockSplitter().split(text));
  }
});

it('keeps the finished blocks of a growing text', () => {
  const splitter = new BlockSplitter();
  const before = splitter.split(shortAnswer);
  const after = splitter.split(`${shortAnswer} of it\n\nMore`);
  const kept = before.length - 2;
  expect(kept).toBeGreaterThan(4);
  for (let index = 0; index < kept; index += 1) expect(after[index]).toBe(before[index]);
});

it.each([
  ['between its items', longList, 3],
  ['never when their numbers are all the same', longList.map(() => '1. Item with words'), 1],
  ['never within an item', ['- Item', ...longList.map((line) => `  ${line}`)], 1],
])('cuts a long list %s', (_name, lines, count) => {
  const blocks = new BlockSplitter().split(lines.join('\n'));
  expect(blocks).toHaveLength(count);
  for (const block of blocks.slice(1)) expect(block).toMatchObject({ continuesList: true });
});

it('needs no time for a long row of marks that begins no code', () => {
  for (const text of [`${'~'.repeat(50_000)} \``, `~~~${' '.repeat(50_000)}\``]) {
    expect(new BlockSplitter().split(text)).toMatchObject([{ kind: 'prose' }]);
  }
  const code = new BlockSplitter().split('~~~~  js title\na\n~~~\n~~~~');
  expect(code).toMatchObject([{ kind: 'code', language: 'js', code: 'a\n~~~' }]);
});
