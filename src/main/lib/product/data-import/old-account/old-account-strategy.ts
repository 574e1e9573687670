import path from 'node:path';
import Database from 'better-sqlite3';
import type { VerifiedAccount } from '#main/auth/auth-manager.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase, prepared } from '#main/lib/data/db/database.ts';
import { scopeSource } from '#main/lib/data/imports/import-records.ts';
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
  const sourceInstance = sourceInstanceOf(identityKey);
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
        const copies = listUnusedCopies(identityKey);
        // The database is our own, so it needs no copy: a second connection reads while the import writes.
        const database = new Database(getDatabase().$client.name, { readonly: true });
        return new TaskSourceReader({
          sourceInstance,
          isIncluded: (row) => row.identity_key === identityKey && !copies.has(String(row.id)),
          agentHome: getDevizovevDir(),
          defaultWorkspace: pathManager.getDefaultWorkspacePath(),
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

function sourceInstanceOf(identityKey: string): string {
  return `account:${identityKey}`;
}

/**
 * Lists the tasks and schedules that the other account has copied from the current one, and not used since. Beside their
 * originals they would come back as doubles.
 */
function listUnusedCopies(identityKey: string): Set<string> {
  const source = scopeSource(sourceInstanceOf(requireChatIdentityScope().identityKey), identityKey);
  const copies = prepared<{ id: string }>(
    `SELECT target_id AS id FROM data_import_records
     WHERE source_instance = $source AND capability = 'tasks'
       AND (EXISTS (SELECT 1 FROM chats WHERE id = source_id AND deleted_at IS NULL)
         OR EXISTS (SELECT 1 FROM scheduled_tasks WHERE id = source_id AND deleted_at IS NULL))
       AND NOT EXISTS (SELECT 1 FROM chats WHERE id = target_id AND last_round_started_at > imported_at)`,
  ).all({ source });
  return new Set(copies.map(({ id }) => id));
}
