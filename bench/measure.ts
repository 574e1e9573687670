import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { closeDatabase, initDatabase } from '#main/lib/data/db/database.ts';
import { openApplicationDatabase } from '#main/lib/data/db/open-database.ts';

const migrations = path.resolve(import.meta.dirname, '../resources/migrations');

/** Runs the work with a new main database and removes it afterwards. */
export async function withBenchDatabase(
  work: (file: string) => void | Promise<void>,
): Promise<void> {
  const folder = mkdtempSync(path.join(tmpdir(), 'nuvikwork-bench-'));
  const file = path.join(folder, 'store.db');
  try {
    writeFileSync(file, '');
    openBenchDatabase(file);
    await work(file);
  } finally {
    closeDatabase();
    rmSync(folder, { recursive: true, force: true });
  }
}

export function openBenchDatabase(file: string): void {
  const { database } = openApplicationDatabase(file, migrations);
  initDatabase({ consume: () => database });
}

export function median(count: number, measure: (index: number) => number): number {
  const values = Array.from({ length: count }, (_, index) => measure(index));
  return values.toSorted((a, b) => a - b)[Math.floor(count / 2)]!;
}

export function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

/** Prints a measured value beside whether it is what it must be; the process then ends accordingly. */
export function report(name: string, value: number, unit: string, isGood: boolean): void {
  console.log(
    `${isGood ? 'ok  ' : 'MISS'} ${name}: ${value.toFixed(unit === 'ms' ? 1 : 2)} ${unit}`,
  );
  if (!isGood) process.exitCode = 1;
}
