import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { ImageBlock } from '#shared/model-api/messages.ts';
import { toModelImage } from '../model/model-image.ts';
import type { ToolContent } from '../tools/tool.ts';
import { encodeTranscriptProjectDirectory } from './transcript-paths.ts';

/** The model reads at most this many characters of one result. */
export const maxResultLength = 40_000;
const minResultLength = 2500;
/** The share of the context window that all results of one step may take together. */
const stepShare = 0.4;
const charactersPerToken = 3;
/** The model sees this many images of one result. */
const maxImages = 10;
/** A text file can hold any number of lines that look like images, and all of them would have to be read or stored. */
const maxKeptImages = 100;

/** Says where the model finds something. `file` is undefined if it could not be written. */
export function describePlace(file: string | undefined): string {
  return file ? `stored in ${file}` : 'lost, because the disk is full or cannot be written to';
}

/** Returns how many characters each result may have when one step makes `callCount` calls. */
export function resultLimitFor(contextWindow: number, callCount: number): number {
  const share = Math.floor((contextWindow * stepShare * charactersPerToken) / callCount);
  return Math.min(maxResultLength, Math.max(minResultLength, share));
}

export function toolOutputDirectory(
  temporaryDirectory: string,
  cwd: string,
  sessionId: string,
): string {
  return path.join(
    temporaryDirectory,
    encodeTranscriptProjectDirectory(cwd),
    'tool-outputs',
    `session-${sessionId}`,
  );
}

/** Stores results that are too large for the model in files that it can read in parts. */
export class OutputStore {
  readonly directory: string;

  constructor(directory: string) {
    this.directory = directory;
  }

  /** Writes a file and returns its path. The call id comes from the model's server, so it is sanitised. */
  async save(callId: string, ending: string, data: string | Uint8Array): Promise<string> {
    await mkdir(this.directory, { recursive: true, mode: 0o700 });
    const file = path.join(this.directory, `${callId.replaceAll(/[^\w-]/g, '-')}${ending}`);
    await writeFile(file, data, { mode: 0o600 });
    return file;
  }

  /** Works like `save`, but returns undefined if the file cannot be written, for example because the disk is full. */
  async trySave(...file: Parameters<OutputStore['save']>): Promise<string | undefined> {
    return this.save(...file).catch(() => undefined);
  }

  /**
   * Returns the content cut to `limit` characters and a bounded number of images. The rest is stored in files. It never
   * fails, because the call has run and must not seem to have failed. After an abort it reads no more images.
   */
  async bound(
    callId: string,
    content: ToolContent,
    limit: number,
    signal?: AbortSignal,
  ): Promise<ToolContent> {
    if (typeof content === 'string') return this.#boundText(callId, content, limit);
    const texts = content.filter((block) => block.type === 'text').map((block) => block.text);
    const received = content.filter((block) => block.type === 'image');
    const images: ImageBlock[] = [];
    for (const [index, block] of received.slice(0, maxKeptImages).entries()) {
      const { source } = block;
      const hasRoom = index < maxImages;
      if (source.type === 'url') {
        if (hasRoom) images.push(block);
        else texts.push(`One more image: ${source.url}`);
        continue;
      }
      const bytes = Buffer.from(source.data, 'base64');
      const image = hasRoom ? await toModelImage(bytes, signal).catch(() => undefined) : undefined;
      if (image) images.push(image.block);
      else {
        const file = await this.trySave(`${callId}-${texts.length}`, '.image', bytes);
        texts.push(`One more image, ${describePlace(file)}`);
      }
    }
    const leftOut = received.length - maxKeptImages;
    if (leftOut > 0) texts.push(`${leftOut} more images were left out`);
    const text = await this.#boundText(callId, texts.join('\n'), limit);
    return [...(text === '' ? [] : [{ type: 'text' as const, text }]), ...images];
  }

  async #boundText(callId: string, text: string, limit: number): Promise<string> {
    if (text.length <= limit) return text;
    const file = await this.trySave(callId, '.txt', text);
    const shown = Math.floor(limit / 4);
    return [
      `The result has ${text.length} characters. ${file ? 'All of it' : 'Its middle'} is ${describePlace(file)}`,
      `${file ? 'Read parts of that file, or search it. ' : ''}Its beginning and its end:`,
      text.slice(0, shown),
      '[...]',
      text.slice(-shown),
    ].join('\n');
  }
}
