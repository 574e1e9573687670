import { statfs } from 'node:fs/promises';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';

const log = createCategoryLogger('DataImport');

/** What must stay free, because the application itself needs space for its work. */
const MINIMUM_WORKSPACE_SPACE_RESERVE_BYTES = 512 * 1024 ** 2;
const WORKSPACE_SPACE_RESERVE_RATIO = 0.1;

/** Throws `WORKSPACE_INSUFFICIENT_SPACE` with the figures unless the folder's volume has room for the files. */
export async function assertWorkspaceSpace(directory: string, bytesToWrite: number): Promise<void> {
  if (bytesToWrite === 0) return;
  const reserveBytes = Math.max(
    MINIMUM_WORKSPACE_SPACE_RESERVE_BYTES,
    Math.ceil(bytesToWrite * WORKSPACE_SPACE_RESERVE_RATIO),
  );
  const requiredBytes = bytesToWrite + reserveBytes;
  const { bavail, bsize } = await statfs(directory);
  const availableBytes = bavail * bsize;
  if (availableBytes >= requiredBytes) return;
  const space = { bytesToWrite, reserveBytes, requiredBytes, availableBytes };
  log.warn('Workspace import disk space is insufficient', space);
  throw new DataImportDomainError({ code: 'WORKSPACE_INSUFFICIENT_SPACE', ...space });
}
