import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';

const updaterDirectory = 'updater';
const keptDirectory = 'claude';
const legacyDirectory = 'devizovev';

interface Retention {
  /** Entries last modified before this time are removed. */
  before: number;
  currentSession: string;
}

/** Removes expired session directories, updater logs and loose log files. Returns how many it removed. */
export async function removeExpiredLogs(
  logsDirectory: string,
  { before, currentSession }: Retention,
): Promise<number> {
  const kept = new Set([currentSession, updaterDirectory, keptDirectory, legacyDirectory]);
  const removed =
    (await removeExpired(logsDirectory, before, (name) => !kept.has(name))) +
    (await removeExpired(path.join(logsDirectory, updaterDirectory), before));
  const legacy = path.join(logsDirectory, legacyDirectory);
  // A directory that is in use is left for the next start.
  await rm(legacy, { recursive: true, force: true }).catch(() => {});
  return removed;
}

async function removeExpired(
  directory: string,
  before: number,
  isCandidate: (name: string) => boolean = () => true,
): Promise<number> {
  let removed = 0;
  // An unreadable directory is skipped, and an entry in use is left for the next start.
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
