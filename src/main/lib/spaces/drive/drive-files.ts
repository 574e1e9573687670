import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import type { FileAccessScope } from '#main/lib/files/access/file-access-scope.ts';
import type { RemoteFileCache } from '#main/lib/files/remote-cache/remote-file-cache.ts';
import { downloadToFile } from '#main/lib/system/bounded-body.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { choosePartialFile } from '#main/lib/system/place-new-file.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { errorMessage } from '#shared/errors.ts';
import type { SaveResult } from '#shared/files/file-actions.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { downloadDriveFile } from '#shared/spaces/download-file.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import type { SpaceDrive } from './space-drive.ts';

interface Deps {
  drive: SpaceDrive;
  /** Throws unless the context's account is signed in. */
  assertDriveContext: (context: SpaceDriveContext) => void;
  cache: () => Pick<RemoteFileCache, 'cacheRemoteFile'>;
  /** Asks where to save a file. Returns null if the user cancels. */
  chooseTarget: (name: string) => Promise<string | null>;
  fetch: NetworkFetch;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Brings files of spaces to this computer. */
export class DriveFiles {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns a local copy for viewing. Each version has a copy of its own, and so has each account. */
  async cacheSpaceDriveFile(
    context: SpaceDriveContext,
    entryId: string,
    signal?: AbortSignal,
  ): Promise<{ filePath: string; fileName: string }> {
    const { drive, assertDriveContext, cache } = this.#deps;
    const { url, fileName, version } = await downloadDriveFile(drive, context, entryId, signal);
    const { scope, spaceId, collection } = context;
    const cacheKey = JSON.stringify([scope, spaceId, collection, entryId, version]);
    const file = await cache().cacheRemoteFile({ url, fileName, cacheKey });
    assertDriveContext(context);
    return file;
  }

  /** Saves a file where the user chooses. `access` limits the choice to what the identity may use. */
  async saveAs(
    context: SpaceDriveContext,
    entryId: string,
    access: FileAccessScope | undefined,
    signal?: AbortSignal,
  ): Promise<SaveResult> {
    const { drive, assertDriveContext, chooseTarget, fetch, log } = this.#deps;
    const { fileName } = await downloadDriveFile(drive, context, entryId, signal);
    const filePath = await chooseTarget(fileName);
    if (filePath === null) return { state: 'cancelled' };
    const folder = path.dirname(filePath);
    // Only what exists has an owner.
    access?.assertPath(existsSync(filePath) ? filePath : folder);
    // The dialog may have been open for long, and the address is valid for a while only.
    const { url } = await downloadDriveFile(drive, context, entryId, signal);
    const partial = await choosePartialFile(folder);
    try {
      const response = await fetch(url, { signal });
      if (!response.ok) throw new DriveApiError(response.status, 'download_failed');
      await downloadToFile(response, partial, { maxBytes: Infinity });
      assertDriveContext(context);
      await renameWithRetry(partial, filePath);
      return { state: 'saved', filePath };
    } catch (error) {
      assertDriveContext(context);
      log.warn('Failed to save a file of a space', { error: errorMessage(error) });
      return { state: 'failed', reason: 'write-failed' };
    } finally {
      await rm(partial, { force: true }).catch(() => {});
    }
  }
}
