import { closeSync, fsyncSync, openSync, renameSync, writeSync } from 'node:fs';
import path from 'node:path';

// The updater changes the disk only with these functions. After a power failure, a file then has its whole content or
// its old one, and a directory entry exists once its directory has been flushed.

export function writeFileFlushed(file: string, content: string | Uint8Array, mode = 0o644): void {
  const descriptor = openSync(file, 'w', mode);
  try {
    writeWhole(descriptor, typeof content === 'string' ? Buffer.from(content) : content);
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}

/** Replaces the file atomically, by way of a temporary file with `.tmp` after its name. */
export function replaceFileFlushed(file: string, content: string): void {
  writeFileFlushed(`${file}.tmp`, content);
  renameSync(`${file}.tmp`, file);
  flushDirectory(path.dirname(file));
}

export function writeWhole(descriptor: number, bytes: Uint8Array): void {
  for (let written = 0; written < bytes.length;) written += writeSync(descriptor, bytes, written);
}

export function flushDirectory(directory: string, platform = process.platform): void {
  // Windows cannot open directories, and its file system journals the order anyway.
  if (platform === 'win32') return;
  const descriptor = openSync(directory, 'r');
  try {
    fsyncSync(descriptor);
  } finally {
    closeSync(descriptor);
  }
}
