import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { detectMimeType, saveMediaToLocal } from '../../framework/media/save-media.ts';

export interface DownloadedMedia {
  buffer: Uint8Array;
  filename?: string;
}

export interface SavedMedia {
  path: string;
  mimeType: string;
  fileName?: string;
}

/** Gets a file by its address and the parameter that the message gives for it. */
export type DownloadMedia = (url: string, parameter?: string) => Promise<DownloadedMedia>;

type Parameters = ReadonlyMap<string, string | undefined>;

interface Deps {
  mediaDirectory: string;
  log: CategoryLogger;
}

/** Saves the files of messages. One that cannot be downloaded is left out. */
export class WecomInboundMedia {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  downloadAndSaveImages(
    urls: readonly string[],
    parameters: Parameters,
    download: DownloadMedia,
  ): Promise<SavedMedia[]> {
    return this.#saveAll(urls, parameters, download, (bytes, mimeType) => {
      const extension = ['png', 'gif', 'webp'].find((type) => mimeType.includes(type)) ?? 'jpg';
      return { name: `image-${Date.now()}.${extension}`, size: inKilobytes(bytes) };
    });
  }

  downloadAndSaveFiles(
    urls: readonly string[],
    parameters: Parameters,
    download: DownloadMedia,
  ): Promise<SavedMedia[]> {
    return this.#saveAll(urls, parameters, download, (bytes) => ({
      name: `file-${Date.now()}`,
      size: inKilobytes(bytes),
    }));
  }

  downloadAndSaveVideos(
    urls: readonly string[],
    parameters: Parameters,
    download: DownloadMedia,
  ): Promise<SavedMedia[]> {
    return this.#saveAll(urls, parameters, download, (bytes) => ({
      name: `video-${Date.now()}.mp4`,
      size: `${(bytes / 1024 / 1024).toFixed(2)} MB`,
    }));
  }

  async #saveAll(
    urls: readonly string[],
    parameters: Parameters,
    download: DownloadMedia,
    describe: (bytes: number, mimeType: string) => { name: string; size: string },
  ): Promise<SavedMedia[]> {
    const { mediaDirectory, log } = this.#deps;
    const saved: SavedMedia[] = [];
    for (const url of urls) {
      const fields = { url: url.slice(0, 80) };
      try {
        const { buffer, filename } = await download(url, parameters.get(url));
        if (buffer.length === 0) {
          log.warn('Skipped an empty file', fields);
          continue;
        }
        const mimeType = detectMimeType(buffer, filename);
        const { name, size } = describe(buffer.length, mimeType);
        const fileName = filename || name;
        const path = await saveMediaToLocal(mediaDirectory, buffer, { fileName, mimeType });
        saved.push({ path, mimeType, fileName });
        log.info('Saved a file of a message', { mimeType, size });
      } catch (error) {
        log.warn('Failed to save a file of a message', { ...fields, error: errorMessage(error) });
      }
    }
    return saved;
  }
}

function inKilobytes(bytes: number): string {
  return `${Math.round(bytes / 1024)} KB`;
}
