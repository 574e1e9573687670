import { createReadStream } from 'node:fs';
import { open, readFile, stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { withPinnedPath } from '#platform/system/judged-path.ts';
import { isDocument } from '#platform/reader-process/document-texts.ts';
import { getReaderPool } from '#platform/reader-process/reader-pool.ts';
import { decodeText, isBinary } from '#shared/decode-text.ts';
import { errorCode } from '#shared/errors.ts';
import { commonImageTypes, readImageFormat } from '#shared/files/image-type.ts';
import { describeUnknown } from '#shared/mcp/similar-names.ts';
import { isImageTooLarge, toModelImage } from '../model/model-image.ts';
import { maxResultLength } from '../session/output-store.ts';
import { type FileAccess, filePathSchema } from './file-access.ts';
import { type Tool, type ToolCall, type ToolOutput, defineTool } from './tool.ts';

const defaultLines = 2000;
const lineLimit = 2000;
const maxPdfBytes = 100 * 1024 * 1024;
/** Text in an old encoding is decoded as a whole. */
const maxDecodedBytes = 20 * 1024 * 1024;

export function readTool(files: FileAccess): Tool {
  return defineTool({
    name: 'Read',
    description:
      'Reads a text file or a Word, Excel or PowerPoint file, with line numbers, or a PDF, or shows an image or a scan. Long files come in parts: go on with offset.',
    input: z.object({
      file_path: filePathSchema,
      offset: z
        .number()
        .int()
        .nonnegative()
        .optional()
        .describe('The first line or PDF page, counted from 1'),
      limit: z.number().int().nonnegative().optional().describe('How many lines or pages'),
    }),
    isParallel: true,
    guard: ({ file_path: file }) => files.guardReading(file),
    run: async ({ file_path: file, ...range }, call) => {
      // Many models send 0 for what they leave out.
      const offset = range.offset || 1;
      const limit = range.limit || defaultLines;
      const target = await files.resolveGuarded(file, 'read', call);
      const stats = await stat(target).catch(async (error: unknown) => {
        if (errorCode(error) !== 'ENOENT') throw error;
        const names = await files.listNames(path.dirname(target));
        throw new Error(describeUnknown('file', path.basename(target), names));
      });
      if (stats.isDirectory()) throw new Error('This is a directory. List it with Glob');
      if (!stats.isFile()) throw new Error('This is not a regular file');
      return withPinnedPath(target, async (pinned) => {
        const start = await readStart(pinned);
        if (isImage(start)) return readImage(pinned, stats.size, call);
        if (start.toString('latin1', 0, 5) === '%PDF-')
          return readPdf(pinned, stats.size, { offset, limit }, call);
        if (isDocument(target)) return readDocument(files, target, { offset, limit }, call);
        if (isBinary(start))
          throw new Error('This is a binary file. Use the skill or a program for its kind');
        const isDecoded = !isUtf8(start) && stats.size <= maxDecodedBytes;
        const chunks = isDecoded
          ? [await decodeText(await readFile(pinned, { signal: call.signal }))]
          : readChunks(pinned, call);
        const content = await readLines(chunks, offset, limit, call);
        await files.remember(target);
        return { content: isUtf8(start) ? content : `${content}\n${otherEncoding}` };
      });
    },
  });
}

const otherEncoding = '[The file is not UTF-8, so only a program can change it]';

function isUtf8(start: Buffer): boolean {
  try {
    // Stream mode tolerates a last character that is cut in half.
    new TextDecoder('utf-8', { fatal: true }).decode(start, { stream: true });
    return true;
  } catch {
    return false;
  }
}

async function readStart(file: string): Promise<Buffer> {
  const handle = await open(file, 'r');
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(8192), 0, 8192, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await handle.close();
  }
}

function isImage(start: Buffer): boolean {
  return commonImageTypes[readImageFormat(start)?.extension ?? ''] !== undefined;
}

interface Range {
  offset: number;
  limit: number;
}

async function readPdf(
  file: string,
  size: number,
  range: Range,
  { signal, resultLimit = maxResultLength }: ToolCall,
): Promise<ToolOutput> {
  if (size > maxPdfBytes) throw new Error('The PDF is too large. Split it first');
  const request = { ...range, maxLength: resultLimit - 200 };
  const { text, images } = await getReaderPool().read('pdfPages', file, request, { signal });
  return { content: images.length > 0 ? [{ type: 'text', text }, ...images] : text };
}

async function readDocument(
  files: FileAccess,
  target: string,
  { offset, limit }: Range,
  call: ToolCall,
): Promise<ToolOutput> {
  const [document] = await files.documents.prepare([target], call);
  if (document?.textFile) {
    return { content: await readLines(readChunks(document.textFile, call), offset, limit, call) };
  }
  throw new Error(`The document has no text that can be read: ${document?.failure ?? 'moved'}`);
}

async function readImage(file: string, size: number, { signal }: ToolCall): Promise<ToolOutput> {
  const image = isImageTooLarge(size) ? undefined : await toModelImage(file, signal);
  if (!image) {
    throw new Error('The image is damaged, or too large to look at. Make a smaller copy first');
  }
  const { block, width, height, scaled } = image;
  const note = scaled ? `, shown at ${scaled.width} x ${scaled.height}` : '';
  const text = `Image of ${width} x ${height} pixels${note}`;
  return { content: [{ type: 'text', text }, block] };
}

type TextChunks = AsyncIterable<string> | Iterable<string>;

/** Returns the text without a byte order mark, which a model would copy into its next call. */
async function* readChunks(file: string, { signal }: ToolCall): AsyncIterable<string> {
  const decoder = new TextDecoder();
  for await (const bytes of createReadStream(file, { signal })) {
    yield decoder.decode(bytes as Buffer, { stream: true });
  }
  yield decoder.decode();
}

/** Returns numbered lines, and reads no more of the text than it needs. */
async function readLines(
  chunks: TextChunks,
  offset: number,
  limit: number,
  { resultLimit = maxResultLength }: ToolCall,
): Promise<string> {
  const shown: string[] = [];
  let number = 0;
  let length = 0;
  for await (const line of splitLines(chunks)) {
    number++;
    if (number < offset) continue;
    const isCut = line.length > lineLimit;
    const text = `${number}\t${line.slice(0, lineLimit)}${isCut ? ' [line cut]' : ''}`;
    length += text.length + 1;
    if (shown.length === limit || length > resultLimit - 200) {
      return `${shown.join('\n')}\n[The file goes on. Read more with offset ${number}]`;
    }
    shown.push(text);
  }
  if (shown.length > 0) return shown.join('\n');
  return number === 0 ? 'The file is empty.' : `The file has only ${number} lines.`;
}

/** Keeps no more of a line than is needed to see that it is too long. Some data files are one line of any size. */
async function* splitLines(chunks: TextChunks): AsyncGenerator<string, void> {
  let line = '';
  let endsWithReturn = false;
  for await (const chunk of chunks) {
    const text = endsWithReturn && chunk.startsWith('\n') ? chunk.slice(1) : chunk;
    endsWithReturn = chunk.endsWith('\r');
    const [first = '', ...others] = text.split(/\r\n|[\n\r\u2028\u2029]/);
    if (line.length <= lineLimit) line = (line + first).slice(0, lineLimit + 1);
    for (const next of others) {
      yield line;
      line = next.slice(0, lineLimit + 1);
    }
  }
  if (line !== '') yield line;
}
