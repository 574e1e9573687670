import { randomUUID } from 'node:crypto';
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { readBoundedFile, readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import {
  assertClaimPhysicalDirectoryAsync,
  assertClaimRegularFile,
  readClaimRegularFileStatAsync,
} from '#main/lib/system/claim-files/regular-file.ts';
import { createClaimDirectory } from '#main/lib/system/claim-files/write-file.ts';

// These writes are atomic but not flushed to disk: telemetry is not worth slowing down a migration.

const exclusive = { flag: 'wx', mode: 0o600 };
const neverCancelled = (): void => {};

export function readJsonSync(file: string, cap: number): unknown {
  assertClaimRegularFile(file);
  return JSON.parse(readBoundedFileSync(file, cap).toString());
}

/** Returns undefined if the file was replaced or changed while it was read. */
export async function readJsonAsync(file: string, cap: number): Promise<unknown> {
  const before = await readClaimRegularFileStatAsync(file, neverCancelled);
  const content = await readBoundedFile(file, cap);
  const after = await readClaimRegularFileStatAsync(file, neverCancelled);
  const fields = ['size', 'ino', 'dev', 'mtimeMs'] as const;
  const isUnchanged = fields.every((field) => before?.[field] === after?.[field]);
  return isUnchanged ? JSON.parse(content.toString()) : undefined;
}

export function writeJsonSync(file: string, value: unknown): void {
  createClaimDirectory(path.dirname(file));
  assertClaimRegularFile(file, true);
  const temporary = temporaryPathFor(file);
  try {
    writeFileSync(temporary, JSON.stringify(value), exclusive);
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

export async function writeJsonAsync(file: string, value: unknown): Promise<void> {
  await assertClaimPhysicalDirectoryAsync(path.dirname(file), neverCancelled);
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  const temporary = temporaryPathFor(file);
  try {
    await writeFile(temporary, JSON.stringify(value), exclusive);
    await readClaimRegularFileStatAsync(file, neverCancelled, true);
    await rename(temporary, file);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
}

function temporaryPathFor(file: string): string {
  return path.join(path.dirname(file), `${randomUUID()}.tmp`);
}
