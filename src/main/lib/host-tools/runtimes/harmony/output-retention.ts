import { lstat, readdir, rmdir, unlink } from 'node:fs/promises';
import path from 'node:path';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const OUTPUT_RETENTION_MS = 7 * 24 * 60 * 60 * 1000;
const sessionName = /^(?:[\da-f]{64}|\d+)$/;
const logName = /^[\da-f-]{36}\.log$/;

/** Removes expired shell logs and the session directories that they leave empty. It never throws. */
export async function cleanupExpiredOhosOutputs(
  root: string,
  now: number,
  log: CategoryLogger,
): Promise<void> {
  try {
    const sessions = await readdir(root, { withFileTypes: true }).catch(ignore('ENOENT'));
    for (const session of sessions ?? []) {
      if (!session.isDirectory() || !sessionName.test(session.name)) continue;
      await cleanSession(path.join(root, session.name), now);
    }
  } catch (error) {
    log.warn('Shell output retention cleanup failed', { code: errorCode(error) ?? 'unknown' });
  }
}

async function cleanSession(directory: string, now: number): Promise<void> {
  for (const name of (await readdir(directory)).filter((entry) => logName.test(entry))) {
    const file = path.join(directory, name);
    const stats = await lstat(file);
    if (stats.isFile() && stats.mtimeMs < now - OUTPUT_RETENTION_MS) await unlink(file);
  }
  await rmdir(directory).catch(ignore('ENOENT', 'ENOTEMPTY', 'EEXIST'));
}

function ignore(...codes: string[]): (error: unknown) => undefined {
  return (error) => {
    if (!codes.includes(errorCode(error) ?? '')) throw error;
  };
}
