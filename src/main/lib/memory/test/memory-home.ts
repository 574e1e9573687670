import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll } from 'vitest';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { closeMemoryDbs } from '../search/memory-db.ts';

/**
 * Keeps the memory of this test file in a directory of its own. The tests share it, so each signs in under its own
 * name.
 */
export function useMemoryHome(): void {
  const directory = mkdtempSync(path.join(realpathSync(tmpdir()), 'nuvikwork-memory-'));
  beforeAll(() => {
    const roots = { userData: path.join(directory, 'user'), sdkRoot: path.join(directory, 'sdk') };
    installIdentityStartupRoots(roots, roots);
  });
  afterAll(() => {
    closeMemoryDbs();
    rmSync(directory, { recursive: true, force: true, maxRetries: 10 });
  });
}

/** An agent whose user agrees to what it asks. */
export const trustedAgent = { writer: 'agent', confirm: async () => true } as const;
