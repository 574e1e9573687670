import { cpSync, lstatSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';

/** The database marks a directory as complete, so it and its parent directory move last. */
const lastEntries = ['data', 'agents.db'];

/**
 * Copies a user-data directory into another one and returns the entries that the target already had. The
 * copy is made beside the target and then moved in, so that a failure leaves no half-written file there.
 */
export function copyWithoutOverwriting(source: string, target: string): string[] {
  const staging = mkdtempSync(`${target}.incoming-`);
  try {
    cpSync(source, staging, {
      recursive: true,
      verbatimSymlinks: true,
      preserveTimestamps: true,
      // Without a filter, Node 22 ends on Windows if a path has letters outside ASCII.
      filter: () => true,
    });
    return moveEntries(staging, target).map((entry) => path.relative(target, entry));
  } finally {
    rmSync(staging, { recursive: true, force: true });
  }
}

function moveEntries(source: string, target: string): string[] {
  return readdirSync(source, { withFileTypes: true })
    .sort((a, b) => lastEntries.indexOf(a.name) - lastEntries.indexOf(b.name))
    .flatMap((entry) => {
      const from = path.join(source, entry.name);
      const to = path.join(target, entry.name);
      const existing = lstatSync(to, { throwIfNoEntry: false });
      if (existing)
        return existing.isDirectory() && entry.isDirectory() ? moveEntries(from, to) : [to];
      renameSync(from, to);
      return [];
    });
}
