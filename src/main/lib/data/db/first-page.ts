import {
  closeSync,
  copyFileSync,
  existsSync,
  fstatSync,
  openSync,
  readFileSync,
  rmSync,
  writeSync,
} from 'node:fs';
import type Database from 'better-sqlite3';

const copyOf = (file: string) => `${file}.repaired`;

/**
 * Returns a copy of the damaged file with the first page of `newDatabase`. That page locates the tables, and it
 * is the same in databases that the same migrations created.
 */
export function copyWithFirstPage(newDatabase: Database.Database, damagedFile: string): string {
  const pageSize = newDatabase.pragma('page_size', { simple: true }) as number;
  const page = readFileSync(newDatabase.name).subarray(0, pageSize);
  const copy = copyOf(damagedFile);
  copyDatabaseFile(damagedFile, copy);
  const descriptor = openSync(copy, 'r+');
  try {
    // Patches the header: sets the page count and clears the free list.
    page.writeUInt32BE(Math.floor(fstatSync(descriptor).size / pageSize), 28);
    page.fill(0, 32, 40);
    writeSync(descriptor, page, 0, pageSize, 0);
  } finally {
    closeSync(descriptor);
  }
  return copy;
}

export function removeCopyWithFirstPage(damagedFile: string): void {
  for (const suffix of ['', '-wal', '-shm']) rmSync(copyOf(damagedFile) + suffix, { force: true });
}

/** Copies a database together with its write-ahead log, which holds the latest changes. */
export function copyDatabaseFile(file: string, copy: string): void {
  if (existsSync(`${file}-wal`)) copyFileSync(`${file}-wal`, `${copy}-wal`);
  copyFileSync(file, copy);
}
