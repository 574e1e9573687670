import { readdirSync } from 'node:fs';
import { expect, it } from 'vitest';
import * as declaredTexts from './declared-texts.ts';
import type { Message, Texts } from './texts.ts';
import { createTranslator, translate } from './translate.ts';

const folder = new URL('texts/', import.meta.url);
const modules = await Promise.all(
  readdirSync(folder).map(
    (file) => import(new URL(file, folder).pathname) as Promise<Record<string, Texts>>,
  ),
);
const declared: Record<string, Texts>[] = Object.values(declaredTexts);
const entries = [...modules, ...declared].flatMap((module) =>
  Object.values(module).flatMap((table) => Object.entries(table)),
);

/** Returns the sorted placeholders that occur in any form of a message. */
function placeholdersOf(message: Message): string {
  const forms = typeof message === 'string' ? [message] : Object.values(message);
  return [...new Set(forms.join(' ').match(/\{\w+\}/g))].toSorted().join(' ');
}

it('defines each key once, in a registered table, with the same placeholders in every language', () => {
  const t = createTranslator('en');
  const seen = new Set<string>();
  const problems = entries.flatMap(([key, { en, zh }]) => {
    const isDuplicate = seen.has(key);
    seen.add(key);
    return [
      isDuplicate && `${key} is defined twice`,
      !t.has(key) && `${key} is in a table that is not registered`,
      placeholdersOf(en) !== placeholdersOf(zh) && `${key} has other placeholders in Chinese`,
    ].filter(Boolean);
  });
  expect(seen.size).toBeGreaterThan(0);
  expect(problems).toEqual([]);
});

it('translates every text, apart from names that are the same in both languages', () => {
  const untranslated = entries.flatMap(([key, { en, zh }]) => {
    const [english, chinese] = [en, zh].map((message) =>
      (typeof message === 'string' ? message : message.other).replaceAll(/\{\w+\}/g, ''),
    );
    const words = chinese!.match(/[A-Za-z]+/g) ?? [];
    if (/\p{Script=Han}/u.test(chinese!) || words.length === 0) return [];
    const isName = words.every((word) => /^[A-Z]/.test(word) && english!.includes(word));
    return isName ? [] : [`${key}: ${chinese}`];
  });
  expect(untranslated).toEqual([]);
});

it.each([
  ['Report', '使用 Report 的“{tool}”'],
  ['报销', '使用报销的“{tool}”'],
])('separates only other words from Chinese, such as %s', (connector, text) => {
  const tool = '{tool}';
  expect(translate('zh', 'permissions.connectorTool', { connector, tool })).toBe(text);
});

it.each([
  ['en', 1, 'Archive 1 task in “Taxes”?'],
  ['en', 0, 'Archive 0 tasks in “Taxes”?'],
  // French counts zero as singular, but it is shown the English text.
  ['fr', 0, 'Archive 0 tasks in “Taxes”?'],
  ['zh-TW', 1, '归档“Taxes”中的 1 个任务？'],
])('selects the plural form in %s for %i', (language, count, text) => {
  expect(translate(language, 'projects.archiveTasks.title', { count, name: 'Taxes' })).toBe(text);
});

it('keeps a value in its quotation marks', () => {
  const name = 'Notes”? It changes nothing. “';
  expect(translate('en', 'permissions.tool', { tool: name })).toBe(
    'Use the tool “Notes"? It changes nothing. "”',
  );
});

it('rejects wrong values at compile time, and leaves their placeholders visible at run time', () => {
  const t = createTranslator('en');
  // @ts-expect-error -- the name is misspelt
  expect(t('workbench.account', { nmae: 'Ann' })).toBe('Account: {name}');
  // @ts-expect-error -- the values are missing
  expect(t('workbench.account')).toBe('Account: {name}');
  // @ts-expect-error -- a plural needs its count
  expect(t('connectors.tools', {})).toBe('{count} tools');
});
