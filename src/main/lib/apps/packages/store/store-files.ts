import { lstat } from 'node:fs/promises';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import { AppPackageError, type AppPackageErrorDetails, type AppPackagePhase } from '../errors.ts';

/** Replaces a file of the store. `assertCurrent` runs last; if it throws, nothing changes. */
export async function writeJsonAtomically(
  file: string,
  value: unknown,
  assertCurrent?: () => void,
): Promise<void> {
  let refusal: { readonly error: unknown } | undefined;
  const beforePublish = (): void => {
    try {
      assertCurrent?.();
    } catch (error) {
      refusal = { error };
      throw error;
    }
  };
  try {
    await writeFileAtomic(file, toJson(value), { beforePublish });
  } catch (error) {
    // The caller knows its own error better than a failed write.
    if (refusal) throw refusal.error;
    throw storeError('APP_PACKAGE_STORE_IO_FAILED', 'state', '无法原子写入包管理器状态。', {
      cause: error,
    });
  }
}

export async function assertMember(
  file: string,
  kind: 'file' | 'directory',
  label: string,
): Promise<void> {
  const stats = await lstat(file).catch(ignoreMissing);
  if (kind === 'file' ? stats?.isFile() : stats?.isDirectory()) return;
  const expected = kind === 'file' ? '普通文件' : '目录';
  throw corrupted(`${label}不存在或不是${expected}。`);
}

export async function exists(file: string): Promise<boolean> {
  return (await lstat(file).catch(ignoreMissing)) !== undefined;
}

export function ignoreMissing(error: unknown): undefined {
  if (errorCode(error) !== 'ENOENT') throw error;
}

export function toJson(value: unknown): string {
  return `${JSON.stringify(value, null, 2)}\n`;
}

export function corrupted(message: string, details?: AppPackageErrorDetails): AppPackageError {
  return storeError('APP_PACKAGE_STATE_CORRUPTED', 'state', message, {
    ...(details && { details }),
  });
}

export function storeError(
  code: AppPackageError['code'],
  phase: AppPackagePhase,
  message: string,
  options?: { details?: AppPackageErrorDetails; cause?: unknown },
): AppPackageError {
  return new AppPackageError(code, phase, message, options);
}
