import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';

const updaterDirectory = 'updater';
const keptDirectory = 'claude';
const legacyDirectory = 'devizovev';

interface Retention {
  /** Whatever was last changed before this time goes. */
  before: number;
  currentSession: string;
}

/** Removes the sessions, updater days and loose log files that are too old; answers how many. */
export async function removeExpiredLogs(
  logsDirectory: string,
  { before, currentSession }: Retention,
): Promise<number> {
  const kept = new Set([currentSession, updaterDirectory, keptDirectory, legacyDirectory]);
  const removed =
    (await removeExpired(logsDirectory, before, (name) => !kept.has(name))) +
    (await removeExpired(path.join(logsDirectory, updaterDirectory), before));
  await rm(path.join(logsDirectory, legacyDirectory), { recursive: true, force: true });
  return removed;
}

async function removeExpired(
  directory: string,
  before: number,
  isCandidate: (name: string) => boolean = () => true,
): Promise<number> {
  let removed = 0;
  // A directory that cannot be listed has nothing to remove; an entry in use is left to the next start.
  const entries = await readdir(directory, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    const isLog = entry.isDirectory() || (entry.isFile() && /\.log$/i.test(entry.name));
    if (!isLog || entry.name.startsWith('.') || !isCandidate(entry.name)) continue;
    const target = path.join(directory, entry.name);
    try {
      if ((await stat(target)).mtimeMs >= before) continue;
      await rm(target, { recursive: true });
      removed += 1;
    } catch {
      continue;
    }
  }
  return removed;
}
