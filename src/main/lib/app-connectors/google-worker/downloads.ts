import { constants } from 'node:fs';
import { copyFile, lstat, mkdir, mkdtemp, open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { sanitizeFileName } from '../worker-kit/file-names.ts';

export interface DownloadResult {
  /** The copy in the user's downloads, or else the temporary file. */
  filePath: string;
  tempFilePath: string;
  copiedToDownloads: boolean;
  downloadsFilePath?: string;
}

interface Download {
  prefix: string;
  filename: string;
  content: Uint8Array | AsyncIterable<Uint8Array>;
}

interface Deps {
  log: CategoryLogger;
  temporaryRoot?: string;
  now?: () => number;
}

const directoryName = 'devizovev-google-downloads';

/** Saves what the user's tools download from Google. Other users of the computer cannot read the files. */
export class GoogleDownloads {
  /** The user's downloads folder. */
  downloadsDir: string | undefined;
  readonly #log: CategoryLogger;
  readonly #temporaryRoot: string;
  readonly #now: () => number;
  #directory: string | undefined;

  constructor({ log, temporaryRoot = tmpdir(), now = Date.now }: Deps) {
    this.#log = log;
    this.#temporaryRoot = temporaryRoot;
    this.#now = now;
  }

  async saveGoogleDownload({ prefix, filename, content }: Download): Promise<DownloadResult> {
    const directory = await this.#prepareDirectory();
    const { handle, name } = await this.#createFile(directory, prefix, sanitizeFileName(filename));
    const tempFilePath = path.join(directory, name);
    try {
      const pieces = content instanceof Uint8Array ? [content] : content;
      for await (const piece of pieces) await handle.writeFile(piece);
      await handle.close();
    } catch (error) {
      await handle.close().catch(() => {});
      await rm(tempFilePath, { force: true });
      throw error;
    }
    const downloadsFilePath = await this.#copyToDownloads(tempFilePath, name);
    return {
      filePath: downloadsFilePath ?? tempFilePath,
      tempFilePath,
      copiedToDownloads: downloadsFilePath !== undefined,
      downloadsFilePath,
    };
  }

  /** Uses the shared name only if the directory is private. Anybody can create one in the temporary folder. */
  async #prepareDirectory(): Promise<string> {
    const known = this.#directory ?? path.join(this.#temporaryRoot, directoryName);
    await mkdir(known, { mode: 0o700 }).catch((error: unknown) => {
      if (errorCode(error) !== 'EEXIST') throw error;
    });
    this.#directory = (await isPrivateDirectory(known))
      ? known
      : await mkdtemp(path.join(this.#temporaryRoot, `${directoryName}-`));
    return this.#directory;
  }

  async #createFile(directory: string, prefix: string, filename: string) {
    for (let time = this.#now(); ; time++) {
      const name = `${prefix}-${time}-${filename}`;
      try {
        return { name, handle: await open(path.join(directory, name), 'wx', 0o600) };
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error;
      }
    }
  }

  async #copyToDownloads(file: string, name: string): Promise<string | undefined> {
    if (!this.downloadsDir) return undefined;
    const copy = path.join(this.downloadsDir, name);
    try {
      await copyFile(file, copy, constants.COPYFILE_EXCL);
      return copy;
    } catch (error) {
      const details = { error: errorMessage(error) };
      this.#log.warn('Failed to copy a Google download to the downloads folder', details);
      return undefined;
    }
  }
}

async function isPrivateDirectory(directory: string): Promise<boolean> {
  const stats = await lstat(directory);
  if (!stats.isDirectory()) return false;
  // Windows gives each user a temporary folder of their own and has no such modes.
  if (process.platform === 'win32') return true;
  return stats.uid === process.getuid?.() && (stats.mode & 0o077) === 0;
}
