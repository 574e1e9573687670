import { readdirSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

// Updates and repairs leave copies of the database beside it. They hold the text of tasks that are deleted later.

const log = createCategoryLogger('Database');
const day = 24 * 60 * 60 * 1000;
const maxAge = { update: 7 * day, repair: 30 * day };

export const updateCopy = (file: string) => `${file}.before-update`;

/** Returns the name under which a repair keeps the damaged file. */
export function damagedCopy(file: string): string {
  return `${file}.damaged-${new Date().toISOString().replaceAll(/\D/g, '')}`;
}

/** Returns the name for a damaged file that may hold more than could be recovered. */
export const incompleteCopy = (copy: string) => `${copy}-incomplete`;

/** Removes the copies that have served their purpose. */
export function removeOldCopies(file: string, now = Date.now()): void {
  for (const copy of listCopies(file)) {
    const age = now - (statSync(copy, { throwIfNoEntry: false })?.mtimeMs ?? 0);
    if (age > (copy === updateCopy(file) ? maxAge.update : maxAge.repair)) remove(copy);
  }
}

/**
 * Removes the copies that hold nothing but what the database has or had. A damaged file that was not recovered
 * completely is kept until it is old.
 */
export function removeRedundantCopies(file: string): void {
  const incomplete = incompleteCopy('');
  for (const copy of listCopies(file)) if (!copy.includes(incomplete)) remove(copy);
}

function remove(copy: string): void {
  try {
    rmSync(copy, { force: true });
  } catch (error) {
    // On Windows, a virus scanner may hold the file. The next start or deletion tries again.
    log.warn('Failed to remove a copy of the database', { copy, error });
  }
}

function listCopies(file: string): string[] {
  const directory = path.dirname(file);
  return readdirSync(directory)
    .map((name) => path.join(directory, name))
    .filter((copy) => copy === updateCopy(file) || copy.startsWith(`${file}.damaged-`));
}
