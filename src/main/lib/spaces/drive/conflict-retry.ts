import { hasErrorCode } from '#shared/errors.ts';
import { createConflictPath } from '#shared/spaces/drive-paths.ts';
import { DriveApiError } from '#shared/spaces/errors.ts';

/**
 * Creates an upload. A new file whose path is taken gets another name, once. A replacement, which has an
 * `expectedVersion`, is never redirected.
 */
export async function createDriveUploadWithConflictRetry<Upload>(options: {
  create: (path: string) => Promise<Upload>;
  path: string;
  expectedVersion?: string;
  signal?: AbortSignal;
  onPathChange?: (path: string) => void;
}): Promise<Upload> {
  const { create, path, expectedVersion, signal, onPathChange } = options;
  try {
    return await create(path);
  } catch (error) {
    const isTaken =
      error instanceof DriveApiError && error.status === 409 && hasErrorCode(error, 'path_exists');
    if (expectedVersion !== undefined || !isTaken) throw error;
    signal?.throwIfAborted();
    const other = createConflictPath(path);
    onPathChange?.(other);
    return create(other);
  }
}
