import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/**
 * The codes of the file system which mean that the memory's folder cannot be used. Others, such as too many open
 * files, may be gone with the next turn.
 */
const AWARENESS_STORAGE_ERROR_CODES: ReadonlySet<string> = new Set([
  'EACCES',
  'EDQUOT',
  'EEXIST',
  'EIO',
  'EISDIR',
  'ELOOP',
  'ENOSPC',
  'ENOTDIR',
  'EPERM',
  'EROFS',
]);

export interface AwarenessStorageFailure {
  code: string;
  path?: string;
  syscall?: string;
  message: string;
  /** The ISO time at which the failure was noticed. */
  failedAt: string;
}

/** Returns null if the error has another cause. */
export function classifyAwarenessStorageError(error: unknown): AwarenessStorageFailure | null {
  const code = errorCode(error);
  if (code === undefined || !AWARENESS_STORAGE_ERROR_CODES.has(code)) return null;
  const { path, syscall } = isRecord(error) ? error : {};
  return {
    code,
    ...(typeof path === 'string' && { path }),
    ...(typeof syscall === 'string' && { syscall }),
    message: errorMessage(error),
    failedAt: new Date().toISOString(),
  };
}
