import { isRecord } from '#shared/json.ts';
import { rewriteMentionPaths } from './mention-paths.ts';

type Visit = (reference: string) => void;

/** Visits the files in the parts of a message, attached or mentioned, as paths or `file:` URLs. */
export function visitParts(parts: unknown, visit: Visit): void {
  for (const part of Array.isArray(parts) ? parts.filter(isRecord) : []) {
    const { type, text, filePath, data } = part;
    if (type === 'text') visitMentions(text, visit);
    if (type === 'file-content') visitTexts([filePath], visit);
    if ((type === 'data-image' || type === 'data-file') && isRecord(data)) {
      visitTexts(listMediaFiles(data), visit);
    }
  }
}

/** Returns where the content of an attachment may be. */
export function listMediaFiles({ filePath, url, source }: Record<string, unknown>): unknown[] {
  const isLocal = isRecord(source) && source.kind === 'local-path';
  return [filePath, url, ...(isLocal ? [source.path] : [])];
}

export function visitMentions(text: unknown, visit: Visit): void {
  if (typeof text !== 'string') return;
  rewriteMentionPaths(text, (file) => {
    visit(file);
    return file;
  });
}

export function visitTexts(values: readonly unknown[], visit: Visit): void {
  for (const value of values) if (typeof value === 'string') visit(value);
}
