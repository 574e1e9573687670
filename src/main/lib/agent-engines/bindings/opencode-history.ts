import { realpathSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { errorCode, errorName } from '#shared/errors.ts';
import type { EngineSessionBinding } from './binding-records.ts';

type NativeSession = Pick<
  EngineSessionBinding,
  'storageNamespace' | 'nativeSessionId' | 'workingDirectory'
>;

/** Runs `read` on the engine's own database, without ever waiting for it. Returns undefined if that fails. */
export function readOpenCodeHistory<Result>(
  { storageNamespace, nativeSessionId }: NativeSession,
  read: (database: Database.Database) => Result,
): Result | 'busy' | undefined {
  if (!path.isAbsolute(storageNamespace) || !/^ses_[A-Za-z0-9]+$/.test(nativeSessionId)) {
    return undefined;
  }
  let database: Database.Database | undefined;
  try {
    const options = { readonly: true, fileMustExist: true, timeout: 0 };
    database = new Database(path.toNamespacedPath(storageNamespace), options);
    return read(database);
  } catch (error) {
    if (/^SQLITE_(?:BUSY|LOCKED)(?:_|$)/.test(errorCode(error) ?? '')) return 'busy';
    const reason = { errorName: errorName(error) };
    createCategoryLogger('EngineBindings').debug('Could not read OpenCode native history', reason);
    return undefined;
  } finally {
    database?.close();
  }
}

/** Returns true if the session exists in the same directory and carries no standing permissions. */
export function hasOpenCodeHistoryWithoutGrants(binding: NativeSession): boolean | 'busy' {
  const found = readOpenCodeHistory(binding, (database) =>
    database
      .prepare<[string], { directory: string }>(
        `SELECT directory FROM session
         WHERE id = ? AND parent_id IS NULL AND (permission IS NULL OR permission = '[]')
           AND NOT EXISTS (SELECT 1 FROM permission WHERE permission.project_id = session.project_id)`,
      )
      .get(binding.nativeSessionId),
  );
  if (found === 'busy') return 'busy';
  return found !== undefined && isSameDirectory(found.directory, binding.workingDirectory);
}

export function isSameDirectory(one: string, other: string): boolean {
  try {
    return realpathSync.native(one) === realpathSync.native(other);
  } catch {
    // A session cannot continue in a directory that is gone.
    return false;
  }
}

/** Digests the settings under which a native history stays valid. Ports and credentials are not among them. */
export function createOpenCodeHistoryCompatibilityKey(
  servers: Readonly<Record<string, { type: string; hostInvocationContext?: boolean }>>,
  configuration: Record<string, unknown>,
  permissionContext?: { nativeDeniedToolNames: readonly string[] },
): string {
  const projected = Object.entries(servers).map(([name, { type, hostInvocationContext }]) => [
    name,
    { type, hostInvocationContext },
  ]);
  return `v2:${canonicalJsonDigest({
    configuration: { ...configuration, systemPrompt: undefined },
    servers: Object.fromEntries(projected),
    permissionContext: permissionContext?.nativeDeniedToolNames,
  })}`;
}
