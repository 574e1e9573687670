import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import type { DriveCollection, DriveEntry } from '#shared/spaces/drive.ts';
import { driveFileName, driveParentPath } from '#shared/spaces/drive-paths.ts';
import type { StateDatabase } from '../core/state-database.ts';
import { DriveRefusal } from './drive-refusal.ts';

export interface StoredEntry {
  id: string;
  spaceId: string;
  collection: DriveCollection;
  type: DriveEntry['type'];
  path: string;
  /** Changes with the entry. That of a directory has a second part, behind a dot, which changes with what it contains. */
  version: string;
  size: number;
  url: string | null;
  /** Names the file on the disk that holds the content, which never changes. Copies of a file share it. */
  blob: string | null;
  /** The identity that has added the entry, or null for the assistant. */
  authorId: string | null;
  /** The assistant's own key for content that it has made. Null once a member has changed the file. */
  sourceKey: string | null;
  createdAt: string;
  updatedAt: string;
}

export type NewEntry = Pick<StoredEntry, 'spaceId' | 'collection' | 'type' | 'path' | 'authorId'> &
  Partial<Pick<StoredEntry, 'size' | 'url' | 'blob' | 'sourceKey'>>;

interface Place {
  spaceId: string;
  collection: DriveCollection;
}

export interface ListRequest extends Place {
  /** Lists what is directly in this directory. */
  directory?: string;
  /** Lists what has this text in its name, in all directories. */
  query?: string;
  cursor?: string;
  limit: number;
}

interface ListedEntry extends StoredEntry {
  sortKey: string;
}

interface VersionedId {
  id: string;
  expected_version?: string;
}

const schema = `
  CREATE TABLE IF NOT EXISTS drive_entries (
    id TEXT PRIMARY KEY, spaceId TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE, collection TEXT NOT NULL,
    type TEXT NOT NULL, path TEXT NOT NULL, parent TEXT NOT NULL, name TEXT NOT NULL, sortKey TEXT NOT NULL COLLATE NOCASE,
    version TEXT NOT NULL, size INTEGER NOT NULL, url TEXT, blob TEXT, authorId TEXT, sourceKey TEXT,
    createdAt TEXT NOT NULL, updatedAt TEXT NOT NULL,
    UNIQUE (spaceId, collection, path), UNIQUE (spaceId, sourceKey)
  );
  CREATE INDEX IF NOT EXISTS drive_entries_listing
    ON drive_entries (spaceId, collection, parent, (type <> 'directory'), sortKey, path);
  CREATE INDEX IF NOT EXISTS drive_entries_blob ON drive_entries (blob);
`;

const cursorSchema = z.tuple([z.number(), z.string(), z.string()]);

const order = "(type <> 'directory'), sortKey, path";

/** Keeps the entries of all drives. Paths are only looked up here and never reach the disk. */
export class DriveEntries {
  readonly #database: StateDatabase;

  constructor(database: StateDatabase) {
    this.#database = database;
    database.define(schema);
  }

  find(spaceId: string, id: string): StoredEntry | undefined {
    return this.#database.get('SELECT * FROM drive_entries WHERE spaceId = $spaceId AND id = $id', {
      spaceId,
      id,
    });
  }

  require(spaceId: string, id: string): StoredEntry {
    const entry = this.find(spaceId, id);
    if (!entry) throw new DriveRefusal('not_found');
    return entry;
  }

  findByPath({ spaceId, collection }: Place, path: string): StoredEntry | undefined {
    return this.#database.get(
      'SELECT * FROM drive_entries WHERE spaceId = $spaceId AND collection = $collection AND path = $path',
      { spaceId, collection, path },
    );
  }

  findBySource(spaceId: string, sourceKey: string): StoredEntry | undefined {
    return this.#database.get(
      'SELECT * FROM drive_entries WHERE spaceId = $spaceId AND sourceKey = $sourceKey',
      { spaceId, sourceKey },
    );
  }

  listFiles(spaceId: string): StoredEntry[] {
    return this.#database.all(
      "SELECT * FROM drive_entries WHERE spaceId = $spaceId AND type = 'file' ORDER BY collection, path",
      { spaceId },
    );
  }

  /** Directories come first, then the names in their order. A cursor stays valid while entries come and go. */
  list({ spaceId, collection, directory, query, cursor, limit }: ListRequest) {
    const conditions = ['spaceId = $spaceId', 'collection = $collection'];
    if (directory !== undefined) conditions.push('parent = $directory');
    if (query !== undefined) conditions.push("name LIKE $pattern ESCAPE '\\'");
    const [rank = 0, sortKey = '', path = ''] = readCursor(cursor);
    if (cursor !== undefined) conditions.push(`(${order}) > ($rank, $sortKey, $path)`);
    const found = this.#database.all<ListedEntry>(
      `SELECT * FROM drive_entries WHERE ${conditions.join(' AND ')} ORDER BY ${order} LIMIT $limit`,
      {
        spaceId,
        collection,
        directory: directory ?? '',
        pattern: `%${query?.replaceAll(/[\\%_]/g, '\\$&')}%`,
        rank,
        sortKey,
        path,
        limit: limit + 1,
      },
    );
    const entries = found.slice(0, limit);
    const last = entries.at(-1);
    return { entries, nextCursor: found.length > limit && last ? writeCursor(last) : null };
  }

  /** Creates missing directories above the entry. Refuses a path that is taken. */
  add(entry: NewEntry): StoredEntry {
    const now = new Date().toISOString();
    const stored: StoredEntry = {
      size: 0,
      url: null,
      blob: null,
      sourceKey: null,
      ...entry,
      id: randomUUID(),
      version: randomUUID(),
      createdAt: now,
      updatedAt: now,
    };
    return this.#database.write(() => {
      if (this.findByPath(entry, entry.path)) throw new DriveRefusal('path_exists');
      this.#requireParent(entry, entry.path);
      this.#database.run(
        `INSERT INTO drive_entries VALUES ($id, $spaceId, $collection, $type, $path, $parent, $name, $sortKey, $version,
         $size, $url, $blob, $authorId, $sourceKey, $createdAt, $updatedAt)`,
        { ...stored, ...placeOf(stored.path) },
      );
      this.#markContent(entry, entry.path);
      return stored;
    });
  }

  /** Gives a file new content. */
  replace(
    entry: StoredEntry,
    content: Pick<StoredEntry, 'blob' | 'size' | 'sourceKey'>,
  ): StoredEntry {
    const changes = { ...content, version: randomUUID(), updatedAt: new Date().toISOString() };
    this.#database.run(
      `UPDATE drive_entries SET blob = $blob, size = $size, sourceKey = $sourceKey, version = $version, updatedAt = $updatedAt
       WHERE id = $id`,
      { id: entry.id, ...changes },
    );
    this.#markContent(entry, entry.path);
    return { ...entry, ...changes };
  }

  /** Moves an entry, with all that is in it, to a free path of the same collection. */
  move(entry: StoredEntry, path: string): StoredEntry {
    return this.#database.write(() => {
      if (path === entry.path) return entry;
      if (path.startsWith(`${entry.path}/`)) throw new DriveRefusal('invalid_request');
      if (this.findByPath(entry, path)) throw new DriveRefusal('path_exists');
      this.#requireParent(entry, path);
      const { id, spaceId, collection, path: oldPath } = entry;
      const changes = { version: randomUUID(), updatedAt: new Date().toISOString() };
      this.#database.run(
        `UPDATE drive_entries SET path = $path || substr(path, length($oldPath) + 1),
         parent = $path || substr(parent, length($oldPath) + 1)
         WHERE spaceId = $spaceId AND collection = $collection AND path > $oldPath || '/' AND path < $oldPath || '0'`,
        { spaceId, collection, path, oldPath },
      );
      this.#database.run(
        `UPDATE drive_entries SET path = $path, parent = $parent, name = $name, sortKey = $sortKey, version = $version,
         updatedAt = $updatedAt WHERE id = $id`,
        { id, path, ...placeOf(path), ...changes },
      );
      this.#markContent(entry, path);
      return { ...entry, ...changes, path };
    });
  }

  /** Deletes the entries and all that is in them, or nothing if one has changed. Returns them and the former contents. */
  delete(
    place: Place,
    targets: readonly VersionedId[],
  ): { entries: StoredEntry[]; blobs: string[] } {
    return this.#database.write(() => {
      const blobs: string[] = [];
      const entries: StoredEntry[] = [];
      for (const { id, expected_version: expected } of targets) {
        const entry = this.find(place.spaceId, id);
        // It may have been in a directory of the same request.
        if (entry?.collection !== place.collection) continue;
        checkVersion(entry, expected);
        const deleted = this.#database.all<Pick<StoredEntry, 'blob'>>(
          `DELETE FROM drive_entries WHERE spaceId = $spaceId AND collection = $collection
           AND (path = $path OR (path > $path || '/' AND path < $path || '0')) RETURNING blob`,
          { spaceId: entry.spaceId, collection: entry.collection, path: entry.path },
        );
        entries.push(entry);
        blobs.push(...deleted.flatMap(({ blob }) => blob ?? []));
      }
      return { entries, blobs };
    });
  }

  hasBlob(blob: string): boolean {
    const query = 'SELECT 1 FROM drive_entries WHERE blob = $blob LIMIT 1';
    return this.#database.get(query, { blob }) !== undefined;
  }

  /** Gives the directories around a new content new versions, so that nobody deletes what they have not seen. */
  #markContent({ spaceId, collection }: Place, path: string): void {
    const content = `.${randomUUID()}`;
    for (let parent = driveParentPath(path); parent !== '/'; parent = driveParentPath(parent)) {
      this.#database.run(
        `UPDATE drive_entries SET version = substr(version || '.', 1, instr(version || '.', '.') - 1) || $content
         WHERE spaceId = $spaceId AND collection = $collection AND path = $parent`,
        { spaceId, collection, parent, content },
      );
    }
  }

  #requireParent(place: Place & Pick<StoredEntry, 'authorId'>, path: string): void {
    const parent = driveParentPath(path);
    if (parent === '/') return;
    const known = this.findByPath(place, parent);
    if (known && known.type !== 'directory') throw new DriveRefusal('not_a_directory');
    const { spaceId, collection, authorId } = place;
    if (!known) this.add({ spaceId, collection, authorId, type: 'directory', path: parent });
  }
}

export function checkVersion({ version }: StoredEntry, expected: string | undefined): void {
  if (expected !== undefined && expected !== version) throw new DriveRefusal('version_conflict');
}

/** Like `checkVersion`, but lets the content of a directory change, because it moves along. */
export function checkOwnVersion({ version }: StoredEntry, expected: string | undefined): void {
  const [own, expectedOwn] = [version, expected].map((each) => each?.split('.')[0]);
  if (expected !== undefined && expectedOwn !== own) throw new DriveRefusal('version_conflict');
}

/** Returns the columns by which an entry is listed. Numbers in names count as such, so "Part 10" follows "Part 9". */
function placeOf(path: string): { parent: string; name: string; sortKey: string } {
  const name = driveFileName(path);
  const sortKey = name.replaceAll(/\d+/g, (digits) => digits.padStart(12, '0'));
  return { parent: driveParentPath(path), name, sortKey };
}

function writeCursor({ type, sortKey, path }: ListedEntry): string {
  const position = [type === 'directory' ? 0 : 1, sortKey, path];
  return Buffer.from(JSON.stringify(position)).toString('base64url');
}

function readCursor(cursor: string | undefined): [number?, string?, string?] {
  if (cursor === undefined) return [];
  const position = cursorSchema.safeParse(parseJson(Buffer.from(cursor, 'base64url').toString()));
  if (!position.success) throw new DriveRefusal('invalid_request');
  return position.data;
}
