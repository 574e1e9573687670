import { type BigIntStats, constants } from 'node:fs';
import { lstat, open, realpath } from 'node:fs/promises';
import { AppBuildError } from './errors.ts';

/**
 * Reads a document of the SDK. Throws unless it is an ordinary file of at most `maxBytes` without a link anywhere on its
 * path, and `APP_BUILD_CONFLICT` if it changes meanwhile.
 */
export async function readAppSdkDocument(path: string, maxBytes: number): Promise<Buffer> {
  const look = (): Promise<BigIntStats | undefined> =>
    lstat(path, { bigint: true }).catch(() => undefined);
  const isRealPath = async (): Promise<boolean> =>
    (await realpath(path).catch(() => undefined)) === path;
  const first = await look();
  if (!first?.isFile() || first.size > maxBytes || !(await isRealPath())) {
    throw new AppBuildError('APP_BUILD_INVALID', 'SDK 文档来源不是受控普通文件');
  }
  const changedBefore = 'SDK 文件在读取前发生变化';
  const handle = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0)).catch(
    (error: unknown) => {
      throw new AppBuildError('APP_BUILD_CONFLICT', changedBefore, error);
    },
  );
  try {
    if (!isSameFile(first, await handle.stat({ bigint: true }))) {
      throw new AppBuildError('APP_BUILD_CONFLICT', changedBefore);
    }
    const size = Number(first.size);
    // The additional byte tells whether the file has grown.
    const buffer = Buffer.alloc(size + 1);
    let length = 0;
    while (length < buffer.length) {
      const { bytesRead } = await handle.read(buffer, length, buffer.length - length, length);
      if (bytesRead === 0) break;
      length += bytesRead;
    }
    const isUnchanged =
      length === size &&
      isSameFile(first, await handle.stat({ bigint: true })) &&
      isSameFile(first, await look()) &&
      (await isRealPath());
    if (isUnchanged) return buffer.subarray(0, size);
    throw new AppBuildError('APP_BUILD_CONFLICT', 'SDK 文件在读取期间发生变化');
  } finally {
    await handle.close();
  }
}

function isSameFile(a: BigIntStats, b: BigIntStats | undefined): boolean {
  const facts = ['dev', 'ino', 'size', 'mtimeNs', 'ctimeNs'] as const;
  return facts.every((fact) => a[fact] === b?.[fact]);
}
