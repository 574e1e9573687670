import { randomUUID } from 'node:crypto';
import { lstatSync, renameSync, rmdirSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { type AppDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { iterateBatchWork } from '#main/lib/system/batch-processing/iteration.ts';
import { createClaimDirectory } from '#main/lib/system/claim-files/write-file.ts';
import { retryFileOperationSync } from '#platform/system/retry-file-operation.ts';
import { identityClaimJobs, identityClaimMoves } from '../ledger/schema.ts';

const log = createCategoryLogger('Claims');

/** Returns a new path beside the target, and records that what is copied there belongs to the job. */
export function stageMove(database: AppDatabase, jobId: string, target: string): string {
  const directory = path.dirname(target);
  createClaimDirectory(directory);
  const staged = path.join(directory, `.claim-${randomUUID()}`);
  database.insert(identityClaimMoves).values({ staged, target, jobId }).run();
  return staged;
}

/**
 * Renames what published jobs have copied to its target. What cannot be renamed now is tried again at the next start.
 */
export async function finishMoves(database: AppDatabase): Promise<void> {
  const placed: string[] = [];
  for await (const move of iterateBatchWork(listMoves(database), () => {})) {
    if (move.isPublished && place(move)) placed.push(move.staged);
  }
  forget(database, placed);
}

/** Does the same at a start, before anything uses the files. The process may have been killed after the commit. */
export function finishMovesSync(database: AppDatabase): void {
  const published = listMoves(database).filter(({ isPublished }) => isPublished);
  const placed = published.filter((move) => place(move)).map(({ staged }) => staged);
  try {
    forget(database, placed);
  } catch (error) {
    // The next start finds nothing left to rename. A full disk must not prevent this one.
    log.warn('Failed to forget the claimed files that are in their place', { error });
  }
}

export function hasUnfinishedMoves(database: AppDatabase): boolean {
  return database.select().from(identityClaimMoves).get() !== undefined;
}

/** Removes what jobs have copied that were never published. */
export async function discardMoves(database: AppDatabase): Promise<void> {
  const removed: string[] = [];
  for (const { staged, isPublished } of listMoves(database)) {
    if (isPublished) continue;
    await rm(staged, { recursive: true, force: true, maxRetries: 3 });
    removed.push(staged);
  }
  forget(database, removed);
}

function listMoves(database: AppDatabase) {
  const { staged, target, jobId } = identityClaimMoves;
  return database
    .select({ staged, target, state: identityClaimJobs.state })
    .from(identityClaimMoves)
    .leftJoin(identityClaimJobs, eq(identityClaimJobs.jobId, jobId))
    .all()
    .map(({ state, ...move }) => ({ ...move, isPublished: state === 'published' }));
}

/** Returns whether the copy is in its place. */
function place({ staged, target }: { staged: string; target: string }): boolean {
  try {
    // A copied link may lead to something that is placed after it.
    if (exists(staged)) {
      removeEmptyDirectory(target);
      retryFileOperationSync(() => renameSync(staged, findFreeName(target)));
    }
    return true;
  } catch (error) {
    log.error('Failed to put a claimed file in its place', { target, error });
    return false;
  }
}

function forget(database: AppDatabase, staged: readonly string[]): void {
  const remove = database.$client.prepare('DELETE FROM identity_claim_moves WHERE staged = ?');
  writeTransaction(() => {
    for (const each of staged) remove.run(each);
  }, database);
}

/** A task that is opened before its folder is in place creates an empty one. */
function removeEmptyDirectory(directory: string): void {
  try {
    rmdirSync(directory);
  } catch {
    // Usually there is none. Anything else stays.
  }
}

/** A file that the user has created meanwhile is never replaced. */
function findFreeName(target: string): string {
  const { dir, name, ext } = path.parse(target);
  let candidate = target;
  for (let attempt = 2; exists(candidate); attempt += 1) {
    candidate = path.join(dir, `${name} (${attempt})${ext}`);
  }
  return candidate;
}

function exists(file: string): boolean {
  return lstatSync(file, { throwIfNoEntry: false }) !== undefined;
}
