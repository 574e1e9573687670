import {
  closeSync,
  constants,
  copyFileSync,
  existsSync,
  openSync,
  readFileSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs';
import type Database from 'better-sqlite3';

const copyOf = (file: string) => `${file}.repaired`;

/**
 * Returns a copy of the damaged file with the schema of `newDatabase`. The schema locates the tables, and their places
 * are the same in databases that the same migrations created.
 */
export function copyWithNewSchema(newDatabase: Database.Database, damagedFile: string): string {
  const pageSize = newDatabase.pragma('page_size', { simple: true }) as number;
  const copy = copyOf(damagedFile);
  copyDatabaseFile(damagedFile, copy);
  const oldCount = Math.floor(statSync(copy).size / pageSize);
  const content = readFileSync(newDatabase.name);
  const readPage = (number: number) => content.subarray((number - 1) * pageSize, number * pageSize);
  const pages = new Map([[1, readPage(1)]]);
  // The further pages of the schema go to the end of the file, because theirs may hold other data here.
  for (const [number, page] of pages) {
    for (const position of childPositions(page, number === 1 ? 100 : 0)) {
      const place = oldCount + pages.size;
      pages.set(place, readPage(page.readUInt32BE(position)));
      page.writeUInt32BE(place, position);
    }
  }
  // Patches the header: sets the page count and clears the free list.
  const [first] = pages.values();
  first!.writeUInt32BE(oldCount + pages.size - 1, 28);
  first!.fill(0, 32, 40);
  return copyWithPages(damagedFile, pages);
}

/** Returns where an interior page of a table has the numbers of its children. A leaf has none. */
function childPositions(page: Buffer, header: number): number[] {
  if (page[header] !== 0x05) return [];
  const cells = Array.from({ length: page.readUInt16BE(header + 3) }, (_, index) =>
    page.readUInt16BE(header + 12 + 2 * index),
  );
  return [...cells, header + 8];
}

/** Returns the copy of the damaged file with the given pages replaced. It may already have a new schema. */
export function copyWithPages(damagedFile: string, pages: ReadonlyMap<number, Buffer>): string {
  const copy = copyOf(damagedFile);
  if (!existsSync(copy)) copyDatabaseFile(damagedFile, copy);
  const descriptor = openSync(copy, 'r+');
  try {
    for (const [number, page] of pages) {
      writeSync(descriptor, page, 0, page.length, (number - 1) * page.length);
    }
  } finally {
    closeSync(descriptor);
  }
  return copy;
}

export function removeRepairedCopy(damagedFile: string): void {
  for (const suffix of ['', '-wal', '-shm']) rmSync(copyOf(damagedFile) + suffix, { force: true });
}

/** Copies a database together with its write-ahead log, which holds the latest changes. */
export function copyDatabaseFile(file: string, copy: string): void {
  if (existsSync(`${file}-wal`)) copyFileSync(`${file}-wal`, `${copy}-wal`);
  copyFileSync(file, copy, constants.COPYFILE_FICLONE);
}
