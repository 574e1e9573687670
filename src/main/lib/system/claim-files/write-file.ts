import { randomUUID } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { publishClaimFileSync, syncClaimDirectory } from './publish-file.ts';
import { assertClaimRegularFile } from './regular-file.ts';
import { assertClaimPhysicalDirectory } from './source-root.ts';

interface WriteHooks {
  /** Throws if the caller may no longer write. It runs at the start and again just before the rename. */
  assertCurrent: () => void;
  /** Runs as soon as the new content is in place, even if flushing the directory fails afterwards. */
  onPublished?: () => void;
  syncDirectory?: (directory: string) => void;
}

/** Replaces a small file atomically and durably. Throws if the target is a link or has a second hard link. */
export function writeClaimFileSync(
  file: string,
  content: string | Uint8Array,
  { assertCurrent, onPublished, syncDirectory = syncClaimDirectory }: WriteHooks,
): void {
  assertCurrent();
  const directory = path.dirname(file);
  createClaimDirectory(directory);
  const temporary = path.join(directory, `.${path.basename(file)}.${randomUUID()}.tmp`);
  try {
    writeFileSync(temporary, content, { flag: 'wx', mode: 0o600, flush: true });
    assertCurrent();
    assertClaimRegularFile(file, true);
    publishClaimFileSync(temporary, file, onPublished);
  } finally {
    rmSync(temporary, { force: true });
  }
  syncDirectory(directory);
}

/** Creates the directory and its missing parents for the owner only. Throws if the path contains a link. */
export function createClaimDirectory(directory: string): void {
  assertClaimPhysicalDirectory(directory);
  mkdirSync(directory, { recursive: true, mode: 0o700 });
}
