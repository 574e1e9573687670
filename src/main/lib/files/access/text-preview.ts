import { open } from 'node:fs/promises';
import { constants } from 'node:fs';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { FilePreview, PreviewView } from '#shared/files/file-records.ts';

type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be';

type DecodedContent =
  | { state: 'ready'; content: string }
  | { state: 'not-supported'; reason: 'file-format' | 'text-encoding' };

const byteLimits: Record<PreviewView, number> = { card: 16 * 1024, document: 2 * 1024 * 1024 };
/** They begin like text and are none. */
const binarySignatures = ['%PDF-', '{\\rtf', '%!PS'];
const maxControlShare = 0.02;
const inferenceLength = 512;
const log = createCategoryLogger('FilePreview');

/** The beginning of a text file. It never fails: the preview says what is wrong. */
export async function loadFilePreview(file: string, view: PreviewView): Promise<FilePreview> {
  try {
    // Opening a named pipe would otherwise wait for somebody who writes to it.
    const handle = await open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    try {
      const facts = await handle.stat();
      const fileSizeBytes = facts.size;
      if (!facts.isFile()) return { state: 'not-supported', reason: 'file-format', fileSizeBytes };
      const buffer = Buffer.alloc(Math.min(byteLimits[view], fileSizeBytes));
      const { bytesRead } = await handle.read(buffer, 0, buffer.length, 0);
      const isComplete = fileSizeBytes <= bytesRead;
      const decoded = decodePreviewContent(buffer.subarray(0, bytesRead), !isComplete);
      return decoded.state === 'ready'
        ? { ...decoded, isComplete, fileSizeBytes }
        : { ...decoded, fileSizeBytes };
    } finally {
      await handle.close();
    }
  } catch (error) {
    log.warn('File preview could not be loaded', { file, view, error: errorMessage(error) });
    return { state: 'failed', reason: toFailureReason(errorCode(error)) };
  }
}

function toFailureReason(code: string | undefined) {
  if (code === 'ENOENT') return 'not-found';
  return code === 'EACCES' || code === 'EPERM' ? 'access-denied' : 'read-failed';
}

/** With `truncated`, a character that is cut at the end is left out. */
function decodePreviewContent(bytes: Buffer, truncated: boolean): DecodedContent {
  const encoding = detectEncoding(bytes);
  if (!encoding) return { state: 'not-supported', reason: 'file-format' };
  try {
    const content = new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: truncated });
    return { state: 'ready', content };
  } catch {
    return { state: 'not-supported', reason: 'text-encoding' };
  }
}

/** Undefined for bytes that are no text. */
function detectEncoding(bytes: Buffer): TextEncoding | undefined {
  const start = bytes.subarray(0, 8).toString('latin1');
  if (binarySignatures.some((signature) => start.startsWith(signature))) return undefined;
  if (start.startsWith('\xFF\xFE')) return 'utf-16le';
  if (start.startsWith('\xFE\xFF')) return 'utf-16be';
  if (bytes.includes(0)) return inferUtf16(bytes.subarray(0, inferenceLength));
  const controls = bytes.filter((byte) => byte < 0x20 && !isTextControl(byte)).length;
  return controls > bytes.length * maxControlShare ? undefined : 'utf-8';
}

/** In western text every second byte of UTF-16 is zero, and hardly any of the others. */
function inferUtf16(sample: Buffer): TextEncoding | undefined {
  const zeros = [0, 0];
  sample.forEach((byte, index) => {
    if (byte === 0) zeros[index % 2]! += 1;
  });
  const [even = 0, odd = 0] = zeros;
  const half = sample.length / 2;
  if (odd > half * 0.4 && even < half * 0.05) return 'utf-16le';
  return even > half * 0.4 && odd < half * 0.05 ? 'utf-16be' : undefined;
}

/** Tab, line feed, form feed, carriage return, escape. */
function isTextControl(byte: number): boolean {
  return [0x09, 0x0a, 0x0c, 0x0d, 0x1b].includes(byte);
}
