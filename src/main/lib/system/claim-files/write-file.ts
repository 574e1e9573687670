import { randomUUID } from 'node:crypto';
import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { assertClaimRegularFile } from './regular-file.ts';
import { assertClaimPhysicalDirectory, resolveClaimSourcePath } from './source-root.ts';

interface WriteHooks {
  /** Throws when the writer may no longer write. Asked before the work and again before it shows. */
  assertCurrent: () => void;
  /** Called the moment the new content has its name, even if making that durable fails after it. */
  onPublished?: () => void;
}

/**
 * Replaces a small file in one step, within one turn of the process: nothing else happens between the last
 * check and the new content. What stands there must be a plain file of its own; a link stays untouched.
 */
export function writeClaimFileSync(
  file: string,
  content: string,
  { assertCurrent, onPublished }: WriteHooks,
): void {
  assertCurrent();
  const directory = path.dirname(file);
  createClaimDirectory(directory);
  const temporary = path.join(directory, `.${path.basename(file)}.${randomUUID()}.tmp`);
  try {
    const descriptor = openSync(temporary, 'wx', 0o600);
    try {
      writeFileSync(descriptor, content);
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    assertCurrent();
    assertClaimRegularFile(file, true);
    renameSync(temporary, file);
    onPublished?.();
  } finally {
    rmSync(temporary, { force: true });
  }
  syncClaimDirectory(directory);
}

/** Creates what is missing of the path, for the owner only, after making sure that no link is on it. */
export function createClaimDirectory(directory: string): void {
  assertClaimPhysicalDirectory(directory);
  mkdirSync(directory, { recursive: true, mode: 0o700 });
}

/** Makes the entries of the directory survive a power cut. */
export function syncClaimDirectory(directory: string): void {
  assertClaimPhysicalDirectory(directory);
  // Windows cannot open directories; its file system keeps the order by itself.
  if (process.platform === 'win32') return;
  const descriptor = openSync(resolveClaimSourcePath(directory), 'r');
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}
