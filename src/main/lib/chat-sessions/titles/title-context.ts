import { fileNameOf } from '#shared/files/file-name.ts';
import { stripAgentContentBlocksFromParts } from '#shared/messages/agent-content.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { cleanMentionsForTitle, cut, oneLine } from './title-text.ts';

export const SESSION_TITLE_DESCRIPTION_MAX_CHARS = 2000;

const maxName = 100;

const locations = [
  /^[/\\]/,
  /^\.\.?[/\\]/,
  /^[a-z]:[/\\]/i,
  /^[a-z][a-z0-9+.-]*:\/\//i,
  /\.\w{1,10}(?:[?#].*)?$/,
  /[?#][^=]*=/,
  /\/.*[?#]/,
  /^[\w-]+(?:\.[\w-]+)+(?::\d+)?\//,
];

/** What the user asked for: their words, and the names of what they attached. */
export function describeRequest(parts: readonly MessagePart[]): string {
  const visible = visibleContextParts(parts);
  const names = visible.flatMap((part) => {
    if (part.type !== 'data-file' && part.type !== 'data-image') return [];
    const { filename, filePath, url } = part.data;
    return readableSourceName(filename ?? filePath ?? url) || [];
  });
  const words = cleanMentionsForTitle(getUserMessageText(visible), {
    maxLength: SESSION_TITLE_DESCRIPTION_MAX_CHARS,
  });
  return joinTitleContext(words, [...new Set(names)]) ?? '';
}

/** Without what the host has put beside the user's own words. */
export function visibleContextParts(parts: readonly MessagePart[]): MessagePart[] {
  return stripAgentContentBlocksFromParts(parts).filter(
    (part) => part.type !== 'text' || part.text.trim() !== '',
  );
}

/** A file, page or other source by a name that tells people something. Empty when it has none. */
export function readableSourceName(source: unknown): string {
  if (typeof source !== 'string') return '';
  const text = source.trim();
  if (/^(?:data|blob):/i.test(text)) return '';
  const isLocation = locations.some((pattern) => pattern.test(text));
  return cut(oneLine(isLocation ? fileNameOf(text.replace(/[?#].*$/, '')) : text), maxName);
}

/** The words, and as much of every further text as there is room for. Null when there is nothing. */
export function joinTitleContext(description: string, contexts: readonly string[]): string | null {
  const limit = SESSION_TITLE_DESCRIPTION_MAX_CHARS;
  const words = description.trim();
  if (contexts.length === 0) return cut(words, limit) || null;
  const room = words ? Math.max(Math.floor(limit / 2), limit - words.length - 1) : limit;
  const share = Math.max(1, Math.floor((room - contexts.length + 1) / contexts.length));
  const joined = contexts
    .map((context) => cut(context, share))
    .filter(Boolean)
    .join('\n');
  const start = cut(words, limit - joined.length - 1);
  return cut([start, joined].filter(Boolean).join('\n'), limit) || null;
}
