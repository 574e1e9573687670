import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { initDatabase } from './lib/data/db/database.ts';
import { openApplicationDatabase } from './lib/data/db/open-database.ts';
import type { DatabaseRecovery } from './lib/data/db/recover-database.ts';
import { getDatabaseLocation } from './lib/data/paths/path-manager.ts';
import { applicationDirectory } from './lib/system/application-directory.ts';
import { createFileAtomic } from './lib/system/atomic-file.ts';
import {
  BASE_DEVIZOVEV_DIR_NAME,
  resolveLocalIdentitySourcePath,
} from './lib/system/identity-startup/source-directories.ts';
import { installIdentityStartupRoots } from './lib/system/identity-startup/startup-roots.ts';

/**
 * Settles where this launch has its data and opens the main database, an empty one on a new machine. Answers
 * what its user must be told when it was damaged.
 */
export async function openData(): Promise<DatabaseRecovery | undefined> {
  const source = {
    userData: resolveLocalIdentitySourcePath(),
    sdkRoot: path.join(homedir(), BASE_DEVIZOVEV_DIR_NAME),
  };
  installIdentityStartupRoots(source, source);
  const { path: file, directory, markerPath } = getDatabaseLocation();
  await mkdir(directory, { recursive: true, mode: 0o700 });
  await createFileAtomic(file, '');
  await createFileAtomic(markerPath, JSON.stringify({ version: 1, stage: 'phase7' }));
  const migrations = path.join(applicationDirectory(), 'resources/migrations');
  const { database, recovery } = openApplicationDatabase(file, migrations);
  initDatabase({ consume: () => database });
  return recovery;
}
