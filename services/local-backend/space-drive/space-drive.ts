import { constants } from 'node:fs';
import { chmod, copyFile, stat } from 'node:fs/promises';
import path from 'node:path';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { type DriveCollection, drivePathSchema } from '#shared/spaces/drive.ts';
import { driveFileName } from '#shared/spaces/drive-paths.ts';
import { type JudgedPath, withPinnedPath } from '#platform/system/judged-path.ts';
import type { Route } from '../core/call.ts';
import type { Accounts } from '../sign-in/accounts.ts';
import type { SpaceService } from '../spaces/space-service.ts';
import { DriveBlobs } from './drive-blobs.ts';
import { DriveEntries, type StoredEntry } from './drive-entries.ts';
import { DriveRefusal } from './drive-refusal.ts';
import { createDriveRoutes } from './drive-routes.ts';
import { DriveUploads, type StoredUpload } from './drive-uploads.ts';

export interface DriveFile {
  id: string;
  collection: DriveCollection;
  /** Relative to the collection. */
  path: string;
  sizeBytes: number;
  /** Where the content lies on the disk. It never changes there, so give an agent only copies of it. */
  file: string;
}

export interface DriveState {
  entries: DriveEntries;
  uploads: DriveUploads;
  blobs: DriveBlobs;
}

interface Options {
  folder: string;
  accounts: Accounts;
  spaces: SpaceService;
}

/** Keeps the files of the spaces. */
export class SpaceDrive {
  readonly #folder: string;
  readonly #accounts: Accounts;
  readonly #spaces: SpaceService;
  readonly #additions = new KeyedMutex();
  #state: DriveState | undefined;

  constructor({ folder, accounts, spaces }: Options) {
    this.#folder = path.join(folder, 'spaces', 'files');
    this.#accounts = accounts;
    this.#spaces = spaces;
    spaces.changed.on(({ change }) => {
      if (change === 'removed') this.state.blobs.deleteUnused();
    });
  }

  get routes(): Route[] {
    return createDriveRoutes(this, this.#spaces, this.#accounts);
  }

  /** Opened at the first use, which also deletes what killed processes and unfinished uploads have left. */
  get state(): DriveState {
    if (!this.#state) {
      const { database } = this.#spaces;
      const entries = new DriveEntries(database);
      const blobs = new DriveBlobs(
        this.#folder,
        (blob) => entries.hasBlob(blob) || uploads.isPending(blob),
      );
      const uploads = new DriveUploads(database, entries, blobs);
      uploads.expire();
      blobs.deleteUnused();
      this.#state = { entries, uploads, blobs };
    }
    return this.#state;
  }

  listFiles(spaceId: string): DriveFile[] {
    const { entries, blobs } = this.state;
    return entries.listFiles(spaceId).map((entry) => ({
      id: entry.id,
      collection: entry.collection,
      path: entry.path.slice(1),
      sizeBytes: entry.size,
      file: blobs.pathOf(entry.blob ?? ''),
    }));
  }

  /**
   * Copies a file that the assistant has made into "materials". It replaces an earlier one of the assistant that nobody has
   * changed, and otherwise gets a conflict name if `name` is taken. A repeat with the same `id` returns the known file.
   * Throws `PATH_HAS_MOVED` if the source has become a link.
   */
  async addFile(
    spaceId: string,
    { id, name, source }: { id: string; name: string; source: JudgedPath },
  ): Promise<{ id: string; name: string; sizeBytes: number }> {
    const target = drivePathSchema.safeParse(`/${name}`).data;
    if (target === undefined) throw new DriveRefusal('invalid_request');
    const entry = await this.#additions.run(
      `${spaceId} ${id}`,
      () =>
        this.state.entries.findBySource(spaceId, id) ??
        this.#copyIn({ spaceId, sourceKey: id, path: target }, source),
    );
    return { id: entry.id, name: driveFileName(entry.path), sizeBytes: entry.size };
  }

  async #copyIn(
    target: Pick<StoredUpload, 'spaceId' | 'sourceKey' | 'path'>,
    source: JudgedPath,
  ): Promise<StoredEntry> {
    const { entries, uploads, blobs } = this.state;
    const collection = 'materials' as const;
    const former = entries.findByPath({ spaceId: target.spaceId, collection }, target.path);
    return withPinnedPath(source, async (pinned) => {
      const state = await stat(pinned);
      // Reading a pipe would wait for its writer.
      if (!state.isFile()) throw new DriveRefusal('not_a_file');
      const upload = await uploads.begin({
        ...target,
        collection,
        authorId: null,
        size: state.size,
        expectedVersion: former?.sourceKey ? former.version : null,
      });
      try {
        const copy = blobs.pathOf(upload.id);
        await copyFile(pinned, copy, constants.COPYFILE_FICLONE);
        await chmod(copy, 0o600);
        const entry = uploads.finish(upload, (await stat(copy)).size);
        this.#spaces.changed.emit({ spaceId: target.spaceId, change: 'files' });
        return entry;
      } catch (error) {
        // It expires by itself if the disk is too full for this, too.
        await uploads.cancel(upload.spaceId, upload.id).catch(() => false);
        throw error;
      }
    });
  }
}
