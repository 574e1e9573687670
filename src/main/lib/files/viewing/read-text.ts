import { isUtf8 } from 'node:buffer';
import { createReadStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import type { FilePreview } from '#shared/files/file-records.ts';
import { loadFilePreview } from '../access/text-preview.ts';

const maxBytes = 2 * 1024 * 1024;
const sampleBytes = 64 * 1024;

/** Returns the beginning of a text file in Unicode or in any common legacy encoding. */
export async function readViewedText(file: string): Promise<FilePreview> {
  const preview = await loadFilePreview(file, 'document');
  if (preview.state !== 'not-supported' || preview.reason !== 'text-encoding') return preview;
  const { fileSizeBytes } = preview;
  const content = await decodeText(await buffer(createReadStream(file, { end: maxBytes - 1 })));
  return { state: 'ready', content, isComplete: fileSizeBytes <= maxBytes, fileSizeBytes };
}

/** Decodes UTF-8, or else the encoding that fits the bytes best. */
export async function decodeText(bytes: Buffer): Promise<string> {
  if (isUtf8(bytes)) return new TextDecoder().decode(bytes);
  const { default: chardet } = await import('chardet');
  const start = Math.max(0, bytes.findIndex((byte) => byte > 0x7f) - 1024);
  const sample = bytes.subarray(start, start + sampleBytes);
  const guesses = chardet.analyse(sample);
  // Statistics say little about a short table. Chinese text shows in pairs of bytes from the common range.
  const isSure = (guesses[0]?.confidence ?? 0) >= 80;
  const names = [...(!isSure && looksChinese(sample) ? ['gb18030'] : []), ...guesses.map(nameOf)];
  for (const name of names) {
    try {
      return new TextDecoder(name, { fatal: true }).decode(bytes, { stream: true });
    } catch {
      // The encoding is unknown here, or the bytes are invalid in it.
    }
  }
  return new TextDecoder('windows-1252').decode(bytes, { stream: true });
}

function nameOf({ name }: { name: string }): string {
  return name;
}

function looksChinese(sample: Buffer): boolean {
  const runs = sample.toString('latin1').match(/[\x80-\xff]+/g) ?? [];
  return runs.every((run) => /^(?:[\xa1-\xa3\xb0-\xd7][\xa1-\xfe])+$/.test(run));
}
