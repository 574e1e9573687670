import path from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import { AppPackageError } from '../errors.ts';

/** What the ZIP reader says about a name or an encryption that is not accepted. */
const unsafeMember =
  /^(?:invalid characters in fileName|absolute path|invalid relative path|strong encryption)/i;
const maxCauses = 5;

/** Throws if the ZIP reader refused a member as unsafe. Returns for any other error, which the caller rethrows. */
export function rethrowUnsafeZipError(error: unknown): void {
  let level = error;
  for (let depth = 0; depth < maxCauses && level instanceof Error; depth += 1) {
    if (unsafeMember.test(errorMessage(level))) {
      const message = '合集内包包含不安全的归档条目。';
      throw new AppPackageError('APP_PACKAGE_UNSAFE_ENTRY', 'inspect', message, { cause: error });
    }
    level = level.cause;
  }
}

const probeRoot = path.posix.resolve('/', 'nuvikwork-legacy-probe-root');
const archiveMetadata = /(?:^|\/)(?:__MACOSX|\.DS_Store|\._[^/]*|Thumbs\.db|desktop\.ini)(?:\/|$)/i;

/** Returns where an entry of another tool's archive belongs, or undefined if it has to be skipped. */
export function resolveCompatibilityArchiveEntryPath(
  name: string,
): { relativePath: string; isDirectory: boolean } | undefined {
  const portable = name.replaceAll('\\', '/');
  const relativePath = path.posix.relative(probeRoot, path.posix.resolve(probeRoot, portable));
  const leadsOut = relativePath === '..' || relativePath.startsWith('../');
  // A drive letter makes the path absolute on Windows.
  if (!relativePath || leadsOut || /^[A-Za-z]:/.test(relativePath)) return undefined;
  if (archiveMetadata.test(relativePath)) return undefined;
  return { relativePath, isDirectory: portable.endsWith('/') };
}
