import { open } from 'node:fs/promises';
import { constants } from 'node:fs';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { FilePreview, PreviewView } from '#shared/files/file-records.ts';

type TextEncoding = 'utf-8' | 'utf-16le' | 'utf-16be';

export interface DocumentEncoding {
  encoding: TextEncoding;
  /** Whether the bytes begin with a byte order mark. */
  bom: boolean;
}

type DecodedContent =
  | ({ state: 'ready'; content: string } & DocumentEncoding)
  | { state: 'not-supported'; reason: 'file-format' | 'text-encoding' };

export const byteLimits: Record<PreviewView, number> = {
  card: 16 * 1024,
  document: 2 * 1024 * 1024,
};
/** Files with these signatures look like text at first but are binary. */
const binarySignatures = ['%PDF-', '{\\rtf', '%!PS'];
const maxControlShare = 0.02;
const inferenceLength = 512;
const log = createCategoryLogger('FilePreview');

/**
 * Returns the beginning of a text file. Never throws: the result describes a failure. `grantHtmlResource` returns
 * the address at which a complete HTML document can load its relative resources.
 */
export async function loadFilePreview(
  filePath: string,
  view: PreviewView,
  grantHtmlResource?: () => Promise<string>,
): Promise<FilePreview> {
  try {
    const preview = await readTextSample(filePath, byteLimits[view]);
    const isPage = view === 'document' && /\.html?$/i.test(filePath);
    if (!isPage || !grantHtmlResource || preview.state !== 'ready' || !preview.isComplete)
      return preview;
    return { ...preview, htmlResourceUrl: await grantHtmlResource() };
  } catch (error) {
    const reason = toFailureReason(errorCode(error));
    log.warn('File preview could not be loaded', {
      filePath,
      view,
      reason,
      error: errorMessage(error),
    });
    return { state: 'failed', reason };
  }
}

/** Decodes at most `byteLimit` bytes from the start of the file. Throws if it cannot be read. */
export async function readTextSample(file: string, byteLimit: number): Promise<FilePreview> {
  // Without O_NONBLOCK, opening a named pipe would wait for a writer.
  const handle = await open(file, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const stats = await handle.stat();
    const fileSizeBytes = stats.size;
    if (!stats.isFile()) return { state: 'not-supported', reason: 'file-format', fileSizeBytes };
    const buffer = Buffer.alloc(Math.min(byteLimit, fileSizeBytes));
    const { bytesRead } = await handle.read(buffer, 0, buffer.length, 0);
    const isComplete = fileSizeBytes <= bytesRead;
    const decoded = decodePreviewContent(buffer.subarray(0, bytesRead), !isComplete);
    return decoded.state === 'ready'
      ? { state: 'ready', content: decoded.content, isComplete, fileSizeBytes }
      : { ...decoded, fileSizeBytes };
  } finally {
    await handle.close();
  }
}

function toFailureReason(code: string | undefined) {
  if (code === 'ENOENT') return 'not-found';
  return code === 'EACCES' || code === 'EPERM' ? 'access-denied' : 'read-failed';
}

/** Decodes the bytes. With `truncated`, an incomplete character at the end is dropped. */
export function decodePreviewContent(bytes: Buffer, truncated: boolean): DecodedContent {
  const encoding = detectEncoding(bytes);
  if (!encoding) return { state: 'not-supported', reason: 'file-format' };
  try {
    const content = new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: truncated });
    const bom = /^(?:efbbbf|fffe|feff)/.test(bytes.toString('hex', 0, 3));
    return { state: 'ready', content, encoding, bom };
  } catch {
    return { state: 'not-supported', reason: 'text-encoding' };
  }
}

/** Returns the text encoding, or undefined for binary data. */
function detectEncoding(bytes: Buffer): TextEncoding | undefined {
  const start = bytes.subarray(0, 8).toString('latin1');
  if (binarySignatures.some((signature) => start.startsWith(signature))) return undefined;
  if (start.startsWith('\xEF\xBB\xBF')) return 'utf-8';
  if (start.startsWith('\xFF\xFE')) return 'utf-16le';
  if (start.startsWith('\xFE\xFF')) return 'utf-16be';
  if (bytes.includes(0)) return inferUtf16(bytes.subarray(0, inferenceLength));
  const controls = bytes.filter((byte) => byte < 0x20 && !isTextControl(byte)).length;
  return controls > bytes.length * maxControlShare ? undefined : 'utf-8';
}

/** Detects UTF-16 without a byte order mark: in Latin text every second byte is zero. */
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

/** Tests for tab, line feed, form feed, carriage return and escape. */
function isTextControl(byte: number): boolean {
  return [0x09, 0x0a, 0x0c, 0x0d, 0x1b].includes(byte);
}
