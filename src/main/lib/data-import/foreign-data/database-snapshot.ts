import { randomUUID } from 'node:crypto';
import { chmod, mkdir, open, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import Database from '#platform/system/sqlite.ts';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import {
  copySourceFile,
  openSourceFile,
  UnstableSourceFileError,
} from '../workflow/source-files.ts';
import { assertWorkspaceSpace } from '../workflow/workspace-space.ts';

/** A private copy of another program's database. Its reader may add what makes it faster, such as an index. */
export interface DatabaseSnapshot extends AsyncDisposable {
  readonly database: Database.Database;
}

interface SnapshotOptions {
  signal?: AbortSignal;
  /** Holds the copies. */
  directory?: string;
  /** How long another program may keep the database locked. */
  lockTimeoutMs?: number;
}

/** The byte of the file's header that says how the database is written, and its value for a write-ahead log. */
const writeVersion = { offset: 18, logged: 2 };
const pagesPerStep = 500;
const lockRetryMs = 100;

/**
 * Copies a database that another program may be using, and opens the copy. The source and its folder stay as they are.
 * Throws a `DataImportDomainError` if the file is locked, damaged or no database, or if the disk is full.
 */
export async function openDatabaseSnapshot(
  source: string,
  {
    signal,
    directory = getDevizovevPath('migration'),
    lockTimeoutMs = 10_000,
  }: SnapshotOptions = {},
): Promise<DatabaseSnapshot> {
  // `removeUnfinishedWrites` deletes entries with such names at the next start, should this process be killed.
  const folder = path.join(directory, `source-${randomUUID()}.tmp`);
  const remove = () => rm(folder, { recursive: true, force: true, maxRetries: 3 });
  let database: Database.Database | undefined;
  try {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await assertWorkspaceSpace(folder, (await stat(source)).size);
    const copy = path.join(folder, 'source.db');
    if (!(await copyUnusedDatabase(source, copy, signal))) {
      await remove();
      await mkdir(folder, { mode: 0o700 });
      await (await open(copy, 'wx', 0o600)).close();
      await backUp(source, copy, { signal, lockTimeoutMs });
    }
    database = new Database(copy);
    database.pragma('journal_mode = MEMORY');
    database.pragma('synchronous = OFF');
    dropComputedData(database);
    const opened = database;
    return {
      database,
      [Symbol.asyncDispose]: async () => {
        opened.close();
        await remove();
      },
    };
  } catch (error) {
    database?.close();
    await remove();
    signal?.throwIfAborted();
    throw toSourceDatabaseError(error, source);
  }
}

/** Views and columns that are computed when they are read can stand in the place of stored data, and take for ever. */
const computedData = [
  `SELECT format('DROP VIEW "%w"', name) FROM sqlite_schema WHERE type = 'view'`,
  // An index keeps its columns from being dropped.
  `SELECT format('DROP INDEX "%w"', name) FROM sqlite_schema
    WHERE type = 'index' AND sql IS NOT NULL AND tbl_name IN (SELECT "table" FROM computed)`,
  `SELECT format('ALTER TABLE "%w" DROP COLUMN "%w"', "table", "column") FROM computed`,
];

function dropComputedData(database: Database.Database): void {
  database.exec(`CREATE TEMP VIEW computed AS
    SELECT tables.name AS "table", columns.name AS "column"
    FROM main.sqlite_schema AS tables, pragma_table_xinfo(tables.name) AS columns
    WHERE tables.type = 'table' AND tables.sql NOT LIKE 'CREATE VIRTUAL%' AND columns.hidden = 2`);
  for (const selection of computedData) {
    for (const statement of database.prepare<[], string>(selection).pluck().all()) {
      database.exec(statement);
    }
  }
  database.exec('DROP VIEW temp.computed');
}

/** Translates what SQLite and the file system report about a source. Returns other errors as they are. */
export function toSourceDatabaseError(error: unknown, source: string): unknown {
  const isNoFile = error instanceof UnstableSourceFileError;
  const code = isNoFile ? 'SOURCE_DATABASE_DAMAGED' : findDomainCode(errorCode(error) ?? '');
  if (!code) return error;
  const name = path.basename(source);
  return new DataImportDomainError({ code, file: name, reason: errorMessage(error) }, error);
}

function findDomainCode(code: string) {
  if (/^SQLITE_(?:CORRUPT|NOTADB|FORMAT)/.test(code)) return 'SOURCE_DATABASE_DAMAGED';
  if (/^(?:SQLITE_FULL|ENOSPC|EDQUOT)/.test(code)) return 'IMPORT_DISK_FULL';
  if (/^(?:SQLITE_(?:BUSY|LOCKED|CANTOPEN|IOERR|PERM|AUTH)|EBUSY|EACCES|EPERM)/.test(code)) {
    return 'SOURCE_DATABASE_LOCKED';
  }
  return undefined;
}

/**
 * Copies the files of a database if no program has it open. To read one with a write-ahead log, SQLite would create files
 * beside it, and one that a crash has left in the middle of a change can only be repaired, which the copy is when it is
 * opened. Returns false if the copy may be incomplete.
 */
async function copyUnusedDatabase(
  source: string,
  copy: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const isLogged = await hasWriteAheadLog(source);
  const log = isLogged ? '-wal' : '-journal';
  const hasLog = await pathExists(source + log);
  // Programs that use a write-ahead log share an index of it. Without a log of either kind, SQLite reads safely.
  if (isLogged ? await pathExists(`${source}-shm`) : !hasLog) return false;
  const suffixes = hasLog ? ['', log] : [''];
  const describe = () =>
    Promise.all(['', log, '-shm'].map((suffix) => describeFile(source + suffix)));
  const before = await describe();
  try {
    for (const suffix of suffixes) {
      await copySourceFile(source + suffix, copy + suffix, signal);
      await chmod(copy + suffix, 0o600);
    }
  } catch (error) {
    if (error instanceof UnstableSourceFileError || errorCode(error) === 'ENOENT') return false;
    throw error;
  }
  return isDeepStrictEqual(await describe(), before);
}

async function describeFile(file: string): Promise<readonly bigint[]> {
  const found = await stat(file, { bigint: true }).catch(() => undefined);
  return found ? [found.ino, found.size, found.mtimeNs] : [];
}

async function hasWriteAheadLog(source: string): Promise<boolean> {
  await using handle = await openSourceFile(source);
  const { buffer } = await handle.read(Buffer.alloc(1), 0, 1, writeVersion.offset);
  return buffer[0] === writeVersion.logged;
}

async function backUp(
  source: string,
  copy: string,
  { signal, lockTimeoutMs }: { signal?: AbortSignal; lockTimeoutMs: number },
): Promise<void> {
  const database = new Database(source, { readonly: true, fileMustExist: true, timeout: 0 });
  let fewest = Infinity;
  let advancedAt = performance.now();
  const assertAdvancing = (remainingPages: number): number => {
    signal?.throwIfAborted();
    if (remainingPages < fewest) {
      fewest = remainingPages;
      advancedAt = performance.now();
    } else if (performance.now() - advancedAt > lockTimeoutMs) {
      throw new DataImportDomainError({
        code: 'SOURCE_DATABASE_LOCKED',
        file: path.basename(source),
      });
    }
    return pagesPerStep;
  };
  try {
    while (!beginReading(database, performance.now() - advancedAt < lockTimeoutMs)) {
      await sleep(lockRetryMs, undefined, { signal });
    }
    await database.backup(copy, {
      progress: ({ remainingPages }) => assertAdvancing(remainingPages),
    });
  } finally {
    database.close();
  }
}

/** Returns false if the database is locked and `mayWait` is true. The backup would take it for an empty one. */
function beginReading(database: Database.Database, mayWait: boolean): boolean {
  try {
    // With a write-ahead log, a transaction keeps one state to read from and disturbs no writer.
    const isLogged = database.pragma('journal_mode', { simple: true }) === 'wal';
    if (isLogged && !database.inTransaction) database.exec('BEGIN');
    database.prepare('SELECT count(*) FROM sqlite_schema').get();
    return true;
  } catch (error) {
    if (mayWait && errorCode(error)?.startsWith('SQLITE_BUSY')) return false;
    throw error;
  }
}
