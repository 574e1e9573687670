import { rm } from 'node:fs/promises';
import path from 'node:path';
import { sanitizeRemoteFileName } from '#main/lib/files/remote-cache/remote-file-cache.ts';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import { choosePartialFile, placeUnderFreeName } from '#main/lib/system/place-new-file.ts';
import { ArtifactApiError, notAllowed } from '../artifact-api-error.ts';

interface Deps {
  chooseFolder: () => Promise<string | undefined>;
  fetch: (url: string) => Promise<Response>;
}

/** Saves cloud files into folders that the user has chosen. */
export class ArtifactDownloads {
  readonly #deps: Deps;
  readonly #chosen = new Set<string>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null if the user cancels. */
  async chooseFolder(): Promise<string | null> {
    const folder = await this.#deps.chooseFolder();
    if (folder) this.#chosen.add(folder);
    return folder ?? null;
  }

  /** Returns the saved file. A name that is taken gets a number. */
  async save(source: { url: string; name: string }, folder: string): Promise<string> {
    if (!this.#chosen.has(folder)) throw notAllowed();
    const response = await this.#deps.fetch(source.url);
    if (!response.ok) throw new ArtifactApiError(response.status, 'DOWNLOAD_FAILED');
    // The file gets its name only when it is complete, because the application may end before.
    const partial = await choosePartialFile(folder);
    try {
      await downloadToFile(response, partial, { maxBytes: Infinity });
      return await placeUnderFreeName(
        partial,
        path.join(folder, sanitizeRemoteFileName(source.name, source.url)),
      );
    } finally {
      // On Windows, a virus scanner may still hold it. The download has ended all the same.
      await rm(partial, { force: true }).catch(() => {});
    }
  }
}
