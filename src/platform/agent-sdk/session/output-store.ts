import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { ImageBlock } from '#shared/model-api/messages.ts';
import { toModelImage } from '../model/model-image.ts';
import type { ToolContent } from '../tools/tool.ts';
import { encodeTranscriptProjectDirectory } from './transcript-paths.ts';

/** Characters of one result that the model reads. */
export const resultLimit = 40_000;
const maxImages = 10;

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

/** Keeps what is too much for the model in files that it can read piece by piece. */
export class OutputStore {
  readonly directory: string;

  constructor(directory: string) {
    this.directory = directory;
  }

  /** The path of the new file. Call ids come from the model's server: only harmless characters stay. */
  async save(callId: string, ending: string, data: string | Uint8Array): Promise<string> {
    await mkdir(this.directory, { recursive: true, mode: 0o700 });
    const file = path.join(this.directory, `${callId.replaceAll(/[^\w-]/g, '-')}${ending}`);
    await writeFile(file, data, { mode: 0o600 });
    return file;
  }

  /** The content as it may enter the conversation: no single result fills it. */
  async bound(callId: string, content: ToolContent): Promise<ToolContent> {
    if (typeof content === 'string') return this.#boundText(callId, content);
    const texts = content.filter((block) => block.type === 'text').map((block) => block.text);
    const images: ImageBlock[] = [];
    for (const block of content) {
      if (block.type !== 'image') continue;
      const { source } = block;
      const hasRoom = images.length < maxImages;
      if (source.type === 'url') {
        if (hasRoom) images.push(block);
        else texts.push(`One more image: ${source.url}`);
        continue;
      }
      const bytes = Buffer.from(source.data, 'base64');
      const image = hasRoom ? toModelImage(bytes) : undefined;
      if (image) images.push(image.block);
      else {
        const file = await this.save(`${callId}-${texts.length}`, '.image', bytes);
        texts.push(`One more image, stored in ${file}`);
      }
    }
    const text = await this.#boundText(callId, texts.join('\n'));
    return [...(text === '' ? [] : [{ type: 'text' as const, text }]), ...images];
  }

  async #boundText(callId: string, text: string): Promise<string> {
    if (text.length <= resultLimit) return text;
    const file = await this.save(callId, '.txt', text);
    const shown = resultLimit / 4;
    return [
      `The result has ${text.length} characters. All of it is stored in ${file}`,
      'Read parts of that file, or search it. Its beginning and its end:',
      text.slice(0, shown),
      '[...]',
      text.slice(-shown),
    ].join('\n');
  }
}
