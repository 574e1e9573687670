import { lstat, opendir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { CodedError } from '#shared/errors.ts';
import type { WorkspaceManifest, WorkspaceManifestFile } from './types.ts';

interface ScanOptions {
  /** The scan stops with a `WorkspaceSizeLimitError` when the files are larger together. */
  maxBytes?: number;
  signal?: AbortSignal;
}

export class WorkspaceSizeLimitError extends CodedError {
  constructor(limitBytes: number, neededBytes: number) {
    super('WORKSPACE_SIZE_LIMIT', { details: { limitBytes, neededBytes } });
  }
}

/**
 * Lists the files of a folder that are to be copied. Links, special files and what cannot be read in it are left out, and
 * counted. Throws if the folder itself cannot be read.
 */
export async function createWorkspaceManifest(
  workspace: string,
  { maxBytes = Infinity, signal }: ScanOptions = {},
): Promise<WorkspaceManifest> {
  const directory = await realpath(workspace);
  const files: WorkspaceManifestFile[] = [];
  let totalBytes = 0;
  let skippedFiles = 0;
  const scan = async (folder: string): Promise<void> => {
    for await (const entry of await opendir(path.join(directory, folder))) {
      signal?.throwIfAborted();
      const relativePath = path.join(folder, entry.name);
      if (entry.isDirectory()) {
        await scan(relativePath).catch((error: unknown) => {
          if (signal?.aborted || error instanceof WorkspaceSizeLimitError) throw error;
          skippedFiles += 1;
        });
        continue;
      }
      const file = entry.isFile()
        ? await createTaskWorkspaceManifestFile(path.join(directory, relativePath), relativePath)
        : undefined;
      if (!file) {
        skippedFiles += 1;
        continue;
      }
      files.push(file);
      totalBytes += file.size;
      if (totalBytes > maxBytes) throw new WorkspaceSizeLimitError(maxBytes, totalBytes);
    }
  };
  await scan('');
  return { ...createTaskWorkspaceManifestFromFiles(files), skippedFiles };
}

/** Returns undefined if there is no regular file at the path, for instance because it was deleted meanwhile. */
export async function createTaskWorkspaceManifestFile(
  sourcePath: string,
  relativePath: string,
): Promise<WorkspaceManifestFile | undefined> {
  const found = await lstat(sourcePath).catch(() => undefined);
  return found?.isFile() ? { relativePath, sourcePath, size: found.size } : undefined;
}

export function createTaskWorkspaceManifestFromFiles(
  files: readonly WorkspaceManifestFile[],
): WorkspaceManifest {
  return {
    files,
    totalBytes: files.reduce((total, { size }) => total + size, 0),
    skippedFiles: 0,
  };
}
