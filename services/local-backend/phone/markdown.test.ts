import { Window } from 'happy-dom';
import { beforeEach, expect, test, vi } from 'vitest';
import { renderMarkdown } from './markdown.ts';

beforeEach(() => {
  vi.stubGlobal('document', new Window().document);
  return () => void vi.unstubAllGlobals();
});

const render = (text: string): string =>
  renderMarkdown(text)
    .map(({ outerHTML }) => outerHTML)
    .join('');

test.each([
  ['Two\nlines\n\nand more', '<p>Two\nlines</p><p>and more</p>'],
  [
    '**a _b_ c** `**d**` ~~e~~',
    '<p><strong>a <em>b</em> c</strong> <code>**d**</code> <s>e</s></p>',
  ],
  ['2 * 3 * 4, some_file_name.py, \\*x\\*', '<p>2 * 3 * 4, some_file_name.py, *x*</p>'],
  ['## Plan\nGo', '<h2>Plan</h2><p>Go</p>'],
  [
    '1. a\n   - b\n     c\n   - d\n\n2. e\n- f',
    '<ol start="1"><li>a<ul><li>b\nc</li><li>d</li></ul></li><li>e</li></ol><ul><li>f</li></ul>',
  ],
  [
    '```ts\nconst a = `<b>`;\n\n# b\n```\nEnd',
    '<pre tabindex="0"><code>const a = `&lt;b&gt;`;\n\n# b</code></pre><p>End</p>',
  ],
  ['```\nstill written', '<pre tabindex="0"><code>still written</code></pre>'],
  [
    '| a | b |\n|---|:-:|\n| 1 | **2** |',
    '<table tabindex="0"><thead><tr><th>a</th><th>b</th></tr></thead><tbody><tr><td>1</td><td><strong>2</strong></td></tr></tbody></table>',
  ],
  ['| a\n\nb', '<p>| a</p><p>b</p>'],
  ['> wise\n> words\n\n---', '<blockquote><p>wise\nwords</p></blockquote><hr>'],
])('%j', (text, expected) => {
  expect(render(text)).toBe(expected);
});

test('a text adds nothing but text and links to web addresses', () => {
  const link = (href: string, label: string) =>
    `<a href="${href}" target="_blank" rel="noreferrer">${label}</a>`;
  expect(render('See https://a.example/b, or [c](https://d.example).')).toBe(
    `<p>See ${link('https://a.example/b', 'https://a.example/b')}, or ${link('https://d.example', 'c')}.</p>`,
  );
  for (const text of [
    '<img src=x onerror=alert(1)>',
    '[a](javascript:alert(1))',
    '![a](data:text/html,x)',
    '[a](/api/tasks)',
    '`<script>`',
  ]) {
    const shown = render(text);
    expect(shown.replaceAll(/<\/?(?:p|code)>/g, '')).not.toMatch(/</);
  }
  // Pictures would tell their server that somebody reads them.
  expect(render('![a](https://evil.example/?secret)')).toContain('<a href');
});

test('a line of endless marks is shown as it is, because to format it would take minutes', () => {
  for (const mark of ['**a ', '`a ``', '[a]('])
    expect(render(mark.repeat(200_000))).toBe(`<p>${mark.repeat(200_000)}</p>`);
});
