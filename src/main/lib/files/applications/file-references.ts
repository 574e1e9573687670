import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { fromFileUri } from '#main/lib/system/file-uri.ts';
import type { FileReferenceResult } from '#shared/desktop-api/system-requests.ts';

/** More files than that are a mistake, and would fill the composer. */
const maxEntries = 200;

/** The clipboard formats in which Linux file managers copy files, the most specific first. */
export const FILE_REFERENCE_FORMATS = [
  { mimeType: 'x-special/gnome-copied-files', source: 'gnome-copied-files' },
  { mimeType: 'x-special/mate-copied-files', source: 'mate-copied-files' },
  { mimeType: 'text/uri-list', source: 'uri-list' },
] as const;

/** Parses a list of addresses, one a line. The formats of file managers begin with "copy" or "cut". */
export function parseFileReferences(content: Uint8Array, source: string): FileReferenceResult {
  const text = new TextDecoder('utf-8', { fatal: true }).decode(content).replace(/(?<!\0)\0+$/, '');
  const lines = text.split(/\r?\n/).filter((line) => line !== '' && !line.startsWith('#'));
  if (source !== 'uri-list' && !/^(?:copy|cut)$/.test(lines.shift() ?? '')) {
    return { status: 'invalid', reason: 'no-action' };
  }
  const files = lines
    .filter((line) => /^file:\/\/(?:localhost)?\//i.test(line))
    .map((line) => fromFileUri(line.replace(/^file:\/\/localhost/i, 'file://'), 'linux'));
  // A copied web link is a list of addresses too.
  if (files.length === 0) return { status: 'none' };
  return {
    status: 'ok',
    source,
    entries: files.slice(0, maxEntries).map((file) => ({ path: file, name: path.basename(file) })),
    rejectedCount: lines.length - files.length,
    truncated: files.length > maxEntries,
  };
}

/** Returns the clipboard formats with which Linux file managers paste the files. */
export function formatFileReferences(files: readonly string[]): Record<string, Uint8Array> {
  const addresses = files.map((file) => pathToFileURL(file).href);
  const encode = (text: string): Uint8Array => new TextEncoder().encode(text);
  const copied = encode(['copy', ...addresses].join('\n'));
  return {
    'x-special/gnome-copied-files': copied,
    'x-special/mate-copied-files': copied,
    'text/uri-list': encode(addresses.map((address) => `${address}\r\n`).join('')),
    UTF8_STRING: encode(files.join('\n')),
  };
}
