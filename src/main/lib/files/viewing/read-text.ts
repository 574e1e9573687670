import { createReadStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { decodeText } from '#shared/decode-text.ts';
import type { FilePreview } from '#shared/files/file-records.ts';
import { loadFilePreview } from '../access/text-preview.ts';

const maxBytes = 2 * 1024 * 1024;

/** Returns the beginning of a text file in Unicode or in any common legacy encoding. */
export async function readViewedText(file: string): Promise<FilePreview> {
  const preview = await loadFilePreview(file, 'document');
  if (preview.state !== 'not-supported' || preview.reason !== 'text-encoding') return preview;
  const { fileSizeBytes } = preview;
  const isComplete = fileSizeBytes <= maxBytes;
  const bytes = await buffer(createReadStream(file, { end: maxBytes - 1 }));
  const content = await decodeText(bytes, { isCut: !isComplete });
  return { state: 'ready', content, isComplete, fileSizeBytes };
}
