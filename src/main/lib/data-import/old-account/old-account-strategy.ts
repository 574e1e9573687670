import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import type { VerifiedAccount } from '#main/auth/auth-manager.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase, prepared } from '#main/lib/data/db/database.ts';
import {
  getDeviceUserDataDir,
  getDevizovevDir,
  pathManager,
} from '#main/lib/data/paths/path-manager.ts';
import { isTaskDirectory } from '#main/lib/data/workspaces/private-workspaces.ts';
import { LocalDashboardRepository } from '#main/lib/dashboards/storage/repository.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { resolvePhysicalDirectory } from '../foreign-data/files.ts';
import { listOwnMemory, listOwnResources } from '../resources/sibling-resources.ts';
import type { MigrationRuntimeStrategy } from '../runtime-strategies.ts';
import { TaskSourceReader } from '../sibling/task-source-reader.ts';
import type { ImportedDashboard } from '../workflow/dashboards.ts';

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
        const known = listKnownWork(identityKey);
        // The database is our own, so it needs no copy: a second connection reads while the import writes.
        const database = new Database(getDatabase().$client.name, { readonly: true });
        return new TaskSourceReader({
          sourceInstance,
          isOtherAccount: true,
          isIncluded: (row) => row.identity_key === identityKey && !known.has(String(row.id)),
          agentHome: getDevizovevDir(),
          defaultWorkspace: pathManager.getDefaultWorkspacePath(),
          workspaces: pathManager.getChatWorkspacePath(identityKey),
          snapshot: { database, [Symbol.asyncDispose]: async () => void database.close() },
          dashboards: await listDashboards(identityKey),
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

async function listDashboards(identityKey: string): Promise<ImportedDashboard[]> {
  const repository = new LocalDashboardRepository({
    root: pathManager.getProfileResourceDir('dashboards', identityKey),
    assertActive() {},
    isReadOnly: true,
    log: createCategoryLogger('DataImport'),
  });
  return Promise.all(
    (await repository.list()).map(async ({ id, name, chatId, subChatId }) => ({
      id,
      name,
      directory: repository.directory(id),
      settings: await repository.settings(id).catch(() => ({})),
      chatSourceKey: chatId,
      subChatSourceKey: subChatId,
    })),
  );
}

function sourceInstanceOf(identityKey: string): string {
  return `account:${identityKey}`;
}

/**
 * Lists the tasks and schedules of the other account that the current one has already, because one of them had it from the
 * other, or both from a third. What was used since then is not listed, and neither is what was imported directly: it is
 * recognised by its record.
 */
function listKnownWork(identityKey: string): Set<string> {
  const { identityKey: current } = requireChatIdentityScope();
  const known = prepared<{ id: string }>(
    `WITH RECURSIVE
     work AS (
       SELECT id, identity_key AS owner, last_round_started_at AS used_at, deleted_at FROM chats
       UNION ALL SELECT id, identity_key, NULL, deleted_at FROM scheduled_tasks
     ),
     own AS (SELECT id FROM work WHERE owner = $current AND deleted_at IS NULL),
     copies AS (
       SELECT source_id, target_id, imported_at FROM data_import_records
       WHERE capability = 'tasks' AND entity_type IN ('chat', 'scheduled_task')
         AND state = 'committed' AND source_id IN (SELECT id FROM work)
     ),
     links (one, other, copied_at) AS (
       SELECT source_id, target_id, imported_at FROM copies
       UNION ALL SELECT target_id, source_id, imported_at FROM copies
     ),
     related (id, relative) AS (
       SELECT work.id, links.other FROM work JOIN links ON links.one = work.id
       WHERE owner = $identityKey AND (used_at IS NULL OR used_at <= copied_at)
       UNION SELECT related.id, links.other FROM related JOIN links ON links.one = related.relative
     )
     SELECT DISTINCT id FROM related WHERE relative IN (SELECT id FROM own)
       AND id NOT IN (SELECT source_id FROM copies WHERE target_id IN (SELECT id FROM own))`,
  ).all({ identityKey, current });
  return new Set(known.map(({ id }) => id));
}
