import { fileNameOf } from '#shared/files/file-name.ts';
import { findMentionTokens, parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';

export const SESSION_TITLE_MAX_CHARS = 60;

/**
 * The text with the names of the files that it mentions, and without its other mentions. When nothing else is
 * in it, their names.
 */
export function cleanMentionsForTitle(
  text: string,
  { maxLength = 50, ellipsis = false } = {},
): string {
  const capabilities = new Set<string>();
  const tasks = new Set<string>();
  let words = '';
  let position = 0;
  for (const { kind, body, start, end } of findMentionTokens(text)) {
    words += text.slice(position, start);
    position = end;
    const lastWord = body.slice(body.lastIndexOf(':') + 1).trim();
    if (kind === 'file' || kind === 'folder') words += fileNameOf(lastWord);
    else if (kind === 'skill') capabilities.add(parseSkillMentionReference(body).runtimeName);
    else if (kind === 'plugin' || kind === 'mcp-server') capabilities.add(lastWord);
    else if (kind === 'task' && body.indexOf(':') > 0) {
      tasks.add(body.slice(body.indexOf(':') + 1).trim());
    }
  }
  const names = [capabilities, tasks].map((found) => [...found].filter(Boolean).join(', '));
  const title = oneLine(words + text.slice(position)) || names.find(Boolean) || '';
  if (title.length <= maxLength) return title;
  return cut(title, maxLength) + (ellipsis ? '...' : '');
}

/** Null for an answer that is no title. */
export function normalizeGeneratedSessionTitle(answer: string): string | null {
  const title = oneLine(oneLine(answer).replace(/^["']/, '').replace(/["']$/, ''));
  if (title.includes('```') || /<\/?[a-z][^>]*>/i.test(title)) return null;
  if (title.length <= SESSION_TITLE_MAX_CHARS) return title || null;
  const start = cut(title, SESSION_TITLE_MAX_CHARS);
  const lastBlank = start.lastIndexOf(' ');
  return lastBlank > SESSION_TITLE_MAX_CHARS * 0.75 ? start.slice(0, lastBlank) : start;
}

export function oneLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}

/** Never in the middle of a character. */
export function cut(text: string, length: number): string {
  return text
    .slice(0, length)
    .replace(/[\ud800-\udbff]$/, '')
    .trim();
}
