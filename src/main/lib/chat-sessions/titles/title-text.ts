import { stripAgentContentBlocksFromParts } from '#shared/messages/agent-content.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { findMentionTokens, parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';

const maxTitle = 60;
const maxDescription = 2000;

/** What the user asked for, in one line: their words, and the names of what they attached. */
export function describeRequest(parts: readonly UserMessagePart[]): string {
  const text = getUserMessageText(stripAgentContentBlocksFromParts(parts));
  const names = parts.flatMap((part) =>
    part.type === 'data-file' || part.type === 'data-image' ? (part.data.filename ?? []) : [],
  );
  const words = cleanMentionsForTitle(text, { maxLength: maxDescription });
  return cut([words, ...new Set(names)].filter(Boolean).join(' '), maxDescription);
}

/** The text without the tokens of what it mentions. When nothing else is in it, their names. */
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
    if (kind === 'skill') capabilities.add(parseSkillMentionReference(body).runtimeName);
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

/** Undefined for an answer that is no title. */
export function normalizeGeneratedSessionTitle(answer: string): string | undefined {
  const title = oneLine(oneLine(answer).replace(/^["']/, '').replace(/["']$/, ''));
  if (title.includes('```') || /<\/?[a-z][^>]*>/i.test(title)) return undefined;
  if (title.length <= maxTitle) return title || undefined;
  const start = cut(title, maxTitle);
  const lastBlank = start.lastIndexOf(' ');
  return lastBlank > maxTitle * 0.75 ? start.slice(0, lastBlank) : start;
}

function oneLine(text: string): string {
  return text.replaceAll(/\s+/g, ' ').trim();
}

/** Never in the middle of a character. */
function cut(text: string, length: number): string {
  return text
    .slice(0, length)
    .replace(/[\ud800-\udbff]$/, '')
    .trim();
}
