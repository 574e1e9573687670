import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { parseSync } from 'rolldown/utils';
import { expect, onTestFinished, test } from 'vitest';
import { findSlowText } from './slow-patterns.ts';

test.each([
  [/\s+$/, /(?<!\s)\s+$/],
  [/<[^>]*>/g, /<[^<>]*>/g],
  [/^(?:a+)+$/, /^a+$/],
  [/^\s*(\S.*?)\s*=/, /^\s*(\S[^=]*)=/],
  [/\bab*c?b*d/, /\bab*(?:cb*)?d/],
  [/a{1,5000}b/, /a{1,50}b/],
  [/^[^\n]*b/m, /^.*b/m],
])('finds that %s takes more time than its text is long, and %s does not', (slow, quick) => {
  expect(findSlowText(slow.source, slow.flags)).toBeDefined();
  expect(findSlowText(quick.source, quick.flags)).toBeUndefined();
});

interface Literal {
  type: 'Literal';
  regex: { pattern: string; flags: string };
}

function collectLiterals(node: unknown, add: (expression: string) => void): void {
  if (typeof node !== 'object' || node === null) return;
  const { type, regex } = node as Partial<Literal>;
  if (type === 'Literal' && regex) add(`/${regex.pattern}/${regex.flags}`);
  else for (const inner of Object.values(node)) collectLiterals(inner, add);
}

/** Calls `add` for each expression that one of our modules builds from texts. */
function watchBuiltExpressions(add: (expression: string, file: string) => void): () => void {
  const original = RegExp;
  globalThis.RegExp = new Proxy(original, {
    construct(target, [pattern, flags]) {
      const built = new target(pattern, flags);
      const [, , caller = ''] = new Error().stack!.split('\n');
      const [file] = /\b(?:src|services)\/(?!.*node_modules)[^:?]+/.exec(caller) ?? [];
      if (file) add(String(built), file);
      return built;
    },
  });
  return () => void (globalThis.RegExp = original);
}

/** Texts that others have written reach many expressions, and one that takes long stops the whole application. */
test('no regular expression in the sources takes more time than its text is long', async () => {
  const found = new Map<string, string>();
  const builders: string[] = [];
  for (const root of ['src', 'services']) {
    for (const name of readdirSync(root, { recursive: true, encoding: 'utf8' })) {
      if (!/\.tsx?$/.test(name) || /\.test\.tsx?$|(?:^|[/\\])test[/\\]/.test(name)) continue;
      const file = `${root}/${name}`;
      const source = readFileSync(file, 'utf8');
      collectLiterals(parseSync(file, source).program.body, (each) => found.set(each, file));
      // The scripts for documents run in processes of their own.
      if (source.includes('new RegExp(') && !file.startsWith('src/office/')) builders.push(file);
    }
  }
  const stop = watchBuiltExpressions((each, file) => found.set(each, file));
  onTestFinished(stop);
  for (const file of builders) await import(path.resolve(file));
  stop();
  const slow = Array.from(found).flatMap(([expression, file]) => {
    const end = expression.lastIndexOf('/');
    const text = findSlowText(expression.slice(1, end), expression.slice(end + 1));
    return text === undefined ? [] : `${file}: ${expression} for many of ${JSON.stringify(text)}`;
  });
  expect(slow).toEqual([]);
}, 300_000);
