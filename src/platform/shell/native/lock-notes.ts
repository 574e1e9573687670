import { readFileSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';

// A link exists with its whole text or not at all, even after a power failure. Windows lets only administrators make
// links, and needs no such care: there, the lock is a file that its owner holds, and the notes only describe the owner.

export function readNote(file: string): string {
  return process.platform === 'win32' ? readFileSync(file, 'utf8') : readlinkSync(file);
}

/** Throws `EEXIST` if the note exists. */
export function createNote(file: string, text: string): void {
  if (process.platform === 'win32') writeFileSync(file, text, { flag: 'wx', mode: 0o600 });
  else symlinkSync(text, file);
}

export function replaceNote(file: string, text: string): void {
  rmSync(file, { force: true });
  createNote(file, text);
}
