import { normalizeMemoryEntryForDedup } from './entry-text.ts';

export interface RatedEntry {
  text: string;
  importance: string | undefined;
}

/**
 * Returns why a reflection may not make this change: it would remove, reword or weaken a strict rule. Returns undefined
 * if it may.
 */
export function findStrictRuleRefusal(
  entries: readonly RatedEntry[],
  { content = '', oldText = '' }: { content?: string; oldText?: string },
): string | undefined {
  const needle = oldText.trim();
  const form = normalizeMemoryEntryForDedup(content);
  const rule = entries.find(
    ({ text, importance }) =>
      importance === 'critical' &&
      ((needle !== '' && text.includes(needle)) ||
        (form !== '' && normalizeMemoryEntryForDedup(text) === form)),
  );
  return rule && `This is a strict rule, which stays as it is: "${rule.text}"`;
}
