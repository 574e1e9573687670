import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { uptime } from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { AwarenessIdentityContext } from './identity-context.ts';
import { assertLegacyMemoryWritable } from './legacy-sources.ts';

const LOCK_TIMEOUT_MS = 20_000;
const LOCK_RETRY_INTERVAL_MS = 25;
/** A lock without an owner was left by a process that was killed just after it had created the file. */
const maxOwnerlessMs = 5000;
/** The system clock may be corrected after the computer has started. */
const clockToleranceMs = 60_000;

const ownerSchema = z.object({ pid: z.int().positive(), token: z.string(), createdAt: z.number() });

const log = createCategoryLogger('MemoryLock');
const queue = new KeyedMutex();

/**
 * Runs `action` while no other task and no other process changes the file. The lock of a process that has ended
 * is removed; a living owner is never interrupted. Throws `MEMORY_FILE_LOCKED` if it keeps the lock for too long.
 */
export async function withFileLock<Result>(
  file: string,
  identity: AwarenessIdentityContext,
  action: () => Promise<Result>,
): Promise<Result> {
  const lockPath = `${file}.lock`;
  return queue.run(lockPath, async () => {
    const owner = { pid: process.pid, token: randomUUID(), createdAt: Date.now() };
    await acquire(lockPath, JSON.stringify(owner), identity);
    try {
      identity.assertCurrent();
      assertLegacyMemoryWritable(file);
      return await action();
    } finally {
      await release(lockPath, owner.token);
    }
  });
}

/** Removes the locks that killed processes have left in the directory, for files that may never be written again. */
export async function removeStaleLocks(directory: string): Promise<void> {
  const names = await readdir(directory).catch(() => []);
  for (const name of names.filter((each) => each.endsWith('.lock'))) {
    const lockPath = path.join(directory, name);
    // One that cannot be removed now may go next time.
    await queue.run(lockPath, () => removeStaleLock(lockPath)).catch(() => false);
  }
}

async function acquire(
  lockPath: string,
  content: string,
  identity: AwarenessIdentityContext,
): Promise<void> {
  identity.assertCurrent();
  await mkdir(path.dirname(lockPath), { recursive: true, mode: 0o700 });
  const start = performance.now();
  for (;;) {
    identity.assertCurrent();
    if (await createLock(lockPath, content)) return;
    if (await removeStaleLock(lockPath)) {
      log.warn('File lock timeout, forcefully removing stale lock', { lockPath });
      continue;
    }
    if (performance.now() - start > LOCK_TIMEOUT_MS) throw new CodedError('MEMORY_FILE_LOCKED');
    await sleep(LOCK_RETRY_INTERVAL_MS);
  }
}

async function release(lockPath: string, token: string): Promise<void> {
  if ((await readLock(lockPath))?.includes(token)) await rm(lockPath, { force: true });
}

/** Returns true if the lock's owner has ended and the lock is gone. */
async function removeStaleLock(lockPath: string): Promise<boolean> {
  const content = await readLock(lockPath);
  if (content === undefined || !(await isStale(lockPath, content))) return false;
  // Another process may replace the lock between the check and the removal, so the removed file is checked again.
  const removed = `${lockPath}.${randomUUID()}.tmp`;
  try {
    await rename(lockPath, removed);
    const taken = await readLock(removed);
    if (taken === content) return true;
    if (taken !== undefined) await createLock(lockPath, taken);
    return false;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return false;
    throw error;
  } finally {
    await rm(removed, { force: true });
  }
}

async function isStale(lockPath: string, content: string): Promise<boolean> {
  const { data: owner } = ownerSchema.safeParse(parseJson(content));
  if (!owner) {
    const stats = await stat(lockPath).catch(() => undefined);
    return stats !== undefined && Date.now() - stats.mtimeMs > maxOwnerlessMs;
  }
  // The queue admits one owner per process, so this process's own number belongs to a previous run.
  if (owner.pid === process.pid) return true;
  const systemStart = Date.now() - uptime() * 1000;
  return owner.createdAt < systemStart - clockToleranceMs || !isRunning(owner.pid);
}

/** Returns false if the lock exists. */
async function createLock(lockPath: string, content: string): Promise<boolean> {
  try {
    await writeFile(lockPath, content, { flag: 'wx', mode: 0o600 });
    return true;
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false;
    throw error;
  }
}

async function readLock(file: string): Promise<string | undefined> {
  try {
    return await readFile(file, 'utf8');
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return errorCode(error) !== 'ESRCH';
  }
}
