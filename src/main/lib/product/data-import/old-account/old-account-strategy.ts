import path from 'node:path';
import Database from 'better-sqlite3';
import type { VerifiedAccount } from '#main/auth/auth-manager.ts';
import { getDatabase, prepared } from '#main/lib/data/db/database.ts';
import {
  getDeviceUserDataDir,
  getDevizovevDir,
  pathManager,
} from '#main/lib/data/paths/path-manager.ts';
import { isTaskDirectory } from '#main/lib/data/workspaces/private-workspaces.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { resolvePhysicalDirectory } from '../foreign-data/files.ts';
import { listOwnMemory, listOwnResources } from '../resources/sibling-resources.ts';
import type { MigrationRuntimeStrategy } from '../runtime-strategies.ts';
import { TaskSourceReader } from '../sibling/task-source-reader.ts';

/** Imports what another account has on this computer. Its connectors stay behind, with their credentials. */
export function createOldAccountStrategy({
  user,
  identityKey,
}: VerifiedAccount): MigrationRuntimeStrategy {
  const sourceInstance = `account:${identityKey}`;
  const folder = pathManager.getSdkResourceDir('', identityKey);
  return {
    name: user.name || user.email || user.id,
    isVisible: () => true,
    tasks: {
      isInstalled: async () => true,
      async open() {
        const roots = await Promise.all(
          [folder, getDeviceUserDataDir(), ...listDaysOfTasks(identityKey)].map(
            resolvePhysicalDirectory,
          ),
        );
        // The database is our own, so it needs no copy: a second connection reads while the import writes.
        const database = new Database(getDatabase().$client.name, { readonly: true });
        return new TaskSourceReader({
          sourceInstance,
          owner: identityKey,
          agentHome: getDevizovevDir(),
          workspaces: pathManager.getChatWorkspacePath(identityKey),
          snapshot: { database, [Symbol.asyncDispose]: async () => void database.close() },
          managedRoots: roots.filter((root) => root !== undefined),
          log: createCategoryLogger('DataImport'),
        });
      },
    },
    findResources: () => listOwnResources(folder),
    findMemory: async () => listOwnMemory(sourceInstance, folder),
  };
}

/**
 * Lists the folders, one for each day, in which the application has created directories for the identity's tasks. They can be in
 * a folder that the user has chosen, beside files of their own.
 */
function listDaysOfTasks(identityKey: string): string[] {
  const tasks = prepared<{ directory: string }>(
    `SELECT DISTINCT worktree_path AS directory FROM chats
     WHERE identity_key = $identityKey AND worktree_path IS NOT NULL`,
  ).all({ identityKey });
  const directories = tasks.map(({ directory }) => directory).filter(isTaskDirectory);
  return [...new Set(directories.map((directory) => path.dirname(directory)))];
}
