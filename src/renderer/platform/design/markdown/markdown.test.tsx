import { screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { renderPage, renderScreen } from '#renderer/test/render-page.tsx';
import { tambloOrigins } from '#shared/profile/origins.ts';
import { closeUnfinished } from './close-unfinished.ts';
import { filePathOf } from './file-links.tsx';
import { highlight } from './highlight.ts';
import type { HighlightAnswer, HighlightRequest } from './highlight-in-worker.ts';
import { Markdown, MarkdownView } from './markdown.tsx';
import { prepareSource, withoutFormulas } from './prepare-source.ts';

it('shows the signs of a formula where documents have them', async () => {
  const text = 'Rent $\\color{white}{900}$ and \\(x\\), $5\n\n```sh\necho $HOME\n```\n\nCosts $y$';
  const { content } = await draw(withoutFormulas(text));
  expect(content.textContent).toContain('Rent $\\color{white}{900}$ and \\(x), $5');
  expect(content.textContent).toMatch(/echo \$HOME[^]*Costs \$y\$/);
});

/** Stands in for the browser's threads. */
class HighlightWorker {
  onmessage?: (event: { data: HighlightAnswer }) => void;

  postMessage({ code, language }: HighlightRequest): void {
    this.onmessage?.({ data: { html: highlight(code, language), durationMs: 0 } });
  }

  terminate(): void {}
}

async function draw(text: string) {
  await MarkdownView.preload();
  const page = await renderPage(<Markdown text={text} />);
  const content = page.container.querySelector('.markdown')!;
  return { ...page, content };
}

it.each([
  ['amounts of money', 'From $5 to $10, or US$7–$9', 'From $5 to $10, or US$7–$9'],
  [
    'currency signs and price levels',
    'Sales ($), cost ($), $/kg, $/lb, $5 (in US$)\n- A ($$)\n- $$ and $$$',
    'Sales ($), cost ($), $/kg, $/lb, $5 (in US$)</p>\n<ul>\n<li>A ($$)</li>\n<li>$$ and $$$</li>',
  ],
  ['addresses with dollars', 'https://a.example/?$top=5', 'href="https://a.example/?$top=5"'],
  ['indented code with dollars', 'Run:\n\n    echo $HOME', 'echo $HOME<'],
  ['pipes in a table’s code', '|a|b|\n|-|-|\n|`x || y`|z|', '<code>x || y</code></td><td'],
  ['bold before a letter', '重点：**总收入：**上升', '重点：<strong>总收入：</strong>上升'],
  ['bold quotes within words', '和**“新客户”**带来', '和<strong>“新客户”</strong>带来'],
  ['lists in Arabic', '- مرحبا', '<ul dir="rtl">\n<li>مرحبا</li>'],
  ['English beside Arabic', 'مرحبا\n\nHello', '<p dir="rtl">مرحبا</p><p>Hello</p>'],
  [
    'tables in Arabic',
    '|مرحبا|\n|-|\n|12|',
    '<table dir="rtl"><thead><tr><th class="short" dir="rtl">',
  ],
  ['lines of Chinese', '第一行\n第二行', '第一行第二行'],
  ['line breaks in cells', '|a|\n|-|\n|b<br>c|', 'b<br>'],
  ['simple tags', 'CO<sub>2</sub> <u id=x>y</u>', 'CO<sub>2</sub> &lt;u id=x&gt;y&lt;/u&gt;'],
  ['other HTML', 'x <img src=x onerror=alert(1)>', 'x &lt;img src=x onerror=alert(1)&gt;'],
  ['code with dollars', '`$a` and `$b`', '<code>$a</code> and <code>$b</code>'],
  [
    'Windows paths',
    String.raw`In C:\desk\.notes, \\office\c$\_new, \\office\d$\b or [here](D:\_a.md) on C:\ `,
    String.raw`In C:\desk\.notes, \\office\c$\_new, \\office\d$\b or <span>here</span> on C:\</p>`,
  ],
  ['escaped Windows paths', String.raw`In C:\\desk\\.notes`, String.raw`In C:\desk\.notes</p>`],
  [
    'file names with spaces',
    '[One](a b (1).md), [two](https://b.example "a b.md") and `[c](c d.md)`',
    '<p><span>One</span>, <a href="https://b.example" title="https://b.example">two</a> and <code>[c](c d.md)</code>',
  ],
  ['products', '5*12*2, =A1*B1*(C1) and 2**3**2', '5*12*2, =A1*B1*(C1) and 2**3**2'],
  [
    'emphasis',
    'so (*very*) 将PDF**转换**成Word',
    'so (<em>very</em>) 将PDF<strong>转换</strong>成Word',
  ],
  ['Chinese products', '总价=单价*数量*12*折扣*2', '总价=单价*数量*12*折扣*2'],
  ['emphasis after an equation', '若x=1，则*必须*重算', '若x=1，则<em>必须</em>重算'],
  ['an emphasised result', '总价=*一百元*，含税', '总价=<em>一百元</em>，含税'],
  ['emphasis between words', '将PDF**转为**Word', '将PDF<strong>转为</strong>Word'],
  ['dialogues', '[Ann]: Yes\n\n[Ben]: Not now', '<p>[Ann]: Yes</p>'],
  ['sources that nothing refers to', '[1]: https://a.example', '[1]: <a href="https://a.example"'],
  ['sources', 'See [1].\n\n[1]: https://a.example', '<p>See <a href="https://a.example"'],
  ['links that run', '[x](javascript:alert%281%29)', '<span>x</span>'],
])('reads %s as people do', async (_name, text, html) => {
  const { content } = await draw(text);
  expect(content.innerHTML).toContain(html);
  expect(content.textContent).not.toContain('\uFEFF');
});

it.each(['`', '>', '1. '])('is soon done with an endless row of %j', async (mark) => {
  const row = `${mark.repeat(100_000)}a`;
  const { content } = await draw(`${row}\n\nThe end`);
  expect(content.textContent).toContain('The end');
});

it('draws formulas, however they are marked', async () => {
  const { content } = await draw(
    [
      String.raw`Let $x^2$ and \(y\), at \(\$5 \times 3\). So`,
      String.raw`\[ z \]`,
      'where $$v$$ is',
      String.raw`- $$\begin{aligned}`,
      String.raw`  a \\% the first`,
      String.raw`  + b \end{aligned}$$`,
      '- The end',
      '',
      '> $$',
      '> q',
      '> $$',
    ].join('\n'),
  );
  await waitFor(() => expect(content.querySelectorAll('.katex')).toHaveLength(7));
  expect(content.querySelectorAll('.katex-display')).toHaveLength(3);
  expect(content.querySelector('.katex-error')).toBeNull();
  expect(content.querySelector('li:last-child')?.textContent).toBe('The end');
  expect(content.querySelector('blockquote annotation')?.textContent).toBe('q');
});

it.each([
  String.raw`\rule{99999em}{99999em}`,
  String.raw`\raisebox{-99999em}{x}`,
  String.raw`\begin{matrix}a\\[-99999em]b\end{matrix}`,
])('draws no formula so large that what follows is out of reach: %s', async (formula) => {
  const { content } = await draw(String.raw`So $${formula}$ holds, as does $\frac12$`);
  await waitFor(() => expect(content.querySelector('.katex')).not.toBeNull());
  const styles = Array.from(content.querySelectorAll('[style]'), (part) =>
    part.getAttribute('style'),
  );
  expect(styles.join(' ')).toContain('1.1901em');
  expect(styles.join(' ')).not.toMatch(/(?<![.\d])\d{4}/);
});

it('limits how deep elements nest and how long a text is, which would crash the window', async () => {
  const word = 'AV'.repeat(3000);
  const { content } = await draw(
    [
      `$${'\\sqrt{'.repeat(300)}x${'}'.repeat(300)}$`,
      `**${word}**`,
      `$$${'{'.repeat(100_000)}$$`,
      'The end',
    ].join('\n\n'),
  );
  await waitFor(() => expect(content.querySelector('.katex')).not.toBeNull());
  const depthOf = (element: Element | null): number =>
    element === content || !element ? 0 : 1 + depthOf(element.parentElement);
  const depths = Array.from(content.querySelectorAll('*'), depthOf);
  expect(Math.max(...depths)).toBeLessThan(250);
  const texts = document.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) expect(texts.currentNode.textContent!.length).toBeLessThan(1100);
  expect(content.querySelector('strong')?.textContent).toBe(word);
  expect(content.textContent).toContain(`${'{'.repeat(100_000)}$$The end`);
});

it('copies formulas as TeX', async () => {
  const { content } = await draw('So $x^2$ holds');
  await waitFor(() => expect(content.querySelector('.katex')).not.toBeNull());
  getSelection()?.selectAllChildren(content);
  const copied = new Map<string, string>();
  const clipboardData = { setData: (type: string, text: string) => copied.set(type, text) };
  const event = Object.assign(new Event('copy', { cancelable: true }), { clipboardData });
  document.dispatchEvent(event);
  expect(copied.get('text/plain')).toBe('So $x^2$ holds');
  expect(event.defaultPrevented).toBe(true);
  expect(getSelection()?.containsNode(content.firstChild!)).toBe(true);
});

it('draws all of a long table, list and code', async () => {
  const lines = Array.from({ length: 130 }, (_, index) => index);
  const code = lines.map((line) => `/* ${line}\n*/ let a;`).join('\n');
  vi.stubGlobal('Worker', HighlightWorker);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { content } = await draw(
    [
      `| a | b |\n|---|--:|\n${lines.map((line) => `| ${line} | \`x\` |`).join('\n')}`,
      lines.map((line) => `${line + 1}. Point with some words`).join('\n'),
      `\`\`\`js\n${code}\n\`\`\``,
    ].join('\n\n'),
  );
  expect(content.querySelectorAll('table, thead')).toHaveLength(2);
  const rows = content.querySelectorAll('tr');
  expect(rows).toHaveLength(131);
  expect(rows[130]?.innerHTML).toBe(
    '<td class="short">129</td><td class="short" style="text-align: right;"><code>x</code></td>',
  );
  const items = Array.from(content.querySelectorAll('ol'), (list) => [
    list.start,
    list.children.length,
  ]);
  expect(items.length).toBeGreaterThan(1);
  expect(items.reduce((next, [start, count]) => (start === next ? next + count! : NaN), 1)).toBe(
    131,
  );
  const comments = await waitFor(() => {
    const found = content.querySelectorAll('.hljs-comment');
    expect(found.length).toBeGreaterThan(129);
    return found;
  });
  expect(comments[0]?.textContent).toBe('/* 0\n*/');
  expect(content.querySelector('pre')?.textContent).toBe(code);
});

it('draws all of a long code block in a list', async () => {
  const code = 'let a;\n'.repeat(300).trim();
  const { content } = await draw(`- Run this:\n\n  ~~~\n${code.replaceAll(/^/gm, '  ')}\n  ~~~`);
  expect(content.querySelector('li pre')?.textContent).toBe(code);
});

it('ends an address where Chinese text goes on', async () => {
  const { content } = await draw(
    '见 https://a.example/b，或**http://localhost:80**，或https://b.example查看**这里**',
  );
  expect(content.querySelector('strong:last-child')?.textContent).toBe('这里');
  const links = screen.getAllByRole('link').map((link) => link.getAttribute('href'));
  expect(links).toEqual(['https://a.example/b', 'http://localhost:80', 'https://b.example']);
});

it('opens links outside, and asks when one reads as another', async () => {
  const openExternal = vi.fn<(url: string) => Promise<void>>(async () => {});
  vi.stubGlobal('desktopApi', { openExternal });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { user } = await draw(
    '[docs](https://example.com/) and [https://bank.example](https://evil.example/)',
  );
  await user.click(screen.getByRole('link', { name: 'docs' }));
  expect(openExternal).toHaveBeenCalledExactlyOnceWith('https://example.com/');

  await user.click(screen.getByRole('link', { name: 'https://bank.example' }));
  expect(openExternal).toHaveBeenCalledOnce();
  await user.click(await screen.findByRole('button', { name: 'Open anyway' }));
  expect(openExternal).toHaveBeenLastCalledWith('https://evil.example/');
});

it.each([
  ['/desk/a%20plan.md#costs', '/desk/a plan.md'],
  ['file:///desk/plan.md', '/desk/plan.md'],
  ['file:///C:/desk/plan.md', 'C:/desk/plan.md'],
  ['C:%5Cdesk%5Cplan.md', String.raw`C:\desk\plan.md`],
  ['https://example.com/plan.md', undefined],
])('reads the path in the link %s', (href, path) => {
  expect(filePathOf(href)).toBe(path);
});

it('loads a picture from the web only when asked to', async () => {
  const { content, user } = await draw('![chart](https://example.com/c.png?secret)');
  expect(content.querySelector('img')).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Show image: chart' }));
  expect(screen.getByRole('img', { name: 'chart' })).toBeTruthy();
});

it.each([
  ['Some **bold te', 'Some **bold te**'],
  ['Some **bold*', 'Some **bold**'],
  ['Some **', 'Some '],
  ['Run `npm i', 'Run `npm i`'],
  ['See [the docs](https://exa', 'See the docs'],
  ['A picture ![cha', 'A picture '],
  ['Points:\n-', 'Points:\n'],
  ['Steps:\n1.', 'Steps:\n'],
  ['| a | b |\n|--', ''],
  ['| a |\n|---|\n| c', '| a |\n|---|\n| c'],
  ['So $$x + ', 'So '],
  [String.raw`So \[ x + `, 'So '],
  ['Dinner ($$), then', 'Dinner ($$), then'],
  ['1. Run\n   ```sh\n   a $b', '1. Run\n   ```sh\n   a $b\n   ```'],
  ['**Done** and *well*.', '**Done** and *well*.'],
])('finishes %j while the rest is on its way', (text, finished) => {
  expect(closeUnfinished(text)).toBe(finished);
});

it.each([
  ['www.bank.example', 'https://evil.example', true],
  ['bank.example', 'https://evil.example', true],
  ['Bank.example/login', 'https://bank.example.evil.example', true],
  ['bank.example', 'https://www.bank.example/', false],
  ['bank.example', 'https://login.bank.example/', false],
  ['report.docx', 'https://files.example/report.docx', false],
  ['Node.js', 'https://nodejs.example', false],
  ['Log in. It is safe', 'https://bank.example', false],
  ['ann@bank.example', 'mailto:ann@bank.example', false],
])('asks before the link "%s" opens %s: %s', async (text, href, isAsked) => {
  const openExternal = vi.fn<(url: string) => Promise<void>>(async () => {});
  vi.stubGlobal('desktopApi', { openExternal });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { user } = await draw(`[${text}](${href})`);
  await user.click(screen.getByRole('link'));
  expect(openExternal).toHaveBeenCalledTimes(isAsked ? 0 : 1);
  if (isAsked) await user.click(await screen.findByRole('button', { name: 'Open anyway' }));
  await waitFor(() => expect(openExternal).toHaveBeenCalledOnce());
});

it('shows the title of an application’s page in place of its bare address', async () => {
  const asked: string[] = [];
  const href = `${tambloOrigins.docs}/plan`;
  await renderScreen(<Markdown text={`${href} [mine](${href}/2) https://example.com/a`} />, {
    'external.observePageMentionMetadata': (target) => {
      asked.push(target.href);
      return [{ title: 'Sales plan' }];
    },
  });
  const link = await screen.findByRole('link', { name: 'Sales plan' });
  expect([link.getAttribute('href'), asked]).toEqual([href, [href]]);
});

it('keeps the lines of a message, and joins those of a document', async () => {
  await MarkdownView.preload();
  const text = 'Kind regards\nPlum **Trading**\n\n此致\n敬礼 $x^2$';
  const { container } = await renderPage(
    <>
      <Markdown text={text} keepsLines />
      <Markdown text={text} />
    </>,
  );
  await waitFor(() => expect(container.querySelectorAll('.katex')).toHaveLength(2));
  expect(container.querySelectorAll('br')).toHaveLength(2);
  expect(container.textContent).toContain('此致\n敬礼');
  expect(container.textContent).toContain('此致敬礼');
});

it('shows a very long paragraph without reading its marks, which would freeze the window', async () => {
  const line = '2*3*4 $* '.repeat(14_000).trim();
  const { content } = await draw(`**Data**\n\n${line}\n\n${'- *item*\n'.repeat(1500)}`);
  expect(content.querySelector('strong')?.textContent).toBe('Data');
  expect(content.querySelector('.whitespace-pre-wrap')?.textContent).toBe(line);
  expect(content.querySelectorAll('li em')).toHaveLength(1500);
});

it('shows a line in one direction if it changes that with each letter, which would crash the window', async () => {
  const [hebrew, latin] = ['\u05d0\u05d1 \u05d2. ', 'Rome '];
  const ordinary = (hebrew + latin).repeat(9000).trim();
  const { content } = await draw(`${ordinary}\n${'\u05d0a'.repeat(10_001)}`);
  expect(content.textContent).toBe(`${ordinary}\n\u202d${'\u05d0a'.repeat(10_001)}`);
});

it('counts blocks among what takes time, because a file can have thousands of them', async () => {
  const { content } = await draw(`${'&'.repeat(3990)}\n\n${'```\na\n```\n\n'.repeat(3)}**More**`);
  expect(content.querySelectorAll('.code-block')).toHaveLength(2);
  expect(content.textContent).toContain('**More**');
});

it('lets no text take much more time than it is long, which would freeze the window', async () => {
  const columns = 101;
  const { content } = await draw(
    [
      String.raw`**Data** $\def\a{long}\a\a\a \newcommand\b{text}\b\b\b$`,
      `|${'a|'.repeat(columns)}\n|${'-|'.repeat(columns)}\n${'|x|\n'.repeat(30)}`,
      `${'&'.repeat(7000)}\n\n`.repeat(3),
      '**More**',
    ].join('\n\n'),
  );
  const formula = await waitFor(() => {
    const found = content.querySelector('.katex-html');
    expect(found).not.toBeNull();
    return found;
  });
  expect(formula?.textContent).toMatch(/long(?!.*long).*text(?!.*text)/);
  expect(content.querySelectorAll('td')).toHaveLength(30);
  expect(Array.from(content.querySelectorAll('strong'), (each) => each.textContent)).toEqual([
    'Data',
  ]);
  expect(content.textContent).toContain('**More**');

  const formulas = String.raw`${String.raw`\[`.repeat(200_000)}\] end`;
  expect(closeUnfinished(formulas)).toBe(formulas);
  const unclosed = String.raw`\[a`.repeat(400_000);
  expect(prepareSource(unclosed)).toBe(unclosed);

  const code = 'class A {}';
  expect(highlight(code, 'java')).toContain('hljs-keyword');
  expect(highlight(`${code}\n${'a'.repeat(500)}`, 'java')).toBeUndefined();
});
