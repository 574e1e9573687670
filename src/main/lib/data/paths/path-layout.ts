import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { IdentityStartupRoots, SelectiveRoots } from './startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import { isSelectiveJobId } from '#shared/selective-job-id.ts';

const jobContainerName = 'v2';
const shortIdentityNameLength = 16;

/** Returns the directory that holds one numbered SDK root per migration job. */
export function jobContainer(sourceRoot: string): string {
  if (!path.isAbsolute(sourceRoot)) throw new CodedError('SELECTIVE_ROOT_INVALID');
  return path.join(path.resolve(sourceRoot), jobContainerName);
}

/** Returns the roots of a job. It has its own SDK root and shares the device's user-data directory. */
export function jobRoots(source: SelectiveRoots, jobId: string): SelectiveRoots {
  if (!isSelectiveJobId(jobId)) throw new CodedError('SELECTIVE_JOB_DIRECTORY_INVALID');
  if (!path.isAbsolute(source.userData)) throw new CodedError('SELECTIVE_ROOT_INVALID');
  return Object.freeze({
    userData: path.resolve(source.userData),
    sdkRoot: path.join(jobContainer(source.sdkRoot), jobId),
  });
}

export function isNumberedJobRoot(directory: string): boolean {
  if (!path.isAbsolute(directory)) return false;
  const { dir, base } = path.parse(path.resolve(directory));
  return path.basename(dir) === jobContainerName && isSelectiveJobId(base);
}

/** Returns whether identity directories are still in the layout of the first release that had identities. */
export function usesLegacySdkLayout(
  sdkRoot: string,
  startup: IdentityStartupRoots | null,
): boolean {
  return (
    startup?.sdkLayout === 'legacy-v1' &&
    path.isAbsolute(sdkRoot) &&
    startup.roots.userData === startup.source.userData &&
    startup.roots.sdkRoot === startup.source.sdkRoot &&
    path.resolve(sdkRoot) === startup.roots.sdkRoot
  );
}

export function identityHash(identityKey: string): string {
  return sha256Hex(identityKey);
}

/** Returns a 16-character name, which keeps paths in job roots within the Windows path length limit. */
export function shortIdentityDirectoryName(digest: string): string {
  const remainder = BigInt(`0x${digest}`) % 36n ** BigInt(shortIdentityNameLength);
  return remainder.toString(36).padStart(shortIdentityNameLength, '0');
}

export function identityDirectory(root: string, name: string, legacy = false): string {
  return legacy
    ? path.join(root, 'identity-data', 'v1', name)
    : path.join(root, 'identities', name);
}
