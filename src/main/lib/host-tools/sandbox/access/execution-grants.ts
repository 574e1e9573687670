import { lstatSync, realpathSync } from 'node:fs';
import type { ExecutionEnvironmentStore } from '../../shell/execution-environment-store.ts';
import type { AccessGrant } from './grant-store.ts';

/** Opens one file or directory to the next command. It names the very object that was approved. */
export interface LinuxExecutionGrant extends AccessGrant {
  device: string;
  inode: string;
  objectType: 'directory' | 'file';
}

interface GuardInput {
  signal?: AbortSignal;
  subChatId: string;
  approvalScope: object;
  isReviewCurrent?: () => boolean;
  grant: LinuxExecutionGrant;
}

interface GuardDeps {
  environments: Pick<ExecutionEnvironmentStore, 'get'>;
  store: { isLinuxApprovalCurrent: (subChatId: string, approvalScope: object) => boolean };
}

/** Records the identity of what lies at the path now. Throws if nothing does. */
export function captureExecutionGrant({ path, access }: AccessGrant): LinuxExecutionGrant {
  const stats = lstatSync(path, { bigint: true });
  const objectType = stats.isDirectory() ? 'directory' : 'file';
  return { path, access, objectType, device: String(stats.dev), inode: String(stats.ino) };
}

/** Returns a test of whether the grant still holds. Any failure counts as no. */
export function createLinuxExecutionGrantGuard(
  { signal, subChatId, approvalScope, isReviewCurrent, grant }: GuardInput,
  { environments, store }: GuardDeps,
): () => boolean {
  return () => {
    try {
      return (
        !signal?.aborted &&
        environments.get(subChatId) === 'vzx' &&
        store.isLinuxApprovalCurrent(subChatId, approvalScope) &&
        isReviewCurrent?.() === true &&
        isUnchanged(grant)
      );
    } catch {
      return false;
    }
  };
}

function isUnchanged({ path, device, inode, objectType }: LinuxExecutionGrant): boolean {
  if (realpathSync.native(path) !== path) return false;
  const stats = lstatSync(path, { bigint: true });
  if (String(stats.dev) !== device || String(stats.ino) !== inode) return false;
  // A second hard link would open a path that the user was not shown.
  return objectType === 'directory' ? stats.isDirectory() : stats.isFile() && stats.nlink === 1n;
}
