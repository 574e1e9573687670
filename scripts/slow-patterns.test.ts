import { readdirSync, readFileSync } from 'node:fs';
import { parseSync } from 'rolldown/utils';
import { expect, test } from 'vitest';
import { findSlowText } from './slow-patterns.ts';

test.each([
  [/\s+$/, /(?<!\s)\s+$/],
  [/<[^>]*>/g, /<[^<>]*>/g],
  [/^(?:a+)+$/, /^a+$/],
  [/^\s*(\S.*?)\s*=/, /^\s*(\S[^=]*)=/],
  [/\bab*c?b*d/, /\bab*(?:cb*)?d/],
  [/a{1,5000}b/, /a{1,50}b/],
])('finds that %s takes more time than its text is long, and %s does not', (slow, quick) => {
  expect(findSlowText(slow.source, slow.flags)).toBeDefined();
  expect(findSlowText(quick.source, quick.flags)).toBeUndefined();
});

interface Literal {
  type: 'Literal';
  regex: { pattern: string; flags: string };
}

/** Texts that others have written reach many expressions, and one that takes long stops the whole application. */
test('no regular expression in the sources takes more time than its text is long', () => {
  const found = new Map<string, string>();
  const visit = (file: string, node: unknown): void => {
    if (typeof node !== 'object' || node === null) return;
    const { type, regex } = node as Partial<Literal>;
    if (type === 'Literal' && regex) found.set(`/${regex.pattern}/${regex.flags}`, file);
    else for (const inner of Object.values(node)) visit(file, inner);
  };
  for (const root of ['src', 'services']) {
    for (const name of readdirSync(root, { recursive: true, encoding: 'utf8' })) {
      if (!/\.tsx?$/.test(name) || /\.test\.tsx?$|(?:^|[/\\])test[/\\]/.test(name)) continue;
      const file = `${root}/${name}`;
      visit(file, parseSync(file, readFileSync(file, 'utf8')).program.body);
    }
  }
  const slow = Array.from(found).flatMap(([expression, file]) => {
    const end = expression.lastIndexOf('/');
    const text = findSlowText(expression.slice(1, end), expression.slice(end + 1));
    return text === undefined ? [] : `${file}: ${expression} for many of ${JSON.stringify(text)}`;
  });
  expect(slow).toEqual([]);
}, 300_000);
