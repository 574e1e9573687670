import { fileNameOf } from '#shared/files/file-name.ts';
import { stripAgentContentBlocksFromParts } from '#shared/messages/agent-content.ts';
import {
  stripHiddenChatContextBlocks,
  stripSdkInjectedBlocks,
} from '#shared/messages/hidden-context.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { cleanMentionsForTitle, cut, oneLine, withoutSecrets } from './title-text.ts';

export const SESSION_TITLE_DESCRIPTION_MAX_CHARS = 2000;

const maxName = 100;

const locations = [
  /^[/\\]/,
  /^\.\.?[/\\]/,
  /^[a-z]:[/\\]/i,
  /^[a-z][a-z0-9+.-]*:\/\//i,
  /\.\w{1,10}(?:[?#]|$)/,
  /^[^?#]*[?#][^=]*=/,
  /^[^/]*\/[^?#]*[?#]/,
  /^[\w-]+(?:\.[\w-]+)+(?::\d+)?\//,
];

interface FileReference {
  mention?: string;
  filePath?: string;
  filename?: string;
}

/** Messages from other devices and older versions list the files that a text mentions. */
type TitlePart = MessagePart & { fileReferences?: readonly FileReference[] };

/** Describes a request by the user's words, or else by a text that they have pasted, and the names of the attachments. */
export function describeRequest(parts: readonly TitlePart[]): string {
  const visible = visibleContextParts(parts);
  const sources = visible.flatMap((part): readonly (FileReference & { url?: string })[] =>
    part.type === 'data-file' || part.type === 'data-image'
      ? [part.data]
      : (part.fileReferences ?? []),
  );
  const names = sources.map(({ filename, filePath, url }) =>
    readableSourceName(filename ?? filePath ?? url),
  );
  const pasted = visible.flatMap((part) =>
    part.type === 'pasted-text-content' ? (part.text ?? part.content ?? '') : [],
  );
  const words =
    cleanMentionsForTitle(getUserMessageText(visible), {
      maxLength: SESSION_TITLE_DESCRIPTION_MAX_CHARS,
    }) || cut(withoutSecrets(pasted.join('\n')), SESSION_TITLE_DESCRIPTION_MAX_CHARS);
  return joinTitleContext(words, [...new Set(names)].filter(Boolean)) ?? '';
}

/** Removes hidden context from the parts, together with the file references that only it mentioned. */
export function visibleContextParts(parts: readonly TitlePart[]): TitlePart[] {
  return stripAgentContentBlocksFromParts(parts).flatMap((part: TitlePart): TitlePart[] => {
    if (part.type !== 'text') return [part];
    const text = part.literal ? part.text : stripHiddenText(part.text);
    if (text.trim() === '') return [];
    const fileReferences = part.fileReferences?.filter((file) => isMentioned(file, text));
    return [{ ...part, text, ...(fileReferences && { fileReferences }) }];
  });
}

/** Keeps the outer white space, because it separates the text from neighbouring parts. */
function stripHiddenText(text: string): string {
  const visible = stripHiddenChatContextBlocks(stripSdkInjectedBlocks(text));
  return text.replace(text.trim(), () => visible);
}

function isMentioned({ mention, filePath, filename }: FileReference, text: string): boolean {
  return findMentionTokens(text).some(({ kind, body, start, end }) => {
    const path = /^(?:local|external):(.+)$/s.exec(body)?.[1];
    if (kind !== 'file' || !path) return false;
    const hasSameName =
      Boolean(filename) && readableSourceName(filename) === readableSourceName(path);
    return mention === text.slice(start, end) || filePath === path || hasSameName;
  });
}

/** Returns a readable name for a file, page or other source, or an empty string if it has none. */
export function readableSourceName(source: unknown): string {
  if (typeof source !== 'string') return '';
  const text = source.trim();
  if (/^(?:data|blob):/i.test(text)) return '';
  const isLocation = locations.some((pattern) => pattern.test(text));
  return cut(oneLine(isLocation ? fileNameOf(text.replace(/[?#].*/s, '')) : text), maxName);
}

/** Joins the description and an equal share of each context within the limit. Returns null if all are empty. */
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
