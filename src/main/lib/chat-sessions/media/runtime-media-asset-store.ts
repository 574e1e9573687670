import { randomInt } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

const log = createCategoryLogger('MediaAssets');

interface MediaAsset {
  chatId: string;
  assetId: string;
  mediaType: 'image' | 'audio';
  mimeType: string;
  base64Data: string;
  filenamePrefix?: string;
}

interface Deps {
  /** Returns an existing directory. Throws if it has been replaced by a link. */
  getUploadsDirectory: (chatId: string) => string | Promise<string>;
}

const defaultPrefix = 'engine_media';

/** Stores media that an agent sends as Base64 data in the task's uploads directory. */
export class RuntimeMediaAssetStore {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async persist(asset: MediaAsset): Promise<{ path: string; fileName: string }> {
    const { chatId, assetId, filenamePrefix = defaultPrefix, base64Data } = asset;
    const directory = await this.#deps.getUploadsDirectory(chatId);
    const prefix = toNameSegment(filenamePrefix) || defaultPrefix;
    const name = toNameSegment(assetId) || 'asset';
    const suffix = randomInt(36 ** 7)
      .toString(36)
      .padStart(7, '0');
    const fileName = `${prefix}_${name}_${suffix}.${extensionOf(asset)}`;
    const file = path.join(directory, fileName);
    await writeFile(file, base64Data, { encoding: 'base64', flag: 'wx' });
    const { mediaType, mimeType } = asset;
    log.info('Saved runtime media asset to disk', {
      assetId,
      mediaType,
      mimeType,
      filePersisted: true,
    });
    return { path: file, fileName };
  }
}

function toNameSegment(text: string): string {
  return text
    .replaceAll(/[^A-Za-z0-9-]+/g, '_')
    .replaceAll(/^_+|_+$/g, '')
    .slice(0, 80);
}

const extensions: Partial<Record<string, string>> = { jpeg: 'jpg', mpeg: 'mp3' };

/** The application tells a file's type by its extension, so that of "image/svg+xml" must be "svg". */
function extensionOf({ mimeType, mediaType }: MediaAsset): string {
  const type = /^(?:image|audio)\/(?:x-)?([a-z0-9]{1,8})(?:\+xml)?$/;
  const [, subtype] = type.exec(mimeType.toLowerCase()) ?? [];
  if (!subtype) return mediaType === 'image' ? 'png' : 'mp3';
  return extensions[subtype] ?? subtype;
}
