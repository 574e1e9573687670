import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { open, statfs } from 'node:fs/promises';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { DriveCollection, DriveUpload } from '#shared/spaces/drive.ts';
import { createConflictPath } from '#shared/spaces/drive-paths.ts';
import type { StateDatabase } from '../core/state-database.ts';
import type { DriveBlobs } from './drive-blobs.ts';
import { checkVersion, type DriveEntries, type StoredEntry } from './drive-entries.ts';
import { DriveRefusal } from './drive-refusal.ts';

export interface StoredUpload {
  /** Also names the file that takes the bytes. */
  id: string;
  spaceId: string;
  collection: DriveCollection;
  /** The identity that uploads, or null for the assistant. */
  authorId: string | null;
  path: string;
  size: number;
  /** The version that the upload replaces, or null for a new file. */
  expectedVersion: string | null;
  /** The assistant's own key for a file that it has made. */
  sourceKey: string | null;
  state: DriveUpload['state'];
  /** What a completed upload has become. */
  entryId: string | null;
  createdAt: string;
}

export type NewUpload = Omit<StoredUpload, 'id' | 'state' | 'entryId' | 'createdAt'>;

export interface UploadPart {
  part_number: number;
  offset_bytes: number;
  size_bytes: number;
}

const partSizeBytes = 8 * 1024 * 1024;
const lifetimeMs = 24 * 60 * 60_000;
/** How long clients can ask what has become of an upload. */
const rememberedMs = 7 * lifetimeMs;

const schema = `
  CREATE TABLE IF NOT EXISTS drive_uploads (
    id TEXT PRIMARY KEY, spaceId TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE, collection TEXT NOT NULL,
    authorId TEXT, path TEXT NOT NULL, size INTEGER NOT NULL, expectedVersion TEXT, sourceKey TEXT,
    state TEXT NOT NULL, entryId TEXT, createdAt TEXT NOT NULL
  );
  CREATE INDEX IF NOT EXISTS drive_uploads_space ON drive_uploads (spaceId);
  CREATE INDEX IF NOT EXISTS drive_uploads_created ON drive_uploads (createdAt);
  CREATE TABLE IF NOT EXISTS drive_upload_parts (
    uploadId TEXT NOT NULL REFERENCES drive_uploads ON DELETE CASCADE, part INTEGER NOT NULL,
    PRIMARY KEY (uploadId, part)
  ) WITHOUT ROWID;
`;

/** Receives files in parts, in any order. An upload can continue for a day, also after a restart. */
export class DriveUploads {
  readonly #database: StateDatabase;
  readonly #entries: DriveEntries;
  readonly #blobs: DriveBlobs;
  /** A part that is still being written must not change a file that others can read already. */
  readonly #writes = new KeyedMutex();

  constructor(database: StateDatabase, entries: DriveEntries, blobs: DriveBlobs) {
    this.#database = database;
    this.#entries = entries;
    this.#blobs = blobs;
    database.define(schema);
  }

  /** Refuses a new file whose path is taken, and a replacement of another version than the current one. */
  async create(request: NewUpload): Promise<StoredUpload> {
    const target = this.#entries.findByPath(request, request.path);
    if (request.expectedVersion === null && target) throw new DriveRefusal('path_exists');
    if (request.expectedVersion !== null) requireReplaceable(target, request.expectedVersion);
    return this.begin(request);
  }

  /** Begins an upload that gets a conflict path if its own is taken. */
  async begin(request: NewUpload): Promise<StoredUpload> {
    this.expire();
    const { bavail, bsize } = await statfs(this.#blobs.folder);
    if (request.size > bavail * bsize) throw new DriveRefusal('storage_full');
    const upload: StoredUpload = {
      ...request,
      id: randomUUID(),
      state: 'pending',
      entryId: null,
      createdAt: new Date().toISOString(),
    };
    // Both happen at once for everybody else, and a start deletes a file without a row.
    writeFileSync(this.#blobs.pathOf(upload.id), '', { mode: 0o600, flag: 'wx' });
    this.#database.run(
      `INSERT INTO drive_uploads VALUES ($id, $spaceId, $collection, $authorId, $path, $size, $expectedVersion,
       $sourceKey, $state, $entryId, $createdAt)`,
      { ...upload },
    );
    return upload;
  }

  find(spaceId: string, id: string): StoredUpload | undefined {
    const upload = this.#database.get<StoredUpload>(
      'SELECT * FROM drive_uploads WHERE spaceId = $spaceId AND id = $id',
      { spaceId, id },
    );
    const isExpired = upload?.state === 'pending' && upload.createdAt < expiryLimit();
    return isExpired ? { ...upload, state: 'expired' } : upload;
  }

  isPending(id: string): boolean {
    const query = "SELECT 1 FROM drive_uploads WHERE id = $id AND state = 'pending'";
    return this.#database.get(query, { id }) !== undefined;
  }

  listReceived(id: string): Set<number> {
    const rows = this.#database.all<{ part: number }>(
      'SELECT part FROM drive_upload_parts WHERE uploadId = $id',
      { id },
    );
    return new Set(rows.map(({ part }) => part));
  }

  /** Writes a part to its place, so that a repeated one changes nothing. */
  async writePart(spaceId: string, id: string, partNumber: number, bytes: Buffer): Promise<void> {
    await this.#writes.run(id, async () => {
      const upload = this.#requirePending(spaceId, id);
      const part = partsOf(upload).find(({ part_number: number }) => number === partNumber);
      if (part?.size_bytes !== bytes.length) throw new DriveRefusal('invalid_upload_part');
      const file = await open(this.#blobs.pathOf(id), 'r+');
      try {
        const { bytesWritten } = await file.write(bytes, 0, bytes.length, part.offset_bytes);
        if (bytesWritten < bytes.length) throw new DriveRefusal('storage_full');
        // The row must not outlive the bytes.
        await file.datasync();
      } finally {
        await file.close();
      }
      const row = { id, part: partNumber };
      this.#database.run('INSERT OR IGNORE INTO drive_upload_parts VALUES ($id, $part)', row);
    });
  }

  /** Turns a received upload into a file of the drive. A repeat returns the same one, unless it has been deleted. */
  complete(spaceId: string, id: string): Promise<StoredEntry | undefined> {
    return this.#writes.run(id, () => {
      const known = this.find(spaceId, id);
      if (known?.state === 'completed') return this.#entries.find(spaceId, known.entryId ?? '');
      const upload = this.#requirePending(spaceId, id);
      const missing = upload.size > 0 ? partsOf(upload).length - this.listReceived(id).size : 0;
      if (missing > 0) throw new DriveRefusal('upload_incomplete');
      return this.finish(upload, upload.size);
    });
  }

  /** Makes the bytes that lie in the upload's file the content of an entry. */
  finish(upload: StoredUpload, size: number): StoredEntry {
    const { id, path, expectedVersion } = upload;
    const content = { blob: id, size };
    let replaced: string | null = null;
    const entry = this.#database.write(() => {
      let saved: StoredEntry;
      if (expectedVersion === null) {
        const { spaceId, collection, authorId, sourceKey } = upload;
        const place = { spaceId, collection, authorId, sourceKey };
        saved = this.#entries.add({
          ...place,
          ...content,
          type: 'file',
          path: this.#freePath(upload),
        });
      } else {
        const former = requireReplaceable(this.#entries.findByPath(upload, path), expectedVersion);
        replaced = former.blob;
        saved = this.#entries.replace(former, { ...content, sourceKey: upload.sourceKey });
      }
      this.#database.run(
        "UPDATE drive_uploads SET state = 'completed', entryId = $entryId WHERE id = $id",
        { id, entryId: saved.id },
      );
      return saved;
    });
    if (replaced) this.#blobs.deleteUnused([replaced]);
    return entry;
  }

  /** Returns false if the upload has been completed before. */
  cancel(spaceId: string, id: string): Promise<boolean> {
    return this.#writes.run(id, () => {
      if (this.find(spaceId, id)?.state === 'completed') return false;
      this.#database.run(
        "UPDATE drive_uploads SET state = 'cancelled' WHERE spaceId = $spaceId AND id = $id AND state = 'pending'",
        { spaceId, id },
      );
      this.#blobs.deleteUnused([id]);
      return true;
    });
  }

  /** Lets uploads into a directory arrive in it although it has moved meanwhile. */
  follow({ spaceId, collection, path: oldPath }: StoredEntry, path: string): void {
    this.#database.run(
      `UPDATE drive_uploads SET path = $path || substr(path, length($oldPath) + 1)
       WHERE spaceId = $spaceId AND collection = $collection AND state = 'pending'
         AND path > $oldPath || '/' AND path < $oldPath || '0'`,
      { spaceId, collection, path, oldPath },
    );
  }

  /**
   * Forgets the members' uploads into a deleted directory, which would otherwise create it again. Returns the names of their
   * files.
   */
  abandon({ spaceId, collection, path }: StoredEntry): string[] {
    const abandoned = this.#database.all<Pick<StoredUpload, 'id'>>(
      `DELETE FROM drive_uploads WHERE spaceId = $spaceId AND collection = $collection AND state = 'pending'
       AND authorId IS NOT NULL AND path > $path || '/' AND path < $path || '0' RETURNING id`,
      { spaceId, collection, path },
    );
    return abandoned.map(({ id }) => id);
  }

  /** Gives up the uploads that nobody has continued for a day. */
  expire(): void {
    const expired = this.#database.all<{ id: string }>(
      "UPDATE drive_uploads SET state = 'expired' WHERE state = 'pending' AND createdAt < $limit RETURNING id",
      { limit: expiryLimit() },
    );
    this.#blobs.deleteUnused(expired.map(({ id }) => id));
    this.#database.run('DELETE FROM drive_uploads WHERE createdAt < $limit', {
      limit: new Date(Date.now() - rememberedMs).toISOString(),
    });
  }

  /** Another upload may have taken the path since this one began. */
  #freePath(upload: StoredUpload): string {
    let { path } = upload;
    while (this.#entries.findByPath(upload, path)) path = createConflictPath(upload.path);
    return path;
  }

  #requirePending(spaceId: string, id: string): StoredUpload {
    const upload = this.find(spaceId, id);
    if (!upload) throw new DriveRefusal('not_found');
    if (upload.state !== 'pending') throw new DriveRefusal('upload_not_pending');
    return upload;
  }
}

/** Returns the byte ranges in which the file is sent. Small files have one. */
export function partsOf({ size }: Pick<StoredUpload, 'size'>): UploadPart[] {
  const count = Math.max(1, Math.ceil(size / partSizeBytes));
  return Array.from({ length: count }, (_, index) => ({
    part_number: index + 1,
    offset_bytes: index * partSizeBytes,
    size_bytes: Math.min(partSizeBytes, size - index * partSizeBytes),
  }));
}

function requireReplaceable(entry: StoredEntry | undefined, version: string): StoredEntry {
  if (!entry) throw new DriveRefusal('version_conflict');
  if (entry.type !== 'file') throw new DriveRefusal('not_a_file');
  checkVersion(entry, version);
  return entry;
}

function expiryLimit(): string {
  return new Date(Date.now() - lifetimeMs).toISOString();
}
