import { lstatSync } from 'node:fs';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { IdentityStartupRoots, SelectiveRoots } from './startup-roots.ts';
import { CodedError } from '#shared/errors.ts';
import { isSelectiveJobId } from '#shared/selective-job-id.ts';

const jobContainerName = 'v2';
const shortNameLength = 16;

/** Holds the agent data of every migration job, each in a directory named by its number. */
export function jobContainer(sourceRoot: string): string {
  if (!path.isAbsolute(sourceRoot)) throw new CodedError('SELECTIVE_ROOT_INVALID');
  return path.join(path.resolve(sourceRoot), jobContainerName);
}

/** A job has agent data of its own and shares the application's with the device. */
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

/** Whether identities still lie where the first release with identities put them. */
export function usesLegacySdkLayout(
  sdkRoot: string,
  startup: IdentityStartupRoots | null,
): boolean {
  return (
    startup?.sdkLayout === 'legacy-v1' &&
    startup.roots.sdkRoot === startup.source.sdkRoot &&
    path.resolve(sdkRoot) === startup.roots.sdkRoot
  );
}

export function identityHash(identityKey: string): string {
  return sha256Hex(identityKey);
}

export function isFullIdentityDigest(value: string): boolean {
  return /^[a-f0-9]{64}$/.test(value);
}

/** Job roots are deep already; this keeps what lies in them within the path limit of Windows. */
export function shortIdentityDirectoryName(digest: string): string {
  const remainder = BigInt(`0x${digest}`) % 36n ** BigInt(shortNameLength);
  return remainder.toString(36).padStart(shortNameLength, '0');
}

/** Where an identity keeps everything that is its own. */
export function identityResourceDirectory(
  sdkRoot: string,
  identityKey: string,
  legacy = false,
): string {
  return identityResourceDirectoryFromDigest(sdkRoot, identityHash(identityKey), legacy);
}

export function identityResourceDirectoryFromDigest(
  sdkRoot: string,
  digest: string,
  legacy = false,
): string {
  if (!isFullIdentityDigest(digest)) throw new CodedError('IDENTITY_DIGEST_INVALID');
  if (legacy) return path.join(sdkRoot, 'identity-data', 'v1', digest);
  const identities = path.join(sdkRoot, 'identities');
  const long = path.join(identities, digest);
  // Data that was placed under the long name stays there.
  if (!isNumberedJobRoot(sdkRoot) || isExistingDirectory(long)) return long;
  return path.join(identities, shortIdentityDirectoryName(digest));
}

function isExistingDirectory(directory: string): boolean {
  const stat = lstatSync(directory, { throwIfNoEntry: false });
  if (stat && !stat.isDirectory()) throw new CodedError('IDENTITY_DIRECTORY_INVALID');
  return stat !== undefined;
}
