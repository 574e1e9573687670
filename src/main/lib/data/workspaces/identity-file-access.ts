import { realpathSync } from 'node:fs';
import path from 'node:path';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { captureLocalIdentityScope, getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode } from '#shared/errors.ts';
import { prepared } from '../db/database.ts';
import { identityHash, shortIdentityDirectoryName } from '../paths/path-layout.ts';
import { getDevizovevDir, getDeviceUserDataDir } from '../paths/path-manager.ts';
import { isTaskDirectory } from './private-workspaces.ts';

/** Captures the directory name of an identity, in every layout that has been used. */
const identityDirectory =
  /^(?:v2\/[^/]+\/)?(?:identities|identity-data\/v1|nkapp-identities|data\/channel-identities)\/([^/]+)/;

/**
 * Throws `IDENTITY_OWNER_MISMATCH` if the file or directory belongs to another identity: if it is in that
 * identity's data directory, or in a directory that the application created for one of its tasks. The user's
 * own folders belong to no identity. Links are followed, and file system errors pass through.
 *
 * "local-artifact" also admits a task directory that a task of the current identity writes its output to.
 */
export function assertIdentityFileAccess(
  file: string,
  kind?: 'local-artifact',
  dataRoots = [getDevizovevDir(), getDeviceUserDataDir()],
): void {
  const { identityKey } = captureLocalIdentityScope(getChatIdentityScope());
  const target = realpathSync.native(file);
  const directoryName = findIdentityDirectoryName(target, dataRoots);
  const isAllowed =
    directoryName === undefined
      ? enclosingTaskDirectories(target).every((task) => mayUseTask(task, identityKey, kind))
      : directoryNamesOf(identityKey).includes(directoryName);
  if (!isAllowed) throw new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
}

function findIdentityDirectoryName(target: string, dataRoots: string[]): string | undefined {
  return dataRoots
    .map(resolveIfPresent)
    .filter((root) => isPathInside(root, target))
    .map((root) => path.relative(root, target).split(path.sep).join('/'))
    .map((relative) => identityDirectory.exec(relative)?.[1])
    .find((name) => name !== undefined);
}

function directoryNamesOf(identityKey: string): string[] {
  const digest = identityHash(identityKey);
  return [digest, shortIdentityDirectoryName(digest)];
}

function enclosingTaskDirectories(target: string): string[] {
  const parent = path.dirname(target);
  if (parent === target) return [];
  return [...(isTaskDirectory(target) ? [target] : []), ...enclosingTaskDirectories(parent)];
}

function mayUseTask(directory: string, identityKey: string, kind?: 'local-artifact'): boolean {
  const owners = prepared<{ owner: string | null }>(
    'SELECT DISTINCT identity_key AS owner FROM chats WHERE worktree_path = $directory',
  ).all({ directory });
  if (owners.length === 0 || owners.some(({ owner }) => owner === identityKey)) return true;
  if (kind !== 'local-artifact') return false;
  const writer = prepared(
    `SELECT 1 FROM chats WHERE identity_key = $identityKey
       AND substr(output_directory || $separator, 1, length($directory) + 1) = $directory || $separator`,
  ).get({ identityKey, directory, separator: path.sep });
  return writer !== undefined;
}

function resolveIfPresent(directory: string): string {
  try {
    return realpathSync.native(directory);
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return directory;
    throw error;
  }
}
